#include "kelvor/raster/faces.h"

#include "kelvor/raster/lanes.h"

namespace kelvor {
namespace {

bool inLanes(const Features& features, const RasterTarget& target) {
  static const bool can = __builtin_cpu_supports("avx2");
  return can && lanes::untextured[number(features)] && target.width >= lanes::lanes;
}

}  // namespace

Fill faceFill(Road road, const Features& features, const RasterTarget& target) {
  static const std::array<Fill, kinds>* const tables[][2] = {{&screenFaces, &lanes::screenFaces},
                                                             {&perspectiveFaces, &lanes::perspectiveFaces},
                                                             {&clippedFaces, &lanes::clippedFaces}};
  return (*tables[int(road)][inLanes(features, target)])[number(features)];
}

float pixelCost(const Features& features, const RasterTarget& target) {
  if (features.texel != Texel::None) return 40;
  if (inLanes(features, target)) return features.blend || features.colour == Colour::Vertex ? 1.5f : 0.5f;
  return features.colour == Colour::Vertex ? 14 : features.blend ? 5 : features.target == Target::Float ? 3 : 1;
}

}  // namespace kelvor
