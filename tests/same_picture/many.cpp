// More looks in one frame than devices like.
#include "tests/same_picture/scene.h"

// Materials, projections, line styles.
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

// Beside each other they share draws, and over each other they keep their order.
static void byTurns(Stage& s, RDView* v) {
  for (const uint32_t icon : {1, 2}) {
    const std::vector<uint8_t> texels(size_t(4 * 24 * 24), uint8_t(90 * icon));
    rd_defineIcon(icon, nullptr, 24, 24, 0, 0, texels.data());
  }
  for (uint32_t i = 0; i < 400; ++i) {
    const double x = i * 37 % 600, y = i * 53 % 440, at[] = {x + 10, y + 10, 0}, along[] = {1, 0, 0};
    const uint32_t fill = (i * 0x9E3779u) & 0xFFFFFF;
    const RDMatSymb* const look = rd_defineMatSymb(0x800000, fill, 1 + int32_t(i % 3), 0);
    if (i % 4 == 0) {
      s.line(v, look, {x, y, 0, x + 40, y + 15, 0});
    } else if (i % 4 == 1) {
      s.shape(v, look, {x, y, 0, x + 30, y, 0, x + 30, y + 25, 0, x, y + 25, 0});
    } else {
      RDElement* const element = s.begin(look);
      rd_addIcon(element, i % 4 - 1, 0, at, along);
      s.end(v, element);
    }
  }
  s.show(v);
}
static const Scene inPlan{
    "kinds by turns in a plan", {.levels = 4, .others = 1e-4}, [](Stage& s) { byTurns(s, s.flat()); }};
static const Scene tilted{"kinds by turns in a tilted view", {.levels = 4, .others = 3e-3}, [](Stage& s) {
                            RDView* const v = s.flat();
                            const double eye[] = {320, -350, 600}, ahead[] = {0, 0.7, -0.7}, up[] = {0, 0.7, 0.7};
                            rd_defineCamera(v, eye, ahead, up, -320, 320, -240, 240, 10, 2000, 850, 0);
                            rd_viewWireframe(v, 0, 1);
                            byTurns(s, v);
                          }};
