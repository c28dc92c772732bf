// A part of a picture is painted with a margin, where the lines within find their faces. Then the margin becomes again
// what it was: there the lines have not found all of theirs.
#pragma once

#include <cstddef>
#include <vector>

#include "kelvor/raster/draw_state.h"

namespace kelvor {

class KeptMargin {
 public:
  void keep(const RasterTarget& target, const ClipRect& outer, const ClipRect& inner);
  // Puts it back, and forgets it.
  void putBack(const RasterTarget& target);
  const ClipRect& outer() const { return outer_; }
  bool empty() const { return kept_.empty(); }

 private:
  // Calls f(bytes, size) for each run of pixels in each plane.
  template <class F>
  void forEachRun(const RasterTarget& target, F f) const;

  ClipRect outer_, inner_;
  std::vector<std::byte> kept_;
};

}  // namespace kelvor
