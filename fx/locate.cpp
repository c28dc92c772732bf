#include "fx/locate.h"

#include <algorithm>

#include "base/clip_params.h"
#include "base/restore.h"
#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/pixel_margin.h"
#include "draw/placed_faces.h"
#include "draw/project.h"
#include "resources/symbology.h"

namespace {

// Where a point appears on the plane of the aperture, whose z is the negative projection distance.
Vec2f seen(const RDDrawContext& context, const Vec3f& p) {
  if (!context.renderState->def.perspective) return {p.x, p.y};
  const float k = context.locate.aperture.z / p.z;
  return {p.x * k, p.y * k};
}

float size(const Vec2f& v) { return std::fabs(v.x) + std::fabs(v.y); }

}  // namespace

// The point of the segment nearest to the cursor hits when no other is nearer; at equal distance the one nearer to the
// eye.
bool LocateSink::segment(const Vec3f& a, const Vec3f& b) {
  auto& locate = context_->locate;
  const Vec3f d = b - a;
  float u, v;
  if (context_->renderState->def.perspective) {
    const Vec3f& ray = locate.ray;
    const float along = dot(d, ray), rays = dot(ray, ray);
    u = dot(a, ray) * along - dot(a, d) * rays;
    v = dot(d, d) * rays - along * along;
  } else {
    u = d.x * (locate.aperture.x - a.x) + d.y * (locate.aperture.y - a.y);
    v = d.x * d.x + d.y * d.y;
  }
  const double t = !(u > 0) ? 0 : u >= v ? 1 : double(u) / v;
  const Vec3f p = to<float>(to<double>(a) * (1 - t) + to<double>(b) * t);
  const Vec2f off = seen(*context_, p) - Vec2f{locate.aperture.x, locate.aperture.y};
  const float distance2 = dot(off, off) * handicap_;
  if (!std::isfinite(distance2)) return false;
  if (locate.hitElement &&
      (locate.hitDistance2 < distance2 || (locate.hitDistance2 == distance2 && !(p.z > locate.hitPoint.z))))
    return false;
  locate.hitElement = context_->element;
  locate.hitDistance2 = distance2;
  locate.hitPoint = p;
  return true;
}

// A triangle under the cursor hits at distance 0 and beats every line; of two the nearer one wins.
bool LocateSink::triangle(const Vec3f* corners) {
  auto& locate = context_->locate;
  const Vec3f &p0 = corners[0], &p1 = corners[1], &p2 = corners[2];
  const Vec2f origin = seen(*context_, p0), e1 = seen(*context_, p1) - origin, e2 = seen(*context_, p2) - origin;
  const Vec2f q = Vec2f{locate.aperture.x, locate.aperture.y} - origin;
  float b1 = cross(q, e2), b2 = cross(e1, q), area = cross(e1, e2);
  if (area < 0) b1 = -b1, b2 = -b2, area = -area;

  // An edge belongs to both of its faces: between them, rounding would lead to what lies behind.
  const float slack = 0x1p-20f * (size(origin) + size(e1) + size(e2)) * (size(e1) + size(e2));
  const bool edgeOn = !(area > 2 * slack);
  if (edgeOn || b1 < -slack || b2 < -slack || b1 + b2 > area + slack) {
    bool hit = false;
    if (edgeOn || b1 <= 0) hit |= segment(p0, p2);
    if (edgeOn || b2 <= 0) hit |= segment(p0, p1);
    if (edgeOn || b1 + b2 > area) hit |= segment(p1, p2);
    return hit;
  }
  Vec3f p;
  if (context_->renderState->def.perspective) {
    const Vec3f square = cross(p1 - p0, p2 - p0);
    p = locate.ray * (dot(square, p0) / dot(square, locate.ray));
  } else {
    const float s = b1 / area, t = b2 / area;
    p = p0 * (1 - s - t) + p1 * s + p2 * t;
  }
  if (!isFinite(p) || (locate.hitElement && locate.hitDistance2 <= 0 && p.z <= locate.hitPoint.z)) return false;
  locate.hitElement = context_->element;
  locate.hitDistance2 = 0;
  locate.hitPoint = p;
  return true;
}

// Most of what is asked lies far from the cursor, beyond one of the planes.
bool LocateSink::isNear(size_t count, const Vec3f* points, const ViewMargin& margin) {
  codes_.assign(count, 0);
  for (int k = 0; k < 6; ++k) {
    const Plane& plane = context_->renderState->planes[k];
    const Vec3f on = to<float>(plane.point), normal = to<float>(plane.normal);
    uint8_t all = 1;
    for (size_t i = 0; i < count; ++i) {
      const uint8_t beyond = dot(points[i] - on, normal) + margin.at(uint32_t(k), points[i]) < 0;
      codes_[i] |= uint8_t(beyond << k), all &= beyond;
    }
    if (all) return false;
  }
  return true;
}

bool LocateSink::wideSegment(const Vec3f& a, const Vec3f& b, const ViewMargin& margin) {
  if (!isFinite(a) || !isFinite(b)) return false;
  const Plane* planes = context_->renderState->planes;
  float distancesA[6], distancesB[6];
  const uint32_t codeA = viewBoxOutcode(planes, a, distancesA, margin);
  const uint32_t codeB = viewBoxOutcode(planes, b, distancesB, margin);
  if (codeA & codeB) return false;
  return !(codeA && codeB && !cutSegment(codeA, distancesA, codeB, distancesB)) && segment(a, b);
}

// Whether the line ends before all that is searched, which it leaves behind its end.
bool LocateSink::endsBefore(const Vec3f& from, const Vec3f& end) const {
  const auto& locate = context_->locate;
  if (context_->renderState->def.perspective && !(from.z < 0 && end.z < 0)) return false;
  const Vec2f at = seen(*context_, end), way = at - seen(*context_, from);
  return dot(Vec2f{locate.aperture.x, locate.aperture.y} - at, way) > locate.reach * length(way);
}

void LocateSink::lines(const LineSet& set) {
  const Vec3f* points = inView(set.points, view_);
  // What is wide is found wherever it is painted; the nearest middle still wins.
  const float half = context_->halfWidth();
  const ViewMargin margin = options_->outlineMode ? edgeMargin()
                            : half > 0.5f         ? pixelMargin(*context_->renderState, half)
                                                  : ViewMargin{};
  if (!isNear(set.points.size(), points, margin)) return;
  // A margin reaches beyond the ends of a line, too, where nothing is painted unless another piece is joined to it.
  const size_t last = set.points.size() - 1;
  const bool hasEnds = margin.everywhere > 0 && !options_->outlineMode && !options_->deferPolygons && !set.indices &&
                       !(set.flags & LineFlag::Segments) && points[0] != points[last];
  forEachSegment(set, [&](size_t i, size_t j) {
    if (codes_[i] & codes_[j]) return;
    if (hasEnds && i == 0 && endsBefore(points[j], points[i])) return;
    if (hasEnds && j == last && endsBefore(points[i], points[j])) return;
    wideSegment(points[i], points[j], margin);
  });
}

namespace {

// What the normals of its corners make of a curved face at a point of it. `flat`, that of the whole face, tells the
// side.
Vec3f curvedNormal(const Vec3f* corners, const Vec3f* normals, size_t count, const Vec3f& p, const Vec3f& flat) {
  const auto share = [&](size_t i, size_t j) {
    return std::max(dot(flat, cross(corners[i] - p, corners[j] - p)), 0.0f);
  };
  const size_t last = count == 4 && !(share(2, 0) > 0) ? 3 : 2, middle = last - 1;
  const Vec3f n =
      normals[0] * share(middle, last) + normals[middle] * share(last, 0) + normals[last] * share(0, middle);
  const float side = dot(n, flat);
  return side == 0 ? flat : side < 0 ? -n : n;
}

}  // namespace

ViewMargin LocateSink::edgeMargin() const {
  const float half = options_->lineState ? 0 : halfEdgeWidth(*context_);  // characters have no edges
  return half > 0.5f ? pixelMargin(*context_->renderState, half) : ViewMargin{};
}

void LocateSink::polygon(const Vec3f* corners, const Vec3f* normals, size_t count, const ViewMargin& edges) {
  // By the diagonals of a quad: two of its corners may lie in one place.
  const Vec3f &a = corners[0], &b = corners[1], &c = corners[2];
  const Vec3f normal = count == 4 ? cross(c - a, corners[3] - b) : cross(b - a, c - a);
  auto& locate = context_->locate;
  const bool turns = options_->sideFlag != (isMirrored(*context_) && !options_->normalsOut);
  const float away = context_->renderState->def.perspective ? dot(normal, a) : -normal.z;
  const Restore farther(handicap_, locate.mode & LocateBit::Normals && (turns ? away < 0 : away > 0) ? 1.001f : 1.0f);
  bool isInside = false, hit = false;
  // In the triangles that are painted: a quad need not be flat.
  for (size_t k = 2; k < count; ++k) {
    ConvexFace part{3, {a, corners[k - 1], corners[k]}};
    if (!part.clip(context_->renderState->planes)) continue;
    isInside = true;
    for (size_t i = 2; i < part.count; ++i) {
      const Vec3f fan[3] = {part.corners[0], part.corners[i - 1], part.corners[i]};
      hit |= triangle(fan);
    }
  }
  for (size_t i = 0; !isInside && edges.everywhere > 0 && i < count; ++i)
    hit |= wideSegment(corners[i], corners[(i + 1) % count], edges);
  if (!hit || !(locate.mode & LocateBit::Normals)) return;
  const Vec3f n = normals ? curvedNormal(corners, normals, count, locate.hitPoint, normal) : normal;
  locate.hitNormal = normalized(turns ? -n : n);
}

void LocateSink::faces(const FaceSet& set) {
  const Vec3f* points = inView({set.vertexCount, set.positions}, view_);
  const ViewMargin edges = edgeMargin();
  if (!isNear(set.vertexCount, points, edges)) return;
  forEachFace(set.kind, set.indexCount, set.indices, set.vertexCount, [&](const uint16_t* indices, size_t count) {
    Vec3f corners[4], normals[4];
    uint8_t beyond = 0x3F;
    for (size_t i = 0; i < count; ++i) corners[i] = points[indices[i]], beyond &= codes_[indices[i]];
    if (beyond) return;
    for (size_t i = 0; set.normals && i < count; ++i) {
      const Vec3f& n = set.normals[indices[i]];
      normals[i] = options_->transformPoints ? normalInView(context_->placement, n) : n;
    }
    polygon(corners, set.normals ? normals : nullptr, count, edges);
  });
}

void LocateSink::lists(const TessLists& lists) {
  const ViewMargin edges = edgeMargin();
  forEachFace(lists, [&](auto... corners) { polygon(corners..., edges); });
}
