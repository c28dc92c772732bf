// Wide lines as they are painted: what lies along them, and what is left of thin and of short ones.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "base/restore.h"
#include "base/vec.h"
#include "geometry/curves/line_stroker.h"
#include "tests/support/bound_view.h"
#include "tests/support/exported_picture.h"
#include "tests/support/probe.h"
#include "tests/support/recording_fx.h"

namespace {

// Segments shorter than the line is wide: the pieces of ribbon between them are twisted.
TEST(Dashes, OfTwistedRibbon) {
  const double corners[] = {23, 7, 0, 27, 20, 0, 33, 19, 0, 32, 7, 0};
  const float dashes[] = {4, 8, 1, 2};
  rd_defineLineDashLengths(1, 2, dashes);
  rd_defineLineFinishes(1, 0, 1, 0);
  for (int width = 4; width < 16; ++width) {
    BoundView bound;
    bound.element(rd_defineFullMatSymb(0, 0, width, 0, 0, 0, 0, nullptr, 1, 0),
                  [&](RDElement* e) { rd_addLineStrip(e, 4, corners); });
    const Picture picture = bound.paint();
    EXPECT_GT(picture.pixels.size() - picture.count(0xFFFFFF), size_t(8 * width));
  }
}

// There the corner takes a third of the line off one side of the ribbon, whose ends are slanted by as much.
TEST(Dashes, AreCutOnceWhereTheLineTurnsBack) {
  static constexpr int length = 20000;
  static size_t triangles;
  const float pairs[] = {8, 8};
  rd_defineLineDashLengths(18, 1, pairs), rd_defineLineFinishes(18, 0, 4, 2.1);
  for (const int width : {length / 4, length}) {
    BoundView bound(width, 46);
    bound.element(rd_defineMatSymbExt(0, 0, 9, 0, 0, 0, 0, 18, 0), [](RDElement* e) {
      addProbe(e, [](RDDrawContext& context) {
        const Vec3f line[] = {{0, 8, 0}, {length, 23, 0}, {0, 38, 0}};
        RecordingFx fx;
        const Restore painting(context.fx, &fx);
        strokeLineString(context, {3, line});
        triangles = 0;
        for (const RecordingFx::Call& call : fx.named("faces")) triangles += call.indices.size() / 3;
      });
    });
    bound.paint();
    const size_t dashes = 2 * size_t(width) / 16;
    EXPECT_GE(triangles, 2 * dashes) << width;
    EXPECT_LT(triangles, 5 * dashes) << width;
  }
}

size_t dashesInRow(const Picture& picture, int y) {
  size_t n = 0;
  for (int x = 0; x < picture.width; ++x) n += picture.at(x, y) < 0x808080 && picture.at(x - 1, y) > 0x808080;
  return n;
}

TEST(Dashes, GrowWithTheLine) {
  const double above[] = {0, 12, 0, 256, 12, 0}, below[] = {0, 36, 0, 256, 36, 0};
  const float pairs[] = {8, 8};
  rd_defineLineDashLengths(13, 1, pairs);
  BoundView bound(256);
  bound.element(rd_defineMatSymb(0, 0, 1, 0xFF00FF00), [&](RDElement* e) { rd_addLineStrip(e, 2, above); });
  bound.element(rd_defineMatSymbExt(0, 0, 1, 0, 0, 0, 0, 13, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, below); });
  for (const size_t scale : {1, 4}) {
    rd_setRasterLineScale(bound.view, double(scale));
    const Picture picture = bound.paint();
    EXPECT_EQ(dashesInRow(picture, 12), 16 / scale);
    EXPECT_EQ(dashesInRow(picture, 36), 16 / scale);
  }
}

TEST(Dashes, AreWholeWhereTheyBeginBeforeACorner) {
  const double line[] = {76, 60, 0, 150, 60, 0, 86, 124, 0};
  const float pairs[] = {40, 30};
  rd_defineLineDashLengths(16, 1, pairs);
  for (const int join : {1, 2, 4}) {  // bevelled, mitred, round
    rd_defineLineFinishes(16, 0, join, 2.1);
    BoundView bound(200, 200);
    bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 18, 18, 0, 16, 0),
                  [&](RDElement* e) { rd_addLineStrip(e, 3, line); });
    const Picture picture = bound.paint();
    for (int i = 0; i < 20; ++i) EXPECT_LT(picture.at(150 - i, 60 + i), 0x808080u) << join << ' ' << i;
  }
}

TEST(Dashes, EndOnceAtASlightTurn) {
  const double line[] = {20, 50, 0, 100, 50, 0, 180, 60, 0};
  for (const float length : {79.0f, 80.0f, 81.0f}) {
    const float pairs[] = {length, 200};
    rd_defineLineDashLengths(21, 1, pairs);
    BoundView bound(200, 110);
    bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 80, 80, 0, 21, 0),
                  [&](RDElement* e) { rd_addLineStrip(e, 3, line); });
    const Picture picture = bound.paint();
    for (int y = 12; y < 88; ++y) EXPECT_EQ(dashesInRow(picture, y), 1u) << length << ' ' << y;
  }
}

// The last dash ends where the first one begins.
TEST(Dashes, OfACircleLeaveNoCrackWhereItBegins) {
  const float pairs[] = {80, 20};
  const double centre[] = {100, 100, 0}, up[] = {0, 0, 1};
  rd_defineLineDashLengths(21, 1, pairs);
  BoundView bound(200, 200);
  bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 40, 40, 0, 21, 0),
                [&](RDElement* e) { rd_addCircle(e, centre, up, 70, 0); });
  const Picture picture = bound.paint();
  for (int x = 152; x < 188; ++x)
    for (int y = 95; y < 105; ++y) EXPECT_EQ(picture.at(x, y), 0u) << x << ' ' << y;
}

// A circle that a zoom makes smaller does not turn into a bar and back.
TEST(WideLines, OfSmallCirclesAreRound) {
  const double up[] = {0, 0, 1};
  for (const double radius : {1.1, 1.2, 1.3, 1.4, 1.6}) {
    const double centre[] = {50.3, 50.4, 0};
    BoundView bound(100, 100);
    bound.element(rd_defineMatSymb(0, 0, 9, 0), [&](RDElement* e) { rd_addCircle(e, centre, up, radius, 0); });
    const Picture picture = bound.paint();
    for (const int step : {-4, 4})
      EXPECT_TRUE(picture.at(50 + step, 50) == 0 && picture.at(50, 50 + step) == 0) << radius << ' ' << step;
  }
}

// In perspective, too, those with lengths in pixels lie on their line, wherever the view begins.
TEST(Dashes, MoveWithTheirLine) {
  const double line[] = {-500, 20, 0, 900, 20, -200}, poles[] = {-300, 60, 0, 50, 90, -200, 100, 20, 150, 500, 60, 0},
               centre[] = {60, 150, 0}, up[] = {0, 0, 1}, passing[] = {20, 100, -100, 180, 100, 3000};
  const float pairs[] = {12, 12};
  rd_defineLineDashLengths(17, 1, pairs), rd_defineLineFinishes(17, 0, 4, 2.1);
  BoundView bound(200, 200);
  bound.element(rd_defineMatSymbExt(0, 0, 8, 0, 0, 0, 0, 17, 0), [&](RDElement* e) {
    rd_addLineStrip(e, 2, line), rd_addBSpline(e, 4, 0, 4, 0, poles, nullptr, 0, nullptr);
    rd_addCircle(e, centre, up, 130, 0), rd_addLineStrip(e, 2, passing);
  });
  const auto look = [&](double pan) {  // to the side, by so many pixels wherever something lies
    const double eye[] = {100, 100, 300}, ahead[] = {0, 0, -1}, higher[] = {0, 1, 0};
    rd_defineCamera(bound.view, eye, ahead, higher, pan - 100, pan + 100, -100, 100, 10, 1000, 300, 1);
    return bound.paint();
  };
  const Picture whole = look(0);
  for (const int pan : {10, 57, 90}) {
    const Picture moved = look(pan);
    int others = 0;
    for (int y = 0; y < 200; ++y)
      for (int x = pan; x < 200; ++x)
        others += std::abs(int(whole.at(x, y) & 255) - int(moved.at(x - pan, y) & 255)) > 100;
    EXPECT_LT(others, 60) << pan;
  }
}

// Where two areas meet at their own angles.
TEST(Dashes, OfASharedEdgeLeaveItsGaps) {
  const double left[] = {20, 20, 0, 150, 40, 0, 150, 260, 0, 60, 200, 0},
               right[] = {150, 260, 0, 150, 40, 0, 270, 130, 0};
  for (const int width : {2, 5, 9}) {
    size_t ink[2];
    for (const bool dashed : {false, true}) {
      BoundView bound(300, 300);
      rd_viewRasterHLine(bound.view, 0, 0);
      bound.element(rd_defineMatSymb(0, 0xFFFFFF, width, dashed ? 0xFF00FF00 : 0),
                    [&](RDElement* e) { rd_addShape(e, 4, left, 1), rd_addShape(e, 3, right, 1); });
      const Picture picture = bound.paint();
      ink[dashed] = 0;
      for (int y = 60; y < 240; ++y) ink[dashed] += picture.at(150, 299 - y) == 0;
    }
    EXPECT_EQ(ink[0], 180u) << width;
    EXPECT_NEAR(double(ink[1]), 90, 6) << width;
  }
}

TEST(Dashes, OfHiddenEdgesHaveAScaleOfTheirOwn) {
  const double behind[] = {-9, 12, 2, 299, 12, 2, 299, 36, 2, -9, 36, 2};
  const double front[] = {-9, -9, 0, 299, -9, 0, 299, 99, 0, -9, 99, 0};
  BoundView bound(256);
  rd_viewRasterHLine(bound.view, 0, 0);
  rd_setEdgeStyle(bound.view, 0, 1, 0xFF00FF00, nullptr, 0);
  bound.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0),
                [&](RDElement* e) { rd_addShape(e, 4, behind, 1), rd_addShape(e, 4, front, 1); });
  for (const size_t scale : {1, 4}) {
    rd_setEdgePatternScale(bound.view, double(scale));
    EXPECT_NEAR(double(dashesInRow(bound.paint(), 12)), 16 / double(scale), 1);
  }
}

// A drawing that lies on the ground.
TEST(WorldWidth, IsNeverTooThinToBeSeenAtAnAngle) {
  const double eye[] = {0, -30, 8}, ahead[] = {0, 30, -8}, up[] = {0, 0, 1}, line[] = {-8, -1, 0, 8, 1, 0};
  for (const int perspective : {0, 1}) {
    BoundView bound(300, 200);
    rd_setViewAttributes(bound.view, rd_getViewAttributes(bound.view) | 8);
    rd_defineCamera(bound.view, eye, ahead, up, -12, 12, -8, 8, 1, 200, 31, perspective);
    bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 0.05, 0.05, 0, 0, 0),
                  [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
    const Picture picture = bound.paint();
    for (int x = 70; x < 230; ++x) {
      int ink = 0;
      for (int y = 0; y < picture.height; ++y) ink += picture.at(x, y) < 0xC0C0C0;
      ASSERT_GT(ink, 0) << x;
    }
  }
}

// A ramp, seen in a view that hardly looks down on it.
TEST(WorldWidth, ShowsHoweverLittleOneLooksDownOnIt) {
  const double up[] = {0, 0, 1}, ramp[] = {-50, -30, -20, 40, -30, -10, 40, 30, 0, -40, 30, 15, -40, -10, 25};
  for (const double pitch : {0.001, 0.003, 0.01}) {
    const double ahead[] = {0.65, 0.76, -pitch}, eye[] = {-78, -91.2, 120 * pitch};
    BoundView bound(160, 120);
    rd_defineCamera(bound.view, eye, ahead, up, -80, 80, -60, 60, 50, 190, 120, 0);
    bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 4, 4, 0, 0, 0), [&](RDElement* e) { rd_addLineStrip(e, 5, ramp); });
    const Picture picture = bound.paint();
    for (int y = 60 - 24; y < 60 + 19; ++y) {
      int ink = 0;
      for (int x = 0; x < 160; ++x) ink += picture.at(x, y) < 0xC0C0C0;
      EXPECT_GT(ink, 0) << pitch << ' ' << y;
    }
  }
}

// A handrail whose corners lie at the height of the eye, from where the plane of its ribbon is a line.
TEST(WorldWidth, StaysInItsPlaceAtTheHeightOfTheEye) {
  const double eye[] = {0, 0, 1.7}, ahead[] = {0, 1, 0}, up[] = {0, 0, 1};
  for (int step = -5; step <= 5; ++step) {
    const double high = 1.7 + step * 0.002, rail[] = {-4, 6, 0.5, -1, 5, high, 1.5, 7, high, 4, 5.5, 3};
    BoundView bound(200, 150);
    rd_defineCamera(bound.view, eye, ahead, up, -0.8, 0.8, -0.6, 0.6, 0.1, 200, 1, 1);
    bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 0.2, 0.2, 0, 0, 0),
                  [&](RDElement* e) { rd_addLineStrip(e, 4, rail); });
    const Picture picture = bound.paint();
    int beside = 0;  // it rises from the left to the middle, runs level, and rises to the right
    for (int y = 0; y < 150; ++y)
      for (int x = 0; x < 200; ++x) beside += (x < 110 ? y < 67 : y > 83) && picture.at(x, y) != 0xFFFFFF;
    EXPECT_EQ(beside, 0) << step;
  }
}

// Their joints take more off a segment than it is long.
TEST(Lines, AreWholeBetweenSharpCorners) {
  constexpr double half = 9.5;
  const std::vector<Vec2d> outlines[] = {{{39, 114}, {144, 49}, {81, 110}, {39, 114}},
                                         {{104, 57}, {90, 16}, {76, 80}, {21, 110}, {74, 28}, {104, 57}}};
  rd_defineLineFinishes(15, 0, 4, 0);
  for (const RDMatSymb* const looks :
       {rd_defineMatSymb(0, 0, 2 * half, 0), rd_defineMatSymbExt(0, 0, 2 * half, 0, 0, 0, 0, 15, 0)})
    for (const std::vector<Vec2d>& outline : outlines) {
      BoundView bound(160, 130);
      bound.element(looks, [&](RDElement* e) { rd_addLineStrip2d(e, int32_t(outline.size()), &outline[0].x); });
      const Picture picture = bound.paint();
      int missing = 0;
      for (size_t i = 1; i < outline.size(); ++i) {
        const Vec2d way = outline[i] - outline[i - 1], along = way * (1 / length(way)), across{-along.y, along.x};
        for (double at = 1; at < length(way) - 1; ++at)
          for (const double beside : {2 - half, 0.0, half - 2}) {
            const Vec2d p = outline[i - 1] + along * at + across * beside;
            missing += picture.at(int(p.x), int(p.y)) > 0x404040;
          }
      }
      EXPECT_EQ(missing, 0) << outline.size();
    }
}

// Whichever comes first: the soft edges of the nearer one hide nothing.
TEST(Lines, AreWholeWhereNearerOnesCross) {
  for (const int width : {1, 2, 4}) {
    Picture pictures[2];
    for (const bool nearFirst : {false, true}) {
      BoundView bound(160, 160);
      for (int i = 0; i < 40; ++i) {
        const double z = (nearFirst ? 39 - i : i) * 0.02, a = z * 120, x = 40 + std::fmod(z * 1850, 80),
                     y = 40 + std::fmod(z * 2650, 80), u = 160 * std::cos(a), v = 160 * std::sin(a);
        const double ends[] = {x - u, y - v, z, x + u, y + v, z};
        bound.element(rd_defineMatSymb(0, 0, width, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
      }
      pictures[nearFirst] = bound.paint();
    }
    int dark = 0, pale = 0;
    for (int i = 0; i < 160 * 160; ++i) {
      const int whole = int(pictures[0].pixels[size_t(i)] & 255), crossed = int(pictures[1].pixels[size_t(i)] & 255);
      dark += whole < 128, pale += whole < 128 && std::abs(crossed - whole) > 64;
    }
    EXPECT_GT(dark, 3000) << width;
    EXPECT_LT(pale, dark / 14) << width;
  }
}

// Where edges are drawn, a face hides nothing of a line in its plane, however far to the side that is wide.
TEST(Lines, AreWholeInTheirFaceWithFinishesAndDashes) {
  const float dashes[] = {12, 6};
  rd_defineLineFinishes(15, 4, 4, 1), rd_defineLineDashLengths(16, 1, dashes);
  const double floor[] = {-60, -40, 0, 60, -40, 0, 60, 40, 0, -60, 40, 0}, line[] = {-40, -5, 0, 0, 5, 0, 40, 0, 0};
  const double eye[] = {0, -200, 80}, ahead[] = {0, 1, -0.4}, up[] = {0, 0, 1};
  for (const bool perspective : {false, true})
    for (const int style : {15, 16}) {
      const auto inkOf = [&](bool onFloor) {
        BoundView bound(200, 120);
        rd_defineCamera(bound.view, eye, ahead, up, -80, 80, -48, 48, 10, 500, 215, perspective);
        rd_viewSmooth(bound.view, 0, 1);
        const auto addLine = [&](RDElement* e) { rd_addLineStrip(e, 3, line); };
        bound.element(rd_defineMatSymbExt(0x0000FF, 0, 14, 0, 0, 0, 0, style, 0), addLine);
        if (onFloor)
          bound.element(rd_defineMatSymb(0, 0x808080, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, floor, 1); });
        return bound.paint().count(0xFF0000);
      };
      const size_t alone = inkOf(false);
      EXPECT_GT(alone, 700u) << style;
      EXPECT_NEAR(double(inkOf(true)), double(alone), 8) << style << (perspective ? " in perspective" : "");
    }
}

// The box around a part of it, in its plane, reaches behind the eye.
TEST(Lines, AreWholeWithFinishesWhereTheirPlanePassesCloseToTheEye) {
  rd_defineLineFinishes(15, 4, 4, 1);
  const double eye[] = {0, 0, 0}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0}, start = 1, sweep = 2 * M_PI;
  const double centre[] = {43, -4, -237}, along[] = {-0.25, -0.94, -0.25}, across[] = {0.3, 0.17, -0.94};
  const auto inkWith = [&](int style) {
    BoundView bound(300, 240);
    rd_defineCamera(bound.view, eye, ahead, up, -150, 150, -120, 120, 25, 900, 300, 1);
    bound.element(rd_defineMatSymbExt(0, 0, 3, 0, 0, 0, 0, style, 0), [&](RDElement* e) {
      rd_addArcEllipse(e, centre, nullptr, along, across, 125, 147, &start, &sweep, 0);
    });
    const Picture picture = bound.paint();
    return picture.pixels.size() - picture.count(0xFFFFFF);
  };
  const size_t plain = inkWith(0);
  EXPECT_GT(plain, 1500u);
  EXPECT_GE(inkWith(15), plain);
}

// What is drawn along a line that has a cap but no join: chords of a curve part nowhere, corners do.
TEST(Lines, WithoutAJoinAreOpenAtCornersAlone) {
  rd_defineLineFinishes(15, 4, 0, 0);
  const double middle[] = {50, 50, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0},
               corner[] = {20, 120, 0, 80, 120, 0, 80, 180, 0};
  BoundView bound(100, 200);
  bound.element(rd_defineMatSymbExt(0, 0, 16, 0, 0, 0, 0, 15, 0),
                [&](RDElement* e) { rd_addArc(e, middle, x, y, 20, 40, 0.2, 5.9), rd_addLineStrip(e, 3, corner); });
  const Picture picture = bound.paint();
  for (double t = 0.3; t < 6; t += 0.01) {
    const Vec2d across =
        Vec2d{40 * std::cos(t), 20 * std::sin(t)} * (1 / std::hypot(40 * std::cos(t), 20 * std::sin(t)));
    const Vec2d p = Vec2d{50 + 20 * std::cos(t), 50 + 40 * std::sin(t)} + across * 6.5;
    EXPECT_LT(picture.at(int(p.x), int(p.y)), 0x808080u) << t;
  }
  EXPECT_EQ(picture.at(85, 115), 0xFFFFFFu);
}

// Widths in pixels, and all that is made of them at ends and turns, are those of the picture.
TEST(Lines, LookTheSameHoweverDeepTheirPointsLie) {
  const double eye[] = {100, 75, -300}, ahead[] = {0, 0, 1}, up[] = {0, -1, 0};
  const std::vector<Vec2d> ways[] = {{{20, 20}, {120, 30}, {110, 110}, {30, 120}, {190, 60}, {180, 140}},
                                     {{20, 60}, {170, 60}, {30, 90}}};
  for (const int style : {1, 2, 4})  // of ends and turns
    for (const bool perspective : {false, true})
      for (const std::vector<Vec2d>& way : ways) {
        rd_defineLineFinishes(15, style, style, 2);
        const auto paint = [&](double steep) {
          BoundView bound(200, 150);
          rd_defineCamera(bound.view, eye, ahead, up, -100, 100, -75, 75, 10, 2000, 300, perspective);
          std::vector<Vec3d> points;
          for (const Vec2d p : way) {
            const double z = points.size() % 2 ? steep : -steep, k = perspective ? 1 + z / 300 : 1;
            points.push_back({100 + (p.x - 100) * k, 75 + (p.y - 75) * k, z});
          }
          bound.element(rd_defineMatSymbExt(0, 0, 12, 0, 0, 0, 0, 15, 0),
                        [&](RDElement* e) { rd_addLineStrip(e, int32_t(points.size()), &points[0].x); });
          return bound.paint();
        };
        const Picture level = paint(0);
        for (const double steep : {-200, 200}) {
          const Picture picture = paint(steep);
          int others = 0;
          for (size_t i = 0; i < picture.pixels.size(); ++i)
            others += std::abs(int(picture.pixels[i] & 255) - int(level.pixels[i] & 255)) > 100;
          EXPECT_LT(others, 15) << style << (perspective ? " in perspective " : " ") << way.size() << ' ' << steep;
        }
      }
}

TEST(Lines, AreAsWideAtTheBorderOfAPerspectiveViewAsInItsMiddle) {
  const double eye[] = {100, 100, -100}, ahead[] = {0, 0, 1}, up[] = {0, -1, 0};  // 90 degrees across
  rd_defineLineFinishes(15, 0, 4, 1);
  for (const double y : {100.0, 180.0}) {
    const double line[] = {20, y, 0, 180, y, 0};
    BoundView bound(200, 200);
    rd_defineCamera(bound.view, eye, ahead, up, -100, 100, -100, 100, 1, 500, 100, 1);
    bound.element(rd_defineMatSymbExt(0, 0, 16, 0, 0, 0, 0, 15, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
    const Picture picture = bound.paint();
    for (const int x : {30, 100}) {
      double width = 0;
      for (int row = 0; row < 200; ++row) width += 1 - (picture.at(x, row) & 255) / 255.0;
      EXPECT_NEAR(width, 16.8, 0.5) << x << ' ' << y;
    }
  }
}

// Those of one element are painted together, but not joined where they meet.
TEST(Lines, LookTheSameInOneElementAsEachInItsOwn) {
  constexpr size_t lines = 250;
  const auto at = [](size_t i) { return Vec3d{20 + double(i * 67 % 160), 20 + double(i * 43 % 120), 0}; };
  for (const auto& [colour, width, style] : {std::array{0u, 1u, 3u}, {0u, 7u, 0u}, {0u, 7u, 2u}, {0x80000000, 7u, 0u}})
    for (const bool flat : {false, true}) {
      const RDMatSymb* const look = rd_defineMatSymb(colour, 0, width, style);
      const auto add = [&](RDElement* e, size_t i) {
        const Vec3d ends[] = {at(i), i % 50 == 7 ? at(i) : at(i + 1)};  // some are dots
        const Vec2d flatEnds[] = {{ends[0].x, ends[0].y}, {ends[1].x, ends[1].y}};
        flat ? rd_addLineStrip2d(e, 2, &flatEnds[0].x) : rd_addLineStrip(e, 2, &ends[0].x);
      };
      BoundView one(200, 160), many(200, 160);
      one.element(look, [&](RDElement* e) {
        for (size_t i = lines; i--;) add(e, i);  // the last one comes first
      });
      for (size_t i = 0; i < lines; ++i) many.element(look, [&](RDElement* e) { add(e, i); });
      EXPECT_TRUE(one.paint().pixels == many.paint().pixels) << colour << ' ' << width << ' ' << style << ' ' << flat;
    }
}

TEST(Lines, WithoutLengthAreDots) {
  const double line[] = {20.5, 20.5, 0, 20.5, 20.5, 0, 20.5, 20.5, 0};
  rd_defineLineFinishes(14, 4, 4, 1);  // round
  const RDMatSymb* const symbologies[] = {rd_defineMatSymb(0, 0, 9, 0), rd_defineMatSymbExt(0, 0, 9, 0, 0, 0, 0, 14, 0),
                                          rd_defineMatSymbExt(0, 0, 0, 0, 9, 9, 1, 0, 0)};
  for (int32_t i = 0; i < 6; ++i) {
    BoundView bound;
    bound.element(symbologies[i / 2], [&](RDElement* e) { rd_addLineStrip(e, 2 + i % 2, line); });
    const Picture picture = bound.paint();
    for (const auto& [x, y] : {std::pair(17, 20), {23, 20}, {20, 17}, {20, 23}}) EXPECT_LT(picture.at(x, y), 0x808080u);
    EXPECT_LT(picture.pixels.size() - picture.count(0xFFFFFF), 130u);
  }
}

// It repeats after the width of the line, from wherever that is seen, and goes on over the ends.
TEST(LineTexture, KeepsItsShapeInPerspective) {
  std::vector<uint8_t> grey(64);
  for (size_t i = 0; i < 64; ++i) grey[i] = i % 8 < 4 ? 0 : 255;
  rd_defineTexture(8, nullptr, 8, 8, 0, 4, grey.data());
  rd_setLineTexture(3, 8), rd_defineLineFinishes(3, 1, 1, 0);
  const double eye[] = {128, 24, -400}, ahead[] = {0, 0, 1}, up[] = {0, -1, 0};
  for (const int perspective : {0, 1})
    for (const double deep : {0, 200}) {
      const double k = perspective * deep / 400,
                   ends[] = {128 - 103 * (1 - k), 24, -deep, 128 + 97 * (1 + k), 24, deep};
      BoundView bound(256);
      rd_defineCamera(bound.view, eye, ahead, up, -128, 128, -24, 24, 100, 1000, 400, perspective);
      bound.element(rd_defineMatSymbExt(0, 0, 22, 0, 0, 0, 0, 3, 0),
                    [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
      EXPECT_NEAR(double(dashesInRow(bound.paint(), 24)), 200 / 22.8 + 1, 1) << perspective << ' ' << deep;
    }
}

// Only one half of it is seen, and nothing at the other side of the line.
TEST(LineTexture, DoesNotRepeatAcrossTheLine) {
  std::vector<uint8_t> alpha(64);
  std::fill_n(alpha.begin(), 32, uint8_t(255));
  rd_defineTexture(7, nullptr, 8, 8, 1, 5, alpha.data());
  rd_setLineTexture(2, 7);
  const double ends[] = {10, 20, 0, 50, 20, 0};
  BoundView bound;
  bound.element(rd_defineFullMatSymb(0, 0, 12, 0, 0, 0, 0, nullptr, 2, 0),
                [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
  rd_paintFrame(bound.view, 9, nullptr, nullptr);
  const Picture picture = bound.picture();
  EXPECT_EQ(picture.at(30, 15), 0xFFFFFFu);
  EXPECT_EQ(picture.at(30, 26), 0u);  // the last row
}

struct Plan : BoundView {
  explicit Plan(double left) : BoundView(300, 120) {
    const double low[] = {left, 0, -100}, right[] = {left + 300, 0, -100}, up[] = {left, 120, -100};
    const double above[] = {left, 0, 200};
    rd_defineFrustum(view, low, right, up, above, 1);
  }
  void road(uint32_t colour, double width, const std::vector<Vec3d>& way) {
    element(rd_defineMatSymbExt(colour, 0, 0, 0, width, width, 0, 0, 0),
            [&](RDElement* e) { rd_addLineStrip(e, int32_t(way.size()), &way[0].x); });
  }
};

// A casing lies below the road, or as high and comes first.
TEST(WideLines, KeepTheirOrderOnHillsWhereverTheViewCutsThem) {
  for (const double height : {0.0, 0.1})
    for (const int left : {-30, 75, 203}) {
      Plan plan(left);
      std::vector<Vec3d> way;
      for (int i = 0; i < 40; ++i) way.push_back({i * 20.0, i % 4 < 2 ? 50.0 : 70.0, i % 2 * 5.0});
      plan.road(0, 18, way);
      for (Vec3d& p : way) p.z += height;
      plan.road(0x0000FF, 12, way);
      const Picture picture = plan.paint();
      for (int x = 40; x < 300; ++x) {
        const int i = (x + left) / 20;
        const double t = (x + left) % 20 / 20.0, y = way[i].y + (way[i + 1].y - way[i].y) * t;
        EXPECT_EQ(picture.at(x, 119 - int(y)), 0xFF0000u) << height << ' ' << left << ' ' << x;
      }
    }
}

// Glass is painted where it has left its depth.
TEST(WideLines, OfGlassAreWholeHoweverTheyRiseAndFall) {
  const auto seen = [](double rise) {
    Plan plan(0);
    const RDMatSymb* const glass = rd_defineMatSymb(0x800000FF, 0, 6, 0);
    plan.element(glass, [=](RDElement* e) {
      const double way[] = {20, 20, rise, 80, 100, 0, 140, 20, -rise, 200, 100, 0, 260, 20, 2 * rise};
      rd_addLineStrip(e, 5, way);
    });
    rd_paintFrame(plan.view, 9, nullptr, nullptr);
    return plan.picture();
  };
  const Picture level = seen(0);
  for (const double rise : {-40.0, 40.0}) {
    const Picture picture = seen(rise);
    for (int y = 30; y < 90; ++y)
      for (int x = 0; x < 300; ++x) EXPECT_EQ(picture.at(x, y), level.at(x, y)) << rise << ' ' << x << ' ' << y;
  }
}

// Glass that is painted twice is darker.
TEST(WideLines, OfGlassArePaintedOnceWhereTheyTurnBesideTheView) {
  const auto seen = [](double x) {
    const double way[] = {x + 60, 10, 0, x - 11, 110, 0, x + 60, 90, 0};
    BoundView bound(200, 150);
    bound.element(rd_defineMatSymb(0x800000FF, 0, 20, 0), [&](RDElement* e) { rd_addLineStrip(e, 3, way); });
    rd_paintFrame(bound.view, 9, nullptr, nullptr);
    return bound.picture();
  };
  const Picture cut = seen(0), whole = seen(40);
  int others = 0;
  for (int y = 0; y < 150; ++y)
    for (int x = 0; x < 160; ++x) others += std::abs(int(cut.at(x, y) & 255) - int(whole.at(x + 40, y) & 255)) > 24;
  EXPECT_EQ(others, 0);
}

// However bent the pane is, and wherever one looks from.
TEST(WideLines, LieOnTheGlassThatTheyOutline) {
  const RDMatSymb *const bare = rd_defineMatSymbExt(0, 0xFF0000FF, 0, 0, 3, 3, 1, 0, 0), *const glass =
                                                                                             rd_defineMatSymbExt(
                                                                                                 0, 0x800000FF, 0, 0, 3,
                                                                                                 3, 1, 0, 0);
  const double eye[] = {90, -100, 220}, ahead[] = {-0.3, 0.5, -0.9}, up[] = {0, 1, 0};
  for (const int perspective : {0, 1})
    for (const double bend : {0.0, 5.0, 15.0}) {
      const auto seen = [&](const RDMatSymb* symbology) {
        BoundView bound(200, 150);
        rd_defineCamera(bound.view, eye, ahead, up, -40, 40, -30, 30, 100, 500, 250, perspective);
        bound.element(symbology, [&](RDElement* e) {
          const double strip[] = {0, 0, 0, 40, 0, 0, 0, 40, 10, 40, 40, 10 + bend};
          rd_addTriStrip(e, 4, strip);
        });
        rd_paintFrame(bound.view, 9, nullptr, nullptr);
        return bound.picture();
      };
      const Picture outline = seen(bare), pane = seen(glass);
      size_t tinted = 0;
      for (int i = 0; i < pane.width * pane.height; ++i)
        tinted += outline.at(i % pane.width, i / pane.width) == 0 && pane.at(i % pane.width, i / pane.width) != 0;
      EXPECT_EQ(tinted, 0u) << perspective << ' ' << bend;
      EXPECT_GT(outline.count(0), 500u);
      EXPECT_GT(pane.count(pane.at(100, 75)), 2000u);
    }
}

TEST(WideLines, CrossThemselvesAboveWhatLiesBetween) {
  Plan plan(0);
  plan.road(0x0000FF, 12, {{20, 60, 0}, {240, 60, 0}, {240, 20, 30}, {130, 20, 60}, {130, 100, 60}});
  plan.road(0xFF0000, 4, {{110, 70, 30}, {150, 50, 30}});
  const Picture picture = plan.paint();
  EXPECT_EQ(picture.at(120, 119 - 64), 0x0000FFu);
  EXPECT_EQ(picture.at(126, 119 - 61), 0xFF0000u);
}

// There and back, above a plate and below it, also in short steps.
TEST(Dashes, LeaveGapsThroughWhichNothingDeeperShines) {
  const float pairs[] = {20, 20};
  rd_defineLineDashLengths(20, 1, pairs);
  for (const int step : {230, 2}) {
    Plan plan(0);
    plan.road(0xFF0000, 40, {{10, 60, 30}, {290, 60, 30}});
    std::vector<Vec3d> way;
    for (int x = 20; x <= 250; x += step) way.push_back({double(x), 60.0 + x % 4 * 0.1, 60});
    for (int x = 250; x >= 20; x -= step) way.push_back({double(x), 60.0 + x % 4 * 0.1, 0});
    plan.element(rd_defineMatSymbExt(0x0000FF, 0, 0, 0, 8, 8, 0, 20, 0),
                 [&](RDElement* e) { rd_addLineStrip(e, int(way.size()), &way[0].x); });
    const Picture picture = plan.paint();
    for (int x = 30; x < 200; x += 40)
      for (const int aside : {-7, 0, 7}) {
        EXPECT_EQ(picture.at(x + aside, 119 - 60), 0xFF0000u) << step << ' ' << x + aside;
        EXPECT_EQ(picture.at(x + 20 + aside, 119 - 60), 0x0000FFu) << step << ' ' << x + 20 + aside;
      }
  }
}

// The way back runs beside the way there and a little lower, with its gaps beside those dashes.
TEST(Dashes, OfGlassAreWholeOverTheirOwnGaps) {
  const float pairs[] = {20, 20};
  rd_defineLineDashLengths(20, 1, pairs);
  const double way[] = {20, 60, 3, 255, 60, 3, 255, 68, 0, 20, 68, 0};
  Plan plan(0);
  plan.element(rd_defineMatSymbExt(0x800000FF, 0, 0, 0, 24, 24, 0, 20, 0),
               [&](RDElement* e) { rd_addLineStrip(e, 4, way); });
  rd_paintFrame(plan.view, 9, nullptr, nullptr);
  const Picture picture = plan.picture();
  EXPECT_NE(picture.at(30, 119 - 52), 0xFFFFFFu);
  for (int x = 30; x < 220; x += 40) EXPECT_EQ(picture.at(x, 119 - 70), picture.at(x, 119 - 52)) << x;
}

// The wall ends in a gap: the dash behind it has its end there, too, beside one that is seen.
TEST(Dashes, OfGlassEndBehindWalls) {
  const float pairs[] = {20, 20};
  rd_defineLineDashLengths(20, 1, pairs);
  const double way[] = {20, 60, 0, 150, 60, 30, 280, 60, 0},
               wall[] = {10, 10, 50, 128, 10, 50, 128, 110, 50, 10, 110, 50};
  Plan plan(0);
  plan.element(rd_defineMatSymbExt(0x800000FF, 0, 0, 0, 24, 24, 0, 20, 0),
               [&](RDElement* e) { rd_addLineStrip(e, 3, way); });
  plan.element(rd_defineMatSymb(0xFF0000, 0xFF0000, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, wall, 1); });
  rd_paintFrame(plan.view, 9, nullptr, nullptr);
  const Picture picture = plan.picture();
  EXPECT_NE(picture.at(145, 60), 0xFFFFFFu);
  for (int x = 12; x < 126; ++x) EXPECT_EQ(picture.at(x, 60), picture.at(12, 12)) << x;
}

// Where a curved line comes out from behind a wall it ends as round as without that.
TEST(WideLines, EndRoundBesideWhatHidesTheRest) {
  rd_defineLineFinishes(19, 4, 4, 2);
  const double way[] = {20, 60, 0, 100, 60, 30, 106, 60, 32},
               wall[] = {60, 10, 50, 104, 10, 50, 104, 110, 50, 60, 110, 50};
  size_t seen[2];
  for (const bool hasWall : {false, true}) {
    Plan plan(0);
    rd_viewSmooth(plan.view, 0, 32 | 1);  // with edges
    plan.element(rd_defineMatSymbExt(0x0000FF, 0, 0, 0, 40, 40, 0, 19, 0),
                 [&](RDElement* e) { rd_addLineStrip(e, 3, way); });
    if (hasWall)
      plan.element(rd_defineMatSymb(0xFF0000, 0xFF0000, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, wall, 1); });
    const Picture picture = plan.paint();
    seen[hasWall] = 0;
    for (int x = 108; x < 140; ++x)
      for (int y = 0; y < 120; ++y) seen[hasWall] += picture.at(x, y) == 0xFF0000;
  }
  EXPECT_GT(seen[0], 400u);
  EXPECT_EQ(seen[1], seen[0]);
}

// So many that floats no longer tell one from the next.
TEST(Dashes, AreGreyBehindMillionsOfOthersOnHills) {
  const float pairs[] = {1, 1};
  rd_defineLineDashLengths(20, 1, pairs);
  constexpr double pixel = 1e5;
  BoundView bound(300, 120);
  const double low[] = {0, 0, -pixel}, right[] = {300 * pixel, 0, -pixel}, up[] = {0, 120 * pixel, -pixel};
  const double above[] = {0, 0, 40 * pixel};
  rd_defineFrustum(bound.view, low, right, up, above, 1);
  std::vector<double> way;
  for (const double p : {10, 60, 0, 280, 60, 30, 20, 70, 0, 280, 80, 30}) way.push_back(p * pixel);
  way.insert(way.end(), {280 * pixel + 10, 80 * pixel, 30 * pixel});
  bound.element(rd_defineMatSymbExt(0xFF0000, 0, 0, 0, 8 * pixel, 8 * pixel, 0, 20, 0),
                [&](RDElement* e) { rd_addLineStrip(e, 5, way.data()); });
  const Picture picture = bound.paint();
  for (int x = 30; x < 270; x += 40) EXPECT_EQ(picture.at(x, 119 - 60), 0x0000FFu) << x;
}

// A tapered line climbs over a beam, above its own broad beginning.
TEST(WideLines, LiftNothingBesideTheirThinEnd) {
  const double beam[] = {120, 10, 30, 160, 10, 30, 160, 110, 30, 120, 110, 30};
  const double way[] = {20, 60, 0, 250, 60, 0, 270, 70, 60, 20, 70, 60};
  for (const bool edges : {false, true}) {
    Plan plan(0);
    rd_viewSmooth(plan.view, 0, 32 | edges);
    plan.element(rd_defineMatSymb(0xFF0000, 0xFF0000, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, beam, 1); });
    plan.element(rd_defineMatSymbExt(0x0000FF, 0, 0, 0, 40, 1, 0, 0, 0),
                 [&](RDElement* e) { rd_addLineStrip(e, 4, way); });
    const Picture picture = plan.paint();
    EXPECT_EQ(picture.at(140, 119 - 55), 0x0000FFu) << edges;
    EXPECT_EQ(picture.at(140, 119 - 70), 0xFF0000u) << edges;
    EXPECT_EQ(picture.at(80, 119 - 55), 0xFF0000u) << edges;
  }
}

// A way that climbs over a beam runs on below it, where a section has cut away what lay above.
TEST(WideLines, StayBelowWhatLayBetweenOnceTheirUpperPartIsCutAway) {
  alignas(8) std::byte memory[sizeof(ClipDefinitionPiece) + sizeof(ClipDefinitionPlane)] = {};
  auto* lower = reinterpret_cast<ClipDefinitionPiece*>(memory);
  lower->count = 1, lower->planes[0] = {{0, 0, -1}, -45, 0};
  Plan plan(0);
  plan.road(0xFF0000, 8, {{130, 20, 30}, {130, 100, 30}});
  rd_defineTransClip(plan.view, 1, 0, nullptr, 0, lower), rd_pushTransClip(plan.view, 1);
  plan.road(0x0000FF, 12, {{20, 60, 0}, {240, 60, 0}, {280, 60, 60}, {20, 60, 61}});
  const Picture picture = plan.paint();
  EXPECT_EQ(picture.at(130, 119 - 60), 0x0000FFu);
  EXPECT_EQ(picture.at(100, 119 - 60), 0xFF0000u);
}

// A coil runs along behind itself.
TEST(WideLines, AreWholeInDisplaysWithEdges) {
  const double eye[] = {0, -400, 0}, ahead[] = {0, 1, 0}, up[] = {0, 0, 1}, mark[] = {-5, 0, 85, 5, 0, 85};
  std::vector<Vec3d> coil;
  for (int i = 0; i <= 400; ++i) {
    const double turn = i * 0.025 * M_PI;
    coil.push_back({60 * std::cos(turn), 60 * std::sin(turn), i * 0.4 - 80});
  }
  rd_defineLineFinishes(21, 4, 4, 2);
  BoundView bound(210, 210);
  rd_defineCamera(bound.view, eye, ahead, up, -90, 90, -90, 90, 10, 1500, 200, 1);
  bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 24, 2, 1, 21, 0),
                [&](RDElement* e) { rd_addLineStrip(e, int(coil.size()), &coil[0].x); });
  bound.element(rd_defineMatSymb(0x0000FF, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, mark); });
  size_t paper[2];
  for (const bool edges : {false, true})
    rd_viewSmooth(bound.view, 0, 32 | edges), paper[edges] = bound.paint().count(0xFFFFFF);
  EXPECT_EQ(paper[1], paper[0]);
}

// A pipe around a pillar, seen at its own height: its front has all of its width, wherever that of the view is
// measured.
TEST(WideLines, PassBeforeTheirOtherSideInPerspective) {
  const double eye[] = {0, -200, 3}, ahead[] = {0, 1, 0}, up[] = {0, 0, 1}, pillar[] = {0, 0, -80, 0, 0, 80};
  const double pipe[] = {-60, -50, 0, 60, -50, 0, 60, 50, 0, -60, 50, 0, -60, -50, 0};
  rd_defineLineFinishes(19, 0, 4, 2);
  for (const double distance : {200.0, 2000.0})
    for (const int pixels : {0, 8}) {
      const double size = pixels ? 0 : 6;
      BoundView bound(200, 150);
      rd_defineCamera(bound.view, eye, ahead, up, -distance / 2, distance / 2, -distance * 0.375, distance * 0.375, 10,
                      2000, distance, 1);
      bound.element(rd_defineMatSymbExt(0xFF0000, 0, 0, 0, 30, 30, 1, 0, 0),
                    [&](RDElement* e) { rd_addLineStrip(e, 2, pillar); });
      bound.element(rd_defineMatSymbExt(0x0000FF, 0, pixels, 0, size, size, 1, 19, 0),
                    [&](RDElement* e) { rd_addLineStrip(e, 5, pipe); });
      const Picture picture = bound.paint();
      int rows = 0;
      for (int y = 0; y < 150; ++y) rows += picture.at(100, y) == 0xFF0000;
      EXPECT_GE(rows, 7) << distance << ' ' << pixels;
    }
}

// The ground is painted where the lane lies in it, from below the feet to the distance.
TEST(WideLines, LieOnTheirGroundHoweverFlatOneLooksAlongIt) {
  const double eye[] = {0, 0, 1.7}, up[] = {0, 0, 1},
               ground[] = {-300, -300, 0, 300, -300, 0, 300, 300, 0, -300, 300, 0};
  const double lane[] = {-1, -5, 0, 0, 20, 0, 15, 200, 0};
  for (const double down : {0.4, 0.05, 0.0}) {
    const double ahead[] = {0.2, 1, -down};
    size_t seen[2];
    for (const bool hasGround : {false, true}) {
      BoundView bound(200, 150);
      rd_defineCamera(bound.view, eye, ahead, up, -0.7, 0.7, -0.525, 0.525, 0.1, 500, 1, 1);
      if (hasGround)
        bound.element(rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, ground, 1); });
      bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 1.5, 1.5, 0, 0, 0),
                    [&](RDElement* e) { rd_addLineStrip(e, 3, lane); });
      seen[hasGround] = bound.paint().count(0);
    }
    EXPECT_GT(seen[0], 1000u);
    EXPECT_NEAR(double(seen[1]), double(seen[0]), 0.02 * double(seen[0])) << down;
  }
}

// Flat as it is seen, a lane does not reach down to where the ground hides its other end.
TEST(WideLines, StayHiddenBelowTheGroundOnWhichTheyBegin) {
  const double eye[] = {0, 0, 2}, ahead[] = {0, 1, 0}, up[] = {0, 0, 1},
               ground[] = {-300, 0, 0, 300, 0, 0, 300, 300, 0, -300, 300, 0};
  const double lane[] = {-30, 20, 0.01, 30, 20, 0.01, 30, 60, -7, 0, 60, -7, 0, 150, -17};
  BoundView bound(200, 150);
  rd_viewSmooth(bound.view, 0, 33);
  rd_defineCamera(bound.view, eye, ahead, up, -0.5, 0.5, -0.375, 0.375, 0.1, 500, 1, 1);
  bound.element(rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, ground, 1); });
  bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 2, 2, 0, 0, 0), [&](RDElement* e) { rd_addLineStrip(e, 5, lane); });
  const Picture picture = bound.paint();
  for (int y = 98; y < 110; ++y) EXPECT_EQ(picture.at(100, y), 0xC0C0C0u) << y;
}

TEST(WideLines, OfARoundaboutDoNotShineThroughTheWallBeforeIt) {
  const double eye[] = {0, 0, 7}, ahead[] = {0, 1, -0.1}, up[] = {0, 0, 1},
               wall[] = {-300, 7, -100, 300, 7, -100, 300, 7, 100, -300, 7, 100};
  std::vector<double> lane;
  for (int i = 0; i <= 16; ++i)
    lane.insert(lane.end(), {-28 + 54 * std::cos(i % 16 * M_PI / 8), 46 + 54 * std::sin(i % 16 * M_PI / 8), 0});
  BoundView bound(200, 150);
  rd_viewSmooth(bound.view, 0, 33);
  rd_defineCamera(bound.view, eye, ahead, up, -0.5, 0.5, -0.375, 0.375, 0.1, 500, 1, 1);
  bound.element(rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, wall, 1); });
  bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 14, 14, 0, 0, 0),
                [&](RDElement* e) { rd_addLineStrip(e, 17, lane.data()); });
  EXPECT_EQ(bound.paint().count(0), 0u);
}

// From above both storeys are in one place.
TEST(WideLines, OfASpiralRampAreSeenWhereTheUpperStoreyIsAboveTheGround) {
  const double ground[] = {0, 0, 0, 200, 0, 0, 200, 150, 0, 0, 150, 0};
  std::vector<double> ramp;
  for (int i = 0; i <= 48; ++i)
    ramp.insert(ramp.end(), {100 + 50 * std::cos(i * M_PI / 12), 75 + 50 * std::sin(i * M_PI / 12), (i - 23.5) / 8});
  BoundView bound(200, 150);
  rd_viewSmooth(bound.view, 0, 33);
  bound.element(rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, ground, 1); });
  bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 10, 10, 0, 0, 0),
                [&](RDElement* e) { rd_addLineStrip(e, 49, ramp.data()); });
  EXPECT_GT(bound.paint().count(0), 2500u);
}

// The front of a parallel view cuts off where the lane begins.
TEST(WideLines, LieOnTheirGroundWhenTheyBeginBeforeTheView) {
  const double eye[] = {0, -100, 20}, ahead[] = {0, 1, -0.2}, up[] = {0, 0, 1},
               ground[] = {-300, -300, 0, 300, -300, 0, 300, 300, 0, -300, 300, 0}, lane[] = {0, -110, 0, 10, 40, 0};
  BoundView bound(400, 300);
  rd_defineCamera(bound.view, eye, ahead, up, -60, 60, -45, 45, 10, 300, 100, 0);
  bound.element(rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, ground, 1); });
  bound.element(rd_defineMatSymbExt(0, 0, 0, 0, 10, 10, 0, 0, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, lane); });
  rd_viewSmooth(bound.view, 0, 32);
  EXPECT_GT(bound.paint().count(0), 2600u);
}

// What comes last leads away from a place that is covered again and again, over a bridge that spans it.
TEST(WideLines, OfThousandsOfPointsAreWholeAndAsDeepAsTheirLastOnes) {
  for (const double rise : {0.0, 5.0}) {
    Plan plan(0);
    std::vector<Vec3d> way;
    for (int i = 0; i < 600; ++i)
      for (const Vec2d p : {Vec2d{30, 20}, {90, 20}, {90, 95}, {30, 95}})
        way.push_back({p.x + i % 50, p.y, i % 3 * rise});
    way.push_back({20, 60, 12 * rise}), way.push_back({280, 60, 12 * rise});
    plan.road(0x0000FF, 12, way);
    plan.road(0xFF0000, 6, {{60, 10, 8 * rise}, {60, 110, 8 * rise}});
    const Picture picture = plan.paint();
    for (int x = rise > 0 ? 20 : 70; x < 280; ++x) EXPECT_EQ(picture.at(x, 119 - 60), 0xFF0000u) << rise << ' ' << x;
    EXPECT_EQ(picture.at(60, 119 - 20), 0x0000FFu) << rise;
    EXPECT_EQ(picture.at(200, 119 - 70), 0xFFFFFFu) << rise;
  }
}

// Its outline leaves out what lies within the rest of it.
TEST(WideLines, AreExportedAsTheyArePaintedHoweverOftenTheyCrossThemselves) {
  for (const double width : {2.0, 9.0}) {
    Plan plan(0);
    std::vector<Vec3d> way;
    for (int i = 0; i < 150; ++i) way.push_back({double(20 + i * i * 7 % 160), double(15 + i * 37 % 90), 0});
    way.push_back({290, 60, 0});
    plan.road(0, width, way);
    const Picture painted = plan.paint();
    EXPECT_EQ(strays(painted, exportedPicture(plan)), 0) << width;
  }
}

// Of borders that lie on each other only those are sent that add something to the picture.
TEST(WideLines, OfManySmallHolesAreExportedAsTheyArePainted) {
  Plan plan(0);
  plan.element(rd_defineMatSymbExt(0, 0, 0, 0, 20, 20, 0, 0, 0), [](RDElement* e) {
    rd_beginComplexShape(e, 0);
    for (int i = 0; i < 2000; ++i) {
      const double x = 60 + i * 37 % 2000 / 20 * 1.5, y = 40 + i * 37 % 20 * 1.5;
      const double hole[] = {x, y, 0, x + 1, y, 0, x + 1, y + 1, 0, x, y + 1, 0, x, y, 0};
      rd_addLineStrip(e, 5, hole), rd_addDisconnect(e);
    }
    rd_endComplex(e);
  });
  const Picture painted = plan.paint();
  static int areas;
  areas = 0;
  EXPECT_EQ(strays(painted, exportedPicture(plan)), 0);
  const RDExportPath count = [](int32_t, const uint8_t*, const float*, int32_t) { ++areas; };
  rd_paintExportPlot2(plan.view, 0, nullptr, nullptr, nullptr, nullptr, count, nullptr, count, nullptr, nullptr,
                      nullptr);
  EXPECT_LT(areas, 1000);
}

TEST(WideLines, ReachIntoPagesBesideWhichTheirMiddleRuns) {
  const double centre[] = {150, 60, 0}, up[] = {0, 0, 1};
  Plan plan(0);
  plan.element(rd_defineMatSymbExt(0, 0, 0, 0, 12, 12, 0, 0, 0),
               [&](RDElement* e) { rd_addCircle(e, centre, up, 62, 0); });
  const Picture painted = plan.paint();
  EXPECT_EQ(strays(painted, exportedPicture(plan)), 0);
}

// Their clip keeps what lies below y = 6 and left of x = 15, of a drawing that a transform makes ten times as large.
TEST(WideLines, EndAtEachPlaneOfAClipWhereverTheirMiddleRuns) {
  alignas(8) std::byte memory[sizeof(ClipDefinitionPiece) + 2 * sizeof(ClipDefinitionPlane)] = {};
  auto* corner = reinterpret_cast<ClipDefinitionPiece*>(memory);
  corner->count = 2, corner->planes[0] = {{0, -1, 0}, -6, 0}, corner->planes[1] = {{-1, 0, 0}, -15, 0};
  const double tenfold[] = {10, 0, 0, 0, 0, 10, 0, 0, 0, 0, 10, 0, 0, 0, 0, 1};
  for (const double middle : {5.5, 6.5, 7.5})
    for (const double end : {14.0, 20.0}) {
      Plan plan(0);
      rd_defineTransClip(plan.view, 1, 0, tenfold, 0, corner);
      rd_pushTransClip(plan.view, 1);
      plan.road(0, 2, {{2, middle, 0}, {end, middle, 0}});
      const Picture picture = plan.paint();
      const double rows = std::max(69 - 10 * middle, 0.0), columns = std::min(10 * end, 150.0) - 21;  // all black
      EXPECT_EQ(picture.count(0), size_t(rows * columns)) << middle << ' ' << end;
      EXPECT_EQ(strays(picture, exportedPicture(plan)), 0) << middle << ' ' << end;
    }
}

// There the inner sides meet far back, each in the depth of its own segment. The clip keeps what lies above z = 0: the
// way there from x = 60 on, and all of the way back.
TEST(WideLines, EndAtAClipAlsoBesideASharpCorner) {
  const double way[] = {10, 40, -50, 110, 40, 50, 10, 46, 250};
  rd_defineLineFinishes(1, 0, 1, 0);
  alignas(8) std::byte memory[sizeof(ClipDefinitionPiece) + sizeof(ClipDefinitionPlane)] = {};
  auto* above = reinterpret_cast<ClipDefinitionPiece*>(memory);
  above->count = 1, above->planes[0] = {{0, 0, 1}, 0, 0};
  BoundView bound(120, 80);
  rd_defineTransClip(bound.view, 1, 0, nullptr, 0, above);
  rd_pushTransClip(bound.view, 1);
  bound.element(rd_defineMatSymbExt(0, 0, 4, 0, 0, 0, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 3, way); });
  const Picture picture = bound.paint();
  for (int x = 20; x < 58; ++x) {
    EXPECT_EQ(picture.at(x, 39), 0xFFFFFFu) << x;
    EXPECT_EQ(picture.at(x + 42, 39), 0u) << x + 42;
  }
}

// Large areas are painted in parts that meet at borders of pixels, also where those are not quite square.
TEST(WideLines, HaveNoSeamsOnPlots) {
  const double centre[] = {150, 60, 0}, up[] = {0, 0, 1};
  constexpr int side = 547;
  for (const double angle : {0.0, 0.4, 1.5707963267949}) {
    Plan plan(0);
    plan.element(rd_defineMatSymbExt(0, 0, 0, 0, 10, 10, 0, 0, 0),
                 [&](RDElement* e) { rd_addCircle(e, centre, up, 50, 0); });
    ASSERT_EQ(rd_assignPlot(plan.view, side, side, 0, 0, 0, angle, 1, 0, 1, side, side, nullptr), 0);
    ASSERT_EQ(rd_plotTile(plan.view, 0, nullptr, nullptr), 0);
    Picture page{side, side, std::vector<uint32_t>(side * side)};
    rd_copyHealToBGRA(plan.view, 0, 0, 4 * side, side, side, page.pixels.data());
    int pale = 0;
    for (int i = 0; i < side * side; ++i) {
      const double away = std::hypot(i % side - side / 2, i / side - side / 2) * 300 / side;
      pale += std::abs(away - 50) < 3 && page.at(i % side, i / side) != 0;
    }
    EXPECT_EQ(pale, 0) << angle;
  }
}

// It is one area, so that a viewer fills it once.
TEST(WideLines, AreExportedAsOneOutlineHoweverTangledTheyAre) {
  static ptrdiff_t areas;
  areas = 0;
  Plan plan(0);
  std::vector<Vec3d> way;
  for (int i = 0; i < 700; ++i) way.push_back({double(20 + i * i * 7 % 261), double(15 + i * 37 % 91), 0});
  plan.road(0, 3, way);
  ASSERT_EQ(rd_assignPlot(plan.view, 300, 120, 0, 0, 0, 0, 0, 0, 1, 300, 120, nullptr), 0);
  const RDExportPath count = [](int32_t n, const uint8_t* ops, const float*, int32_t) {
    areas += std::count(ops, ops + n, 'h');
  };
  rd_paintExportPlot2(plan.view, 0, nullptr, nullptr, nullptr, nullptr, count, nullptr, count, nullptr, nullptr,
                      nullptr);
  EXPECT_EQ(areas, 1);
}

// However little of a very wide line is in view, its round corners are those of the whole picture.
TEST(WideLines, AreAsRoundInASmallWindow) {
  rd_defineLineFinishes(15, 4, 4, 1);
  const RDMatSymb* const wide = rd_defineMatSymbExt(0, 0, 200, 0, 0, 0, 0, 15, 0);
  const auto paint = [&](BoundView& bound, double x, double y) {
    const double points[] = {120 - x, 300 - y, 0, 200 - x, 130 - y, 0, 290 - x, 290 - y, 0, 300 - x, 280 - y, 0};
    bound.element(wide, [&](RDElement* e) { rd_addLineStrip(e, 4, points); });
    return bound.paint();
  };
  for (const bool smooth : {false, true}) {
    BoundView large(400, 400);
    if (smooth) rd_setViewAttributes(large.view, rd_getViewAttributes(large.view) | 0x100);
    const Picture whole = paint(large, 0, 0);
    size_t dark = 0, light = 0, astray = 0;
    for (int x = 0; x < 336; x += 56)
      for (int y = 0; y < 352; y += 40) {
        BoundView small;
        if (smooth) rd_setViewAttributes(small.view, rd_getViewAttributes(small.view) | 0x100);
        const Picture part = paint(small, x, y);
        for (int i = 0; i < 64 * 48; ++i) {
          const uint32_t seen = part.at(i % 64, i / 64), wanted = whole.at(x + i % 64, y + i / 64);
          const int off = int(seen & 0xFF) - int(wanted & 0xFF);
          astray += off < -40 || off > 40;
          dark += !(wanted & 0xFF), light += (wanted & 0xFF) == 0xFF;
        }
      }
    EXPECT_LE(astray, smooth ? 0u : 20u) << smooth;
    EXPECT_GT(dark, 10000u);
    EXPECT_GT(light, 10000u);
  }
}

}  // namespace
