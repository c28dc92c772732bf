// Faces without texture coordinates.
#pragma once

#include <algorithm>
#include <iterator>

#include "base/vec.h"
#include "fx/texcoords/face_split.h"
#include "fx/texcoords/mapping_state.h"
#include "fx/texcoords/vertex_mapping.h"

// Lays triangles flat, each on a texture of its own; two that follow each other as halves of a quad share one. In world
// size it runs on over all that follow each other in a plane: polygons are cut in many ways.
class Unfolding {
 public:
  // With a size, faces keep their shape, in those units; else they fill the texture.
  Unfolding(const TextureMappingState& state, float size) : state_(state), size_(size) {}

  void lay(SplitCorner (&corners)[3]) {
    const Vec3f p[] = {corners[0].position, corners[1].position, corners[2].position};
    if (const size_t k = open_ ? startOfDiagonal(p) : 3; k < 3) {
      open_ = false;
      put(corners[k], {0, 0}), put(corners[(k + 1) % 3], thirdUv_);
      SplitCorner& fourth = corners[(k + 2) % 3];
      put(fourth, size_ > 0 ? beside(fourth.position) : Vec2f{0, 1});
    } else if (size_ > 0 && begun_ && runsOn(p)) {
      open_ = false;
      for (SplitCorner& corner : corners) put(corner, flat(corner.position));
    } else {
      begun_ = open_ = true;
      std::copy(std::begin(p), std::end(p), first_);
      edge_ = normalized(p[1] - p[0]), normal_ = {};
      thirdUv_ = size_ > 0 ? beside(p[2]) : Vec2f{1, 1};
      put(corners[0], {0, 0}), put(corners[1], {size_ > 0 ? length(p[1] - p[0]) * size_ : 1, 0});
      put(corners[2], thirdUv_);
    }
    std::copy(std::begin(p), std::end(p), last_);
  }

 private:
  void put(SplitCorner& corner, Vec2f uv) const { corner.texCoord = transformUv(state_, uv.x, uv.y); }

  // Nothing for one whose corners lie on a line.
  static Vec3f normalOf(const Vec3f (&p)[3]) {
    const Vec3f a = p[1] - p[0], b = p[2] - p[0], n = cross(a, b);
    return dot(n, n) > 1e-8f * dot(a, a) * dot(b, b) ? normalized(n) : Vec3f{};
  }
  // Whether an edge joins it to the last one, in the plane of the first.
  bool runsOn(const Vec3f (&p)[3]) {
    const auto shared = std::count_if(std::begin(p), std::end(p), [&](const Vec3f& corner) {
      return std::find(std::begin(last_), std::end(last_), corner) != std::end(last_);
    });
    if (shared != 2) return false;
    const Vec3f normal = normalOf(p);
    if (normal_ == Vec3f{}) normal_ = normalOf(first_);
    if (normal_ == Vec3f{}) normal_ = normal;
    return normal == Vec3f{} || dot(normal_, normal) > 0.99996f;
  }
  // The corner from which the diagonal runs to the next one; 3 without it.
  size_t startOfDiagonal(const Vec3f (&p)[3]) const {
    size_t k = 0;
    while (k < 3 && !(p[k] == first_[0] && p[(k + 1) % 3] == last_[2])) ++k;
    return k;
  }
  // Along the first edge and away from it.
  Vec2f beside(const Vec3f& p) const {
    const Vec3f d = p - first_[0];
    return {dot(edge_, d) * size_, length(edge_ == Vec3f{} ? d : cross(edge_, d)) * size_};
  }
  // The same in the plane, also on the other side of that edge.
  Vec2f flat(const Vec3f& p) const {
    const Vec3f d = p - first_[0];
    return {dot(edge_, d) * size_, dot(cross(normal_, edge_), d) * size_};
  }

  const TextureMappingState& state_;
  const float size_;
  bool begun_ = false;
  bool open_ = false;  // the other half of a quad may follow
  Vec3f first_[3], last_[3], edge_, normal_;
  Vec2f thirdUv_;
};
