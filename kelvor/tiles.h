// Which tiles of a picture were painted on since they were cleared, which a window does not show yet, and which differ
// from its saved copy: the others are neither cleared nor copied again. On a large page most may be empty, so there
// tiles that are to be cleared wait until somebody needs them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/function_ref.h"
#include "kelvor/items.h"

namespace kelvor {

class Tiles {
 public:
  using Part = FunctionRef<void(const ClipRect&)>;
  using Fill = FunctionRef<void(const Clearing&)>;

  static constexpr size_t large = size_t(1) << 25;  // pixels: more than any screen has

  // Of planes that hold anything. Of more pixels than `most` tiles may wait to be cleared.
  Tiles(int width, int height, size_t most = large);

  ClipRect all() const { return {0, 0, width_, height_}; }
  // Something is painted in the area, or anywhere.
  void paint(const ClipRect& area);
  void paint();
  bool allPainted() const { return all_ && !waits_; }
  // Whether the tile of a pixel may have depths.
  bool hasDepth(int x, int y) const {
    const Row& row = rows_[size_t(y >> shift_)];
    return (row.painted & ~row.lacksDepth) >> (x >> shift_) & 1;
  }
  // Whether it pays to find out where a draw of so many vertices lies.
  bool follows(size_t vertices);
  // Something marks pixels in the stencil.
  void mark() { marked_ = true; }
  bool marked() const { return marked_; }
  // The stencil is new, and so holds 0.
  void forgetMarks() { marked_ = false; }
  // Planes are cleared: calls fill(part) for all that is not like that already and does not wait.
  void clear(const Clearing& clearing, Fill fill);
  bool letsWait() const { return letsWait_; }
  // Somebody needs an area and the pixels beside it, perhaps only their colours: calls fill(part) for all there that
  // still waits to be cleared.
  void complete(const ClipRect& area, Fill fill, bool onlyColours = false);
  // What is painted in the area changes: calls change(part) for it.
  void change(const ClipRect& area, Part change);
  // Something is painted in the area that needs another ground: calls prepare(part) for tiles that do not have it yet.
  void prepare(const ClipRect& area, Part prepare);
  // Calls restore(part) for all of those.
  void restore(Part restore);

  // Calls copy(part) for all that a window does not show.
  void forEachNew(const ClipRect& area, Part copy) const;
  // A window shows the area now, and nothing else unless it did before.
  void show(const ClipRect& area);
  void showNothing();
  // The picture gets what another one has, which is its saved copy or the other way round: calls copy(part) where they
  // may differ. With all planes copied they are equal.
  void match(Tiles& from, const ClipRect& area, bool allPlanes, Part copy);

 private:
  struct Row {
    uint64_t painted = 0, changed = 0;  // since it was cleared, and shown: a bit for each tile
    uint64_t differs = 0;               // from the saved copy
    uint64_t prepared = 0;              // has another ground for now
    uint64_t waits = 0;                 // to be cleared,
    uint64_t lacksDepth = 0;            // or just its depth and stencil
    void change(uint64_t tiles) { changed |= tiles, differs |= tiles; }
  };
  uint64_t columns(int left, int right) const;
  ClipRect within(const ClipRect& area) const;
  ClipRect wholeTiles(const ClipRect& area) const;
  void forEachRun(uint64_t tiles, int first, int end, const ClipRect& area, Part f) const;
  void forEach(const ClipRect& area, uint64_t Row::*marks, Part f) const;
  // Calls f(row, columns).
  template <class F>
  void forRows(const ClipRect& area, F f);

  int width_, height_;
  bool letsWait_;
  int shift_ = 5;  // a tile has 1 << shift_ pixels along each side
  std::vector<Row> rows_;
  bool all_ = true;      // are painted and changed
  bool waits_ = false;   // some tile
  bool marked_ = true;   // since the whole stencil was cleared
  size_t followed_ = 0;  // vertices since the last clear
  float depth_ = 0;      // what the planes hold where nothing is painted
  uint32_t word_ = 0;
};

}  // namespace kelvor
