// Points and line strings.
#include "fx/effects.h"

#include <algorithm>
#include <utility>

#include "draw/thinning.h"
#include "resources/symbology.h"

namespace {

constexpr size_t ThinnedStrip = 32;  // strips of as many points are thinned to half-pixel steps

bool isClosed(uint32_t flags) { return (flags & LineFlag::JoinStart) && (flags & LineFlag::JoinEnd); }

// Colours belong to their points, so a coloured strip stays whole.
bool isThinned(const LineSet& set) {
  return set.points.size() >= ThinnedStrip && !set.indices && !(set.flags & LineFlag::Segments) && !set.colours;
}

// Lets the next lines show where faces hide them, in the style of hidden edges.
class HiddenStyle {
 public:
  HiddenStyle(RDDrawContext& context, bool on) {
    const EdgeStyle& edge = context.edge;
    if (!on || !edge.hiddenWidth) return;
    glib_ = context.glib;
    glib_->hiddenLines = {edge.hiddenWidth, edge.hiddenStyle, {}};
    const bool own = context.renderState->edge.hiddenOptions & EdgeOption::Colour &&
                     !(context.requestedState & state::ConstantColour);
    std::copy_n(own ? context.look.hiddenColour : context.look.colour, 4, glib_->hiddenLines.colour);
  }
  ~HiddenStyle() {
    if (glib_) glib_->hiddenLines.width = 0;
  }
  HiddenStyle(const HiddenStyle&) = delete;
  HiddenStyle& operator=(const HiddenStyle&) = delete;

 private:
  RDGlib* glib_ = nullptr;
};

// Whether all points are within so many pixels of the first one, as seen; `at(i)` is point i in view coordinates.
template <class At>
bool isWithin(float pixels, const RDRenderState& view, size_t count, At at) {
  const Vec3f first = at(0);
  float d = pixels / view.pixelsPerUnit[0];
  if (view.def.perspective) d = -(d * first.z / view.def.distance);
  for (size_t i = 1; i < count; ++i) {
    const Vec3f p = at(i);
    float k = 1;
    if (view.def.perspective) {
      if (std::fabs(p.z) >= 1e-12f)
        k = first.z / p.z;
      else if (p.x >= 1e-12f || p.y >= 1e-12f)
        return false;
    }
    const Vec2f off = {p.x * k - first.x, p.y * k - first.y};
    if (dot(off, off) > d * d) return false;
  }
  return true;
}

LineChains::Start startOf(const LineSet& set) {
  return set.flags & LineFlag::ScaledPattern ? LineChains::Start::Left : LineChains::Start::Given;
}

}  // namespace

void RDFXImp::points(const PointArray& points, const uint8_t* colours) {
  if (points.empty()) return;
  draw([&] {
    selectDrawState(true, false);
    sink_->points(points, colours);
  });
}

void RDFXImp::lines(const LineSet& set) {
  if (set.points.empty() || linesAreDone()) return;
  draw([&] {
    if (set.points.float3()) return submitLines(set);

    const bool defers = options.deferPolygons && !isClosed(set.flags);
    // What is nothing but a line goes to the back end as it came.
    const bool direct = paints() && !isClosed(set.flags) && !defers;
    const bool transform = !set.points.isFloat() || options.transformPoints;
    const bool thin = transform && !defers && isThinned(set);
    LineSet drawn = set;
    if (thin || !direct) {
      size_t n = set.points.size();
      if (thin) {
        stripPoints_.resize(n);
        n = set.points.visit([&](const auto* p) { return thinning::thin(*context_, n, p, stripPoints_.data()); });
      } else {
        toView(*context_, set.points, transform, stripPoints_);
      }
      drawn.points = {n, stripPoints_.data()};
      options.transformPoints = false;
    }
    if (!direct) return submitLines(drawn);
    selectDrawState(true, false);
    if (drawsEdges() && view().edge.ownColour) drawn.flags |= LineFlag::ScaledPattern;
    paintLines(drawn);
  });
}

// Takes up a line string that is joined to others.
bool RDFXImp::collectLines(const LineSet& set) {
  if (set.flags & LineFlag::Unseen && !paints() && !exports()) return true;
  if (!options.deferPolygons || isClosed(set.flags) || set.indices || set.flags & LineFlag::Segments) return false;
  const size_t n = set.points.size();
  const Vec3f* p = inView(n, set.points.float3(), linePoints_);
  float tolerance = 0.01f / view().pixelsPerUnit[0];
  if (view().def.perspective) tolerance *= -1 / view().def.distance * p[0].z;
  deferred_.add(set.flags, n, p, set.colours, tolerance);
  return true;
}

// Segments by index, each from its end on the left.
void RDFXImp::orderSegments(LineSet& set) {
  const Vec3f* p = set.points.float3();
  lineIndices_.clear(), lineWholes_.clear();
  const uint16_t* whole = set.wholes;
  forEachSegment(set, [&](size_t i, size_t j) {
    const size_t seen[] = {i, j};
    if (whole) i = *whole++, j = *whole++;
    // A wide edge that leads to the eye would be a stroke across those that it meets.
    const Vec3f ends[] = {p[i], p[j]}, way = p[j] - p[i], sight = view().def.perspective ? p[i] : Vec3f{0, 0, 1};
    const float along = dot(way, sight);
    const bool leadsToEye = 2 * along * along > dot(way, way) * dot(sight, sight);
    if (context_->look.width > 1 && leadsToEye && isWithin(0.05f, view(), 2, [&](size_t end) { return ends[end]; }))
      return;
    const bool turned = p[i].x > p[j].x || (p[i].x == p[j].x && p[i].y > p[j].y);
    lineIndices_.insert(lineIndices_.end(), {uint16_t(seen[turned]), uint16_t(seen[!turned])});
    if (turned) std::swap(i, j);
    if (whole) lineWholes_.insert(lineWholes_.end(), {uint16_t(i), uint16_t(j)});
  });
  if (whole) set.wholes = lineWholes_.data();
  set.indices = lineIndices_.data();
  set.indexCount = lineIndices_.size();
}

// Draws a line string of points with three floats.
void RDFXImp::submitLines(LineSet set) {
  if (collectLines(set)) return;
  const size_t n = set.points.size();

  selectDrawState(true, false);
  const auto at = [&](size_t i) {
    const Vec3f& p = set.points.float3()[i];
    return options.transformPoints ? context_->placement.toView(p) : p;
  };
  if (!set.indices && isClosed(set.flags) && !(set.flags & LineFlag::Segments) && context_->look.width > 1 &&
      isWithin(2, view(), n, at)) {
    // Joined ends would draw a star.
    set.flags &= ~(LineFlag::JoinStart | LineFlag::JoinEnd);
  }
  if (!paints()) return paintLines(set);

  // Faces that share an edge draw it from the same end, so that it covers the same pixels.
  const bool ordered = drawsEdges() && !(set.flags & ~LineFlag::LoneSegment) && n <= 0x10000;
  const Vec3f* p = set.points.float3();
  size_t count = n;
  if (options.transformPoints) {
    if (ordered) {
      p = inView(n, p, linePoints_);
      options.transformPoints = false;
    } else if (isThinned(set)) {
      linePoints_.resize(n);
      count = thinning::thin(*context_, n, p, linePoints_.data());
      p = linePoints_.data();
      options.transformPoints = false;
    }
  }
  LineSet drawn = {set.flags, {count, p}, set.colours, set.indexCount, set.indices, set.wholes};
  if (ordered) orderSegments(drawn);
  if (ordered && !drawn.indexCount) return;
  // Nor may their dashes fill each other's gaps. Curves belong to one face, and on the screen their pattern would
  // break.
  const bool edge = options.outlineMode || view().edge.ownColour || options.meshFlag;
  if (edge && !(set.flags & LineFlag::Smooth)) drawn.flags |= LineFlag::ScaledPattern;
  const BlendOff opaque(*context_, blendPass() && drawsEdges());
  paintLines(drawn);
}

// Only edges take the scale of the edge patterns.
void RDFXImp::paintLines(const LineSet& set) {
  float& scale = context_->renderState->edgePatternScale;
  const Restore keep(scale);
  if (!drawsEdges()) scale = 1;
  const HiddenStyle hidden(*context_,
                           paints() && !blendPass() && (view().edge.ownColour || (drawsEdges() && !options.lineState)));
  if (set.wholes) return paintCutLines(set);
  if (!joinsSegments(set)) return left_ ? paintPartsLeft(set) : sink_->lines(set);
  segmentPoints_.clear();
  const Vec3f* p = set.points.float3();
  forEachSegment(set, [&](size_t i, size_t j) { segmentPoints_.insert(segmentPoints_.end(), {p[i], p[j]}); });
  const auto draw = [&](size_t count, const Vec3f* points, bool closed) {
    if (left_) return paintPartsLeft({points, count}, closed, set.flags);
    const uint32_t alone = wireframe() ? uint32_t(LineFlag::Smooth) : set.flags & LineFlag::ScaledPattern;
    sink_->lines({closed      ? uint32_t(LineFlag::SmoothOutline)
                  : count > 2 ? uint32_t(LineFlag::Smooth)
                              : alone,
                  {count, points}});
  };
  const auto crossings = exports() ? LineChains::Crossings::RunOn : LineChains::Crossings::End;
  chains_.draw(segmentPoints_.size(), segmentPoints_.data(), crossings, startOf(set), draw);
}

// The pattern of edges runs on over what a clip took away.
void RDFXImp::paintCutLines(const LineSet& set) {
  const Vec3f* const p = set.points.float3();
  segmentPoints_.clear(), seenParts_.clear();
  for (size_t k = 0; k + 1 < set.indexCount; k += 2) {
    const Vec3f whole[] = {p[set.wholes[k]], p[set.wholes[k + 1]]}, &a = p[set.indices[k]], &b = p[set.indices[k + 1]];
    if (segmentPoints_.empty() || !std::equal(whole, whole + 2, segmentPoints_.end() - 2))
      segmentPoints_.insert(segmentPoints_.end(), whole, whole + 2);
    if (a != b) seenParts_.push_back({segmentPoints_.size() / 2 - 1, dot(a - whole[0], a - whole[0]), {a, b}});
  }
  if (seenParts_.empty()) return;
  std::ranges::sort(seenParts_, {}, [](const SeenPart& part) { return std::pair(part.segment, part.start); });
  chains_.draw(segmentPoints_.size(), segmentPoints_.data(), LineChains::Crossings::End, startOf(set),
               [&](size_t count, const Vec3f* points, bool closed) {
                 cutLine_.begin(points[0]);
                 for (size_t i = 0; i + 1 < count; ++i) {
                   const size_t start = chains_.starts()[i];
                   const auto parts = std::ranges::equal_range(seenParts_, start / 2, {}, &SeenPart::segment);
                   cutLine_.add(parts, start % 2, points[i + 1]);
                 }
                 paintCutLine(count, closed, set.flags);
               });
}

// Lines of which a clip leaves parts.
void RDFXImp::paintPartsLeft(const LineSet& set) {
  const Vec3f* const p = set.points.float3();
  if (!set.indices && !(set.flags & LineFlag::Segments))
    return paintPartsLeft({p, set.points.size()}, isClosed(set.flags), set.flags);
  forEachSegment(set, [&](size_t i, size_t j) {
    const Vec3f ends[] = {p[i], p[j]};
    paintPartsLeft(ends, false, set.flags);
  });
}

void RDFXImp::paintPartsLeft(std::span<const Vec3f> string, bool closed, uint32_t flags) {
  cutLine_.begin(string[0]);
  for (size_t i = 0; i + 1 < string.size(); ++i) {
    const Vec3f &a = string[i], &b = string[i + 1];
    const auto at = [&](double share) { return share == 0 ? a : share == 1 ? b : a + (b - a) * float(share); };
    seenParts_.clear();
    for (const auto& [begin, end] : (*left_)(a, b)) seenParts_.push_back({0, 0, {at(begin), at(end)}});
    cutLine_.add(seenParts_, false, b);
  }
  paintCutLine(string.size(), closed, flags);
}

void RDFXImp::paintCutLine(size_t count, bool closed, uint32_t flags) {
  // What is left of a single segment is no part of a longer string.
  const bool alone = count == 2, follows = alone && !wireframe();
  cutLine_.draw(closed, [&](uint32_t word, std::span<const Vec3f> part) {
    if (alone) word &= ~LineFlag::LoneSegment;
    if (!follows) return sink_->lines({word, {part.size(), part.data()}});
    if (!(word & LineFlag::Unseen)) sink_->lines({flags & LineFlag::ScaledPattern, {part.size(), part.data()}});
  });
}

void RDFXImp::drawCutLines(SharesLeft left, FunctionRef<void()> draw) {
  const Restore shares(left_, &left);
  const Restore fill(options.fillFaces, false);
  draw();
}

// Whether it shows where segments meet. Readers of an export want whole lines.
bool RDFXImp::joinsSegments(const LineSet& set) const {
  const bool separate = set.indices ? set.indexCount > 2 : set.flags & LineFlag::Segments && set.points.size() > 2;
  if (!separate || set.flags & LineFlag::Apart || !set.points.float3()) return false;
  if (!paints()) return exports() && (!set.colours || !context_->look.ownColours);
  constexpr size_t most = 20000;  // beyond that it takes too long
  const Look& look = context_->look;
  // White-outs look plain, but go the way of the lines that they cover.
  const MatSymb* const covered = context_->requestedState & state::Background ? context_->symbology : nullptr;
  const bool joined = covered && (context_->lineStyle || covered->lineRgba[3] > 0);
  return !set.colours && set.points.size() <= most && set.indexCount <= most &&
         (look.width > 1 || look.style || look.transparent || joined);
}

bool RDFXImp::setDeferPolygons(bool on) {
  const bool before = std::exchange(options.deferPolygons, on);
  if (on || !context_) return before;
  // They are in view coordinates already.
  const Restore transform(options.transformPoints, false);
  deferred_.replay(context_->lineStyle, [&](uint32_t flags, size_t count, const Vec3f* points, const Vec3f* colours) {
    lines({flags, {count, points}, colours});
  });
  return before;
}
