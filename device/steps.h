// Draws that keep their order where they overlap on the screen, and share a step of the painting where they don't.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "device/face_order.h"
#include "device/line_group.h"
#include "device/overlaps.h"

namespace device {

class Steps {
 public:
  struct Step : LineGroup {
    bool underLines = false;  // those that wait go on waiting; else it keeps its order with them
  };
  struct Place {
    gpu::Area pixels;
    std::optional<Plane> plane{};  // areas with outlines share a step over each other, too, when they have one plane
  };

  explicit Steps(const Views& views) : views_(views) {}

  bool empty() const { return steps_.empty(); }
  std::span<const Step> all() const { return steps_; }
  bool lieOverLines() const { return !steps_.empty() && !steps_[0].underLines; }
  // Else those that are there have to be painted first.
  bool hasRoom(const Step& part) const;

  // On an empty picture of this size.
  void begin(int32_t width, int32_t height) { overlaps_.begin(width, height); }
  // Faces below all that comes.
  void beginWith(Step first);
  // Puts a part, which may be empty afterwards, into the first step that may have it over what lies there. Faces come
  // together up to so many triangles.
  void add(Step& part, const Place& place, size_t portion);
  // Those that were there, in their order.
  std::vector<Step> take();

  // Whether a part would lie over one of them.
  bool meet(const Step& part) { return overlaps_.last(pixelsOf(part)); }
  // Where a part changes pixels.
  gpu::Area pixelsOf(const Step& part) const;
  // Joins an area and its outline, which need no order with others in their plane. Null where they have to be painted
  // part by part. A pixel is so wide in the view.
  struct Outlined {
    Step step;
    Place place;
  };
  std::optional<Outlined> outlined(std::span<const Step> parts, float pixel) const;

 private:
  const Views& views_;
  std::vector<Step> steps_;
  Overlaps overlaps_;
  std::vector<Plane> planes_;  // of areas with outlines
  size_t triangles_ = 0;
};

}  // namespace device
