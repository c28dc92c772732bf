#include "resources/outline.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// Rows of '#' for what is opaque; each outline as its corners, separated by bars.
std::string outlinesOf(const std::vector<std::string>& rows) {
  std::vector<uint8_t> pixels;
  const size_t padding = 3;  // behind each row
  for (const std::string& row : rows) {
    for (const char c : row) pixels.insert(pixels.end(), {0, 0, 0, uint8_t(c == '#' ? 101 : 100)});
    pixels.insert(pixels.end(), 4 * padding, 255);
  }
  const AlphaImage image{pixels.data(), int32_t(rows[0].size()), int32_t(rows.size()), rows[0].size() + padding, 100};
  std::string text;
  for (const std::vector<Vec2f>& outline : traceAlphaOutline(image)) {
    if (!text.empty()) text += " |";
    for (const Vec2f p : outline) text += " " + std::to_string(int(p.x)) + "," + std::to_string(int(p.y));
  }
  return text;
}

TEST(AlphaOutline, RunsAlongTheEdgesOfPixels) {
  const struct {
    const char* name;
    std::vector<std::string> rows;
    const char* outlines;
  } cases[] = {
      {"a single row", {"###"}, ""},
      {"nothing", {"...", "...", "..."}, ""},
      {"everything", {"###", "###"}, " 0,0 3,0 3,2 0,2 0,0"},
      {"the middle", {"...", ".#.", "..."}, " 1,1 2,1 2,2 1,2 1,1"},
      {"all but the middle", {"###", "#.#", "###"}, " 0,0 3,0 3,3 0,3 0,0 | 2,1 1,1 1,2 2,2 2,1"},
      {"pixels that touch at a corner", {"....", ".#..", "..#.", "...."}, " 1,1 2,1 2,2 3,2 3,3 2,3 2,2 1,2 1,1"},
      {"a frame", {"#####", "#...#", "#...#", "#...#", "#####"}, " 0,0 5,0 5,5 0,5 0,0 | 1,1 1,4 4,4 4,1 1,1"},
      {"a corner", {"#.", ".."}, " 0,0 1,0 1,1 0,1 0,0"},
      {"a fork, whose sides face each other", {"#.#", "#.#", "###"}, " 0,0 1,0 1,2 2,2 2,0 3,0 3,3 0,3 0,0"},
      {"bars a pixel apart", {"##", "..", "##"}, " 0,0 2,0 2,1 0,1 0,0 | 0,2 2,2 2,3 0,3 0,2"},
  };
  for (const auto& c : cases) EXPECT_EQ(outlinesOf(c.rows), c.outlines) << c.name;
}

}  // namespace
