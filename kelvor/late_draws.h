// Lines, points and characters of a picture with depths wait for the faces behind them, with which their soft sides
// mix, and so does what comes later in a plane with them.
#pragma once

#include <cmath>
#include <cstddef>
#include <memory>
#include <vector>

#include "kelvor/raster/draw_state.h"

namespace kelvor {

struct Batch;
struct DrawnItems;

// Copies share their items.
class LateDraws {
 public:
  // Where a draw lies in depth, about, and whether all of it does so exactly.
  struct Level {
    float depth;
    bool isFlat;
    bool operator==(const Level&) const = default;
  };

  bool empty() const { return items_.empty(); }
  // A draw begins. False without the memory for it.
  bool begin(Level level, bool isFaces);
  // Where its items go.
  DrawnItems& items() const { return *items_.back(); }
  // Goes on in new ones. False when there are so many that they have to be painted first.
  bool grow();
  // Whether one lies in the same plane along the screen.
  bool has(Level level) const { return level.isFlat && !std::isnan(known(level.depth)); }
  // Gives a batch all of them, from the farthest to the nearest.
  void addTo(Batch& batch) const;
  void useTarget(const RasterTarget& target);

  bool refers = false;  // to textures or masks, which may change

 private:
  struct Run {  // ends where the next one begins
    size_t items, from;
    Level level;
  };
  float known(float depth) const;  // the same one, as it is in `levels_`; else NAN
  void addItems();

  std::vector<std::shared_ptr<DrawnItems>> items_;
  std::vector<Run> runs_;
  std::vector<float> levels_;                  // of flat ones, in order
  float nearestFaces_ = -INFINITY;
};

}  // namespace kelvor
