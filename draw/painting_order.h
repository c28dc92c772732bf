// What lies over what, on every back end.
//
// 1. A list is painted in one of three ways: see ListOrder. What is nearer hides what is behind it, but in turn.
// 2. In a plane what comes later lies over what came before. By depth texts lie over all else there, whichever came
//    first, and what one sees through over all that is solid. With shadows all lights shine on the areas first, and
//    lines leave out what of them is marked as covered: see fx/line_order_sink.h.
// 3. In displays with edges areas, icons and pictures come first in each plane: lines lie over them, whichever came
//    first, and so do the texts of sorted plans, by turns with the lines. Characters without soft sides are areas, and
//    so are points. In turn nothing waits.
// 4. The soft sides of lines, points and characters mix with what is behind them, though that comes later. So by depth
//    they wait for the faces, and so does what comes later in a plane with them. PaintingOrder numbers what waits: each
//    by its own depth alone, so that a part of a picture that is painted anew looks as before.
// 5. All that waits is painted before something comes that leaves no depth, or that lets it show through and keeps its
//    place, as icons and points of sorted plans do; and at the end of a pass.
//
// PassState::decideTurn does this for each draw. A back end may paint it at another time, as long as nobody sees that.
// draw/edge_rule.h tells how lines ask where they are seen, and paint/page_order.h what exports make of all this.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "draw/list_order.h"

// To which pass of a picture a draw belongs.
enum class Pass : uint8_t {
  Solid,    // depths tell what is seen of it, so it may wait for what lies behind it
  InOrder,  // its place among the others is enough
  Depths,   // of glass, which leaves them before its colours: the nearest stay
  Multiply,
  Glass
};

// When a draw is painted, and how it lies with the others: see PassState::decideTurn.
struct DrawTurn {
  enum When : uint8_t {
    Now,          // or when it suits, for depths decide
    AfterFaces,   // when what lies behind its soft sides is there
    AfterLights,  // when all have shone on what lies behind it
    InOrder
  };
  // Whether it is kept until all faces are there, and then seen where they leave it: a line as its middle is, or in
  // displays without edges each of its pixels. See draw/edge_rule.h.
  enum Asks : uint8_t { Nothing, Middle, Pixels };

  Pass pass = Pass::Solid;
  When when = Now;
  Asks asks = Nothing;
  bool endsWaiting = false;  // afterwards nobody could tell where lines before it are seen
  bool depthWaits = false;   // that of a thin line: others may come later that cross it
  bool together = false;     // with the draws before and after it, as one area
  bool comesLater = false;   // over all that is solid: texts on top, and what shows through lets lines show, too

  bool isInScene() const { return when <= AfterFaces; }
  // Whether it keeps its order, but lets lines wait on that ask the faces: it has a step after them. More lines and
  // faces may come then, as long as they lie apart from all steps.
  bool follows(Pass waiting) const {
    return waiting == Pass::Solid && pass == Pass::InOrder && when == InOrder && !endsWaiting;
  }
};

// Numbers the draws that wait: lower ones are painted first, and equal ones as they came. Parts of lines that lie in
// planes along the screen have numbers of their own.
class PaintingOrder {
 public:
  // Where a draw lies in depth, about, and in which planes along the screen parts of it lie.
  struct Place {
    float depth = 0;
    std::span<const float> planes;
    bool liesOnTop = false;  // of what comes later there, too

    bool isFlat() const { return planes.size() == 1 && planes[0] == depth; }
    bool hasFlatParts() const { return !planes.empty() && !isFlat(); }
  };
  // That of points with these z: of segments, when they belong to lines. `middle` has the z of their element, and
  // `planes` keeps what the place refers to.
  template <class Z, class DepthOf, class Middle>
  static Place placeOf(size_t count, Z z, DepthOf depthOf, bool areLines, Middle middle, std::vector<float>& planes);

  // Whether something waits there, too.
  bool isIn(std::span<const float> planes) const {
    return std::ranges::any_of(planes, [this](float plane) { return find(plane) != nullptr; });
  }
  // That of a draw, but for its flat parts.
  float next(const Place& place) {
    for (const float plane : place.planes) note(plane);
    const float depth = std::isfinite(place.depth) ? place.depth : 0;
    const float number = place.isFlat() ? numberIn(depth, depth) : depth;
    return place.liesOnTop ? std::nextafter(number, INFINITY) : number;
  }
  // That of a flat part: in a plane all keep their order. `other` where no plane was noted.
  float numberIn(float plane, float other) const {
    const float* const known = find(plane);
    return known ? *known : other;
  }
  bool empty() const { return count_ == 0; }
  void clear() { ++picture_, count_ = 0; }

 private:
  static constexpr float same = 0x1p-20f;  // so far depths in a plane differ by rounding
  struct Slot {
    int64_t cell = 0;
    uint32_t picture = 0;  // others are free
    float plane = 0;
  };
  static int64_t cellOf(float plane) {
    constexpr float most = 0x1p30f;  // beyond the view
    return std::abs(plane) < most ? int64_t(std::floor(plane / same)) : 0;
  }
  const float* find(float plane) const {
    const size_t at = slotOf(plane);
    return at < slots_.size() ? &slots_[at].plane : nullptr;
  }
  void note(float plane) {
    if (find(plane)) return;
    if (2 * (count_ + 1) > slots_.size()) grow();
    Slot& slot = slots_[placeOfCell(cellOf(plane))];
    count_ += slot.picture != picture_;
    slot = {cellOf(plane), picture_, plane};
  }
  // That of a plane there; the number of all without one.
  size_t slotOf(float plane) const {
    const int64_t cell = cellOf(plane);
    for (const int64_t near : {cell, cell - 1, cell + 1}) {
      if (!count_) break;
      const size_t at = placeOfCell(near);
      if (slots_[at].picture == picture_ && std::abs(slots_[at].plane - plane) <= same) return at;
    }
    return slots_.size();
  }
  // Where a cell is, or would be: there is always a free slot.
  size_t placeOfCell(int64_t cell) const {
    size_t at = size_t(uint64_t(cell) * 0x9E3779B97F4A7C15 >> 32);
    while (slots_[at &= slots_.size() - 1].picture == picture_ && slots_[at].cell != cell) ++at;
    return at;
  }
  void grow() {
    const std::vector<Slot> old = std::exchange(slots_, std::vector<Slot>(slots_.empty() ? 64 : 2 * slots_.size()));
    for (const Slot& s : old)
      if (s.picture == picture_) slots_[placeOfCell(s.cell)] = s;
  }

  std::vector<Slot> slots_;
  size_t count_ = 0;
  uint32_t picture_ = 1;
};

template <class Z, class DepthOf, class Middle>
PaintingOrder::Place PaintingOrder::placeOf(size_t count, Z z, DepthOf depthOf, bool areLines, Middle middle,
                                            std::vector<float>& planes) {
  planes.clear();
  bool isFlat = count > 0;
  float before = NAN, last = count ? z(0) : 0;
  for (size_t i = 1; i < count && (isFlat || areLines); ++i) {
    const float now = z(i);
    if (areLines && now == last && now != before) planes.push_back(depthOf(now));
    isFlat &= now == last, before = std::exchange(last, now);
  }
  if (!isFlat) return {depthOf(middle()), planes};
  planes.assign(1, depthOf(last));
  return {planes[0], planes};
}
