// One element that holds every kind of geometry, through its whole life.
#include <gtest/gtest.h>
#include <malloc.h>

#include <cmath>
#include <functional>
#include <random>
#include <vector>

#include "tests/display/definition.h"
#include "tests/support/bound_view.h"
#include "tests/support/guarded_planes.h"

namespace {

// A cell holds a square of 40 pixels that starts 10 in from its left and top, so 10 pixels stay
// free on each side.
constexpr int cell = 60, columns = 6;
constexpr uint32_t paper = 0xFFFFFF;
// The camera of AllKinds has its top at -y, so y grows downwards in the scene as it does in the
// picture, and down is +y.
const double up[] = {0, 0, 1}, right[] = {1, 0, 0}, down[] = {0, 1, 0};

using Points = std::vector<double>;
// Corners are x, y, z triples at z = 0, and the first is not repeated: box(10, 10) gives (10, 10),
// (50, 10), (50, 50), (10, 50). As a line strip it therefore has three sides.
Points box(double x, double y, double size = 40) {
  return {x, y, 0, x + size, y, 0, x + size, y + size, 0, x, y + size, 0};
}

// The members after add have defaults, so an entry gives them only where it differs. One that sets
// clipsOthers has to give found as well, since they are filled in order.
struct Kind {
  const char* name;
  // Adds it to the square of 40 pixels with this corner.
  void (*add)(RDElement*, double x, double y);
  bool found = true;         // by the cursor
  bool clipsOthers = false;  // copies of it do
};
// The position of an entry decides its cell. The lambdas capture nothing, because add is a plain
// function pointer.
const Kind kinds[] = {
    {"line string", [](RDElement* e, double x, double y) { rd_addLineStrip(e, 4, box(x, y).data()); }},
    {"points", [](RDElement* e, double x, double y) { rd_addPoints(e, 4, box(x, y).data(), nullptr); }, false},
    {"arc",
     [](RDElement* e, double x, double y) {
       const double centre[] = {x + 20, y + 20, 0};
       rd_addArc(e, centre, right, down, 20, 15, 0, 4);
     }},
    {"spline",
     [](RDElement* e, double x, double y) { rd_addBSpline(e, 4, 0, 4, 0, box(x, y).data(), nullptr, 0, nullptr); }},
    {"circle",
     [](RDElement* e, double x, double y) {
       const double centre[] = {x + 20, y + 20, 0};
       rd_addCircle(e, centre, up, 20, 1);
     },
     true, true},
    {"shape", [](RDElement* e, double x, double y) { rd_addShape(e, 4, box(x, y).data(), 1); }, true, true},
    {"shape with a hole",
     [](RDElement* e, double x, double y) {
       rd_beginComplexShape(e, 1);
       rd_addLineStrip(e, 4, box(x, y).data());
       rd_addDisconnect(e);
       // The circle after the disconnect is the second loop. With radius 10 it leaves the area
       // around it solid at 15 pixels from the centre, where the clip test puts its cursor.
       const double centre[] = {x + 20, y + 20, 0};
       rd_addCircle(e, centre, up, 10, 0);
       rd_endComplex(e);
     },
     true, true},
    {"complex string",
     [](RDElement* e, double x, double y) {
       const Points p = box(x, y);
       rd_beginComplexString(e);
       // The strips share the second corner: the first runs from corner 0 to 1, the second from 1
       // over 2 to 3, as p.data() + 3 skips one point of three numbers.
       rd_addLineStrip(e, 2, p.data());
       rd_addLineStrip(e, 3, p.data() + 3);
       rd_endComplex(e);
     }},
    {"strip",
     [](RDElement* e, double x, double y) {
       // Corners go in zigzag, upper pair before lower pair, so that the two triangles fill the
       // square. The order of box() would not do here.
       const double p[] = {x, y, 0, x + 40, y, 0, x, y + 40, 0, x + 40, y + 40, 0};
       rd_addTriStrip(e, 4, p);
     },
     true, true},
    {"text",
     [](RDElement* e, double x, double y) {
       const uint16_t codes[] = {65, 65};
       // The places lie on the lower side of the square, and above points to smaller y, so the
       // letters stand upright in the picture.
       const double places[] = {x, y + 40, 0, x + 20, y + 40, 0}, along[] = {20, 0, 0}, above[] = {0, -40, 0};
       rd_addTextString(e, 1, 2, 0, codes, places, along, above, nullptr);
     }},
    {"icon",
     [](RDElement* e, double x, double y) {
       const double at[] = {x + 20, y + 20, 0};
       rd_addIcon(e, 7, 0, at, nullptr);
     }},
    {"mosaic",
     [](RDElement* e, double x, double y) {
       const uint32_t textures[] = {7, 7};
       // Two tiles beside each other need three points in each of two rows, six in all.
       const double p[] = {x, y, 0, x + 20, y, 0, x + 40, y, 0, x, y + 40, 0, x + 20, y + 40, 0, x + 40, y + 40, 0};
       rd_addMosaic(e, 2, 1, textures, p);
     }},
    {"mesh", [](RDElement* e, double x,
                double y) { rd_addPolys(e, 4, 0, nullptr, 4, box(x, y).data(), nullptr, nullptr, nullptr); }},
    {"coloured mesh",
     [](RDElement* e, double x, double y) {
       // Corners count from 1. The triangles 1 2 3 and 1 3 4 share a diagonal, and the same list
       // picks the colours, one triple for each corner.
       const int32_t corners[] = {1, 2, 3, 1, 3, 4};
       const float colours[] = {1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0};
       rd_addColorFillTriMesh(e, 6, corners, corners, box(x, y).data(), colours);
     }},
    {"surface",
     [](RDElement* e, double x, double y) {
       rd_beginBSplineSurface(e);
       rd_addBSplineSurface(e, 2, 2, 0, 0, 2, 2, 0, 0, nullptr, nullptr, 1);
       // Two rows of two poles span the flat square. The calls have to come in this order: the
       // surface, its rows, its trim, the end.
       const double rows[2][6] = {{x, y, 0, x + 40, y, 0}, {x, y + 40, 0, x + 40, y + 40, 0}};
       for (const double* row : rows) rd_addBSplineRow(e, row, nullptr, 0);
       const double hole[] = {0.3, 0.3, 0.7, 0.3, 0.7, 0.7, 0.3, 0.7};
       rd_addBSplineTrim(e, 4, hole);
       rd_endBSplineSurface(e);
     }},
    {"cone",
     [](RDElement* e, double x, double y) {
       const double top[] = {x + 20, y, 0}, foot[] = {x + 20, y + 40, 0};
       rd_addCone(e, right, up, top, foot, 10, 20, 1);
     }},
    {"sphere",
     [](RDElement* e, double x, double y) {
       const double centre[] = {x + 20, y + 20, 0};
       rd_addSphere(e, up, right, centre, 20, nullptr, nullptr);
     }},
    {"torus",
     [](RDElement* e, double x, double y) {
       const double centre[] = {x + 20, y + 20, 0}, start[] = {x + 35, y + 20, 0};
       // The tube of radius 5 runs 15 from the centre, so the ring reaches 20 and just fits the
       // square.
       rd_addTorus(e, right, up, start, 5, 5, right, down, centre, 15, 15, nullptr, 2 * M_PI, 0);
     }},
    {"sweep",
     [](RDElement* e, double x, double y) {
       // The base of 25 pixels moved by 15 covers 40 in both directions, the full square.
       const double way[] = {15, 15, 10};
       rd_beginSweepExtrude(e, way, nullptr, 1, 1);
       rd_addShape(e, 4, box(x, y, 25).data(), 1);
       rd_endSweep(e);
     }},
    {"twisted shape",
     [](RDElement* e, double x, double y) {
       Points p = box(x, y);
       // Indices 2 and 8 are the z of the first and third corners. Raising only these two opposite
       // ones takes the four corners out of one plane.
       p[2] = p[8] = 30;
       rd_addShape(e, 4, p.data(), 1);
     }},
    {"image tile",
     [](RDElement* e, double x, double y) {
       // Static, as a lambda without captures has no other place to remember it. Each call gives
       // back the image of the call before, so that repeated elements do not pile up images in the
       // heap that LeavesNothingBehind measures.
       static RDMultiResImage* image = nullptr;
       rd_deleteMultiResImage(image);
       const double p[] = {x, y, 0, x + 40, y, 0, x, y + 40, 0, x + 40, y + 40, 0};
       image = rd_defineMultiResImage(p, 20, 20, 20, 20, 0, 2, 1, 1);
       const std::vector<uint8_t> texels(20 * 20 * 3, 90);
       rd_addImageTile(e, image, 0, 0, 0, 20, 0, 20, 20, texels.data());
     }},
};
// Rounded up, so that a partly filled row counts: 21 kinds make (21 + 5) / 6 = 4 rows.
constexpr int rows = (int(std::size(kinds)) + columns - 1) / columns;

// A view just large enough for the grid, with one element of all kinds in it. The constructor only
// builds that element; a test assigns it to the view itself, or makes others with make().
struct AllKinds : BoundView {
  RDElement* all;
  AllKinds() : BoundView(columns * cell, rows * cell) {
    const std::vector<uint8_t> texels(20 * 20 * 3, 90);
    // The icon and the letter have to be defined before make(), whose elements refer to them by
    // the numbers 7 and 65.
    rd_defineIcon(7, nullptr, 20, 20, 0, 2, texels.data());
    const double origin[] = {0, 0}, corners[][2] = {{0, 0}, {0.8, 0}, {0.8, 0.8}, {0, 0.8}};
    RDGlyphRecord records[4]{};
    for (size_t i = 0; i < 4; ++i) records[i].x = corners[i][0], records[i].y = corners[i][1], records[i].weight = 1;
    records[3].flags = 1;
    rd_addGlyphToFont(1, 65, origin, 4, records, 1);
    // The eye stands over the middle of the grid and looks along +z, and the extents equal the
    // size in pixels. One unit is thus one pixel, and the tests can use scene coordinates as
    // picture coordinates.
    const double eye[] = {size[0] / 2, size[1] / 2, -100}, ahead[] = {0, 0, 1}, top[] = {0, -1, 0};
    rd_defineCamera(view, eye, ahead, top, -size[0] / 2, size[0] / 2, -size[1] / 2, size[1] / 2, 1, 200, 0, 1);
    rd_viewSmooth(view, 0, 0);
    all = make();
  }
  // Builds a new element under the next ID and leaves it to the caller to assign and delete. The
  // transparency goes into the top byte of the fill colour, above its three colour bytes.
  RDElement* make(uint32_t transparency = 0) {
    RDElement* const e = rd_beginElement(cache, nextId++, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(0x0000C0, 0xFFC080 | transparency, 3, 0));
    forEach([&](const Kind& kind, int x, int y) { kind.add(e, x, y); });
    EXPECT_EQ(rd_endElement(e), 1);
    return e;
  }
  // Calls visit with the corner of each square. The strip, at index 8, is in column 8 % 6 = 2 and
  // row 8 / 6 = 1, so it gets x = 2 * 60 + 10 = 130 and y = 70.
  static void forEach(const std::function<void(const Kind&, int, int)>& visit) {
    for (int i = 0; i < int(std::size(kinds)); ++i) visit(kinds[i], i % columns * cell + 10, i / columns * cell + 10);
  }
  // Paints what is assigned to the view and returns the pixels. With PICTURES set to a folder, it
  // also writes them there for a look.
  Picture show() {
    EXPECT_EQ(rd_paintFrame(view, 9, nullptr, nullptr), 0);
    const Picture p = picture();
    if (const char* folder = std::getenv("PICTURES"))
      p.writePng(folder + ("/kinds" + std::to_string(++shown) + ".png"));
    return p;
  }
  // Goes up only when a file is written, and starts anew with each scene, so the first picture of
  // each is kinds1.png.
  int shown = 0;
};

// The painted pixel of a cell that lies farthest inside what is painted there, and how many there are.
struct Painted {
  // The place stays at -1 when nothing is painted.
  int x = -1, y = -1, count = 0;
};
// Looks at 50 by 50 pixels, the square and 5 around it, and takes the first painted pixel from the
// top, then from the left. For a square at 130 that is 125 to 174, while the next cell's window
// starts at 185, so neighbours are not counted.
Painted paintedIn(const Picture& picture, int left, int top) {
  Painted found;
  for (int y = top - 5; y < top + 45; ++y)
    for (int x = left - 5; x < left + 45; ++x)
      if (picture.at(x, y) != paper) {
        ++found.count;
        if (found.x < 0) found.x = x, found.y = y;
      }
  return found;
}

// Filled by the two callbacks below, which are plain functions and have no other way to hand on
// results. A test clears it before it exports.
std::vector<std::pair<float, float>> delivered;
// Notes every point, control points of curves included. 'h' takes none, 'c' three and other
// operators one, so an operator of each sort, in that order, uses 0 + 3 + 1 = 4 points or eight
// floats.
void path(int32_t count, const uint8_t* ops, const float* p, int32_t) {
  for (int32_t i = 0; i < count; ++i)
    for (int k = ops[i] == 'h' ? 0 : ops[i] == 'c' ? 3 : 1; k > 0; --k, p += 2) delivered.push_back({p[0], p[1]});
}
// Of a piece the pixels that show something; the page has one buffer.
void raster(const double* corner, const double*, int32_t x, int32_t y, int32_t w, int32_t h, uint32_t,
            const void* frame, double, int32_t) {
  const auto* const pixels = static_cast<const uint32_t*>(frame);
  // The frame is as wide as the whole page, so a row of the piece starts columns * cell pixels
  // after the one before. A top byte of zero marks a pixel that shows nothing. Plot coordinates
  // grow upwards, hence the minus for j.
  for (int32_t j = 0; j < h; ++j)
    for (int32_t i = 0; i < w; ++i)
      if (pixels[(y + j) * columns * cell + x + i] >> 24)
        delivered.push_back({float(corner[0]) + float(i), float(corner[1]) - float(j)});
}

}  // namespace

TEST(EveryKind, IsPaintedAndFoundInItsPlace) {
  AllKinds scene;
  rd_assignElementToView(scene.view, scene.all, 0);
  const Picture picture = scene.show();
  scene.forEach([&](const Kind& kind, int x, int y) {
    const Painted there = paintedIn(picture, x, y);
    // Four points need no more than a pixel each; the other kinds must cover at least 60.
    EXPECT_GE(there.count, kind.found ? 60 : 4) << kind.name;
    // The middle of the pixel, not its corner. The cursor is thus put where something was really
    // painted.
    const double point[] = {there.x + 0.5, there.y + 0.5};
    double hit[3];
    EXPECT_EQ(rdi_locateElement(scene.view, scene.all, point, 2, 1, hit, nullptr) > 0, kind.found) << kind.name;
  });
}

TEST(EveryKind, IsCutByPlanes) {
  AllKinds scene;
  rd_assignElementToView(scene.view, scene.all, 0);
  const Picture whole = scene.show();
  // Takes the uncut element out again, as it would otherwise fill in what the planes remove.
  rd_removeElementIDFromView(scene.view, 1, nullptr);
  // Keeps the upper half of each row in turn.
  for (int row = 0; row < rows; ++row) {
    // Through the middle of the squares: in row 1 they reach from 70 to 110, and the plane lies at
    // 90.
    const double middle = row * cell + 30;
    // The plane keeps points with -y >= -middle, which is y <= middle, the upper half in the
    // picture.
    const Definition clip{{{0, -1, 0, -middle}}};
    rd_defineTransClip(scene.view, 1, 0, nullptr, 0, clip.host());
    rd_pushTransClip(scene.view, 1);
    RDElement* const e = scene.make();
    // The clip stays with what is assigned while it is pushed, so it can be popped before the
    // picture is painted.
    rd_assignElementToView(scene.view, e, 0);
    rd_popTransClip(scene.view);
    const Picture cut = scene.show();
    rd_deleteElement(e);
    // The last row is not full: with 21 kinds it ends after the third cell.
    for (int i = row * columns; i < std::min((row + 1) * columns, int(std::size(kinds))); ++i)
      for (int y = row * cell; y < (row + 1) * cell; ++y)
        for (int x = i % columns * cell; x < (i % columns + 1) * cell; ++x) {
          // Five pixel rows around the plane are left out, where rounding may decide either way.
          if (std::abs(y - middle) < 3) continue;
          const bool painted = cut.at(x, y) != paper;
          // One agreeing pixel among the nine around this place is enough, which allows an edge to
          // shift by a pixel. Below the plane the right side is false for all nine, so there the
          // pixel must be paper.
          bool expected = false;
          for (int j = -1; j <= 1; ++j)
            for (int k = -1; k <= 1; ++k) expected |= painted == (y < middle && whole.at(x + k, y + j) != paper);
          ASSERT_TRUE(expected) << kinds[i].name << x << ' ' << y;
        }
  }
}

// From its place a light sees no shadow: all looks as without, but for the borders of round solids, which turn away.
TEST(EveryKind, IsAsBrightWithShadows) {
  const float half[] = {0.5f, 0.5f, 0.5f};
  for (const uint32_t transparency : {0u, 0x80000000u})
    for (const uint32_t edges : {0u, 1u}) {
      Picture pictures[2];
      for (const bool shadows : {false, true}) {
        AllKinds scene;
        // The same place as the eye in the constructor of AllKinds; if one moves, the other has to
        // follow. A shadow then lies hidden behind what casts it.
        const double eye[] = {scene.size[0] / 2, scene.size[1] / 2, -100};
        shadows ? rd_viewPhong(scene.view, 0, 0x8000000C | edges) : rd_viewSmooth(scene.view, 0, 12 | edges);
        rd_addAmbientLight(scene.view, half), rd_addLight(scene.view, half, 1, eye, nullptr, 0, 0);
        rd_assignElementToView(scene.view, scene.make(transparency), 0);
        pictures[shadows] = scene.show();
      }
      // Out of 360 * 240 = 86400 pixels, 120 may differ, which leaves room for the borders of the
      // round solids.
      EXPECT_LE(pictures[1].differences(pictures[0], 3), 120u) << transparency << ' ' << edges;
    }
}

// A clip for the time of a paint keeps copies of the areas.
TEST(EveryKind, ServesAsTheAreaOfAClip) {
  AllKinds scene;
  RDElement* const sheet = rd_beginElement(scene.cache, 99, nullptr);
  rd_setElemMatSymb(sheet, rd_defineMatSymb(0, 0, 1, 0));
  // Larger than the view of 360 by 240, so the sheet would cover all of it, and paper remains only
  // where the clip holds it back.
  rd_addShape(sheet, 4, box(0, 0, 1000).data(), 1);
  rd_endElement(sheet);
  rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1);
  rdi_pushTransClipFill(scene.view, 0, nullptr, 0, scene.all);
  // Deleted between the push and the use, so the sheet can only be cut rightly if the clip does
  // not need the element any more.
  rd_deleteElement(scene.all);
  rdi_displayElement(scene.view, sheet);
  rd_popTransClip(scene.view);
  rdi_endPaint(scene.view);
  const Picture picture = scene.picture();
  scene.forEach([&](const Kind& kind, int x, int y) {
    EXPECT_EQ(paintedIn(picture, x, y).count > 0, kind.clipsOthers) << kind.name;
  });

  // The cursor finds what is seen, and nothing else.
  rd_defineTransClipFill(scene.view, 1, 0, nullptr, 0, scene.make());
  rd_pushTransClip(scene.view, 1);
  rd_assignElementToView(scene.view, sheet, 0);
  rd_popTransClip(scene.view);
  const Picture seen = scene.show();
  const auto isFound = [&](double x, double y) {
    const double point[] = {x, y};
    rd_bookmark(scene.view, 0, 0);
    return rd_locate(scene.view, point, 1, 0, nullptr, nullptr) != nullptr;
  };
  scene.forEach([&](const Kind& kind, int x, int y) {
    // Five pixels in from the left at half height is inside the circle, 15 from its centre, and
    // outside the hole. The picture decides what is expected, so the cursor is held to what is
    // really seen.
    EXPECT_EQ(isFound(x + 5, y + 20), seen.at(x + 5, y + 20) != paper) << kind.name;
    // This place is in the gap between two squares.
    EXPECT_FALSE(isFound(x - 5, y + 20)) << kind.name;
  });
}

// Pixels beside a picture would end the program, or belong to somebody else.
TEST(EveryKind, TouchesOnlyThePictureAtItsBorders) {
  // Not painted here, but its constructor defines the icon and the letter that the elements of all
  // rounds use.
  const AllKinds definitions;
  // A fixed seed repeats the same numbers in each run.
  std::mt19937 random(7);
  for (int round = 0; round < 60; ++round) {
    guardsBegin = round % 2;
    const int width = 64 + int(random() % 64), height = 40 + int(random() % 9);
    BoundView bound(width, height);
    // The options change with different periods, so that they meet in many combinations over the
    // 60 rounds.
    if (round % 5 == 0) rd_viewSmooth(bound.view, 0, round % 3);
    if (round % 7 == 0) rd_setViewAttributes(bound.view, rd_getViewAttributes(bound.view) & ~0x100u);
    const RDMatSymb* const looks =
        rd_defineMatSymb(0x0000C0, round % 4 ? 0xFFC080 : 0x80FFC080, 1 + round % 6, round % 3 ? 0 : 0x33333333);
    for (const Kind& kind : kinds)
      for (const double x : {-20, width / 2, width - 20})
        for (const double y : {-20, height / 2, height - 20})
          bound.element(looks, [&](RDElement* e) {
            // Starts at -20 and at 20 before the far border leave about half of a square outside.
            // The shift runs from -8 to 7.75 in quarters, so edges also fall between pixels.
            kind.add(e, x + double(random() % 64) / 4 - 8, y + double(random() % 64) / 4 - 8);
          });
    // Only shows that something was painted at all.
    EXPECT_LT(bound.paint().count(0xFFFFFF), size_t(width) * size_t(height));
  }
}

TEST(EveryKind, ArrivesInAPlot) {
  AllKinds scene;
  rd_assignElementToView(scene.view, scene.all, 0);
  const int width = int(scene.size[0]), height = int(scene.size[1]);
  // The plot has the size of the view, so a unit of the scene is a unit of the plot.
  ASSERT_EQ(rd_assignPlot(scene.view, width, height, 0, 0, 0, 0, 0, 0, 1, width, height, nullptr), 0);
  delivered.clear();
  const auto symbology = [](uint32_t, uint32_t, int32_t, uint32_t, int32_t, int32_t) {};
  ASSERT_EQ(rd_paintExportPlot2(
                scene.view, 0, path, [] {}, symbology, path, path, path, path, nullptr, nullptr, raster),
            0);
  // Plot heights count from below: in a plot 240 high, a point at 165 belongs to picture row 75.
  scene.forEach([&](const Kind& kind, int x, int y) {
    int there = 0;
    for (const auto& [px, py] : delivered)
      there += px > float(x - 5) && px < float(x + 45) && float(height) - py > float(y - 5) &&
               float(height) - py < float(y + 45);
    EXPECT_GT(there, 0) << kind.name;
  });
}

TEST(EveryKind, LeavesNothingBehind) {
  AllKinds scene;
  // Replaces the shown element the given number of times and returns the bytes then in use on the
  // heap. One element is alive at the end, whatever the count, so two results can be compared.
  const auto live = [&](int times) {
    for (int i = 0; i < times; ++i) {
      rd_assignElementToView(scene.view, scene.all, 0);
      scene.show();
      rd_deleteElement(scene.all);
      scene.all = scene.make();
    }
    return mallinfo2().uordblks;
  };
  // The first five rounds let buffers that are kept reach their size. The next 40 may then add
  // less than 20000 bytes, or 500 a round.
  const size_t before = live(5), after = live(40);
  EXPECT_LT(after, before + 20000);
}
