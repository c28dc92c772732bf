// Random clips within clips, painted and asked for points, against the same sums done pixel by pixel.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/support/bound_view.h"
#include "tests/support/seeds.h"

namespace {

constexpr int side = 100;
constexpr double half = 30;  // of the painted square

struct Affine {
  double m[2][2] = {{1, 0}, {0, 1}}, x = 0, y = 0;

  Affine operator*(const Affine& k) const {
    Affine r;
    for (int i = 0; i < 2; ++i)
      for (int j = 0; j < 2; ++j) r.m[i][j] = m[i][0] * k.m[0][j] + m[i][1] * k.m[1][j];
    r.x = m[0][0] * k.x + m[0][1] * k.y + x;
    r.y = m[1][0] * k.x + m[1][1] * k.y + y;
    return r;
  }
};

struct Line {  // inside: x, y on the side of the normal
  double x, y, d;

  // Pixels from the line to a point of the window, for a line under a transform.
  double depth(const Affine& t, double px, double py) const {
    const double area = t.m[0][0] * t.m[1][1] - t.m[0][1] * t.m[1][0];
    const double nx = (x * t.m[1][1] - y * t.m[1][0]) / area, ny = (y * t.m[0][0] - x * t.m[0][1]) / area;
    return (nx * (px - t.x) + ny * (py - t.y) - d) / std::hypot(nx, ny);
  }
};

struct Level {
  Affine own, composed, onScreen;
  bool facing = false;
  std::vector<std::vector<Line>> pieces;

  double depth(double px, double py) const {
    double best = pieces.empty() ? 1e9 : -1e9;
    for (const std::vector<Line>& piece : pieces) {
      double worst = 1e9;
      for (const Line& line : piece) worst = std::min(worst, line.depth(onScreen, px, py));
      best = std::max(best, worst);
    }
    return best;
  }
};

TEST(NestedClips, CutWhereTheyShould) {
  forEachSeed(30, [](uint32_t seed) {
    std::mt19937 random(seed);
    const auto pick = [&](uint32_t n) { return uint32_t(random() % n); };
    const auto number = [&](double low, double high) { return low + (high - low) * pick(1 << 20) / (1 << 20); };
    BoundView s(side, side);
    std::vector<Level> levels(1 + pick(3));
    for (size_t i = 0; i < levels.size(); ++i) {
      Level& level = levels[i];
      const double turn = number(0, 6.3), place = i ? 0 : side / 2;
      level.own = {{{std::cos(turn) * number(0.6, 1.6), number(-0.5, 0.5) - std::sin(turn)},
                    {std::sin(turn) * number(0.6, 1.6), std::cos(turn) + number(-0.2, 0.2)}},
                   place + number(-15, 15),
                   place + number(-15, 15)};
      if (std::abs(level.own.m[0][0] * level.own.m[1][1] - level.own.m[0][1] * level.own.m[1][0]) < 0.3)
        level.own.m[0][0] = level.own.m[1][1] = 1, level.own.m[0][1] = level.own.m[1][0] = 0;
      const bool keepsAxes = i && pick(3) == 0;
      level.composed = i ? levels[i - 1].composed * level.own : level.own;
      if (keepsAxes) std::copy_n(&level.own.m[0][0], 4, &level.composed.m[0][0]);
      level.facing = keepsAxes || (i && levels[i - 1].facing);
      level.onScreen = level.composed;
      if (level.facing)  // y goes up on the screen, and down in this view's world
        for (double& y : level.onScreen.m[1]) y = -y;

      alignas(8) std::byte memory[2][16 + 5 * sizeof(ClipDefinitionPlane)];
      const ClipDefinitionPiece* chain = nullptr;
      for (uint32_t p = pick(3); p-- > 0;) {
        auto* piece = reinterpret_cast<ClipDefinitionPiece*>(memory[p]);
        *piece = {int32_t(1 + pick(5)), std::exchange(chain, piece)};
        std::vector<Line>& lines = level.pieces.emplace_back();
        const double x = number(-12, 12), y = number(-12, 12);
        for (int32_t n = 0; n < piece->count; ++n) {
          const double angle = number(0, 6.3), nx = std::cos(angle), ny = std::sin(angle);
          lines.push_back({nx, ny, nx * x + ny * y - number(8, 25)});
          piece->planes[n] = {{nx, ny, 0}, lines.back().d, 0};
        }
      }
      const auto& [m, x, y] = level.own;
      const double rows[16] = {m[0][0], m[0][1], 0, x, m[1][0], m[1][1], 0, y, 0, 0, 1, 0, 0, 0, 0, 1};
      rd_defineTransClip(s.view, uint32_t(i + 1), keepsAxes, rows, 0, chain);
      rd_pushTransClip(s.view, uint32_t(i + 1));
    }
    // What the host reads and gives to a clip without a transform cuts the same.
    std::vector<double> buffer(rd_getSizeCurrentClipSet(s.view) / sizeof(double));
    const BoundView copy(side, side);
    rd_defineTransClip(copy.view, 1, 0, nullptr, 0,
                       rd_getCurrentClipSet(s.view, uint32_t(buffer.size() * 8), buffer.data()));
    rd_pushTransClip(copy.view, 1);
    const double corners[] = {-half, -half, 0, half, -half, 0, half, half, 0, -half, half, 0};
    s.element(rd_defineMatSymb(0xFF, 0xFF, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
    const Picture picture = s.paint();
    for (int y = 0; y < side; ++y)
      for (int x = 0; x < side; ++x) {
        const double p[] = {x + 0.5, y + 0.5, 0};
        double depth = 1e9;
        for (const Level& level : levels) depth = std::min(depth, level.depth(p[0], p[1]));
        if (std::abs(depth) > 1e-6) {
          ASSERT_EQ(rd_checkIntersectClipSet(s.view, p, nullptr), depth > 0) << x << ' ' << y;
          ASSERT_EQ(rd_checkIntersectClipSet(copy.view, p, nullptr), depth > 0) << x << ' ' << y;
        }
        for (const Line& edge : {Line{1, 0, -half}, {-1, 0, -half}, {0, 1, -half}, {0, -1, -half}})
          depth = std::min(depth, edge.depth(levels.back().onScreen, p[0], p[1]));
        if (std::abs(depth) > 2) { ASSERT_EQ(picture.at(x, y) == 0xFF0000, depth > 0) << x << ' ' << y; }
      }
  });
}

}  // namespace
