#include "page/seen_faces.h"

#include <gtest/gtest.h>

#include <algorithm>

static PageFace triangle(float x, float y, float size, float depth) {
  return {{{x, y, depth}, {x + size, y, depth}, {x, y + size, depth}}};
}

TEST(SeenFaces, DropsWhatLiesBehindOthers) {
  struct Case {
    const char* what;
    PageFace face;
    bool seen;
  };
  const Case cases[] = {
      {"the wall", triangle(0, 0, 100, 5), true},
      {"behind it", triangle(10, 10, 30, 4), false},
      {"behind it, smaller than a pixel", triangle(10.1f, 10.1f, 0.2f, 4), false},
      {"before it, smaller than a pixel", triangle(10.1f, 10.1f, 0.2f, 6), true},
      {"reaches out", triangle(40, 40, 30, 4), true},
      {"in the same place", triangle(0, 0, 100, 5), true},
      {"passes through it", {{{10, 10, 0}, {30, 10, 0}, {10, 30, 6}}}, true},
      {"without an area", {{{1, 1, 9}, {2, 2, 9}, {3, 3, 9}}}, false},
  };
  std::pmr::vector<PageFace> faces;
  for (const Case& c : cases) faces.push_back(c.face);
  dropHidden(faces);
  for (const Case& c : cases) {
    const auto isSame = [&](const PageFace& f) { return std::ranges::equal(f.corners, c.face.corners); };
    EXPECT_EQ(std::ranges::any_of(faces, isSame), c.seen) << c.what;
  }
}
