#include "page/hidden_lines.h"

#include <gtest/gtest.h>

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
