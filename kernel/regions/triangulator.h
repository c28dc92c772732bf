// Cuts a closed ring of 2-D points into triangles.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"

class Triangulator {
 public:
  // Points closer than the root of the tolerance count as one.
  explicit Triangulator(float tolerance2) : tolerance2_(tolerance2) {}

  // Adds a point to the ring, which runs counter-clockwise; the index names it in the result.
  void point(float x, float y, uint32_t index);
  void closeRing();
  // Appends three indices a triangle, counter-clockwise, and returns the number of triangles: 0 when the ring
  // crosses itself or has no area.
  size_t triangulate(std::vector<uint16_t>& indices);

 private:
  struct Vertex {
    Vec2d at;
    uint32_t index, previous, next;
    bool reflex;
  };
  double turn(const Vertex& v) const;
  bool isEar(uint32_t i) const;
  uint32_t removeVertex(uint32_t i);

  float tolerance2_;
  std::vector<Vertex> ring_;
  std::vector<uint32_t> reflex_;  // vertices that can lie inside an ear
};
