// Faces without texture coordinates.
#pragma once

#include "base/vec.h"
#include "fx/texcoords/face_split.h"
#include "fx/texcoords/mapping_state.h"
#include "fx/texcoords/vertex_mapping.h"

// Lays triangles flat, each on a texture of its own; two that follow each other as halves of a quad share one.
class Unfolding {
 public:
  // With a size, faces keep their shape, in those units; else they fill the texture.
  Unfolding(const TextureMappingState& state, float size) : state_(state), size_(size) {}

  void lay(SplitCorner (&corners)[3]) {
    const Vec3f &a = corners[0].position, &b = corners[1].position, &c = corners[2].position;
    Vec2f second{1, 0}, third{1, 1};
    if (open_ && a == first_ && b == third_) {
      open_ = false;
      second = thirdUv_;
      third = size_ > 0 ? beside(c) : Vec2f{0, 1};
    } else {
      open_ = true;
      first_ = a, third_ = c;
      edge_ = normalized(b - a);
      if (size_ > 0) second = {length(b - a) * size_, 0}, third = beside(c);
      thirdUv_ = third;
    }
    corners[0].texCoord = transformUv(state_, 0, 0);
    corners[1].texCoord = transformUv(state_, second.x, second.y);
    corners[2].texCoord = transformUv(state_, third.x, third.y);
  }

 private:
  // Along the first edge and away from it.
  Vec2f beside(const Vec3f& p) const {
    const Vec3f d = p - first_;
    return {dot(edge_, d) * size_, length(edge_ == Vec3f{} ? d : cross(edge_, d)) * size_};
  }

  const TextureMappingState& state_;
  const float size_;
  bool open_ = false;  // the other half of a quad may follow
  Vec3f first_, third_, edge_;
  Vec2f thirdUv_;
};
