// Rings of points in view coordinates, and the caps and sides of solids between them, for the clip to cut.
#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "base/rings.h"
#include "base/vec.h"
#include "draw/texture_plane.h"

class ClipPath;
class PointSet;
struct RDDrawContext;

class RingSet {
 public:
  // The first ring empties the set. It decides whether there are normals and texture coordinates.
  void add(bool first, const Ring& ring, const Ring* normals, std::optional<float> v);
  // The second ring of a cone, with the normals and u of the first one, or with those that are right between corners.
  void addMatched(const Ring& ring, float v, const Ring* blendedNormals);

  // Hand over what the next primitives refer to: all rings, or one with its centre as last point and a flat texture.
  void load(const RDDrawContext& context, PointSet& points) const;
  void loadDisc(const RDDrawContext& context, PointSet& points, size_t ring, const Vec3f& axis1, const Vec3f& axis2);

  // `rims` adds the edges at the two ends as well, and `cutEdges` those that the clip cuts.
  void addDisc(ClipPath& path, const PointSet& points, bool cutEdges) const;
  void addRows(ClipPath& path, const PointSet& points, bool rims, bool cutEdges) const;

 private:
  size_t end(size_t ring) const { return ring + 1 < starts_.size() ? starts_[ring + 1] : positions_.size(); }
  size_t segments(size_t ring) const { return end(ring) - starts_[ring] - 1; }
  void addRim(ClipPath& path, size_t ring) const;

  std::vector<size_t> starts_;  // first point of each ring
  Ring first_;
  std::vector<Vec3f> positions_, normals_;
  std::vector<Vec2f> texCoords_;
  std::vector<Vec3f> centres_, disc_;
  Vec3f discNormal_;
  TexturePlaneRecord discPlane_;
};
