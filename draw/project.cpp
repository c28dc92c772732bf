#include "draw/project.h"

#include <algorithm>
#include <cmath>

#include "draw/draw_context.h"
#include "draw/projection.h"

namespace {

// From view coordinates to pixels.
class ToPixels {
 public:
  explicit ToPixels(const RDDrawContext& context) : view_(*context.renderState) {}

  // Writes the perspective factor that weights are divided by.
  Vec2f operator()(const Vec3f& p, float* factor = nullptr) const {
    Vec2f seen = {p.x, p.y};
    if (view_.def.perspective) {
      const float f = -(view_.def.distance / p.z);
      seen = seen * f;
      if (factor) *factor = f;
    }
    if (view_.plotRotated) seen = turnedInView(view_, view_.plotMatrix, seen);
    return {(seen.x - view_.def.xMin) * view_.pixelsPerUnit[0] + float(view_.deviceOrigin[0]),
            (seen.y - view_.def.yMin) * view_.pixelsPerUnit[1] + float(view_.deviceOrigin[1])};
  }

 private:
  const RDRenderState& view_;
};

}  // namespace

void projectPointsToPixels(const RDDrawContext& context, size_t n, const Vec3f* points, const float* weights,
                           Vec3f* outPoints, float* outWeights) {
  const ToPixels toPixels(context);
  for (size_t i = 0; i < n; ++i) {
    float factor = 1;
    const Vec2f pixel = toPixels(points[i], &factor);
    outPoints[i] = {pixel.x, pixel.y, 0};
    outWeights[i] = (weights ? weights[i] : 1) / factor;
  }
}

void projectPointsToPixels2d(const RDDrawContext& context, size_t n, const Vec3f* points, Vec2f* out) {
  const ToPixels toPixels(context);
  for (size_t i = 0; i < n; ++i) out[i] = toPixels(points[i]);
}

std::array<Vec2f, 2> lineOnPage(const RDDrawContext& context, Vec3f a, Vec3f b) {
  const ViewDefinition& def = context.renderState->def;
  const auto isBehind = [&](const Vec3f& p) { return def.perspective && p.z > -def.near; };
  if (isBehind(a) && isBehind(b)) return {};
  const Vec3f border = isBehind(a) || isBehind(b) ? a + (b - a) * ((-def.near - a.z) / (b.z - a.z)) : Vec3f();
  const ToPixels toPixels(context);
  return {toPixels(isBehind(a) ? border : a), toPixels(isBehind(b) ? border : b)};
}

double pixelsBetween(const RDDrawContext& context, const Vec3f& a, const Vec3f& b) {
  const auto [from, to] = lineOnPage(context, a, b);
  return std::hypot(double(to.x) - double(from.x), double(to.y) - double(from.y));
}

float seenDepth(const RDRenderState& view, float z) {
  constexpr float most = 0x1p-10f;
  const ViewDefinition& def = view.def;
  return def.perspective ? -(def.near * most / z) : z * most / std::max(std::abs(def.near), std::abs(def.far));
}

float turnFromEye(const RDRenderState& view, const Vec3f& place, const Vec3f& normal) {
  const Vec3d sight = view.def.perspective ? to<double>(place) : Vec3d{0, 0, -1}, way = to<double>(normal);
  const double size = length(way) * length(sight);
  return size > 0 ? float(dot(way, sight) / size) : 0;
}

bool isMirrored(const RDDrawContext& context) {
  const Mat3f& m = context.placement.rotation;
  return dot(cross(m[0], m[1]), m[2]) < 0;
}

void transformAndProjectPoints(const RDDrawContext& context, const PointArray& points, Vec2f* out) {
  const ToPixels toPixels(context);
  const Placement& placement = context.placement;
  for (size_t i = 0; i < points.size(); ++i) out[i] = toPixels(placement.toView(to<float>(points[i])));
}

FloatBox floatBounds(const PointArray& points) {
  const Vec3f first = to<float>(points[0]);
  FloatBox box{first, first};
  extendBounds(points, box);
  return box;
}

void extendBounds(const PointArray& points, FloatBox& box) {
  points.visit([&](const auto* p) {
    for (size_t i = 0; i < points.size(); ++i) box.add(to<float>(PointArray::widened(p[i])));
  });
}

FloatBox arcControlBounds(const Vec3f& centre, const Vec3f& a, const Vec3f& b, float start, float sweep) {
  constexpr float fullTurn = 6.2831855f;
  sweep = std::clamp(sweep, -fullTurn, fullTurn);
  // Each piece spans less than a right angle; between its ends lies the corner of its tangents.
  const int steps = 2 * (int(2 * std::fabs(sweep) / 3.1415927f) + 1);
  const float step = sweep / float(steps), scale = 1 / std::cos(step);
  FloatBox box;
  for (int i = 0; i <= steps; ++i) {
    const float angle = start + float(i) * step, k = i % 2 ? scale : 1;
    const Vec3f p = centre + a * (std::cos(angle) * k) + b * (std::sin(angle) * k);
    if (i == 0) box = {p, p};
    box.add(p);
  }
  return box;
}
