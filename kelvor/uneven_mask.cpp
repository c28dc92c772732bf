#include "kelvor/uneven_mask.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/packed.h"

namespace kelvor {
namespace {

using Ints = int32_t __attribute__((vector_size(16)));

// The pixels of a mask that lie so close to a segment.
ClipRect boxAround(const Vec3f& a, const Vec3f& b, float reach, const Mask& m) {
  const auto within = [](float v, int low, int size) {  // also what is no number
    return int(std::max(float(low), std::min(v, float(low + size))));
  };
  const auto column = [&](float x) { return within(x, m.left, m.width); };
  const auto row = [&](float y) { return within(y, m.top, m.height); };
  return {column(std::min(a.x, b.x) - reach), row(std::min(a.y, b.y) - reach), column(std::max(a.x, b.x) + reach + 1),
          row(std::max(a.y, b.y) + reach + 1)};
}

float perSquare(const Vec3f& way) {
  const float square = way.x * way.x + way.y * way.y;
  return square > 0 ? 1 / square : 0;
}

// What a place on a segment can take from others, by its depth: one or four at once.
struct SegmentReach {
  float pixels, above, sinks, perDepth;
  bool perspective;
  float width = 1, widens = 0;
  SegmentReach(const LineMiddle& middle, size_t segment, const Vec3f& way)
      : pixels(middle.reach),
        above(middle.above),
        sinks(std::abs(way.z) * std::min(std::sqrt(perSquare(way)) * middle.reach, 1.0f)),
        perDepth(middle.nearest > 0 ? 1 / middle.nearest : 0),
        perspective(middle.perspective) {
    if (!middle.widths.empty()) width = middle.widths[2 * segment], widens = middle.widths[2 * segment + 1] - width;
  }

  // How wide the line is seen there, as a part of its greatest width.
  template <class T>
  T size(T z) const {
    return perDepth > 0 ? z * perDepth : T{} + 1;
  }
  template <class T>
  T toSides(T z, T along) const {
    return 1 + (pixels - 1) * size(z) * (width + widens * along);
  }
  // What the line passes over lies so much deeper: by more than it is wide, and than the segment itself sinks within
  // that, for there the next one goes on.
  template <class T>
  T below(T z) const {
    if (!perspective) return T{} + (above + sinks);
    const T part = above * size(z), most = T{} + 0.5f;
    return (part < most ? part : most) * z + sinks;
  }
};

// The places on a segment: beside its start, along it, beside its end.
enum Place : uint32_t { Start = 1, Along, End };
uint32_t ownerOf(size_t segment, Place place) { return uint32_t(3 * segment) + place; }

// Whether a segment can take no pixel within a radius of a place, given the farthest and the lowest of them.
bool passesBy(const LineMiddle& middle, size_t segment, Vec2f place, float radius, float farthest, float lowest) {
  const Vec3f a = middle.ends[2 * segment], way = middle.ends[2 * segment + 1] - a;
  const float perLength2 = perSquare(way), turn = radius * std::sqrt(perLength2);
  const float x = place.x - a.x, y = place.y - a.y, t = (x * way.x + y * way.y) * perLength2;
  const auto on = [](float v) { return std::clamp(v, 0.0f, 1.0f); };
  const float dx = x - on(t) * way.x, dy = y - on(t) * way.y;
  const float away = std::max(std::sqrt(dx * dx + dy * dy) * 0.999f - radius, 0.0f);
  const float rounding = 1e-6f * (std::abs(a.z) + std::abs(way.z) + middle.above);
  const float highest = a.z + std::max(on(t - turn) * way.z, on(t + turn) * way.z) + rounding;
  const float below = SegmentReach(middle, segment, way).below(highest);
  return highest < lowest - below || (away * away >= farthest && highest <= lowest + below);
}

size_t blockColumns(const Mask& m, int side) { return (Mask::pitch(m.width) + size_t(side) - 1) / size_t(side); }

}  // namespace

SegmentRise::SegmentRise(const Vec3f& way, float dzdx, float dzdy) {
  const float own = way.z - dzdx * way.x - dzdy * way.y, perLength2 = perSquare(way);
  x = own * perLength2 * way.x, y = own * perLength2 * way.y;
  over = std::abs(dzdx) + std::abs(dzdy) + std::min(std::abs(x) + std::abs(y), std::abs(own));
}

void UnevenMask::measure(const Mask& m, int column, int row, Block& block) const {
  const int pitch = int(Mask::pitch(m.width));
  Packed farthest = _mm_set1_ps(-1), lowest = _mm_set1_ps(INFINITY);
  for (int y = row; y < std::min(row + side, m.height); ++y) {
    const Mask::Columns covered = covered_[size_t(y)];
    for (int x = std::max(column, covered.from); x < std::min(column + side, covered.end); x += 4) {
      const size_t at = size_t(y * pitch + x);
      farthest = _mm_max_ps(farthest, _mm_load_ps(&distances_[at]));
      lowest = _mm_min_ps(lowest, _mm_load_ps(&depths_[at]));
    }
  }
  block.farthest = std::max({farthest[0], farthest[1], farthest[2], farthest[3]});
  block.lowest = std::min({lowest[0], lowest[1], lowest[2], lowest[3]});
  block.known = true;
}

// A bit for each block of a row, those of the columns from - to, in which a segment may take a pixel.
uint64_t UnevenMask::blocksToVisit(const LineMiddle& middle, const Mask& m, size_t segment, int row, int from, int to) {
  constexpr uint32_t few = 16;  // visits, which cost less than to look at the block
  constexpr float radius = 6;   // around the middle of a block, with what rounding needs
  uint64_t visits = 0;
  for (int column = from & -side; column < to; column += side) {
    const int index = column / side;
    Block& block = blocks_[size_t(row / side) * blockColumns(m, side) + size_t(index)];
    if (++block.visits > few) {
      if (!block.known) measure(m, column, row, block);
      const Vec2f place{float(column + m.left + side / 2), float(row + m.top + side / 2)};
      if (passesBy(middle, segment, place, radius, block.farthest, block.lowest)) continue;
    }
    visits |= uint64_t(1) << index;
  }
  return visits;
}

// All blocks as one.
UnevenMask::Block UnevenMask::measure(const Mask& m) {
  Block all{-1, INFINITY, true, 0};
  const int columns = int(blockColumns(m, side));
  for (int row = 0; row * side < m.height; ++row)
    for (int column = 0; column < columns; ++column) {
      Block& block = blocks_[size_t(row * columns + column)];
      if (!block.known) measure(m, column * side, row * side, block);
      all.farthest = std::max(all.farthest, block.farthest), all.lowest = std::min(all.lowest, block.lowest);
    }
  return all;
}

// Finds the pixels to which a segment is the closest, four at a time. False when there are none.
bool UnevenMask::findOwners(const LineMiddle& middle, const Mask& m, size_t segment) {
  const float reach = middle.reach;
  const Vec3f a = middle.ends[2 * segment], b = middle.ends[2 * segment + 1], way = b - a;
  const SegmentReach own(middle, segment, way);
  const float perLength2 = perSquare(way);
  // What lies beyond an end belongs to the next segment, unless that turns away from it, and in a gap to none. Only the
  // line itself may end round. Where segments meet each has a depth of its own.
  const auto wayOn = [&](size_t end, size_t next) -> Vec2f {
    if (next >= middle.ends.size() || std::isinf(middle.above)) return {};
    const auto at = [&](size_t i) { return Vec2f{middle.ends[i].x, middle.ends[i].y}; };
    return at(next) == at(end) ? at(next ^ 1) - at(end) : at(end) - at(end ^ 1);
  };
  const Vec2f before = wayOn(2 * segment, 2 * segment - 1), behind = wayOn(2 * segment + 1, 2 * segment + 2);
  const auto halfPixel = [](Vec2f v) { return (std::abs(v.x) + std::abs(v.y)) / 2; };  // as far as its corners
  const float mostBefore = halfPixel(before), mostBehind = halfPixel(behind);
  const ClipRect box = boxAround(a, b, reach, m);
  // What a row has in reach lies so far on both sides of where the segment's line crosses it, but for rounding.
  const bool crosses = std::abs(way.x) < 1024 * std::abs(way.y);
  const float slope = crosses ? way.x / way.y : 0;
  const float rounding = 1e-5f * (1 + std::abs(a.x) + std::abs(a.y) + std::abs(way.x) + std::abs(way.y));
  const float aside = crosses ? reach * std::sqrt(1 + slope * slope) + rounding : INFINITY;
  const float left = float(box.left), right = float(box.right);
  constexpr float same = 0.01f;  // of squared distances: of parts above one another the upper one is seen
  uint64_t visits = 0;
  bool found = false;
  for (int y = box.top; y < box.bottom; ++y) {
    if (y == box.top || (y - m.top) % side == 0)
      visits = blocksToVisit(middle, m, segment, (y - m.top) & -side, box.left - m.left, box.right - m.left);
    const Mask::Columns covered = covered_[size_t(y - m.top)];
    if (!visits || covered.from >= covered.end) continue;
    const float down = float(y) - a.y;
    const float crossing = a.x + down * slope;
    float from = crossing - aside, to = crossing + aside;
    // Where the row leaves it for what lies beyond an end, within a pixel.
    const auto endAt = [&](const Vec3f& end, Vec2f out, Vec2f next, float most) {
      if (!(out.x * next.x > 0)) return;
      const float beyond = float(y) - end.y;
      const float here = -beyond * out.y / out.x, there = (2 * most - beyond * next.y) / next.x;
      if (out.x > 0)
        to = std::min(to, end.x + std::max(here, there) + 1 + rounding);
      else
        from = std::max(from, end.x + std::min(here, there) - 1 - rounding);
    };
    endAt(a, {-way.x, -way.y}, before, mostBefore), endAt(b, {way.x, way.y}, behind, mostBehind);
    const int first = int(std::max(left, std::min(from, right))) - m.left;
    const int last = int(std::min(right, std::max(to + 1, left))) - m.left;
    const size_t row = size_t(y - m.top) * Mask::pitch(m.width);
    for (int x = std::max(first & -4, covered.from), end = std::min(last, covered.end); x < end; x += 4) {
      if (!(visits >> (x / side) & 1)) continue;
      const Packed across = float(x + m.left) - a.x + Packed{0, 1, 2, 3};
      const Packed t = (across * way.x + down * way.y) * perLength2;
      const Packed on = _mm_min_ps(_mm_max_ps(t, Packed{}), _mm_set1_ps(1));
      const Packed dx = across - on * way.x, dy = down - on * way.y;
      const Packed distance = dx * dx + dy * dy, z = a.z + on * way.z;
      float* const distances = &distances_[row + size_t(x)];
      float* const depths = &depths_[row + size_t(x)];
      uint32_t* const owners = &owners_[row + size_t(x)];
      const Packed closest = _mm_load_ps(distances), depth = _mm_load_ps(depths);
      const Packed beside = own.toSides(z, on), below = own.below(z);
      const Ints isBefore = (t < 0.0f) & (across * before.x + down * before.y > mostBefore);
      const Ints isBehind = (t > 1.0f) & ((across - way.x) * behind.x + (down - way.y) * behind.y > mostBehind);
      const Ints closer =
          (distance <= beside * beside) & ~isBefore & ~isBehind & (z >= depth - below) &
          ((distance < closest - same) | ((distance < closest + same) & (z > depth)) | (z > depth + below));
      if (!_mm_movemask_ps(Packed(closer))) continue;
      blocks_[size_t((y - m.top) / side) * blockColumns(m, side) + size_t(x / side)].known = false;
      found = true;
      Ints place = Ints{} + int(ownerOf(segment, Along));
      if (!middle.isEven) place += (t <= 0.0f) - (t >= 1.0f);  // else one plane has them all
      _mm_store_ps(distances, closer ? distance : closest), _mm_store_ps(depths, closer ? z : depth);
      Ints* const at = reinterpret_cast<Ints*>(owners);
      *at = closer ? place : *at;
    }
  }
  return found;
}

// Calls four(index, covered) for all that rows have between their covered ends; `covered` has all bits of those pixels.
template <class F>
void UnevenMask::forEachFour(const Mask& m, F four) {
  const size_t pitch = Mask::pitch(m.width);
  for (size_t y = 0; y < size_t(m.height); ++y)
    for (size_t at = y * pitch + size_t(covered_[y].from), end = y * pitch + size_t(covered_[y].end); at < end;
         at += 4) {
      int bytes;
      std::memcpy(&bytes, m.rows + at, 4);
      const __m128i shorts = _mm_unpacklo_epi8(_mm_cvtsi32_si128(bytes), __m128i());
      four(at, Ints(_mm_unpacklo_epi16(shorts, __m128i())) != 0);
    }
}

void UnevenMask::paint(const LineMiddle& middle, const Mask& m, FunctionRef<void(const Mask&)> part) {
  const size_t segments = middle.ends.size() / 2;
  for (int y = 0, pitch = int(Mask::pitch(m.width)); y < m.height; ++y)
    covered_[size_t(y)] = Mask::coveredOf(m.rows + y * pitch, pitch);
  const auto ownersAt = [&](size_t at) -> __m128i& { return reinterpret_cast<__m128i&>(owners_[at]); };
  const Packed endless = _mm_set1_ps(INFINITY), none = _mm_set1_ps(-1);
  forEachFour(m, [&](size_t at, Ints covered) {  // what is not covered takes none
    ownersAt(at) = __m128i();
    _mm_store_ps(&distances_[at], covered ? endless : none);
    _mm_store_ps(&depths_[at], covered ? -endless : endless);
  });
  std::fill_n(blocks_.begin(), blockColumns(m, side) * size_t((m.height + side - 1) / side), Block{});
  const Vec2f centre{float(m.left) + float(m.width) / 2, float(m.top) + float(m.height) / 2};
  const float radius = std::hypot(float(m.width), float(m.height)) / 2 + 1;
  constexpr size_t crowd = 8 * mostBytes;  // in which nobody sees how deep each segment lies: a part of them will do
  const size_t step = segments / crowd + 1;
  LineMiddle wide = middle;  // as far as it has to reach for all pixels, which the second time is mostly the same
  for (float farther = 1; wide.reach < 1e30f; wide.reach *= farther, farther = 4) {
    // Once some segments in a row took nothing, the next ones are likely to pass by as well.
    constexpr int some = 8;
    Block all{};
    for (size_t s = 0, idle = 0; s < segments; s += step) {
      if (idle == some) all = measure(m), ++idle;
      if (idle > some && passesBy(wide, s, centre, radius, all.farthest, all.lowest)) continue;
      idle = findOwners(wide, m, s) ? 0 : idle + 1;
    }
    Ints missing{};
    forEachFour(m, [&](size_t at, Ints covered) { missing |= covered & (Ints(ownersAt(at)) == 0); });
    if (!_mm_movemask_epi8(__m128i(missing))) break;
    forEachFour(m, [&](size_t at, Ints) {
      const Ints owned = Ints(ownersAt(at)) != 0;  // stays
      _mm_store_ps(&distances_[at], owned ? none : _mm_load_ps(&distances_[at]));
      _mm_store_ps(&depths_[at], owned ? endless : _mm_load_ps(&depths_[at]));
    });
    for (Block& block : blocks_) block.known = false;
    // Tips of joints belong to what they are the closest to, also far away: not to what passes near the eye.
    wide.perspective = false, wide.above = INFINITY, wide.widths = {}, wide.nearest = middle.nearest / 4;
  }
  // The same pixels get a plane whatever part of a line is painted: rounding leaves lines with one middle in order.
  const ClipRect whole{m.left, m.top, m.left + m.width, m.top + m.height};
  for (int y = m.top & -tile; y < whole.bottom; y += tile)
    for (int x = m.left & -tile; x < whole.right; x += tile)
      paintTile(wide, m, x, y, intersection(whole, {x, y, x + tile, y + tile}), part);
}

// One owner after the other paints its pixels, all of which it has in reach, and leaves them.
void UnevenMask::paintTile(const LineMiddle& middle, const Mask& m, int left, int top, const ClipRect& box,
                           FunctionRef<void(const Mask&)> part) {
  uint8_t* const rows = tile_.data() + Mask::beside;
  const int first = box.left - m.left, width = box.right - box.left;
  const auto indexOf = [&](int y) { return size_t(y - m.top) * Mask::pitch(m.width) + size_t(first); };
  const auto coveredIn = [&](int y) -> Mask::Columns {
    const Mask::Columns covered = covered_[size_t(y - m.top)];
    return {std::max(covered.from - first, 0), std::min(covered.end - first, width)};
  };
  const auto take = [&](uint32_t owner, int from) {
    const size_t segment = (owner - 1) / 3;
    const bool isShown = middle.shown.empty() || middle.shown[segment];
    const Vec3f* const ends = &middle.ends[2 * segment];
    const Place place = Place((owner - 1) % 3 + 1);
    const ClipRect own = boxAround(ends[place == End], ends[place != Start], middle.reach + 1, m);
    const int bottom = std::clamp(own.bottom, from + 1, box.bottom);
    std::fill_n(rows, tile * tile, uint8_t(0));
    for (int y = from; y < bottom; ++y) {
      uint32_t* const owners = &owners_[indexOf(y)];
      const uint8_t* const weights = m.rows + indexOf(y);
      uint8_t* const to = rows + (y - top) * tile + box.left - left;
      const Mask::Columns covered = coveredIn(y);
      for (int x = covered.from; x < covered.end; x += 4) {
        __m128i* const four = reinterpret_cast<__m128i*>(owners + x);
        const Ints old = Ints(_mm_loadu_si128(four)), same = (old == int(owner)) & (Ints{0, 1, 2, 3} < covered.end - x);
        _mm_storeu_si128(four, __m128i(old & ~same));
        const __m128i shorts = _mm_packs_epi32(__m128i(same), __m128i(same));
        int seen, bytes = _mm_cvtsi128_si32(_mm_packs_epi16(shorts, shorts));
        std::memcpy(&seen, weights + x, 4), bytes &= seen;
        std::memcpy(to + x, &bytes, 4);
      }
    }
    if (isShown) paintPlane(middle, owner, {rows, left, top, tile, tile, m.z, m.dzdx, m.dzdy}, part);
  };
  for (int y = box.top; y < box.bottom; ++y) {
    const Mask::Columns covered = coveredIn(y);
    const uint32_t* const owners = &owners_[indexOf(y)];
    for (int x = covered.from; x < covered.end; x += 4) {
      const Ints four = Ints(_mm_loadu_si128(reinterpret_cast<const __m128i*>(owners + x)));
      if (!_mm_movemask_epi8(__m128i((four != 0) & (Ints{0, 1, 2, 3} < covered.end - x)))) continue;
      for (int i = x; i < std::min(x + 4, covered.end); ++i)
        if (owners[i]) take(owners[i], y);
    }
  }
}

void UnevenMask::paintPlane(const LineMiddle& middle, uint32_t owner, Mask m, FunctionRef<void(const Mask&)> part) {
  const size_t segment = (owner - 1) / 3;
  const Vec3f a = middle.ends[2 * segment], b = middle.ends[2 * segment + 1];
  const SegmentRise rise(owner == ownerOf(segment, Along) ? b - a : Vec3f{}, m.dzdx, m.dzdy);
  m.dzdx += rise.x, m.dzdy += rise.y;
  const Vec3f& from = owner == ownerOf(segment, End) ? b : a;
  m.z = from.z + m.dzdx * (float(m.left) - from.x) + m.dzdy * (float(m.top) - from.y) + rise.over;
  m.middle = &middle.ends[2 * segment];
  part(m);
}

}  // namespace kelvor
