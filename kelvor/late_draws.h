// Lines, points and characters of a picture with depths wait for the faces behind them, with which their soft sides
// mix, and so does what comes later in a plane with them.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "draw/painting_order.h"
#include "kelvor/clip_faces.h"

namespace kelvor {

struct DrawnItems;

// Copies share their items.
class LateDraws {
 public:
  bool empty() const { return items_.empty(); }
  // Whether one lies there, too.
  bool hasIn(std::span<const float> planes) const { return order_.isIn(planes); }
  // Whether one reaches into an area, as far as that is soon found out.
  bool hasIn(const ClipRect& area) const {
    constexpr size_t few = 200;
    return runs_.size() > few || std::ranges::any_of(runs_, [&](const Run& run) {
             const ClipRect both = intersection(run.reach, area);
             return both.left < both.right && both.top < both.bottom;
           });
  }
  // A draw begins in the area of a filled clip, or null. There have to be items for it.
  void begin(const PaintingOrder::Place& place, const ClipRect& reach, const ClipAreas::Area& area);
  // Whether parts of the draw lie in planes along the screen: they begin apart from what slopes.
  bool hasFlatParts() const { return hasFlatParts_; }
  void beginFlatPart(float depth) { beginRun(order_.numberIn(depth, number_), runs_.back().reach, runs_.back().area); }
  void beginSlope() { beginRun(number_, runs_.back().reach, runs_.back().area); }
  // Where its items go.
  DrawnItems& taking() const { return *items_.back(); }
  std::span<const std::shared_ptr<DrawnItems>> items() const { return items_; }
  // From now on they go there. False when there are so many that they have to be painted first.
  bool goOn(std::shared_ptr<DrawnItems> items);
  // Calls f(area, from, end, items) for those that follow each other in the order of painting, from the farthest to the
  // nearest.
  template <class F>
  void inOrder(F f) {
    sort();
    for (auto run = runs_.begin(); run != runs_.end();) {
      const auto first = run;
      size_t end = run->end;
      while (++run != runs_.end() && run->items == first->items && run->from == end && run->area == first->area)
        end = run->end;
      f(first->area, first->from, end, items_[first->items]);
    }
  }
  // How many items there are, and the work in ns that they take.
  size_t count() const;
  float work() const;
  // Gives about so many items, the farthest, and keeps the others.
  LateDraws takeFarthest(size_t most);
  void useTarget(const RasterTarget& target);
  void clear();

  // Copies masks that have not been copied yet, so that they stay. Without memory for them they go on referring.
  void keepMasks();

  bool refersToTextures = false, refersToMasks = false;  // which may change
  // A plane of what thin lines leave that were painted before these: it comes when these are painted, too.
  std::shared_ptr<std::vector<float>> depths;

 private:
  static constexpr size_t open = SIZE_MAX;  // the end of a run that goes on
  struct Run {
    size_t items, from, end;
    float number;
    ClipRect reach;
    ClipAreas::Area area;
  };
  void beginRun(float number, const ClipRect& reach, const ClipAreas::Area& area);
  size_t endOf(const Run& run) const;
  void endRun();
  void sort();

  std::vector<std::shared_ptr<DrawnItems>> items_;
  std::vector<Run> runs_;
  PaintingOrder order_;
  float number_ = 0;  // of the last draw
  bool hasFlatParts_ = false;
};

}  // namespace kelvor
