// Faces with their edges: what of them is seen, and what hides them.
#include "tests/same_picture/scene.h"

namespace {

constexpr uint32_t edges = 1;
// Edges lie on the border between what is seen and what is not: a few pixels may differ.
constexpr Tolerance few{.levels = 8, .others = 2e-3};

void show(Stage& s, RDView* view) {
  s.floor(view, s.grey, 0, 8);
  s.tower(view, s.blue, {-15, 0, 0}, 16, 6, 40);
  s.box(view, s.red, {25, 5, 0}, 11, 26);
  s.show(view);
}

}  // namespace

static const Scene thinEdges{"edges", few, [](Stage& s) { show(s, s.solid(true, edges)); }};
static const Scene parallelEdges{"edges in parallel", few, [](Stage& s) { show(s, s.solid(false, edges)); }};
// Joints reach far along hidden edges when they are not cut there.
static const Scene wideEdges{"wide edges", {.levels = 8, .others = 2e-5}, [](Stage& s) {
                               RDView* const v = s.solid(true, edges);
                               const float dark[] = {0.1f, 0.1f, 0.3f, 1};
                               rd_setEdgeStyle(v, 0, 4, 0, dark, 1);
                               show(s, v);
                             }};
static const Scene hiddenEdges{"hidden edges", few, [](Stage& s) {
                                 RDView* const v = s.solid(true, edges);
                                 rd_setEdgeOverrides(v, 0, rd_defineMatSymb(0x402000, 0, 2, 0), 0x11,
                                                     rd_defineMatSymb(0x0000C0, 0, 1, 0xF0F0F0F0), 0x31, 0);
                                 show(s, v);
                               }};
// What lies behind all around is left out before its pixels are asked, once there is much of it.
static const Scene manyEdges{
    "many hidden edges behind others", few, [](Stage& s) {
      RDView* const v = s.solid(true, edges);
      for (int i = 0; i < 1000; ++i)
        s.box(v, i % 2 ? s.red : s.grey, {i % 10 * 7.0 - 31, i / 10 % 10 * 7.0 - 31, i / 100 * 5.0}, 2.6, 3.5);
      s.show(v);
    }};
// In every paint.
static const Scene windowGrid{"edges before a grid", few, [](Stage& s) {
                                RDView* const v = s.solid();
                                rd_viewPhong(v, 0, 0x80000000 | edges);
                                const double corner[] = {10, 10}, opposite[] = {35, 30};
                                rd_windowGrid(v, 1, corner, opposite, nullptr, nullptr);
                                s.box(v, s.red, {25, 5, 0}, 20, 26);
                                rd_paintFrame(v, 9, nullptr, nullptr);
                                s.show(v);
                              }};
// Which lies below all, though its lines come in their turn, and a slanting area together with its outline.
static const Scene gridOfPlan{"a roof in a sorted plan before a grid", few, [](Stage& s) {
                                RDView* const v = s.flat();
                                rd_setDispListAttributes(v, 1);
                                rd_viewWireframe(v, 0, edges);
                                const double corner[] = {10, 10}, opposite[] = {35, 30};
                                rd_windowGrid(v, 1, corner, opposite, nullptr, nullptr);
                                const RDMatSymb* const outlined = rd_defineMatSymb(0xFF0000, 0x00FF00, 3, 0);
                                s.shape(v, outlined, {100, 100, 0, 500, 100, 0, 500, 240, 8, 100, 240, 8});
                                s.show(v);
                              }};
static const Scene hiddenLines{"hidden lines", few, [](Stage& s) {
                                 RDView* const v = s.solid();
                                 rd_viewRasterHLine(v, 0, edges);
                                 show(s, v);
                               }};
// Those that end there go below the outline, others cross it.
static const Scene atCorners{"lines that end behind corners", {.levels = 8, .others = 1e-5}, [](Stage& s) {
                               RDView* const v = s.flat(true);
                               rd_viewRasterHLine(v, 0, edges);
                               const RDMatSymb* const outlined = rd_defineMatSymb(0xFF0000, 0x00FF00, 7, 0);
                               const RDMatSymb* const wide = rd_defineMatSymb(0x0000FF, 0, 4, 0);
                               for (int i = 0; i < 48; ++i) {
                                 const double x = 30.5 + 78 * (i % 8), y = 30.5 + 78 * (i / 8);
                                 const double past = i % 12 * 0.29 - 0.6, rise = 0.65 + i / 12 * 0.2;
                                 s.shape(v, outlined, {x, y, 5, x + 30, y, 5, x + 30, y + 30, 5, x, y + 30, 5});
                                 s.line(v, wide, {x - 20, y - 20 * rise, 0, x + past, y + past * rise, 0});
                               }
                               s.show(v);
                             }};
static const Scene blankBehind{
    "hidden edges of a blank area in one colour", {.levels = 8, .others = 1e-4}, [](Stage& s) {
      RDView* const v = s.solid();
      rd_viewRasterHLine(v, 0, 2 | edges), rd_setEdgeStyle(v, 0, 3, 0xF0F0F0F0, nullptr, 0);
      const RDMatSymb* const blank = rd_defineBlankMatSymb(0xFFFFFF);
      s.shape(v, blank, {-15, -15, 0, 15, -15, 0, 15, 15, 0, -15, 15, 0});
      s.box(v, s.grey, {0, 0, 5}, 20, 15);
      s.show(v);
    }};
// Equal boxes stand in a row: the nearest one hides the lines of the others, whichever comes first and however they
// run.
static const Scene elevation{"an elevation", {.levels = 8, .others = 2e-5}, [](Stage& s) {
                               RDView* const v = s.solid(false);
                               const double eye[] = {0, -200, 20}, ahead[] = {0, 1, 0}, up[] = {0.3, 0, 1};
                               rd_defineCamera(v, eye, ahead, up, -60, 60, -45, 45, 10, 400, 200, 0);
                               rd_viewRasterHLine(v, 0, 0);
                               const double depths[] = {0, 60, 30};
                               const uint32_t colours[] = {0x0000C0, 0xC00000, 0x00A000};
                               for (int i = 0; i < 6; ++i)
                                 s.box(v, rd_defineMatSymb(colours[i % 3], 0xC0C0C0, 1 + i / 3 * 3, 0),
                                       {i < 3 ? -28.0 : 28.0, depths[i % 3], 0}, 14, 30);
                               s.show(v);
                             }};
// So do bent lines, along their slants and at their joints.
static const Scene bends{"bends in a row", {.levels = 8, .others = 2e-4}, [](Stage& s) {
                           RDView* const v = s.solid(false, edges);
                           const double eye[] = {0, -200, 0}, ahead[] = {0, 1, 0}, up[] = {0, 0, 1};
                           rd_defineCamera(v, eye, ahead, up, -60, 60, -45, 45, 10, 400, 200, 0);
                           for (int i = 0; i < 8; ++i) {
                             const double x = -50 + 26 * (i / 2), y = i % 2 * 60;
                             const RDMatSymb* const look =
                                 rd_defineMatSymb(i % 2 ? 0xC00000 : 0x0000C0, 0, 1 + i / 2 * 3, 0);
                             s.line(v, look, {x, y, -30, x + 20, y, -30, x + 20, y, 12, x, y, 30, x, y, -10});
                           }
                           s.show(v);
                         }};
// Where a line turns close behind a nearer one, its turn lies below that, too.
static const Scene turns{
    "turns behind lines", {.levels = 32, .others = 2e-5}, [](Stage& s) {
      RDView* const v = s.solid(false);
      const double p0[] = {0, 0, -10}, p1[] = {Stage::width, 0, -10}, p2[] = {0, Stage::height, -10}, p3[] = {0, 0, 80};
      rd_defineFrustum(v, p0, p1, p2, p3, 1);
      rd_viewRasterHLine(v, 0, 0);
      for (int i = 0; i < 4; ++i) {
        const double x = 30 + i % 2 * 150, y = 50 + i / 2 * 100, turn = y + 0.5;
        s.line(v, rd_defineMatSymb(0x201860, 0, 7, 0), {x, y, 60, x + 60, y, 60});
        s.line(v, rd_defineMatSymb(0x0000FF, 0, 8 + i, 0), {x, turn, 5, x + 30, turn, 5, x + 30, y + 40, 5});
      }
      s.show(v);
    }};
// Outlines lie over their own fill, in the plane of the screen and tilted.
static const Scene outlines{"outlines of fills", {.levels = 4, .others = 2e-3}, [](Stage& s) {
                              RDView* const v = s.solid(false);
                              rd_viewWireframe(v, 0, 1);
                              for (int i = 0; i < 6; ++i) {
                                const double x = -50 + 16 * i, z = 4 * i;
                                const RDMatSymb* const look = rd_defineMatSymb(0x0000C0, 0xFFC080, 1 + i, 0);
                                s.shape(v, look, {x, -20, z, x + 25, -20, z, x + 25, 20, z, x, 20, z, x, -20, z});
                              }
                              s.show(v);
                            }};
// Wide lines with finishes and dashes lie in a floor, and lead behind a box and through both.
static void strokes(Stage& s, bool perspective) {
  RDView* const v = s.solid(perspective, edges);
  const float dashes[] = {10, 5};
  rd_defineLineFinishes(30, 4, 4, 1), rd_defineLineDashLengths(31, 1, dashes);
  const auto look = [](int width, int style) { return rd_defineMatSymbExt(0x0000C0, 0, width, 0, 0, 0, 0, style, 0); };
  s.line(v, look(9, 30), {-40, -25, 0, 40, -20, 0, 45, 20, 0});
  s.line(v, look(12, 31), {-45, 10, 0, 40, 12, 0});
  s.line(v, look(6, 31), {-30, -20, -15, 30, 20, 30});
  s.floor(v, s.grey, 0, 1), s.box(v, s.red, {5, 0, 0}, 12, 16);
  s.show(v);
}
static const Scene inFaces{"strokes in faces", few, [](Stage& s) { strokes(s, true); }};
static const Scene inFacesInParallel{"strokes in faces in parallel", few, [](Stage& s) { strokes(s, false); }};
// In one plane lines are on top, whichever comes first.
static void fromAbove(Stage& s, bool plan) {
  RDView* const v = s.solid(false);
  const double p0[] = {-52, -39, -10}, p1[] = {52, -39, -10}, p2[] = {-52, 39, -10}, p3[] = {-52, -39, 80};
  plan ? rd_defineFrustum2d(v, p0, p1, p2, p3) : rd_defineFrustum(v, p0, p1, p2, p3, 1);
  rd_viewSmooth(v, 0, edges);
  const RDMatSymb* const wide = rd_defineMatSymb(0x602020, 0, 4, 0);
  for (int i = 0; i < 6; ++i) {
    const double x = -45 + 13 * i, y = i % 2 * 11 - 20;
    s.line(v, wide, {x, y + 2, 10, x + 30, y + 25, 10});
    s.shape(v, i % 3 ? s.red : s.grey, {x, y, 10, x + 20, y, 10, x + 20, y + 18, 10, x, y + 18, 10});
  }
  s.show(v);
}
static const Scene above{"edges from above", few, [](Stage& s) { fromAbove(s, false); }};
static const Scene plan{"edges in a plan", few, [](Stage& s) { fromAbove(s, true); }};
// Points are tested like faces: lines lie over those in their plane and behind, and go on hidden behind nearer ones.
static const Scene among{
    "points among edges", {.levels = 4, .beside = false}, [](Stage& s) {
      RDView* const v = s.solid(false);
      const double p0[] = {0, 0, -10}, p1[] = {320, 0, -10}, p2[] = {0, 240, -10}, p3[] = {0, 0, 10};
      rd_defineFrustum(v, p0, p1, p2, p3, 1);
      rd_viewSmooth(v, 0, edges);
      for (int i = 0; i < 24; ++i) {
        const double x = 20 + i % 8 * 40, y = 40 + i / 8 * 80, z = i % 3 * 5 - 5;
        const int width = i % 4 < 2 ? 5 : 11;
        const auto point = [&] {
          RDElement* const e = s.begin(rd_defineMatSymb(0x2020FF, 0, width, 0));
          const double at[] = {x, y, z};
          rd_addPoints(e, 1, at, nullptr);
          s.end(v, e);
        };
        if (i & 1) point();
        s.line(v, rd_defineMatSymb(0x20C020, 0, width / 2 - 1, 0), {x - 6, y - 30, 0, x + 6, y + 30, 0});
        if (!(i & 1)) point();
        s.shape(v, s.grey, {x, y - 15, -5, x + 15, y - 15, -5, x + 15, y + 15, -5, x, y + 15, -5});
      }
      s.show(v);
    }};
// A line behind a face shows beside it as soon as its middle lies in the face's last pixel, towards the ground.
static const Scene borders{
    "lines at borders", {.levels = 4, .beside = false}, [](Stage& s) {
      RDView* const v = s.flat();
      rd_viewSmooth(v, 0, edges);
      for (int i = 0; i < 20; ++i) {
        const double x = 20 + i % 4 * 150, y = 40 + i / 4 * 80, top = y + 0.05 * i;
        s.shape(v, s.grey, {x, y - 30, 0, x + 100, y - 30, 0, x + 100, y + 0.35, 0, x, y + 0.35, 0});
        s.line(v, rd_defineMatSymb(0xC00000, 0, 1 + i % 3 * 2, 0), {x - 10, top, -5, x + 110, top, -5});
      }
      s.show(v);
    }};
// In sorted plans icons and points come by turns with lines, and lie over those before them, whole or not.
static const Scene sorted{
    "icons and points among sorted edges", {.levels = 4, .beside = false}, [](Stage& s) {
      const std::vector<uint32_t> texels(32 * 32, 0xFF20C020);
      rd_defineIcon(1, nullptr, 32, 32, 1, 0, texels.data());
      RDView* const v = s.flat();
      rd_setDispListAttributes(v, 1);
      rd_viewSmooth(v, 0, edges);
      for (int i = 0; i < 48; ++i) {
        const double x = 40 + i % 8 * 80, y = 45 + i / 8 * 78, at[] = {x, y, i % 3 * 5.0 - 5};
        s.shape(v, s.grey, {x, y - 30, 0, x + 30, y - 30, 0, x + 30, y + 30, 0, x, y + 30, 0});
        s.line(v, rd_defineMatSymb(0xC04000, 0, 1 + i % 5 * 4, 0), {x - 30, y - 20, 0, x + 30, y + 24, 0});
        RDElement* const e = s.begin(rd_defineMatSymb(0x2020FF, 0, 17, 0));
        i % 2 ? rd_addPoints(e, 1, at, nullptr) : rd_addIcon(e, 1, 0, at, nullptr);
        s.end(v, e);
        if (i % 4 > 1) s.line(v, s.blue, {x - 30, y + 20, 0, x + 50, y - 24, 0});
      }
      s.show(v);
    }};
// A host draws a line over everything while points wait for their faces, then a picture in the plane of these.
static const Scene between{
    "a line over all between points and a picture", {.levels = 4, .beside = false}, [](Stage& s) {
      const std::vector<uint32_t> texels(32 * 32, 0xFF20C020);
      const uint32_t picture = 1;
      rd_defineTexture(picture, nullptr, 32, 32, 0, 1, texels.data());
      RDView* const v = s.flat(true);
      rd_viewSmooth(v, 0, edges);
      const auto draw = [&](const RDMatSymb* symbology, const auto& add) {
        RDElement* const e = s.begin(symbology);
        add(e), rd_endElement(e), rdi_displayElement(v, e);
      };
      rdi_beginPaint(v, 9, nullptr, nullptr, 1);
      for (int i = 0; i < 3; ++i) {
        const double y = 60 + 140 * i, points[] = {150, y, 0, 350, y, 0, 500, y, 0};
        const double ends[] = {20, y - 40, 0, 620, y + 40, 0};
        const double corners[] = {100, y + 50, 0, 400, y + 50, 0, 100, y - 50, 0, 400, y - 50, 0};
        draw(rd_defineMatSymb(0x0000FF, 0, 9, 0), [&](RDElement* e) { rd_addPoints(e, 3, points, nullptr); });
        rdi_testZ(v, 0);
        draw(rd_defineMatSymb(0xFF0000, 0, 5, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
        rdi_testZ(v, 1);
        draw(rd_defineMatSymb(0, 0xFFFFFF, 1, 0), [&](RDElement* e) { rd_addMosaic(e, 1, 1, &picture, corners); });
      }
      rdi_endPaint(v);
      s.painter = rd_isContextAccelerated(v);
      rd_deleteView(v);
    }};
// Lines that leave no depths could not tell what comes later before them.
static const Scene onlyTested{"shapes over lines that leave no depths", {.levels = 2, .beside = false}, [](Stage& s) {
                                RDView* const v = s.flat(true);
                                rdi_beginPaint(v, 9, nullptr, nullptr, 1);
                                rdi_overlay(v), rd_viewSmooth(v, 0, 33), rdi_testZ(v, 1);
                                const auto draw = [&](const RDMatSymb* symbology, const auto& add) {
                                  RDElement* const e = s.begin(symbology);
                                  add(e);
                                  rd_endElement(e), rdi_displayElement(v, e);
                                };
                                const double ends[] = {20, 50, 5, 620, 400, 5};
                                const double area[] = {200, 30, 0, 400, 30, 0, 400, 440, 0, 200, 440, 0};
                                draw(rd_defineMatSymb(0xC04000, 0, 9, 0),
                                     [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
                                draw(s.grey, [&](RDElement* e) { rd_addShape(e, 4, area, 1); });
                                rdi_endPaint(v);
                                s.painter = rd_isContextAccelerated(v);
                                rd_deleteView(v);
                              }};
