// The lights of a view as the shaders have them.
#pragma once

#include <cstddef>
#include <vector>

#include "d3d/table.h"

struct LightRecord;
struct RDDrawContext;

namespace d3d {

constexpr size_t mostLights = 1025;  // with the ambient light; further ones are left out

// The first entry tells what holds for all, then each light has one:
//   ambient colour, number of lights; whether tones are mapped, their scale, white term, 1 / gamma; whether the eye is
//   near colour, falloff; place, cone; direction, outer cone; number among those that cast shadows, or -1
void readLights(const RDDrawContext& context, const LightRecord* list, std::vector<Entry>& out);

}  // namespace d3d
