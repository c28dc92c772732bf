// How strokes wait for faces. No device is needed.
#include "device/waiting_strokes.h"

#include <gtest/gtest.h>

#include <vector>

using device::LineTest;

namespace {

struct Waiting : testing::Test {
  using Counts = std::vector<size_t>;

  // Strokes of two looks share no draw.
  static device::DrawKind look(uint8_t mark) {
    device::DrawKind kind;
    kind.blend = gpu::Blend::Over, kind.depth.reference = mark;
    return kind;
  }
  void add(uint8_t mark, float number = 0) {
    device::Strokes& to = lines.strokesFor(look(mark), LineTest::ByDepth);
    to.number(number);
    to.add(device::Strokes::Disc{.x = 1, .y = 1, .z = 0, .size = 9, .flags = 0, .colour = 0});
  }
  static Counts countsOf(std::span<const device::LineGroup> groups) {
    Counts counts;
    for (const device::LineGroup& group : groups) counts.push_back(group.strokes.count());
    return counts;
  }

  device::Table table;
  device::Views views{table};
  device::WaitingStrokes lines{views};
};

TEST_F(Waiting, StrokesShareADrawWhileTheyLookAlike) {
  for (const uint8_t mark : {1, 1, 2, 2, 1}) add(mark);
  EXPECT_EQ(countsOf(lines.all()), (Counts{2, 2, 1}));
  lines.layFaces();
  add(1), add(1);
  EXPECT_EQ(countsOf(lines.all()), (Counts{2, 2, 1, 2})) << "what came before the faces stays apart";
  EXPECT_EQ(countsOf(lines.underFaces()), (Counts{2, 2, 1}));
}

TEST_F(Waiting, StrokesLieOverEachOtherByNumberWhateverTheirLook) {
  for (const uint8_t mark : {1, 2}) add(mark, mark);
  EXPECT_TRUE(device::byNumber(lines.all()).empty()) << "they do already";
  add(1, 1);
  std::vector<int> marks;
  for (const device::LineGroup& group : device::byNumber(lines.all())) marks.push_back(group.kind.depth.reference);
  EXPECT_EQ(marks, (std::vector{1, 1, 2})) << "the third one comes before the second";
}

TEST_F(Waiting, OthersStayWhenTheFirstOnesArePainted) {
  for (const uint8_t mark : {1, 2, 2}) add(mark);
  lines.take(1, [&](std::span<device::LineGroup> groups) {
    EXPECT_EQ(countsOf(groups), Counts{1});
    EXPECT_TRUE(lines.empty());
  });
  EXPECT_EQ(countsOf(lines.all()), Counts{2});
  add(2);
  EXPECT_EQ(countsOf(lines.all()), Counts{3});
}

}  // namespace
