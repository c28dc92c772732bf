// Ellipses and elliptic arcs, by a recurrence without trigonometry.
#include "fx/effects.h"

#include <algorithm>

#include "base/rings.h"

void RDFXImp::ellipse(const EllipseSet& set) {
  if (set.segments < 0) return;
  draw([&] {
    const int32_t pass = helper_.pass();
    if (pass == 1 && (blendPass() || silhouetteMode())) return;
    const size_t n = size_t(set.segments) + 1;
    ellipsePoints_.resize(n);
    Vec3f* points = ellipsePoints_.data();
    Ring ring = {set.first, set.second, set.k};
    for (size_t i = 0; i < n; ++i) points[i] = set.centre + ring.next();

    if (pass == 2 && silhouetteMode() && paints()) {
      for (size_t i = 0; i + 1 < n; ++i) {
        const float inclination = faceInclination(points[i], points[i + 1], set.centre, view().def.perspective);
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
    const bool joined = set.closed && !(set.segments == 3 && context_->lineWidth > 1);
    lines({joined ? LineFlag::SmoothOutline : LineFlag::Passed | LineFlag::OpenStart | LineFlag::OpenEnd, {n, points}});
  });
}

void RDFXImp::filledEllipse(const EllipseSet& set) {
  // The rim and its first point again, around the centre; 16 bits number them.
  if (set.segments < 0 || set.segments > 0xFFFF - 1) return;
  draw([&] {
    const size_t n = size_t(set.segments);
    ellipsePoints_.resize(n + 2);
    Vec3f* points = ellipsePoints_.data();
    points[0] = set.centre;
    Ring ring = {set.first, set.second, set.k};
    for (size_t i = 1; i <= n; ++i) points[i] = set.centre + ring.next();
    points[n + 1] = points[1];

    const Vec2f* texCoords = nullptr;
    if (set.uvCentre && (context_->textureMapping || options.texture)) {
      ellipseTexCoords_.resize(n + 2);
      ellipseTexCoords_[0] = *set.uvCentre;
      Ring uvs = {{set.uvFirst->x, set.uvFirst->y, 0}, {set.uvSecond->x, set.uvSecond->y, 0}, set.k};
      for (size_t i = 1; i <= n + 1; ++i) {
        const Vec3f uv = uvs.next();
        ellipseTexCoords_[i] = *set.uvCentre + Vec2f{uv.x, uv.y};
      }
      texCoords = ellipseTexCoords_.data();
    }

    // Seen from where the normal points to, the triangles turn counterclockwise.
    const bool reversed = set.normal && dot(*set.normal, cross(set.first, set.second)) > 0;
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
