// Lines and points of every width, smoothed and dashed, flat and in space.
#include "tests/same_picture/scene.h"

namespace {

constexpr uint32_t colours[] = {0xC04000, 0x0000A0, 0x208020, 0x202020};
constexpr uint32_t styles[] = {0,          0xF8F8F8F8, 0xFFE0FFE0, 0xE0E0E0E0, 0xFE10FE10,
                               0x80808080, 0xF888F888, 0xFF18FF18, 0xFFFF1818, 0xF0F0F0F0};
const RDMatSymb* look(int i, int width, bool dashed) {
  return rd_defineMatSymb(colours[i % 4], 0, width, dashed ? styles[1 + i % 9] : 0);
}

struct Random {
  uint32_t seed;
  double operator()(double from, double to) {
    seed = seed * 1103515245u + 12345u;
    return from + (to - from) * (seed >> 8 & 0xFFFF) / 65535;
  }
};

RDView* flat(Stage& s, bool smooth) {
  RDView* const v = s.flat();
  rd_setViewAttributes(v, (rd_getViewAttributes(v) & ~0x10500u) | (smooth ? 0x100 : 0x400));
  return v;
}

// In every direction.
void addFan(Stage& s, RDView* v, int width, bool dashed) {
  for (int i = 0; i < 48; ++i) {
    const double a = i * M_PI / 24 + 0.01, x = 160 + 320 * (i & 1), c = std::cos(a), d = std::sin(a);
    s.line(v, look(i, width, dashed), {x + 20 * c, 240 + 20 * d, 0, x + 150 * c, 240 + 220 * d, 0});
  }
}
// Curves with repeated points, sharp turns, and steps below a pixel; then closed outlines.
void addStrings(Stage& s, RDView* v, int width, bool dashed) {
  Random random{7};
  for (int i = 0; i < 8; ++i) {
    std::vector<double> points;
    double x = 30 + 150 * (i % 4), y = 40 + 200 * (i / 4), a = 0;
    for (int k = 0; k < 40; ++k) {
      const double length = k % 7 == 3 ? 0.4 : k % 11 == 5 ? 0 : random(4, 22);
      a += k % 9 == 4 ? 2.6 : random(-0.5, 0.9);
      x += length * std::cos(a), y += length * std::sin(a);
      points.insert(points.end(), {x, y, 0});
    }
    s.line(v, look(i, width, dashed), points);
  }
  for (int i = 0; i < 4; ++i) {
    const double x = 20 + 160 * i, y = 400 + 0.3 * i;
    s.line(v, look(i, width, dashed),
           {x, y, 0, x + 110, y + 7 * i, 0, x + 100, y + 60, 0, x - 5 * i, y + 55, 0, x, y, 0});
  }
}
template <int width, bool dashed, bool smooth>
void fan(Stage& s) {
  RDView* const v = flat(s, smooth);
  addFan(s, v, width, dashed);
  s.show(v);
}
template <int width, bool dashed, bool smooth>
void strings(Stage& s) {
  RDView* const v = flat(s, smooth);
  addStrings(s, v, width, dashed);
  s.show(v);
}
// Also past the eye.
template <int width, bool dashed>
void space(Stage& s) {
  RDView* const v = s.solid();
  Random random{3};
  for (int i = 0; i < 60; ++i) {
    std::vector<double> points;
    for (int k = 0; k < (i % 3 ? 8 : 2); ++k)
      points.insert(points.end(), {random(-80, 80), random(-80, 80), random(-50, 90)});
    if (i % 10 == 0) points[0] = 100, points[1] = -150, points[2] = 140;
    s.line(v, look(i, width, dashed), points);
  }
  s.show(v);
}

// Closed and past the eye, in viewlets that the border of the window cuts.
template <int width>
void cutViewlets(Stage& s) {
  RDView* const v = flat(s, false);
  const float paper[] = {1, 1, 0.8f};
  const double eye[] = {90, -130, 120}, forward[] = {-90, 130, -108}, up[] = {0, 0, 1};
  for (int i = 0; i < 4; ++i) {
    RDView* const w = rd_createView();
    const double at[] = {i % 2 * 640.0, i / 2 * 480.0, 0};
    rd_attachViewlet(v, w, at, 600, 440, nullptr, paper);
    rd_defineCamera(w, eye, forward, up, -52, 52, -38, 38, 60, 400, 195, i != 1);
    i % 3 ? rd_viewSmooth(w, 0, 0) : rd_viewWireframe(w, 0, 0);
    Random random{uint32_t(11 + i)};
    for (int k = 0; k < 12; ++k) {
      std::vector<double> ring;
      for (int c = 0; c < 5; ++c) ring.insert(ring.end(), {random(-60, 60), random(-60, 60), random(-50, 60)});
      if (k == 0) ring[0] = 100, ring[1] = -150, ring[2] = 140;
      ring.insert(ring.end(), ring.begin(), ring.begin() + 3);
      s.line(w, look(k, width, k % 2), ring);
    }
  }
  s.show(v);
}

// Stripes that stay as wide as the line, however deep it runs.
void stripes(Stage& s) {
  RDView* const v = s.solid(true, 0x1C);
  const uint32_t extended = 1, texture = 1, yellow = 0xFF00C8FF, violet = 0xFFA00000;
  std::vector<uint32_t> texels;
  for (int i = 0; i < 32 * 32; ++i) texels.push_back(i % 32 < 16 ? yellow : violet);
  rd_defineTexture(texture, nullptr, 32, 32, 1, 0, texels.data());
  rd_setLineTexture(extended, texture);
  rd_defineLineFinishes(extended, 0, 2, 1);
  s.line(v, rd_defineFullMatSymb(0, 0, 30, 0, 0, 0, 0, nullptr, extended, 0),
         {-60, -40, 0, -30, 60, 0, 10, -60, 0, 50, 60, 20});
  s.show(v);
}

// Where a line passes the very middle of pixels, rounding tells how soft they are.
constexpr Tolerance thin{.levels = 2, .beside = false}, thinRound{.levels = 2, .beside = false, .others = 5e-5},
    wide{.levels = 4, .beside = false, .others = 2e-4};
// Where lines of several colours cross, devices paint soft edges last, and Kelvor all in its order.
constexpr Tolerance thinAcross{.levels = 64, .beside = false, .others = 2.5e-4},
    wideAcross{.levels = 96, .beside = false, .others = 2e-3};

}  // namespace

static const Scene thinFan{"thin lines", thin, fan<1, false, false>};
static const Scene smoothFan{"thin smooth lines", thin, fan<1, false, true>};
static const Scene dashedFan{"thin dashed lines", thin, fan<1, true, true>};
static const Scene thinStrings{"thin strings", thinRound, strings<1, false, true>};
static const Scene dashedStrings{"thin dashed strings", thin, strings<1, true, false>};
static const Scene wideFan{"wide lines", wide, fan<5, false, false>};
static const Scene wideSmoothFan{"wide smooth lines", wide, fan<3, false, true>};
static const Scene wideStrings{"wide dashed strings", wide, strings<5, true, true>};
static const Scene thinSpace{"thin lines in space", thinAcross, space<1, true>};
static const Scene wideSpace{"wide lines in space", wideAcross, space<4, false>};

static const Scene striped{"a striped line in depth", {.levels = 8, .others = 5e-4}, stripes};

static const Scene thinCut{"thin lines in cut viewlets", thinAcross, cutViewlets<1>};
static const Scene wideCut{"wide lines in cut viewlets", wideAcross, cutViewlets<5>};

// Later elements lie over earlier ones, whatever they are.
static void paintPlan(Stage& s, RDView* v) {
  Random random{9};
  for (int i = 0; i < 300; ++i) {
    const double x = random(-20, 600), y = random(-20, 440), a = random(5, 90), b = random(5, 90);
    const std::vector<double> ring{x, y, 0, x + a, y + b / 4, 0, x + a / 2, y + b, 0, x, y, 0};
    const uint32_t fill = uint32_t(random(0, 0xFFFFFF));
    if (i % 3) s.shape(v, rd_defineMatSymb(colours[i % 4], fill, 1 + i % 4, 0), ring);
    if (i % 3 != 1) s.line(v, look(i, 1 + i % 5, i % 2), ring);
  }
  s.show(v);
}
static const Scene plan{
    "plan", {.levels = 4, .beside = false, .others = 3e-4}, [](Stage& s) { paintPlan(s, flat(s, true)); }};
// A drawing in a view that is made for solids.
static const Scene solidPlan{"plan of a solid view", {.levels = 4, .beside = false, .others = 3e-4}, [](Stage& s) {
                               RDView* const v = flat(s, true);
                               const double p[][3] = {{0, 0, -10}, {640, 0, -10}, {0, 480, -10}, {0, 0, 10}};
                               rd_defineFrustum(v, p[0], p[1], p[2], p[3], 1);
                               rd_viewSmooth(v, 0, 0);
                               paintPlan(s, v);
                             }};
static const Scene points{"points", thin, [](Stage& s) {
                            RDView* const v = flat(s, true);
                            Random random{5};
                            for (int i = 0; i < 16; ++i) {
                              double p[3 * 40];
                              for (int k = 0; k < 40; ++k)
                                p[3 * k] = random(10, 630), p[3 * k + 1] = random(10, 470), p[3 * k + 2] = 0;
                              RDElement* const e = s.begin(look(i, i + 1, false));
                              const int together = i % 2 ? 40 : 1;  // single ones are smooth
                              for (int k = 0; k < 40; k += together) rd_addPointStrip(e, together, p + 3 * k);
                              s.end(v, e);
                            }
                            s.show(v);
                          }};
// Segments that cover each other by the thousand, then one that leaves them.
static const Scene scribble{"scribble", {.levels = 4, .beside = false, .others = 1.2e-3}, [](Stage& s) {
                              RDView* const v = flat(s, true);
                              Random random{11};
                              for (int i = 0; i < 2; ++i) {
                                std::vector<double> zigzag;
                                for (int k = 0; k < 2000; ++k)
                                  zigzag.insert(zigzag.end(), {random(100, 300), random(100 + 80 * i, 300), 0});
                                zigzag.insert(zigzag.end(), {600, 60.0 + 340 * i, 0});
                                s.line(v, look(i, 80, i), zigzag);
                              }
                              s.show(v);
                            }};
// Without depths a line covers the soft sides of those before it, whatever heights they have.
static const Scene inTurn{"lines in turn", thin, [](Stage& s) {
                            RDView* const v = flat(s, true);
                            rd_setDispListAttributes(v, 0x200);
                            for (int i = 0; i < 12; ++i) {
                              const double y = 30 + 34 * i, z = i % 3 * 5 - 5;
                              s.line(v, look(i, 40, false), {20, y, z, 620, 470 - y, z});
                            }
                            s.show(v);
                          }};
