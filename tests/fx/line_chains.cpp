// Segments become lines again, in whatever order and direction they come.
#include "fx/line_chains.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace {

TEST(LineChains, JoinWhatMeets) {
  std::mt19937 random(1);
  // An open line of 20 points, a ring of 12, and a star whose three rays stay apart.
  std::vector<std::array<Vec3f, 2>> segments;
  for (int i = 1; i < 20; ++i) segments.push_back({Vec3f{float(i - 1), 0, 0}, Vec3f{float(i), 0, 0}});
  const auto onRing = [](int i) { return Vec3f{50 + 9 * std::cos(float(i % 12)), 9 * std::sin(float(i % 12)), 0}; };
  for (int i = 0; i < 12; ++i) segments.push_back({onRing(i), onRing(i + 1)});
  for (const Vec3f& end : {Vec3f{0, 50, 0}, Vec3f{9, 59, 0}, Vec3f{9, 41, 0}}) segments.push_back({Vec3f{5, 50, 0}, end});
  segments.push_back({Vec3f{NAN, 0, 0}, Vec3f{1, 0, 0}}), segments.push_back({Vec3f{3, 0, 0}, Vec3f{3, 0, 0}});
  LineChains chains;
  for (int k = 0; k < 20; ++k) {
    std::shuffle(segments.begin(), segments.end(), random);
    for (auto& segment : segments)
      if (random() % 2) std::swap(segment[0], segment[1]);
    std::vector<size_t> open, closed;
    chains.draw(2 * segments.size(), segments[0].data(), [&](size_t count, const Vec3f* points, bool loop) {
      (loop ? closed : open).push_back(count);
      EXPECT_EQ(points[0] == points[count - 1], loop);
    });
    std::sort(open.begin(), open.end());
    EXPECT_EQ(open, (std::vector<size_t>{2, 2, 2, 20}));
    EXPECT_EQ(closed, (std::vector<size_t>{13}));
  }
}

}  // namespace
