// How the ribbon of a stroke is seen: the plane in which it lies at each point of the line, and where its edges meet in
// the picture. Vertices that are seen in one place may lie at different depths.
#pragma once

#include <algorithm>

#include "base/vec.h"
#include "draw/render_state.h"
#include "geometry/curves/stroke_style.h"

// A point of a ribbon in view coordinates, as the style stretches them. u / q is its place along the pattern, v / q its
// place across the line.
struct StrokeVertex {
  Vec3f p;
  float u = 0, v = 0, q = 0;
};
inline StrokeVertex mix(const StrokeVertex& a, const StrokeVertex& b, float t) {
  return {a.p + (b.p - a.p) * t, a.u + (b.u - a.u) * t, a.v + (b.v - a.v) * t, a.q + (b.q - a.q) * t};
}

// Through a point of the line; `eye` is its normal, towards the viewer.
struct RibbonPlane {
  Vec3f p, eye;
};

class StrokeSight {
 public:
  StrokeSight(const RDRenderState& view, const StrokeStyle& style) : view_(view), style_(style) {}

  // The normal of the ribbon at a point of the line. Widths in pixels lie in the picture, those of the drawing across
  // the line of sight.
  Vec3f eyeAt(Vec3f p) const {
    return style_.perspective && style_.facesEye && style_.worldWidths ? normalized(-p) : style_.eye;
  }
  // A way from the plane's point, and a vertex, where they are seen in the plane: what is measured there does not
  // depend on how steeply the line comes. A ribbon that does not face the eye follows the line, so that they stay as
  // they are.
  Vec3f seenIn(const RibbonPlane& plane, Vec3f way) const {
    if (!style_.facesEye) return way;
    if (!style_.perspective) return {way.x, way.y, 0};
    const float nearer = dot(way, plane.eye), depth = std::max(view_.def.near, -dot(plane.p, plane.eye));
    return (way * depth + plane.p * nearer) * (1 / std::max(view_.def.near, depth - nearer));
  }
  StrokeVertex seenIn(const RibbonPlane& plane, const StrokeVertex& vertex) const;

  // What is seen at a share of the way from one vertex to another.
  StrokeVertex between(const StrokeVertex& from, const StrokeVertex& to, float share) const;
  // Crosses two segments in the picture; the parameters run along them in space. False when they meet outside both.
  bool cross(Vec3f a0, Vec3f a1, Vec3f b0, Vec3f b1, float& t, float& s) const;
  // Gives ends that meet one place, so that no pixel is left out between them, but each the depth of its own segment: a
  // clip may cut it there.
  void unite(StrokeVertex& a, StrokeVertex& b) const;
  // Half a pixel at a depth, squared.
  float halfPixel2(float z) const;

 private:
  const RDRenderState& view_;
  const StrokeStyle& style_;
};
