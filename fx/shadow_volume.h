// Shadow volumes: the space that faces hide from a light, as the faces around it.
#pragma once

#include <cstddef>
#include <vector>

#include "base/edge_hash.h"
#include "base/function_ref.h"
#include "base/vec.h"
#include "fx/shadow_light.h"

// Counted from the near depth to a visible point, with those that turn clockwise taken off, the faces give how many
// casters are between the point and the light, or half as many where all come in pairs. Keeps its memory from one set
// of casters to the next.
class ShadowVolume {
 public:
  struct Face {
    const Vec3f* corners[4];
    size_t count;
    Vec3f surface{};  // the normal of the surface that it stands for, or none
    // Outwards, where light fades on a solid, or none: though turned away from the light, the face is not in the shadow
    // of its own solid.
    Vec3f fading{};
    // All faces wind alike around the surface, which tells whether they turn away from the light.
    bool ordered = false;
  };
  using VisitFace = FunctionRef<void(const Face&)>;

  // For casters in view coordinates, whose vertices keep their place during the call. What lies between the eye and the
  // near depth is left out. Casters that are not seen wherever they cover something close their volumes themselves.
  void build(const ShadowLightState& light, float nearDepth, bool withCasters, size_t edges,
             FunctionRef<void(VisitFace)> forEachFace);

  // Corners of the result, four and three for each face.
  const std::vector<Vec3f>& quads() const { return quads_; }
  const std::vector<Vec3f>& triangles() const { return triangles_; }
  // Triangles of the casters themselves, to be counted just behind these; none unless they close their volumes.
  std::vector<Vec3f>& casters() { return casters_; }
  // Triangles that take a solid's own shadow off its faces, to be counted just before these.
  std::vector<Vec3f>& fading() { return fading_; }

 private:
  struct Edge {
    const Vec3f *first, *second;
  };
  struct Narrow {
    const Vec3f *a, *b, *c;
    bool away;  // from the light, as far as its surface tells
  };
  void addTriangle(const Vec3f& a, const Vec3f& b, const Vec3f& c, const Face& face);
  void addNarrow(const Narrow& face);
  // A triangle whose corners turn the same way for the light as those of all others.
  void add(const Vec3f& a, const Vec3f& b, const Vec3f& c);
  void addCap(const Vec3f& a, const Vec3f& b, const Vec3f& c);
  // Of a solid, the faces towards the light and those behind them have the same outline: once is enough.
  bool joinDoubles();
  void addSide(const Vec3f& a, const Vec3f& b);
  void addLongSide(const Vec3f& a, const Vec3f& b);
  Vec3f endOf(const Vec3d& p) const;
  Vec3f onNearDepth(const Vec3f& p) const;

  ShadowLightState light_;
  float nearDepth_ = 0;
  float endDepth_ = 0;  // the rays through what lies between this and the near depth cross the latter
  bool withCasters_ = false;
  bool ends_ = false;  // at the end that the light has
  EdgeHash<Edge> edges_;
  std::vector<Edge> outline_, halfOutline_;
  std::vector<Narrow> narrow_;
  std::vector<Vec3f> quads_, triangles_, casters_, fading_;
};
