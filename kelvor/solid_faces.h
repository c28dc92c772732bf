// The faces of round solids, made of their rings: the side of a cone or of a surface of revolution, and the caps.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/function_ref.h"
#include "base/vec.h"
#include "draw/rdfx.h"
#include "kelvor/faces.h"

namespace kelvor {

// Keeps its memory from one solid to the next.
class SolidFaces {
 public:
  struct Part {
    size_t count;  // of vertices
    const Vec3f *positions, *normals;
    const Vec3f* normal;  // of a cap
    FaceList faces;
  };
  using Take = FunctionRef<void(const Part&)>;

  // Solids that need no more take no memory.
  void reserve(size_t vertices, size_t faces) {
    for (auto* all : {&positions_, &normals_, &cap_}) all->reserve(vertices);
    faces_.reserve(4 * faces);
  }

  // Call take(part) for the side and for each cap. Edges whose squared length is within the tolerance do not tell which
  // way the side turns. The first ring of a cone has no fewer segments than the second.
  void make(const ConeSet& cone, float tolerance2, Take take);
  void make(const RingStack& stack, float tolerance2, Take take);

 private:
  void begin(size_t count, bool lit);
  void add(size_t start, const Ring& ring, const Ring* normals, bool unitNormals);
  void join(size_t a, size_t m, size_t b, size_t n, bool front);
  bool turnsOut(size_t m, size_t n, float tolerance2) const;
  void takeSide(Take take);
  void takeCap(size_t start, size_t n, const Ring& ring, Take take);

  std::vector<Vec3f> positions_, normals_, cap_;
  std::vector<uint32_t> faces_;
};

// How many faces it calls them for at most, and of how many vertices.
size_t mostFaces(const ConeSet& cone);
size_t mostFaces(const RingStack& stack);
size_t mostVertices(const ConeSet& cone);
size_t mostVertices(const RingStack& stack);

}  // namespace kelvor
