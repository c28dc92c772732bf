#include <gtest/gtest.h>

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <limits>
#include <vector>

#include "base/vec.h"
#include "tests/geometry/shapes/drawn_pieces.h"
#include "tests/support/bound_view.h"

namespace {

constexpr uint32_t line = 0x0000C0, fill = 0xFFC080;  // as the host gives them: red in the low byte
constexpr uint32_t lineSeen = 0xC00000, fillSeen = 0x80C0FF;

Outline star(size_t corners) {
  Outline points;
  for (size_t i = 0; i < corners; ++i) {
    const double a = 2 * M_PI * double(i) / double(corners), r = i % 2 ? 20 : 45;
    points.push_back({50 + r * std::cos(a), 50 + r * std::sin(a)});
  }
  return points;
}

RDElement* addShape(BoundView& view, const Outline& outline, bool flat, uint16_t fillWord = 1, double slope = 0,
                    const double* transform = nullptr) {
  std::vector<double> xyz;
  for (const Vec2d p : outline) xyz.insert(xyz.end(), {p.x, p.y, slope * (p.x + 0.7 * p.y)});
  RDElement* e = flat ? rd_beginElement2d(view.cache, view.nextId++, transform, 0)
                      : rd_beginElement(view.cache, view.nextId++, transform);
  rd_setElemMatSymb(e, rd_defineMatSymb(line, fill, 1, 0));
  if (flat)
    rd_addShape2d(e, int32_t(outline.size()), &outline[0].x, fillWord);
  else
    rd_addShape(e, int32_t(outline.size()), xyz.data(), fillWord);
  return rd_endElement(e) ? e : nullptr;
}

TEST(Shape, FillsWhatItsCornersEnclose) {
  const Outline shapes[] = {{{20, 20}, {80, 20}, {80, 80}, {20, 80}},
                            {{20, 20}, {80, 20}, {80, 40}, {40, 40}, {40, 80}, {20, 80}},
                            {{20, 20}, {80, 80}, {80, 20}, {20, 80}},
                            star(100)};
  for (const Outline& shape : shapes)
    for (const bool backwards : {false, true})
      for (const auto& [flat, slope] : {std::pair(true, 0.0), {false, 0.0}, {false, 0.13}}) {
        Outline outline = shape;
        if (backwards) std::reverse(outline.begin(), outline.end());
        BoundView view(100, 100);
        rd_assignElementToView(view.view, addShape(view, outline, flat, 1, slope), 0);
        const Picture picture = view.paint();
        size_t wrong = 0;
        for (int y = 0; y < 100; ++y)
          for (int x = 0; x < 100; ++x) {
            const Vec2d p{double(x), double(y)};
            if (distanceTo({outline}, p) > 1)
              wrong += picture.at(x, y) != (encloses({outline}, p) ? fillSeen : 0xFFFFFF);
          }
        EXPECT_EQ(wrong, 0u) << outline.size() << " corners, backwards " << backwards << ", 2-D " << flat << ", slope "
                             << slope;
      }
}

// What is nothing beside the host's numbers may be much beside the shape.
TEST(Shape, KeepsSmallStepsWhereItsElementScalesItDown) {
  constexpr double k = 1e-5, toPixels[] = {k, 0, 0, 0, 0, k, 0, 0, 0, 0, k, 0};
  Outline corners = {{10, 10}, {90, 10}, {90, 50}, {50, 50}, {50, 56}, {10, 56}};
  for (Vec2d& p : corners) p = p * (1 / k);
  for (const bool flat : {false, true}) {
    BoundView view(100, 100);
    rd_assignElementToView(view.view, addShape(view, corners, flat, 1, 0, toPixels), 0);
    const Picture picture = view.paint();
    EXPECT_EQ(picture.at(30, 53), fillSeen) << flat;
    EXPECT_EQ(picture.at(70, 53), 0xFFFFFFu) << flat;
  }
}

// Where a view paints in order, the outline is mixed with its own fill too, not with the paper.
TEST(Shape, HasNoPaperBetweenFillAndOutline) {
  const Outline corners = {{20.3, 20.1}, {80.2, 31.7}, {71, 78}, {30.4, 66.6}};
  for (const uint32_t attributes : {0, 1, 0x200}) {
    BoundView view(100, 100);
    const double p0[] = {0, 0, -10}, p1[] = {100, 0, -10}, p2[] = {0, 100, -10}, near[] = {0, 0, 10};
    rd_defineFrustum2d(view.view, p0, p1, p2, near);
    rd_setDispListAttributes(view.view, attributes);
    rd_assignElementToView(view.view, addShape(view, corners, true), 0);
    const Picture picture = view.paint();
    size_t pale = 0;
    for (int y = 0; y < 100; ++y)
      for (int x = 0; x < 100; ++x) {
        const Vec2d p{x + 0.5, 99.5 - y};
        const uint32_t c = picture.at(x, y);
        pale += encloses({corners}, p) && distanceTo({corners}, p) > 0.6 && std::min(c >> 8 & 255, c >> 16) > 0xC8;
      }
    EXPECT_LT(pale, 3u) << attributes;
  }
}

TEST(Shape, WithoutFillIsAnOutlineInWireframeDisplay) {
  BoundView view(100, 100);
  rd_assignElementToView(view.view, addShape(view, {{20, 20}, {80, 20}, {80, 80}, {20, 80}}, false, 0), 0);
  const Picture picture = view.paint();
  EXPECT_EQ(picture.at(50, 20), lineSeen);
  EXPECT_EQ(picture.at(20, 50), lineSeen);
  EXPECT_EQ(picture.at(50, 50), 0xFFFFFFu);
  EXPECT_EQ(picture.count(fillSeen), 0u);
}

// Behind nearer glass, where no fill is seen that would bring it.
TEST(Shape, TransparentStripsHaveTheirOutlineAlsoWhenTheyAreDrawnAtOnce) {
  const double strip[] = {20, 20, 0, 80, 20, 0, 20, 80, 0, 80, 80, 0};
  const double nearer[] = {10, 10, -0.5, 90, 10, -0.5, 10, 90, -0.5, 90, 90, -0.5};
  const RDMatSymb* const glass = rd_defineMatSymb(line, 0x80000000 | fill, 1, 0);
  Picture pictures[2];
  for (const bool atOnce : {false, true}) {
    BoundView view(100, 100);
    const auto element = [&](const double* points) {
      RDElement* const e = rd_beginElement(view.cache, view.nextId++, nullptr);
      rd_setElemMatSymb(e, glass), rd_addTriStrip(e, 4, points), rd_endElement(e);
      return e;
    };
    rdi_beginPaint(view.view, 9, nullptr, nullptr, 1);
    rd_setViewMatSymb(view.view, glass, 0);
    atOnce ? rdi_displayTriStrip(view.view, nullptr, 4, strip) : rdi_displayElement(view.view, element(strip));
    rdi_displayElement(view.view, element(nearer));
    rdi_showTransparent(view.view);
    rdi_endPaint(view.view);
    pictures[atOnce] = view.picture();
  }
  EXPECT_NE(pictures[0].at(50, 20), pictures[0].at(50, 50)) << "the outline";
  EXPECT_TRUE(samePicture(pictures[1], pictures[0]));
}

TEST(Shape, BadInputAddsNothingAndTheElementStillCloses) {
  constexpr double nan = std::numeric_limits<double>::quiet_NaN();
  BoundView view(100, 100);
  const double bad[][9] = {{nan, 0, 0, 1, 0, 0, 1, 1, 0},
                           {0, 0, 0, 1, 0, 0, 1, INFINITY, 0},
                           {0, 0, 0, 1e300, 0, 0, 1, 1, 0},
                           {5, 5, 5, 5, 5, 5, 5, 5, 5}};
  RDElement* e = rd_beginElement(view.cache, 1, nullptr);
  for (const auto& points : bad) rd_addShape(e, 3, points, 1);
  rd_addShape(e, 0, bad[0], 1), rd_addShape(e, -1, bad[0], 1), rd_addShape(e, 3, nullptr, 1);
  rd_addShape(nullptr, 3, bad[0], 1);
  EXPECT_EQ(rd_endElement(e), 0);
  // What was refused has not become the origin.
  rd_assignElementToView(view.view, addShape(view, {{20, 20}, {80, 20}, {80, 80}, {20, 80}}, false), 0);
  EXPECT_EQ(view.paint().at(50, 50), fillSeen);
}

TEST(Shape, WhatLeavesItsPlaneIsAnOutline) {
  BoundView view(100, 100);
  const double twisted[] = {10, 10, 0, 90, 10, 0, 90, 90, 60, 10, 90, 0};
  view.element(rd_defineMatSymb(line, fill, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, twisted, 1); });
  const Picture picture = view.paint();
  EXPECT_EQ(picture.count(fillSeen), 0u);
  EXPECT_EQ(picture.at(50, 10), lineSeen);
}

}  // namespace
