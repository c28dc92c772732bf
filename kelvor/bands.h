// Draws on their way to the pixels. With several cores they wait in batches, which are painted band by band: each band
// of rows by one thread, its items in their order, so that the picture comes out the same. On one core only
// characters, wide lines, a few large faces and many of middle size do so: their pixels stay in the cache.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "base/settle.h"
#include "kelvor/faces.h"
#include "kelvor/items.h"
#include "kelvor/late_draws.h"
#include "kelvor/raster/flat_rows.h"

namespace kelvor {

struct BandRows;
struct Batch;
struct DrawnItems;
struct FaceWork;
struct Workplace;

class Bands final : public Waiting {
 public:
  // Marks the area of a filled clip for draws that have waited longer than its marks.
  class Marker {
   public:
    virtual void mark(const ClipAreas::Area& area) = 0;

   protected:
    ~Marker() = default;
  };
  // What the items of a draw have in common; a batch keeps it once, as long as it does not change.
  class Kept {
   public:
    const Draw& operator*() const { return draw_; }
    const Draw* operator->() const { return &draw_; }
    void set(const Draw& draw) {
      if (!(draw == draw_)) change() = draw;
    }
    Draw& change() { return serial_ = 0, draw_; }

   private:
    friend Bands;
    Draw draw_;
    uint64_t serial_ = 0;  // of the items that have it
    uint16_t number_ = 0;
  };

  explicit Bands(Marker& marker);
  ~Bands();
  void setTarget(const RasterTarget& target);
  void settle() override;
  void settleVertices() override { paintAll(); }
  // The same for late draws, too, and all depths are written.
  void complete() { endLate(), settle(), writeDepths(); }
  void writeDepths() {
    if (target_.flat) target_.flat->writeAll(target_.depth);
  }
  // Begins a draw: it waits, unless there is only one core or no memory.
  void begin() {
    isLate_ = false, waits_ = several_ && canWait();
    if (waits_) keepOthersBusy();
  }
  // This draw waits on one core as well.
  void letWait() { waits_ = canWait(); }
  // This draw is late: others come before it until endLate(), but for those that lie in its plane.
  void letWaitLonger(const PaintingOrder::Place& place, const ClipRect& reach, const ClipAreas::Area& area);
  // Those that come from now on lie over late ones, and meet all depths.
  void endLate();
  // Where thin lines leave depths that come later: those of late draws after these, of others with endLate().
  LaterDepths* laterDepths();
  bool isLate() const { return isLate_; }  // this draw
  bool anyLate() const { return !late_.empty(); }
  bool anyLateIn(std::span<const float> planes) const { return late_.hasIn(planes); }
  bool anyLateIn(const ClipRect& area) const { return late_.hasIn(area); }
  // Paints the farthest late draws, as many as take no long time, when the others are to come later: then it is true.
  bool endSomeLate();
  // Late draws of a picture that is shown before its end, and goes on later. It has them when they are few: else each
  // step would take the time that all of them need.
  LateDraws pauseLate();
  void resumeLate(LateDraws late) { late_ = std::move(late), late_.useTarget(target_); }
  void forgetLate();
  // Between pictures: that of late draws.
  void releaseMemory() { spare_.clear(); }
  // A texture, pattern or disc that draws point to has other contents now.
  void forgetDraws();

  // Take what a draw consists of. Corners lie on the raster.
  void clear(const Clearing& clearing);
  void lines(Kept& draw, std::span<const Vec3f> places, bool strip, LineJoint start = {});  // or a single segment
  void wholeStrip(Kept& draw, std::span<const Vec3f> places);  // which begins as its end tells
  // One with dashes, with colours of its own, or of which an area has only a part.
  void segment(Kept& draw, Corner from, Corner to, bool strip, const LinePattern& pattern) {
    segment(draw, from, to, strip, pattern, draw->state.clip);
  }
  void segment(Kept& draw, Corner from, Corner to, bool strip, const LinePattern& pattern, const ClipRect& area);
  void point(Kept& draw, const Corner& at);
  void masks(Kept& draw, std::span<const Mask> masks);
  // Its loops are gone after the call, unless they have an owner.
  void glyph(Kept& draw, const GlyphItem& glyph, const std::shared_ptr<const GlyphShape::Loops>& loops = {});
  // Paints what `area` has of a piece; `reach` is what the corners reach of it.
  void piece(Kept& draw, std::span<const PieceCorner> corners, const ClipRect& reach, const ClipRect& area);
  // A whole strip of a wide line; false when it is long, so that single pieces are less work.
  bool strip(Kept& draw, std::span<const Vec3f> places, bool closed);
  void shape(Kept& draw, Road road, const Shape& shape, int n, bool textured, bool coloured);
  // `load` tells one set of vertices from another; `source` gets a place for its lit colours.
  void faces(Kept& draw, FaceSource& source, uint32_t load, const FaceList& faces);
  // Whether other threads can make faces of what a draw gives.
  bool takesWork() { return several_ && canWait(); }
  // Leaves such work to them; `seen` has the lights. False without memory for it.
  bool leave(Kept& draw, FaceWork& work, FaceSource seen);

  // Work in ns for which the others are woken.
  float worthSharing = 100000;

 private:
  struct ToBatch;
  struct ToPixels;

  static constexpr size_t fewLate = 1000;  // items

  bool canWait() { return rows_ && hasMemory(); }
  // Whether the draw is painted now; if so, after what waits.
  bool paintsNow() {
    if (!waits_) paintOthers(), writeDepths();
    return !waits_;
  }
  bool othersWait() const;
  bool sharesLate() const;
  void paintLate(float* depths);
  void paintOthers();
  void paintAll();
  bool hasMemory();
  void handOver();
  void keepOthersBusy();
  void reset(Batch& batch);
  // Begins a part of a late draw between these depths, or the one that these places of a line begin with: returns how
  // many belong to it.
  void beginPart(const Kept& draw, float from, float to);
  size_t beginPart(const Kept& draw, std::span<const Vec3f> places);
  // Where the items of this draw go.
  DrawnItems& taking();
  std::shared_ptr<DrawnItems> newItems();
  std::shared_ptr<DrawnItems> lateItems();
  bool isFull(size_t itemSize);
  void makeRoom();
  uint16_t number(Kept& draw);
  void addLines(Kept& draw, ItemKind kind, std::span<const Vec3f> places, std::span<const LineJoint> start);
  std::byte* add(Kept& draw, ItemKind kind, int count, size_t size, int top, int end, float work);
  bool addPrepared(Kept& draw, const FaceSource& source, uint32_t load, const FaceList& faces);
  bool addSmall(Kept& draw, FaceSource source, const FaceList& faces);

  RasterTarget target_;
  bool several_ = false;  // cores, as the target was set
  bool waits_ = false, inFlight_ = false;
  bool isLate_ = false;      // this draw
  bool owesDepths_ = false;  // of thin lines that are not late
  LateDraws late_, ending_;
  Marker& marker_;
  std::vector<std::shared_ptr<DrawnItems>> spare_;  // for late draws
  Kept clearing_;
  std::unique_ptr<BandRows> rows_;
  std::unique_ptr<Workplace[]> places_;  // of the threads
  std::unique_ptr<Batch> current_, other_;
  LitVertices lit_;
  GlyphPainter glyphs_;
};

}  // namespace kelvor
