// Text as a host sees it: glyphs from both kinds of outline, at every size, and what it does with bad input.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

#include "displaylist/element.h"
#include "geometry/shapes/text/fonts.h"
#include "tests/geometry/any_input.h"
#include "tests/support/bound_view.h"
#include "tests/support/exported_picture.h"

namespace {

constexpr uint32_t white = 0xFFFFFF;

// A loop of corners in units of the character's size.
std::vector<RDGlyphRecord> loop(std::initializer_list<std::array<double, 2>> corners, uint32_t flags = 0) {
  std::vector<RDGlyphRecord> records;
  for (const auto& [x, y] : corners) records.push_back({x, y, 0, 1, 0, flags, {}});
  records.push_back(records.front());
  records.back().flags |= 1;
  return records;
}
std::vector<RDGlyphRecord> operator+(std::vector<RDGlyphRecord> a, const std::vector<RDGlyphRecord>& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// An O with square corners, and a plain bar.
const auto ring =
    loop({{0, 0}, {1, 0}, {1, 1}, {0, 1}}) + loop({{0.25, 0.25}, {0.75, 0.25}, {0.75, 0.75}, {0.25, 0.75}});

struct TextView : BoundView {
  TextView() : BoundView(100, 60) { rd_deleteFonts(); }
  void glyph(uint16_t code, const std::vector<RDGlyphRecord>& records, int mode) {
    const double origin[] = {0, 0};
    rd_addGlyphToFont(1, code, origin, int32_t(records.size()), records.data(), mode);
  }
  Picture paint() {
    rd_paintFrame(view, 9, nullptr, nullptr);
    return picture();
  }
  // From x = 10, y = 50 on, where y runs down; turned up by an angle.
  RDElement* string(std::vector<uint16_t> codes, double height, const uint8_t* flags = nullptr, double angle = 0,
                    const RDMatSymb* symbology = rd_defineMatSymb(0x0000FF, 0x00FF00, 1, 0)) {
    const double c = height * std::cos(angle), s = height * std::sin(angle);
    std::vector<double> places;
    for (size_t i = 0; i < codes.size(); ++i) places.insert(places.end(), {10 + double(i) * c, 50 - double(i) * s, 0});
    const double x[] = {c, -s, 0}, y[] = {-s, -c, 0};
    return element(symbology, [&](RDElement* e) {
      rd_addTextString(e, 1, int32_t(codes.size()), 0, codes.data(), places.data(), x, y, flags);
    });
  }
};

// In red on white: how many pixels it would fill.
double ink(const Picture& picture) {
  double sum = 0;
  for (int y = 0; y < picture.height; ++y)
    for (int x = 0; x < picture.width; ++x) sum += (255 - (picture.at(x, y) & 255)) / 255.0;
  return sum;
}

}  // namespace

TEST(Text, ShowsFilledGlyphsWithTheirHoles) {
  TextView view;
  view.glyph(65, ring, 1);
  view.string({65, 66, 65}, 33);  // the second one is missing
  const Picture picture = view.paint();
  EXPECT_EQ(picture.at(12, 40), 0xFF0000u);
  EXPECT_EQ(picture.at(26, 33), white);
  EXPECT_EQ(picture.at(60, 33), white);
  EXPECT_EQ(picture.at(78, 40), 0xFF0000u);
  // Of the last one the view shows 24 columns.
  EXPECT_NEAR(ink(picture), 33 * 33 * 0.75 + (24 * 33 - 15.75 * 16.5), 10);
}

// Small glyphs come from their pictures, which leave as much ink in the same places as their triangles do.
TEST(Text, PicturesCoverWhatTrianglesDo) {
  constexpr uint32_t asGeometry = 0x20;
  constexpr double eye[] = {50, -250, 400}, ahead[] = {0, 280, -400}, up[] = {0, 1, 0};
  for (const double height : {2.0, 10.0, 31.0, 33.0})
    for (const double angle : {0.0, 0.5})
      for (const bool perspective : {false, true}) {
        Picture pictures[2];
        for (const bool triangles : {false, true}) {
          TextView view;
          if (perspective) rd_defineCamera(view.view, eye, ahead, up, -50, 50, -30, 30, 10, 1000, 488, 1);
          if (triangles) rd_setViewAttributes(view.view, rd_getViewAttributes(view.view) | asGeometry);
          view.glyph(65, ring, 1);
          view.glyph(321, ring, 1);  // on another page
          view.string({65, 321, 65}, height, nullptr, angle);
          pictures[triangles] = view.paint();
        }
        double ink[2] = {};
        for (int y = 0; y < 60; ++y)
          for (int x = 0; x < 100; ++x)
            for (const int k : {0, 1}) {
              const uint32_t light = pictures[k].at(x, y) & 255;
              ink[k] += 255 - light;
              if (light > 100) continue;
              bool touched = false;
              for (int dy = -1; dy <= 1; ++dy)
                for (int dx = -1; dx <= 1; ++dx) touched |= (pictures[!k].at(x + dx, y + dy) & 255) < 230;
              EXPECT_TRUE(touched) << height << ' ' << angle << ' ' << perspective << ": " << x << ' ' << y;
            }
        EXPECT_GT(ink[1], 0);
        EXPECT_NEAR(ink[0] / ink[1], 1, height > 2 ? 0.16 : 0.7) << height << ' ' << angle << ' ' << perspective;
      }
}

TEST(Text, TinyOutlinesAreAScribbleInTheirBox) {
  TextView view;
  view.glyph(65, ring, 0);
  view.string({65, 65}, 3);
  const Picture picture = view.paint();
  int ink = 0;
  for (int y = 0; y < 60; ++y)
    for (int x = 0; x < 100; ++x)
      if (picture.at(x, y) != white) {
        EXPECT_TRUE(x >= 9 && x <= 17 && y >= 46 && y <= 51) << x << ' ' << y;
        ++ink;
      }
  EXPECT_GT(ink, 6);
}

// Stems that are thinner than a pixel would come and go.
TEST(Text, PlainTextKeepsItsThinParts) {
  for (const double height : {10.0, 10.3, 10.6}) {
    TextView view;
    rd_setViewAttributes(view.view, (rd_getViewAttributes(view.view) | 0x800) & ~0x100u);
    view.glyph(65, loop({{0.5, 0}, {0.52, 0}, {0.52, 1}, {0.5, 1}}), 1);
    view.string({65}, height);
    EXPECT_GE(view.paint().count(0xFF0000), 10u) << height;
  }
}

// It begins at each character, wherever that stands.
TEST(Text, CarriesTheTextureOfItsLines) {
  TextView view;
  std::vector<uint32_t> texels(16 * 16);
  for (size_t i = 0; i < texels.size(); ++i) texels[i] = 0xFF000000 | (i % 16 < 8 ? 0x0000FF : 0x00FF00);
  rd_defineTexture(7, nullptr, 16, 16, 0, 0, texels.data());
  rd_setLineTexture(4, 7);
  const double nearlyWhole[] = {1.05, 0, 0, 0, 1, 0};
  rd_setFillTexture(4, 7, nearlyWhole);
  view.glyph(65, loop({{0, 0}, {1, 0}, {1, 1}, {0, 1}}), 1);
  view.string({65, 65}, 24, nullptr, 0, rd_defineMatSymbExt(0, 0, 1, 0, 0, 0, 0, 4, 0));
  const Picture picture = view.paint();
  for (const int x : {15, 39}) {
    EXPECT_EQ(picture.at(x, 40), 0xFF0000u) << x;
    EXPECT_EQ(picture.at(x + 13, 40), 0x00FF00u) << x;
  }
}

TEST(Text, StringsCanBeLong) {
  TextView view;
  view.glyph(65, ring, 1);
  view.glyph(321, ring, 1);
  const size_t n = 20000;
  std::vector<uint16_t> codes(n);
  std::vector<double> places;
  for (size_t i = 0; i < n; ++i) {
    codes[i] = i % 2 ? 65 : 321;
    places.insert(places.end(), {double(i % 10 * 10), double(i / 10 % 6 * 10 + 9), 0});
  }
  const double x[] = {8, 0, 0}, y[] = {0, -8, 0};
  view.element(rd_defineMatSymb(0x0000FF, 0, 1, 0), [&](RDElement* e) {
    rd_addTextString(e, 1, int32_t(n), 0, codes.data(), places.data(), x, y, nullptr);
  });
  const Picture picture = view.paint();
  for (int row = 0; row < 6; ++row)
    for (int column = 0; column < 10; ++column) {
      EXPECT_EQ(picture.at(column * 10 + 1, row * 10 + 5), 0xFF0000u);
      EXPECT_NE(picture.at(column * 10 + 4, row * 10 + 5), 0xFF0000u);
    }
}

TEST(Text, OverlappingPartsAreFilledAsOne) {
  const auto cross = loop({{0, 0.4}, {1, 0.4}, {1, 0.6}, {0, 0.6}}) + loop({{0.4, 0}, {0.6, 0}, {0.6, 1}, {0.4, 1}});
  for (const int mode : {0, 1, 2}) {
    TextView view;
    view.glyph(65, cross, mode);
    view.string({65}, 40);
    const Picture picture = view.paint();
    EXPECT_EQ(picture.at(30, 30) == 0xFF0000, mode == 2) << mode;
    EXPECT_EQ(picture.at(14, 30) == 0xFF0000, mode > 0) << mode;
  }
}

TEST(Text, StrokesAreLines) {
  TextView view;
  view.glyph(65, {{0, 0, 0, 1, 0, 0x40000000, {}}, {1, 1, 0, 1, 0, 1, {}}}, 1);
  view.string({65}, 30);
  const Picture picture = view.paint();
  EXPECT_NEAR(double(picture.count(0xFF0000)), 30, 2);

  // An open one stays open.
  view.glyph(66, {{0, 0, 0, 1, 0, 0, {}}, {0, 1, 0, 1, 0, 0, {}}, {1, 0, 0, 1, 0, 0, {}}, {1, 1, 0, 1, 0, 1, {}}}, 0);
  rd_removeElementIDFromView(view.view, 1, nullptr);
  view.string({66}, 40);
  const Picture open = view.paint();
  EXPECT_NE(open.at(10, 30), white);
  EXPECT_NE(open.at(50, 30), white);
  EXPECT_EQ(open.at(20, 40), white);

  // Beside a stroke the outline is filled in any mode.
  view.glyph(67, ring + std::vector<RDGlyphRecord>{{0, 0, 0, 1, 0, 0x40000000, {}}, {1, 1, 0, 1, 0, 1, {}}}, 0);
  rd_removeElementIDFromView(view.view, 2, nullptr);
  view.string({67}, 40);
  const Picture both = view.paint();
  EXPECT_EQ(both.at(14, 30), 0xFF0000u);
  EXPECT_EQ(both.at(30, 30), 0xFF0000u);
  EXPECT_EQ(both.at(36, 34), white);

  // Widths in units of the world are not those of the character.
  rd_removeElementIDFromView(view.view, 3, nullptr);
  view.string({65}, 30, nullptr, 0, rd_defineFullMatSymb(0x0000FF, 0, 0, 0, 4, 4, 0, nullptr, 0, 0));
  EXPECT_NEAR(ink(view.paint()), 4 * std::hypot(30, 30), 10);
}

// As in a B, where the last one ends at the start of the first.
TEST(Text, StrokesHaveTheirOwnEnds) {
  constexpr uint32_t begins = 0x40000000;
  for (const int width : {1, 2, 3}) {
    TextView view;
    view.glyph(66,
               {{0, 0, 0, 1, 0, begins, {}},
                {0, 1, 0, 1, 0, 0, {}},
                {0.7, 1, 0, 1, 0, 1, {}},
                {1, 1, 0, 1, 0, begins, {}},
                {1, 0, 0, 1, 0, 0, {}},
                {0, 0, 0, 1, 0, 1, {}}},
               0);
    view.string({66}, 40, nullptr, 0, rd_defineMatSymb(0x0000FF, 0, width, 0));
    EXPECT_NE(view.paint().at(10, 30), white) << width;
  }
}

// Curves of two or three poles, which share a record.
TEST(Text, TrueTypeOutlinesHaveCurves) {
  const std::pair<uint16_t, std::vector<std::array<int, 2>>> arches[] = {
      {2, {{1200, 1200}, {0, 1200}, {0, 0}}},
      {3, {{1200, 800}, {1000, 1200}, {600, 1200}, {200, 1200}, {0, 800}, {0, 0}}}};
  for (const auto& [type, poles] : arches) {
    std::vector<uint8_t> buffer;
    const auto put = [&](auto value) {
      const size_t n = buffer.size();
      buffer.resize(n + sizeof value);
      std::memcpy(&buffer[n], &value, sizeof value);
    };
    const auto point = [&](int x, int y) { put(int32_t(x * 65536)), put(int32_t(y * 65536)); };
    // Half a disc of a kind: a base line, and the arch above it.
    put(uint32_t(16 + 4 + 8 + 4 + 8 * poles.size())), put(uint32_t(24)), point(0, 0);
    put(uint16_t(1)), put(uint16_t(1)), point(1200, 0);
    put(type), put(uint16_t(poles.size()));
    for (const auto& [x, y] : poles) point(x, y);
    const double origin[] = {0, 0};
    TextView view;
    rd_addTTGlyphToFont(1, 65, origin, int32_t(buffer.size()), buffer.data(), 1200, 1);
    view.string({65}, 40);
    const Picture picture = view.paint();
    EXPECT_EQ(picture.at(30, 30), 0xFF0000u) << type;
    EXPECT_EQ(picture.at(12, 12), white) << type;
    EXPECT_NEAR(ink(picture), 40 * 40 * 5 / 6.0, 5) << type;
    // Cut short anywhere it does no harm.
    for (size_t n = 0; n < buffer.size(); ++n)
      rd_addTTGlyphToFont(2, uint16_t(n), origin, int32_t(n), buffer.data(), 1200, 1);
  }
}

// Whether their first pole is marked, as the first point of an arc is, or not.
TEST(Text, OutlinesHaveCurves) {
  for (const uint32_t first : {0x200u, 0x210u}) {
    std::vector<RDGlyphRecord> arch = loop({{0, 0}, {0, 1.2}, {1, 1.2}, {1, 0}});
    for (size_t i = 0; i < 4; ++i) arch[i].flags = i == 0 ? first : i == 3 ? 0x210 : 0x200;
    arch.insert(arch.end() - 1, {1, 0, 0, 1, 0, 0, {}});  // where the base line begins
    TextView view;
    view.glyph(65, arch, 1);
    view.string({65}, 40);
    EXPECT_NEAR(ink(view.paint()), 40 * 40 * 0.72, 5) << first;
  }
}

// What follows it is stored relative to its own place: floats could not tell metres apart at national coordinates.
TEST(Text, OfNothingIsNowhere) {
  TextView view;
  const double line[] = {2600000, 1200000, 2600009, 1200000};
  for (const bool reopened : {false, true}) {
    RDElement* const e = rd_beginElement2d(view.cache, 1, nullptr, 5);
    rd_addTextString2d(e, 1, 0, 0, nullptr, nullptr, nullptr, nullptr, nullptr);
    if (reopened) rd_endElement(e), rd_expandElement(e, nullptr);
    rd_addLineStrip2d(e, 2, line);
    ASSERT_TRUE(rd_endElement(e));
    EXPECT_EQ(e->origin, (Vec3d{line[0], line[1], 5})) << reopened;
  }
}

// Small ones are kept for the next frame, and a picture never tells.
TEST(Text, LooksTheSameInEveryFrame) {
  TextView view;
  view.glyph(65, ring, 1);
  view.glyph(66, loop({{0, 0}, {0.9, 0.1}, {0.3, 0.8}}), 1);
  view.string({65, 66, 65, 66}, 7.3, nullptr, 0.4);
  view.string({66, 65, 66}, 25, nullptr, 0.1);
  const Picture first = view.paint();
  for (int i = 0; i < 4; ++i) EXPECT_TRUE(samePicture(view.paint(), first)) << i;
}

// A clip leaves smooth edges, and none where two of its parts meet.
TEST(Text, IsCutAtClips) {
  alignas(8) std::byte memory[2][sizeof(ClipDefinitionPiece) + sizeof(ClipDefinitionPlane)]{};
  const auto piece = [&](int i, double normal, double distance, uint32_t shared) {
    auto& p = *reinterpret_cast<ClipDefinitionPiece*>(memory[i]);
    p.count = 1, p.next = nullptr, p.planes[0] = {{normal, 0, 0}, distance, shared};
    return &p;
  };
  for (const double height : {9.0, 40.0}) {
    const double middle = 10 + height * 0.6;
    TextView view;
    view.glyph(65, ring, 1);
    rd_defineTransClip(view.view, 1, 0, nullptr, 0, piece(0, -1, -middle, 0));
    rd_pushTransClip(view.view, 1);
    view.string({65}, height);
    const double half = ink(view.paint());
    EXPECT_NEAR(half, height * height * (0.6 - 0.35 * 0.5), 0.03 * height) << height;

    auto* const left = piece(0, -1, -middle, 1);
    left->next = piece(1, 1, middle, 1);
    rd_defineClip(view.view, 1, left);
    const Picture whole = view.paint();
    rd_defineClip(view.view, 1, nullptr);
    EXPECT_TRUE(samePicture(view.paint(), whole, 2)) << height;
  }
}

// In metres a letter is a part of a unit high.
TEST(Text, IsCutAtClipsOfExportsInAnyUnit) {
  alignas(8) std::byte memory[sizeof(ClipDefinitionPiece) + sizeof(ClipDefinitionPlane)]{};
  auto& left = *reinterpret_cast<ClipDefinitionPiece*>(memory);
  for (const double unit : {1.0, 0.01}) {
    TextView view;
    view.glyph(65, ring, 1);
    const double w = 100 * unit, h = 60 * unit, corners[][3] = {{0, 0, -1}, {w, 0, -1}, {0, h, -1}, {0, 0, 1}};
    rd_defineFrustum(view.view, corners[0], corners[1], corners[2], corners[3], 1);
    left.count = 1, left.planes[0] = {{-1, 0, 0}, -30 * unit, 0};
    rd_defineTransClip(view.view, 1, 0, nullptr, 0, &left);
    rd_pushTransClip(view.view, 1);
    view.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) {
      const uint16_t code = 65;
      const double at[] = {10 * unit, 10 * unit, 0}, x[] = {40 * unit, 0, 0}, y[] = {0, 40 * unit, 0};
      rd_addTextString(e, 1, 1, 0, &code, at, x, y, nullptr);
    });
    rd_popTransClip(view.view);
    const Picture picture = exportedPicture(view);
    int kept = 0, beyond = 0;
    for (int i = 0; i < 100 * 60; ++i)
      if (picture.pixels[size_t(i)] != paperColour) ++(i % 100 > 31 ? beyond : kept);
    EXPECT_GT(kept, 300) << unit;
    EXPECT_EQ(beyond, 0) << unit;
  }
}

// However they are tilted, and whichever is painted first.
TEST(Text, LiesOnFacesInItsPlane) {
  constexpr double up[] = {0, 0, 1}, square[] = {-60, -60, 0, 60, -60, 0, 60, 60, 0, -60, 60, 0}, origin[] = {0, 0};
  constexpr double x[] = {7, 2, 0}, y[] = {-2, 7, 0};
  std::vector<uint16_t> codes;
  std::vector<double> places;
  for (int i = 0; i < 64; ++i)
    codes.push_back(65), places.insert(places.end(), {i % 8 * 9 - 35.0, i / 8 * 9 - 35.0, 0});
  for (const double height : {20.0, 90.0, 300.0})
    for (const bool deep : {false, true}) {
      double dark[2];
      for (const bool onFace : {false, true}) {
        TextView view;
        const double eye[] = {30, -150, height}, ahead[] = {-30, 150, -height};
        rd_defineCamera(view.view, eye, ahead, up, -50, 50, -30, 30, 10, 1000, 150, deep);
        rd_viewSmooth(view.view, 0, 1);
        rd_setViewAttributes(view.view, rd_getViewAttributes(view.view) | 0x800);
        rd_addGlyphToFont(1, 65, origin, int32_t(ring.size()), ring.data(), 1);
        const auto addText = [&](RDElement* e) {
          rd_addTextString(e, 1, int32_t(codes.size()), 0, codes.data(), places.data(), x, y, nullptr);
        };
        view.element(rd_defineMatSymb(0, 0, 1, 0), addText);
        if (onFace)
          view.element(rd_defineMatSymb(0xFFFFFF, 0xFFFFFF, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, square, 1); });
        view.element(rd_defineMatSymb(0, 0, 1, 0), addText);
        const Picture picture = view.paint();
        dark[onFace] = 0;
        for (int v = 0; v < 60; ++v)
          for (int u = 0; u < 100; ++u) dark[onFace] += (picture.at(u, v) & 255) < 60;
      }
      EXPECT_GT(dark[0], 50) << height << ' ' << deep;
      EXPECT_GT(dark[1], dark[0] * 0.97) << height << ' ' << deep;
    }
}

// From left to right it sinks through a face, which it meets in pixel 1000.
TEST(Text, LettersLargerThanTheWindowAreWhole) {
  BoundView view(3000, 20);
  rd_deleteFonts();
  rd_viewSmooth(view.view, 0, 1);
  rd_setViewAttributes(view.view, rd_getViewAttributes(view.view) | 0x800);
  const std::vector<RDGlyphRecord> square = loop({{0, 0}, {1, 0}, {1, 1}, {0, 1}});
  const double origin[] = {0, 0}, place[] = {-1000, 100, -20}, x[] = {4000, 0, 40}, y[] = {0, -1000, 0};
  const double face[] = {0, 0, 0, 3000, 0, 0, 3000, 20, 0, 0, 20, 0};
  const uint16_t code = 65;
  rd_addGlyphToFont(1, code, origin, int32_t(square.size()), square.data(), 1);
  view.element(rd_defineMatSymb(0, 0, 1, 0),
               [&](RDElement* e) { rd_addTextString(e, 1, 1, 0, &code, place, x, y, nullptr); });
  view.element(rd_defineMatSymb(0xFFFFFF, 0xFFFFFF, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, face, 1); });
  const Picture picture = view.paint();
  const auto row = picture.pixels.begin() + 10 * 3000;
  EXPECT_NEAR(std::count_if(row, row + 1000, [](uint32_t p) { return (p & 255) < 60; }), 1000, 5);
  EXPECT_NEAR(std::count_if(row + 1000, row + 3000, [](uint32_t p) { return (p & 255) < 60; }), 0, 5);
}

TEST(Text, IsAsTranslucentAsLines) {
  TextView view;
  const RDMatSymb* const half = rd_defineMatSymb(0x800000FF, 0, 7, 0);
  const double line[] = {45, 30, 0, 95, 30, 0};
  view.glyph(65, loop({{0, 0}, {1, 0}, {1, 1}, {0, 1}}), 1);
  view.string({65}, 30, nullptr, 0, half);
  view.element(half, [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
  const Picture picture = view.paint();
  EXPECT_EQ(picture.at(25, 35), picture.at(70, 30));
  EXPECT_NEAR(int(picture.at(25, 35) & 255), 128, 20);
}

TEST(Text, UnderlinesRunBelowGlyphsAndGaps) {
  TextView view;
  rd_setViewAttributes(view.view, rd_getViewAttributes(view.view) | 4);
  view.glyph(65, ring, 1);
  const uint8_t flags[] = {1, 1, 0, 1};
  view.string({65, 66, 65, 66}, 22, flags);
  const Picture picture = view.paint();
  EXPECT_LT(picture.at(20, 54) & 255, 128u);  // soft, as the glyph is
  EXPECT_LT(picture.at(43, 54) & 255, 128u);
  EXPECT_EQ(picture.at(65, 54), white);
  EXPECT_LT(picture.at(94, 54) & 255, 128u);  // the last gap is as wide as the one before
}

// However large they are.
TEST(Text, UnderlinesLieInTheRegionThatIsPainted) {
  const uint8_t underlined[] = {1};
  BoundView view(400, 300);
  rd_deleteFonts();
  const auto bar = loop({{0, 0}, {0.5, 0}, {0.5, 0.7}, {0, 0.7}});
  const double origin[] = {0, 0}, place[] = {100, 220, 0}, x[] = {300, 0, 0}, y[] = {0, -300, 0};
  const uint16_t code = 65;
  rd_addGlyphToFont(1, code, origin, int32_t(bar.size()), bar.data(), 1);
  view.paint();
  rd_accumulateRegion(view.view, 1);
  view.element(rd_defineMatSymb(0, 0, 1, 0),
               [&](RDElement* e) { rd_addTextString(e, 1, 1, 0, &code, place, x, y, underlined); });
  rd_paint(view.view, 9, nullptr, nullptr, 0), rd_paintLast(view.view, 9, nullptr, nullptr);
  double corner[2], size[2];
  ASSERT_TRUE(rd_haveRegion(view.view, corner, size));
  const Picture picture = view.picture();
  int below = 0, outside = 0;
  for (int v = 0; v < 300; ++v)
    for (int u = 0; u < 400; ++u) {
      if (picture.at(u, v) == white) continue;
      below += v > 225;
      outside += u < corner[0] || v < corner[1] || u >= corner[0] + size[0] || v >= corner[1] + size[1];
    }
  EXPECT_GT(below, 100);
  EXPECT_EQ(outside, 0);
}

TEST(Text, IsFoundInTheMiddleOfItsUnderline) {
  for (const double height : {12.0, 30.0, 200.0}) {
    TextView view;
    rd_setViewAttributes(view.view, rd_getViewAttributes(view.view) | 0x10);
    view.glyph(65, loop({{0, 0}, {0.3, 0}, {0.3, 0.1}, {0, 0.1}}), 1);
    const uint8_t flags[] = {1};
    view.string({65}, height, flags);
    view.paint();
    const double point[] = {10 + 0.15 * height, 50 + 0.1875 * height};
    rd_bookmark(view.view, 0, 0);
    EXPECT_EQ(rd_locate(view.view, point, 1, 0, nullptr, nullptr) != 0, point[1] < 60) << height;
    rd_bookmark(view.view, 0, 1);
  }
}

TEST(Text, IsFoundWhereItsInkIs) {
  for (const int mode : {0, 1})
    for (const double height : {12.0, 40.0}) {
      TextView view;
      view.glyph(65, ring, mode);
      view.string({65, 65}, height);
      view.paint();
      const auto finds = [&](double x, double y) {
        const double point[] = {10 + x * height, 50 - y * height};
        rd_bookmark(view.view, 0, 0);
        const bool found = rd_locate(view.view, point, 1, 0, nullptr, nullptr);
        rd_bookmark(view.view, 0, 1);
        return found;
      };
      EXPECT_TRUE(finds(0, 0.5)) << mode << ' ' << height;
      EXPECT_TRUE(finds(1.25, 0.5)) << mode << ' ' << height;
      EXPECT_EQ(finds(0.125, 0.125), mode || height < 20) << height;
      EXPECT_FALSE(finds(0.5, 0.5)) << mode << ' ' << height;
      EXPECT_FALSE(finds(0.5, 1.3)) << mode << ' ' << height;
    }
}

TEST(Text, KeepsItsGlyphsWhenFontsAreDeleted) {
  TextView view;
  view.glyph(65, ring, 1);
  view.string({65}, 24);
  const Picture before = view.paint();
  rd_deleteFonts();
  EXPECT_EQ(rd_haveGlyphInFont(1, 65), 0);
  view.glyph(65, {}, 0);
  EXPECT_EQ(rd_haveGlyphInFont(1, 65), 1);
  EXPECT_TRUE(samePicture(view.paint(), before));
  rd_resetCache(view.cache);
  EXPECT_EQ(view.paint().count(white), 6000u);
}

// A host that shows one drawing after the other, each with its own fonts, may keep its notes on them in one cache.
TEST(Text, DeletedFontsGoWithTheirLastText) {
  TextView view;
  std::weak_ptr<GlyphStore> fonts[3];
  for (int i = 0; i < 3; ++i) {
    view.glyph(65, ring, 1);
    RDElement* const note = view.string({65}, 24);
    fonts[i] = glyphStore();
    rd_deleteFonts();
    if (i == 0) rd_deleteElement(note);
  }
  EXPECT_TRUE(fonts[0].expired());
  EXPECT_FALSE(fonts[1].expired() || fonts[2].expired());
  EXPECT_EQ(view.paint().at(12, 40), 0xFF0000u);
}

namespace {

struct Exported {
  int strings = 0, answer = 0;
  ptrdiff_t areas = 0;
  uint32_t colour = 0;
  int32_t font = 0;
  uint16_t codes[3] = {};
  float point[2], x[2], y[2];
} exported;

}  // namespace

TEST(Text, IsExportedToAHostThatDrawsItOrAsPaths) {
  const auto text = [](int32_t font, const uint16_t*, int32_t, const uint16_t* codes, const float* points,
                       const float* xs, const float* ys, const uint8_t*, int32_t) {
    ++exported.strings;
    exported.font = font;
    std::copy_n(codes, 3, exported.codes);
    std::copy_n(points, 2, exported.point), std::copy_n(xs, 2, exported.x), std::copy_n(ys, 2, exported.y);
    return exported.answer;
  };
  const auto path = [](int32_t n, const uint8_t* ops, const float*, int32_t) {
    exported.areas += std::count(ops, ops + n, 'h');
  };
  const auto symbology = [](uint32_t line, uint32_t, int32_t, uint32_t, int32_t, int32_t) { exported.colour = line; };
  for (const int answer : {0, 1}) {
    TextView view;
    exported = {};
    exported.answer = answer;
    view.glyph(65, ring, 1);
    rd_addGlyphToFont(1, ' ', nullptr, 0, nullptr, 1);
    const uint8_t underlined[] = {1, 0, 0};
    view.element(rd_defineMatSymb(0x0000FF, 0, 1, 0), [&](RDElement* e) {
      const uint16_t codes[] = {65, 66, ' '};
      const double here[] = {10, 40, 0, 34, 40, 0, 58, 40, 0}, beside[] = {5010, 40, 0, 5034, 40, 0, 5058, 40, 0},
                   x[] = {24, 0, 0}, y[] = {0, -24, 0};
      for (const double* places : {here, beside}) rd_addTextString(e, 1, 3, 0, codes, places, x, y, underlined);
    });
    rd_assignPlot(view.view, 100, 60, 0, 0, 0, 0, 0, 0, 1, 100, 60, nullptr);
    rd_paintExportPlot2(view.view, 0, nullptr, nullptr, symbology, path, path, nullptr, nullptr, text, nullptr,
                        nullptr);
    EXPECT_EQ(exported.strings, 1);
    EXPECT_EQ(exported.font, 1);
    EXPECT_EQ(exported.codes[0], 65);
    EXPECT_EQ(exported.codes[1], 0) << "has no glyph";
    EXPECT_EQ(exported.codes[2], ' ') << "has an empty one";
    EXPECT_NEAR(exported.point[0], 10, 0.01);
    EXPECT_NEAR(exported.x[0], 24, 0.01);
    EXPECT_NEAR(exported.y[1], 24, 0.01);
    EXPECT_EQ(exported.areas, answer ? 2 : 0);
    EXPECT_EQ(exported.colour, 0x0000FFu);
  }
}

// A host would put them upside down into the sky.
TEST(Text, WithCharactersBehindTheEyeIsExportedAsPaths) {
  const double eye[] = {0, 0, 5}, ahead[] = {0, 1, 0}, up[] = {0, 0, 1};
  for (const double last : {20, -20}) {
    TextView view;
    exported = {};
    view.glyph(65, ring, 1);
    rd_defineCamera(view.view, eye, ahead, up, -5, 5, -3, 3, 1, 1000, 5, 1);
    view.element(rd_defineMatSymb(0x0000FF, 0, 1, 0), [&](RDElement* e) {
      const uint16_t codes[] = {65, 65, 65};
      const double places[] = {0, 60, 0, 0, 40, 0, 0, last, 0}, x[] = {3, 0, 0}, y[] = {0, 3, 0};
      rd_addTextString(e, 1, 3, 0, codes, places, x, y, nullptr);
    });
    rd_assignPlot(view.view, 100, 60, 0, 0, 0, 0, 0, 0, 1, 100, 60, nullptr);
    rd_paintExportPlot2(
        view.view, 0, nullptr, nullptr, nullptr, nullptr,
        [](int32_t n, const uint8_t* ops, const float*, int32_t) { exported.areas += std::count(ops, ops + n, 'h'); },
        nullptr, nullptr,
        [](int32_t, const uint16_t*, int32_t, const uint16_t*, const float*, const float*, const float*, const uint8_t*,
           int32_t) { return ++exported.strings, 0; },
        nullptr, nullptr);
    EXPECT_EQ(exported.strings, last > 0 ? 1 : 0);
    EXPECT_EQ(exported.areas, last > 0 ? 0 : 2);
  }
}

// Who stands on a letter sees of it what he would see of a square in its place, whichever way he looks.
TEST(Text, IsSeenUpToTheFeetOfWhoStandsOnIt) {
  const double eye[] = {0, 0, 2}, up[] = {0, 0, 1}, square[] = {-5, -5, 0, 5, -5, 0, 5, 5, 0, -5, 5, 0};
  const double x[] = {10, 0, 0}, y[] = {0, 10, 0};
  const uint16_t code = 65;
  for (const double aside : {0.0, 0.4, 0.9}) {
    const double ahead[] = {aside, 1, -0.5};
    double seen[2];
    for (const bool isLetter : {false, true}) {
      TextView view;
      view.glyph(code, loop({{0, 0}, {1, 0}, {1, 1}, {0, 1}}), 1);
      rd_defineCamera(view.view, eye, ahead, up, -1, 1, -0.6, 0.6, 0.1, 100, 1, 1);
      view.element(rd_defineMatSymb(0x0000FF, 0x0000FF, 1, 0), [&](RDElement* e) {
        isLetter ? rd_addTextString(e, 1, 1, 0, &code, square, x, y, nullptr) : rd_addShape(e, 4, square, 1);
      });
      seen[isLetter] = ink(view.paint());
    }
    EXPECT_NEAR(seen[1], seen[0], seen[0] * 0.05) << aside;
  }
}

TEST(Text, BadInputAddsNothing) {
  TextView view;
  const double nan[] = {NAN, 0, 0}, zero[] = {0, 0, 0}, x[] = {9, 0, 0}, y[] = {0, -9, 0};
  const uint16_t codes[] = {65, 65};
  auto broken = ring;
  broken[2].x = INFINITY;
  view.glyph(65, ring, 1);
  view.glyph(66, broken, 1);
  rd_addGlyphToFont(1, 67, nullptr, -5, nullptr, 1);
  view.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) {
    rd_addTextString(nullptr, 1, 1, 0, codes, zero, x, y, nullptr);
    rd_addTextString(e, 1, -1, 0, codes, zero, x, y, nullptr);
    rd_addTextString(e, 1, 1, 0, nullptr, zero, x, y, nullptr);
    rd_addTextString(e, 1, 1, 0, codes, nan, x, y, nullptr);
    rd_addTextString(e, 1, 1, 0, codes, zero, x, nan, nullptr);
    rd_addTextString(e, 1, 1, 0, codes, zero, x, zero, nullptr);
    rd_addTextString(e, 1, 0, 0, codes, nullptr, nullptr, nullptr, nullptr);
  });
  EXPECT_EQ(view.paint().count(white), 6000u);
}

TEST(Text, TakesAnyInput) {
  expectAnyInputIsHarmless([](AnyInput& in, RDElement* e) {
    const double origin[] = {0, 0};
    const uint32_t font = uint32_t(in.below(3));
    std::vector<RDGlyphRecord> records(size_t(in.below(20)));
    constexpr uint32_t kinds[] = {0, 1, 0x110, 0x120, 0x130, 0x111, 0x200, 0x210, 0x211, 0x40000000, 0x80000000};
    for (RDGlyphRecord& r : records)
      r = {in.number() / 50,
           in.number() / 50,
           0,
           in.below(9) ? 1 : in.number(),
           0,
           kinds[in.below(std::size(kinds))],
           {}};
    rd_addGlyphToFont(font, uint16_t(in.below(5)), origin, int32_t(records.size()), records.data(), in.below(3));
    std::vector<uint32_t> buffer(size_t(in.below(40)));
    for (uint32_t& word : buffer) word = in.below(2) ? uint32_t(in.below(90)) : in.random();
    rd_addTTGlyphToFont(font, uint16_t(in.below(5)), origin, int32_t(4 * buffer.size()), buffer.data(),
                        in.below(4) * 20000, in.below(2));
    const int n = in.below(6);
    std::vector<uint16_t> codes(size_t(n) + 1);
    for (uint16_t& code : codes) code = uint16_t(in.below(6));
    const auto places = in.numbers(3 * n), x = in.numbers(3 * n), y = in.numbers(3 * n);
    const std::vector<uint8_t> flags(size_t(n) + 1, 1);
    (in.below(2) ? rd_addTextString : rd_addTextString2d)(e, font, n, in.below(2), codes.data(), places.data(),
                                                          x.data(), y.data(), in.below(2) ? flags.data() : nullptr);
    if (in.below(20) == 0) rd_deleteFonts();
  });
}
