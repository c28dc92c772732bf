// What a routine of the rasterizer may read: planes, corners, and the state of one draw.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "base/vec.h"

namespace kelvor {

class FlatRows;         // kelvor/raster/flat_rows.h
class LaterDepths;      // kelvor/raster/later_depths.h
struct SampledTexture;  // kelvor/raster/texture.h

// Made by the frame. A plane that is missing is null.
struct RasterTarget {
  int width = 0, height = 0;  // width is also the step from row to row in every plane
  float* depth = nullptr;
  uint8_t* stencil = nullptr;
  uint32_t* word = nullptr;                   // 0xAARRGGBB, or instead of it
  float *colour = nullptr, *alpha = nullptr;  // three floats a pixel, and perhaps an alpha plane
  // Of its first pixel on the raster, when it is a tile of that; the planes point to where the raster would begin.
  int left = 0, top = 0;
  FlatRows* flat = nullptr;  // of the depth plane; null: each row is written

  int right() const { return left + width; }
  int bottom() const { return top + height; }
  ptrdiff_t first() const { return ptrdiff_t(top) * width + left; }
  bool operator==(const RasterTarget&) const = default;
};
struct ClipRect {  // right and bottom excluded
  int left = 0, top = 0, right = 0, bottom = 0;
  bool operator==(const ClipRect&) const = default;
  // Whether a place on the raster lies inside, and the pixels beside it as well.
  bool surrounds(const Vec3f& p) const {
    return p.x > float(left + 1) && p.x < float(right - 2) && p.y > float(top + 1) && p.y < float(bottom - 2);
  }
};
// Without columns or rows when they have nothing in common.
inline ClipRect intersection(const ClipRect& a, const ClipRect& b) {
  const int left = std::max(a.left, b.left), top = std::max(a.top, b.top);
  return {left, top, std::max(std::min(a.right, b.right), left), std::max(std::min(a.bottom, b.bottom), top)};
}
inline ClipRect around(const ClipRect& a, const ClipRect& b) {
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}
inline ClipRect areaOf(const RasterTarget& t) { return {t.left, t.top, t.right(), t.bottom()}; }
struct Rgba {
  float r = 0, g = 0, b = 0, a = 0;
  bool operator==(const Rgba&) const = default;
};

// Passed by value, so that nobody has to put it back.
struct Corner {
  float x, y, z;                  // column, row, depth; on the clipped plane x, y and w, undivided
  float texture[3];               // u, v, 1 or s, t, q; of a wide line the pattern position
  float diffuse[3], specular[3];  // highlights lie apart on images, else they are in `diffuse`
};
// The end of a line that is cut off there.
inline Corner between(const Corner& from, const Corner& to, float share) {
  const auto mix = [share](float a, float b) { return float(double(b) * share + double(a) * (1 - double(share))); };
  Corner c{mix(from.x, to.x), mix(from.y, to.y), mix(from.z, to.z), {}, {}, {}};
  for (int i = 0; i < 3; ++i) c.diffuse[i] = mix(from.diffuse[i], to.diffuse[i]);
  return c;
}

// The rule behind a ramp: the root of the place from the start, or mirrored from the end; else the table alone knows.
enum class Rise : uint8_t { Table, Early, Late };

// Built once a draw entry, then constant.
struct KelvorDrawState {
  uint32_t packedColour = 0;  // first, for it tells most draws apart
  RasterTarget target;
  ClipRect view;  // viewport and target together; thin lines are laid out in it
  ClipRect clip;  // the part of it that is painted
  float centreX = 0, centreY = 0, halfWidth = 0, halfHeight = 0, depthScale = 0;
  float farthest = 0;                          // smallest depth that passes: 0 in a parallel view
  float depthOffset = 0, depthTestOffset = 0;  // the second one is infinite where old depths do not count
  uint8_t testMask = 0, testRef = 0, passClear = 0, passSet = 0, failClear = 0, failSet = 0;
  bool multiplyPass = false, useScaledPattern = false;
  Rgba sourceTerms, destFactors, colourFactors;             // S, D and F of the colour table
  float sourceFactor = 1, destFactor = 0, sourceScale = 0;  // s, d and k
  float weight = 1, alphaWeight = 0;                        // W = weight - a * alphaWeight
  float alphaTestScale = 1, alphaTestRef = 0;               // 1 and -infinity while nothing is cut out
  int subpixelScale = 1;
  const float* ramp = nullptr;  // 256 weights, for edges that fade
  Rise rise = Rise::Table;
  // Pixels of wide lines and points take the depth from this weight on: what comes behind goes on under soft edges.
  float leastDeep = 0;
  const SampledTexture* texture = nullptr;
  bool textureAlpha = false;  // texels are seen as much as their alpha says
  // Of wide lines: 32 bits from the highest one down, or 0, and what they cover on their way from one to the next.
  uint32_t pattern = 0;
  const float* patternSteps = nullptr;
  float lineWidth = 0;
  bool smoothed = false;         // lines
  LaterDepths* later = nullptr;  // null: thin lines leave all depths at once
  // Whether pixels of a face that are hidden there may change all the same.
  bool changesHidden() const { return failClear; }
  bool operator==(const KelvorDrawState&) const = default;
};
// Most draws follow one that is the same byte by byte, which shows much sooner.
inline bool areAlike(const KelvorDrawState& a, const KelvorDrawState& b) {
  return std::memcmp(&a, &b, sizeof a) == 0 || a == b;
}

// The routines, which the tables hold.
struct LineJoint;
struct Shape;
struct Steps;
using Fill = void (*)(const KelvorDrawState&, const Shape&);
using DrawLine = void (*)(const KelvorDrawState&, const Corner&, const Corner&, const Steps&);
using DrawStrip = void (*)(const KelvorDrawState&, std::span<const Vec3f> places, LineJoint start);

}  // namespace kelvor
