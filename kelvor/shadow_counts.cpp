#include "kelvor/shadow_counts.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <limits>
#include <new>
#include <utility>

#include "base/left_out.h"
#include "draw/depth_range.h"
#include "platform/os.h"
#include "resources/tone.h"

namespace kelvor {
namespace {

constexpr float beforeAll = CountTile::empty;
// The farthest depth of tiles that do not count.
constexpr float none = std::numeric_limits<float>::infinity();

// The depth up to which a face lies behind a pixel. In layers before or behind all others depths are rounded.
float placeOf(float depth) {
  if (depth == emptyDepth) return beforeAll;
  return depth > 0 && depth <= 1 ? depth : ownDepth(depth) + std::abs(depth) * 0x1p-24f;
}

}  // namespace

void ShadowCounts::Casters::run(int thread) {
  Counter counter(*counts_, counts_->planes_[size_t(thread)]);
  for (size_t i; (i = next_++) < size();) try {
      addFaces(i, size_t(thread), counter);
    } catch (const std::bad_alloc&) { leftSomethingOut = true; }
}

ShadowCounts::ShadowCounts() = default;
ShadowCounts::~ShadowCounts() { finish(); }

void ShadowCounts::releaseMemory() {
  finish();
  begun_ = false;
  planes_.clear(), tiles_ = nullptr;
  farthest_.reset(), nearest_.reset(), counted_.reset(), depths_.reset(), through_.clear(), columns_ = rows_ = 0;
}

bool ShadowCounts::reserve(const RasterTarget& t) {
  constexpr int side = CountTile::side;
  const int left = t.left / side, columns = (t.right() + side - 1) / side - left;
  const int top = t.top / side, rows = (t.bottom() + side - 1) / side - top;
  first_ = ptrdiff_t(top) * columns + left;
  if (columns == columns_ && rows == rows_ && !planes_.empty()) return true;
  releaseMemory();
  const size_t tiles = size_t(columns) * size_t(rows);
  try {
    tiles_ = makeZeroedArray<CountTile>(tiles);
    for (auto* depths : {&farthest_, &nearest_, &counted_}) *depths = std::make_unique_for_overwrite<float[]>(tiles);
    depths_ = std::make_unique_for_overwrite<TileDepths[]>(tiles);
    const unsigned threads = std::min(usableCores(), 16u);
    while (planes_.size() < threads) {
      Plane plane;
      for (auto* counts : {&plane.counts, &plane.over}) *counts = makeZeroedArray<CountTile::Counts>(tiles);
      if (!plane.counts || !plane.over) break;  // fewer threads do
      planes_.push_back(std::move(plane));
    }
  } catch (const std::bad_alloc&) { planes_.clear(); }
  if (!tiles_ || planes_.empty()) return releaseMemory(), false;
  columns_ = columns, rows_ = rows;
  return true;
}

void ShadowCounts::begin(const RasterTarget& target, const Tiles* tiles, const ClipRect& view, const ClipRect& clip,
                         const Projection& projection) {
  reach_.end();
  begun_ = target.stencil && reserve(target);
  if (!begun_) return;
  target_ = target, painted_ = tiles, view_ = view, clip_ = clip, projection_ = projection;
  hidesCasters_ = false;
  triangle_ = triangleCounter();
  constexpr int side = CountTile::side;
  const ShadedRoutines& routines = shadedRoutines();
  share((view.bottom + side - 1) / side - view.top / side, [&](int i) {
    const int row = view.top / side + i, top = std::max(row * side, view.top),
              end = std::min(row * side + side, view.bottom);
    for (int column = view.left / side; column * side < view.right; ++column) {
      const size_t at = numberOf(row, column);
      if (!isPainted(row, column)) {
        farthest_[at] = counted_[at] = none;
        continue;
      }
      CountTile& tile = tiles_[at];
      const int left = std::max(column * side, view.left), right = std::min(column * side + side, view.right);
      const float* const depth = target.depth + ptrdiff_t(top) * target.width + left;
      if (end - top < side || right - left < side || !routines.copy(depth, target.width, tile)) {
        std::fill_n(tile.depth, CountTile::pixels, beforeAll);
        for (int y = top; y < end; ++y)
          for (int x = left; x < right; ++x) {
            const float z = depth[ptrdiff_t(y - top) * target.width + x - left];
            tile.depth[CountTile::place(x, y)] = placeOf(z);
            if (z > 1) hidesCasters_ = true;
          }
      }
      depths_[at] = routines.depths(tile);
      farthest_[at] = depths_[at].parts[0].farthest, nearest_[at] = depths_[at].parts[1].nearest;
      counted_[at] = through_.empty() || through_[at] ? farthest_[at] : none;
    }
  });
}

void ShadowCounts::countThrough() {
  if (open_) through_.assign(tileCount(), 0);
}

void ShadowCounts::addThrough(const ClipRect& area) {
  constexpr int side = CountTile::side;
  for (int row = area.top / side; row * side < area.bottom; ++row)
    for (int column = area.left / side; column * side < area.right; ++column)
      if (const size_t at = numberOf(row, column); at < through_.size()) through_[at] = 1;
}

bool ShadowCounts::measure(bool through, std::span<const Vec3f> directions, Extent* extents) const {
  constexpr int side = CountTile::side, together = 4;
  constexpr float most = std::numeric_limits<float>::max();
  std::fill_n(extents, directions.size(), Extent{most, -most});
  if (!begun_) return false;  // no part of the view counts
  const std::unique_ptr<float[]>& farthest = through ? counted_ : farthest_;
  for (int row = view_.top / side; row * side < view_.bottom; ++row)
    for (int column = view_.left / side; column * side < view_.right; column += together) {
      int first = INT_MAX, last = 0;
      float deep = beforeAll, near = 0;
      for (int i = column; i < column + together && i * side < view_.right; ++i)
        if (const size_t at = numberOf(row, i); farthest[at] < beforeAll)
          first = std::min(first, i), last = i, deep = std::min(deep, farthest[at]),
          near = std::max(near, nearest_[at]);
      if (first == INT_MAX) continue;
      for (const float depth : {deep, near})
        for (const int x : {first * side - 1, last * side + side})
          for (const int y : {row * side - 1, row * side + side}) {
            const Vec3f p = projection_.inView({float(x), float(y), depth});
            for (size_t i = 0; i < directions.size(); ++i) {
              const float at = dot(directions[i], p);
              extents[i] = {std::min(extents[i].low, at), std::max(extents[i].high, at)};
            }
          }
    }
  return extents[0].low <= extents[0].high;
}

void ShadowCounts::follow(const ShadowRays& rays) {
  if (!begun_) return;
  constexpr int side = CountTile::side, together = 8;  // rows
  const int firstColumn = target_.left / side, firstRow = target_.top / side;
  try {
    reach_.begin(rays, projection_, {firstColumn, firstRow, firstColumn + columns_, firstRow + rows_});
  } catch (const std::bad_alloc&) { return; }  // all tiles count
  share((rows_ + together - 1) / together, [&](int i) {
    const int top = firstRow + i * together;
    for (int row = std::max(top, view_.top / side); row < top + together && row * side < view_.bottom; ++row)
      for (int column = view_.left / side; column * side < view_.right; ++column)
        if (const size_t at = numberOf(row, column); counted_[at] < beforeAll) reach_.set(column, row, depths_[at]);
  });
}

void ShadowCounts::add(Casters& casters) {
  if (!begun_ || !casters.size()) return;
  casters.counts_ = this, casters.next_ = 0, casters.count = int(planes_.size());
  Crew& crew = Crew::ofProcess();
  if (!crew.present()) return casters.run(0);
  crew.start(casters);  // which finishes those before
  inFlight_ = true;
}

void ShadowCounts::drop() {
  finish();
  reach_.end();
  if (begun_)
    for (Plane& plane : planes_) {
      const auto clear = [&](auto& counts) { std::memset(counts.get(), 0, tileCount() * sizeof(CountTile::Counts)); };
      if (std::exchange(plane.counted, false)) clear(plane.counts);
      if (std::exchange(plane.runOver, false)) clear(plane.over);
    }
  begun_ = false;
}

void ShadowCounts::finish() {
  if (std::exchange(inFlight_, false)) Crew::ofProcess().finish();
}

void ShadowCounts::add(int corners, std::span<const Vec3f> vertices, std::span<const uint16_t> indices) {
  if (!begun_) return;
  finish();
  Counter counter(*this, planes_[0]);
  counter.project(vertices);
  const auto n = size_t(corners);
  for (size_t i = 0; i + n <= indices.size(); i += n) {
    const size_t v[] = {indices[i], indices[i + 1], indices[i + 2], indices[i + n - 1]};
    if (std::all_of(v, v + 4, [&](size_t k) { return k < vertices.size(); })) counter.count(v, corners);
  }
}

ShadowCounts::Counter::Counter(const ShadowCounts& all, Plane& plane) : all_(all), plane_(plane) {
  const ptrdiff_t first = all.first_;
  target_ = {all.clip_,
             all.columns_,
             all.tiles_.get() - first,
             all.counted_.get() - first,
             all.nearest_.get() - first,
             plane.counts.get() - first,
             plane.over.get() - first,
             &plane.runOver};
}

bool ShadowCounts::Counter::begin(std::span<const Vec3f> corners) {
  if (!all_.reach_.known()) return true;
  constexpr int side = CountTile::side;
  const size_t tiles = all_.tileCount();
  if (!plane_.shaded) {
    plane_.farthest = std::make_unique_for_overwrite<float[]>(tiles);
    plane_.shaded = std::make_unique_for_overwrite<uint32_t[]>(tiles);
  }
  const auto forShaded = [&](auto f) { std::for_each_n(plane_.shaded.get(), plane_.shadedCount, f); };
  forShaded([&](uint32_t tile) { plane_.farthest[tile] = none; });
  const FoundTiles found = all_.reach_.find(corners, tiles, plane_.shaded.get());
  plane_.shadedCount = found.count;
  if (!found.count) return false;
  const auto fillRows = [&](int from, int end) {
    const auto at = [&](int row) { return &plane_.farthest[size_t(row) * size_t(all_.columns_)]; };
    if (from < end) std::fill(at(from), at(end), none);
  };
  const int top = found.top - all_.target_.top / side, end = found.bottom - all_.target_.top / side;
  if (plane_.firstRow == plane_.endRow) plane_.firstRow = plane_.endRow = top;
  fillRows(top, plane_.firstRow), fillRows(plane_.endRow, end);
  plane_.firstRow = std::min(plane_.firstRow, top), plane_.endRow = std::max(plane_.endRow, end);
  forShaded([&](uint32_t tile) { plane_.farthest[tile] = all_.counted_[tile]; });
  target_.farthest = plane_.farthest.get() - all_.first_;
  // Rows alone: the depths along a row depend on where it begins.
  target_.clip.top = std::max(all_.clip_.top, found.top * side);
  target_.clip.bottom = std::min(all_.clip_.bottom, found.bottom * side);
  return target_.clip.top < target_.clip.bottom;
}

void ShadowCounts::Counter::add(int corners, std::span<const Vec3f> vertices) {
  project(vertices);
  const auto n = size_t(corners);
  for (size_t i = 0; i + n <= vertices.size(); i += n) count({i, i + 1, i + 2, i + n - 1}, corners);
}

void ShadowCounts::Counter::project(std::span<const Vec3f> vertices) {
  const size_t count = vertices.size();
  plane_.counted = true;
  if (plane_.places.size() < count) plane_.codes.resize(count), plane_.places.resize(count);
  Vec3f* const places = plane_.places.data();
  all_.projection_.clip(count, vertices.data(), places, plane_.codes.data());
  if (all_.projection_.perspective)
    for (size_t i = 0; i < count; ++i) places[i] = all_.projection_.divide(places[i]);
}

void ShadowCounts::Counter::count(const size_t (&v)[4], int corners) {
  const Vec3f* const places = plane_.places.data();
  const uint8_t* const codes = plane_.codes.data();
  if ((codes[v[0]] | codes[v[1]] | codes[v[2]] | codes[v[3]]) & ClipCode::NotFinite) return;
  if (all_.projection_.perspective) {
    if (codes[v[0]] & codes[v[1]] & codes[v[2]] & codes[v[3]]) return;
    // However far they reach, they are exact on the screen: all lie before the eye.
    if (!std::all_of(v, v + 4, [&](size_t k) { return isBeforeEye(places[k]); })) return;
  }
  all_.triangle_(target_, places[v[0]], places[v[1]], places[v[2]]);
  if (corners == 4) all_.triangle_(target_, places[v[2]], places[v[3]], places[v[0]]);
}

// Shadows count down. What takes a solid's own shadow off its faces counts up, once or twice, also on the few pixels
// where that shadow is not. In a mirrored view it is the other way around.
void ShadowCounts::markLit(uint8_t bits) {
  finish();
  reach_.end();
  if (!std::exchange(begun_, false)) return;
  constexpr int side = CountTile::side;
  using Counts = int8_t __attribute__((vector_size(CountTile::pixels)));
  using Marks = uint8_t __attribute__((vector_size(CountTile::pixels)));
  constexpr int8_t deep = -15;  // of one thread, so that the sum of all is not too much for a byte
  share((clip_.bottom + side - 1) / side - clip_.top / side, [&](int i) {
    const int row = clip_.top / side + i, top = std::max(row * side, clip_.top),
              end = std::min(row * side + side, clip_.bottom);
    for (int column = clip_.left / side; column * side < clip_.right; ++column) {
      if (!isPainted(row, column)) continue;
      const size_t at = numberOf(row, column);
      Marks sum{};
      for (Plane& plane : planes_) {
        constexpr CountTile::Counts none{};
        // Where nothing was counted, a plane still takes no memory.
        const bool isOver = plane.runOver && plane.over[at] != none;
        if (!plane.counted || (plane.counts[at] == none && !isOver)) continue;
        Counts part;
        std::memcpy(&part, plane.counts[at].data(), sizeof part);
        plane.counts[at] = none;
        if (isOver) {
          Counts over;
          std::memcpy(&over, plane.over[at].data(), sizeof over);
          part = over == 0 ? part : over < 0 ? Counts{} - 127 : Counts{} + 127;
          plane.over[at] = none;
        }
        if (projection_.mirrored) part = Counts(-Marks(part));
        sum += Marks(part < deep ? Counts{} + deep : part);
      }
      const Marks lit = Marks(sum <= 2) & bits;
      const int left = std::max(column * side, clip_.left), right = std::min(column * side + side, clip_.right);
      uint8_t marks[CountTile::pixels];
      std::memcpy(marks, &lit, sizeof marks);
      for (int y = top; y < end; ++y) {
        uint8_t* const stencil = target_.stencil + ptrdiff_t(y) * target_.width;
        const uint8_t* const from = marks + CountTile::place(left, y);
        if (right - left == side) {
          uint64_t eight, marked;
          std::memcpy(&eight, stencil + left, sizeof eight), std::memcpy(&marked, from, sizeof marked);
          eight = (eight & ~(0x0101010101010101 * bits)) | marked;
          std::memcpy(stencil + left, &eight, sizeof eight);
        } else {
          for (int x = left; x < right; ++x) stencil[x] = uint8_t((stencil[x] & ~bits) | from[x - left]);
        }
      }
    }
  });
  for (Plane& plane : planes_) plane.counted = plane.runOver = false;
}

}  // namespace kelvor
