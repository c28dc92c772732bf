// Points of the view as pixels, and boxes around points.
#pragma once

#include <array>
#include <cmath>
#include <cstddef>

#include "base/point_array.h"
#include "base/vec.h"

struct RDDrawContext;
struct RDRenderState;

// Pixels count up from the bottom, from the plot's origin on.
//
// Points (x, y, 0), with rational weights: 1 when none are given, divided by the perspective factor. Input and output
// may be one array.
void projectPointsToPixels(const RDDrawContext& context, size_t n, const Vec3f* points, const float* weights,
                           Vec3f* outPoints, float* outWeights);
void projectPointsToPixels2d(const RDDrawContext& context, size_t n, const Vec3f* points, Vec2f* out);
// The same for float points in element coordinates.
void transformAndProjectPoints(const RDDrawContext& context, const PointArray& points, Vec2f* out);
// A line in view coordinates as pixels, from where it comes before the eye, and how long it is there.
std::array<Vec2f, 2> lineOnPage(const RDDrawContext& context, Vec3f a, Vec3f b);
double pixelsBetween(const RDDrawContext& context, const Vec3f& a, const Vec3f& b);
// How near the eye a place with this z in view coordinates is: larger is nearer. It changes evenly along every line
// that is seen, and is at most a thousandth of a pixel, so that it does not count in distances on the page.
float seenDepth(const RDRenderState& view, float z);
// How a face at this place in view coordinates is turned to the eye: from -1, towards it, to 1. Exactly from the side,
// but for rounding, nothing is seen of it.
float turnFromEye(const RDRenderState& view, const Vec3f& place, const Vec3f& normal);
inline bool isEdgeOn(float turn) { return std::abs(turn) <= 1e-4f; }

// Whether the element is mirrored on its way to the view: its faces turn the other way then.
bool isMirrored(const RDDrawContext& context);

struct FloatBox {
  Vec3f min, max;

  void add(const Vec3f& p) {
    for (size_t i = 0; i < 3; ++i) {
      if (p[i] < min[i])
        min[i] = p[i];
      else if (p[i] > max[i])
        max[i] = p[i];
    }
  }
  void add(const FloatBox& other) {
    add(other.min);
    add(other.max);
  }
  FloatBox widened(float margin) const {
    const Vec3f around{margin, margin, margin};
    return {min - around, max + around};
  }
  bool overlaps(const FloatBox& other) const {
    return min.x <= other.max.x && other.min.x <= max.x && min.y <= other.max.y && other.min.y <= max.y &&
           min.z <= other.max.z && other.min.z <= max.z;
  }
};

// The box around at least one float point.
FloatBox floatBounds(const PointArray& points);
// The box grown by float points.
void extendBounds(const PointArray& points, FloatBox& box);

// A box around the elliptic arc centre + a cos t + b sin t, t from `start` over `sweep`: that of the corners in which
// its tangents meet.
FloatBox arcControlBounds(const Vec3f& centre, const Vec3f& a, const Vec3f& b, float start, float sweep);
