// Pieces of wide lines: quads and triangles, in one colour, that are painted together.
#pragma once

#include <cstddef>
#include <span>

#include "base/vec.h"
#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/features.h"

namespace kelvor {

// A corner on the raster.
struct PieceCorner {
  Vec3f place;
  float u, v;  // along the pattern, in periods, and across the line, from 0 to 1
};

struct LinePieces {
  static constexpr size_t most = 16;
  struct Values {
    alignas(64) float of[4][most];  // by corner; the last one of a triangle is there twice
  };
  size_t count = 0;
  Values x, y, z, u, v;
  alignas(64) int left[most], top[most], right[most], bottom[most];  // what each may paint

  void add(std::span<const PieceCorner> corners, const ClipRect& clip) {
    left[count] = clip.left, top[count] = clip.top, right[count] = clip.right, bottom[count] = clip.bottom;
    for (size_t i = 0; i < 4; ++i) {
      const PieceCorner& c = corners[i < corners.size() ? i : corners.size() - 1];
      x.of[i][count] = c.place.x, y.of[i][count] = c.place.y, z.of[i][count] = c.place.z;
      u.of[i][count] = c.u, v.of[i][count] = c.v;
    }
    ++count;
  }
};
// Whether the line lies over what was there, and no channel can leave 0 to 255: so it is nearly always.
inline bool liesOver(const KelvorDrawState& s) {
  const auto within = [&s](float c) { return c >= 0 && c <= 255 * s.alphaWeight; };
  const Rgba& c = s.sourceTerms;
  return !s.multiplyPass && s.colourFactors == Rgba{} && s.weight == 1 && s.alphaWeight <= 1 && within(c.r) &&
         within(c.g) && within(c.b) && within(c.a);
}
// Paints them in their order.
using DrawPieces = void (*)(const KelvorDrawState&, const LinePieces&);
// Null for most features.
namespace lanes {
extern const Routines<DrawPieces> linePieces;
}
namespace lanes16 {
extern const Routines<DrawPieces> linePieces;
}

}  // namespace kelvor
