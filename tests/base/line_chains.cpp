// Segments become lines again, in whatever order and direction they come.
#include "base/line_chains.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <span>

namespace {

TEST(LineChains, JoinWhatMeets) {
  std::mt19937 random(1);
  // An open line of 20 points, a ring of 12, and a star whose three rays stay apart.
  std::vector<std::array<Vec3f, 2>> segments;
  for (int i = 1; i < 20; ++i) segments.push_back({Vec3f{float(i - 1), 0, 0}, Vec3f{float(i), 0, 0}});
  const auto onRing = [](int i) { return Vec3f{50 + 9 * std::cos(float(i % 12)), 9 * std::sin(float(i % 12)), 0}; };
  for (int i = 0; i < 12; ++i) segments.push_back({onRing(i), onRing(i + 1)});
  for (const Vec3f& end : {Vec3f{0, 50, 0}, Vec3f{9, 59, 0}, Vec3f{9, 41, 0}})
    segments.push_back({Vec3f{5, 50, 0}, end});
  segments.push_back({Vec3f{NAN, 0, 0}, Vec3f{1, 0, 0}}), segments.push_back({Vec3f{3, 0, 0}, Vec3f{3, 0, 0}});
  LineChains chains;
  std::vector<Vec3f> longest[2];
  for (int k = 0; k < 20; ++k) {
    std::shuffle(segments.begin(), segments.end(), random);
    for (auto& segment : segments)
      if (random() % 2) std::swap(segment[0], segment[1]);
    std::vector<size_t> open, closed;
    const auto draw = [&](size_t count, const Vec3f* points, bool loop) {
      (loop ? closed : open).push_back(count);
      EXPECT_EQ(points[0] == points[count - 1], loop);
      if (count < 3) return;
      if (k == 0) longest[loop].assign(points, points + count);
      EXPECT_TRUE(std::ranges::equal(longest[loop], std::span(points, count)));  // from the same end
    };
    chains.draw(2 * segments.size(), segments[0].data(), LineChains::Crossings::End, LineChains::Start::Left, draw);
    std::sort(open.begin(), open.end());
    EXPECT_EQ(open, (std::vector<size_t>{2, 2, 2, 20}));
    EXPECT_EQ(closed, (std::vector<size_t>{13}));
  }
}

TEST(LineChains, RunOnThroughCrossings) {
  std::vector<Vec3f> points;  // a grid of 3 x 3 cells
  for (int i = 0; i < 4; ++i)
    for (int k = 0; k < 3; ++k) {
      const float a = float(i), b = float(k);
      points.insert(points.end(), {{a, b, 0}, {a, b + 1, 0}, {b + 1, a, 0}, {b, a, 0}});
    }
  const auto lines = [&](LineChains::Crossings crossings) {
    std::vector<size_t> sizes;
    LineChains().draw(points.size(), points.data(), crossings, LineChains::Start::Given,
                      [&](size_t count, const Vec3f*, bool) { sizes.push_back(count); });
    std::ranges::sort(sizes);
    return sizes;
  };
  EXPECT_EQ(lines(LineChains::Crossings::RunOn), (std::vector<size_t>{4, 4, 4, 4, 13}));
  EXPECT_EQ(lines(LineChains::Crossings::End).size(), 20u);
}

}  // namespace
