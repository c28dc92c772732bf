#include "kelvor/raster/selection.h"

#include "kelvor/raster/lanes_fill.h"
#include "kelvor/raster/line.h"

namespace kelvor {
namespace {

const bool hasLanes = __builtin_cpu_supports("avx2");

// The routine that takes eight columns at once, or null.
Fill wideFill(Road road, const Features& features, const RasterTarget& target) {
  static const Routines<Fill>* const tables[] = {&lanes::screenFaces, &lanes::perspectiveFaces, &lanes::clippedFaces};
  return hasLanes && target.width >= lanes::lanes ? (*tables[int(road)])[number(features)] : nullptr;
}

}  // namespace

Fill faceFill(Road road, const Features& features, const RasterTarget& target) {
  static const Routines<Fill>* const tables[] = {&screenFaces, &perspectiveFaces, &clippedFaces};
  const Fill wide = wideFill(road, features, target);
  return wide ? wide : (*tables[int(road)])[number(features)];
}

DrawLine lineStep(const Features& features) { return steppedLines[number(features)]; }
DrawLine linePairs(const Features& features) {
  const DrawLine both = hasLanes ? lanes::smoothedLines[number(features)] : nullptr;
  return both ? both : smoothedLines[number(features)];
}

float pixelCost(const Features& features, const RasterTarget& target) {
  const bool lit = features.colour == Colour::Vertex;
  if (wideFill(Road::Screen, features, target))
    return (features.blend || lit ? 1.5f : 0.5f) + (features.target == Target::Float ? 1.5f : 0);
  if (features.texel != Texel::None) return 40;
  return lit ? 14 : features.blend ? 5 : features.target == Target::Float ? 3 : 1;
}

}  // namespace kelvor
