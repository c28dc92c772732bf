#include "device/waiting_strokes.h"

#include <algorithm>
#include <cmath>

#include "base/restore.h"

namespace device {

static constexpr size_t mostGroups = 1000;  // each is a draw

LineGroup& WaitingStrokes::begin(const DrawKind& kind, LineTest test) {
  if (used_ == groups_.size()) groups_.emplace_back();
  LineGroup& group = groups_[used_++];
  group.kind = kind, group.test = test, group.amongGlass = false;
  return group;
}

Strokes& WaitingStrokes::strokesFor(DrawKind kind, LineTest test, bool amongGlass) {
  kind.lights = {};  // none falls on them, and their place changes from frame to frame
  kind.overLines = false;
  // Hidden lines are painted before the others, characters among glass before both: each keeps an order of its own.
  const bool hidden = test == LineTest::Hidden, inScene = LineGroup::isInScene(kind, test);
  const auto waitsAlike = [&](const LineGroup& g) {
    return (g.test == LineTest::Hidden) == hidden && g.amongGlass == amongGlass && g.isInScene() == inScene;
  };
  const size_t first = underFaces_.value_or(0);
  size_t last = used_;
  while (last > first && !waitsAlike(groups_[last - 1])) --last;
  const bool joins = last > first && groups_[last - 1].takes(kind, test);
  LineGroup& group = joins ? groups_[last - 1] : begin(kind, test);
  group.amongGlass = amongGlass;
  return group.strokes;
}

bool WaitingStrokes::anyAsks() const {
  return std::ranges::any_of(all(), [](const LineGroup& g) { return g.test != LineTest::ByDepth; });
}

bool WaitingStrokes::haveFaces() const {
  return std::ranges::any_of(all(), [](const LineGroup& g) { return !g.faces.empty(); });
}

// A draw for each change between faces and lines would take long.
bool WaitingStrokes::join(const DrawKind& kindOfFaces, const FaceBatch& faces, float number) {
  const bool inScene = LineGroup::isInScene(kindOfFaces, LineTest::ByDepth);
  if (faces.lit() || kindOfFaces.texture.texture || (!inScene && anyAsks())) return false;
  const bool opaque = kindOfFaces.blend == gpu::Blend::Off;
  if (!opaque && kindOfFaces.blend != gpu::Blend::Over) return false;
  DrawKind kind = kindOfFaces;
  kind.blend = gpu::Blend::Over;
  Strokes& strokes = strokesFor(kind, LineTest::ByDepth);
  if (strokes.hasCharacters() && !faces.areFew()) return false;
  strokes.number(number), strokes.add(faces, opaque);
  return true;
}

bool WaitingStrokes::add(const DrawKind& kind, const FaceBatch& faces) {
  if (faces.lit() || !faces.areFew() || used_ >= mostGroups || anyAsks()) return false;
  LineGroup& group = begin(kind, LineTest::ByDepth);
  group.faces = faces, group.pixelsOfFaces = pixelsOf(views_.of(kind), faces.low(), faces.high());
  group.kind.lights = {};
  return true;
}

// Those that ask the picture of faces wait for all that hide each other.
bool WaitingStrokes::meet(std::span<LineGroup> groups, const DrawKind& kind, const FaceBatch& faces) const {
  if (groups.empty()) return false;
  const gpu::Area area = pixelsOf(views_.of(kind), faces.low(), faces.high());
  const bool hides = kind.blend == gpu::Blend::Off && kind.depth.compare == gpu::Compare::GreaterEqual;
  return std::ranges::any_of(groups, [&](LineGroup& group) {
    const bool waits = hides && group.test != LineTest::ByDepth;
    return !waits && device::meet(group.place(views_), area);
  });
}

uint8_t WaitingStrokes::awaitedMarks() const {
  uint8_t marks = 0;
  for (const LineGroup& group : all())
    if (group.kind.depth.stencil) marks |= group.kind.depth.readMask;
  return marks;
}

void WaitingStrokes::take(size_t count, FunctionRef<void(std::span<LineGroup>)> paint) {
  const std::span<LineGroup> groups = all().first(count);
  const size_t left = std::exchange(used_, 0) - count;
  const AtExit clear([&] {
    for (LineGroup& group : groups) group.clear();
    if (left)
      std::rotate(groups_.begin(), groups_.begin() + ptrdiff_t(count), groups_.begin() + ptrdiff_t(count + left));
    used_ = left;
  });
  if (underFaces_) underFaces_ = 0;
  if (!left) order.clear();
  paint(groups);
}

void WaitingStrokes::reuse(std::vector<LineGroup> painted) {
  if (used_ || painted.empty()) return;
  for (LineGroup& group : painted) group.clear();
  groups_ = std::move(painted);
}

size_t bringSceneForward(std::span<LineGroup> groups) {
  return groups.size() - std::ranges::stable_partition(groups, [](const LineGroup& g) { return g.isInScene(); }).size();
}

std::vector<LineGroup> byNumber(std::span<const LineGroup> groups) {
  float highest = -INFINITY;
  bool isSorted = true, areSoft = false;
  for (const LineGroup& group : groups) {
    const Strokes& strokes = group.strokes;
    if (!group.faces.empty()) return {};
    if (strokes.empty()) continue;
    const auto [low, high] = std::ranges::minmax(strokes.numbers());
    isSorted &= low >= highest, highest = std::max(highest, high), areSoft |= strokes.hasSoftSides();
  }
  if (isSorted || !areSoft) return {};

  struct Placed {
    Strokes::Run run;
    const LineGroup* group;
  };
  std::vector<Strokes::Run> runs;
  std::vector<Placed> placed;
  for (const LineGroup& group : groups) {
    runs.clear(), group.strokes.addRuns(runs);
    for (const Strokes::Run& run : runs) placed.push_back({run, &group});
  }
  std::ranges::stable_sort(placed, {}, [](const Placed& p) { return p.run.number; });
  std::vector<LineGroup> ordered;
  const LineGroup* last = nullptr;
  for (const auto& [run, group] : placed) {
    if (group != std::exchange(last, group)) {
      if (ordered.size() == mostGroups) return {};
      ordered.push_back({group->kind, group->test, group->amongGlass, {}, {}, {}});
    }
    ordered.back().strokes.add(group->strokes, run.first, run.end);
  }
  return ordered;
}

void joinAlike(std::span<LineGroup> groups, const Views& views) {
  for (size_t i = 1; i < groups.size(); ++i) {
    LineGroup& group = groups[i];
    if (!group.faces.empty()) continue;
    for (size_t k = i; k-- > i - std::min(i, farthestGroup);) {
      LineGroup& before = groups[k];
      if (before.empty()) continue;
      if (before.takes(group.kind, group.test)) {
        before.strokes.append(group.strokes), group.strokes.clear();
        break;
      }
      if (meet(before.place(views), group.strokes.place(views.of(group.kind)))) break;
    }
  }
}

}  // namespace device
