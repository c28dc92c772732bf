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
  // Where a draw lies.
  struct Place {
    float depth;  // of its element, about
    float plane;  // the depth of all of it; NAN where there is none
  };

  bool empty() const { return items_.empty(); }
  // A draw begins. False without the memory for it.
  bool begin(Place place, bool isFaces);
  // Where its items go.
  DrawnItems& items() const { return *items_.back(); }
  // Goes on in new ones. False when there are so many that they have to be painted first.
  bool grow();
  // Whether one lies in a plane along the screen.
  bool hasIn(float plane) const { return find(plane) != planes_.end(); }
  // Gives a batch all of them, from the farthest to the nearest.
  void addTo(Batch& batch) const;
  void useTarget(const RasterTarget& target);

  bool refers = false;  // to textures or masks, which may change

 private:
  struct Run {  // ends where the next one begins
    size_t items, from;
    float depth;  // by which they are sorted
  };
  // What lies in a plane keeps its order, whatever the depths of its elements.
  struct Plane {
    float depth, nearest;
  };
  std::vector<Plane>::const_iterator find(float depth) const;
  void addItems();

  std::vector<std::shared_ptr<DrawnItems>> items_;
  std::vector<Run> runs_;
  std::vector<Plane> planes_;  // in order
  float nearestFaces_ = -INFINITY;
};

}  // namespace kelvor
