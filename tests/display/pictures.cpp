// Clipped elements painted through the host interface: each pixel shows what the whole element shows there, or paper.
#include <gtest/gtest.h>

#include <array>
#include <cfloat>
#include <cmath>
#include <cstdlib>
#include <string>
#include <vector>

#include "tests/display/definition.h"
#include "tests/support/bound_view.h"

namespace {

constexpr int side = 240;  // pixels

// The back rectangle, the front corner and the fraction of a frustum; world points lie in z = 0.
struct Frustum {
  const char* name;
  Vec3d p0, p1, p2, p3;
  double fraction;
  bool flat;

  // The world point that a place in the picture shows, in pixels from the top left corner.
  Vec3d under(double x, double y) const {
    const Vec3d back = p0 + (p1 - p0) * (x / side) + (p2 - p0) * (1 - y / side);
    const Vec3d toEye = fraction < 0.999 ? p3 + (p3 - p0) * (fraction / (1 - fraction)) - back : p3 - p0;
    return back + toEye * (-back.z / toEye.z);
  }
};

const Frustum frusta[] = {
    {"flat", {0, 0, -10}, {100, 0, -10}, {0, 100, -10}, {0, 0, 10}, 1, true},
    {"parallel", {0, -80, -90}, {100, -80, -90}, {0, 0, -150}, {0, 100, 150}, 1, false},
    {"perspective", {-60, -60, -60}, {160, -60, -60}, {-60, 160, -60}, {20, 20, 60}, 0.272727, false},
};

void define(RDView* view, const Frustum& f) {
  const auto status = f.flat ? rd_defineFrustum2d(view, &f.p0.x, &f.p1.x, &f.p2.x, &f.p3.x)
                             : rd_defineFrustum(view, &f.p0.x, &f.p1.x, &f.p2.x, &f.p3.x, f.fraction);
  ASSERT_NE(status, 15);
}

struct Subject {
  const char* name;
  void (*add)(RDElement*);
  bool smooth = false;
  uint32_t style = 0;
};

void addZigzag(RDElement* element) {
  const double points[] = {5, 5, 0, 95, 20, 0, 10, 50, 0, 90, 60, 0, 20, 95, 0};
  rd_addLineStrip(element, 5, points);
}

const Subject subjects[] = {
    {"mesh",
     [](RDElement* e) {
       std::vector<double> points;
       std::vector<float> colours;
       std::vector<int32_t> indices;
       for (int i = 0; i <= 8; ++i) {
         for (int j = 0; j <= 8; ++j) {
           points.insert(points.end(), {10 + 10.0 * i, 10 + 10.0 * j, 0});
           colours.insert(colours.end(), {float(i) / 8, float(j) / 8, 0.3f});
         }
       }
       for (int i = 0; i < 8; ++i)
         for (int j = 0; j < 8; ++j)
           for (const int k : {0, 9, 10, 1}) indices.push_back(i * 9 + j + k + 1);
       rd_addIndexedPolys(e, 4, int32_t(indices.size()), indices.data(), nullptr, indices.data(), points.data(),
                          nullptr, nullptr, colours.data(), 0);
     },
     true},
    {"shape",
     [](RDElement* e) {
       const double star[] = {50, 95, 0, 60, 60, 0, 95, 50, 0, 60, 40, 0, 50, 5, 0, 40, 40, 0, 5, 50, 0, 40, 60, 0};
       rd_addShape(e, 8, star, 1);
     }},
    {"line", addZigzag},
    {"dashes", addZigzag, false, 0xFF00FF00},
    {"points",
     [](RDElement* e) {
       std::vector<double> points;
       for (int i = 0; i < 400; ++i) points.insert(points.end(), {5 + 4.5 * (i % 20), 5 + 4.5 * (i / 20), 0});
       rd_addPoints(e, 400, points.data(), nullptr);
     }},
};

// Whether a pixel of one picture has its like in the other, there or beside it: an edge may fall to either side of a
// pixel's middle, and light is computed at other corners.
bool isNear(const Picture& one, const Picture& other, int x, int y) {
  for (int k = 0; k < 9; ++k) {
    const uint32_t a = one.at(x, y), b = other.at(x + (k + 1) % 3 - 1, y + (k / 3 + 1) % 3 - 1);
    int apart = 0;
    for (int shift = 0; shift < 24; shift += 8)
      apart = std::max(apart, std::abs(int(a >> shift & 255) - int(b >> shift & 255)));
    if (b != ~0u && apart <= 24) return true;
  }
  return false;
}

}  // namespace

TEST(Pictures, AreCutWithinAPixelOfTheBoundary) {
  const Definition clip{{{{1, 0, 0, 20}, {-1, 0, 0, -55}, {0, 1, 0, 15}, {0, -1, 0, -50, true}}},
                        {{{1, 0, 0, 20}, {-1, -0.5, 0, -110}, {0, 1, 0, 50, true}, {0, -1, 0, -80}}}};
  for (const Frustum& frustum : frusta) {
    for (const Subject& subject : subjects) {
      SCOPED_TRACE(testing::Message() << subject.name << ", " << frustum.name);
      std::array<Picture, 2> pictures;
      for (const bool clipped : {false, true}) {
        BoundView bound(side, side);
        subject.smooth ? rd_viewSmooth(bound.view, 0, 0) : rd_viewWireframe(bound.view, 0, 0);
        define(bound.view, frustum);
        if (clipped) {
          rd_defineTransClip(bound.view, 7, 0, nullptr, 0, clip.host());
          rd_pushTransClip(bound.view, 7);
        }
        // Dashes begin anew where a line does: they are compared with the solid line.
        bound.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, clipped ? subject.style : 0), subject.add);
        pictures[clipped] = bound.paint();
        if (std::getenv("PICTURES"))
          pictures[clipped].writePng(std::string(std::getenv("PICTURES")) + "/" + subject.name + "-" + frustum.name +
                                     (clipped ? "-clipped.png" : ".png"));
      }
      size_t wrong = 0, seen = 0, hidden = 0;
      for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
          // Pixels that the boundary passes nearby show either.
          bool in = false, out = false;
          for (const double dx : {-1.0, 2.0})
            for (const double dy : {-1.0, 2.0}) (clip.count(frustum.under(x + dx, y + dy)) ? in : out) = true;
          if (in && out) continue;
          (in ? seen : hidden) += pictures[!out].at(x, y) != 0xFFFFFF;
          if (in)
            wrong +=
                !isNear(pictures[1], pictures[0], x, y) || (!subject.style && !isNear(pictures[0], pictures[1], x, y));
          else
            wrong += pictures[1].at(x, y) != 0xFFFFFF;
        }
      }
      EXPECT_GT(seen, 20u);
      EXPECT_GT(hidden, 20u);
      EXPECT_EQ(wrong, 0u);
    }
  }
}

// A clip set with a frame mode faces the eye in every view; its clip stays in the middle of its geometry.
TEST(Pictures, AClipThatFacesTheEyeMovesWithItsGeometry) {
  const Definition clip{{{{1, 0, 0, -10}, {-1, 0, 0, -10}, {0, 1, 0, -10}, {0, -1, 0, -10}}}};
  const double place[] = {1, 0, 0, 60, 0, 1, 0, 20, 0, 0, 1, 0, 0, 0, 0, 1};
  std::array<Rect, 2> covered;
  for (const bool clipped : {false, true}) {
    BoundView bound(side, side);
    define(bound.view, frusta[1]);
    rd_defineTransClip(bound.view, 7, 1, place, 0, clipped ? clip.host() : nullptr);
    rd_pushTransClip(bound.view, 7);
    bound.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), [](RDElement* e) {
      const double square[] = {-20, -20, 0, 20, -20, 0, 20, 20, 0, -20, 20, 0};
      rd_addShape(e, 4, square, 1);
    });
    const Picture picture = bound.paint();
    int left = side, right = 0, top = side, bottom = 0;
    for (int y = 0; y < side; ++y) {
      for (int x = 0; x < side; ++x) {
        if (picture.at(x, y) == 0xFFFFFF) continue;
        left = std::min(left, x), right = std::max(right, x + 1);
        top = std::min(top, y), bottom = std::max(bottom, y + 1);
      }
    }
    covered[clipped] = {left, top, right - left, bottom - top};
  }
  const auto& [whole, cut] = covered;
  EXPECT_NEAR(whole.w, 0.4 * side, 1);
  EXPECT_NEAR(whole.h, 0.4 * side, 1);
  EXPECT_NEAR(cut.x, whole.x + 0.1 * side, 1);
  EXPECT_NEAR(cut.y, whole.y + 0.1 * side, 1);
  EXPECT_NEAR(cut.w, 0.2 * side, 1);
  EXPECT_NEAR(cut.h, 0.2 * side, 1);
}

// Whatever the view, its walls stand where the clip has left them.
TEST(Pictures, AClipByHeightCutsInAPlanAsElsewhere) {
  const Definition clips[] = {{{{0, 0, -1, -20}}}, {{{0, 0, 1, 20}}}, {{{1, 0, 1, 70}}}};
  for (const Definition& clip : clips) {
    Picture pictures[2];
    for (const bool flat : {false, true}) {
      BoundView bound(side, side);
      const double p[][3] = {{0, 0, -100}, {100, 0, -100}, {0, 100, -100}, {0, 0, 100}};
      flat ? rd_defineFrustum2d(bound.view, p[0], p[1], p[2], p[3])
           : rd_defineFrustum(bound.view, p[0], p[1], p[2], p[3], 1);
      rd_defineTransClip(bound.view, 7, 0, nullptr, 0, clip.host());
      rd_pushTransClip(bound.view, 7);
      bound.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 3, 0), [](RDElement* e) {
        const double wall[] = {10, 10, 5, 90, 10, 5, 90, 10, 45, 10, 10, 45}, rail[] = {10, 20, 5, 90, 60, 45};
        rd_addShape(e, 4, wall, 1), rd_addLineStrip(e, 2, rail);
      });
      pictures[flat] = bound.paint();
    }
    EXPECT_GT(pictures[0].pixels.size() - pictures[0].count(0xFFFFFF), 200u);
    EXPECT_LT(pictures[0].differences(pictures[1], 40), 5u) << &clip - clips;
  }
}

// A lid, a line on it and the upper face of a block reach less than half a pixel beyond the clip in the wider view:
// they hid the cut face that the host has put there.
TEST(Pictures, WhatLiesBeyondAClipIsGoneAtEveryZoom) {
  constexpr double cut = -0.05;
  for (const double width : {10.0, 200.0}) {
    BoundView bound;
    rd_viewSmooth(bound.view, 0, 32);
    const double p[][3] = {{-width, -width, -50}, {width, -width, -50}, {-width, width, -50}, {-width, -width, 50}};
    rd_defineFrustum(bound.view, p[0], p[1], p[2], p[3], 1);
    const auto addSquare = [](RDElement* e, double z) {
      const double square[] = {-60, -60, z, 60, -60, z, 60, 60, z, -60, 60, z};
      rd_addShape(e, 4, square, 1);
    };
    const auto addBlock = [&](double from, double to) {
      bound.element(rd_defineMatSymb(0x808080, 0x808080, 1, 0), [&](RDElement* e) {
        const double up[] = {0, 0, to - from};
        rd_beginSweepExtrude(e, up, nullptr, 1, 1);
        addSquare(e, from);
        rd_endSweep(e);
      });
    };
    const Definition clip{{{{0, 0, -1, -cut}}}};
    rd_defineTransClip(bound.view, 7, 0, nullptr, 0, clip.host());
    rd_pushTransClip(bound.view, 7);
    addBlock(-40, 0), addBlock(0.1, 0.4);
    bound.element(rd_defineMatSymb(0x808080, 0x808080, 1, 0), [](RDElement* e) {
      const double line[] = {-60, 0, 0.4, 60, 0, 0.4};
      rd_addLineStrip(e, 2, line);
    });
    rd_popTransClip(bound.view);
    bound.element(rd_defineMatSymb(0x0000FF, 0x0000FF, 1, 0), [&](RDElement* e) { addSquare(e, cut); });
    const Picture picture = bound.paint();
    EXPECT_GT(picture.count(0xFF0000), 200u) << width;
    EXPECT_EQ(picture.count(0xFF0000) + picture.count(0xFFFFFF), picture.pixels.size()) << width;
  }
}

// Rounding puts them to either side.
TEST(Pictures, PointsAndLinesInThePlaneOfAClipStay) {
  size_t seen[2];
  for (const bool clipped : {false, true}) {
    BoundView bound(side, side);
    define(bound.view, frusta[1]);
    const Vec3d normal{0.36, 0.48, 0.8};
    const Definition clip{{{{1, 0, 0, 20}, {normal.x, normal.y, normal.z, clipped ? 0.0 : -100}}}};
    rd_defineTransClip(bound.view, 7, 0, nullptr, 0, clip.host());
    rd_pushTransClip(bound.view, 7);
    bound.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), [&](RDElement* e) {
      std::vector<double> points;
      for (int i = 0; i < 400; ++i) {
        const double x = 4.7 * (i % 20), y = 4.7 * (i / 20);
        points.insert(points.end(), {x, y, -(x * normal.x + y * normal.y) / normal.z});
      }
      rd_addPoints(e, 400, points.data(), nullptr);
      rd_addLineStrip(e, 20, points.data());
    });
    const Picture picture = bound.paint();
    seen[clipped] = picture.pixels.size() - picture.count(0xFFFFFF);
  }
  EXPECT_GT(seen[0], 200u);
  EXPECT_EQ(seen[1], seen[0]);
}

// Definitions and points with values that no drawing should contain: whatever is painted lies inside the sound planes.
TEST(Pictures, SurviveAnything) {
  Dice dice;
  const double odd[] = {0, -0.0, 1e-300, 1e30, -1e30, NAN, 1e300, DBL_MAX, INFINITY, -INFINITY};
  const auto number = [&](double low, double high, size_t kinds = 10) {
    return dice.below(40) ? dice(low, high) : odd[dice.below(kinds)];
  };
  const Frustum& frustum = frusta[0];
  for (int round = 0; round < 100 * dice.rounds; ++round) {
    SCOPED_TRACE(testing::Message() << "seed " << dice.seed << ", round " << round);
    Definition given, sound;
    for (size_t pieces = dice.below(5); pieces > 0; --pieces) {
      Definition::Piece piece, kept;
      for (size_t planes = dice.below(dice.below(20) ? 6 : 2000); planes > 0; --planes) {
        const double angle = dice(0, 6.3);
        const Definition::HalfSpace h{number(0.9, 1.1) * std::cos(angle), number(0.9, 1.1) * std::sin(angle), 0,
                                      number(-60, 30), dice.below(2) == 0};
        piece.push_back(h);
        const double length = std::hypot(h.x, h.y);
        if (length > 0 && std::isfinite(length) && std::isfinite(h.d / length))
          kept.push_back({h.x / length, h.y / length, 0, h.d / length});
      }
      given.add(piece);
      if (!kept.empty()) sound.add(kept);
    }
    BoundView bound(side, side);
    define(bound.view, frustum);
    rd_defineTransClip(bound.view, 7, 0, nullptr, 0, given.host());
    rd_pushTransClip(bound.view, 7);
    for (int element = 0; element < 4; ++element) {
      std::vector<double> points;
      const int count = int(dice.below(40));
      for (int i = 0; i < 3 * count; ++i) points.push_back(i % 3 == 2 ? 0 : number(-20, 120));
      bound.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), [&](RDElement* e) {
        if (element == 0) rd_addLineStrip(e, count, points.data());
        if (element == 1) rd_addPoints(e, count, points.data(), nullptr);
        if (element == 2) rd_addShape(e, count, points.data(), 1);
        if (element == 3) rd_addPolys(e, 3, 0, nullptr, count, points.data(), nullptr, nullptr, nullptr);
      });
    }
    const Picture picture = bound.paint();
    if (sound.pieces.empty()) continue;
    for (int y = 0; y < side; ++y) {
      for (int x = 0; x < side; ++x) {
        if (picture.at(x, y) == 0xFFFFFF) continue;
        // Two pixels and a half: where a point lies far out, half a pixel is forgiven, and soft edges reach on.
        ASSERT_GT(sound.depth(frustum.under(x + 0.5, y + 0.5)), -2.5 * 100 / side) << x << ' ' << y;
      }
    }
  }
}
