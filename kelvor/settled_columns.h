// Where a draw has painted so often that it changes nothing any more, and what its faces hide: thousands of them in one
// colour may lie on each other, as the pieces of a line do that is wider than the picture.
#pragma once

#include <algorithm>

#include "base/vec.h"
#include "kelvor/raster/draw_state.h"

namespace kelvor {

struct Draw;

class SettledColumns {
 public:
  // Calls paint(part) for the parts of the clip rectangle where one more face of an even draw may change something;
  // `place` gives its corners on the raster, with the same depth for all when the draw leaves the depths alone. All
  // faces go this way.
  template <class Place, class Paint>
  void add(const Draw& draw, const KelvorDrawState& state, int corners, const Place& place, const Paint& paint) {
    const ClipRect& clip = state.clip;
    const bool counts = ++faces_ % counted == 0;
    if (!counts && left_ == right_) return paint(clip);
    bool level = true;
    for (int i = 0; i < corners; ++i) keep(place(i).z), level &= place(i).z == place(0).z;
    Vec3f low = place(0), high = low;
    for (int i = 1; i < corners; ++i) {
      const Vec3f p = place(i);
      low = {std::min(low.x, p.x), std::min(low.y, p.y), p.z},
      high = {std::max(high.x, p.x), std::max(high.y, p.y), p.z};
    }
    if (counts) count(draw, state, low, high);
    if (!level || left_ >= right_) return paint(clip);
    if (left_ > clip.left && !(low.x - 1 >= float(left_))) paint(ClipRect{clip.left, clip.top, left_, clip.bottom});
    if (right_ < clip.right && !(high.x + 1 <= float(right_)))
      paint(ClipRect{right_, clip.top, clip.right, clip.bottom});
  }
  // The draw paints something at this depth that was not asked for.
  void keep(float z) {
    if (z == z_) return;
    left_ = right_ = 0, z_ = z;
  }
  // The faces of the draw are hidden below this depth, wherever they lie.
  float floor() const { return floor_; }
  // Comes before anything else is painted.
  void forget() { *this = {}; }

 private:
  static constexpr int counted = 16;  // one of so many faces stands for the others
  void count(const Draw& draw, const KelvorDrawState& state, const Vec3f& low, const Vec3f& high);
  void find(const Draw& draw, const KelvorDrawState& state);

  float z_ = 0;
  int faces_ = 0;
  float layers_ = 0, next_ = 64;  // how often faces reached all pixels, and when it is worth to look again
  int left_ = 0, right_ = 0;      // in all rows
  float floor_ = 0;
};

}  // namespace kelvor
