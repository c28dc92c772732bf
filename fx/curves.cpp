// Ellipses, elliptic arcs and Bezier segments.
#include "fx/effects.h"

#include <optional>

#include "base/arcs.h"
#include "base/batch_limits.h"
#include "base/rings.h"

namespace {

// The points of a segment after its apex, at equal steps of its parameter. Arcs have the corners of rings. `control(i)`
// is point i of the batch.
template <class Control>
void appendCurve(const CurveBatch& batch, const CurveSegment& segment, Control control, std::vector<Vec3f>& out) {
  Vec3f p[4];
  const size_t n = segment.controlPoints();
  for (size_t i = 0; i < n; ++i) p[i] = control(segment.firstPoint + i);
  const float* weights =
      segment.cubic || segment.firstWeight == CurveSegment::Unweighted ? nullptr : batch.weights + segment.firstWeight;

  if (segment.apex) out.push_back(control(segment.firstPoint + n));
  out.push_back(p[0]);
  std::optional<ArcWalk> arc;
  if (weights && segment.steps > (weights[0] == weights[2] ? 2 : 1))  // an even arc is halved where its parameter is
    if (const PieceArc piece(weights); piece) arc.emplace(piece, segment.steps);
  const float step = 1 / float(segment.steps);
  for (uint32_t i = 1; i < segment.steps; ++i) {
    const float t = arc ? arc->next() : float(i) * step, s = 1 - t;
    if (segment.cubic) {
      out.push_back(p[0] * (s * s * s) + p[1] * (3 * t * s * s) + p[2] * (3 * t * t * s) + p[3] * (t * t * t));
      continue;
    }
    float b[] = {s * s, 2 * t * s, t * t};
    if (weights) {
      for (size_t k = 0; k < 3; ++k) b[k] *= weights[k];
      const float sum = b[0] + b[1] + b[2];
      for (float& share : b) share /= sum;
    }
    out.push_back(p[0] * b[0] + p[1] * b[1] + p[2] * b[2]);
  }
  out.push_back(p[n - 1]);
}

bool exists(const CurveBatch& batch, const CurveSegment& segment) {
  return segment.steps > 0 && segment.firstPoint + segment.controlPoints() + segment.apex <= batch.points.size();
}

}  // namespace

void RDFXImp::ellipse(const EllipseSet& set) {
  draw([&] {
    const size_t n = set.ring.pointCount();
    ellipsePoints_.resize(n);
    Vec3f* points = ellipsePoints_.data();
    RingWalk ring(set.ring);
    for (size_t i = 0; i < n; ++i) points[i] = ring.next();

    options.transformPoints = false;
    selectDrawState(true, false);  // sets the line width
    // A wide triangle with joined ends would be a blot.
    const bool joined = set.closed && !(set.ring.segments == 3 && context_->look.width > 1);
    lines({joined ? LineFlag::SmoothOutline : LineFlag::Smooth, {n, points}});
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
    options.transformPoints = false;
    faces({FaceKind::Triangles, 3 * n, ellipseIndices_.data(), n + 2, points, nullptr, set.normal, nullptr, texCoords,
           TexKind::Coordinates});
  });
}

void RDFXImp::filledCurves(const CurveBatch& batch) {
  draw([&] {
    options.transformPoints = true;
    const auto flush = [&] {
      faces({.indexCount = ellipseIndices_.size(),
             .indices = ellipseIndices_.data(),
             .vertexCount = curvePoints_.size(),
             .positions = curvePoints_.data(),
             .constantNormal = batch.normal,
             .texData = batch.texData,
             .texKind = batch.texData ? TexKind::Mapping : TexKind::None});
      curvePoints_.clear();
      ellipseIndices_.clear();
    };
    curvePoints_.clear();
    ellipseIndices_.clear();
    for (const CurveSegment& segment : batch.segments) {
      if (!exists(batch, segment) || segment.steps > 0xFFFF - 2) continue;
      if (curvePoints_.size() + segment.steps + 2 > batchLimits::vertices) flush();
      const size_t first = curvePoints_.size();
      appendCurve(
          batch, segment, [&](size_t i) { return to<float>(batch.points[i]); }, curvePoints_);
      for (size_t i = first + 1; i + 1 < curvePoints_.size(); ++i)
        ellipseIndices_.insert(ellipseIndices_.end(), {uint16_t(first), uint16_t(i), uint16_t(i + 1)});
    }
    flush();
  });
}
