// Ellipses, elliptic arcs and Bezier segments.
#include "fx/effects.h"

#include <algorithm>

#include "base/rings.h"

void RDFXImp::ellipse(const EllipseSet& set) {
  draw([&] {
    const int32_t pass = helper_.pass();
    if (pass == 1 && (blendPass() || silhouetteMode())) return;
    const size_t n = set.ring.pointCount();
    ellipsePoints_.resize(n);
    Vec3f* points = ellipsePoints_.data();
    RingWalk ring(set.ring);
    for (size_t i = 0; i < n; ++i) points[i] = ring.next();

    if (pass == 2 && silhouetteMode() && paints()) {
      for (size_t i = 0; i + 1 < n; ++i) {
        const float inclination = faceInclination(points[i], points[i + 1], set.ring.centre, view().def.perspective);
        helper_.addSilhouetteEdge(points[i], points[i + 1], {}, {std::min(inclination, 1.0f)});
      }
      options.outlineMode = true;
      helper_.flushSilhouetteEdges();
      if (view().edge.hiddenWidth) helper_.flushHiddenEdges();
      return;
    }
    options.transformPoints = 0;
    selectDrawState(true, false);  // sets the line width
    // A wide triangle with joined ends would be a blot.
    const bool joined = set.closed && !(set.ring.segments == 3 && context_->lineWidth > 1);
    lines({joined ? LineFlag::SmoothOutline : LineFlag::Passed | LineFlag::OpenStart | LineFlag::OpenEnd, {n, points}});
  });
}

void RDFXImp::filledEllipse(const EllipseSet& set) {
  // The rim and its first point again, around the centre; 16 bits number them.
  const size_t n = set.ring.segments;
  if (n > 0xFFFF - 1) return;
  draw([&] {
    ellipsePoints_.resize(n + 2);
    Vec3f* points = ellipsePoints_.data();
    points[0] = set.ring.centre;
    RingWalk ring(set.ring);
    for (size_t i = 1; i <= n + 1; ++i) points[i] = ring.next();

    const Vec2f* texCoords = nullptr;
    if (set.texCoords && (context_->textureMapping || options.texture)) {
      ellipseTexCoords_.resize(n + 2);
      ellipseTexCoords_[0] = {set.texCoords->centre.x, set.texCoords->centre.y};
      RingWalk uvs(*set.texCoords);
      for (size_t i = 1; i <= n + 1; ++i) {
        const Vec3f uv = uvs.next();
        ellipseTexCoords_[i] = {uv.x, uv.y};
      }
      texCoords = ellipseTexCoords_.data();
    }

    // Seen from where the normal points to, the triangles turn counterclockwise.
    const bool reversed = set.normal && dot(*set.normal, cross(set.ring.a, set.ring.b)) > 0;
    ellipseIndices_.resize(3 * n);
    for (size_t i = 1; i <= n; ++i) {
      uint16_t* triangle = &ellipseIndices_[3 * (i - 1)];
      triangle[0] = 0;
      triangle[1] = uint16_t(reversed ? i : i + 1);
      triangle[2] = uint16_t(reversed ? i + 1 : i);
    }
    options.transformPoints = 0;
    faces({FaceKind::Triangles, 3 * n, ellipseIndices_.data(), n + 2, points, nullptr, set.normal, nullptr, texCoords,
           TexKind::Coordinates});
  });
}
