// A small part of the picture that gets one colour at one depth: what triangles or thin lines cover of it is gathered
// as bits, and painted once.
#pragma once

#include <algorithm>
#include <span>

#include "base/vec.h"
#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/features.h"

namespace kelvor {

struct Patch {
  static constexpr int columns = 32, rows = 64;  // at most; a row is a word
  static constexpr size_t mostTriangles = 48, mostPlaces = 64;
  ClipRect area;  // what triangles reach; lines may cover a pixel beside it
  float z = 0;

  // Grows by a place; false, and it stays as it was, when that lies too far off, at another depth, or not well within
  // what is painted.
  bool add(const Vec3f& p, const KelvorDrawState& s, int mostRows) {
    if (!s.clip.surrounds(p)) return false;
    const int x = int(p.x), y = int(p.y);
    const ClipRect grown = empty() ? ClipRect{x, y, x + 2, y + 2}
                                   : ClipRect{std::min(area.left, x), std::min(area.top, y),
                                              std::max(area.right, x + 2), std::max(area.bottom, y + 2)};
    if (grown.right - grown.left > columns - 2 || grown.bottom - grown.top > mostRows || (!empty() && p.z != z))
      return false;
    area = grown, z = p.z;
    return true;
  }
  bool empty() const { return area.left == area.right; }
};

// Triangles: three corners each.
using DrawPatch = void (*)(const KelvorDrawState&, const Patch&, std::span<const Vec2f> corners);

// The features that patches are painted with; the routines of others are null.
constexpr auto patchFeatures = [] {
  std::array<bool, kinds> all{};
  for (const Target t : {Target::None, Target::Word}) all[number({.target = t, .depthWrite = true})] = true;
  return all;
}();
// Strips of sharp lines are painted in patches as far as they lie close together.
namespace lanes {
extern const Routines<DrawPatch> patches;
extern const Routines<DrawStrip> patchedStrips;
}  // namespace lanes
namespace lanes16 {
extern const Routines<DrawPatch> patches;
extern const Routines<DrawStrip> patchedStrips;
}  // namespace lanes16

}  // namespace kelvor
