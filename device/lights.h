// The lights of a view as the shaders have them.
#pragma once

#include <cstddef>
#include <vector>

#include "device/table.h"

struct LightRecord;
struct RDDrawContext;

namespace device {

constexpr size_t mostLights = 1025;  // further ones are left out; as in light.glsl

// The first entry tells what holds for all, then each light has one; without any there is a dark one:
//   ambient colour; whether tones are mapped, their scale, white term, 1 / gamma; whether the eye is near, how
//   bright the brightest is that casts shadows, 0, and the LightPass; how many cast shadows
//   colour, falloff; place, cone; direction, outer cone; number among those that cast shadows, or -1, and 1 unless it
//   is the last one
// Cones are cosines: -2 for the outer one without a cone, and for the other one from afar.
void readLights(const RDDrawContext& context, const LightRecord* list, std::vector<Entry>& out);

// A back end without a merge paints shadows in passes. Each has the light that the ones before it left out.
struct LightPass {
  enum : uint32_t { All, CastingNone, Single };  // from Single on, the one of that number among those that cast shadows
};
// The number of a light among those that cast shadows, or of all when none is given.
size_t numberOf(const LightRecord* first, const LightRecord* light);

}  // namespace device
