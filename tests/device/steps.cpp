// Which draws share a step. No device is needed.
#include "device/steps.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <vector>

using device::Steps;

namespace {

struct Draw {
  gpu::Area pixels;
  uint8_t look = 0;  // of two draws alike, when they are one
  float plane = -1;  // below 0: in none that counts
};

class Picture {
 public:
  Picture() { steps_.begin(640, 480); }
  // How many strokes each step has.
  std::vector<size_t> stepsOf(const std::vector<Draw>& draws) {
    for (const Draw& draw : draws) {
      Steps::Step part;
      part.kind.depth.reference = draw.look;
      part.strokes.add(device::Strokes::Disc{.x = 1, .y = 1, .z = 0, .size = 1, .flags = 0, .colour = 0});
      Steps::Place place{draw.pixels};
      if (const float z = draw.plane; z >= 0) place.plane = {{Vec3f{0, 0, z}, {9, 0, z}, {0, 9, z}}, 0.01f};
      steps_.add(part, place, 1000);
    }
    std::vector<size_t> counts;
    for (const Steps::Step& step : steps_.take()) counts.push_back(step.strokes.count());
    return counts;
  }

 private:
  device::Table table_;
  device::Views views_{table_};
  Steps steps_{views_};
};

TEST(Steps, AreSharedByWhatLiesBesideEachOther) {
  const gpu::Area left{10, 10, 50, 50}, over{40, 40, 50, 50}, right{200, 10, 50, 50};
  using Counts = std::vector<size_t>;
  EXPECT_EQ(Picture().stepsOf({{left}, {right}}), Counts{2});
  EXPECT_EQ(Picture().stepsOf({{left}, {over}, {right}}), (Counts{2, 1})) << "the third need not wait for the second";
  EXPECT_EQ(Picture().stepsOf({{left, 1}, {right, 2}, {left, 1}}), (Counts{1, 1, 1})) << "else it would come first";
  EXPECT_EQ(Picture().stepsOf({{left, 0, 5}, {over, 0, 5}}), Counts{2}) << "areas in one plane";
  EXPECT_EQ(Picture().stepsOf({{left, 0, 5}, {over, 0, 7}}), (Counts{1, 1})) << "one before the other";
}

}  // namespace
