#include "kelvor/raster/selection.h"

#include <algorithm>
#include <array>

#include "kelvor/raster/fill.h"
#include "kelvor/raster/line.h"

namespace kelvor {
namespace lanes {
extern const Routines<Fill> screenFaces, perspectiveFaces, clippedFaces;  // null for sets that do not exist
}
namespace lanes16 {
// As in `lanes`; the narrow ones take half as many columns of two rows, and are null for float targets.
extern const Routines<Fill> screenFaces, perspectiveFaces, clippedFaces, narrowScreenFaces, narrowPerspectiveFaces;
}  // namespace lanes16

namespace {

const bool hasEight = hasEightLanes(), hasSixteen = hasSixteenLanes();

using Tables = std::array<const Routines<Fill>*, 3>;  // by road
constexpr Tables single{&screenFaces, &perspectiveFaces, &clippedFaces};
constexpr Tables eight{&lanes::screenFaces, &lanes::perspectiveFaces, &lanes::clippedFaces};
constexpr Tables sixteen{&lanes16::screenFaces, &lanes16::perspectiveFaces, &lanes16::clippedFaces};
constexpr Tables narrow{&lanes16::narrowScreenFaces, &lanes16::narrowPerspectiveFaces, &lanes16::clippedFaces};

}  // namespace

#ifdef KELVOR_WIDE
bool hasEightLanes() { return __builtin_cpu_supports("avx2"); }
#endif
#if defined KELVOR_WIDE && KELVOR_WIDE == 16
bool hasSixteenLanes() {
  return hasEightLanes() && __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
         __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl");
}
#endif

Fill faceFill(Road road, const Features& features, const RasterTarget& target, Lanes lanes) {
  const auto from = [&](const Tables& tables) { return (*tables[size_t(road)])[number(features)]; };
  Fill fill = nullptr;
  if (lanes != Lanes::Eight && hasSixteen && target.width >= 16) fill = from(lanes == Lanes::Most ? sixteen : narrow);
  if (!fill && hasEight && target.width >= 8) fill = from(eight);
  return fill ? fill : from(single);
}

const LittleRoutines* littleRoutines(const Features& features) {
  const auto found = std::find(std::begin(littleFeatures), std::end(littleFeatures), features) - littleFeatures;
  if (!hasEight || found == std::size(littleFeatures)) return nullptr;
  return &(hasSixteen ? lanes16::littleFaces : lanes::littleFaces)[size_t(found)];
}

DrawPatch patchOf(const Features& features, const RasterTarget& target) {
  if (!hasEight || target.width < Patch::columns) return nullptr;
  return (hasSixteen ? lanes16::patches : lanes::patches)[number(features)];
}

DrawPieces linePieces(const Features& features, const RasterTarget& target) {
  if (!hasEight || target.width < 8) return nullptr;
  return (hasSixteen && target.width >= 16 ? lanes16::linePieces : lanes::linePieces)[number(features)];
}

DrawLine lineStep(const Features& features) { return steppedLines[number(features)]; }
DrawLine linePairs(const Features& features) {
  const DrawLine both = hasEight ? lanes::smoothedLines[number(features)] : nullptr;
  return both ? both : smoothedLines[number(features)];
}
DrawStrip lineStrip(const Features& features, const RasterTarget& target) {
  const size_t kind = number(features);
  if (features.soft) return hasEight ? lanes::smoothedStrips[kind] : nullptr;
  if (hasEight && target.width >= Patch::columns)
    if (const DrawStrip together = (hasSixteen ? lanes16::patchedStrips : lanes::patchedStrips)[kind]) return together;
  return sharpStrips[kind];
}

float pixelCost(const Features& features, const RasterTarget& target) {
  const bool lit = features.colour == Colour::Vertex;
  if (hasEight && target.width >= 8)
    return (features.blend || lit ? 1.5f : 0.5f) + (features.target == Target::Float ? 1.5f : 0) +
           (features.texel == Texel::Image ? 4 : 0);
  if (features.texel != Texel::None) return 40;
  return lit ? 14 : features.blend ? 5 : features.target == Target::Float ? 3 : 1;
}

}  // namespace kelvor
