// How one draw maps its texture: the material's mapping record, carried into the coordinates of the points.
#pragma once

#include <cmath>
#include <cstdint>

#include "base/vec.h"
#include "draw/rdfx.h"
#include "draw/texture_plane.h"

struct RDDrawContext;

// MappingRecord::kind: one of these, with or without WorldSize. From Planar on they are solid: the texture fills space,
// and the surface cuts through it.
namespace MappingKind {
enum : uint32_t {
  Parametric = 0,  // the coordinates of the geometry itself
  WorldSize = 0x1,
  ElementPlane = 0x2,  // the xy plane of the element
  FacePlane = 0x4,     // the plane of each face
  Planar = 0x8,        // the xy plane of the mapping's frame
  Box = 0x10,          // the side of the frame that the normal points to
  Spherical = 0x20,
  Cylindrical = 0x40,
  CappedCylindrical = 0x80,  // faces across the axis are flat caps
  SeamMask = Spherical | Cylindrical | CappedCylindrical,
};
}

// What the host or an element tells of a draw besides its material.
struct MappingInput {
  bool objectTransform = false;  // the points come in element coordinates
  TextureSpan span{};            // of their texture coordinates
  bool smooth = false;           // the faces have no plane of their own
  bool hasTexCoords = false;
  const TexturePlaneRecord* plane = nullptr;
  const Vec3f* normal = nullptr;  // of all faces, in the coordinates of the points
  bool normalsOut = false;        // also where the element is mirrored
};

struct TextureMappingState {
  bool objectTransform = false;
  const RDDrawContext* drawContext = nullptr;
  Mat3d toElement;  // takes offsets between points of the view back into the element
  uint32_t kind = MappingKind::Parametric;
  double uvTransform[6] = {1, 0, 0, 0, 1, 0};  // the last step: u' = a u + b v + c, v' = d u + e v + f
  Mat3d frameAxes;                             // from offsets between the points into the mapping's frame, by rows
  Mat3d frameNormals;                          // the same for their normals
  Vec3d frameOrigin;
  Vec3d away;                // from the mapping's own origin to frameOrigin, in the frame
  Vec3d axisScale{1, 1, 1};  // 1 / the size of the frame
  Vec2d centreOffset;
  // Of FacePlane: where offsets are measured from, as seen from the points, and the element's x and z.
  Vec3d anchor;
  Vec3f fallbackAxis, upAxis;
  TexturePlaneRecord plane;
  bool hasPlane = false;  // instead of the geometry's coordinates, or of the element's x and y

  // Far from the origin of a texture that repeats only the part of a repeat counts. Of u, or v.
  double offset(bool ofV, double at) const { return repeats[ofV] ? at - std::floor(at) : at; }
  bool repeats[2] = {true, true};
};

// Follows the context's mapping record; without one the coordinates of the geometry stay as they are.
void setupTextureMapping(TextureMappingState& state, const RDDrawContext& context, const MappingInput& input);
