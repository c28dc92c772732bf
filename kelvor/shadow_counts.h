// The faces of a light's shadow volumes, counted before each pixel of a picture. Several threads count, each for
// itself: sums do not depend on who adds what.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "kelvor/project.h"
#include "kelvor/raster/count.h"
#include "kelvor/shadow_reach.h"
#include "kelvor/tiles.h"
#include "platform/crew.h"
#include "platform/zeroed_array.h"

namespace kelvor {

class ShadowCounts {
 public:
  ShadowCounts();
  ~ShadowCounts();

  // Makes room for a picture; false without the memory for it.
  bool reserve(const RasterTarget& target);
  // Lights follow, one after the other. All pixels count, until it is said that only what shows through does; then its
  // places are named, before the next light.
  void open() { through_.clear(), open_ = true; }
  void close() { through_.clear(), open_ = false; }
  void countThrough();
  void addThrough(const ClipRect& area);
  // Begins with the depths of a view, all painted, and the part of it that counts. The planes stay until the light is
  // over, or dropped. Nothing is painted outside the tiles, unless they are null.
  void begin(const RasterTarget& target, const Tiles* tiles, const ClipRect& view, const ClipRect& clip,
             const Projection& projection);
  // Whether something lies in a layer before the scene, and so before casters that are nearer.
  bool hidesCasters() const { return hidesCasters_; }
  // How far what is seen reaches along some directions, or only what shows through; false when there is nothing.
  struct Extent {
    float low, high;
  };
  bool measure(bool through, std::span<const Vec3f> directions, Extent* extents) const;
  bool countsThrough() const { return !through_.empty(); }
  // Where the light comes from: what casts shadows counts only where these can fall.
  void follow(const ShadowRays& rays);
  // Whether something between these corners can darken anything.
  bool darkens(std::span<const Vec3f> corners) const {
    uint32_t tile;
    return !reach_.known() || reach_.find(corners, 1, &tile).count;
  }
  // Faces of three or four corners in view coordinates.
  void add(int corners, std::span<const Vec3f> vertices, std::span<const uint16_t> indices);

  // Takes faces for one thread.
  class Counter;
  // Casters whose faces any thread can make.
  class Casters : private Crew::Job {
   public:
    virtual size_t size() const = 0;
    virtual void addFaces(size_t caster, size_t thread, Counter& counter) = 0;

   protected:
    ~Casters() = default;

   private:
    friend ShadowCounts;
    void run(int thread) override;
    ShadowCounts* counts_ = nullptr;
    std::atomic<size_t> next_ = 0;
  };
  size_t threads() const { return planes_.size(); }  // that may count at the same time
  // Casters stay until the next ones are added, or the light is over.
  void add(Casters& casters);
  // All is counted.
  void finish();
  // Gives the pixels that the light reaches these stencil bits, and takes them from the others.
  void markLit(uint8_t bits);
  void drop();
  void releaseMemory();

 private:
  struct Plane {  // what one thread has counted
    ZeroedArray<CountTile::Counts> counts, over;
    bool counted = false;       // something since all were 0
    bool runOver = false;       // some counts were too many for a byte
    std::vector<Vec3f> places;  // of vertices on the raster
    std::vector<uint8_t> codes;
    // Where the shadows of a caster can fall: these tiles, and the farthest depth in all of the rows that any can
    // reach.
    std::unique_ptr<uint32_t[]> shaded;
    size_t shadedCount = 0;
    std::unique_ptr<float[]> farthest;
    int firstRow = 0, endRow = 0;
  };

  // Whether something may be painted on a tile.
  bool isPainted(int row, int column) const {
    constexpr int side = CountTile::side;
    return !painted_ || painted_->hasDepth(column * side, row * side);
  }
  // The tile of a picture that lies in this row and column of the raster.
  size_t numberOf(int row, int column) const { return size_t(ptrdiff_t(row) * columns_ + column - first_); }

  size_t tileCount() const { return size_t(columns_) * size_t(rows_); }

  int columns_ = 0, rows_ = 0;  // of tiles
  ptrdiff_t first_ = 0;         // that of the picture, counted from where the raster begins
  bool open_ = false, begun_ = false, inFlight_ = false;
  std::atomic<bool> hidesCasters_ = false;
  RasterTarget target_;
  const Tiles* painted_ = nullptr;
  ClipRect view_, clip_;  // volumes are the same whatever part is painted, so the whole view is measured
  Projection projection_;
  ShadowReach reach_;
  CountTriangle triangle_ = nullptr;
  ZeroedArray<CountTile> tiles_;
  // Depths in each tile of the view, the last one where it counts; `nearest_` and `depths_` where it may be painted.
  std::unique_ptr<float[]> farthest_, nearest_, counted_;
  std::unique_ptr<TileDepths[]> depths_;
  std::vector<uint8_t> through_;  // tiles where something shows through, while only these count
  std::vector<Plane> planes_;     // one for each thread that counts
};

class ShadowCounts::Counter {
 public:
  // Begins a caster with these corners; false when its faces need not be made.
  bool begin(std::span<const Vec3f> corners);
  // Faces of three or four corners in view coordinates, each with vertices of its own.
  void add(int corners, std::span<const Vec3f> vertices);

 private:
  friend ShadowCounts;
  Counter(const ShadowCounts& all, Plane& plane);
  void project(std::span<const Vec3f> vertices);
  void count(const size_t (&v)[4], int corners);

  const ShadowCounts& all_;
  Plane& plane_;
  CountPlane target_;
};

}  // namespace kelvor
