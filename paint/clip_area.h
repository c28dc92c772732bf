// The area that the element of a filled clip covers.
#pragma once

#include <cstdint>
#include <vector>

#include "base/vec.h"

struct ClipSetEntry;
struct PlaneSet;
struct RDView;

// The faces that fill it, as triangles in view coordinates, three corners each. None: nothing is seen through it.
std::vector<Vec3f> clipFaces(RDView& view, ClipSetEntry& clip);
// What lies inside their outline, for whoever looks from the eye, as planes of the world: parts that don't overlap.
// They lie in the pool of the current list.
PlaneSet* planesAround(RDView& view, const ClipSetEntry& clip, std::vector<Vec3f> faces, uint32_t group);
