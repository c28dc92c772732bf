// The lights of a view as the shaders have them.
#pragma once

#include <bit>
#include <cstddef>
#include <vector>

#include "d3d/table.h"

struct LightRecord;
struct RDDrawContext;

namespace d3d {

constexpr size_t mostLights = 1025;  // further ones are left out
// So many lie in a block of constants, which takes far less time to read than the table with the others.
constexpr size_t nearLights = 8;
// The numbers of lights that shaders tell apart: each up to that, then the powers of two that hold the others.
constexpr size_t lightCounts = nearLights + 1 + std::bit_width(std::bit_ceil(mostLights - 1 - nearLights));

// The first entry tells what holds for all, then each light has one:
//   ambient colour; whether tones are mapped, their scale, white term, 1 / gamma; whether the eye is near, the
//   place of the lights beyond the near ones in the table, 0, and the LightPass; how many cast shadows
//   colour, falloff; place, cone; direction, outer cone; number among those that cast shadows, or -1
// Cones are cosines: -2 for the outer one without a cone, and for the other one from afar.
void readLights(const RDDrawContext& context, const LightRecord* list, std::vector<Entry>& out);

// A back end without a merge paints shadows in passes. Each has the light that the ones before it left out.
struct LightPass {
  enum : uint32_t { All, CastingNone, Single };  // from Single on, the one of that number among those that cast shadows
};
// The number of a light among those that cast shadows, or of all when none is given.
size_t numberOf(const LightRecord* first, const LightRecord* light);

}  // namespace d3d
