// The areas of filled clips, as a back end keeps them: marked in the stencil with one of two bits, so that one can lie
// within another. Marks stay until their pixels are needed for others; whatever waits keeps its area, for which they
// are drawn again then.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "base/vec.h"
#include "draw/paint_mode.h"

// What happens to the marks of the pixels that faces cover, hidden or not: those that have all of `within` get `set`,
// or lose `clear`.
struct ClipMark {
  uint8_t within = 0, set = 0, clear = 0;
};

// Where faces lie on the screen. Two triangles that fill a box along its sides need no marks.
struct ClipPlace {
  static constexpr Rect anywhere{-(1 << 29), -(1 << 29), 1 << 30, 1 << 30};
  Rect pixels = anywhere;
  bool isBox = false;
  // Of four sides aslant: how far within each a place lies is x * its x + y * its y + z, less `border`. Else zeros.
  std::array<Vec3f, 4> sides{};
  static constexpr float border = 3;  // pixels: around a place so far within its neighbours lie there, too

  // The nearest place around which the picture has the depths of what lies here: those beside it belong to others.
  Vec2f within(Vec2f at) const {
    for (const Vec3f& side : sides)
      at = at - Vec2f{side.x, side.y} * std::min(side.x * at.x + side.y * at.y + side.z, 0.0f);
    return at;
  }
};
// Of triangles; the middles of pixels lie at whole numbers.
ClipPlace placeOnScreen(std::span<const Vec2f> corners);

// The faces that fill an area, in a form that the back end can draw again.
template <class Faces>
struct ClipArea {
  std::shared_ptr<Faces> faces;            // a type of its own, which who compares areas need not know
  std::shared_ptr<const ClipArea> around;  // it counts only within this one
  ClipPlace place;                         // its pixels are those that all from here on outwards have in common
  mutable uint8_t bit = 0;                 // that its pixels have in the stencil now
};

template <class Faces>
class ClipAreas {
 public:
  using Area = std::shared_ptr<const ClipArea<Faces>>;

  // What is drawn until the matching `end` lies in the area, whose faces are returned to be filled in.
  Faces& begin(ClipPlace place) {
    if (now_) place.pixels = intersection(place.pixels, now_->place.pixels);
    if (now_ && place.isBox) place.sides = now_->place.sides;
    const auto area = std::make_shared<ClipArea<Faces>>(std::make_shared<Faces>(), now_, place);
    now_ = area;
    return *area->faces;
  }
  // The same for faces that are there already. Elements by turns begin the same areas again, which keep their marks.
  template <class PlaceOf>
  void begin(Faces faces, PlaceOf place) {
    const auto isAgain = [&](const Area& area) { return area->around == now_ && *area->faces == faces; };
    if (const auto known = std::ranges::find_if(last_, isAgain); known != last_.end()) return void(now_ = *known);
    begin(place()) = std::move(faces);
    constexpr size_t few = 8;
    if (last_.size() == few) last_.erase(last_.begin());
    last_.push_back(now_);
  }
  void end() { now_ = now_ ? Area(now_->around) : nullptr; }
  void reset() { now_ = nullptr, last_.clear(); }
  // Null: everywhere.
  const Area& now() const { return now_; }

  // Sees to it that an area is marked, and returns the bit that its pixels have, 0 where it consists of boxes. Calls
  // draw(area, mark), which is to change the area's pixels alone; so are draws that ask for the bit.
  template <class Draw>
  uint8_t show(const Area& wanted, Draw draw) {
    const Area area = markedOf(wanted);
    if (!area || area->bit) return area ? area->bit : 0;
    const uint8_t outer = show(area->around, draw);
    const bool other = outer == StencilBit::ClipArea;
    area->bit = other ? StencilBit::OtherClipArea : StencilBit::ClipArea;
    std::vector<Area>& marked = marked_[other];
    const auto isInTheWay = [&](const Area& m) {
      const Rect common = intersection(m->place.pixels, area->place.pixels);
      if (marked.size() < most && !(common.w && common.h)) return false;
      draw(*m, ClipMark{.clear = std::exchange(m->bit, uint8_t(0))});
      return true;
    };
    std::erase_if(marked, isInTheWay);
    draw(*area, ClipMark{.within = outer, .set = area->bit});
    marked.push_back(area);
    return area->bit;
  }
  // Takes all marks away.
  template <class Draw>
  void hide(Draw draw) {
    for (std::vector<Area>& marked : marked_) {
      for (const Area& m : marked) draw(*m, ClipMark{.clear = std::exchange(m->bit, uint8_t(0))});
      marked.clear();
    }
  }
  // The nearest one that is no box, or null.
  static Area markedOf(Area area) {
    while (area && area->place.isBox) area = area->around;
    return area;
  }
  bool anyMarked() const { return !marked_[0].empty() || !marked_[1].empty(); }
  // There is another stencil.
  void forgetMarks() {
    hide([](const auto&, ClipMark) {});
  }

 private:
  static constexpr size_t most = 4096;  // that each new one is compared with
  std::vector<Area> marked_[2];         // with each bit, side by side
  Area now_;
  std::vector<Area> last_;  // those that may begin again
};
