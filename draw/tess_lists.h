// Tessellations: linked segments, triangles and quads over shared vertices.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/vec.h"

struct TessVertex {
  Vec3f position, normal;
  float u = 0, v = 0;
  uint32_t sequence = 0;  // index of the vertex in its lists, given by numberVertices
};

// One element of a list over N vertices.
template <size_t N>
struct TessNode {
  TessNode* next = nullptr;
  TessVertex* vertex[N] = {};
};
using TessSegment = TessNode<2>;
using TessTriangle = TessNode<3>;
using TessQuad = TessNode<4>;

struct TessLists {
  const TessSegment* segments = nullptr;
  const TessTriangle* triangles = nullptr;
  const TessQuad* quads = nullptr;
  size_t segmentCount = 0, triangleCount = 0, quadCount = 0;
  uint32_t vertexCount = 0;  // 0 until the vertices are numbered
};

// Visits at most `count` elements of a list that may end earlier.
template <size_t N, class F>
void forEachNode(const TessNode<N>* node, size_t count, F visit) {
  for (; node && count > 0; node = node->next, --count) visit(*node);
}

// Visits the vertices of segments, triangles and quads, each as often as it is named.
template <class F>
void forEachVertex(const TessLists& lists, F visit) {
  const auto visitAll = [&](const auto& node) {
    for (TessVertex* v : node.vertex) visit(*v);
  };
  forEachNode(lists.segments, lists.segmentCount, visitAll);
  forEachNode(lists.triangles, lists.triangleCount, visitAll);
  forEachNode(lists.quads, lists.quadCount, visitAll);
}

// Numbers the vertices from 0 in the order in which segments, triangles and quads first name them. Back ends take
// numbered lists only.
inline void numberVertices(TessLists& lists) {
  constexpr uint32_t none = ~0u;
  forEachVertex(lists, [](TessVertex& v) { v.sequence = none; });
  lists.vertexCount = 0;
  forEachVertex(lists, [&](TessVertex& v) {
    if (v.sequence == none) v.sequence = lists.vertexCount++;
  });
}
