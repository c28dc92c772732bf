#include <gtest/gtest.h>

#include "displaylist/element.h"
#include "system/settings.h"
#include "tests/geometry/shapes/drawn_pieces.h"
#include "tests/support/bound_view.h"

namespace {

constexpr uint32_t line = 0x0000C0, fill = 0xFFC080;  // as the host gives them: red in the low byte
constexpr uint32_t paper = 0xFFFFFF;

struct Case {
  const char* name;
  std::vector<std::vector<DrawnPiece>> loops;  // with a disconnect between them
};

const std::vector<Case>& cases() {
  using P = DrawnPiece;
  static const std::vector<Case> all = {
      {"eight", {{{{{10, 10}, {90, 90}, {90, 10}, {10, 90}, {10, 10}}}}}},
      {"plate with holes",
       {{{{{10, 10}, {90, 10}, {90, 90}, {10, 90}, {10, 10}}}},
        {P::circle({32, 50}, 15)},
        {P::circle({68, 50}, 15, true)}}},
      {"slot",
       {{P::arc({70, 50}, {20, 20}, M_PI / 2, -M_PI),
         {{{70, 30}, {30, 30}}},
         P::arc({30, 50}, {20, 20}, -M_PI / 2, -M_PI),
         {{{30, 70}, {70, 70}}}}}},
      {"quarters",
       {{P::arc({50, 50}, {40, 25}, 0, M_PI / 2), P::arc({50, 50}, {40, 25}, M_PI / 2, M_PI / 2),
         P::arc({50, 50}, {40, 25}, M_PI, M_PI / 2), P::arc({50, 50}, {40, 25}, M_PI * 3 / 2, M_PI / 2)}}},
      {"bite", {{P::arc({90, 90}, {50, 50}, M_PI, M_PI / 2), {{{90, 40}, {90, 10}, {10, 10}, {10, 90}, {40, 90}}}}}},
      {"crossing circles", {{P::circle({38, 50}, 25)}, {P::circle({62, 50}, 25)}}},
  };
  return all;
}

RDElement* addComplex(BoundView& view, const Case& given, bool flat, uint32_t fillWord) {
  RDElement* e = flat ? rd_beginElement2d(view.cache, view.nextId++, nullptr, 0)
                      : rd_beginElement(view.cache, view.nextId++, nullptr);
  rd_setElemMatSymb(e, rd_defineMatSymb(line, fill, 1, 0));
  rd_beginComplexShape(e, fillWord);
  for (const std::vector<DrawnPiece>& loop : given.loops) {
    for (const DrawnPiece& piece : loop) piece.addTo(e, flat);
    rd_addDisconnect(e);
  }
  rd_endComplex(e);
  EXPECT_EQ(rd_endElement(e), 1);
  rd_assignElementToView(view.view, e, 0);
  return e;
}

TEST(ComplexShape, FillsWhatAnOddNumberOfLoopsEncloses) {
  for (const Case& c : cases()) {
    std::vector<Outline> loops;
    for (const std::vector<DrawnPiece>& loop : c.loops) {
      Outline& points = loops.emplace_back();
      for (const DrawnPiece& piece : loop)
        for (const Vec2d p : piece.points()) points.push_back(p);
    }
    for (const bool flat : {false, true})
      for (const bool shaded : {false, true}) {
        BoundView view(100, 100);
        if (shaded) rd_viewSmooth(view.view, 0, 1);
        addComplex(view, c, flat, 1);
        const Picture picture = view.paint();
        size_t wrong = 0, bare = 0;
        for (int y = 0; y < 100; ++y)
          for (int x = 0; x < 100; ++x) {
            const Vec2d p{double(x), double(y)};
            const double away = distanceTo(loops, p);
            const bool seen = picture.at(x, y) != paper;
            if (away > 1) wrong += seen != encloses(loops, p);
            if (shaded && away < 0.3) bare += !seen;  // the outline runs here
          }
        EXPECT_EQ(wrong, 0u) << c.name << ", 2-D " << flat << ", shaded " << shaded;
        EXPECT_EQ(bare, 0u) << c.name << ", 2-D " << flat;
      }
  }
}

TEST(ComplexShape, FillsAboveOneAreTheUnionOfLoopsThatCross) {
  BoundView view(100, 100);
  addComplex(view, cases().back(), false, 2);
  EXPECT_NE(view.paint().at(50, 50), paper);
}

TEST(ComplexShape, WhatEnclosesNothingIsALine) {
  BoundView view(100, 100);
  view.element(rd_defineMatSymb(line, fill, 1, 0), [](RDElement* e) {
    rd_beginComplexShape(e, 1);
    DrawnPiece{{{10, 50}, {50, 50}, {90, 50}}}.addTo(e, false);
    rd_endComplex(e);
    rd_beginComplexString(e);
    DrawnPiece{{{10, 20}, {50, 20}}}.addTo(e, false);
    DrawnPiece::arc({50, 30}, {10, 10}, -M_PI / 2, M_PI).addTo(e, false);
    rd_endComplex(e);
  });
  const Picture picture = view.paint();
  for (const Vec2d p : {Vec2d{30, 50}, {70, 50}, {30, 20}, {60, 30}}) EXPECT_NE(picture.at(int(p.x), int(p.y)), paper);
  EXPECT_EQ(picture.at(45, 35), paper);
}

TEST(ComplexShape, KeepsIslandsApart) {
  using Island = std::vector<double>;
  const Island islet = {50, 60, 0, 52, 60, 0, 50, 60, 0};  // thinned maps have them, alone or among others
  const std::vector<std::vector<Island>> maps = {
      {islet, {10, 10, 0, 30, 10, 0, 30, 90, 0, 10, 90, 0}, {70, 10, 0, 90, 10, 0, 90, 90, 0, 70, 90, 0}},
      {islet, {10, 30, 0, 30, 30, 0, 40, 30, 0}, {60, 70, 0, 70, 70, 0, 90, 70, 0}}};
  for (const std::vector<Island>& islands : maps) {
    BoundView view(100, 100);
    view.element(rd_defineMatSymb(fill, fill, 1, 0), [&](RDElement* e) {
      rd_beginComplexShape(e, 1);
      for (const Island& island : islands) rd_addShape(e, int(island.size() / 3), island.data(), 1);
      rd_endComplex(e);
    });
    const Picture picture = view.paint();
    for (int y = 0; y < 100; ++y) EXPECT_EQ(picture.at(45, y), paper) << y;
    for (const Vec2d p : {Vec2d{20, 30}, {80, 70}}) EXPECT_NE(picture.at(int(p.x), int(p.y)), paper);
  }
}

TEST(ComplexShape, KeepsItsElementAsItIs) {
  BoundView view(100, 100);
  RDElement* e = rd_beginElement(view.cache, 1, nullptr);
  rd_setElemMatSymb(e, rd_defineMatSymb(line, fill, 1, 0));
  rd_endComplex(e), rd_addDisconnect(e);  // nothing is open
  rd_beginComplexShape(e, 1);
  rd_beginComplexString(e);  // nor can another one be opened
  const double moved[] = {1, 0, 0, 50, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}, point[] = {0, 0, 0};
  rd_setPlacementTransform(e, moved);
  rd_setElemMatSymb(e, rd_defineMatSymb(0, 0, 1, 0));
  rd_addPoints(e, 1, point, nullptr);
  DrawnPiece::circle({30, 50}, 20).addTo(e, false);
  EXPECT_EQ(rd_endElement(e), 0);
  rd_endComplex(e);
  EXPECT_EQ(rd_endElement(e), 1);
  rd_assignElementToView(view.view, e, 0);
  const Picture picture = view.paint();
  EXPECT_EQ(picture.at(30, 50), 0x80C0FFu);
  EXPECT_EQ(picture.at(0, 0), paper);

  RDElement* unfinished = rd_beginElement(view.cache, 2, nullptr);
  rd_beginComplexShape(unfinished, 1);
  rd_deleteElement(unfinished);
  EXPECT_EQ(rd_endElement(unfinished), 0);
}

// Hosts that ask for it get outlines mended that they converted from quadratic curves.
TEST(ComplexShape, MendsCubicsOfCompatibleHosts) {
  constexpr double a = 200 / 3.0;  // the same curve as a quadratic one with its pole at (50, -20)
  const struct {
    const char* name;
    std::array<Vec2d, 4> poles;
    Vec2d inside;        // of the curve as it is given
    bool stays, united;  // ... and of the mended one, by the shape's fill word: 1 and 2
  } cubics[] = {
      {"plain", {{{90, 80}, {80, 20}, {20, 20}, {10, 80}}}, {50, 45}, true, false},
      {"elevated", {{{90, 80}, {90 - a * 0.4, 80 - a}, {10 + a * 0.4, 80 - a}, {10, 80}}}, {50, 45}, true, true},
      {"parallel ends", {{{90, 80}, {90, 20}, {10, 20}, {10, 80}}}, {50, 45}, true, true},
      {"doubles back", {{{90, 80}, {99, 0}, {1, 0}, {10, 80}}}, {50, 45}, false, true},
      {"comes back", {{{50, 80}, {0, 10}, {99, 10}, {50, 80}}}, {50, 40}, false, false},
  };
  for (const bool compatible : {false, true}) {
    if (compatible) setCompatible();
    for (const auto& c : cubics)
      for (const uint32_t fillWord : {1u, 2u}) {
        BoundView view(100, 100);
        RDElement* e = rd_beginElement2d(view.cache, 1, nullptr, 0);
        rd_setElemMatSymb(e, rd_defineMatSymb(line, fill, 1, 0));
        rd_beginComplexShape(e, fillWord);
        rd_addBezier2d(e, 4, 4, &c.poles[0].x, nullptr, 0);
        const Vec2d closing[] = {c.poles[3], c.poles[0]};
        rd_addLineStrip2d(e, 2, &closing[0].x);
        rd_endComplex(e);
        rd_endElement(e);
        rd_assignElementToView(view.view, e, 0);
        const bool seen = view.paint().at(int(c.inside.x), int(c.inside.y)) != paper;
        EXPECT_EQ(seen, !compatible || (fillWord == 1 ? c.stays : c.united)) << c.name << ' ' << fillWord;
      }
  }
}

// Everything that is no outline is left out while a shape is begun.
TEST(ComplexShape, TakesOutlinesOnly) {
  BoundView view(100, 100);
  const double p[] = {10, 10, 0, 90, 10, 0, 90, 90, 0, 10, 90, 0}, up[] = {0, 0, 1}, x[] = {1, 0, 0}, y[] = {0, 1, 0};
  const double normals[] = {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1};
  const float colours[12] = {};
  const int32_t indices[] = {1, 2, 3, 1, 3, 4};
  const uint16_t code = 65;
  const uint32_t texel = ~0u, textures[] = {1};
  rd_defineTexture(1, nullptr, 1, 1, 0, 0, &texel);
  const RDMatSymb* const symbology = rd_defineMatSymb(line, fill, 1, 0);
  const auto addAll = [&](RDElement* e) {
    rd_addIndexedPolys(e, 3, 6, indices, indices, indices, p, normals, nullptr, nullptr, 0);
    rd_addIndexPolys(e, 3, 6, indices, nullptr, nullptr, p, nullptr, nullptr, nullptr);
    rd_addPolys(e, 4, 0, nullptr, 4, p, nullptr, nullptr, nullptr);
    rd_addQuadMesh(e, 2, 4, p, nullptr, nullptr);
    rd_addIlluminatedTriMesh(e, 6, indices, indices, nullptr, p, colours, nullptr, 0);
    rd_addColorFillTriMesh(e, 6, indices, indices, p, colours);
    rd_addTriStrip(e, 4, p);
    rd_addPoints(e, 4, p, nullptr);
    rd_addTextString(e, 1, 1, 0, &code, p, x, y, nullptr);
    rd_addIcon(e, 1, 0, p, x);
    rd_addMosaic(e, 1, 1, textures, p);
    rd_addSphere(e, up, x, p, 40, nullptr, nullptr);
  };
  view.element(symbology, [&](RDElement* e) {
    rd_beginComplexShape(e, 1);
    addAll(e);
    EXPECT_EQ(e->geometry, nullptr);
    rd_endComplex(e);
    EXPECT_EQ(e->geometry, nullptr);
    addAll(e);
    EXPECT_NE(e->geometry, nullptr);
  });
}

}  // namespace
