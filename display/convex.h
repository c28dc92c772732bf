// Convex polygons and polyhedra, which planes cut down to the visible region.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "display/clip_compile.h"
#include "display/project.h"

// The number of the plane that made an edge or a face; none for those of the region that was cut.
constexpr int32_t noPlane = -1;

struct PolygonCorner {
  Vec3d point;
  int32_t plane;  // of the edge that begins here
};
struct PolyhedronFace {
  int32_t plane;
  size_t first, count;  // of its corners in the ring
};

// What a cut needs for its time. Points within `epsilon` of a plane lie on it.
struct CutWork {
  double epsilon = 0;
  std::vector<double> distances;
  std::vector<PolygonCorner> corners;
  std::vector<Vec3d> points;
  std::vector<PolyhedronFace> faces;
  std::vector<uint32_t> ring, numbers;
  struct Crossing {
    uint32_t a, b, point;
  };
  std::vector<Crossing> crossings;
  struct RimCorner {
    uint32_t point;
    double turn;
  };
  std::vector<RimCorner> rim;
};

// The planes that made the sides of a shape.
template <class Sides, class F>
void visitPlanes(const Sides& sides, F&& f) {
  for (const auto& side : sides) {
    if (side.plane != noPlane) f(side.plane);
  }
}

// Both shapes have the same operations: `cut` keeps what lies inside a plane and returns false when nothing is left,
// `measure` is the area or the volume.

// In x and y; z goes along.
class ConvexPolygon {
 public:
  // The first 4 of 8 corners.
  void setBox(const Vec3f* corners);
  // Around the 8 corners of a range, with a margin; `sides` gets the planes that bound it.
  void enclose(const Vec3f* corners, double margin, std::vector<ClipPlane>& sides, CutWork& work);
  bool cut(const ClipPlane& plane, int32_t number, CutWork& work);
  FloatBox bounds() const;
  double measure() const;
  template <class F>
  void forEachPlane(F&& f) const {
    visitPlanes(corners_, f);
  }

 private:
  std::vector<PolygonCorner> corners_;
};

class ConvexPolyhedron {
 public:
  void enclose(const Vec3f* corners, double margin, std::vector<ClipPlane>& sides, CutWork& work);
  bool cut(const ClipPlane& plane, int32_t number, CutWork& work);
  FloatBox bounds() const;
  double measure() const;
  template <class F>
  void forEachPlane(F&& f) const {
    visitPlanes(faces_, f);
  }

 private:
  void setBox(const Vec3d& min, const Vec3d& max);

  std::vector<Vec3d> points_;
  std::vector<PolyhedronFace> faces_;
  std::vector<uint32_t> ring_;  // corners of the faces
};
