#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <set>
#include <sstream>

#include "base/restore.h"
#include "tests/display/definition.h"
#include "tests/support/exported_picture.h"
#include "tests/support/scratch_folder.h"
#include "tests/view/scene.h"
#include "view/view.h"

namespace {

// What an export delivers, a line a call: "polygon 4 mlllh", "clip 2 ...", "pop".
std::ostringstream* received;
std::vector<Vec2f> lastPoints;

template <char kind>
void path(int32_t count, const uint8_t* ops, const float* points, int32_t id) {
  *received << kind << id << ' ' << std::string(reinterpret_cast<const char*>(ops), size_t(count)) << '\n';
  lastPoints.clear();
  for (int32_t i = 0; i < count; ++i)
    if (ops[i] != 'h') lastPoints.push_back({points[0], points[1]}), points += 2;
}

int32_t exportTo(std::ostringstream& out, RDView* view, uint32_t flags = 0) {
  received = &out;
  return rd_paintExportPlot2(
      view, flags, path<'c'>, [] { *received << "pop\n"; },
      [](uint32_t line, uint32_t fill, int32_t width, uint32_t, int32_t, int32_t) {
        *received << "colours " << std::hex << line << ' ' << fill << std::dec << ' ' << width << '\n';
      },
      path<'l'>, path<'p'>, path<'l'>, path<'p'>, nullptr, nullptr, nullptr);
}

void bindPlot(RDView* view) { ASSERT_EQ(rd_assignPlot(view, 64, 48, 0, 0, 0, 0, 0, 0, 1, 64, 48, nullptr), 0); }

TEST(Export, DeliversPathsInPlotPixels) {
  Scene scene;
  std::ostringstream none;
  EXPECT_EQ(exportTo(none, scene.view), 17) << "a window is no plot";
  bindPlot(scene.view);
  scene.square(red, 5, 5);
  std::ostringstream out;
  ASSERT_EQ(exportTo(out, scene.view), 0);
  EXPECT_NE(out.str().find("colours ff ff"), std::string::npos) << out.str();
  EXPECT_NE(out.str().find("p1 ml"), std::string::npos) << out.str();
  // Pixels of the page count up from its bottom.
  Vec2f low{1e9f, 1e9f}, high{-1e9f, -1e9f};
  for (const Vec2f& p : lastPoints) {
    low = {std::min(low.x, p.x), std::min(low.y, p.y)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  }
  EXPECT_NEAR(low.x, 5, 1e-3);
  EXPECT_NEAR(low.y, 33, 1e-3);
  EXPECT_NEAR(high.x, 15, 1e-3);
  EXPECT_NEAR(high.y, 43, 1e-3);
  EXPECT_EQ(rd_needsPaint(scene.view), 1) << "no window shows it";
}

TEST(Export, LeavesNoLayerToWhatIsAssignedAfterIt) {
  Scene scene;
  look(scene.view, 0);
  scene.square(blue, 20, 20, 10, 5);
  rd_projectDepth(scene.view, 0.5);
  scene.square(green, 40, 20);
  rd_projectDepth(scene.view, 0);
  bindPlot(scene.view);
  std::ostringstream out;
  ASSERT_EQ(exportTo(out, scene.view), 0);
  scene.square(red, 20, 20);
  rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, nullptr, nullptr, nullptr);
  scene.paint();
  EXPECT_EQ(scene.at(25, 22), seenBlue);
}

TEST(Export, CallsTheHostOnceForWhatFollowsEachOther) {
  Scene scene;
  bindPlot(scene.view);
  for (int k = 0; k < 2; ++k)
    scene.element(rd_defineMatSymb(red, green, 1, 0), [](RDElement* e) {
      for (int i = 0; i < 3; ++i) {
        const double x = 10 + i, corners[] = {x, 5, 0, 30, 5, 0, 30, 25, 0};
        rd_addShape(e, 3, corners, 1);
      }
    });
  std::ostringstream out;
  ASSERT_EQ(exportTo(out, scene.view), 0);
  EXPECT_EQ(out.str(), "colours ff00 ff00 1\np1 mllhmllhmllh\np2 mllhmllhmllh\n");
}

TEST(Export, HiddenLineViewsDeliverEdgesAfterTheFillsInTheirStyle) {
  Scene scene;
  rd_viewRasterHLine(scene.view, 0, 1);
  const float colour[] = {0, 0, 1};
  rd_setEdgeStyle(scene.view, 0, 3, 0, colour, 0);
  bindPlot(scene.view);
  scene.square(green, 5, 5);
  scene.element(rd_defineMatSymb(red, red, 1, 0), [](RDElement* e) {
    const double corners[] = {30, 5, 0, 50, 5, 0, 50, 25, 0, 30, 25, 0};
    rd_addPolys(e, 4, 0, nullptr, 4, corners, nullptr, nullptr, nullptr);
  });
  std::ostringstream out;
  ASSERT_EQ(exportTo(out, scene.view), 0);
  const std::string text = out.str();
  for (const char* id : {"1 ", "2 "}) {
    const size_t fill = text.rfind(std::string("p") + id), edge = text.find(std::string("l") + id);
    EXPECT_TRUE(fill != std::string::npos && edge != std::string::npos && fill < edge) << text;
  }
  EXPECT_NE(text.find("colours ff0000 ff0000 3\nl"), std::string::npos) << text;
}

// Lines are cut where faces hide them, so paper-coloured fills have to hide only what is not, as what other layers
// hold.
TEST(Export, PaperFillsComeOnlyWhereTheyHideSomething) {
  Scene scene;
  rd_viewRasterHLine(scene.view, 0, 0);
  bindPlot(scene.view);
  scene.square(red, 5, 5, 10, 0), scene.square(red, 5, 5, 10, 2), scene.square(red, 40, 5, 10, 2);
  std::ostringstream bare, layered;
  ASSERT_EQ(exportTo(bare, scene.view), 0);
  EXPECT_EQ(bare.str().find("p"), std::string::npos) << bare.str();
  rd_projectDepth(scene.view, 0.5);
  scene.square(red, 8, 8, 10, 2), scene.square(red, 40, 30, 10, 2);
  ASSERT_EQ(exportTo(layered, scene.view), 0);
  EXPECT_NE(layered.str().find("p4"), std::string::npos) << layered.str();
  EXPECT_EQ(layered.str().find("p5"), std::string::npos) << layered.str();
}

// The ground of a viewlet is no paper to the fills of its parent.
TEST(Export, PaperFillsCoverAViewletThatLiesBelowThem) {
  Scene scene;
  bindPlot(scene.view);
  RDView* const viewlet = rd_createView();
  const double middle[] = {30, 20, 0};
  const float ground[] = {0, 1, 0};
  ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, middle, 40, 30, nullptr, ground), 0);
  constexpr uint32_t beforeParent = 0x100;
  rd_setDispListAttributes(viewlet, beforeParent);
  rd_viewRasterHLine(scene.view, 1, 0);
  scene.square(red, 25, 15);
  std::ostringstream out;
  ASSERT_EQ(exportTo(out, scene.view), 0);
  EXPECT_NE(out.str().find("\np1 "), std::string::npos) << out.str();
}

TEST(Export, LinesAreAsWideAsOnAPlot) {
  static std::set<int32_t> widths;
  Scene scene;
  bindPlot(scene.view);
  const double line[] = {5, 5, 0, 50, 5, 0};
  scene.element(rd_defineMatSymb(red, red, 3, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
  for (const int scale : {1, 4}) {
    rd_setRasterLineScale(scene.view, scale);
    widths.clear();
    rd_paintExportPlot2(
        scene.view, 0, nullptr, nullptr,
        [](uint32_t, uint32_t, int32_t width, uint32_t, int32_t, int32_t) { widths.insert(width); },
        [](int32_t, const uint8_t*, const float*, int32_t) {}, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(widths, (std::set<int32_t>{3 * scale}));
  }
}

TEST(Export, LeavesOutFillsThatAreSeenFromTheSide) {
  Scene scene;
  bindPlot(scene.view);
  const double wall[] = {10, 20, 0, 50, 20, 0, 50, 20, 2, 10, 20, 2};
  const double origin[3] = {}, place[] = {20, 20, 0}, right[] = {8, 0, 0};
  const RDGlyphRecord bar[] = {
      {0, 0, 0, 0, 0, 0, {}}, {1, 0, 0, 0, 0, 0, {}}, {1, 1, 0, 0, 0, 0, {}}, {0, 1, 0, 0, 0, 1, {}}};
  const uint16_t code = 'I';
  rd_addGlyphToFont(77, code, origin, 4, bar, 1);
  for (const double height : {0, 8}) {  // the second text leans back
    const double up[] = {0, height, 2};
    scene.element(rd_defineMatSymb(red, green, 1, 0), [&](RDElement* e) {
      rd_addTextString(e, 77, 1, 0, &code, place, right, up, nullptr);
      rd_addShape(e, 4, wall, 1);
      rd_addPolys(e, 4, 0, nullptr, 4, wall, nullptr, nullptr, nullptr);
    });
  }
  for (const bool smooth : {false, true}) {
    if (smooth) rd_viewSmooth(scene.view, 0, 0);
    std::ostringstream out;
    ASSERT_EQ(exportTo(out, scene.view), 0);
    EXPECT_EQ(out.str().find("p1 "), std::string::npos) << out.str();
    EXPECT_NE(out.str().find("p2 mlllh\n"), std::string::npos) << out.str();
  }
}

TEST(Export, LeavesOutLinesThatWindowsDoNotPaint) {
  Scene scene;
  bindPlot(scene.view);
  constexpr double corners[] = {5, 5, 0, 30, 5, 0, 30, 25, 0, 5, 25, 0}, middle[] = {40, 20};
  scene.element(rd_defineBlankMatSymb(red), [&](RDElement* e) {
    rd_addLineStrip(e, 4, corners);
    rd_addCircle2d(e, middle, 10, 0);
    rd_addPolys(e, 4, 0, nullptr, 4, corners, nullptr, nullptr, nullptr);
    rd_addShape(e, 4, corners, 1);
  });
  std::ostringstream out;
  ASSERT_EQ(exportTo(out, scene.view), 0);
  EXPECT_EQ(out.str().find("\nl"), std::string::npos) << out.str();
  EXPECT_NE(out.str().find("\np1 m"), std::string::npos) << out.str();
}

// Each edge that can be seen is one line.
TEST(Export, SolidsHaveWholeEdgesAndHideTheirBacks) {
  constexpr double x[] = {1, 0, 0}, y[] = {0, 1, 0}, z[] = {0, 0, 1}, middle[] = {30, 24, 0}, end[] = {40, 30, 5};
  constexpr double base[] = {10, 10, 0, 30, 12, 0, 28, 30, 0, 9, 28, 0};
  const std::pair<size_t, std::function<void(RDElement*)>> solids[] = {
      {1, [&](RDElement* e) { rd_addSphere(e, z, x, middle, 15, nullptr, nullptr); }},
      {2, [&](RDElement* e) { rd_addCone(e, x, y, middle, end, 9, 9, 1); }},
      {4,
       [&](RDElement* e) {
         const double way[] = {8, 6, 5};
         rd_beginSweepExtrude(e, way, nullptr, 1, 1), rd_addShape(e, 4, base, 1), rd_endSweep(e);
       }},
  };
  for (const auto& [lines, add] : solids) {
    Scene scene;
    rd_viewRasterHLine(scene.view, 0, 0);
    bindPlot(scene.view);
    scene.element(rd_defineMatSymb(red, green, 1, 0), add);
    std::ostringstream out;
    ASSERT_EQ(exportTo(out, scene.view), 0);
    std::istringstream text(out.str());
    size_t begun = 0;
    for (std::string line; std::getline(text, line);)
      if (line[0] == 'l') begun += size_t(std::ranges::count(line, 'm'));
    EXPECT_EQ(begun, lines) << out.str();
  }
}

TEST(Export, GlassShowsItsFarEdges) {
  constexpr double x[] = {1, 0, 0}, y[] = {0, 1, 0}, middle[] = {30, 24, 0}, end[] = {45, 24, -20};
  constexpr double box[] = {10, 10, 0,   30, 10, 0,   10, 25, 0,   30, 25, 0,
                            18, 16, -20, 38, 16, -20, 18, 31, -20, 38, 31, -20};
  constexpr int32_t faces[] = {1, 2, 4, 3, 5, 7, 8, 6, 1, 5, 6, 2, 3, 4, 8, 7, 1, 3, 7, 5, 2, 6, 8, 4};
  const struct {
    Vec2f far;  // that the near side lies over, in pixels from the top
    std::function<void(RDElement*)> add;
  } solids[] = {
      {{39, 24}, [&](RDElement* e) { rd_addCone(e, x, y, middle, end, 9, 9, 1); }},
      {{30, 25},
       [&](RDElement* e) { rd_addIndexedPolys(e, 4, 24, faces, nullptr, nullptr, box, nullptr, nullptr, nullptr, 0); }},
  };
  for (const auto& [far, add] : solids)
    for (const bool glass : {false, true}) {
      Scene scene;
      rd_viewSmooth(scene.view, 0, 1 | 32);
      bindPlot(scene.view);
      scene.element(rd_defineMatSymb(red, glass ? 0x8000FF00 : 0x00FF00, 1, 0), add);
      static std::vector<Vec2f> ends;
      ends.clear();
      const auto lines = [](int32_t count, const uint8_t*, const float* points, int32_t) {
        for (int32_t i = 0; i < count; ++i) ends.push_back({points[2 * i], 48 - points[2 * i + 1]});
      };
      ASSERT_EQ(rd_paintExportPlot2(scene.view, 0, nullptr, nullptr, nullptr, lines, nullptr, nullptr, nullptr, nullptr,
                                    nullptr, nullptr),
                0);
      EXPECT_EQ(std::ranges::any_of(ends, [&](Vec2f p) { return length(p - far) < 0.5f; }), glass) << far.x;
    }
}

// A pin in a bore, and others that hide parts of themselves and of each other.
void addParts(BoundView& view) {
  constexpr double x[] = {1, 0, 0}, y[] = {0, 1, 0}, z[] = {0, 0, 1};
  const auto add = [&](auto what) { view.element(rd_defineMatSymb(0, 0xC0C0C0, 1, 0), what); };
  add([&](RDElement* e) {
    const double base[] = {-75, -20, -30, -30, -20, -30, -30, 25, -30, -75, 25, -30}, middle[] = {-52.5, 2.5, -30};
    const double rise[] = {0, 0, 20};
    rd_beginSweepExtrude(e, rise, nullptr, 1, 1), rd_beginComplexShape(e, 1);
    rd_addShape(e, 4, base, 1), rd_addDisconnect(e), rd_addCircle(e, middle, z, 15, 0);
    rd_endComplex(e), rd_endSweep(e);
  });
  add([&](RDElement* e) {
    const double foot[] = {-52.5, 2.5, -45}, top[] = {-52.5, 2.5, 30};
    rd_addCone(e, x, y, foot, top, 10, 10, 1);
  });
  add([&](RDElement* e) {
    const double profile[] = {10, -15, -30, 55, -15, -30, 55, -15, -17, 25, -15, -17, 25, -15, 10, 10, -15, 10};
    const double way[] = {0, 30, 0};
    rd_beginSweepExtrude(e, way, nullptr, 1, 1), rd_addShape(e, 6, profile, 1), rd_endSweep(e);
  });
  add([&](RDElement* e) {
    const double profile[] = {25, -60, -20}, middle[] = {0, -60, -20};
    rd_addTorus(e, x, z, profile, 9, 9, x, y, middle, 25, 25, z, 2 * M_PI, 0);
  });
  add([&](RDElement* e) {
    const double foot[] = {50, 40, -20}, top[] = {50, 40, 20};
    rd_addCone(e, x, y, foot, top, 20, 20, 0);
  });
  add([&](RDElement* e) {
    const double ends[] = {-90, 2.5, 20, 90, 2.5, -5}, middle[] = {-52.5, 2.5, 15};
    rd_addLineStrip(e, 2, ends), rd_addCircle(e, middle, z, 22, 0);
  });
}

TEST(Export, CutsLinesWhereTheWindowHidesThem) {
  const Definition half{{{0.3, 1, 0, -8}}};
  for (const auto& [perspective, cut] : {std::pair(0, false), {1, false}, {0, true}}) {
    BoundView view(480, 360);
    const double eye[] = {300, -300, 260}, ahead[] = {-300, 300, -260}, up[] = {0, 0, 1};
    rd_defineCamera(view.view, eye, ahead, up, -100, 100, -75, 75, 10, 1000, 497, perspective);
    rd_viewRasterHLine(view.view, 0, 0);
    if (cut) rd_defineTransClip(view.view, 1, 0, nullptr, 0, half.host()), rd_pushTransClip(view.view, 1);
    addParts(view);
    const Picture painted = view.paint(), exported = exportedPicture(view, false);
    if (const char* folder = std::getenv("PICTURES")) {
      painted.writePng(std::string(folder) + "/painted.png");
      exported.writePng(std::string(folder) + "/exported.png");
    }
    EXPECT_LE(strays(painted, exported, false), 3) << perspective << cut;
    EXPECT_LE(strays(exported, painted, false), 3) << perspective << cut;
    static ptrdiff_t pieces, paths;
    pieces = paths = 0;
    rd_paintExportPlot2(
        view.view, 0, nullptr, nullptr, nullptr,
        [](int32_t count, const uint8_t* ops, const float*, int32_t) {
          pieces += std::count(ops, ops + count, 'm'), ++paths;
        },
        nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    EXPECT_LE(pieces, cut ? 60 : 32) << "crumbs";
    EXPECT_LE(paths, 6) << "more than one for an element";
  }
}

TEST(Export, DeliversHiddenEdgesInTheirStyle) {
  BoundView view(480, 360);
  const double eye[] = {300, -300, 260}, ahead[] = {-300, 300, -260}, up[] = {0, 0, 1};
  rd_defineCamera(view.view, eye, ahead, up, -100, 100, -75, 75, 10, 1000, 497, 0);
  rd_viewRasterHLine(view.view, 0, 0);
  const RDMatSymb *const wide = rd_defineMatSymb(0, 0, 3, 0), *const thin = rd_defineMatSymb(0, 0, 1, 0);
  addParts(view);
  rd_setEdgeOverrides(view.view, 0, thin, 0x10, thin, 0x10, 0);
  const Picture painted = view.paint(), exported = exportedPicture(view, false);
  EXPECT_LE(strays(painted, exported, false), 3);
  EXPECT_LE(strays(exported, painted, false), 3);
  rd_setEdgeOverrides(view.view, 0, wide, 0x10, thin, 0x10, 0);
  static std::set<int32_t> widths;
  widths.clear();
  rd_paintExportPlot2(
      view.view, 0, nullptr, nullptr,
      [](uint32_t, uint32_t, int32_t w, uint32_t, int32_t, int32_t) { widths.insert(w); },
      [](int32_t, const uint8_t*, const float*, int32_t) {}, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  EXPECT_TRUE(widths.contains(1) && widths.contains(3));
}

// A page that shows the world from x = left on, y up.
void bindPage(BoundView& view, int left, int width, int height) {
  const double x = left, right = left + width, top = height;
  const double corner[] = {x, 0, -50}, across[] = {right, 0, -50}, up[] = {x, top, -50}, near[] = {x, 0, 50};
  ASSERT_EQ(rd_assignPlot(view.view, width, height, 0, 0, 0, 0, 0, 0, 1, width, height, nullptr), 0);
  rd_defineFrustum(view.view, corner, across, up, near, 1);
}

// Pixels of a page that the lines of the first elements cover, where a bit of a style is a pixel long.
std::set<std::pair<int, int>> dashesOn(BoundView& view, int left, int width, int32_t lastId) {
  static std::set<std::pair<int, int>> dark;
  static uint32_t style;
  static int32_t last;
  dark.clear(), last = lastId;
  bindPage(view, left, width, 150);
  const auto draw = [](int32_t count, const uint8_t* ops, const float* p, int32_t id) {
    for (const std::vector<Vec2f>& line : linesOfPath(count, ops, p)) {
      float before = 0;
      for (size_t i = 1; i < line.size() && id <= last; ++i) {
        const Vec2f way = line[i] - line[i - 1];
        const float size = length(way);
        for (float at = 0.25f; at < size; at += 0.5f)
          if (const Vec2f place = line[i - 1] + way * (at / size); style << (int(before + at) & 31) >> 31)
            dark.emplace(int(place.x), int(place.y));
        before += size;
      }
    }
  };
  rd_paintExportPlot2(
      view.view, 0, nullptr, nullptr, [](uint32_t, uint32_t, int32_t, uint32_t s, int32_t, int32_t) { style = s; },
      draw, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  return dark;
}

TEST(Export, CutsLeaveDashesInTheirPlaces) {
  const auto dashes = [](bool clip, bool plate, int left, int width) {
    BoundView view(400, 150);
    rd_viewRasterHLine(view.view, 0, 0);
    const Definition planes{{{0.8, 0.6, 0, 90}, {-0.8, -0.6, 0, -180}}, {{0.8, 0.6, 0, 230}}};
    rd_defineTransClip(view.view, 1, 0, nullptr, 0, clip ? planes.host() : nullptr);
    rd_pushTransClip(view.view, 1);
    const RDMatSymb* const dashed = rd_defineMatSymb(0, 0, 1, 0xFFFF0000);
    view.element(dashed, [](RDElement* e) {
      const double bent[] = {7, 20, 0, 190, 50, 0, 393, 30, 0};
      rd_addLineStrip(e, 3, bent);
    });
    view.element(dashed, [](RDElement* e) {
      const double poles[] = {5, 140, 0, 120, 0, 0, 280, 200, 0, 390, 60, 0};
      rd_addBezier(e, 4, 3, poles, nullptr, 0);
    });
    view.element(dashed, [](RDElement* e) {
      const double centre[] = {200, 75, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0};
      rd_addArc(e, centre, x, y, 150, 60, 1, 6.283185307179586);
    });
    rd_popAll(view.view);
    if (plate)
      view.element(rd_defineMatSymb(0, 0, 1, 0), [](RDElement* e) {
        const double corners[] = {145, 0, 10, 210, 0, 10, 230, 150, 10, 130, 150, 10};
        rd_addShape(e, 4, corners, 1);
      });
    return dashesOn(view, left, width, 3);
  };
  const std::set<std::pair<int, int>> whole = dashes(false, false, 0, 400);
  ASSERT_GT(whole.size(), 500u);
  struct {
    bool clip, plate;
    int left, width;
  } constexpr cuts[] = {{true, false, 0, 400}, {false, true, 0, 400}, {false, false, 113, 200}, {true, true, 71, 300}};
  for (const auto& [clip, plate, left, width] : cuts) {
    SCOPED_TRACE(testing::Message() << "clip " << clip << ", plate " << plate << ", from " << left);
    size_t count = 0, strays = 0;
    for (const auto& [x, y] : dashes(clip, plate, left, width)) {
      bool found = false;
      for (int i = 0; i < 9; ++i) found |= whole.contains({x + left + i % 3 - 1, y + i / 3 - 1});
      ++count, strays += !found;
    }
    EXPECT_GT(count, 200u);
    EXPECT_LE(strays, 4u);
  }
}

// Hosts know no bits that are longer than others.
TEST(Export, DashesOfEdgesAreAsLongAsInTheWindow) {
  static uint32_t style;
  static std::map<long, int> lengths;
  BoundView view(300, 100);
  for (const double z : {-10, 10})
    view.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) {
      const double corners[] = {10 - z, 30 - z, z, 290 + z, 30 - z, z, 290 + z, 70 + z, z, 10 - z, 70 + z, z};
      rd_addShape(e, 4, corners, 1);
    });
  rd_viewRasterHLine(view.view, 0, 0);
  rd_setEdgeStyle(view.view, 0, 1, 0xFF00FF00, nullptr, 0), rd_setEdgePatternScale(view.view, 3);
  bindPage(view, 0, 300, 100);
  rd_paintExportPlot2(
      view.view, 0, nullptr, nullptr, [](uint32_t, uint32_t, int32_t, uint32_t s, int32_t, int32_t) { style = s; },
      [](int32_t count, const uint8_t* ops, const float* p, int32_t id) {
        for (const std::vector<Vec2f>& line : linesOfPath(count, ops, p))
          if (id == 1 && line.size() == 2 && !style) ++lengths[std::lround(length(line[1] - line[0]))];
      },
      nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  EXPECT_GE(lengths[24], 10);
}

// The dashes of several would fill each other's gaps, and they lie below the lines that are seen.
TEST(Export, HiddenEdgesInOnePlaceComeOnceAndFirst) {
  static int32_t width;
  static double length;
  static bool inOrder;
  BoundView view(200, 150);
  for (const double side : {110, 60})  // two plates behind each other, seen from the front
    view.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) {
      const double x = side > 100 ? 20 : 40, z = side > 100 ? 5 : -5, away[] = {0, 0, -2};
      const double corners[] = {x, x, z, x + side, x, z, x + side, x + side, z, x, x + side, z};
      rd_beginSweepExtrude(e, away, nullptr, 1, 1), rd_addShape(e, 4, corners, 1), rd_endSweep(e);
    });
  rd_viewRasterHLine(view.view, 0, 0);
  rd_setEdgeOverrides(view.view, 0, rd_defineMatSymb(0, 0, 3, 0), 0x10, rd_defineMatSymb(0, 0, 1, 0), 0x10, 0);
  ASSERT_EQ(rd_assignPlot(view.view, 200, 150, 0, 0, 0, 0, 0, 0, 1, 200, 150, nullptr), 0);
  length = 0, inOrder = true, width = 1;
  const auto measure = [](int32_t count, const uint8_t* ops, const float* p, int32_t) {
    for (const std::vector<Vec2f>& line : linesOfPath(count, ops, p))
      for (size_t i = 1; i < line.size() && width == 1; ++i) length += ::length(line[i] - line[i - 1]);
  };
  rd_paintExportPlot2(
      view.view, 0, nullptr, nullptr,
      [](uint32_t, uint32_t, int32_t w, uint32_t, int32_t, int32_t) { inOrder &= w >= std::exchange(width, w); },
      measure, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  EXPECT_NEAR(length, 4 * 60 + 4 * 110, 20);
  EXPECT_TRUE(inOrder);
}

// A host that puts them over a picture asks for no fills, which would hide what came before.
TEST(Export, LinesAloneAreHiddenByAllThatIsBeforeThem) {
  BoundView view;
  rd_viewSmooth(view.view, 0, 1);
  const auto square = [&](uint32_t fill, double x, double size, double z) {
    view.element(rd_defineMatSymb(0, fill, 1, 0), [&](RDElement* e) {
      const double corners[] = {x, x, z, x + size, x, z, x + size, x + size, z, x, x + size, z};
      rd_addShape(e, 4, corners, 1);
    });
  };
  square(green, 20, 10, 0), square(0x80000000 | green, 50, 10, 0), square(green, 10, 30, -1);
  static std::set<int32_t> seen;
  seen.clear();
  ASSERT_EQ(rd_assignPlot(view.view, 100, 100, 0, 0, 0, 0, 0, 0, 1, 100, 100, nullptr), 0);
  rd_paintExportPlot2(
      view.view, 0, nullptr, nullptr, nullptr,
      [](int32_t, const uint8_t*, const float*, int32_t id) { seen.insert(id); }, nullptr, nullptr, nullptr, nullptr,
      nullptr, nullptr);
  EXPECT_EQ(seen, (std::set<int32_t>{2, 3}));
}

// Lines that run along the border of what hides them, or of what does not.
TEST(Export, CutsNoLineThatFacesOnlyTouch) {
  constexpr double x[] = {1, 0, 0}, y[] = {0, 1, 0}, z[] = {0, 0, 1};
  const auto rib = [&](RDElement* e) {
    const double profile[] = {0, 25, 0, 0, 0, 0, 0, 25, 12}, way[] = {6, 0, 0};
    rd_beginSweepExtrude(e, way, nullptr, 1, 1), rd_addShape(e, 3, profile, 1), rd_endSweep(e);
  };
  const auto pipe = [&](RDElement* e) {
    const double flange[] = {-6, 0, 0}, begin[] = {0, 0, 0}, end[] = {60, 0, 0};
    rd_addCone(e, y, z, begin, end, 12, 12, 0), rd_addCone(e, y, z, flange, begin, 20, 20, 1);
  };
  const auto archedWall = [&](RDElement* e) {
    const double base[] = {0, 0, 0, 80, 0, 0, 80, 50, 0, 0, 50, 0}, up[] = {0, 0, 10}, back[] = {0, 10, 0};
    const double wall[] = {0, 50, 40, 0, 50, 10, 80, 50, 10, 80, 50, 40}, middle[] = {40, 50, 40};
    rd_beginSweepExtrude(e, up, nullptr, 1, 1), rd_addShape(e, 4, base, 1), rd_endSweep(e);
    rd_beginSweepExtrude(e, back, nullptr, 1, 1), rd_beginComplexShape(e, 1), rd_addLineStrip(e, 4, wall);
    rd_addArc(e, middle, x, z, 40, 40, 0, M_PI), rd_endComplex(e), rd_endSweep(e);
  };
  const auto halfRound = [&](RDElement* e) {
    const double flat[] = {0, -60, 0, 0, 60, 0}, middle[] = {0, 0, 0}, way[] = {45, 0, 0};
    rd_beginSweepExtrude(e, way, nullptr, 1, 1), rd_beginComplexShape(e, 1), rd_addLineStrip(e, 2, flat);
    rd_addArc(e, middle, y, z, 60, 60, 0, -M_PI), rd_endComplex(e), rd_endSweep(e);
  };
  const struct {
    const char* name;
    std::function<void(RDElement*)> add;
    Vec3d middle, ahead;
    const double* up;
    double width;
  } cases[] = {
      {"a face seen almost edge-on", rib, {0, 10, 0}, {6e-17, 0, -1}, y, 50},
      {"a contour that ends behind a flange", pipe, {45, 0, 35}, {0.7166, -0.692, 0.0872}, z, 180},
      {"a circle that begins at a contour", pipe, {43.7, 31.1, 30}, {-1, 1, -1}, z, 146},
      {"an edge that ends at a narrow face", archedWall, {40, 30, 0}, {0, 0, -1}, y, 180},
      {"an edge of two faces, of which the round one is behind", halfRound, {20, 0, -30}, {0.48, 0.85, -0.2}, z, 200},
  };
  for (const auto& c : cases) {
    BoundView view(500, 400);
    const Vec3d eye = c.middle - c.ahead * 300.0;
    const double w = c.width / 2, h = w * 0.8;
    rd_defineCamera(view.view, &eye.x, &c.ahead.x, c.up, -w, w, -h, h, 1, 1000, 500, 0);
    rd_viewRasterHLine(view.view, 0, 0);
    view.element(rd_defineMatSymb(0, 0xC0C0C0, 1, 0), c.add);
    const Picture painted = view.paint(), exported = exportedPicture(view, false);
    EXPECT_LE(strays(painted, exported, false), 1) << c.name;
    EXPECT_LE(strays(exported, painted, false), 1) << c.name;
  }
}

// Contours run through the faces, on large pages far from their corners.
TEST(Export, TheOutlineOfADiscIsClosed) {
  static std::vector<std::vector<Vec2f>> lines;
  lines.clear();
  BoundView view;
  const double x[] = {1, 0, 0}, z[] = {0, 0, 1}, middle[] = {0, 0, 0}, way[] = {20, 0, 0};
  const double eye[] = {-200.9, 343.6, 302.6}, ahead[] = {200.9, -343.6, -302.6};
  view.element(rd_defineMatSymb(0, 0xC0C0C0, 1, 0), [&](RDElement* e) {
    rd_beginSweepExtrude(e, way, nullptr, 1, 1), rd_addCircle(e, middle, x, 60, 0), rd_endSweep(e);
  });
  rd_defineCamera(view.view, eye, ahead, z, -100, 100, -75, 75, 100, 900, 500, 0);
  rd_viewRasterHLine(view.view, 0, 0);
  ASSERT_EQ(rd_assignPlot(view.view, 6400, 4800, 0, 0, 0, 0, 0, 0, 1, 6400, 4800, nullptr), 0);
  const RDExportPath collect = [](int32_t count, const uint8_t* ops, const float* points, int32_t) {
    std::ranges::copy(linesOfPath(count, ops, points), std::back_inserter(lines));
  };
  rd_paintExportPlot2(view.view, 0, nullptr, nullptr, nullptr, collect, nullptr, nullptr, nullptr, nullptr, nullptr,
                      nullptr);
  ASSERT_GE(lines.size(), 3u);
  for (const std::vector<Vec2f>& line : lines)
    for (const Vec2f& end : {line.front(), line.back()}) {
      float gap = line.front() == line.back() ? 0.0f : 1e9f;
      for (const std::vector<Vec2f>& other : lines)
        for (size_t i = 1; i < other.size() && &other != &line; ++i) {
          const Vec2f side = other[i] - other[i - 1], from = end - other[i - 1];
          gap = std::min(gap, length(from - side * std::clamp(dot(from, side) / dot(side, side), 0.0f, 1.0f)));
        }
      EXPECT_LT(gap, 1) << end.x << ", " << end.y;
    }
}

// A change of colour ends a path.
TEST(Export, MeshesKeepTheirColours) {
  Scene scene;
  bindPlot(scene.view);
  scene.element(rd_defineMatSymb(0, 0xD0D0D0, 1, 0), [](RDElement* e) {
    const double places[] = {5, 5, 0, 25, 5, 0, 5, 25, 0, 45, 5, 0, 5, 45, 0};
    const float colours[] = {1, 0, 0, 0, 4, 0};
    const int32_t corners[] = {1, 2, 3, 2, 4, 5}, own[] = {1, 1, 1, 2, 2, 2};
    rd_addColorFillTriMesh(e, 6, corners, own, places, colours);
  });
  std::ostringstream out;
  ASSERT_EQ(exportTo(out, scene.view), 0);
  EXPECT_NE(out.str().find("colours ff ff 1\np1 mllh\ncolours ff00 ff00 1\np1 mllh"), std::string::npos) << out.str();

  Scene glass;
  rd_viewSmooth(glass.view, 0, 32);
  bindPlot(glass.view);
  glass.element(rd_defineMatSymb(0, 0x80FFFFFF, 1, 0), [](RDElement* e) {
    const double places[] = {5, 5, 0, 25, 5, 0, 5, 25, 0};
    const float colours[] = {1, 0, 0};
    const int32_t corners[] = {1, 2, 3}, own[] = {1, 1, 1};
    rd_addIlluminatedTriMesh(e, 3, corners, own, nullptr, places, colours, nullptr, 0);
  });
  std::ostringstream pane;
  ASSERT_EQ(exportTo(pane, glass.view), 0);
  EXPECT_NE(pane.str().find("colours 800000ff 800000ff 1\np1 mll"), std::string::npos) << pane.str();

  Scene edges;  // each has the mean colour of its ends
  bindPlot(edges.view);
  edges.element(rd_defineMatSymb(red, red, 3, 0), [](RDElement* e) {
    const double places[] = {5, 5, 0, 25, 5, 0, 5, 25, 0};
    const float colours[] = {0, 0, 1, 0, 1, 0};
    const int32_t corners[] = {1, 2, 3}, own[] = {1, 1, 2};
    rd_addIlluminatedTriMesh(e, 3, corners, own, nullptr, places, colours, nullptr, 0);
  });
  std::ostringstream lines;
  ASSERT_EQ(exportTo(lines, edges.view), 0);
  for (const char* part : {"colours ff0000 ff0000 3\nl1 ml\n", "colours 808000 808000 3\nl1 ml"})
    EXPECT_NE(lines.str().find(part), std::string::npos) << lines.str();
}

TEST(Export, DeliversWhatLiesBehindFirst) {
  enum { Layers, Depths, Plan, PlanFromBelow, Sorted };
  for (const int how : {Layers, Depths, Plan, PlanFromBelow, Sorted}) {
    Scene scene;
    rd_setDispListAttributes(scene.view, how == Sorted);
    const double p0[] = {0, 0, -10}, p1[] = {64, 0, -10}, p2[] = {0, 48, -10}, p3[] = {0, 0, 10};
    how == Plan ? rd_defineFrustum2d(scene.view, p0, p1, p2, p3) : rd_defineFrustum(scene.view, p0, p1, p2, p3, 1);
    bindPlot(scene.view);
    const auto square = [&](int layer) {
      if (how == Layers) rd_projectDepth(scene.view, layer / 10.0);
      scene.square(red, 5, 5, 20, how == Layers ? 0 : layer);
    };
    for (const int layer : {0, 3, 0, -5, 3, -1}) square(layer);
    const bool turned = how >= PlanFromBelow;
    if (turned) {  // and now seen from the other side
      const double q0[] = {64, 0, 10}, q1[] = {0, 0, 10}, q2[] = {64, 48, 10}, q3[] = {64, 0, -10};
      how == Sorted ? rd_defineFrustum(scene.view, q0, q1, q2, q3, 1) : rd_defineFrustum2d(scene.view, q0, q1, q2, q3);
    }
    std::ostringstream out;
    ASSERT_EQ(exportTo(out, scene.view), 0);
    std::string order;
    for (size_t at = 0; (at = out.str().find("\np", at)) != std::string::npos; at += 2) order += out.str()[at + 2];
    EXPECT_EQ(order, turned ? "251364" : "461325") << how;
  }
}

// Along a row of pixels they have no height.
TEST(Export, DeliversWhatLiesBehindFirstAlsoOfLinesInARow) {
  Scene scene;
  for (const double z : {5, -5}) {
    const double line[] = {5, 20, z, 60, 20, z};
    scene.element(rd_defineMatSymb(red, red, 3, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
  }
  const double p0[] = {0, 0, -10}, p1[] = {64, 0, -10}, p2[] = {0, 48, -10}, p3[] = {0, 0, 10};
  rd_defineFrustum(scene.view, p0, p1, p2, p3, 1);
  bindPlot(scene.view);
  std::ostringstream out;
  ASSERT_EQ(exportTo(out, scene.view), 0);
  EXPECT_LT(out.str().find("l2"), out.str().find("l1")) << out.str();
}

// A plate before beams that lie behind each other in a ring, and the cut faces of walls under a section plane.
TEST(Export, DeliversLastWhatIsBeforeARingOrOnACut) {
  for (const bool cut : {false, true}) {
    Scene scene;
    const double right[] = {20, 20, 20}, left[] = {-8, -6, 7}, ahead[] = {-1, -1, -1}, there[] = {10, 9, -6};
    const double up[] = {0, 0, 1};
    rd_defineCamera(scene.view, cut ? left : right, cut ? there : ahead, up, -0.6, 0.6, -0.4, 0.4, 0.1, 100, 1, 1);
    rd_viewRasterHLine(scene.view, 0, 1);
    bindPlot(scene.view);
    const auto box = [&](Vec3d at, Vec3d size) {
      scene.element(rd_defineMatSymb(red, red, 1, 0), [&](RDElement* e) {
        const double base[] = {at.x,          at.y,          at.z, at.x + size.x, at.y,          at.z,
                               at.x + size.x, at.y + size.y, at.z, at.x,          at.y + size.y, at.z};
        const double rise[] = {0, 0, size.z};
        size.z ? rd_beginSweepExtrude(e, rise, nullptr, 1, 1) : void();
        rd_addShape(e, 4, base, 1);
        rd_endSweep(e);
      });
    };
    const Definition below{{{0, 0, -1, -1}}};
    if (cut) rd_defineTransClip(scene.view, 1, 0, nullptr, 0, below.host()), rd_pushTransClip(scene.view, 1);
    if (cut) box({0, 0, 0}, {1, 6, 3}), box({4, 0, 0}, {1, 6, 3}), rd_popAll(scene.view);
    if (cut) box({0, 0, 1}, {1, 6, 0}), box({4, 0, 1}, {1, 6, 0});
    if (!cut)
      box({1, 0, 0}, {3, 1, 4}), box({0, 1, 0}, {4, 3, 1}), box({0, 0, 1}, {1, 4, 3}), box({-5, -5, 5}, {9, 9, 1});
    std::ostringstream out;
    ASSERT_EQ(exportTo(out, scene.view), 0);
    std::string order;
    for (size_t at = 0; (at = out.str().find("\np", at)) != std::string::npos; at += 2) order += out.str()[at + 2];
    std::erase(order, 'o');  // of "pop"
    const bool isLast = order.find('3') > order.rfind('1') && order.find('4') > order.rfind('2');
    EXPECT_TRUE(cut ? isLast : order.back() == '4') << order;
  }
}

TEST(Export, ShowsOutlinesOfTransparentFillsAndGroundsOfViewlets) {
  Scene scene;
  bindPlot(scene.view);
  scene.element(rd_defineMatSymb(red, 0x80FF0000, 1, 0), [](RDElement* e) {
    const double corners[] = {5, 5, 0, 50, 5, 0, 50, 40, 0, 5, 40, 0};
    rd_addShape(e, 4, corners, 1);
  });
  RDView* const viewlet = rd_createView();
  rd_viewWireframe(viewlet, 0, 0);
  const double middle[] = {20, 10, 0};
  const float paper[] = {0, 1, 0};
  ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, middle, 10, 8, nullptr, paper), 0);
  rd_assignElementToView(viewlet, scene.makeSquare(blue, 0, 0), 0);
  std::ostringstream out;
  ASSERT_EQ(exportTo(out, scene.view), 0);
  const std::string text = out.str();
  const size_t outline = text.find("\nl1 "), ground = text.find("colours ff00 ff00 0\np0 mlllh\n"),
               inside = text.find("\np2 ");
  EXPECT_TRUE(outline < ground && ground < inside && inside != std::string::npos) << text;
}

TEST(Export, LeavesOutAViewletWhoseFrameLiesBesideThePage) {
  Scene scene;
  bindPlot(scene.view);
  RDView* const viewlet = rd_createView();
  const double middle[] = {72, 24, 0};  // its corners lie on the page
  const float ground[] = {0, 1, 0};
  ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, middle, 20, 20, scene.makeSquare(blue, 68, 20), ground), 0);
  std::ostringstream out;
  ASSERT_EQ(exportTo(out, scene.view), 0);
  EXPECT_EQ(out.str().find("p0 "), std::string::npos) << out.str();
}

// Fills come whole: a clip path keeps them in a turned view and in a viewlet. What lies beside them does not come.
TEST(Export, KeepsViewsToTheirPartOfThePage) {
  for (const bool turned : {false, true}) {
    Scene scene;
    scene.square(red, 40, 40, 20);
    scene.square(green, 70, 20);
    RDView* const viewlet = rd_createView();
    rd_viewWireframe(viewlet, 0, 0);
    const double middle[] = {20, 10, 0};
    ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, middle, 10, 8, nullptr, nullptr), 0);
    rd_assignElementToView(viewlet, scene.makeSquare(blue, 0, 0, 40), 0);
    ASSERT_EQ(rd_assignPlot(scene.view, 100, 100, 50, 50, 64, turned ? 0.7 : 0, 1, 0, 1, 100, 100, nullptr), 0);
    std::ostringstream out;
    ASSERT_EQ(exportTo(out, scene.view), 0);
    EXPECT_EQ(out.str(), std::string(turned ? "c0 mllllllh" : "c0 mlllh") + "\ncolours ff ff 1\np1 mlllh\npop\n" +
                             (turned ? "c0 mllh" : "c0 mlllh") + "\ncolours ff0000 ff0000 1\np3 mlllh\npop\n");
  }
}

TEST(Export, PicturesInViewletsHaveTheExposureOfTheSheet) {
  Scene scene;
  RDView* const viewlet = rd_createView();
  const double middle[] = {32, 24, 0}, down[] = {0, 0, -1};
  const float paper[] = {1, 1, 1}, sun[] = {2, 2, 2}, sky[] = {0.5f, 0.5f, 0.5f};
  ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, middle, 40, 30, nullptr, paper), 0);
  rd_viewPhong(viewlet, 0, 0), rd_addSolarLight(viewlet, sun, down), rd_addAmbientLight(viewlet, sky);
  rd_setLuminanceExposure(scene.view, 2);
  const uint8_t grey[] = {128, 128, 128};
  rd_defineTexture(1, 0, 1, 1, 0, 2, grey);
  rd_defineFullRenderMaterial(1, paper, nullptr, 0, 0.8, 0.2, 10, 0, 0, 0, 0, 0, 0);
  rd_setRenderTexture(1, 1, 0, 0, 2, 1);
  const double floor[] = {-90, -90, 0, 90, -90, 0, 90, 90, 0, -90, 90, 0};
  RDElement* const e = rd_beginElement(scene.cache, 1, 0);
  rd_setElemMatSymb(e, rd_defineFullMatSymb(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, 0, 1));
  rd_addShape(e, 4, floor, 1);
  rd_endElement(e), rd_assignElementToView(viewlet, e, 0);
  const uint32_t sent = exportedPicture(scene, true, true).at(32, 24) & 255;
  rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, scene.corner, scene.size, paper);
  EXPECT_NEAR(scene.paint().at(32, 24) & 255, sent, 1);
}

TEST(Export, AsksForNoOutlineWhereFillsDoNotWait) {
  Scene scene;
  const double p0[] = {0, 0, -10}, p1[] = {64, 0, -10}, p2[] = {0, 48, -10}, p3[] = {0, 0, 10};
  rd_defineFrustum2d(scene.view, p0, p1, p2, p3);
  bindPlot(scene.view);
  scene.element(rd_defineMatSymb(red, 0x80FF0000, 1, 0), [](RDElement* e) {
    const double corners[] = {5, 5, 0, 50, 5, 0, 50, 40, 0, 5, 40, 0};
    rd_addShape(e, 4, corners, 1);
  });
  for (const bool inOrder : {false, true}) {
    rd_setDispListAttributes(scene.view, inOrder ? 0x200 : 0);
    std::ostringstream out;
    ASSERT_EQ(exportTo(out, scene.view), 0);
    EXPECT_EQ(out.str().find("\nl1 ") == std::string::npos, inOrder) << out.str();
  }
}

TEST(Export, AsksTheHostAmidAPrimitive) {
  static size_t calls;
  static RDView* view;
  static RDElement* other;
  Scene scene;
  bindPlot(view = scene.view);
  scene.square(red, 5, 5), scene.square(green, 20, 5);
  const auto callsWhile = [&](RDExportPath called) {
    calls = 0;
    rd_paintExportPlot2(view, 0, called, nullptr, nullptr, called, called, nullptr, nullptr, nullptr, nullptr, nullptr);
    return calls;
  };
  const size_t usual = callsWhile([](int32_t, const uint8_t*, const float*, int32_t) { ++calls; });
  EXPECT_GT(usual, 1u);
  other = scene.makeSquare(blue, 0, 0, 40);
  const auto draw = [](int32_t, const uint8_t*, const float*, int32_t) {
    if (++calls < 100) rdi_displayElement(view, other);
  };
  EXPECT_EQ(callsWhile(draw), usual) << "nothing else can be drawn there";
  rd_viewRasterHLine(view, 0, 0);
  const size_t withEdges = callsWhile([](int32_t, const uint8_t*, const float*, int32_t) { ++calls; });
  EXPECT_EQ(callsWhile(draw), withEdges) << "nor while the lines come";
}

// It is not for the viewlet, the clip and the layer that are being exported.
TEST(Export, TheHostMayAssignElementsMeanwhile) {
  static RDView* view;
  static RDElement* added;
  const auto assign = [](int32_t, const uint8_t*, const float*, int32_t) {
    if (added) rd_assignElementToView(view, std::exchange(added, nullptr), 0);
  };
  enum Place { InView, InViewlet, InClip };
  for (const Place place : {InView, InViewlet, InClip}) {
    SCOPED_TRACE(place);
    Scene scene;
    view = scene.view;
    look(view, 0);
    scene.square(blue, 20, 20, 10, 5);
    RDElement* const late = added = scene.makeSquare(red, 20, 20);
    bindPlot(view);
    RDView* const viewlet = rd_createView();
    const double middle[] = {50, 10, 0};
    look(viewlet, 0);
    if (place == InViewlet) rd_attachViewlet(view, viewlet, middle, 20, 20, nullptr, nullptr);
    if (place == InClip) {
      rd_defineTransClipFill(view, 3, 0, nullptr, 0, scene.makeSquare(green, 0, 0, 60));
      rd_pushTransClip(view, 3);
    }
    {
      const Restore there(scene.view, place == InViewlet ? viewlet : view);
      rd_projectDepth(scene.view, 0.5);
      for (const double x : {0, 40}) scene.square(green, x, 20), scene.square(red, x, 32);
      rd_projectDepth(scene.view, 0);
    }
    rd_popAll(view);
    const RDExportPath clips = place == InClip ? RDExportPath(assign) : nullptr, draws = clips ? nullptr : +assign;
    rd_paintExportPlot2(view, 0, clips, nullptr, nullptr, draws, draws, nullptr, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(added, nullptr);
    const uint32_t clip[] = {3, 0};
    EXPECT_EQ(rd_checkElementIDInView(view, late->id, nullptr), 1);
    EXPECT_EQ(rd_checkElementIDInView(view, late->id, clip), 0);
    rd_detachViewlet(view, viewlet);
    rd_deleteView(viewlet);
    rd_assignDC(view, rdw_dc(scene.window), scene.size, nullptr, nullptr, nullptr);
    scene.paint();
    EXPECT_EQ(scene.at(25, 22), seenBlue);
  }
}

TEST(Export, TheHostMayDeleteWhatItIsSent) {
  static Scene* scene;
  static RDElement* sent;
  static void (*act)();
  static int32_t callsBefore;
  constexpr uintptr_t part = 7;
  const std::pair<void (*)(), int32_t> calls[] = {
      {[] { rd_deleteElement(sent); }, 0},
      {[] { rd_deleteSubElement(sent, part); }, 1},
      {[] { rd_removeElementIDFromView(scene->view, sent->id, nullptr); }, 0},
      {[] { rd_deleteCache(scene->cache); }, 0},
      {[] { rd_resetCache(scene->cache); }, 1}};
  for (const auto& [call, left] : calls)
    for (const int32_t before : {0, 1}) {  // with the path of its clip, or with the first of its own
      Scene own;
      scene = &own, act = call, callsBefore = before;
      bindPlot(own.view);
      rd_defineTransClipFill(own.view, 3, 0, nullptr, 0, own.makeSquare(green, 0, 0, 40));
      rd_pushTransClip(own.view, 3);
      sent = own.element(rd_defineMatSymb(red, red, 1, 0), [](RDElement* e) {
        for (int i = 0; i < 1000; ++i) {
          if (i == 10) rd_setSubElemMatSymb(e, part, rd_defineMatSymb(green, green, 1, 0));
          const double x = i % 60, corners[] = {x, 5, 0, x + 3, 5, 0, x + 3, 25, 0};
          rd_addShape(e, 3, corners, 1);
        }
      });
      const auto deletes = [](int32_t, const uint8_t*, const float*, int32_t) {
        if (act && callsBefore-- == 0) std::exchange(act, nullptr)();
      };
      rd_paintExportPlot2(own.view, 0, deletes, nullptr, nullptr, deletes, deletes, nullptr, nullptr, nullptr, nullptr,
                          nullptr);
      EXPECT_EQ(act, nullptr);
      EXPECT_EQ(rd_checkElementIDInView(own.view, 2, nullptr), left) << &call - &calls[0].first;
    }
}

TEST(Export, TheHostMayEndItsClipsMeanwhile) {
  static RDView* view;
  static size_t paths;
  const auto count = [](int32_t, const uint8_t*, const float*, int32_t) { ++paths; };
  const auto keeps = [](uint32_t, uint32_t, int32_t, uint32_t, int32_t, int32_t) {};
  const auto ends = [](uint32_t, uint32_t, int32_t, uint32_t, int32_t, int32_t) { rd_popAll(view); };
  size_t usual = 0;
  for (const RDExportSymbology told : {RDExportSymbology(keeps), RDExportSymbology(ends)}) {
    Scene scene;
    bindPlot(view = scene.view), rd_viewWireframe(view, 0, 0);
    rd_defineTransClipFill(view, 3, 0, nullptr, 0, scene.makeSquare(green, 0, 0, 40)), rd_pushTransClip(view, 3);
    scene.square(red, 5, 5), scene.square(blue, 20, 5);
    paths = 0;
    rd_paintExportPlot2(
        view, 0, count, [] {}, told, count, count, nullptr, nullptr, nullptr, nullptr, nullptr);
    if (told == RDExportSymbology(keeps)) usual = paths;
    EXPECT_EQ(paths, usual);
  }
  EXPECT_GT(usual, 2u);
}

TEST(Export, KeepsTheRasterFlagsApart) {
  Scene scene;
  std::ostringstream out;
  exportTo(out, scene.view, 0x12);
  EXPECT_EQ(scene.view->renderState.exports.flags, 0x10u);
  exportTo(out, scene.view, 0x02);
  EXPECT_EQ(scene.view->renderState.exports.flags, 0x02u);
}

TEST(Export, ClipsAreStatesOfTheHost) {
  Scene scene;
  bindPlot(scene.view);
  const double identity[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  rd_defineTransClipFill(scene.view, 3, 0, identity, 0, scene.makeSquare(green, 10, 10, 20));
  ASSERT_EQ(rd_pushTransClip(scene.view, 3), 1);
  scene.square(red, 5, 5);
  rd_popAll(scene.view);
  scene.square(blue, 40, 5);
  std::ostringstream out;
  ASSERT_EQ(exportTo(out, scene.view), 0);
  const std::string text = out.str();
  const size_t clip = text.find("\nc"), pop = text.find("pop\n");
  const size_t inside = text.find("p2 "), outside = text.find("p3 ");
  EXPECT_TRUE(text.starts_with("c") || clip != std::string::npos) << text;
  EXPECT_LT(inside, pop) << text;
  EXPECT_LT(pop, outside) << text;
  EXPECT_EQ(text.find("pop\n", pop + 1), std::string::npos) << text;
}

// They wait for the faces, while the states of the host come and go.
TEST(Export, LinesOfAPlanStayInTheirFrame) {
  const double low[] = {0, 0, -10}, right[] = {64, 0, -10}, high[] = {0, 48, -10}, near[] = {0, 0, 10};
  const std::vector<uint32_t> texels(64, 0xFF00C000);
  rd_defineIcon(78, nullptr, 8, 8, 0, 0, texels.data());
  for (const uint32_t attributes : {0, 1})
    for (const bool icon : {false, true}) {
      Scene scene;
      bindPlot(scene.view), rd_viewRasterHLine(scene.view, 0, 0);
      rd_defineFrustum2d(scene.view, low, right, high, near), rd_setDispListAttributes(scene.view, attributes);
      const double place[] = {50, 40, 0}, way[] = {5, 20, 0, 60, 20, 0};
      if (icon)
        scene.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addIcon(e, 78, 0, place, nullptr); });
      rd_defineTransClipFill(scene.view, 3, 0, nullptr, 0, scene.makeSquare(green, 10, 10, 20));
      rd_pushTransClip(scene.view, 3);
      scene.element(rd_defineMatSymb(red, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, way); });
      std::ostringstream out;
      received = &out;
      const auto ignore = [](const double*, const double*, int32_t, int32_t, int32_t, int32_t, uint32_t, const void*,
                             double, int32_t) {};
      rd_paintExportPlot2(
          scene.view, 0, path<'c'>, [] {}, nullptr, path<'l'>, path<'p'>, nullptr, nullptr, nullptr, nullptr, ignore);
      ASSERT_EQ(lastPoints.size(), 2u) << out.str();
      EXPECT_NEAR(std::min(lastPoints[0].x, lastPoints[1].x), 10, 0.1) << out.str();
      EXPECT_NEAR(std::max(lastPoints[0].x, lastPoints[1].x), 30, 0.1) << out.str();
    }
}

// A host that draws strings and puts in photos knows no planes.
TEST(Export, ClipsOfPlanesCutWhatTheHostDrawsItself) {
  static std::string strings;
  static float end;  // of the clip path of a photo
  static int photos;
  strings.clear(), end = 0, photos = 0;
  Scene scene;
  bindPlot(scene.view);
  const double origin[3] = {}, right[] = {8, 0, 0}, up[] = {0, 8, 0};
  const RDGlyphRecord square[] = {
      {0, 0, 0, 0, 0, 0, {}}, {1, 0, 0, 0, 0, 0, {}}, {1, 1, 0, 0, 0, 0, {}}, {0, 1, 0, 0, 0, 1, {}}};
  rd_addGlyphToFont(78, 'I', origin, 4, square, 1);
  const std::vector<uint8_t> texels(8 * 8 * 3, 128);
  rd_defineTile(1, nullptr, 8, 8, 0, 2, texels.data());
  const Definition leftOf32{{{-1, 0, 0, -32}}};
  rd_defineTransClip(scene.view, 1, 0, nullptr, 0, leftOf32.host()), rd_pushTransClip(scene.view, 1);
  scene.element(rd_defineMatSymb(red, red, 1, 0), [&](RDElement* e) {
    for (const double x : {10, 28, 40}) {
      const double place[] = {x, 20, 0};
      const uint16_t code = 'I';
      rd_addTextString(e, 78, 1, 0, &code, place, right, up, nullptr);
    }
  });
  scene.element(rd_defineMatSymb(red, red, 1, 0), [](RDElement* e) {
    const uint32_t texture = 1;
    for (const double x : {10, 20, 40}) {
      const double corners[] = {x, 40, 0, x + 15, 40, 0, x, 30, 0, x + 15, 30, 0};
      rd_addMosaic(e, 1, 1, &texture, corners);
    }
  });
  std::ostringstream out;
  received = &out;
  const auto clip = [](int32_t count, const uint8_t* ops, const float* points, int32_t) {
    for (int32_t i = 0; i < count; ++i)
      if (ops[i] != 'h') end = std::max(end, points[0]), points += 2;
  };
  const auto text = [](int32_t, const uint16_t*, int32_t, const uint16_t*, const float* points, const float*,
                       const float*, const uint8_t*, int32_t) {
    strings += std::to_string(int(points[0] + 0.5f)) + ' ';
    return 0;
  };
  const auto photo = [](const double*, const double*, int32_t, int32_t, int32_t, int32_t, uint32_t, const void* rows,
                        double, int32_t) { photos += !rows; };
  ASSERT_EQ(rd_paintExportPlot2(
                scene.view, 0x20, clip, [] {}, nullptr, path<'l'>, path<'p'>, nullptr, nullptr, text, nullptr, photo),
            0);
  EXPECT_EQ(strings, "10 ");
  ASSERT_EQ(out.str(), "p1 mlllh\n") << "the one that is cut";
  for (const Vec2f& p : lastPoints) EXPECT_LE(p.x, 32.01f);
  EXPECT_EQ(photos, 2);
  EXPECT_NEAR(end, 32, 0.01);
}

TEST(Export, WritesATestFile) {
  setenv("RD_TESTPDF", "1", 1);
  const ScratchFolder folder;
  Scene scene;
  scene.square(red, 5, 5);
  const auto here = std::filesystem::current_path();
  std::filesystem::current_path(folder.path);
  setenv(folder.variable, (folder.path / "missing").string().c_str(), 1);
  EXPECT_EQ(rd_paintFrame(scene.view, 9, nullptr, nullptr), 0);
  EXPECT_TRUE(std::filesystem::is_empty(folder.path)) << "written into the current folder";
  std::filesystem::current_path(here);
  setenv(folder.variable, folder.path.string().c_str(), 1);
  EXPECT_EQ(rd_paintFrame(scene.view, 9, nullptr, nullptr), 0);
  EXPECT_EQ(scene.at(10, 10), seenRed);
  const auto written = [&] {
    std::ostringstream text;
    text << std::ifstream(folder.path / "rdTest.pdf").rdbuf();
    return text.str();
  };
  const std::string text = written();
  EXPECT_TRUE(text.starts_with("%PDF-1.4\n"));
  EXPECT_TRUE(text.ends_with("%%EOF\n"));
  EXPECT_NE(text.find("Poly Element ID = 1"), std::string::npos);
  const double half[] = {32, 24}, corners[][2] = {{0, 0}, {32, 24}};
  std::string pages[2];
  for (size_t i = 0; i < 2; ++i) {
    rd_assignDC(scene.view, rdw_dc(scene.window), scene.size, corners[i], half, nullptr);
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    pages[i] = written();
  }
  EXPECT_EQ(pages[0], pages[1]) << "the page is the view, wherever it lies in the window";
}

TEST(Plot, PaintsTiles) {
  Scene scene;
  const HDC memory = rdw_memoryDC(40, 48, 32, 1);
  const float paper[] = {1, 1, 1};
  ASSERT_EQ(rd_assignPlotDC(scene.view, memory, 80, 48, 40, 48, 1, paper), 0);
  scene.square(red, 0, 0, 10);
  scene.square(blue, 50, 10, 10);
  const double left[] = {0, 0}, right[] = {40, 0}, tile[] = {40, 48};
  EXPECT_EQ(rd_plotTile(scene.view, 0, left, tile), 0);
  EXPECT_EQ(pictureOfDC(memory).at(5, 5), seenRed);
  EXPECT_EQ(rd_plotTile(scene.view, 0, right, tile), 0);
  EXPECT_EQ(pictureOfDC(memory).at(15, 15), seenBlue);
  EXPECT_EQ(pictureOfDC(memory).at(5, 5), seenWhite);
  const double last[] = {35, 0}, narrow[] = {10, 48};
  EXPECT_EQ(rd_plotTile(scene.view, 0, last, narrow), 0);
  for (const int x : {10, 19}) EXPECT_EQ(pictureOfDC(memory).at(x, 15), seenBlue) << "what lies beside it stays";
  const double outside[] = {500, 0};
  EXPECT_EQ(rd_plotTile(scene.view, 0, outside, tile), 115);
  rdw_releaseDC(memory);
}

// A page, read from tiles of one size; what lies outside the view has no tile.
Picture pageOf(RDView* view, int32_t pageWidth, int32_t pageHeight, int32_t width, int32_t height) {
  Picture page{pageWidth, pageHeight, std::vector<uint32_t>(size_t(pageWidth) * size_t(pageHeight), seenWhite)};
  for (int32_t top = 0; top < pageHeight; top += height)
    for (int32_t left = 0; left < pageWidth; left += width) {
      const double origin[] = {double(left), double(pageHeight - top - height)},
                   size[] = {double(width), double(height)};
      if (rd_plotTile(view, 0, origin, size) == 0)
        rd_copyHealToBGRA(view, 0, 0, pageWidth * 4, width, height,
                          &page.pixels[size_t(top) * size_t(pageWidth) + size_t(left)]);
    }
  return page;
}

TEST(Plot, TilesShowWhatTheWholePageDoes) {
  constexpr int32_t width = 240, height = 160;
  constexpr double eye[] = {60, -80, 70}, ahead[] = {-6, 8, -7}, up[] = {0, 0, 1}, x[] = {1, 0, 0}, y[] = {0, 1, 0};
  const float paper[] = {1, 1, 1};
  const std::function<void(RDView*)> displays[] = {[](RDView* v) { rd_viewWireframe(v, 0, 0); },
                                                   [](RDView* v) { rd_viewRasterHLine(v, 0, 1); },
                                                   [](RDView* v) { rd_viewSmooth(v, 0, 0); }};
  for (size_t display = 0; display < std::size(displays); ++display)
    for (const int32_t perspective : {0, 1})
      for (const double angle : {0.0, 0.4}) {
        SCOPED_TRACE(testing::Message() << "display " << display << ", perspective " << perspective << ", " << angle);
        const auto plot = [&](int32_t w, int32_t h) {
          Scene scene;
          rd_assignPlot(scene.view, width, height, width / 2, height / 2, width, angle, 1, 0, 1, w, h, paper);
          displays[display](scene.view);
          rd_defineCamera(scene.view, eye, ahead, up, -36, 36, -24, 24, 40, 250, 120, perspective);
          const double floor[] = {-60, -60, 0, 60, -60, 0, 60, 60, 0, -60, 60, 0}, rise[] = {0, 0, 9};
          scene.element(rd_defineMatSymb(0, 0xE0FFE0, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, floor, 1); });
          for (int i = 0; i < 16; ++i) {  // along borders of tiles, too
            const double a = i % 4 * 17 - 33, b = i / 4 * 14 - 30, foot[] = {a, b, 0}, top[] = {a + 2, b, 12};
            const double base[] = {a, b, 0, a + 8, b, 0, a + 8, b + 6, 0, a, b + 6, 0};
            scene.element(rd_defineMatSymb(0x800000, 0x80C0FF, 1 + i % 3 * 4, 0), [&](RDElement* e) {
              if (i % 2) return rd_addCone(e, x, y, foot, top, 5, 3, 1);
              rd_beginSweepExtrude(e, rise, nullptr, 1, 1), rd_addShape(e, 4, base, 1), rd_endSweep(e);
            });
            const double glass[] = {a, b, 15, a + 30, b, 7, a + 30, b + 24, 1, a, b + 24, 9};
            scene.element(rd_defineMatSymb(0x80, 0xA080FF80, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, glass, 1); });
          }
          return pageOf(scene.view, width, height, w, h);
        };
        const Picture whole = plot(width, height);
        EXPECT_GT(whole.pixels.size() - whole.count(seenWhite), 2000u);
        const Picture tiles = plot(60, 40);
        // Devices round a little otherwise in each tile.
        EXPECT_LE(tiles.differences(whole, 24), rd_isContextAccelerated(nullptr) ? 4u : 0u);
        if (!rd_isContextAccelerated(nullptr)) { EXPECT_TRUE(samePicture(tiles, whole)); }
      }
}

// Also where a device lights each pixel.
TEST(Plot, ShowsTheLightOfTheWindow) {
  Scene scene;
  const float dim[] = {0.25f, 0.25f, 0.25f}, bright[] = {1, 1, 1}, paper[] = {1, 1, 1};
  const double lamp[] = {20, 15, 12};
  rd_viewSmooth(scene.view, 0, 0);
  rd_addAmbientLight(scene.view, dim);
  rd_addDAttenuatedLight(scene.view, bright, 0, lamp, nullptr, 0, 0, 10);
  scene.square(0xC0C0C0, 0, 0, 60);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  const Picture window = scene.picture();
  rd_assignPlot(scene.view, 64, 48, 32, 24, 0, 0, 1, 0, 1, 64, 48, paper);
  EXPECT_TRUE(samePicture(pageOf(scene.view, 64, 48, 64, 48), window, 2));
  EXPECT_TRUE(samePicture(pageOf(scene.view, 64, 48, 16, 12), window, 2));
}

TEST(Plot, TilesOfATurnedPageMakeItWhole) {
  Scene scene;
  const double p0[] = {0, 0, -10}, p1[] = {60, 0, -10}, p2[] = {0, 40, -10}, p3[] = {0, 0, 10};
  scene.square(red, 5, 5, 12);
  scene.square(blue, 50, 30, 20);  // a quarter lies in the view
  RDView* const viewlet = rd_createView();
  rd_viewWireframe(viewlet, 0, 0);
  const double place[] = {30, 20, 0};
  const float leaf[] = {0, 1, 0};
  const auto plot = [&](int32_t width, int32_t height) {
    const float paper[] = {1, 1, 1};
    rd_attachViewlet(scene.view, viewlet, place, 12, 8, nullptr, leaf);  // which turns with the page that comes
    rd_assignPlot(scene.view, 60, 60, 30, 30, 50, 0.5, 1.2, 1, 1, width, height, paper);
    rd_defineFrustum(scene.view, p0, p1, p2, p3, 1);
    rd_defineFrustum(viewlet, p0, p1, p2, p3, 1);
    return pageOf(scene.view, 60, 60, width, height);
  };
  rd_assignElementToView(viewlet, scene.makeSquare(halfRed, 0, 0, 20), 0);
  const Picture whole = plot(60, 60);
  constexpr double unit = 1.2 * 50 * 50 / 3600;  // pixels that show a square of one unit
  EXPECT_NEAR(double(whole.count(seenRed)), 12 * 12 * unit, 12);
  EXPECT_NEAR(double(whole.count(seenBlue)), 10 * 10 * unit, 12);
  EXPECT_NEAR(double(whole.count(seenGreen)), (12 * 8 - 4 * 4) * unit, 12);
  EXPECT_TRUE(samePicture(plot(20, 15), whole));
}

}  // namespace
