// The edges of a mesh, each once, and the sides of its faces that are seen there.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "fx/silhouette.h"

class DrawnEdges {
 public:
  // Faces have points of their own, for their normals: those in one place count as one.
  void begin(size_t count, const Vec3f* points);
  // An edge by the numbers of its ends; it may be added for each of its faces.
  void add(size_t a, size_t b);
  // A triangle (a, b, c) or a quad.
  void face(const size_t* vertices, size_t corners, bool perspective);

  struct Edge {
    uint32_t end, next;                // the higher place, and the next edge from the lower one
    bool front = false, back = false;  // the eye sees a face at it turn counterclockwise, or clockwise
    bool taken = false;
  };
  // An edge that was added. There is nothing the second time, so that it is drawn once.
  const Edge* take(size_t a, size_t b);

 private:
  Edge* find(size_t a, size_t b);

  const Vec3f* points_ = nullptr;
  std::vector<uint32_t> places_;  // the first point in the place of each point
  std::vector<uint32_t> slots_;   // hash table of places: one more than the first point
  std::vector<uint32_t> heads_;   // one more than the newest edge from each place
  std::vector<Edge> edges_;
};
