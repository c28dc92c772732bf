#include "page/hidden_lines.h"

#include <gtest/gtest.h>

#include <cmath>

// To look for dashes along the way of such lines would take minutes.
TEST(HiddenLines, ComeFromPagesOfAnyLength) {
  constexpr float far = 1e12f;
  HiddenLines lines;
  lines.faces.add({{{-far, -far, 1}, {far, -far, 1}, {0, far, 1}}});
  const ExportLooks seen{1, 1, 1}, hidden{2, 2, 1};
  const uint8_t ops[] = {'m', 'l'};
  const Vec3f line[] = {{-far / 4, 0, 0}, {far / 4, 0, 0}};
  for (int i = 0; i < 3; ++i) lines.add(seen, &hidden, 1, true, ops, line);
  static int pieces;
  pieces = 0;
  ExportCallbacks host;
  host.curves.function = [](int32_t, const uint8_t*, const float*, int32_t) { ++pieces; };
  lines.send(host);
  EXPECT_GT(pieces, 0);
}

// Behind so many dashes doubles no longer tell one from the next.
TEST(HiddenLines, GoOnFarAlongTheirDashes) {
  const uint8_t ops[] = {'m', 'l'};
  const Vec3f line[] = {{0, 0, 0}, {300, 0, 0}};
  ExportLooks dashed{1, 0, 1, 0xF0F0F0F0};
  dashed.inDashes = true;
  HiddenLines lines;
  lines.add(dashed, nullptr, 1, false, ops, line, 1e17);
  static double ink;
  ink = 0;
  ExportCallbacks host;
  host.curves.function = [](int32_t, const uint8_t*, const float* p, int32_t) { ink += std::abs(p[2] - p[0]); };
  lines.send(host);
  EXPECT_GT(ink, 0);
}

// The dashes of one would fill the gaps of the other.
TEST(HiddenLines, ThatLookAlikeComeOnceWhateverLiesBetween) {
  static double ink;  // along the first line
  const auto inkWith = [](uint32_t others) {
    HiddenLines lines;
    lines.faces.add({{{-1000, -1000, 1}, {1000, -1000, 1}, {0, 1000, 1}}});
    const uint8_t ops[] = {'m', 'l'};
    const auto add = [&](uint32_t colour, float x, float y) {
      const Vec3f line[] = {{x, y, 0}, {x + 100, y, 0}};
      const ExportLooks seen{colour, 0, 1}, hidden{colour, 0, 1, 0xF0F0F0F0};
      lines.add(seen, &hidden, 1, true, ops, line);
    };
    add(1, 0, 0);
    for (uint32_t i = 0; i < others; ++i) add(2 + i, 0, 20 + float(i));
    add(1, 4, 0);
    ink = 0;
    ExportCallbacks host;
    host.curves.function = [](int32_t count, const uint8_t* op, const float* p, int32_t) {
      for (int32_t i = 1; i < count; ++i)
        if (op[i] == 'l' && p[2 * i + 1] == 0) ink += std::abs(p[2 * i] - p[2 * i - 2]);
    };
    lines.send(host);
    return ink;
  };
  EXPECT_GT(inkWith(0), 20);
  EXPECT_NEAR(inkWith(5), inkWith(0), 8);
}
