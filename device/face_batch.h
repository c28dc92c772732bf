// Faces of many elements in one draw: their vertices are brought into the view here, and carry colour and material.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/point_placement.h"
#include "device/view.h"
#include "draw/rdfx.h"
#include "draw/tess_lists.h"
#include "platform/gpu/gpu.h"

namespace device {

// How the vertices of one set look.
struct FaceStyle {
  // A material's number, from 1 on, and how it is used; 0 for faces without light, which may lie in shadows.
  enum : uint32_t { NumberMask = 0x3FFFFFFF, OwnColours = 0x40000000, FlatNormal = 0x80000000, Shadowed = OwnColours };

  uint32_t colour = 0;  // 0xAARRGGBB
  uint32_t material = 0;
  const Vec3f* colours = nullptr;  // one a vertex, in place of the colour
  float darkens = 0;               // they darken what lies behind, with this opacity
  bool perspective = false;        // decides which side of a flat normal is seen
};

class FaceBatch {
 public:
  struct Vertex {
    Vec3f position, normal;
    uint32_t colour = 0, material = 0;
    Vec3f texel;  // s, t, q
  };
  static const gpu::Layout layout;
  static constexpr size_t mostVertices = 65536;  // indices have 16 bits

  // What there was at some time.
  struct End {
    size_t vertices = 0, indices = 0;
    bool lit = false;
    Vec3f low, high;
  };
  End end() const { return {vertices_.size(), indices_.size(), lit_, low_, high_}; }
  // Takes away what came since.
  void shrink(const End& to) {
    vertices_.resize(to.vertices), indices_.resize(to.indices), lit_ = to.lit, low_ = to.low, high_ = to.high;
  }

  bool empty() const { return indices_.empty(); }
  bool lit() const { return lit_; }  // some of them are
  // Else they take less time in a draw of their own than among strokes.
  bool areFew() const { return indices_.size() <= 3000; }
  // Whether so many more vertices can be numbered.
  bool hasRoom(size_t vertices) const { return vertices_.size() + vertices <= mostVertices; }
  // Adds the faces whose vertices exist and are finite. With a placement, the points come in the coordinates of an
  // element.
  void add(const FaceSet& set, const FaceStyle& style, const PointPlacement* toView, const Mat3f* normals);
  // Adds the faces of lists. When they have more vertices than fit, calls `full`, which empties the batch, between
  // them.
  template <class Full>
  void add(const TessLists& lists, const FaceStyle& style, Full full);
  void append(const FaceBatch& later);  // for which there is room
  void clear() { vertices_.clear(), indices_.clear(), lit_ = false; }

  const std::vector<Vertex>& vertices() const { return vertices_; }
  // The box around them.
  const Vec3f& low() const { return low_; }
  const Vec3f& high() const { return high_; }
  const std::vector<uint16_t>& indices() const { return indices_; }
  // About how many pixels they cover, all together.
  uint64_t cover(const View& view) const;

 private:
  // Grows the box by the vertices from there on. False when not all of them are finite.
  bool reach(size_t first);
  void addCorners(const uint16_t* corners, size_t count);

  std::vector<Vertex> vertices_;
  std::vector<uint16_t> indices_;
  bool lit_ = false;
  Vec3f low_, high_;
  float unused_ = 0;              // read together with the box
  std::vector<uint32_t> places_;  // of listed vertices: where they lie in this batch, 1 on
};

inline void FaceBatch::addCorners(const uint16_t* corners, size_t count) {
  indices_.insert(indices_.end(), corners, corners + 3);
  if (count == 4) indices_.insert(indices_.end(), {corners[3], corners[0], corners[2]});
}

template <class Full>
void FaceBatch::add(const TessLists& lists, const FaceStyle& style, Full full) {
  places_.assign(lists.vertexCount, 0);
  lit_ |= style.material != 0;
  size_t first = vertices_.size();
  const auto visit = [&](const auto& node) {
    constexpr size_t count = std::size(decltype(node.vertex){});
    if (!hasRoom(count)) {
      reach(first);
      full();
      first = 0;
      std::fill(places_.begin(), places_.end(), 0);
      lit_ = style.material != 0;
    }
    if (!std::ranges::all_of(node.vertex, [](const TessVertex* v) { return isFinite(v->position); })) return;
    uint16_t corners[count];
    for (size_t i = 0; i < count; ++i) {
      const TessVertex& v = *node.vertex[i];
      if (v.sequence >= places_.size()) return;
      uint32_t& place = places_[v.sequence];
      if (!place) {
        vertices_.push_back({v.position, v.normal, style.colour, style.material, {v.u, v.v, 1}});
        place = uint32_t(vertices_.size());
      }
      corners[i] = uint16_t(place - 1);
    }
    addCorners(corners, count);
  };
  forEachNode(lists.triangles, lists.triangleCount, visit);
  forEachNode(lists.quads, lists.quadCount, visit);
  reach(first);
}

}  // namespace device
