#include "geometry/surfaces/edge_tree.h"

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "base/clip_params.h"
#include "draw/draw_context.h"
#include "draw/pixel_margin.h"
#include "draw/project.h"
#include "draw/rdfx.h"

namespace {

constexpr int deepest = 20;  // halvings of one edge

}  // namespace

SurfaceView::SurfaceView(const RDDrawContext& context, const Vec3d& surfaceOrigin, float nothing)
    : origin(to<float>(context.placement.rotationD * surfaceOrigin + context.placement.originView)),
      least(nothing),
      mostSplits(context.renderState->mostSplits()),
      arcSplits(size_t(std::sqrt(float(mostSplits)))),
      onlyCasts(context.shadowPass == ShadowPass::Volume),
      hasEdges(context.edgesOn && !context.renderState->wireframeDisplay),
      perspective(context.renderState->def.perspective),
      context_(context),
      margin_(lineMargin(context)) {}

float SurfaceView::squaredTolerance(float z, float halfPixels) const {
  const RDRenderState& view = *context_.renderState;
  float halfPixel2 = view.pixelTol[1];
  if (perspective) {
    const float depth = std::max(-z, view.def.near);
    halfPixel2 = view.pixelTol[3] * depth * depth;
  }
  constexpr float resolved = 1 / 1024.0f;  // of what is nothing, floats tell this much, squared
  return std::max(halfPixel2 * halfPixels * halfPixels, least * resolved);
}

float SurfaceView::pixelsWithin(Vec3f a, Vec3f b, Vec3f c, Vec3f d) const {
  const Vec3f across = c - a, other = d - b, middle = (a + b + c + d) * 0.25f;
  const float pixel2 = squaredTolerance(middle.z, 2), most = float(mostSplits);
  const float area = std::fabs(dot(cross(across, other), normalized(towardsEye(middle)))) / (2 * pixel2);
  const float length = std::sqrt(std::max(dot(across, across), dot(other, other)) / pixel2);
  return length > 0 ? std::min(length, most) * std::min(area / length, most) : 0;
}

Vec3f SurfaceView::towardsEye(Vec3f p) const { return perspective ? -p : Vec3f{0, 0, 1}; }

template <class P>
SurfaceView::Place SurfaceView::placeOf(const P* points, size_t count) const {
  if constexpr (std::is_same_v<P, WeightedPoint>)
    if (passesInfinite(points, count)) {
      uint32_t positive = 0x3F, negative = 0x3F;  // planes behind which all that has such a weight lies
      for (size_t i = 0; i < count; ++i)
        for (uint32_t k = 0; k < 6; ++k) {
          const Plane& plane = context_.renderState->planes[k];
          const float weighted = dot(points[i].p + (origin - plane.point) * points[i].w, plane.normal);
          if (!(weighted < 0)) positive &= ~(1u << k);
          if (!(weighted > 0)) negative &= ~(1u << k);
        }
      return positive && negative ? Place::Outside : Place::Crossing;
    }
  if (context_.insideView) return Place::Inside;
  if (onlyCasts) return mayDarken(points, count) ? Place::Crossing : Place::Outside;
  uint32_t all = 0x3F, any = 0, codes[2];
  float distances[2][6];
  for (size_t i = 0; i < count; ++i) {
    const size_t k = i & 1;
    codes[k] = viewBoxOutcode(context_.renderState->planes, place(points[i]) + origin, distances[k], margin_);
    all &= codes[k], any |= codes[k];
  }
  // A line may pass the view at a corner.
  if (count == 2 && any && !all && !cutSegment(codes[0], distances[0], codes[1], distances[1])) return Place::Outside;
  return all ? Place::Outside : any ? Place::Crossing : Place::Inside;
}

// Whether a shadow of what lies between these points can fall on something that is seen.
template <class P>
bool SurfaceView::mayDarken(const P* points, size_t count) const {
  const Vec3f first = place(points[0]) + origin;
  FloatBox box{first, first};
  for (size_t i = 1; i < count; ++i) box.add(place(points[i]) + origin);
  Vec3f corners[8];
  for (size_t i = 0; i < 8; ++i)
    corners[i] = {(i & 1 ? box.max : box.min).x, (i & 2 ? box.max : box.min).y, (i & 4 ? box.max : box.min).z};
  return context_.fx->testCasterBox(corners);
}

template SurfaceView::Place SurfaceView::placeOf(const Vec3f*, size_t) const;
template SurfaceView::Place SurfaceView::placeOf(const WeightedPoint*, size_t) const;

// In the widest views the corners are seen at half their distance from the eye. What only casts shadows may lie beside
// the eye, and yet its line or plane pass near it.
float SurfaceView::depthAt(Vec3f p, float distance) const {
  return std::min(p.z, -(onlyCasts ? std::max(distance, length(p)) : distance) / 2);
}

float SurfaceView::seenDepth(Vec3f middle, Vec3f chord) const {
  const float length2 = dot(chord, chord), along = dot(middle, chord);
  const float distance2 = dot(middle, middle) - (length2 > 0 ? along * along / length2 : 0);
  return depthAt(middle, std::sqrt(std::max(distance2, 0.0f)));
}
float SurfaceView::seenDepth(Vec3f point, Vec3f sideA, Vec3f sideB) const {
  const Vec3f across = cross(sideA, sideB);
  const float area2 = dot(across, across);
  return area2 > 0 ? depthAt(point, std::fabs(dot(across, point)) / std::sqrt(area2)) : point.z;
}

template <class P>
EdgeSplit* EdgeBuilder<P>::build(const P* curve, size_t degree, bool inside, Vec2f extent, Vec2f longest) {
  if (degree == 1 && extent.x <= longest.x && extent.y <= longest.y && !passesInfinite(curve, 2)) return nullptr;
  const Vec3f start = place(curve[0]);
  const auto isStart = [&](const P& p) { return dot(place(p) - start, place(p) - start) <= view_.least; };
  if (std::all_of(curve + 1, curve + degree + 1, isStart)) return nullptr;  // a pole
  std::array<P, 2 * maxBezierDegree + 1> points;
  std::copy_n(curve, degree + 1, points.begin());
  const size_t most = std::min(view_.mostSplits, std::max(left_, least_));
  splits_ = most;
  EdgeSplit* const split = halveAgain(points.data(), degree, inside, extent, longest, 0);
  left_ -= std::min(left_, most - splits_);
  return split;
}

// There is room for both halves at the curve.
template <class P>
EdgeSplit* EdgeBuilder<P>::halveAgain(P* curve, size_t n, bool inside, Vec2f extent, Vec2f longest, int level) {
  if (level == deepest || splits_ == 0) return nullptr;
  if (!inside) {
    const auto where = view_.placeOf(curve, n + 1);
    if (where == SurfaceView::Place::Outside) return nullptr;
    inside = where == SurfaceView::Place::Inside;
  }
  const bool ends = inside || !passesInfinite(curve, n + 1);
  const auto at = [curve](size_t i) { return place(curve[i]); };
  if (ends && extent.x <= longest.x && extent.y <= longest.y && view_.isStraight(n, at, view_.origin)) return nullptr;
  --splits_;
  halve(n, curve, curve + n);
  EdgeSplit* split = records_.take();
  split->point = place(curve[n]) + view_.origin;
  const Vec2f half = extent * 0.5f;
  std::array<P, 2 * maxBezierDegree + 1> points;
  for (size_t k = 0; k < 2; ++k) {
    std::copy_n(curve + k * n, n + 1, points.begin());
    split->half[k] = halveAgain(points.data(), n, inside, half, longest, level + 1);
  }
  return split;
}

template class EdgeBuilder<Vec3f>;
template class EdgeBuilder<WeightedPoint>;
