#include "display/ring_set.h"

#include "display/clip_path.h"
#include "display/point_set.h"

void RingSet::add(bool first, const Ring& ring, const Ring* normals, std::optional<float> v) {
  if (first) {
    starts_.clear(), centres_.clear(), first_ = ring;
    positions_.clear(), normals_.clear(), texCoords_.clear();
  }
  const size_t start = positions_.size(), n = ring.pointCount();
  starts_.push_back(start);
  centres_.push_back(ring.centre);
  positions_.resize(start + n);
  RingWalk points(ring);
  for (size_t i = 0; i < n; ++i) positions_[start + i] = points.next();
  if (normals && normals_.size() == start) {
    RingWalk walk(*normals);
    for (size_t i = 0; i < n; ++i) normals_.push_back(to<float>(normalized(to<double>(walk.next()))));
  }
  if (v && texCoords_.size() == start)
    for (size_t i = 0; i < n; ++i) texCoords_.push_back({float(i) / float(std::max(ring.segments, size_t(1))), *v});
}

void RingSet::addMatched(const Ring& ring, float v, const Ring* blendedNormals) {
  if (starts_.size() != 1 || ring.pointCount() > positions_.size()) return;
  const size_t n = positions_.size();
  starts_.push_back(n);
  centres_.push_back(ring.centre);
  positions_.resize(2 * n);
  if (!normals_.empty()) {
    normals_.resize(2 * n);
    std::copy_n(normals_.begin(), n, normals_.begin() + ptrdiff_t(n));
  }
  const bool textured = !texCoords_.empty();
  for (size_t i = 0; i < n && textured; ++i) texCoords_.push_back({texCoords_[i].x, v});
  matchRing(ring, n, &positions_[n], normals_.empty() ? nullptr : &normals_[n], textured ? &texCoords_[n] : nullptr);
  if (blendedNormals && !normals_.empty()) matchNormals(first_, ring, *blendedNormals, n, &normals_[n]);
}

void RingSet::load(const RDDrawContext& context, PointSet& points) const {
  points.clear();
  points.count = positions_.size();
  points.positions = positions_.data();
  if (!normals_.empty() && normals_.size() == positions_.size()) points.normals = normals_.data();
  if (!texCoords_.empty() && texCoords_.size() == positions_.size()) points.texCoords = texCoords_.data();
  points.measure(context);
}

void RingSet::loadDisc(const RDDrawContext& context, PointSet& points, size_t ring, const Vec3f& axis1,
                       const Vec3f& axis2) {
  points.clear();
  if (ring >= starts_.size()) return;
  disc_.assign(positions_.begin() + ptrdiff_t(starts_[ring]), positions_.begin() + ptrdiff_t(end(ring)));
  disc_.back() = centres_[ring];
  points.count = disc_.size();
  points.positions = disc_.data();
  points.measure(context);

  discNormal_ = to<float>(normalized(cross(to<double>(axis1), to<double>(axis2))));
  const size_t neighbour = ring ? ring - 1 : starts_.size() > 1;
  if (dot(discNormal_, centres_[neighbour] - centres_[ring]) > 0) discNormal_ = -discNormal_;  // outwards
  discPlane_ = planeOver(centres_[ring] - axis1 - axis2, axis2 * 2.0f, axis1 * 2.0f);
  points.faceNormal = &discNormal_;
  points.facePlane = &discPlane_;
}

void RingSet::addDisc(ClipPath& path, const PointSet& points, bool cutEdges) const {
  const size_t n = points.count - 1;
  const bool turned = n > 1 && dot(cross(disc_[0] - disc_[n], disc_[1] - disc_[n]), discNormal_) < 0;
  for (size_t i = 0; i < n; ++i) {
    const size_t before = i ? i - 1 : n - 1;
    turned ? path.addTriangle(n, i, before, cutEdges) : path.addTriangle(n, before, i, cutEdges);
  }
}

void RingSet::addRim(ClipPath& path, size_t ring) const {
  for (size_t i = starts_[ring]; i + 1 < end(ring); ++i)
    if (positions_[i] != positions_[i + 1]) path.addSegment(i, i + 1, TriFaceGroup::Pairs);
}

void RingSet::addRows(ClipPath& path, const PointSet& points, bool rims, bool cutEdges) const {
  if (starts_.size() < 2) return;
  const bool front =
      !points.normals || ringsFaceNormals(points.positions, points.normals, segments(0) + 1, segments(1) + 1,
                                          points.modelTolerance * points.modelTolerance);
  for (size_t r = 1; r < starts_.size(); ++r) {
    const auto add = [&](const size_t(&quad)[4]) { path.addQuad(std::to_array(quad), cutEdges); };
    joinRings(points.positions, points.normals, starts_[r - 1], segments(r - 1), starts_[r], segments(r), front, add);
  }
  if (rims) addRim(path, 0), addRim(path, starts_.size() - 1);
}
