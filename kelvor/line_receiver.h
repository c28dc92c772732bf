// Takes lines, points and characters where they would be painted: cut at the view, on the raster, laid on the pixel
// grid, in pieces.
#pragma once

#include <span>

#include "kelvor/raster/line.h"
#include "kelvor/raster/line_pieces.h"
#include "kelvor/raster/mask.h"
#include "kelvor/raster/point.h"

namespace kelvor {

class LineReceiver {
 public:
  // A segment of a thin line: pixels `begin` to `end` of its steps.
  virtual void thin(const KelvorDrawState& state, const Steps& steps, const Corner& from, const Corner& to) = 0;
  // A piece of a wide line: four corners, the first two with the colour `from`, the others with `to`; without colours
  // both are null. `middle` is the part of the line's middle that it belongs to. That of a joint leads from where two
  // segments meet to the far end of that on whose side it lies; `before` is the place a pixel into the other one.
  struct Piece {
    std::span<const PieceCorner, 4> corners;
    Vec3f middle[2], before;
    const float *from, *to;
    bool isJoint;
  };
  virtual void piece(const KelvorDrawState& state, const Piece& piece) = 0;
  virtual void point(const KelvorDrawState& state, const Corner& at, const Disc& disc) = 0;
  // A character, or a part of a large one. Its rows may be gone afterwards.
  virtual void mask(const KelvorDrawState& state, const Mask& mask) = 0;

 protected:
  ~LineReceiver() = default;
};

}  // namespace kelvor
