// More looks in one frame than devices liked to number: materials, projections, line styles.
#include "tests/same_picture/scene.h"

static const Scene many{
    "many looks", {.levels = 2, .beside = false, .others = 0}, [](Stage& s) {
      RDView* const v = s.flat();
      const double p0[] = {0, 0, -10}, p1[] = {s.width, 0, -10}, p2[] = {0, s.height, -10}, p3[] = {0, 0, 10};
      rd_defineFrustum(v, p0, p1, p2, p3, 0.9);
      rd_viewSmooth(v, 0, 0);
      constexpr uint32_t columns = 250, materials = 40'000, layers = 300, styles = 100;
      for (uint32_t i = 0; i < materials; ++i) {
        // Each layer gets every 300th face, so that neighbours differ in everything.
        if (i % (materials / layers) == 0)
          rd_projectDepth(v, (double(i * layers / materials) - layers / 2 + 0.5) / 254);
        const uint32_t place = i * 7919 % materials, colour = (i * 0x9E3779u + 0x102030) & 0xFFFFFF;
        const double x = place % columns * 2.5, y = 80 + place / columns * 2.5;
        s.shape(v, rd_defineMatSymb(colour, colour, 1, 0),
                {x, y, 0, x + 2.5, y, 0, x + 2.5, y + 2.5, 0, x, y + 2.5, 0});
      }
      rd_projectDepth(v, 0);
      for (uint32_t i = 0; i < styles; ++i)
        s.line(v, rd_defineMatSymb(0x800000, 0, 1 + int32_t(i % 3), 2654435761u * (i + 1)),
               {6.4 * i + 3, 2, 0, 6.4 * i + 3, 76, 0});
      s.show(v);
    }};
