#include "geometry/curves/stroke_output.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <utility>

#include "base/cut_polygon.h"
#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/page_piece.h"
#include "draw/pixel_margin.h"
#include "draw/project.h"
#include "draw/rdfx.h"
#include "draw/sent_area.h"
#include "geometry/curves/flatness.h"
#include "resources/texture.h"

StrokeOutput::StrokeOutput(RDDrawContext& context, const StrokeStyle& style)
    : context_(context),
      style_(style),
      paths_(context.fx->wanted().paths && !context.displayContext->clipPathMode() &&
             style.fill != StrokeStyle::Fill::Dashes),
      memory_(context.drawMemory),
      isSoft_(style.fill != StrokeStyle::Fill::Texture && SoftArea::isWanted(context)) {
  if (context.fx->wanted().paths) {
    context.use(Role::Stroke), outline_.emplace(context);
    const PagePiece piece = pieceOf(context);
    const bool waits = piece == PagePiece::Glass && context.fx->keepsFills();  // for what shows through
    if (waits || piece == PagePiece::ClearPicture) paths_ = false;
  }
  context.fx->setLineState(true);
  context.fx->setNormalsOut(true);  // they look to the eye, wherever the line lies
  context.fx->setTransformPoints(false);
  context.fx->setTexture(style.texture);
  if (isSoft_) soft_.emplace(context_, memory_->blocks());
}

StrokeOutput::~StrokeOutput() {
  context_.fx->setTexture(nullptr);
  context_.fx->setNormalsOut(false);
  context_.fx->setLineState(false);
}

void StrokeOutput::path(std::initializer_list<char> ops, std::initializer_list<Vec3f> points) {
  std::array<uint8_t, 8> codes{};
  std::array<Vec2f, 8> pixels;
  *std::ranges::copy(ops, codes.begin()).out = 'h';
  projectPointsToPixels2d(context_, points.size(), points.begin(), pixels.data());
  context_.renderState->exports.polygons(int32_t(ops.size() + 1), codes.data(), &pixels[0].x,
                                         int32_t(context_.entryGroup));
  noteSentArea(context_, [&] {
    constexpr uint16_t fan[] = {0, 1, 2, 0, 2, 3, 0, 3, 4};
    context_.fx->faces({.indexCount = 3 * (points.size() - 2),
                        .indices = fan,
                        .vertexCount = points.size(),
                        .positions = points.begin()});
  });
}

template <class Polygon>
void StrokeOutput::convex(const Polygon& piece) {
  if (!soft_) {
    for (size_t k = 2; k < piece.size(); ++k) solid(piece[0], piece[k - 1], piece[k]);
  } else if (piece.size() > 2) {
    for (size_t k = 0; k < piece.size(); ++k) soft_->add(inView(piece[k].p));
    soft_->endPiece();
  }
}

void StrokeOutput::solid(const StrokeVertex& a, const StrokeVertex& b, const StrokeVertex& c) {
  if (paths_) return path({'m', 'l', 'l'}, {a.p, b.p, c.p});
  if (soft_) return convex(std::array{a, b, c});
  // Textures repeat: whole periods are left out, so that floats stay exact far along the line.
  float periods = 0;
  if (style_.fill == StrokeStyle::Fill::Texture) periods = std::trunc(std::min({a.u / a.q, b.u / b.q, c.u / c.q}));
  for (const StrokeVertex* v : {&a, &b, &c}) {
    points_[count_] = inView(v->p);
    texture_[count_++] = {v->u - periods * v->q, v->v, v->q};
  }
  if (count_ == batchSize) flush();
}

void StrokeOutput::endLine() {
  if (isSoft_ || outline_) flush();
  if (isSoft_ && !soft_) soft_.emplace(context_, memory_->blocks());
  if (outline_) outline_->send();
}

void StrokeOutput::flush() {
  static constexpr auto indices = [] {
    std::array<uint16_t, batchSize> all{};
    for (size_t i = 0; i < batchSize; ++i) all[i] = uint16_t(i);
    return all;
  }();
  if (soft_) soft_->draw(style_);
  if (count_ == 0) return;
  const bool textured = style_.fill == StrokeStyle::Fill::Texture;
  const Vec3f* texture = textured ? texture_.data() : nullptr;
  if (context_.displayContext->clipPathMode()) {
    context_.displayContext->setStroke(count_, points_.data(), texture);
    context_.displayContext->drawIndexedFaces(false, true, 3, count_, indices.data());
  } else {
    context_.fx->faces({.indexCount = count_,
                        .indices = indices.data(),
                        .vertexCount = count_,
                        .positions = points_.data(),
                        .texData = texture,
                        .texKind = textured ? TexKind::WideLine : TexKind::None});
  }
  count_ = 0;
}

// The parts of a piece that lie in dashes: u - r q is even over it, so it is cut like at a plane, square to the line
// however slanted its ends are. False when it is painted whole.
bool StrokeOutput::dashes(std::span<const StrokeVertex> piece) {
  if (style_.fill != StrokeStyle::Fill::Dashes) return false;
  if (isHidden(piece)) return true;
  if (isGrey(piece)) return false;
  struct Polygon {
    std::array<StrokeVertex, mostCorners> corner;
    size_t count = 0;
    size_t size() const { return count; }
    const StrokeVertex& operator[](size_t i) const { return corner[i]; }
    void push_back(const StrokeVertex& v) { corner[count++] = v; }
  };
  Polygon whole;
  float first = FLT_MAX, last = -FLT_MAX;
  for (const StrokeVertex& v : piece) {
    whole.push_back(v);
    first = std::min(first, v.u / v.q), last = std::max(last, v.u / v.q);
  }
  const auto part = [&](float from, float to) {
    const Polygon begun = cutPolygon(whole, [=](const StrokeVertex& v) { return v.u - from * v.q; });
    return cutPolygon(begun, [=](const StrokeVertex& v) { return to * v.q - v.u; });
  };
  const auto fill = [&](const auto& self, float begin, float end) -> void {
    if (end - begin > 32) {  // most of a long piece may lie beside the view
      const float middle = std::floor((begin + end) / 2);
      for (const auto& [from, to] : {std::pair(begin, middle), std::pair(middle, end)}) {
        const Polygon half = part(from, to);
        if (!isBeside(std::span(half.corner).first(half.size()))) self(self, from, to);
      }
      return;
    }
    for (float period = begin; period < end; ++period)
      for (size_t i = 0; i < style_.dashCount; i += 2) {
        const float from = period + (i ? style_.dashEnds[i - 1] : 0), to = period + style_.dashEnds[i];
        if (to < first || from > last || (first < last && (to == first || from == last))) continue;
        convex(part(from, to));
      }
  };
  fill(fill, std::floor(first), std::floor(last) + 1);
  return true;
}

void StrokeOutput::middle(const StrokeVertex& a, const StrokeVertex& b) {
  if (!soft_) return;
  const bool varies = style_.tapered || !style_.facesEye;
  const auto end = [&](const StrokeVertex& v) -> SoftArea::MiddleEnd {
    return {inView(v.p), varies ? std::min(v.v / style_.maxHalfWidth, 1.0f) : 1, v.u, v.q};
  };
  soft_->addMiddle(end(a), end(b));
}

void StrokeOutput::triangle(const StrokeVertex& a, const StrokeVertex& b, const StrokeVertex& c) {
  if (!dashes(std::array{a, b, c})) solid(a, b, c);
}

// Whether the rest of the line lies over all of a piece, or nothing of it is painted.
bool StrokeOutput::isHidden(std::span<const StrokeVertex> piece) const {
  if (!soft_) return false;
  std::array<Vec3f, 4> points;
  std::ranges::transform(piece, points.begin(), [this](const StrokeVertex& v) { return inView(v.p); });
  return soft_->hides(std::span(points).first(piece.size()));
}

// More than two periods a pixel are a grey that nobody can tell from the line. So are a million of them in one view,
// where floats lose them.
bool StrokeOutput::isGrey(std::span<const StrokeVertex> piece) const {
  constexpr float most = 2;
  const float first = piece[0].u / piece[0].q;
  float periods = 0;
  for (const StrokeVertex& v : piece.subspan(1)) periods = std::max(periods, std::abs(v.u / v.q - first));
  if (!(std::abs(first) < StrokeStyle::mostPeriods)) return true;
  if (periods <= most) return false;  // however small it is seen
  std::array<Vec3f, 4> points;
  std::array<Vec2f, 4> at;
  std::ranges::transform(piece, points.begin(), [this](const StrokeVertex& v) { return inView(v.p); });
  projectPointsToPixels2d(context_, piece.size(), points.data(), at.data());
  float longest = 1;
  for (size_t i = 1; i < piece.size(); ++i) longest = std::max(longest, length(at[i] - at[0]));
  const Rect& port = context_.renderState->viewport;
  return !(periods <= most * std::min(longest, 4.0f * float(port.w + port.h)));
}

// Whether a piece lies beside what is painted. Of a part of the view either the sides in use or the saved ones tell.
bool StrokeOutput::isBeside(std::span<const StrokeVertex> piece) const {
  const RDRenderState& view = *context_.renderState;
  std::array<Vec3f, mostCorners> corners;
  std::ranges::transform(piece, corners.begin(), [this](const StrokeVertex& v) { return inView(v.p); });
  const auto points = std::span(corners).first(piece.size());
  const ViewMargin margin = pixelMargin(view, 4);
  return isOutsideView(view, points, margin) ||
         (!context_.pixelMode && isBeyondPlane(std::span(view.savedPlanes).first(4), points, margin));
}

void StrokeOutput::quad(const StrokeVertex& a0, const StrokeVertex& a1, const StrokeVertex& b0,
                        const StrokeVertex& b1) {
  if (dashes(std::array{a0, b0, b1, a1})) return;
  const bool textured = style_.fill == StrokeStyle::Fill::Texture;
  const auto halve = [&](const auto& self, const StrokeVertex& s0, const StrokeVertex& s1, const StrokeVertex& e0,
                         const StrokeVertex& e1, int level) -> void {
    if (level > 4 && isBeside(std::array{s0, s1, e0, e1})) return;
    if (!textured || level == 14 || std::abs(e0.u / e0.q - s0.u / s0.q) <= 32) {
      if (soft_) return convex(std::array{s0, e0, e1, s1});
      solid(s1, s0, e0);
      return solid(e0, e1, s1);
    }
    const StrokeVertex m0 = mix(s0, e0, 0.5f), m1 = mix(s1, e1, 0.5f);
    self(self, s0, s1, m0, m1, level + 1);
    self(self, m0, m1, e0, e1, level + 1);
  };
  halve(halve, a0, a1, b0, b1, 0);
}
