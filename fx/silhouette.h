// Silhouettes: which faces turn to the eye, where they turn away, and how far an edge must stand out from its faces.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <optional>

#include "base/function_ref.h"
#include "base/vec.h"
#include "fx/edge_hash.h"
#include "fx/edge_list.h"

// How steeply the faces at an edge lie to the view: by their inclination, or by the normals of its ends.
struct EdgePushInfo {
  float inclination = 1;  // 0 edge-on, 1 facing the eye; -1: use the normals
  bool hasNormals = false;
  Vec3f normalA = {}, normalB = {};
};

// View-space normal z of a face, in perspective its distance from the eye's side; above 0 it faces the eye. None for a
// face without area.
std::optional<float> faceFacing(const Vec3f& a, const Vec3f& b, const Vec3f& c, bool perspective);

// How much the face (a, b, c) turns to the eye at its edge (a, b): 0 edge-on, 1 facing.
float faceInclination(const Vec3f& a, const Vec3f& b, const Vec3f& c, bool perspective);

// The normals at the ends of an edge, turned so that they point away from the third corners of its two faces.
EdgePushInfo orientedNormals(const Vec3f& a, const Vec3f& b, const Vec3f& thirdA, const Vec3f& thirdB,
                             const Vec3f& normalA, const Vec3f& normalB);

// Whether an edge between faces of these facings is a silhouette.
inline bool isSilhouette(float f, float g) {
  constexpr float limit = 0.0004f;
  return f * g <= 0 && (std::fabs(f) >= limit || std::fabs(g) >= limit);
}

// A face's edge in its direction, with the third corner and the normals of the ends (or null).
struct HalfEdge {
  const Vec3f *first, *second, *third, *firstNormal, *secondNormal;
  float facing;
  const Vec3f* other = nullptr;  // third corner of the face on the other side, once it was met
};

// A corner of a face: position and normal, in view coordinates.
struct FaceCorner {
  const Vec3f *position, *normal;
};

// Finds the silhouettes of a set of faces, which are added one by one. Where edges are pushed out of their faces, each
// gets the inclination of both.
class SilhouetteFinder {
 public:
  using Add = FunctionRef<void(const Vec3f& a, const Vec3f& b, EndColours colours, const EdgePushInfo& info)>;

  // `edges` is scratch. For `pair` all edges are kept: `kept` is about how many, 0 when it is not called.
  SilhouetteFinder(EdgeHash<HalfEdge>& edges, size_t kept, bool perspective, bool pushed, Add add)
      : edges_(edges), perspective_(perspective), pushed_(pushed), keeps_(kept > 0), add_(add) {
    edges.resize(kept);
  }

  // The faces stand for a smooth surface, and their normals are its own. Then the contour runs through the faces, where
  // the normals turn away from the eye: between faces it would leap along their edges, which can be long.
  bool smooth = false;
  float mostOff = 0;  // of a contour from its curve, squared; in perspective at depth 1

  void triangle(const FaceCorner& a, const FaceCorner& b, const FaceCorner& c) {
    if (smooth) {
      contour(a, b, c);
      smoothEdge(a, b, c), smoothEdge(b, c, a), smoothEdge(c, a, b);
      return;
    }
    const auto f = faceFacing(*a.position, *b.position, *c.position, perspective_);
    if (!f) return;
    halfEdge(a, b, c, *f);
    halfEdge(b, c, a, *f);
    halfEdge(c, a, b, *f);
  }
  // Two triangles that share the diagonal from c to a.
  void quad(const FaceCorner& a, const FaceCorner& b, const FaceCorner& c, const FaceCorner& d) {
    if (smooth) {
      contour(a, b, c), contour(c, d, a);
      smoothEdge(a, b, c), smoothEdge(b, c, a), smoothEdge(c, d, a), smoothEdge(d, a, c);
      return;
    }
    const auto f = faceFacing(*a.position, *b.position, *c.position, perspective_);
    const auto g = faceFacing(*c.position, *d.position, *a.position, perspective_);
    if (f) halfEdge(a, b, c, *f), halfEdge(b, c, a, *f);
    if (g) halfEdge(c, d, a, *g), halfEdge(d, a, c, *g);
    if (f && g) {
      if (isSilhouette(*f, *g)) shared(*c.position, *a.position, half(c, a, b, *f), half(a, c, d, *g));
    } else if (f) {
      halfEdge(c, a, b, *f);
    } else if (g) {
      halfEdge(a, c, d, *g);
    }
  }
  // A face by the indices of its corners.
  void face(const uint16_t* indices, size_t corners, const Vec3f* points, const Vec3f* normals) {
    const auto corner = [&](size_t i) {
      return FaceCorner{&points[indices[i]], normals ? &normals[indices[i]] : nullptr};
    };
    if (corners == 3)
      triangle(corner(0), corner(1), corner(2));
    else
      quad(corner(0), corner(1), corner(2), corner(3));
  }
  // A segment that is an edge whatever its faces do; after all faces.
  void pair(const Vec3f& p, const Vec3f& q, EndColours colours) {
    EdgePushInfo info;
    const HalfEdge *along = edges_.find(q, p), *edge = along ? along : edges_.find(p, q);
    if (!edge) {
      info.inclination = -1;
    } else {
      if (edge->other && edge->firstNormal && isContour(*edge)) info = oriented(*edge, *edge->other);
      if (!along) std::swap(info.normalA, info.normalB);
      lower(info, p, q, *edge->third);
      if (edge->other) lower(info, p, q, *edge->other);
    }
    add_(p, q, colours, info);
  }

 private:
  static HalfEdge half(const FaceCorner& a, const FaceCorner& b, const FaceCorner& c, float f) {
    return {a.position, b.position, c.position, a.normal, b.normal, f};
  }
  static EdgePushInfo oriented(const HalfEdge& edge, const Vec3f& other) {
    return orientedNormals(*edge.first, *edge.second, *edge.third, other, *edge.firstNormal, *edge.secondNormal);
  }
  // Only beside a contour both faces lie on one side, so that there is a way out of them.
  bool isContour(const HalfEdge& edge) const {
    const auto behind = faceFacing(*edge.second, *edge.first, *edge.other, perspective_);
    return behind && isSilhouette(edge.facing, *behind);
  }
  void lower(EdgePushInfo& info, const Vec3f& a, const Vec3f& b, const Vec3f& c) const {
    info.inclination = std::min(info.inclination, faceInclination(a, b, c, perspective_));
  }

  void halfEdge(const FaceCorner& a, const FaceCorner& b, const FaceCorner& c, float f) {
    HalfEdge* twin = keeps_ ? edges_.peek(*a.position, *b.position) : edges_.find(*a.position, *b.position);
    if (!twin || twin->other) return edges_.push(half(a, b, c, f));
    if (isSilhouette(f, twin->facing)) shared(*a.position, *b.position, half(a, b, c, f), *twin);
    twin->other = c.position;
  }
  // A part of the edge between two faces, from p to q.
  void shared(const Vec3f& p, const Vec3f& q, const HalfEdge& edge, const HalfEdge& twin) {
    EdgePushInfo info;
    if (pushed_) {
      if (edge.firstNormal) info = oriented(edge, *twin.third);
      lower(info, *twin.first, *twin.second, *twin.third);
      lower(info, *edge.first, *edge.second, *edge.third);
    }
    add_(p, q, EndColours{}, info);
  }

  // How far the surface turns to the eye.
  float facing(const Vec3f& position, const Vec3f& normal) const {
    return perspective_ ? -dot(normal, position) : normal.z;
  }
  bool isBehind(const FaceCorner& a) const { return facing(*a.position, *a.normal) < 0; }
  float turn(const FaceCorner& a, const FaceCorner& b) const;
  void contour(const FaceCorner& a, const FaceCorner& b, const FaceCorner& c);
  void smoothEdge(const FaceCorner& a, const FaceCorner& b, const FaceCorner& c);

  EdgeHash<HalfEdge>& edges_;
  bool perspective_, pushed_, keeps_;
  Add add_;
};
