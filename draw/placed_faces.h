// Normals and texture planes on their way from an element to the view, also where a transform stretches it.
#pragma once

#include "base/vec.h"
#include "draw/draw_context.h"
#include "draw/texture_plane.h"

// Of length 1, and square to its face.
inline Vec3f normalInView(const Placement& placement, const Vec3f& normal) {
  const Vec3f turned = placement.normalMatrix * normal;
  return placement.orthonormal ? turned : normalized(turned);
}
// Points of the plane keep their texture coordinates.
TexturePlaneRecord planeInView(const Placement& placement, const TexturePlaneRecord& plane);
// Takes offsets in the view back into the element. Where that is flattened, nothing is left of its depth.
Mat3d offsetsToElement(const Placement& placement);
