// Convex polygons and polyhedra, which planes cut down to the visible region.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/vec.h"
#include "display/clip_compile.h"
#include "draw/project.h"

// The number of the plane that made an edge or a face; none for those of the region that was cut.
constexpr int32_t noPlane = -1;

struct PolygonCorner {
  Vec3d point;
  int32_t plane;  // of the edge that begins here
  double distance = 0;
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

// Keeps what of a convex ring lies inside a plane, from which its corners have their distances. The new edge gets the
// plane's number; `crossing(a, b, number)` makes the corner between a, inside, and b, outside, where an edge of that
// number begins. `scratch` is empty memory.
template <class Corner, class Crossing>
void cutRing(std::vector<Corner>& ring, std::vector<Corner>& scratch, double epsilon, int32_t number,
             Crossing crossing) {
  scratch.clear();
  for (size_t i = 0; i < ring.size(); ++i) {
    const Corner &a = ring[i], &b = ring[i + 1 < ring.size() ? i + 1 : 0];
    const bool leaves = b.distance < -epsilon;
    if (a.distance > epsilon) {
      scratch.push_back(a);
      if (leaves) scratch.push_back(crossing(a, b, number));
    } else if (a.distance >= -epsilon) {
      scratch.push_back(a);
      if (leaves) scratch.back().plane = number;
    } else if (b.distance > epsilon) {
      scratch.push_back(crossing(b, a, a.plane));
    }
  }
  ring.swap(scratch);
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
  template <class F>
  void forEachPoint(F&& f) const {
    for (const PolygonCorner& corner : corners_) f(corner.point);
  }

 private:
  std::vector<PolygonCorner> corners_;
};

class ConvexPolyhedron {
 public:
  // Whose 8 corners are given: 0 to 3 go round one end, 4 to 7 round the other.
  void setBox(const Vec3f* corners);
  void enclose(const Vec3f* corners, double margin, std::vector<ClipPlane>& sides, CutWork& work);
  bool cut(const ClipPlane& plane, int32_t number, CutWork& work);
  FloatBox bounds() const;
  double measure() const;
  template <class F>
  void forEachPlane(F&& f) const {
    visitPlanes(faces_, f);
  }
  template <class F>
  void forEachPoint(F&& f) const {
    std::ranges::for_each(points_, f);
  }
  // Calls f(number of the plane, corners) for each face; the corners are numbers of points.
  template <class F>
  void forEachFace(F f) const {
    for (const PolyhedronFace& face : faces_) f(face.plane, std::span(ring_).subspan(face.first, face.count));
  }
  const std::vector<Vec3d>& points() const { return points_; }

 private:
  void setBox(const Vec3d& min, const Vec3d& max);
  void setBoxFaces();
  void closeHole(const ClipPlane& plane, int32_t number, CutWork& work) const;
  void keepUsedPoints(CutWork& work);

  std::vector<Vec3d> points_;
  std::vector<PolyhedronFace> faces_;
  std::vector<uint32_t> ring_;  // corners of the faces
};
