// The light whose shadows are drawn: its rays in the view, and the space in which nothing can darken the view.
#pragma once

#include <array>
#include <cstddef>

#include "base/vec.h"
#include "draw/project.h"
#include "draw/render_state.h"
#include "kelvor/shadow_reach.h"

struct LightRecord;

// All is in view coordinates.
struct ShadowLightState {
  bool hasPosition = false;
  Vec3f position, direction;  // the direction of travel, of length 1
  Vec3f centre;               // of the view volume, with the distance to its corners
  float radius = 0;
  size_t planeCount = 0;
  Plane planes[6 + 9 + 6 + 16];  // what lies outside one of them throws its shadow past all that is seen
  // Nothing is seen beyond the end, so volumes go no further. It has the normal outwards, or none.
  Vec3f endNormal;
  float end = 0;  // its distance along the normal

  void set(const LightRecord& light, const RDRenderState& view);
  // What is seen lies between these distances along three directions across one another, given as rows.
  void setSeen(const Mat3f& axes, const Vec3f& low, const Vec3f& high, const ViewDefinition& def);
  // It lies in a box.
  void setSeen(const FloatBox& box, const ViewDefinition& def);
  // Directions in which it pays to know how far the darkened points lie, for no more than these can be.
  static constexpr size_t directions = 8;
  std::array<Vec3f, directions> usefulDirections() const;
  void setExtent(const Vec3f& direction, float low, float high);
  kelvor::ShadowRays rays() const;
  // Whether something between eight corners can darken a point of the view.
  bool reaches(const Vec3f* corners) const;

 private:
  bool leadsInside(const Plane& side) const {
    return dot(side.normal, hasPosition ? side.point - position : direction) > 0;
  }
  void add(const Vec3f& point, const Vec3f& normal) { planes[planeCount++] = {point, normal}; }
  void addPrism(const Vec3f (&view)[8]);
  void addCone(const Vec3f (&view)[8], float cosine);
};
