// The faces of a draw on their way to the pixels. When they have much to paint, all cores do: each takes bands of rows,
// in which it paints all faces in order, so that the picture comes out the same.
#pragma once

#include <cstddef>
#include <vector>

#include "kelvor/raster/draw_state.h"
#include "kelvor/workers.h"

namespace kelvor {

class FaceQueue {
 public:
  FaceQueue();
  ~FaceQueue();
  // Begins a draw of so many faces, whose pixels take so many ns.
  void begin(size_t count, float pixelCost);
  // Takes a face that covers rows. Corners near the eye are not on the raster.
  void add(const KelvorDrawState& state, Fill fill, const Shape& shape, bool onRaster);
  // Paints those that still wait; the draw ends with it.
  void finish(const KelvorDrawState& state);
  void releaseMemory();

 private:
  struct Face;
  struct Rows {
    int top, end;
  };

  std::vector<Face> waiting_;
  std::vector<Rows> rows_;  // of each; apart, since every core looks through them all
  size_t expected_ = 0, taken_ = 0;
  float pixelCost_ = 1, work_ = 0;
  bool waits_ = false;
  Workers workers_;
};

}  // namespace kelvor
