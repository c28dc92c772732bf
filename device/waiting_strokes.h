// The strokes of a picture that wait for its faces, in groups that are painted together. Faces that come by turns with
// them wait among them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "device/line_group.h"
#include "draw/painting_order.h"

namespace device {

class WaitingStrokes {
 public:
  explicit WaitingStrokes(const Views& views) : views_(views) {}

  bool empty() const { return !used_; }
  std::span<LineGroup> all() { return {groups_.data(), used_}; }
  std::span<const LineGroup> all() const { return {groups_.data(), used_}; }
  // Whether faces wait here, too.
  bool haveFaces() const;
  // Marks in the stencil that something waits for.
  uint8_t awaitedMarks() const;

  // Where strokes go that look like this.
  Strokes& strokesFor(DrawKind kind, LineTest test, bool amongGlass = false);
  // Makes strokes of faces, which come after all that waits. False when they have to be painted as they are.
  bool join(const DrawKind& kindOfFaces, const FaceBatch& faces, float number = 0);
  // Has faces wait in a draw of their own. False when there are too many, or something asks where faces are seen.
  bool add(const DrawKind& kind, const FaceBatch& faces);
  // Whether some of these groups lie where faces come for which they do not wait.
  bool meet(std::span<LineGroup> groups, const DrawKind& kind, const FaceBatch& faces) const;

  // Numbers the strokes, by which they lie over each other.
  PaintingOrder order;

  // Faces wait outside that lie over all that is here and let it show: what follows comes after them.
  void layFaces() { underFaces_ = used_; }
  void forgetFaces() { underFaces_.reset(), overFaces_.clear(); }
  std::span<LineGroup> underFaces() { return all().first(underFaces_.value_or(0)); }
  // Where strokes lie that followed; they are noted from one on.
  std::span<const gpu::Area> overFaces() const { return overFaces_; }
  void noteOverFaces(const Strokes& strokes, size_t first, const View& view) {
    if (underFaces_) overFaces_.push_back(strokes.place(view, first));
  }

  // Calls paint(groups) with the first ones, which are gone afterwards. Until then none wait.
  void take(size_t count, FunctionRef<void(std::span<LineGroup>)> paint);
  void set(std::vector<LineGroup> groups) { groups_ = std::move(groups), used_ = groups_.size(); }
  // The next ones need as much memory as those that were painted.
  void reuse(std::vector<LineGroup> painted);

 private:
  LineGroup& begin(const DrawKind& kind, LineTest test);
  bool anyAsks() const;

  const Views& views_;
  std::vector<LineGroup> groups_;
  size_t used_ = 0;
  std::optional<size_t> underFaces_;
  std::vector<gpu::Area> overFaces_;
};

// Puts those that are tested by depth in the scene before the others. Returns how many they are.
size_t bringSceneForward(std::span<LineGroup> groups);
// The same strokes in the order of their numbers, for groups of several kinds lie over each other as those of one do.
// Empty where they are in order already.
std::vector<LineGroup> byNumber(std::span<const LineGroup> groups);
// Those of one kind come together where nothing between them is in the way: then faces among them lie under soft edges
// that came before.
void joinAlike(std::span<LineGroup> groups, const Views& views);
// Groups that are looked at from one: drawings with thousands of clips have as many.
inline constexpr size_t farthestGroup = 16;

}  // namespace device
