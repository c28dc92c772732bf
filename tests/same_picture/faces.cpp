// Faces without and with light.
#include "tests/same_picture/scene.h"

static const Scene rectangles{
    "rectangles", {.levels = 0, .beside = false}, [](Stage& s) {
      RDView* const v = s.flat();
      rd_viewSmooth(v, 0, 0);
      for (int i = 0; i < 100; ++i) {
        // The % and / are worked out before the products, so i gives ten columns 60.37 apart and
        // ten rows 44.61 apart. The fractions put the edges at uneven places: for i = 1 the sides
        // lie at 80.37 and 83.8. Widths stay below 46 and heights do not pass 40, so no two
        // rectangles touch.
        const double x = 20 + i % 10 * 60.37, y = 15 + i / 10 * 44.61, w = 3 + i * 0.43, h = 40 - i * 0.31;
        s.shape(v, i % 3 ? s.blue : s.red, {x, y, 0, x + w, y, 0, x + w, y + h, 0, x, y + h, 0});
      }
      s.show(v);
    }};

static const Scene triangles{
    "triangles", {.levels = 0}, [](Stage& s) {
      RDView* const v = s.flat();
      rd_viewSmooth(v, 0, 0);
      for (int i = 0; i < 60; ++i) {
        const double a = i * 0.7, x = 40 + i % 10 * 62, y = 45 + i / 10 * 78, r = 12 + i % 7 * 6;
        std::vector<double> points;
        // 2.1 is a little over a third of a turn (2.094), so the triangles are nearly equilateral,
        // each turned by 0.7 from the one before.
        for (int k = 0; k < 3; ++k)
          points.insert(points.end(), {x + r * std::cos(a + 2.1 * k), y + r * std::sin(a + 2.1 * k), 0});
        s.shape(v, i % 3 ? s.blue : s.grey, points);
      }
      s.show(v);
    }};

static const Scene unlitRoom{"unlit room", {.levels = 2}, [](Stage& s) {
                               RDView* const v = s.solid(true, 32);
                               s.room(v, false);
                               s.show(v);
                             }};

static const Scene litRoom{"lit room", {.levels = 2}, [](Stage& s) {
                             RDView* const v = s.solid();
                             s.room(v, false);
                             s.show(v);
                           }};
