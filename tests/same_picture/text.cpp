// Text of every size, turned, in space and on lit faces.
#include "tests/same_picture/scene.h"

namespace {

using Corners = std::vector<std::vector<Vec2d>>;  // a loop around the letter, then its holes

void defineLetter(uint16_t code, const Corners& loops) {
  std::vector<RDGlyphRecord> records;
  for (const std::vector<Vec2d>& loop : loops) {
    for (const Vec2d& p : loop) records.push_back({p.x, p.y, 0, 1, 0, 0, {}});
    records.push_back(records[records.size() - loop.size()]);
    records.back().flags = 1;
  }
  const double origin[] = {0, 0};
  rd_addGlyphToFont(1, code, origin, int32_t(records.size()), records.data(), 1);
}

void defineLetters() {
  rd_deleteFonts();
  defineLetter('A', {{{0, 0}, {0.4, 1}, {0.6, 1}, {1, 0}, {0.8, 0}, {0.7, 0.25}, {0.3, 0.25}, {0.2, 0}},
                     {{0.36, 0.4}, {0.5, 0.75}, {0.64, 0.4}}});
  defineLetter('L', {{{0, 0}, {0, 1}, {0.2, 1}, {0.2, 0.2}, {0.7, 0.2}, {0.7, 0}}});
  defineLetter('O', {{{0, 0.2}, {0, 0.8}, {0.2, 1}, {0.6, 1}, {0.8, 0.8}, {0.8, 0.2}, {0.6, 0}, {0.2, 0}},
                     {{0.2, 0.3}, {0.3, 0.2}, {0.5, 0.2}, {0.6, 0.3}, {0.6, 0.7}, {0.5, 0.8}, {0.3, 0.8}, {0.2, 0.7}}});
}

// Letters along x, whose height runs along y.
void write(Stage& s, RDView* view, const RDMatSymb* symbology, std::u16string_view text, Vec3d at, Vec3d x, Vec3d y) {
  const std::vector<uint16_t> codes(text.begin(), text.end());
  std::vector<Vec3d> places;
  for (size_t i = 0; i < codes.size(); ++i) places.push_back(at + x * (1.1 * double(i)));
  RDElement* const e = s.begin(symbology);
  rd_addTextString(e, 1, int32_t(codes.size()), 0, codes.data(), &places[0].x, &x.x, &y.x, nullptr);
  s.end(view, e);
}

const Scene sizes{"text", {.levels = 2, .beside = false}, [](Stage& s) {
                    defineLetters();
                    RDView* const v = s.flat();
                    double at = 10;
                    for (const double size : {2.5, 4.0, 7.0, 11.0, 18.0, 40.0, 90.0}) {
                      write(s, v, s.blue, u"LOLAOLA", {12.3, at, 0}, {size, 0, 0}, {0, size, 0});
                      at += 1.4 * size;
                    }
                    for (int i = 0; i < 8; ++i) {
                      const double c = 14 * std::cos(0.8 * i), d = 14 * std::sin(0.8 * i);
                      write(s, v, s.red, u"  OLA", {500, 130, 0}, {c, d, 0}, {-d, c, 0});
                    }
                    write(s, v, s.redGlass, u"OLA", {380, 280, 0}, {70, 0, 0}, {0, 160, 0});
                    s.show(v);
                  }};

const Scene newLetters{"a thousand new letters", {.levels = 2, .beside = false}, [](Stage& s) {
                         rd_deleteFonts();
                         for (int i = 0; i < 1000; ++i) {
                           const double x = 0.2 + 0.006 * (i % 100), y = 0.3 + 0.06 * (i / 100);
                           defineLetter(uint16_t(1000 + i), {{{0, 0}, {0, 0.3}, {x, y}, {1, 0.3}, {1, 0}}});
                         }
                         RDView* const v = s.flat();
                         const Vec3d x{11, 0, 0}, y{0, 15, 0};
                         for (int row = 0; row < 20; ++row) {
                           std::u16string text;
                           for (int i = 0; i < 50; ++i) text += char16_t(1000 + 50 * row + i);
                           write(s, v, s.blue, text, {10, 20.0 + 22 * row, 0}, x, y);
                         }
                         s.show(v);
                       }};

// Letters of two elements in one sloping plane: the nearer ones lie on top, whichever the host assigns first.
void writeOnSlope(Stage& s, bool perspective) {
  defineLetters();
  RDView* const v = s.solid(perspective);
  rd_viewWireframe(v, 0, 0);
  for (int i = 0; i < 16; ++i) {
    const double x = 22.3 * (i % 4) - 45, y = 17.1 * (i / 4) - 32, beside = 1.7 + 0.31 * i;
    write(s, v, s.red, u"O", {x, y, 0}, {12, 0, 0}, {0, 12, 0});
    write(s, v, s.blue, u"L", {x + beside, y + beside / 2, 0}, {12, 0, 0}, {0, 12, 0});
  }
  s.show(v);
}
const Scene onSlope{
    "letters in a sloping plane", {.levels = 4, .others = 2e-5}, [](Stage& s) { writeOnSlope(s, true); }};
const Scene onParallelSlope{"letters in a sloping plane of a parallel view",
                            {.levels = 4, .others = 2e-5},
                            [](Stage& s) { writeOnSlope(s, false); }};

const Scene onFaces{"text on lit faces", {.levels = 4, .others = 1e-4}, [](Stage& s) {
                      defineLetters();
                      RDView* const v = s.solid();
                      const float soft[] = {0.2f, 0.2f, 0.2f, 1}, warm[] = {0.8f, 0.7f, 0.5f, 1};
                      const double down[] = {0.5, 0.45, -0.8};
                      rd_addAmbientLight(v, soft);
                      rd_addLight(v, warm, 0, nullptr, down, 0, 0);
                      s.floor(v, s.grey, 0);
                      s.box(v, s.blue, {10, 10, 0}, 14, 25);
                      write(s, v, s.red, u"OLALLA", {-45, -40, 0.2}, {9, 0, 0}, {0, 14, 0});
                      write(s, v, s.red, u"LOLA", {-45, 20, 0.2}, {22, 0, 0}, {0, 22, 0});  // partly hidden
                      write(s, v, s.grey, u"OLA", {-2, -4.2, 5}, {7, 0, 0}, {0, 0, 12});
                      write(s, v, s.blue, u"ALL", {-40, -10, 1}, {5, 3, 0}, {0, 0, 9});
                      s.show(v);
                    }};

// Lines and faces that come later go on under the soft edges of letters in front of them.
const Scene tilted{"tilted text before what lies behind", {.levels = 4, .beside = false, .others = 1e-4}, [](Stage& s) {
                     defineLetters();
                     RDView* const v = s.solid(false);
                     rd_viewWireframe(v, 0, 0);
                     rd_setViewAttributes(v, rd_getViewAttributes(v) | 0x800);  // with their element
                     for (int i = 0; i < 5; ++i)
                       write(s, v, s.blue, u"OLALLAOLA", {-48, -36.0 + 14 * i, 8}, {9, 1, 2}, {0, 10, 3});
                     s.shape(v, s.red, {-50, -40, 0, 50, -40, 0, 50, 40, 0, -50, 40, 0});
                     s.show(v);
                   }};

// Letters lie over others and icons that came before in their plane, also where they begin beside the window.
const Scene inPlane{"text over what came before in its plane", {.levels = 4, .beside = false}, [](Stage& s) {
                      defineLetters();
                      RDView* const v = s.flat(true);
                      constexpr int size = 120;
                      const std::vector<uint32_t> texels(size * size, 0xC02080E0);
                      rd_defineIcon(1, "half transparent", size, size, 1, 0, texels.data());
                      s.shape(v, s.grey, {50, 30, -5, 600, 30, -5, 600, 100, -5, 50, 100, -5});
                      write(s, v, s.red, u"OLA", {10, 60, 0}, {150, 0, 0}, {0, 200, 0});
                      write(s, v, s.blue, u"A", {-80, -20, 0}, {150, 0, 0}, {0, 200, 0});
                      for (const double x : {400.0, 480.0}) {
                        const double at[] = {x, 300, 0};
                        RDElement* const icon = s.begin(s.grey);
                        rd_addIcon(icon, 1, 0, at, nullptr);
                        s.end(v, icon);
                        write(s, v, s.blue, u"AL", {x - 50, 250, 0}, {80, 0, 0}, {0, 100, 0});
                      }
                      s.show(v);
                    }};

const Scene besideIcon{
    "text before text behind it and an icon beside both", {.levels = 4, .beside = false}, [](Stage& s) {
      defineLetters();
      RDView* const v = s.flat(true);
      const std::vector<uint32_t> texels(32 * 32, 0xC02080E0);
      rd_defineIcon(1, "half transparent", 32, 32, 1, 0, texels.data());
      write(s, v, s.blue, u"OLALLA", {40, 200, 5}, {70, 9, 0}, {-8, 90, 0});
      RDElement* const e = s.begin(s.blue);
      const double corner[] = {560, 20, 0};
      rd_addIcon(e, 1, 0, corner, nullptr);
      s.end(v, e);
      write(s, v, s.red, u"ALLOLA", {55, 190, -5}, {75, -6, 0}, {9, 110, 0});
      s.show(v);
    }};

const Scene clearLetters{
    "clear letters over edges", {.levels = 2, .beside = false}, [](Stage& s) {
      defineLetters();
      RDView* const v = s.solid(false);
      rd_viewRasterHLine(v, 0, 1);
      rd_setViewAttributes(v, rd_getViewAttributes(v) | 0x800);  // each with its element
      s.box(v, s.grey, {0, 0, 0}, 20, 20);
      write(s, v, rd_defineMatSymb(0x802020C0, 0, 1, 0), u"OLA", {-30, -30, 40}, {30, 0, 0}, {0, 40, 0});
      s.show(v);
    }};

// Soft sides leave no rims on what comes later behind them, also where a display marks what it draws.
const Scene marked{
    "letters behind marked lines", {.levels = 2, .beside = false}, [](Stage& s) {
      defineLetters();
      RDView* const v = s.flat(true);
      rd_viewRasterHLine(v, 0, 0x2001);
      for (int i = 0; i < 6; ++i)
        s.line(v, rd_defineMatSymb(0xC04000, 0, 2 + 3 * i, 0), {20, 60.0 + 60 * i, 5, 620, 90.0 + 60 * i, 5});
      write(s, v, s.red, u"OLA", {40, 60, 0}, {150, 0, 0}, {0, 350, 0});
      s.show(v);
    }};

// What comes over the finished picture, with depths of its own, keeps its order: letters hide lines behind them.
const Scene overAll{"letters and lines over all", {.levels = 2, .beside = false}, [](Stage& s) {
                      defineLetters();
                      RDView* const v = s.flat(true);
                      s.shape(v, s.grey, {50, 30, 5, 600, 30, 5, 600, 200, 5, 50, 200, 5});
                      rdi_beginPaint(v, 9, nullptr, nullptr, 1);
                      rdi_overlay(v), rd_viewSmooth(v, 0, 33);
                      rdi_clearZ(v), rdi_testZ(v, 1), rdi_writeZ(v, 1);
                      for (int i = 0; i < 4; ++i) {
                        const double x = 20 + 150 * i, at[] = {x, 150, 0}, right[] = {130, 0, 0}, up[] = {0, 200, 0};
                        const double ends[] = {x - 10, 170, i % 2 * 10.0 - 5, x + 140, 330, i % 2 * 10.0 - 5};
                        const auto letter = [&] {
                          const uint16_t code = 'A';
                          RDElement* const e = s.begin(s.red);
                          rd_addTextString(e, 1, 1, 0, &code, at, right, up, nullptr);
                          rd_endElement(e), rdi_displayElement(v, e);
                        };
                        if (i < 2) letter();
                        RDElement* const e = s.begin(rd_defineMatSymb(0xC04000, 0, 7, 0));
                        rd_addLineStrip(e, 2, ends);
                        rd_endElement(e), rdi_displayElement(v, e);
                        if (i > 1) letter();
                      }
                      rdi_endPaint(v);
                      s.painter = rd_isContextAccelerated(v);
                      rd_deleteView(v);
                    }};

// The host goes on with the picture, and draws behind what it has drawn there.
const Scene goesOn{
    "soft sides in the next frame", {.levels = 2, .beside = false}, [](Stage& s) {
      defineLetters();
      RDView* const v = s.flat(true);
      const auto draw = [&](const RDMatSymb* symbology, const auto& add) {
        RDElement* const e = s.begin(symbology);
        add(e);
        rd_endElement(e), rdi_displayElement(v, e);
      };
      rdi_beginPaint(v, 9, nullptr, nullptr, 1);
      for (int i = 0; i < 6; ++i) {
        const double y = 60.0 + 60 * i, ends[] = {20, y, 5, 620, y + 30, 5}, at[] = {100.0 * i, y - 30, 0};
        const RDMatSymb* const look = rd_defineMatSymb(0xC04000, 0, 1 + 3 * i, 0);
        draw(look, [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
        draw(look, [&](RDElement* e) { rd_addPoints(e, 1, at, nullptr); });
      }
      rdi_endPaint(v), rdi_beginPaint(v, 9, nullptr, nullptr, 0);
      const double area[] = {50, 30, -5, 600, 30, -5, 600, 400, -5, 50, 400, -5};
      draw(s.blue, [&](RDElement* e) { rd_addShape(e, 4, area, 1); });
      rdi_endPaint(v);
      s.painter = rd_isContextAccelerated(v);
      rd_deleteView(v);
    }};

// Areas, lines, points and letters in one plane, by turns: each comes before each other one.
template <bool shadows, bool edges>
void inOnePlane(Stage& s) {
  defineLetters();
  RDView* const v = s.flat(true);
  const float sun[] = {1, 1, 1};
  const double falls[] = {0.5, -0.4, -0.8};
  rd_viewPhong(v, 0, edges ? 0x8000000D : 0x8000000C);
  rd_addLight(v, sun, shadows, nullptr, falls, 0, 0);
  for (int i = 0; i < 16; ++i) {
    const double x = 20 + i % 4 * 155, y = 15 + i / 4 * 115, middle[] = {x + 60, y + 50, 0};
    for (const int kind : {i / 4, i % 4}) {
      if (kind == 0) s.shape(v, s.grey, {x, y, 0, x + 90, y, 0, x + 90, y + 70, 0, x, y + 70, 0});
      if (kind == 1) s.line(v, rd_defineMatSymb(0xC04000, 0, 11, 0), {x + 10, y + 50, 0, x + 130, y + 54, 0});
      if (kind == 3) write(s, v, s.red, u"A", {x + 20, y + 10, 0}, {80, 0, 0}, {0, 90, 0});
      if (kind != 2) continue;
      RDElement* const e = s.begin(rd_defineMatSymb(0x208020, 0, 25, 0));
      rd_addPoints(e, 1, middle, nullptr);
      s.end(v, e);
    }
  }
  s.show(v);
}
const Scene lit{"one plane in Phong display", {.levels = 4, .beside = false}, inOnePlane<false, false>};
const Scene litEdges{"one plane in Phong display with edges", {.levels = 4, .beside = false}, inOnePlane<false, true>};
const Scene shaded{"one plane with shadows", {.levels = 4, .beside = false}, inOnePlane<true, false>};
const Scene shadedEdges{"one plane with shadows and edges", {.levels = 4, .beside = false}, inOnePlane<true, true>};

// Glass and half transparent letters in one plane lie over each other as they came.
const Scene amongGlass{"text among glass in its plane", {.levels = 6, .others = 5e-4}, [](Stage& s) {
                         defineLetters();
                         RDView* const v = s.flat(true);
                         const RDMatSymb* const clear = rd_defineMatSymb(0x802020C0, 0, 1, 0);
                         write(s, v, clear, u"OLA", {40, 60, 0}, {150, 0, 0}, {0, 200, 0});
                         s.shape(v, s.greenGlass, {100, 100, 0, 400, 100, 0, 400, 220, 0, 100, 220, 0});
                         write(s, v, clear, u"ALL", {120, 150, 0}, {150, 0, 0}, {0, 200, 0});
                         s.shape(v, s.redGlass, {300, 180, 0, 600, 180, 0, 600, 300, 0, 300, 300, 0});
                         s.show(v);
                       }};

}  // namespace
