#include "geometry/shapes/texture_frame.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "draw/draw_context.h"
#include "kernel/splines/bezier_shape.h"
#include "resources/gradient.h"
#include "resources/symbology.h"

namespace {

constexpr float sameDirection = 0.99996f, smallest = std::numeric_limits<float>::min();

struct Extent {
  Vec3f low, high;
  void grow(const Vec3f& p) {
    for (size_t k = 0; k < 3; ++k) low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
  }
};

// A length, squared, that is nothing beside the box of the points.
float nothingBeside(const PointArray& points) {
  if (points.empty()) return 0;
  Extent box{to<float>(points[0]), to<float>(points[0])};
  for (size_t i = 1; i < points.size(); ++i) box.grow(to<float>(points[i]));
  const Vec3f size = (box.high - box.low) * 1e-6f;
  return dot(size, size);
}

// Of what lies on the outline, along two directions and away from their plane.
Extent extentAlong(const Vec3f& u, const Vec3f& v, const CurveChain& outline) {
  const PointArray& points = outline.points;
  const Vec3f away = cross(u, v);
  const auto flat = [&](size_t i) {
    const Vec3f p = to<float>(points[i]);
    return Vec3f{dot(p, u), dot(p, v), dot(p, away)};
  };
  const Vec3f first = flat(outline.pieces.empty() ? 0 : size_t(outline.pieces[0].firstPoint));
  Extent extent{first, first};
  const auto grow = [&](size_t begin, size_t count) {
    for (size_t i = begin; i < begin + count; ++i) extent.grow(flat(i));
  };
  if (outline.pieces.empty()) grow(0, points.size());
  for (const CurvePiece& piece : outline.pieces) {
    const size_t begin = size_t(piece.firstPoint), count = piece.count();
    if (piece.word & CurvePiece::Straight || count < 3 || count > maxBezierDegree + 1) {
      grow(begin, count);
      continue;
    }
    std::array<Vec3f, maxBezierDegree + 1> control;
    for (size_t i = 0; i < count; ++i) control[i] = flat(begin + i);
    const float* weights = outline.weights && piece.firstWeight >= 0 ? outline.weights + piece.firstWeight : nullptr;
    extendBox({count - 1, control.data(), weights}, extent.low, extent.high);
  }
  return extent;
}

TexturePlaneRecord spanned(const Vec3f& u, const Vec3f& v, const Extent& extent) {
  const Vec3f size = extent.high - extent.low;
  const float least = std::max(1e-6f * (size.x + size.y), smallest);
  const auto scaled = [&](const Vec3f& axis, float length) { return length < least ? axis : axis * (1 / length); };
  const Vec3f corner = u * extent.low.x + v * extent.low.y + cross(u, v) * extent.low.z;
  return {corner, scaled(u, size.x), scaled(v, size.y)};
}

}  // namespace

TexturePlaneRecord textureFrame(const Vec3f& normal, const CurveChain& outline) {
  const PointArray& points = outline.points;
  const float tolerance = std::max(nothingBeside(points), smallest);
  for (size_t i = 1; i < points.size(); ++i) {
    const Vec3f edge = to<float>(points[i] - points[i - 1]);
    if (!(dot(edge, edge) > tolerance)) continue;
    const Vec3f u = normalized(edge), v = normalized(cross(normal, u));
    return spanned(u, v, extentAlong(u, v, outline));
  }
  return {{}, {1, 0, 0}, {0, 1, 0}};
}

TexturePlaneRecord gradientFrame(const GradientFill& gradient, const Vec3f& normal, const CurveChain& outline) {
  const Vec3f own = cross(gradient.vector1, gradient.vector2);
  const float same = dot(own, normal);
  const Vec3f u = same > sameDirection    ? gradient.vector1
                  : same < -sameDirection ? -gradient.vector1
                                          : normalized(cross(own, normal));  // where the two planes meet
  const Vec3f v = normalized(cross(normal, u));
  Extent extent = extentAlong(u, v, outline);
  if (const int32_t shape = std::abs(gradient.mode); shape == 4 || shape == 5) {  // round ones stay round
    const Vec3f size = extent.high - extent.low;
    const size_t narrow = size.x < size.y ? 0 : 1;
    const float missing = std::abs(size.x - size.y);
    extent.low[narrow] -= missing / 2, extent.high[narrow] += missing / 2;
  }
  return spanned(u, v, extent);
}

TexturePlaneRecord ellipseFrame(const Vec3f& centre, const Vec3f& axisA, const Vec3f& axisB) {
  return planeOver(centre - axisA - axisB, axisA * 2.0f, axisB * 2.0f);
}

std::optional<TexturePlaneRecord> fillFrame(const RDDrawContext& context, const Vec3f& normal,
                                            const CurveChain& outline, const TexturePlaneRecord* own) {
  if (!context.fillTexture) return {};
  const GradientFill* gradient = context.symbology ? context.symbology->fillWord : nullptr;
  if (gradient && gradient->texture.get() == context.fillTexture) return gradientFrame(*gradient, normal, outline);
  return own ? *own : textureFrame(normal, outline);
}
