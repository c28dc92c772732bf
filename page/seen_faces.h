// Tells which of very many triangles on a page can be seen, as its pixels would show them.
#pragma once

#include <algorithm>
#include <limits>
#include <memory_resource>
#include <vector>

#include "base/vec.h"

// Pixels with their seenDepth.
struct PageFace {
  Vec3f corners[3];
};

// Between both, also what is no number: sides of faces can be longer than floats tell.
template <class T>
constexpr T numberWithin(T v, T first, T last) {
  return std::max(first, std::min(v, last));
}

// A part of the page, in pixels.
struct PageBox {
  static constexpr float endless = std::numeric_limits<float>::infinity();
  Vec2f low{endless, endless}, high{-endless, -endless};

  void add(Vec2f p) {
    low = {std::min(low.x, p.x), std::min(low.y, p.y)}, high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  }
  void unite(const PageBox& box) { add(box.low), add(box.high); }
};

inline PageBox boxOf(const PageFace& face) {
  PageBox box;
  for (const Vec3f& p : face.corners) box.add({p.x, p.y});
  return box;
}
struct Depths {
  float farthest, nearest;
};
inline Depths depthsOf(const PageFace& face) {
  const auto [farthest, nearest] = std::minmax({face.corners[0].z, face.corners[1].z, face.corners[2].z});
  return {farthest, nearest};
}

// Drops those that lie behind others, and those without an area.
void dropHidden(std::pmr::vector<PageFace>& faces);
