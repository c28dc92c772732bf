#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <tuple>
#include <utility>
#include <vector>

#include "kelvor/raster/convert.h"
#include "kelvor/raster/count.h"
#include "kelvor/raster/plane.h"
#include "kelvor/raster/selection.h"
#include "tests/support/seeds.h"

namespace kelvor::lane {
extern const CountTriangle triangleCounter;
}
namespace kelvor::lanes {
extern const CountTriangle triangleCounter;
}
namespace kelvor::lanes16 {
extern const CountTriangle triangleCounter;
}

namespace {

using namespace kelvor;

constexpr int width = 150, height = 90, columns = (width + 7) / 8, rows = (height + 7) / 8;

// Row by row and pixel by pixel.
struct Reference {
  ClipRect clip;
  std::vector<float> depth;
  std::vector<int> counts;

  int column(const Vec3f& upper, const Vec3f& lower, int row) const {
    const auto isNear = [](const Vec3f& c) { return std::abs(c.x) <= 16384 && std::abs(c.y) <= 16384; };
    float x;
    if (isNear(upper) && isNear(lower)) {
      x = between(upper.x, lower.x, (float(row) - upper.y) * (1 / (lower.y - upper.y)));
    } else {
      const auto [low, high] = std::minmax<double>({upper.x, lower.x});
      const double slope = (double(lower.x) - upper.x) / (double(lower.y) - upper.y);
      x = float(std::clamp(upper.x + (row - double(upper.y)) * slope, low, high));
    }
    return snap(x, clip.left, clip.right);
  }
  void triangle(const Vec3f& a, const Vec3f& b, const Vec3f& c) {
    const Vec3f* corner[] = {&a, &b, &c};
    int row[3], top = 0, bottom = 0;
    for (int i = 0; i < 3; ++i) {
      row[i] = snap(corner[i]->y, clip.top, clip.bottom);
      if (row[i] < row[top]) top = i;
      if (row[i] > row[bottom]) bottom = i;
    }
    if (row[top] == row[bottom]) return;
    const int middle = 3 - top - bottom, turn = middle == (top + 1) % 3 ? 1 : -1;
    const auto [low, high] = std::minmax<double>({a.z, b.z, c.z});
    const double x = a.x, y = a.y, z = a.z;
    const double bx = b.x - x, by = b.y - y, bz = b.z - z, cx = c.x - x, cy = c.y - y, cz = c.z - z;
    const double area = bx * cy - by * cx;
    const double right = area != 0 ? (bz * cy - by * cz) / area : 0, down = area != 0 ? (bx * cz - bz * cx) / area : 0;
    for (int i = row[top]; i < row[bottom]; ++i) {
      const int upper = i < row[middle] ? top : middle, lower = i < row[middle] ? middle : bottom;
      int from = column(*corner[top], *corner[bottom], i), to = column(*corner[upper], *corner[lower], i);
      int change = turn;
      if (from == to) continue;
      if (from > to) std::swap(from, to), change = -turn;
      const auto at = [&](int k) {
        return float(std::clamp(z + (k - x) * right + (i - y) * down, low, high) * (1 - 0x1p-21));
      };
      const float first = at(from), step = to - from > 1 ? (at(to - 1) - first) / float(to - from - 1) : 0;
      for (int k = from; k < to; ++k) {
        const size_t pixel = size_t(i * width + k);
        if (first + float(k - from) * step > depth[pixel]) counts[pixel] += change;
      }
    }
  }
};

// However wide the vectors, counts are those of single pixels.
TEST(Count, IsTheSameByTiles) {
  std::vector<std::pair<const char*, CountTriangle>> counters{{"single", lane::triangleCounter}};
  if (hasEightLanes()) counters.push_back({"eight", lanes::triangleCounter});
  if (hasSixteenLanes()) counters.push_back({"sixteen", lanes16::triangleCounter});
  forEachSeed(20, [&](uint32_t seed) {
    std::mt19937 random(seed);
    const auto number = [&](float low, float high) { return std::uniform_real_distribution<float>(low, high)(random); };
    Reference r{{int(number(0, 20)), int(number(0, 20)), width - int(number(0, 20)), height - int(number(0, 20))},
                std::vector<float>(width * height),
                std::vector<int>(width * height)};
    const float slope = number(0, 0.005f), rough = number(0, 0.02f);
    for (int i = 0; i < width * height; ++i)
      r.depth[size_t(i)] = std::clamp(0.5f + slope * float(i % width - 75) + number(-rough, rough), 0.0f, 1.0f);
    std::vector<CountTile> tiles(columns * rows);
    std::vector<float> farthest(tiles.size(), 9.0f), nearest(tiles.size());
    for (CountTile& tile : tiles) std::fill_n(tile.depth, CountTile::pixels, 9.0f);
    for (int y = r.clip.top; y < r.clip.bottom; ++y)
      for (int x = r.clip.left; x < r.clip.right; ++x) {
        const size_t at = size_t(y / 8 * columns + x / 8);
        const float depth = tiles[at].depth[CountTile::place(x, y)] = r.depth[size_t(y * width + x)];
        farthest[at] = std::min(farthest[at], depth), nearest[at] = std::max(nearest[at], depth);
      }
    using Counts = std::vector<CountTile::Counts>;
    std::vector<Counts> counts(counters.size(), Counts(tiles.size())), over = counts;
    constexpr int begun = 120;  // from where some run over the end of a byte, there and back
    for (Counts& all : counts) all[0].fill(begun), std::fill(all.begin(), all.end(), all[0]);
    std::fill(r.counts.begin(), r.counts.end(), begun);
    bool runOver = false;
    for (int i = 0; i < 3000; ++i) {
      const float reach = std::pow(10.0f, number(0, number(0, 1) < 0.2f ? 9 : 2.5f));
      const Vec3f middle{number(0, width), number(0, height), number(0, 1)};
      Vec3f corner[3];
      for (Vec3f& c : corner)
        c = {onGrid(middle.x + number(-reach, reach)), onGrid(middle.y + number(-reach, reach)),
             std::clamp(middle.z + number(-0.2f, 0.2f), 0.0f, 1.0f)};
      if (i % 5 == 0) corner[2] = corner[1] + (corner[0] - corner[1]) * number(0, 1);  // a thin one
      if (i % 7 == 0) corner[1].y = corner[0].y;
      if (i % 11 == 0) corner[1].x = corner[0].x;
      r.triangle(corner[0], corner[1], corner[2]);
      for (size_t k = 0; k < counters.size(); ++k)
        counters[k].second({r.clip, columns, tiles.data(), farthest.data(), nearest.data(), counts[k].data(),
                            over[k].data(), &runOver},
                           corner[0], corner[1], corner[2]);
      if (i % 100 && i > 20) continue;
      for (size_t k = 0; k < counters.size(); ++k)
        for (int p = 0; p < width * height; ++p) {
          const size_t tile = size_t(p / width / 8 * columns + p % width / 8);
          const auto at = size_t(CountTile::place(p % width, p / width));
          ASSERT_EQ(int8_t(counts[k][tile][at]) + 256 * int8_t(over[k][tile][at]), r.counts[size_t(p)])
              << counters[k].first << ", triangle " << i << ", pixel " << p % width << ", " << p / width;
        }
    }
    EXPECT_TRUE(runOver);
  });
}

}  // namespace
