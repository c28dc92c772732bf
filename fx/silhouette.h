// Silhouettes: which faces turn to the eye, and where they turn away.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <optional>

#include "base/edge_hash.h"
#include "base/function_ref.h"
#include "base/vec.h"
#include "fx/edge_list.h"

// View-space normal z of a face, in perspective its distance from the eye's side; above 0 it faces the eye. None for a
// face without area.
std::optional<float> faceFacing(const Vec3f& a, const Vec3f& b, const Vec3f& c, bool perspective);

// How far a smooth surface turns to the eye at a point with this normal.
inline float surfaceFacing(const Vec3f& position, const Vec3f& normal, bool perspective) {
  return perspective ? -dot(normal, position) : normal.z;
}

// Whether an edge between faces of these facings is a silhouette.
inline bool isSilhouette(float f, float g) {
  constexpr float limit = 0.0004f;
  return f * g <= 0 && (std::fabs(f) >= limit || std::fabs(g) >= limit);
}

// A face's edge in its direction, with the normals of the ends (or null).
struct HalfEdge {
  const Vec3f *first, *second, *firstNormal, *secondNormal;
  float facing;
};

// A corner of a face: position and normal, in view coordinates.
struct FaceCorner {
  const Vec3f *position, *normal;
};

// Finds the silhouettes of a set of faces, which are added one by one.
class SilhouetteFinder {
 public:
  using Add = FunctionRef<void(const Vec3f& a, const Vec3f& b, WholeEdge)>;

  // `edges` is scratch.
  SilhouetteFinder(EdgeHash<HalfEdge>& edges, bool perspective, Add add)
      : edges_(edges), perspective_(perspective), add_(add) {
    edges.resize(0);
  }

  // The faces stand for a smooth surface, and their normals are its own. Then the contour runs through the faces, where
  // the normals turn away from the eye: between faces it would leap along their edges, which can be long.
  bool smooth = false;
  float mostOff = 0;  // of a contour from its curve, squared; in perspective at depth 1
  // How much of the way from the faces to the curve a contour lies: beside painted ones the whole way is a gap, and
  // with less than 0.7 of it the next face hides the contours of thin pipes.
  float bulge = 1;

  void triangle(const FaceCorner& a, const FaceCorner& b, const FaceCorner& c) {
    if (smooth) {
      contour(a, b, c);
      smoothEdge(a, b), smoothEdge(b, c), smoothEdge(c, a);
      return;
    }
    const auto f = faceFacing(*a.position, *b.position, *c.position, perspective_);
    if (!f) return;
    halfEdge(a, b, *f);
    halfEdge(b, c, *f);
    halfEdge(c, a, *f);
  }
  // Two triangles that share the diagonal from c to a.
  void quad(const FaceCorner& a, const FaceCorner& b, const FaceCorner& c, const FaceCorner& d) {
    if (smooth) {
      contour(a, b, c), contour(c, d, a);
      smoothEdge(a, b), smoothEdge(b, c), smoothEdge(c, d), smoothEdge(d, a);
      return;
    }
    const auto f = faceFacing(*a.position, *b.position, *c.position, perspective_);
    const auto g = faceFacing(*c.position, *d.position, *a.position, perspective_);
    if (f) halfEdge(a, b, *f), halfEdge(b, c, *f);
    if (g) halfEdge(c, d, *g), halfEdge(d, a, *g);
    if (f && g) {
      if (isSilhouette(*f, *g)) add_(*c.position, *a.position, {});
    } else if (f) {
      halfEdge(c, a, *f);
    } else if (g) {
      halfEdge(a, c, *g);
    }
  }
  // A face by the indices of its corners.
  void face(const uint16_t* indices, size_t corners, const Vec3f* points) {
    const auto corner = [&](size_t i) { return FaceCorner{&points[indices[i]], nullptr}; };
    if (corners == 3)
      triangle(corner(0), corner(1), corner(2));
    else
      quad(corner(0), corner(1), corner(2), corner(3));
  }

 private:
  void halfEdge(const FaceCorner& a, const FaceCorner& b, float f) {
    const HalfEdge* twin = pair({a.position, b.position, a.normal, b.normal, f});
    if (twin && isSilhouette(f, twin->facing)) add_(*a.position, *b.position, {});
  }
  // The other half of an edge, taken out of the table; null when it is yet to come, and then this one waits for it.
  const HalfEdge* pair(const HalfEdge& half) {
    const uint64_t a = hashOfPoint(*half.first), b = hashOfPoint(*half.second);
    const HalfEdge* twin = edges_.find(*half.first, *half.second, EdgeHash<HalfEdge>::hash(b, a));
    if (!twin) edges_.push(half, EdgeHash<HalfEdge>::hash(a, b));
    return twin;
  }

  // In views along an axis contours run through corners, where rounding would turn the normals of one face to the eye
  // and those of its neighbour away, so that neither had it: all are turned away by a hair. So the end of a pipe that
  // is seen from the side has the line in front, not the one behind it.
  float facing(const Vec3f& position, const Vec3f& normal) const {
    return surfaceFacing(position, normal, perspective_) - hair(position);
  }
  float hair(const Vec3f& position) const { return 1e-4f * (perspective_ ? std::fabs(position.z) : 1); }
  bool isBehind(const FaceCorner& a) const { return facing(*a.position, *a.normal) < 0; }
  struct Turn;
  Turn turn(const FaceCorner& a, const FaceCorner& b) const;
  void contour(const FaceCorner& a, const FaceCorner& b, const FaceCorner& c);
  void smoothEdge(const FaceCorner& a, const FaceCorner& b);

  EdgeHash<HalfEdge>& edges_;
  bool perspective_;
  Add add_;
};
