#include "geometry/curves/soft_area.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/clip_params.h"
#include "base/cut_polygon.h"
#include "base/restore.h"
#include "display/clip_compile.h"
#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/project.h"
#include "draw/projection.h"
#include "draw/rdfx.h"

namespace {

constexpr float largest = 128;          // pixels that a part is wide or high: each of its box is looked at
constexpr float unit = 256;             // pixels; smaller characters stand on fractions of them
constexpr float nearby = 8192;          // pixels; places that far beside the view are told apart to a part of a pixel
constexpr size_t many = 1024;           // pieces, of which some may lie on others
constexpr float mostCovered = 1 << 26;  // pixels to look for them
constexpr float steepest = 16;          // slope at which a plane is not yet seen from its side

struct AreaShape final : GlyphShape {
  AreaShape(const Loops& loops, Vec2f from, Vec2f to) : GlyphShape(loops) { low = from, high = to; }
};

SoftArea::MiddleEnd mix(const SoftArea::MiddleEnd& a, const SoftArea::MiddleEnd& b, float t) {
  return {mix(static_cast<const Vec3f&>(a), b, t), a.width + (b.width - a.width) * t, a.u + (b.u - a.u) * t,
          a.q + (b.q - a.q) * t};
}

// The height of a plot's viewport is a whole number of pixels, which need not be square then.
Vec2f pixelsOf(const RDRenderState& view) {
  return {float(view.viewport.w) / (view.def.xMax - view.def.xMin),
          float(view.viewport.h) / (view.def.yMax - view.def.yMin)};
}

}  // namespace

SoftArea::SoftArea(RDDrawContext& context, std::pmr::memory_resource& memory)
    : context_(context),
      points_(&memory),
      middle_(&memory),
      ends_(&memory),
      scale_(pixelsOf(*context.renderState)),
      pixels_(&memory) {}

bool SoftArea::waits() const { return context_.renderState->linesWait() || context_.lineOrder >= LineOrder::Marked; }

bool SoftArea::isWanted(const RDDrawContext& context) {
  return context.renderState->smoothLines && context.fx->fillsGlyphs();
}

inline float SoftArea::growth(const Vec3f& p) const {
  const ViewDefinition& view = context_.renderState->def;
  return view.perspective ? view.distance / -p.z : 1;
}

inline Vec3f SoftArea::onPicture(const Vec3f& p) const {
  const ViewDefinition& view = context_.renderState->def;
  if (!view.perspective) return p;
  const float by = growth(p);
  return {p.x * by, p.y * by, -view.distance};
}

void SoftArea::endPiece() {
  const uint32_t first = ends_.empty() ? 0 : ends_.back();
  const ViewDefinition& view = context_.renderState->def;
  const auto inFront = [&](const Vec3f& p) { return -p.z - view.near; };
  const auto piece = std::span(points_).subspan(first);
  if (view.perspective && std::ranges::any_of(piece, [&](const Vec3f& p) { return !(inFront(p) >= 0); })) {
    const std::vector<Vec3f> part = cutPolygon(std::vector<Vec3f>(piece.begin(), piece.end()), inFront);
    points_.resize(first);
    if (part.size() < 3) return;
    points_.insert(points_.end(), part.begin(), part.end());
  }
  float left = 0, right = 0;
  const Vec3f start = onPicture(points_[first]);
  for (size_t i = first + 2; i < points_.size(); ++i) {
    const Vec3f a = onPicture(points_[i - 1]) - start, b = onPicture(points_[i]) - start;
    const float turn = a.x * b.y - a.y * b.x;
    left = std::max(left, turn), right = std::max(right, -turn);
  }
  if (std::min(left, right) > 1e-4f * std::max(left, right)) return unfold(first);
  keepPiece(first);
}

void SoftArea::keepPiece(uint32_t first) {
  DisplayContext& display = *context_.displayContext;
  if (!display.clipPathMode()) return keepPart(first);
  const std::vector<Vec3f> piece(points_.begin() + first, points_.end());
  points_.resize(first);
  display.forEachVisible(floatBounds({piece.size(), piece.data()}), [&](std::span<const ClipPlane* const> planes) {
    std::vector<Vec3f> part = piece;
    for (const ClipPlane* plane : planes)
      part = cutPolygon(part, [=](const Vec3f& p) { return float(plane->distance(to<double>(p))); });
    if (part.size() < 3) return;
    const auto begin = uint32_t(points_.size());
    points_.insert(points_.end(), part.begin(), part.end());
    keepPart(begin);
  });
}

void SoftArea::keepPart(uint32_t first) {
  const auto piece = std::span(points_).subspan(first);
  if (hides(piece)) return points_.resize(first);
  if (covered_) covered_->add(onCovered(piece));
  ends_.push_back(uint32_t(points_.size()));
  if (ends_.size() == many) findCovered();
}

void SoftArea::findCovered() {
  const auto [origin, fraction, low, high] = findRaster();
  const Vec2f size = high - low;
  if (!(size.x > 0 && size.y > 0 && size.x * size.y < mostCovered)) return;
  coveredOrigin_ = origin;
  coveredCorner_ = {std::floor(low.x + fraction.x) - fraction.x, std::floor(low.y + fraction.y) - fraction.y};
  covered_.emplace(size_t(size.x) + 2, size_t(size.y) + 2, *points_.get_allocator().resource());
  uint32_t first = 0;
  for (const uint32_t end : ends_) {
    covered_->add(onCovered(std::span(points_).subspan(first, end - first)));
    first = end;
  }
}

std::span<const Vec2f> SoftArea::onCovered(std::span<const Vec3f> piece) const {
  pixels_.clear();
  for (const Vec3f& p : piece) pixels_.push_back(inPixels(p, coveredOrigin_) - coveredCorner_);
  return pixels_;
}

bool SoftArea::hides(std::span<const Vec3f> piece) const { return covered_ && covered_->hide(onCovered(piece)); }

float SoftArea::mostPixels() const {
  const RDRenderState& view = *context_.renderState;
  return std::max(scale_.x, scale_.y * (view.plotRotated ? std::abs(view.plotAspect) : 1));
}

// The half that runs the other way round would take away from what it covers: each triangle becomes a piece.
void SoftArea::unfold(uint32_t first) {
  const std::pmr::vector<Vec3f> piece(points_.begin() + first, points_.end(), points_.get_allocator());
  points_.resize(first);
  for (size_t i = 2; i < piece.size(); ++i) {
    points_.insert(points_.end(), {piece[0], piece[i - 1], piece[i]});
    keepPiece(uint32_t(points_.size()) - 3);
  }
}

// Through the point that is farthest from the first one, and the one that is farthest from the line between them; else
// that of a ribbon without a slope of its own.
bool SoftArea::findPlane(float width, const Vec3f& eye) {
  const Vec3f first = middle_[0];
  const auto flat = [&](const Vec3f& p) { return Vec2f{p.x - first.x, p.y - first.y}; };
  const auto missing = [&](const Vec3f& p) { return p.z - first.z - dot(slope_, flat(p)); };
  const auto farthest = [&](auto&& distance) { return *std::ranges::max_element(middle_, {}, distance); };
  const Vec3f end = farthest([&](const Vec3f& p) { return dot(flat(p), flat(p)); });
  const Vec2f along = flat(end);
  const float size = length(along), rounding = 1e-5f * (size + std::fabs(end.z - first.z)) + 1e-6f * std::fabs(first.z);
  const auto fits = [&] {
    return std::ranges::all_of(middle_, [&](const Vec3f& p) { return std::fabs(missing(p)) <= rounding; });
  };
  const Vec2f even = std::fabs(eye.z) > 1e-3f ? Vec2f{-eye.x, -eye.y} * (1 / eye.z) : Vec2f{};
  slope_ = even;
  if (fits()) return true;
  if (size > 0) {
    slope_ = slope_ + along * (missing(end) / dot(along, along));
    const auto beside = [&](const Vec3f& p) { return std::fabs(cross(along, flat(p))); };
    const Vec3f side = farthest(beside);
    if (beside(side) > 4 * width / growth(side) * size) {
      const Vec2f across{-along.y / size, along.x / size};
      slope_ = slope_ + across * (missing(side) / dot(across, flat(side)));
    }
    if (fits()) return true;
  }
  // Seen almost from its side the ribbon would lie before all else.
  slope_ = even * std::min(1.0f, steepest / length(even));
  return false;
}

void SoftArea::cutMiddle() {
  const float near = context_.renderState->def.near;
  size_t n = 0;
  for (size_t i = 0; i < middle_.size(); i += 2) {
    MiddleEnd a = middle_[i], b = middle_[i + 1];
    const float da = -a.z - near, db = -b.z - near;
    if (!(da >= 0 || db >= 0)) continue;
    if (!(da >= 0)) a = mix(b, a, db / (db - da));
    if (!(db >= 0)) b = mix(a, b, da / (da - db));
    middle_[n] = a, middle_[n + 1] = b;
    n += 2;
  }
  middle_.resize(n);
}

void SoftArea::clipMiddle(float width, bool inSpace) {
  std::pmr::vector<MiddleEnd> kept(middle_.get_allocator());
  std::pmr::vector<Vec2f> parts(middle_.get_allocator());  // of a segment, from and to
  for (size_t i = 0; i < middle_.size(); i += 2) {
    const MiddleEnd a = middle_[i], b = middle_[i + 1];
    const float beside = inSpace ? width : width / std::min(growth(a), growth(b));
    FloatBox box{a, a};
    box.add(b);
    const Vec3f around{beside, beside, beside};
    box.min = box.min - around, box.max = box.max + around;
    parts.clear();
    context_.displayContext->forEachVisible(box, [&](std::span<const ClipPlane* const> planes) {
      float from = 0, to = 1;
      for (const ClipPlane* plane : planes) {
        const float da = float(plane->distance(::to<double>(a))) + beside;
        const float db = float(plane->distance(::to<double>(b))) + beside;
        if (da < 0 && db < 0) return;
        if (da < 0) from = std::max(from, da / (da - db));
        if (db < 0) to = std::min(to, da / (da - db));
      }
      if (from <= to) parts.push_back({from, to});
    });
    // A wide line reaches many pieces of a clip at each place, but its middle is there once.
    std::ranges::sort(parts, {}, &Vec2f::x);
    for (size_t k = 0; k < parts.size();) {
      auto [from, to] = parts[k];
      while (++k < parts.size() && parts[k].x <= to) to = std::max(to, parts[k].y);
      kept.insert(kept.end(), {mix(a, b, from), to == 1 ? b : mix(a, b, to)});
    }
  }
  if (!kept.empty()) middle_ = std::move(kept);
}

// Whether it may lie over itself: not as long as it goes one way.
bool SoftArea::turnsBack() const {
  const Vec3f way = onPicture(middle_.back()) - onPicture(middle_.front());
  for (size_t i = 0; i < middle_.size(); i += 2) {
    const Vec3f step = onPicture(middle_[i + 1]) - onPicture(middle_[i]);
    if (!(step.x * way.x + step.y * way.y > 0)) return true;
  }
  return false;
}

// They are no part of the middle: what is seen through them may lie deeper.
void SoftArea::leaveGaps(const StrokeStyle& style) {
  constexpr float most = 64;  // periods that are worth it
  std::pmr::vector<MiddleEnd> dashes(middle_.get_allocator());
  for (size_t i = 0; i < middle_.size(); i += 2) {
    const MiddleEnd &a = middle_[i], &b = middle_[i + 1];
    const auto add = [&](float from, float to) {
      if (from < to) dashes.insert(dashes.end(), {mix(a, b, from), to == 1 ? b : mix(a, b, to)});
    };
    const auto reaches = [&](float period) {
      const float before = period * a.q - a.u, behind = b.u - period * b.q;
      return before > 0 ? behind > 0 ? before / (before + behind) : 1.0f : 0.0f;
    };
    const float first = a.u / a.q, last = b.u / b.q;
    // Gaps of less than a pixel show nothing.
    const float seen = length(inPixels(b, onPicture(a)));
    if (!(std::abs(first) < StrokeStyle::mostPeriods && last - first < std::clamp(seen / 2, 1.0f, most))) {
      add(0, 1);
      continue;
    }
    for (float period = std::floor(first); period < last; ++period)
      for (size_t k = 0; k < style.dashCount; k += 2)
        add(reaches(period + (k ? style.dashEnds[k - 1] : 0)), reaches(period + style.dashEnds[k]));
  }
  if (!dashes.empty()) middle_ = std::move(dashes);
}

// Steps too short for anyone to see how deep each lies become one.
void SoftArea::joinSteps(float shortest) {
  size_t n = 2;
  for (size_t i = 2; i < middle_.size(); i += 2) {
    const Vec3f step = middle_[n - 1] - middle_[n - 2];
    const float least = shortest / growth(middle_[n - 1]);
    if (middle_[i] == middle_[n - 1] && dot(step, step) < least * least) {
      middle_[n - 1] = middle_[i + 1];
    } else {
      middle_[n] = middle_[i], middle_[n + 1] = middle_[i + 1];
      n += 2;
    }
  }
  middle_.resize(n);
}

void SoftArea::draw(const StrokeStyle& style) {
  const bool perspective = context_.renderState->def.perspective, inSpace = style.worldWidths;
  float width = 2 * style.maxHalfWidth;
  if (perspective) cutMiddle();
  const AtExit forget([this] {
    points_.clear(), middle_.clear(), ends_.clear();
    covered_.reset();
  });
  if (points_.empty() || middle_.empty()) return;
  if (context_.displayContext->clipPathMode()) clipMiddle(width, inSpace);
  nearest_ = 0;
  if (perspective && inSpace) {
    const Vec3f nearest = *std::ranges::max_element(middle_, {}, &Vec3f::z);
    nearest_ = nearest.z, width *= growth(nearest);
  }
  isEven_ = findPlane(width, style.eye);
  if (perspective) {
    plane_ = planeInPerspective(style.eye);
    isEven_ = plane_.has_value(), slope_ = {};
  }
  if (!isEven_) {
    if (style.fill == StrokeStyle::Fill::Dashes && !waits() && turnsBack()) leaveGaps(style);
    joinSteps(std::max(width / 32, 0.5f / context_.renderState->pixelsPerUnit[0]));
  }
  Raster raster = findRaster();
  Vec3f& origin = raster.origin;
  if (!perspective) origin.z = middle_[0].z + dot(slope_, Vec2f{origin.x - middle_[0].x, origin.y - middle_[0].y});
  Pieces pieces{{std::pmr::vector<Vec2f>(points_.get_allocator()), std::move(ends_)}, std::move(middle_)};
  if (isEven_ && !waits() && context_.passKind != PassKind::Blend) pieces.middle.clear();
  pieces.points.reserve(points_.size());
  for (const Vec3f& p : points_) pieces.points.push_back(inPixels(p, origin));
  // All run the same way around, so that they add up.
  uint32_t first = 0;
  for (const uint32_t end : pieces.ends) {
    const std::span piece = std::span(pieces.points).subspan(first, end - first);
    float area = 0;
    for (size_t i = 2; i < piece.size(); ++i) area += cross(piece[i - 1] - piece[0], piece[i] - piece[0]);
    if (area < 0) std::ranges::reverse(piece);
    first = end;
  }
  points_.assign(1, origin);
  width_ = width;
  drawParts(std::move(pieces), raster);
}

// A ribbon with a plane of its own is whole there, however flat one looks along it. Another one faces the eye: it is
// painted in the plane of its middle, unless that is seen so much from its side that it would lie before all else.
std::optional<SoftArea::Plane> SoftArea::planeInPerspective(const Vec3f& eye) const {
  // The nearest place tells the others best, but at the front of the view nothing can be lifted over a face.
  const float front = 2 * context_.renderState->def.near;
  Vec3f foot = *std::ranges::min_element(middle_, {}, &Vec3f::z);
  for (const Vec3f& p : middle_)
    if (-p.z > front && p.z > foot.z) foot = p;
  const auto across = [&](const Vec3f& way) -> Plane {
    const Vec3f normal = normalized(way);
    return {normal, foot, dot(normal, foot)};
  };
  const Plane own = across(eye);
  const auto isIn = [&](const Vec3f& p) {
    constexpr float rounding = 4e-6f;
    return std::fabs(dot(own.normal, p) - own.level) <= rounding * (length(p) + length(foot));
  };
  if (std::ranges::all_of(middle_, isIn)) {
    constexpr float flattest = 1e-4f;
    const float side = own.level < 0 ? -1 : 1;
    const auto isSeen = [&](const Vec3f& p) { return dot(own.normal, p) * side > flattest * length(p); };
    return std::ranges::all_of(points_, isSeen) ? std::optional(own) : std::nullopt;
  }
  if (!isEven_) return std::nullopt;
  const Plane even = across({-slope_.x, -slope_.y, 1});
  const auto faces = [&](const Vec3f& p) {
    const float steeper = dot(even.normal, p) / (even.normal.z * p.z);
    return steeper > 1 / steepest && steeper < steepest;
  };
  return std::ranges::all_of(points_, faces) ? std::optional(even) : std::nullopt;
}

Vec2f SoftArea::inPixels(const Vec3f& p, const Vec3f& origin) const {
  const Vec3f at = onPicture(p);
  return toPixels({at.x - origin.x, at.y - origin.y});
}

Vec2f SoftArea::toPixels(Vec2f step) const {
  const RDRenderState& view = *context_.renderState;
  if (view.plotRotated) step = turnedInView(view, view.plotMatrix, step);
  return {step.x * scale_.x, step.y * scale_.y};
}

Vec2f SoftArea::fromPixels(Vec2f step) const {
  const RDRenderState& view = *context_.renderState;
  step = {step.x / scale_.x, step.y / scale_.y};
  return view.plotRotated ? turnedInView(view, view.plotInverse, step) : step;
}

SoftArea::Raster SoftArea::findRaster() const {
  const RDRenderState& state = *context_.renderState;
  const ViewDefinition& view = state.def;
  Vec3f origin = onPicture(points_[0]);
  origin.x = std::clamp(origin.x, view.xMin - nearby / scale_.x, view.xMax + nearby / scale_.x);
  origin.y = std::clamp(origin.y, view.yMin - nearby / scale_.y, view.yMax + nearby / scale_.y);
  // A part of the view has pixels of its own alone. In a large one floats tell them worse.
  const Rect &all = state.viewport, &page = state.sidePlaneRect;
  Rect part = intersection(all, page);
  Vec2f at{(origin.x - view.xMin) * scale_.x, (origin.y - view.yMin) * scale_.y};
  float above = (view.yMax - origin.y) * scale_.y;
  if (state.plotRotated) {
    const Rect seen = intersection(all, boxOfTurned(state, state.plotInverse, page));
    part = intersection(page, boxOfTurned(state, state.plotMatrix, seen));
    const Vec2f middle{(view.xMin + view.xMax) / 2, (view.yMin + view.yMax) / 2};
    at =
        toPixels(Vec2f{origin.x, origin.y} - middle) + Vec2f{float(all.w) / 2, float(all.h) / 2} + asideOfTurned(state);
    above = float(all.h) - at.y;
  }
  const Vec2f around{2 + float(all.w) * 1e-6f, 2 + float(all.h) * 1e-6f};
  const Vec2f corner{float(part.x - all.x) - at.x, above - float(part.y - all.y)};
  // The middle of a pixel lies at a whole place.
  return {origin,
          {at.x + 0.5f - std::floor(at.x), at.y + 0.5f - std::floor(at.y)},
          {corner.x - around.x, corner.y - float(part.h) - around.y},
          {corner.x + float(part.w) + around.x, corner.y + around.y}};
}

// Of a view that is far larger than its window little is.
bool SoftArea::isPainted(Vec2f low, Vec2f high) const {
  const RDRenderState& view = *context_.renderState;
  // Pixels that its edges reach, and what floats tell so far away.
  const float reach = 2 + 1e-6f * std::max({-low.x, -low.y, high.x, high.y});
  const auto corner = [&](float x, float y) {
    const Vec2f step = fromPixels({x, y});
    return points_[0] + Vec3f{step.x, step.y, 0};
  };
  const float left = low.x - reach, right = high.x + reach, below = low.y - reach, above = high.y + reach;
  const std::array corners{corner(left, below), corner(left, above), corner(right, below), corner(right, above)};
  return !isBeyondPlane(std::span(view.planes).first(4), corners);  // its depth is that of the stroke
}

// Of whole pixels that two pieces cover, the others change nothing; one alone may miss a little of them by rounding.
void SoftArea::leaveCovers(Pieces& pieces, Vec2f low, Vec2f high) {
  uint32_t first = 0, covers = 0;
  for (const uint32_t end : pieces.ends) {
    uint32_t corners = 0;  // convex pieces cover the box whose corners they have
    for (uint32_t i = first; i < end; ++i) {
      const Vec2f p = pieces.points[i];
      if ((p.x == low.x || p.x == high.x) && (p.y == low.y || p.y == high.y))
        corners |= 1u << ((p.x == high.x) + 2 * (p.y == high.y));
    }
    if (corners == 0xF && ++covers == 2) {
      const Vec2f right{high.x, low.y}, left{low.x, high.y};
      pieces.points = {low, right, high, left, low, right, high, left};
      pieces.ends = {4, 8};
      return;
    }
    first = end;
  }
}

// Parted along the borders of pixels, what is large leaves no seam. What lies beside the view is left out.
void SoftArea::drawParts(Pieces pieces, const Raster& raster) const {
  Vec2f low = pieces.points[0], high = low;
  for (const Vec2f p : pieces.points)
    for (size_t k = 0; k < 2; ++k) low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
  if (low.x > raster.high.x || low.y > raster.high.y || high.x < raster.low.x || high.y < raster.low.y) return;
  const auto onBorders = [&](Vec2f p) {
    return std::round(p.x + raster.fraction.x) - raster.fraction.x == p.x &&
           std::round(p.y + raster.fraction.y) - raster.fraction.y == p.y;
  };
  if (pieces.ends.size() > 2 && onBorders(low) && onBorders(high)) leaveCovers(pieces, low, high);
  const size_t k = high.x - low.x > high.y - low.y ? 0 : 1;
  if (!(high[k] - low[k] > largest) || !std::isfinite(high[k] - low[k])) return drawShape(pieces, low, high);
  if (!isPainted(low, high)) return;
  const float at = std::floor((low[k] + high[k]) / 2 + raster.fraction[k]) - raster.fraction[k];
  if (!(at > low[k] && at < high[k])) return;  // so far out no pixels lie
  for (const float side : {-1.0f, 1.0f}) {
    Pieces part{{std::pmr::vector<Vec2f>(pieces.points.get_allocator()),
                 std::pmr::vector<uint32_t>(pieces.points.get_allocator())},
                std::pmr::vector<MiddleEnd>(pieces.points.get_allocator())};
    // Tips of joints reach farther than the line is wide.
    const float least = at * side - 2 * width_ * mostPixels() - 2;
    for (size_t i = 0; i < pieces.middle.size(); i += 2) {
      const MiddleEnd &a = pieces.middle[i], &b = pieces.middle[i + 1];
      const float from = inPixels(a, points_[0])[k] * side, to = inPixels(b, points_[0])[k] * side;
      if (std::max(from, to) >= least) part.middle.insert(part.middle.end(), {a, b});
    }
    uint32_t first = 0;
    for (const uint32_t end : pieces.ends) {
      const size_t start = part.points.size();
      for (uint32_t i = first; i < end; ++i) {
        const Vec2f p = pieces.points[i], q = pieces.points[i + 1 < end ? i + 1 : first];
        const float hp = (p[k] - at) * side, hq = (q[k] - at) * side;
        if (hp >= 0) part.points.push_back(p);
        if ((hp < 0) == (hq < 0)) continue;
        Vec2f m = p + (q - p) * (hp / (hp - hq));
        m[k] = at;
        part.points.push_back(m);
      }
      if (part.points.size() > start + 2)
        part.ends.push_back(uint32_t(part.points.size()));
      else
        part.points.resize(start);
      first = end;
    }
    if (!part.ends.empty()) drawParts(std::move(part), raster);
  }
}

void SoftArea::drawShape(Pieces& pieces, Vec2f low, Vec2f high) const {
  const auto axis = [this](Vec2f step) { return Vec3f{step.x, step.y, dot(slope_, step)}; };
  Vec3f origin = points_[0], x = axis(fromPixels({unit, 0})), y = axis(fromPixels({0, unit}));
  if (plane_) {
    const Vec3f& n = plane_->normal;
    const Vec3f along = normalized(std::fabs(n.x) < 0.5f ? Vec3f{0, n.z, -n.y} : Vec3f{n.y, -n.x, 0});
    const Vec3f across = cross(n, along);
    low = Vec2f{INFINITY, INFINITY}, high = low * -1.0f;
    for (Vec2f& p : pieces.points) {
      const Vec2f step = fromPixels(p);
      const Vec3f at = plane_->at(points_[0] + Vec3f{step.x, step.y, 0}) - plane_->foot;
      p = Vec2f{dot(at, along), dot(at, across)} * scale_.x;
      for (size_t k = 0; k < 2; ++k) low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
    }
    origin = plane_->foot, x = along * (unit / scale_.x), y = across * (unit / scale_.x);
  }
  for (Vec2f& p : pieces.points) p = p * (1 / unit);
  AreaShape shape(pieces, low * (1 / unit), high * (1 / unit));
  if (plane_) shape.hull = pieces.points;
  const ViewDefinition& view = context_.renderState->def;
  const float above = view.perspective ? width_ / view.distance : width_;
  const std::pmr::vector<Vec3f> ends(pieces.middle.begin(), pieces.middle.end(), pieces.middle.get_allocator());
  std::pmr::vector<float> widths(pieces.middle.get_allocator());
  if (std::ranges::any_of(pieces.middle, [](const MiddleEnd& end) { return end.width != 1; }))
    for (const MiddleEnd& end : pieces.middle) widths.push_back(end.width);
  shape.middle = {.ends = ends,
                  .reach = width_ / 2 * mostPixels() + 1,
                  .above = above,
                  .nearest = nearest_,
                  .perspective = view.perspective,
                  .isEven = isEven_,
                  .shown = {},  // all
                  .widths = widths};
  const GlyphShape* const shapes[] = {&shape};
  context_.fx->glyphs({shapes, {&origin, 1}, {&x, 1}, {&y, 1}});
}
