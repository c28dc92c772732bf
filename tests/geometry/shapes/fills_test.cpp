// Filled areas of all kinds: zoomed, textured, as clips.
#include <gtest/gtest.h>

#include "tests/geometry/shapes/drawn_pieces.h"
#include "tests/support/bound_view.h"

namespace {

constexpr uint32_t paper = 0xFFFFFF;

void addCircle(RDElement* e, Vec2d centre, double radius) {
  const double up[] = {0, 0, 1}, c[] = {centre.x, centre.y, 0};
  rd_addCircle(e, c, up, radius, 1);
}
void addRectangle(RDElement* e, Vec2d low, Vec2d high) {
  const double corners[] = {low.x, low.y, 0, high.x, low.y, 0, high.x, high.y, 0, low.x, high.y, 0};
  rd_addShape(e, 4, corners, 1);
}
void addPlateWithHole(RDElement* e, Vec2d low, Vec2d high, Vec2d hole, double radius) {
  rd_beginComplexShape(e, 1);
  addRectangle(e, low, high);
  addCircle(e, hole, radius);
  rd_endComplex(e);
}

TEST(Fills, AreRoundAndWholeAtEveryScale) {
  const Vec2d centre{7, 3};
  constexpr double radius = 100;
  const struct {
    const char* name;
    bool inside;
    void (*add)(RDElement*, Vec2d centre);
  } kinds[] = {
      {"circle", true, [](RDElement* e, Vec2d c) { addCircle(e, c, radius); }},
      {"arc", true,
       [](RDElement* e, Vec2d c) {
         const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, at[] = {c.x, c.y, 0}, start = 0, sweep = 6.1;
         rd_addArcEllipse(e, at, nullptr, x, y, radius, radius, &start, &sweep, 1);
       }},
      {"hole", false,
       [](RDElement* e, Vec2d c) {
         addPlateWithHole(e, {-300, -300}, {300, 300}, c, radius);
       }},
  };
  for (const auto& kind : kinds)
    for (const bool shaded : {false, true})
      for (const double angle : {0.9, 2.0})
        for (double scale = 0.4; scale < 5e4; scale *= 4) {
          BoundView view(100, 100);
          if (shaded) rd_viewSmooth(view.view, 0, 1);
          view.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), [&](RDElement* e) { kind.add(e, centre); });
          const double h = 50 / scale, x = centre.x + radius * std::cos(angle), y = centre.y + radius * std::sin(angle);
          const double p0[] = {x - h, y - h, -10}, p1[] = {x + h, y - h, -10}, p2[] = {x - h, y + h, -10},
                       p3[] = {x - h, y - h, 10};
          rd_defineFrustum(view.view, p0, p1, p2, p3, 1);
          const Picture picture = view.paint();
          size_t wrong = 0;
          for (int j = 0; j < 100; ++j)
            for (int i = 0; i < 100; ++i) {
              const double away =
                  std::hypot(x - h + (i + 0.5) / scale - centre.x, y + h - (j + 0.5) / scale - centre.y);
              if (std::abs(away - radius) * scale < 1.5) continue;
              wrong += (picture.at(i, j) != paper) != ((away < radius) == kind.inside);
            }
          EXPECT_EQ(wrong, 0u) << kind.name << " at " << angle << ", scale " << scale << ", shaded " << shaded;
        }
}

// Equal arcs have equal corners, whichever element they belong to.
TEST(Fills, ADiscFillsItsHole) {
  for (const double fraction : {1.0, 0.5})  // without and with perspective
    for (int i = 0; i < 20; ++i) {
      const Vec2d centre{35 + 3.1 * i, 80 - 2.7 * i};
      const double radius = 3 + 2.3 * i;
      BoundView view(100, 100);
      rd_viewSmooth(view.view, 0, 0);
      const double p0[] = {0, 0, -50}, p1[] = {100, 0, -50}, p2[] = {0, 100, -50}, p3[] = {0, 0, 50};
      rd_defineFrustum(view.view, p0, p1, p2, p3, fraction);
      const RDMatSymb* symbology = rd_defineMatSymb(0, 0xFFC080, 1, 0);
      view.element(symbology, [&](RDElement* e) { addPlateWithHole(e, {-99, -99}, {199, 199}, centre, radius); });
      view.element(symbology, [&](RDElement* e) { addCircle(e, centre, radius); });
      const Picture picture = view.paint();
      EXPECT_EQ(picture.count(paper), 0u) << "radius " << radius << ", fraction " << fraction;
    }
}

// A lone rectangle shows how it should look, for the others have the same extent.
TEST(Fills, TexturesAndGradientsSpanTheirOwnArea) {
  std::vector<uint8_t> texels;
  for (int y = 0; y < 64; ++y)
    for (int x = 0; x < 64; ++x) texels.insert(texels.end(), {uint8_t(4 * x), uint8_t(4 * y), 0, 255});
  BoundView first;
  rd_defineTexture(1, "t", 64, 64, 0, 0, texels.data());
  rd_defineFullRenderMaterial(1, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "m", 0);
  rd_setRenderTexture(1, 1, 0, nullptr, 0, 0);
  const uint32_t colours[] = {0x0000FF, 0xFF0000, 0x00FF00};
  for (int mode = 0; mode <= 6; ++mode) {  // 0: the texture
    RDGradientFill* gradient =
        mode ? rd_defineGradientFill(0.3, 0, mode, 3, colours, nullptr, nullptr, nullptr) : nullptr;
    const RDMatSymb* symbology = rd_defineFullMatSymb(0, 0xFFFFFF, 1, 0, 0, 0, 0, gradient, 0, !mode);
    Picture pictures[4];
    for (int kind = 0; kind < 4; ++kind) {
      BoundView view(100, 60);
      rd_viewSmooth(view.view, 0, 4 + 8 + 32);
      view.element(symbology, [&](RDElement* e) {
        if (kind) addRectangle(e, {-5000, 700}, {-4990, 900});
        if (kind < 2) addRectangle(e, {10, 10}, {90, 50});
        if (kind == 2) addPlateWithHole(e, {10, 10}, {90, 50}, {80, 40}, 5);
        const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, centre[] = {50, 30, 0};
        if (kind == 3) rd_addArcEllipse(e, centre, nullptr, x, y, 40, 20, nullptr, nullptr, 1);
      });
      pictures[kind] = view.paint();
    }
    for (int kind = 1; kind < 4; ++kind)
      for (const Vec2d p : {Vec2d{50, 30}, {25, 25}, {40, 45}, {70, 20}, {60, 35}})
        for (int shift = 0; shift < 24; shift += 8)
          EXPECT_NEAR(pictures[kind].at(int(p.x), int(p.y)) >> shift & 255,
                      pictures[0].at(int(p.x), int(p.y)) >> shift & 255, 12)
              << "mode " << mode << ", kind " << kind << " at " << p.x << ", " << p.y;
  }
}

// Seen from the front, a hatched wall looks like the same area in the plan.
TEST(Fills, HatchesRunOnWallsAsInThePlan) {
  uint8_t texels[16 * 16];
  for (int i = 0; i < 16 * 16; ++i) texels[i] = (i / 16 + i % 16) % 16 < 5 ? 255 : 0;
  const struct {
    const char* name;
    Vec3d right, up;
    bool placed;  // by the transform of the element
  } planes[] = {{"plan", {1, 0, 0}, {0, 1, 0}, false},
                {"xz", {1, 0, 0}, {0, 0, 1}, false},
                {"yz", {0, 1, 0}, {0, 0, 1}, false},
                {"placed", {1, 0, 0}, {0, 0, 1}, true},
                {"leaning", {1, 0, 0}, {0, 0.06, std::sqrt(1 - 0.06 * 0.06)}, false}};
  for (const bool clockwise : {false, true}) {
    Picture plan;
    for (const auto& plane : planes) {
      BoundView view(200, 100);
      rd_viewWireframe(view.view, 0, 1);
      rd_defineTexture(1, "hatch", 16, 16, 1, 5, texels);
      const double size[] = {1 / 16.0, 0, 0, 0, 1 / 16.0, 0};
      rd_setFillTexture(1, 1, size);
      const Vec3d &u = plane.right, &v = plane.up, n = cross(u, v);
      const double place[] = {u.x, v.x, n.x, 0, u.y, v.y, n.y, 0, u.z, v.z, n.z, 0, 0, 0, 0, 1};
      RDElement* e = rd_beginElement(view.cache, 1, plane.placed ? place : nullptr);
      rd_setElemMatSymb(e, rd_defineMatSymbExt(0, 0x303030, 1, 0, 0, 0, 0, 1, 0));
      const auto at = [&](double x, double y) { return plane.placed ? Vec3d{x, y, 0} : u * x + v * y; };
      const auto rectangle = [&](double x, double y, double width, double height) {
        Vec3d corners[] = {at(x, y), at(x + width, y), at(x + width, y + height), at(x, y + height)};
        if (clockwise) std::swap(corners[1], corners[3]);
        rd_addShape(e, 4, &corners[0].x, 1);
      };
      rectangle(5, 5, 50, 90);
      rd_beginComplexShape(e, 1);
      rectangle(65, 5, 60, 90), rectangle(75, 25, 30, 30);
      rd_endComplex(e);
      const Vec3d centre = at(165, 50), normal = (plane.placed ? Vec3d{0, 0, 1} : n) * (clockwise ? -1.0 : 1.0);
      rd_addCircle(e, &centre.x, &normal.x, 30, 1);
      rd_endElement(e);
      rd_assignElementToView(view.view, e, 0);
      const Vec3d low = n * -10.0, right = low + u * 200.0, up = low + v * 100.0, near = n * 10.0;
      rd_defineFrustum(view.view, &low.x, &right.x, &up.x, &near.x, 1);
      rd_paintFrame(view.view, 9, 0, 0);
      const Picture picture = view.picture();
      if (&plane == planes) {
        plan = picture;
        EXPECT_GT(plan.count(0x303030), 2000u);
      }
      EXPECT_LT(picture.differences(plan), 100u) << plane.name << (clockwise ? ", clockwise" : "");
    }
  }
}

// An outline would not be seen around an area of one colour; around a hatch it is.
TEST(Fills, HatchesHaveAnOutlineInTheirOwnColourToo) {
  constexpr uint32_t grey = 0x303030;
  uint8_t texels[16 * 16];
  for (int i = 0; i < 16 * 16; ++i) texels[i] = i / 16 < 3 ? 255 : 0;
  const double size[] = {1 / 16.0, 0, 0, 0, 1 / 16.0, 0};
  for (const uint32_t attributes : {0, 1, 0x200}) {
    BoundView view(100, 80);
    rd_viewWireframe(view.view, 0, 1);
    const double p0[] = {0, 0, -10}, p1[] = {100, 0, -10}, p2[] = {0, 80, -10}, near[] = {0, 0, 10};
    rd_defineFrustum2d(view.view, p0, p1, p2, near);
    rd_setDispListAttributes(view.view, attributes);
    rd_defineTexture(1, "hatch", 16, 16, 1, 5, texels), rd_setFillTexture(1, 1, size);
    const RDMatSymb* symbology = rd_defineMatSymbExt(grey, grey, 1, 0, 0, 0, 0, 1, 0);
    view.element(symbology, [](RDElement* e) { addRectangle(e, {10, 10}, {90, 70}); });
    rd_paintFrame(view.view, 9, nullptr, nullptr);
    const Picture picture = view.picture();
    EXPECT_EQ(picture.at(10, 35), grey) << "list attributes " << attributes;
    EXPECT_EQ(picture.at(11, 35), paper) << "list attributes " << attributes;
  }
}

TEST(Fills, ClipWithTheStencilAsWithPlanes) {
  const double identity[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  Picture pictures[2];
  for (const bool planes : {false, true}) {
    BoundView view(300, 200);
    if (planes) rd_setDispListAttributes(view.view, 0x400);
    RDElement* clip = rd_beginElement(view.cache, view.nextId++, nullptr);
    addPlateWithHole(clip, {30, 30}, {270, 170}, {120, 100}, 50);
    addCircle(clip, {270, 100}, 25);
    rd_endElement(clip);
    rd_defineTransClipFill(view.view, 3, 0, identity, 0, clip);
    rd_pushTransClip(view.view, 3);
    const RDMatSymb* symbology = rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0);
    for (int i = 0; i < 20; ++i)
      view.element(symbology, [&](RDElement* e) { addRectangle(e, {15.0 * i, 0}, {15.0 * i + 8, 200}); });
    rd_popAll(view.view);
    view.element(symbology, [&](RDElement* e) { addRectangle(e, {0, 190}, {300, 200}); });
    pictures[planes] = view.paint();
    EXPECT_EQ(pictures[planes].at(120, 100), paper);  // in the hole
    EXPECT_NE(pictures[planes].at(50, 100), paper);
    EXPECT_NE(pictures[planes].at(288, 100), paper);
    EXPECT_EQ(pictures[planes].at(4, 100), paper);
    EXPECT_NE(pictures[planes].at(12, 195), paper);  // no longer clipped
  }
  EXPECT_LT(pictures[0].differences(pictures[1]), 60u);
}

TEST(Fills, AreCutOutByTheAlphaOfTheirTexture) {
  BoundView view(100, 100);
  rd_viewSmooth(view.view, 0, 4 + 8 + 32);
  std::vector<uint8_t> texels;
  for (int y = 0; y < 20; ++y)
    for (int x = 0; x < 20; ++x) {
      const bool hole = x >= 5 && x < 10 && y >= 10 && y < 15;
      texels.insert(texels.end(), {200, 0, 0, uint8_t(hole ? 0 : 255)});
    }
  rd_defineTexture(1, "t", 20, 20, 1, 0, texels.data());
  rd_defineFullRenderMaterial(1, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "m", 0);
  rd_setRenderTexture(1, 1, 0, nullptr, 0, 0);

  const int32_t count = rd_getAlphaOutlines(1, 0, nullptr, nullptr);
  ASSERT_EQ(count, 10);
  std::vector<float> before(20), after(20);
  std::vector<uint8_t> flags(10);
  EXPECT_EQ(rd_getAlphaOutlines(1, 9, before.data(), flags.data()), 0);
  EXPECT_EQ(rd_getAlphaOutlines(1, 10, before.data(), flags.data()), 10);
  EXPECT_EQ(flags, (std::vector<uint8_t>{1, 0, 0, 0, 0, 1, 0, 0, 0, 0}));
  Vec2f low{1, 1}, high;
  for (size_t i = 10; i < 20; i += 2) {  // the hole
    low = {std::min(low.x, before[i]), std::min(low.y, before[i + 1])};
    high = {std::max(high.x, before[i]), std::max(high.y, before[i + 1])};
  }
  EXPECT_EQ(low, (Vec2f{0.25f, 0.5f}));
  EXPECT_EQ(high, (Vec2f{0.5f, 0.75f}));

  view.element(rd_defineFullMatSymb(0, 0xFFFFFF, 1, 0, 0, 0, 0, nullptr, 0, 1), [](RDElement* e) {
    addRectangle(e, {0, 0}, {100, 100});
  });
  rd_paintFrame(view.view, 9, nullptr, nullptr);
  const Picture picture = view.picture();
  EXPECT_EQ(picture.at(37, 62), paper);
  EXPECT_EQ(picture.at(37, 37), 0xC80000u);
  EXPECT_EQ(picture.at(62, 62), 0xC80000u);
  EXPECT_EQ(rd_getAlphaOutlines(1, 10, after.data(), flags.data()), 10);
  EXPECT_EQ(before, after);
}

// A railing: its bars are a texel wide. Only edges follow the outline of what is opaque.
TEST(Fills, ShowEachTexelWithinTheEdgesOfWhatIsOpaque) {
  std::vector<uint8_t> texels;
  for (int i = 0; i < 64 * 64; ++i)
    texels.insert(texels.end(), {0, 0, 200, uint8_t(i / 64 > 7 && i / 64 < 56 && i % 8 == 4 ? 255 : 0)});
  rd_defineTexture(1, "railing", 64, 64, 1, 6, texels.data());
  rd_defineFullRenderMaterial(1, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "m", 0);
  rd_setRenderTexture(1, 1, 0, nullptr, 0, 0);
  const RDMatSymb* const look = rd_defineFullMatSymb(0x00FF00, 0xFFFFFF, 1, 0, 0, 0, 0, nullptr, 0, 1);
  const double corners[] = {10, 10, 0, 90, 10, 0, 90, 90, 0, 10, 90, 0}, uv[] = {0, 0, 1, 0, 1, 1, 0, 1};
  Picture shape, mesh;
  for (Picture* seen : {&shape, &mesh}) {
    BoundView view(100, 100);
    rd_viewSmooth(view.view, 0, 4 + 8 + 32);
    view.element(look, [&](RDElement* e) {
      seen == &shape ? rd_addShape(e, 4, corners, 1) : rd_addPolys(e, 4, 0, nullptr, 4, corners, nullptr, uv, nullptr);
    });
    rd_paintFrame(view.view, 9, nullptr, nullptr);
    *seen = view.picture();
    rd_viewSmooth(view.view, 0, 1 + 4 + 8 + 32);
    rd_paintFrame(view.view, 9, nullptr, nullptr);
    EXPECT_EQ(view.picture().at(50, 10) == paper, seen == &shape) << "an edge along what is clear";
  }
  EXPECT_LT(shape.count(paper), 9500u);
  EXPECT_TRUE(samePicture(shape, mesh, 8));
}

// Two trees of one element, one behind the other.
TEST(Fills, AreFoundWhereTheirTextureShows) {
  std::vector<uint8_t> texels;
  for (int i = 0; i < 64 * 64; ++i)
    texels.insert(texels.end(), {0, 160, 0, uint8_t(std::hypot(i % 64 - 31.5, i / 64 - 31.5) < 24 ? 255 : 0)});
  rd_defineTexture(1, "tree", 64, 64, 1, 6, texels.data());
  rd_defineFullRenderMaterial(1, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "m", 0);
  rd_setRenderTexture(1, 1, 0, nullptr, 0, 0);
  BoundView view(120, 80);
  rd_viewSmooth(view.view, 0, 4 + 8 + 32);
  const double eye[] = {180, -165, 170}, ahead[] = {-3, 4, -3}, up[] = {0, 0, 1};
  rd_defineCamera(view.view, eye, ahead, up, -45, 45, -30, 30, 100, 500, 300, 0);
  view.element(rd_defineFullMatSymb(0, 0xFFFFFF, 1, 0, 0, 0, 0, nullptr, 0, 1), [](RDElement* e) {
    for (const double y : {0, 40}) {
      const double corners[] = {0, y, 0, 30, y, 0, 30, y + 9, 30, 0, y + 9, 30};
      rd_addShape(e, 4, corners, 1);
    }
  });
  rd_paintFrame(view.view, 9, nullptr, nullptr);
  const Picture picture = view.picture();
  size_t seen = 0, found = 0;
  for (int y = 0; y < 80; ++y)
    for (int x = 0; x < 120; ++x) {
      if (picture.at(x, y) == paper) continue;
      const double point[] = {x + 0.5, y + 0.5};
      rd_bookmark(view.view, 0, 0);
      ++seen, found += rd_locate(view.view, point, 0.5, 0, nullptr, nullptr) != nullptr;
      rd_bookmark(view.view, 0, 1);
    }
  EXPECT_GT(seen, 1000u);
  EXPECT_EQ(found, seen);
}

// The paper, too, covers what was drawn there.
TEST(Fills, AreWhitedOutWithTheirOutline) {
  for (const double tilt : {0.0, 0.5}) {
    BoundView view(100, 80);
    rd_viewWireframe(view.view, 0, 1);
    const double corners[] = {20, 15, 0, 70, 20, 50 * tilt, 75, 60, 55 * tilt, 25, 65, 5 * tilt};
    view.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 2, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
    rd_paintFrame(view.view, 9, nullptr, nullptr);
    EXPECT_GT(view.picture().count(0x80C0FF), 1000u);
    rd_whiteOut(view.view, 9);
    EXPECT_EQ(view.picture().count(paper), 8000u) << tilt;
  }
}

// As parcels have it: neither their glass nor their hatch covers the border.
TEST(Fills, LieUnderTheirOutlineWhenTheyAreSeenThrough) {
  enum { FromAbove, Plan, Tilted };
  const uint8_t texels[] = {255, 0, 0, 255};
  const double transform[] = {0.2, 0, 0, 0, 0.2, 0};
  for (const int kind : {FromAbove, Plan, Tilted})
    for (const bool hatched : {false, true}) {
      BoundView view(100, 80);
      rd_defineTexture(7, "hatch", 2, 2, 1, 5, texels), rd_setFillTexture(7, 7, transform);
      rd_setViewAttributes(view.view, rd_getViewAttributes(view.view) | 0x400);  // hard lines
      const double p0[] = {0, 0, -99}, p1[] = {100, 0, -99}, p2[] = {0, 80, -99}, p3[] = {0, 0, 99};
      kind == Plan ? rd_defineFrustum2d(view.view, p0, p1, p2, p3) : rd_defineFrustum(view.view, p0, p1, p2, p3, 1);
      const RDMatSymb* const looks = hatched ? rd_defineMatSymbExt(0x0000C0, 0x40D0FF, 4, 0, 0, 0, 0, 7, 0)
                                             : rd_defineMatSymb(0x0000C0, 0xA040D0FF, 4, 0);
      const auto paint = [&](uint16_t fill) {
        double corners[] = {20, 15, 0, 70, 20, 0, 75, 60, 0, 25, 65, 0};
        for (int i = 0; i < 12 && kind == Tilted; i += 3) corners[i + 2] = 0.6 * corners[i] - 0.4 * corners[i + 1];
        RDElement* const e = view.element(looks, [&](RDElement* to) { rd_addShape(to, 4, corners, fill); });
        rd_paintFrame(view.view, 9, nullptr, nullptr);
        rd_deleteElement(e);
        return view.picture();
      };
      const Picture border = paint(0), filled = paint(1);
      const size_t red = border.count(0xC00000), sinks = kind == Tilted ? red / 30 : 0;  // in some of its pixels
      EXPECT_GT(red, 500u);
      EXPECT_GT(filled.differences(border), 500u);
      EXPECT_GE(filled.count(0xC00000) + sinks, red) << "kind " << kind << ", hatched " << hatched;
    }
}

// The side that a clip makes is a side like the others.
TEST(Fills, HaveTheirOutlineWhereAClipEndsThem) {
  const double planes[] = {0, -1, 0, -40};
  std::vector<uint64_t> memory(sizeof(ClipDefinitionPiece) + sizeof(ClipDefinitionPlane));
  auto* const clip = reinterpret_cast<ClipDefinitionPiece*>(memory.data());
  clip->count = 1, clip->planes[0] = {{planes[0], planes[1], planes[2]}, planes[3], 0};
  for (const bool aslant : {false, true})
    for (const uint32_t line : {0x000000C0u, 0x800000C0u})
      for (const uint32_t fill : {0x0060C060u, 0x8060C060u}) {
        Picture pictures[2];
        for (const bool clipped : {false, true}) {
          BoundView view(100, 80);
          rd_viewWireframe(view.view, 0, 1);
          const double eye[] = {50, -200, 200}, ahead[] = {0, 230, -200}, up[] = {0, 0, 1};
          if (aslant) rd_defineCamera(view.view, eye, ahead, up, -50, 50, -40, 40, 10, 900, 300, 0);
          if (clipped) rd_defineTransClip(view.view, 1, 0, nullptr, 0, clip), rd_pushTransClip(view.view, 1);
          view.element(rd_defineMatSymb(line, fill, 6, 0), [&](RDElement* e) {
            addRectangle(e, {20, 10}, {80, clipped ? 70.0 : 40.0});
          });
          rd_paintFrame(view.view, 9, nullptr, nullptr);
          pictures[clipped] = view.picture();
        }
        EXPECT_LT(pictures[0].differences(pictures[1], 40), 60u) << aslant << ' ' << line << ' ' << fill;
      }
}

}  // namespace
