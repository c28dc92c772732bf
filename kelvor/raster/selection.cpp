#include "kelvor/raster/selection.h"

#include "kelvor/raster/lanes_fill.h"
#include "kelvor/raster/line.h"

namespace kelvor {
namespace lanes16 {
extern const Routines<Fill> screenFaces, perspectiveFaces, clippedFaces;  // as in `lanes`
}

namespace {

const bool hasLanes = __builtin_cpu_supports("avx2");
const bool hasSixteen = hasLanes && __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
                        __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl");

// The routine that takes several columns at once, or null.
Fill laneFill(Road road, const Features& features, const RasterTarget& target) {
  static const Routines<Fill>* const tables[] = {&lanes::screenFaces, &lanes::perspectiveFaces, &lanes::clippedFaces};
  return hasLanes && target.width >= lanes::lanes ? (*tables[int(road)])[number(features)] : nullptr;
}

}  // namespace

Fill faceFill(Road road, const Features& features, const RasterTarget& target) {
  static const Routines<Fill>* const tables[] = {&screenFaces, &perspectiveFaces, &clippedFaces};
  const Fill several = laneFill(road, features, target);
  return several ? several : (*tables[int(road)])[number(features)];
}

Fill wideFaceFill(Road road, const Features& features, const RasterTarget& target) {
  static const Routines<Fill>* const tables[] = {&lanes16::screenFaces, &lanes16::perspectiveFaces,
                                                 &lanes16::clippedFaces};
  const Fill sixteen = hasSixteen && target.width >= 16 ? (*tables[int(road)])[number(features)] : nullptr;
  return sixteen ? sixteen : faceFill(road, features, target);
}

DrawLine lineStep(const Features& features) { return steppedLines[number(features)]; }
DrawLine linePairs(const Features& features) {
  const DrawLine both = hasLanes ? lanes::smoothedLines[number(features)] : nullptr;
  return both ? both : smoothedLines[number(features)];
}

float pixelCost(const Features& features, const RasterTarget& target) {
  const bool lit = features.colour == Colour::Vertex;
  if (laneFill(Road::Screen, features, target))
    return (features.blend || lit ? 1.5f : 0.5f) + (features.target == Target::Float ? 1.5f : 0) +
           (features.texel == Texel::Image ? 4 : 0);
  if (features.texel != Texel::None) return 40;
  return lit ? 14 : features.blend ? 5 : features.target == Target::Float ? 3 : 1;
}

}  // namespace kelvor
