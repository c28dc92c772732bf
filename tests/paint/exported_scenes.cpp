// A house under a section plane and an assembly with a quarter cut out: their exports show what the window does.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <map>
#include <random>
#include <span>

#include "tests/display/definition.h"
#include "tests/support/exported_picture.h"

namespace {

using Shape = std::vector<double>;  // x, y, z of each corner

// Row i is the unit vector along axis i. solid() scales a row into the way of a sweep, and the
// scenes pass rows where a call wants a direction, so they must stay of length one and in the
// order x, y, z.
constexpr double along[3][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

// Across an axis.
Shape rectangle(size_t axis, double at, double u0, double v0, double u1, double v1) {
  // Goes round the rectangle without repeating the first corner. That is the order in which
  // rd_addShape gets an outline; mosaics further down want their corners row by row instead. The
  // first pair spells out its type so that the braces after it can be taken for the same one.
  Shape corners;
  for (const auto& [u, v] : {std::pair(u0, v0), {u1, v0}, {u1, v1}, {u0, v1}}) {
    double p[3];
    // u goes to the lower of the two other axes and v to the higher: y and z for axis 0, x and z
    // for axis 1, x and y for axis 2. So rectangle(1, 3, 0, 2.7, 9, 3) begins with (0, 3, 2.7) and
    // (9, 3, 2.7).
    p[axis] = at, p[axis == 0 ? 1 : 0] = u, p[axis == 2 ? 1 : 2] = v;
    corners.insert(corners.end(), p, p + 3);
  }
  return corners;
}

// A scene in a window that can be compared with its own export. A scene adds elements through
// solid, slab, area or element, sets a camera or lieFlat, and ends with expectSameExport, which
// paints the window, exports the same view and counts the pixels that differ. For a section, cut()
// goes before the solids, their cut faces are listed in cuts, and closeCuts() comes before the
// comparison.
struct Drawing : BoundView {
  using BoundView::BoundView;

  // The scenes work these faces out by hand, since cut() adds none. closeCuts reads four corners
  // from each, so an outline here needs all twelve numbers.
  std::vector<Shape> cuts;  // the faces where solids are cut

  // Sweeps whatever profile draws by depth along the axis, starting at the profile itself: a
  // profile at z = 2.7 with axis 2 and depth 0.3 fills 2.7 to 3. The profile runs between the
  // begin and end of a complex shape, so several loops in it make one face with holes.
  void solid(uint32_t colour, const std::function<void(RDElement*)>& profile, size_t axis, double depth) {
    element(rd_defineMatSymb(0x202020, colour, 1, 0), [&](RDElement* e) {
      double way[3];
      for (size_t i = 0; i < 3; ++i) way[i] = along[axis][i] * depth;
      rd_beginSweepExtrude(e, way, nullptr, 1, 1), rd_beginComplexShape(e, 1);
      profile(e);
      rd_endComplex(e), rd_endSweep(e);
    });
  }
  // Outline and holes have four corners each and should lie in the plane across the axis, at its
  // lower end. Each hole follows a disconnect, which keeps its loop apart from the one before.
  void slab(uint32_t colour, const Shape& outline, size_t axis, double depth, const std::vector<Shape>& holes = {}) {
    const auto profile = [&](RDElement* e) {
      rd_addShape(e, 4, outline.data(), 1);
      for (const Shape& hole : holes) rd_addDisconnect(e), rd_addShape(e, 4, hole.data(), 1);
    };
    // profile refers to outline and holes, and solid's own callback to profile. This relies on
    // element() running its callback before it returns, as do the scenes that hand it local
    // arrays.
    solid(colour, profile, axis, depth);
  }
  // A single filled face without depth. The material number goes into the symbology, where 0
  // stands for a face without a texture of its own; scenes mix both kinds through this one method.
  void area(uint32_t colour, uint32_t material, const Shape& shape) {
    element(rd_defineMatSymbExt(0, colour, 1, 0, 0, 0, 0, 0, material),
            [&](RDElement* e) { rd_addShape(e, 4, shape.data(), 1); });
  }
  // A plan, y up, whose elements are flat.
  void lieFlat() {
    // The three points at z = -10 are the lower left, lower right and upper left corner of the
    // page, so a unit of the drawing is a pixel wide. The fourth sets the depth: what lies between
    // z = -10 and 10 is in view, which the plans keep to with their z of 0 and 5.
    const double low[] = {0, 0, -10}, right[] = {size[0], 0, -10}, high[] = {0, size[1], -10}, near[] = {0, 0, 10};
    rd_defineFrustum2d(view, low, right, high, near);
  }
  // What is assigned next is cut; closeCuts ends it.
  void cut(const Definition& inside) {
    // Clip 1 is defined anew and pushed at once. It stays on the view until closeCuts pops it, so
    // elements that should remain whole have to be added after that.
    rd_defineTransClip(view, 1, 0, nullptr, 0, inside.host()), rd_pushTransClip(view, 1);
  }
  // Takes the clip off first, for the hatched faces lie right in its planes and should not be cut
  // by them. Then it makes a hatch out of a small element and lays it on the faces in cuts. A
  // scene may call it without cut(), just to get hatched faces. It defines texture and material 1,
  // so a scene that calls it cannot keep a material 1 of its own.
  void closeCuts(double unit) {
    rd_popAll(view);
    RDElement* const hatch = rd_beginElement(cache, 1000, nullptr);
    // The line runs from -1 to 9 while the tile is 0 to 8, so it passes both corners and the lines
    // of neighbouring tiles meet without a gap. The scale is the inverse of unit: a unit of 0.25
    // gives a factor of 4, which is four tiles to each unit of the drawing.
    const double line[] = {-1, -1, 0, 9, 9, 0}, area[] = {0, 0, 8, 8}, scale[] = {1 / unit, 0, 0, 0, 1 / unit, 0};
    rd_setElemMatSymb(hatch, rd_defineMatSymb(0, 0, 1, 0));
    rd_addLineStrip(hatch, 2, line), rd_endElement(hatch);
    // Three definitions hang together by the number 1: the texture drawn from the hatch element,
    // the material, and the mapping that puts the one on the other. The faces below then name that
    // material in their symbology.
    rd_defineGeometryTexture(1, nullptr, hatch, area, 0, 0);
    rd_defineFullRenderMaterial(1, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "hatch", 0);
    rd_defineGeometryMapping(1, 1, scale, 3, 1, nullptr, nullptr, nullptr, nullptr, nullptr);
    for (const Shape& face : cuts)
      element(rd_defineMatSymbExt(0, 0xB0E0FF, 1, 0, 0, 0, 0, 0, 1),
              [&](RDElement* e) { rd_addShape(e, 4, face.data(), 1); });
  }

  // In lines, in colours with their edges, and with glass that one sees through. A pixel of ten thousand may stray.
  void expectSameExport() {
    constexpr uint32_t smoothLines = 0x100;  // the exported picture has none
    // Clears just this bit and leaves the others as the scene has set them. The change stays on
    // the view after the comparison.
    rd_setViewAttributes(view, rd_getViewAttributes(view) & ~smoothLines);
    // The name also becomes the stem of the files written for PICTURES. A scene that is compared
    // twice this way, such as the assembly from two sides, therefore leaves the pictures of its
    // last round.
    const std::pair<const char*, std::function<void()>> displays[] = {
        {"lines", [&] { rd_viewRasterHLine(view, 0, 16); }},
        {"colours", [&] { rd_viewRasterHLine(view, 0, 17); }},
        {"fills", [&] { rd_viewSmooth(view, 0, 16 | 32); }}};
    for (const auto& [name, show] : displays) expectSameExport(name, show);
  }
  void expectSameExport(const char* name, const std::function<void()>& show) {
    const float paper[] = {1, 1, 1};
    // Each round starts by giving the view back to the window, with its size and white paper,
    // because the export of the round before may have left it assigned elsewhere. show() has to
    // come after this: some scenes set their frustum in it.
    rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
    show();
    // rd_paintLast follows paint(), and the picture is read after both, so that what is painted
    // last takes part in the comparison.
    paint(), rd_paintLast(view, 9, nullptr, nullptr);
    // The order matters: the window is read first, and the export may change what the view is
    // assigned to only after that.
    const Picture painted = picture(), exported = exportedPicture(*this, true, true);
    // With PICTURES set to a folder, both pictures are kept there for a look at a difference. This
    // does not change the outcome of the test.
    if (const char* folder = std::getenv("PICTURES")) {
      const std::string path = std::string(folder) + '/' + name;
      painted.writePng(path + "-painted.png"), exported.writePng(path + "-exported.png");
    }
    // A page of 480 by 360 has 172800 pixels and so allows 17.28, which means 17 strays; 240 by
    // 180 allows 4, and 160 by 120 just one.
    const double most = size[0] * size[1] / 10000;
    // Both directions are needed. The first finds what the window shows and the export lacks, the
    // second what the export adds; a line that is merely missing might pass the second.
    EXPECT_LE(strayColours(painted, exported), most) << "less, " << name;
    EXPECT_LE(strayColours(exported, painted), most) << "more, " << name;
  }
};

// The character I, as high as its unit.
void defineBar(uint32_t font, double wide) {
  // The corners of a box one unit high and wide units across; the last record differs from the
  // others in its sixth value. The text vectors scale it: with wide = 0.3 and vectors of length
  // 20, the letter is 6 wide and 20 high.
  const RDGlyphRecord bar[] = {
      {0, 0, 0, 1, 0, 0, {}}, {wide, 0, 0, 1, 0, 0, {}}, {wide, 1, 0, 1, 0, 0, {}}, {0, 1, 0, 1, 0, 1, {}}};
  const double origin[2] = {};
  rd_addGlyphToFont(font, 'I', origin, 4, bar, 1);
}

// A material with a texture of one texel.
void defineTexel(uint32_t material, uint32_t colour, bool seenThrough = false) {
  // Texture and material share one number, so the call also replaces a texture of that number.
  // Texels carry their opacity in the top byte, where 0xFF is opaque; in the colours of
  // symbologies it is the reverse, and a top byte of 0 is opaque.
  rd_defineTexture(material, nullptr, 1, 1, seenThrough, 1, &colour);
  rd_defineFullRenderMaterial(material, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "", 0);
  rd_setRenderTexture(material, material, 0, nullptr, 2, 0);
}

// Material 1: leaves with gaps between them.
void defineLeaves() {
  uint32_t leaves[256];
  // A chequer of four blocks of 8 by 8 texels. For i = 8, in the first row, 0 + 1 is odd and gives
  // a leaf, while i = 0 gives a gap; for i = 128, in the ninth row, 1 + 16 is odd, so the leaf
  // moves to the left half.
  for (uint32_t i = 0; i < 256; ++i) leaves[i] = (i / 128 + i / 8) % 2 ? 0xFF00C000 : 0;
  rd_defineTexture(1, nullptr, 16, 16, 1, 7, leaves);
  rd_defineFullRenderMaterial(1, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "leaves", 0);
  // The picture repeats every 40 units, so each leaf and each gap is 20 units wide.
  const double uv[] = {1 / 40.0, 0, 0, 0, 1 / 40.0, 0};
  rd_setRenderTexture(1, 1, 0, uv, 2, 1);
}

}  // namespace

// Two storeys with a roof, cut open at y = 3 and seen in perspective. Everything is built from
// slabs, and for each slab that the plane meets the scene adds the matching cut face at y = front.
// Whoever moves front or a wall has to keep these faces in step.
TEST(ExportedScenes, AHouseUnderASectionPlane) {
  Drawing house(480, 360);
  constexpr double width = 9, depth = 8, height = 3, thick = 0.3, front = 3;
  const double eye[] = {18, -20, 13}, ahead[] = {-13, 24, -9}, up[] = {0, 0, 1};
  // The window of 0.56 by 0.42 has the same ratio, 4 to 3, as the 480 by 360 pixels. The 1 at the
  // end asks for perspective; most scenes here pass 0 and get a parallel view.
  rd_defineCamera(house.view, eye, ahead, up, -0.28, 0.28, -0.21, 0.21, 1, 100, 1, 1);
  house.cut({{{0, 1, 0, front}}});
  // Floors start at z = 0, 3 and 6. The slab hangs below z, from z - 0.3, and walls reach up to
  // 2.7 above z, so that they end where the next slab starts. The third round adds just the slab
  // under the roof.
  for (int floor = 0; floor < 3; ++floor) {
    const double z = floor * height, top = z + height - thick;
    // Used for the middle slab alone, where floor is odd. The hole spans x 4.6 to 7 and holds the
    // stairs, which span 4.7 to 6.89. It begins at y = 5, behind the section plane, so the cut
    // face of the slab needs no gap.
    const std::vector<Shape> stairwell = {rectangle(2, z - thick, 4.6, 5, 7, 6.5)};
    house.slab(0xB0B8C0, rectangle(2, z - thick, 0, 0, width, depth), 2, thick,
               floor % 2 ? stairwell : std::vector<Shape>{});
    house.cuts.push_back(rectangle(1, front, 0, z - thick, width, z));
    if (floor == 2) break;
    house.slab(0x90C0E0, rectangle(1, depth - thick, 0, z, width, top), 1, thick,
               {rectangle(1, depth - thick, 1, z + 1, 3, z + 2)});
    // The side walls end at depth - thick, where the back wall begins, so the solids touch without
    // reaching into each other. Their windows lie at y 5 to 6, away from the section plane, and
    // the cut faces can be plain rectangles.
    for (const double x : {0.0, width - thick}) {
      house.slab(0x90C0E0, rectangle(0, x, 0, z, depth - thick, top), 0, thick, {rectangle(0, x, 5, z + 1, 6, z + 2)});
      house.cuts.push_back(rectangle(1, front, x, z, x + thick, top));
    }
    house.slab(0x3070B0, rectangle(2, z + 0.7, 1, 4, 2.5, 5), 2, 0.1);  // a table
    // leg % 2 picks the x and leg / 2, a whole number, the y: leg 3 stands at x 2.1 to 2.2 and y
    // 4.8 to 4.9. The legs are 0.7 high and end at the underside of the table top.
    for (int leg = 0; leg < 4; ++leg)
      house.slab(0x3070B0, rectangle(2, z, 1.1 + leg % 2, 4.1 + leg / 2 * 0.7, 1.2 + leg % 2, 4.2 + leg / 2 * 0.7), 2,
                 0.7);
    // Stairs stand on the ground floor alone. Each step is 0.33 high, so the eighth ends at 2.64,
    // just below the slab at 2.7.
    for (int step = 0; step < 8 && floor == 0; ++step)
      house.slab(0x70A0C8, rectangle(2, step * 0.33, 4.7 + step * 0.27, 5.2, 5 + step * 0.27, 6.2), 2, 0.33);
  }
  // One half of the roof for each side. The eaves are at x = -0.5 and 9.5, half a unit beyond the
  // walls, and the ridge at 4.5. The outline is a slanted strip, 0.2 high, swept along y; its cut
  // face is the same strip moved to y = front.
  for (const double side : {-1.0, 1.0}) {
    const double eaves = width / 2 + side * (width / 2 + 0.5), ridge = width / 2, z = 2 * height;
    house.slab(0x3030C0, {eaves, 0, z, ridge, 0, z + 2, ridge, 0, z + 2.2, eaves, 0, z + 0.2}, 1, depth);
    house.cuts.push_back({eaves, front, z, ridge, front, z + 2, ridge, front, z + 2.2, eaves, front, z + 0.2});
  }
  house.closeCuts(0.25);
  house.expectSameExport();
}

// Three wheels on a shaft along x, with bolts, from which the quarter with y < 0 and z > 0 is
// missing. The two planes are given as two sets, and what either one keeps is shown. The same
// elements are then compared from a second side.
TEST(ExportedScenes, AnAssemblyWithAQuarterCutOut) {
  Drawing assembly(480, 360);
  const double eye[] = {260, -340, 260}, ahead[] = {-260, 340, -260}, up[] = {0, 0, 1};
  rd_defineCamera(assembly.view, eye, ahead, up, -120, 120, -90, 90, 10, 1200, 500, 0);
  assembly.cut({{{0, 1, 0, 0}}, {{0, 0, -1, 0}}});
  // Makes a tube from x = from to x = to, or a rod when inner is 0, for then no second loop is
  // added. The quarter exposes two faces per ring, one in the plane z = 0 at negative y and one in
  // y = 0 at positive z, and both are added here.
  const auto ring = [&](uint32_t colour, double from, double to, double inner, double outer) {
    const auto profile = [&](RDElement* e) {
      const double middle[] = {from, 0, 0};
      rd_addCircle(e, middle, along[0], outer, 0);
      if (inner) rd_addDisconnect(e), rd_addCircle(e, middle, along[0], inner, 0);
    };
    assembly.solid(colour, profile, 0, to - from);
    assembly.cuts.push_back(rectangle(2, 0, from, -outer, to, -inner));
    assembly.cuts.push_back(rectangle(1, 0, from, inner, to, outer));
  };
  ring(0xC0C0C0, -90, 90, 0, 12);
  for (const double x : {-60.0, 0.0, 60.0}) {
    // Each wheel is two discs with a rim between them that touches both. Their holes have radius
    // 13 around a shaft of 12, so a gap of one unit stays open.
    ring(0x80B0D0, x - 20, x - 14, 13, 50), ring(0x80B0D0, x + 14, x + 20, 13, 50),
        ring(0x70C090, x - 14, x + 14, 40, 46);
    for (int i = 0; i < 8; ++i) {
      // The 0.4 turns the bolts to 18, 63, 108 degrees and so on. At radius 28 the nearest axis is
      // then 28 sin 18° = 8.65 away from y = 0 or z = 0, more than the 5 of a bolt's head. No bolt
      // is cut by a plane, so none needs a cut face; those at 108 and 153 degrees vanish whole.
      const double angle = (i + 0.4) * M_PI / 4, y = 28 * std::cos(angle), z = 28 * std::sin(angle);
      const double head[] = {x + 21, y, z}, end[] = {x + 25, y, z}, foot[] = {x - 24, y, z};
      assembly.element(rd_defineMatSymb(0x202020, 0x6080A0, 1, 0), [&](RDElement* e) {
        rd_addCone(e, along[1], along[2], foot, head, 2.5, 2.5, 1);
        rd_addCone(e, along[1], along[2], head, end, 5, 5, 1);
      });
    }
  }
  assembly.closeCuts(7);
  assembly.expectSameExport();
  // Hatch lines run upright, some of them along the border of their face.
  const double corner[] = {300, -300, 300}, inwards[] = {-300, 300, -300};
  rd_defineCamera(assembly.view, corner, inwards, up, -120, 120, -90, 90, 10, 1200, 500, 0);
  assembly.expectSameExport();
}

// No order is right for them, and what lies on them stays.
TEST(ExportedScenes, SolidsThatReachThroughEachOther) {
  // The camera's last argument switches between perspective and parallel view. The 130 before it
  // is close to the distance of the eye from the origin, 128.8, so the solids look about equally
  // large in both rounds.
  for (const int32_t perspective : {1, 0}) {
    Drawing crossing(240, 180);
    const double eye[] = {60, -90, 70}, ahead[] = {-60, 90, -70}, up[] = {0, 0, 1};
    rd_defineCamera(crossing.view, eye, ahead, up, -24, 24, -18, 18, 10, 300, 130, perspective);
    crossing.slab(0x80C0E0, rectangle(1, 0, -18, -10, 18, 10), 1, 2);
    // Line and points lie at y = -0.5 and the hatched face at -0.2, both slightly before the front
    // of the wall at y = 0, since the eye is at y = -90. The line runs across the wall, on which
    // it has to stay visible.
    const double wide[] = {-12, -0.5, 5.5, 16, -0.5, 2}, points[] = {8, -0.5, 7, 14, -0.5, 7};
    crossing.element(rd_defineMatSymbExt(0x008000, 0, 0, 0, 2, 2, 0, 0, 0),
                     [&](RDElement* e) { rd_addLineStrip(e, 2, wide); });
    crossing.element(rd_defineMatSymb(0x0000FF, 0, 7, 0), [&](RDElement* e) { rd_addPointStrip(e, 2, points); });
    crossing.cuts.push_back(rectangle(1, -0.2, 8, -9, 16, 0));
    // There is no clip here; the call just hatches the one face. It stands before the solids
    // below, so that these are added after the face and the line.
    crossing.closeCuts(1);
    // Three beams, one along each axis, and a pane. Each of them has a part on both sides of the
    // wall, which fills y 0 to 2: the first goes from y = -16 to 16, the second from -14 to 10,
    // the third from -3 to 3.
    crossing.slab(0x4040C0, rectangle(0, -14, -16, -4, 16, 0), 0, 12);
    crossing.slab(0xC060C0, rectangle(1, -14, 2, -6, 12, -2), 1, 24);
    crossing.slab(0x60C060, rectangle(2, -14, -6, -3, 10, 3), 2, 21);
    crossing.slab(0x80FFC080, rectangle(0, 5, -15, -8, 14, 5), 0, 1);
    crossing.expectSameExport();
  }
}

// The plates are sent after it. Many triangles of its sides are thinner than a pixel, or they are too many to compare.
TEST(ExportedScenes, AGearWheelBetweenPlatesIsWhole) {
  for (const int count : {200, 40000}) {
    Drawing gear(600, 450);
    const double eye[] = {60, -850, 310}, ahead[] = {-60, 850, -310};
    rd_defineCamera(gear.view, eye, ahead, along[2], -120, 120, -90, 90, 270, 1980, 900, 0);
    const auto rim = [count](RDElement* e) {
      Shape corners;
      for (int i = 0; i < count; ++i) {
        // i / 2 % 2 gives pairs of corners at 71 and then at 78, so a tooth takes four corners and
        // count has to be a multiple of four. 200 makes 50 teeth; 40000 makes 10000, whose corners
        // are about 0.012 units or 0.03 pixels apart.
        const double angle = i * 2 * M_PI / count, radius = i / 2 % 2 ? 78 : 71;
        corners.insert(corners.end(), {-17, radius * std::cos(angle), radius * std::sin(angle)});
      }
      rd_addShape(e, count, corners.data(), 1);
    };
    gear.solid(0x0000FF, rim, 0, 34);
    gear.element(rd_defineMatSymb(0, 0x00C000, 1, 0), [](RDElement* e) {
      // Both plates belong to one element, though the gear lies between them. The near one at y =
      // -150 reaches up to z = -10 and covers the lower part of the gear; the far one at y = 90
      // reaches 70, and the gear must hide its middle.
      for (const double y : {-150.0, 90.0}) {
        const double up[] = {0, 0, y < 0 ? 60.0 : 140.0};
        rd_beginSweepExtrude(e, up, nullptr, 1, 1);
        rd_addShape(e, 4, rectangle(2, -70, -60, y, 60, y + 10).data(), 1), rd_endSweep(e);
      }
    });
    rd_viewSmooth(gear.view, 0, 32);
    const Picture painted = gear.paint();
    EXPECT_EQ(strayColours(exportedPicture(gear, true, true), painted), 0) << count;
  }
}

// The wall is an opaque texture, so the export has to send it as a picture instead of a filled
// outline. The rod starts before it and ends behind it, and its far part must not show.
TEST(ExportedScenes, ATexturedWallHidesAllOfWhatIsBehind) {
  Drawing room(240, 180);
  const double eye[] = {60, -90, 70}, ahead[] = {-60, 90, -70}, up[] = {0, 0, 1};
  rd_defineCamera(room.view, eye, ahead, up, -24, 24, -18, 18, 10, 300, 130, 0);
  const uint32_t blue = 0xFF0000FF;
  rd_defineTexture(1, nullptr, 1, 1, 0, 1, &blue);
  rd_defineFullRenderMaterial(1, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "wall", 0);
  rd_setRenderTexture(1, 1, 0, nullptr, 0, 0);
  const Shape wall = rectangle(1, 0, -18, -10, 18, 10);
  room.element(rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, 1),
               [&](RDElement* e) { rd_addShape(e, 4, wall.data(), 1); });
  // The wall is at y = 0 and the eye at y = -90: of the rod, what lies from y = -9 to 0 is seen,
  // and the rest, up to 14, is hidden.
  const double from[] = {-4, -9, 1}, to[] = {5, 14, -3};
  room.element(rd_defineMatSymb(0, 0x0000FF, 1, 0),
               [&](RDElement* e) { rd_addCone(e, along[0], along[2], from, to, 3, 3, 1); });
  rd_viewSmooth(room.view, 0, 4 | 8 | 32);
  const Picture painted = room.paint(), exported = exportedPicture(room, true, true);
  if (const char* folder = std::getenv("PICTURES"))
    painted.writePng(std::string(folder) + "/wall-painted.png"),
        exported.writePng(std::string(folder) + "/wall-exported.png");
  EXPECT_EQ(strayColours(exported, painted), 0);
}

// An alcove with a near wall and a far one, both of one element, and between them what comes with a picture and after.
TEST(ExportedScenes, APictureWithHolesStaysBehindTheNearWall) {
  Drawing alcove(120, 90);
  // The far wall spans x 10 to 110 and the near one 10 to 60, and being one element they share a
  // place in the list. Plant and pot, at z = 0 and 5, are thus hidden to the left of 60 and stand
  // before the far wall to the right.
  const Shape far = rectangle(2, -40, 10, 10, 110, 80), near = rectangle(2, 40, 10, 10, 60, 80);
  alcove.element(rd_defineMatSymb(0x0000FF, 0x0000FF, 1, 0),
                 [&](RDElement* e) { rd_addShape(e, 4, far.data(), 1), rd_addShape(e, 4, near.data(), 1); });
  defineLeaves();
  const Shape plant = rectangle(2, 0, 20, 20, 100, 70);
  alcove.element(rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, 1),
                 [&](RDElement* e) { rd_addShape(e, 4, plant.data(), 1); });
  const Shape pot = rectangle(2, 5, 20, 20, 100, 30);
  alcove.element(rd_defineMatSymb(0xFF0000, 0xFF0000, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, pot.data(), 1); });
  const double eye[] = {60, 45, 100}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  rd_defineCamera(alcove.view, eye, ahead, up, -60, 60, -45, 45, 1, 200, 1, 0);
  rd_viewSmooth(alcove.view, 0, 4 | 8 | 32);
  alcove.paint(), rd_paintLast(alcove.view, 9, nullptr, nullptr);
  const Picture painted = alcove.picture(), exported = exportedPicture(alcove, true, true);
  if (const char* folder = std::getenv("PICTURES"))
    painted.writePng(std::string(folder) + "/alcove-painted.png"),
        exported.writePng(std::string(folder) + "/alcove-exported.png");
  // Makes sure that leaves are painted at all, or equal pictures would prove little. Right of the
  // near wall and above the pot 40 by 40 units of the plant remain, of which half, about 800
  // pixels, are leaves.
  EXPECT_GT(painted.count(0x00C000), 500u);
  // One unit is a pixel here, with rows counted from the top. The columns 30 and 50 fall on the
  // near wall, 70 and 90 beside it; row 65 is at y = 25 and hits the pot, the other rows the
  // plant.
  for (const int x : {30, 50, 70, 90})
    for (const int y : {40, 55, 65}) EXPECT_EQ(exported.at(x, y), painted.at(x, y)) << x << ", " << y;
}

// A pipe whose width is in units of the drawing, between a grid of faces and a thin line.
TEST(ExportedScenes, AWideLineHidesTheEdgesBehindIt) {
  Drawing wall(160, 120);
  // The line passes over the pipe, both through (80, 60), and lies 5 units nearer. The pipe is 14
  // units wide in the drawing, so the export must treat it as a band that hides the edges of the
  // grid at z = -40.
  const double on[] = {30, 70, 5, 130, 50, 5}, pipe[] = {20, 72, 0, 140, 48, 0};
  wall.element(rd_defineMatSymb(0xFFFFFF, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, on); });
  wall.element(rd_defineFullMatSymb(0x0000C0, 0, 0, 0, 14, 14, 1, 0, 0, 0),
               [&](RDElement* e) { rd_addLineStrip(e, 2, pipe); });
  Shape grid;
  // Six rows of eight corners, 20 units apart: i % 8 is the column and i / 8, a whole number, the
  // row. The last one, i = 47, lies at (150, 110).
  for (int i = 0; i < 6 * 8; ++i) grid.insert(grid.end(), {10 + i % 8 * 20.0, 10 + i / 8 * 20.0, -40});
  wall.element(rd_defineMatSymb(0x202020, 0x80D080, 1, 0),
               [&](RDElement* e) { rd_addQuadMesh(e, 8, 48, grid.data(), nullptr, nullptr); });
  const double eye[] = {80, 60, 100}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  rd_defineCamera(wall.view, eye, ahead, up, -80, 80, -60, 60, 1, 200, 1, 0);
  wall.expectSameExport();
}

// The pad comes after its track, which is as wide as units of the drawing.
TEST(ExportedScenes, ATrackLiesOnItsPad) {
  Drawing board(160, 120);
  const double way[] = {10, 60, 0, 90, 60, 0};
  board.element(rd_defineFullMatSymb(0xC00000, 0, 0, 0, 12, 12, 0, nullptr, 0, 0),
                [&](RDElement* e) { rd_addLineStrip(e, 2, way); });
  const Shape pad = rectangle(2, 0, 50, 25, 120, 95);
  board.element(rd_defineMatSymb(0x0000C0, 0x0000C0, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, pad.data(), 1); });
  // Once in a raster display and once in a smooth one. The pixel (80, 60) lies on the track, which
  // ends at x = 90, and on the pad, which begins at 50, so its colour tells which of them is on
  // top.
  for (const bool lit : {false, true}) {
    lit ? rd_viewSmooth(board.view, 0, 1) : rd_viewRasterHLine(board.view, 0, 1);
    EXPECT_EQ(board.paint().at(80, 60), 0x0000C0u);
    EXPECT_EQ(exportedPicture(board, true, true).at(80, 60), 0x0000C0u);
    const float paper[] = {1, 1, 1};
    // The export has used the view for its own page. Without this the second round would not paint
    // into the window again.
    rd_assignDC(board.view, rdw_dc(board.window), board.size, board.corner, board.size, paper);
  }
}

TEST(ExportedScenes, ATopThatIsAPixelThickHidesTheRailUnderIt) {
  // The top is 1.1 thick. Seen from this slant and at one pixel to the unit, its edge is about 0.9
  // pixels high. The rail reaches from z = -8 right up to the underside and lies far enough behind
  // the front edge to be hidden.
  Drawing table(200, 150);
  const double eye[] = {-28, -77, 57}, ahead[] = {28, 77, -57}, up[] = {0, 0, 1};
  rd_defineCamera(table.view, eye, ahead, up, -100, 100, -75, 75, 3, 260, 100, 0);
  table.slab(0xC0C0C0, rectangle(2, 0, -45, -25, 45, 25), 2, 1.1);
  table.slab(0xC0C0C0, rectangle(2, -8, -39, -5, 39, -2), 2, 8);
  table.expectSameExport("table", [&] { rd_viewRasterHLine(table.view, 0, 0); });
}

// A terrain whose crest hides a part of a valley, symbols there, and what comes between them and after.
TEST(ExportedScenes, AHillHidesSymbolsAndTheLinesAmongThem) {
  Drawing terrain(160, 120);
  uint32_t dot[144];
  // A disc on a clear ground. Column and row are measured from 5.5, the middle of 12 texels: the
  // corner is 7.8 away and stays clear.
  for (int i = 0; i < 144; ++i) dot[i] = std::hypot(i % 12 - 5.5, i / 12 - 5.5) < 6 ? 0xFFC00000 : 0;
  rd_defineIcon(1, nullptr, 12, 12, 1, 1, dot);
  const auto symbol = [&](double x, double y, double z) {
    const double at[] = {x, y, z};
    terrain.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addIcon(e, 1, 0, at, nullptr); });
  };
  symbol(20, 80, 0), symbol(130, 80, 0);  // before the terrain, which covers them at first
  // The crest at z = 40 covers x 10 to 80. Of the symbols below, those at x = 50 lie under it,
  // those at 81 stand at its edge, those at 110 lie in the open, and those at x = 30 with z = 50
  // float above it. The paths at z = -20 come into view where the crest ends.
  const Shape valley = rectangle(2, -40, 10, 10, 150, 110), crest = rectangle(2, 40, 10, 10, 80, 110);
  terrain.element(rd_defineMatSymb(0x80C080, 0x80C080, 1, 0),
                  [&](RDElement* e) { rd_addShape(e, 4, valley.data(), 1), rd_addShape(e, 4, crest.data(), 1); });
  for (const double y : {25, 55, 85}) {
    symbol(50, y, 0), symbol(81, y, 0), symbol(110, y, 0), symbol(30, y, 50);
    const double path[] = {20, y + 5, -20, 140, y + 5, -20};
    terrain.element(rd_defineMatSymb(0, 0, 2, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, path); });
  }
  const double eye[] = {80, 60, 100}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  rd_defineCamera(terrain.view, eye, ahead, up, -80, 80, -60, 60, 1, 200, 1, 0);
  terrain.expectSameExport();
}

// A road over a crest, beyond which it falls away: a part of the page shows it twice.
TEST(ExportedScenes, AStripThatFoldsOverItselfIsWhole) {
  Drawing road(160, 120);
  std::vector<double> strip;
  const double heights[] = {10, 90, 40};
  // The eye looks along y, so just x and height count on the page. The road climbs from 10 to 90
  // and then falls to 40: heights from 40 to 90 are covered twice. The shift of 12 in x per step
  // keeps the two parts from covering the same outline.
  for (int i = 0; i < 3; ++i)
    for (const double x : {30 + 12.0 * i, 90 + 12.0 * i}) strip.insert(strip.end(), {x, 1000.0 * i, heights[i]});
  road.element(rd_defineMatSymb(0x808080, 0x808080, 1, 0), [&](RDElement* e) { rd_addTriStrip(e, 6, strip.data()); });
  const double eye[] = {80, -100, 60}, ahead[] = {0, 1, 0}, up[] = {0, 0, 1};
  rd_defineCamera(road.view, eye, ahead, up, -80, 80, -60, 60, 1, 4000, 1, 0);
  rd_viewWireframe(road.view, 0, 0);
  const Picture painted = road.paint(), exported = exportedPicture(road, true, true);
  EXPECT_EQ(strayColours(painted, exported), 0);
  EXPECT_EQ(strayColours(exported, painted), 0);
}

// A shelf with a texture, and a board that lies in it but comes later; a plant is sent in between.
TEST(ExportedScenes, ATexturedFaceStaysBeforeWhatCameBetweenThePictures) {
  Drawing shelf(120, 90);
  constexpr uint32_t wood = 0xFF0000FF, leaf = 0x8000C000;
  defineTexel(1, wood), defineTexel(2, leaf, true);
  const auto add = [&](uint32_t material, const std::vector<Shape>& faces) {
    shelf.element(rd_defineMatSymbExt(0, 0x0000FF, 1, 0, 0, 0, 0, 0, material), [&](RDElement* e) {
      for (const Shape& face : faces) rd_addShape(e, 4, face.data(), 1);
    });
  };
  // The order in the list is wall, board, plant, while in depth the board at z = 0 lies between
  // the two parts of the wall. The plant at z = 10 is a second picture, so the board comes between
  // two pictures.
  add(1, {rectangle(2, -40, 10, 10, 110, 80), rectangle(2, 40, 10, 10, 60, 80)});
  add(0, {rectangle(2, 0, 20, 20, 100, 70)});
  add(2, {rectangle(2, 10, 70, 30, 90, 60)});
  const double eye[] = {60, 45, 100}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  rd_defineCamera(shelf.view, eye, ahead, up, -60, 60, -45, 45, 1, 200, 1, 0);
  rd_viewSmooth(shelf.view, 0, 4 | 8 | 32);
  shelf.paint();
  const Picture painted = shelf.picture(), exported = exportedPicture(shelf, true, true);
  // The columns avoid the plant at x 70 to 90, which is half transparent. 15 and 105 hit the wall
  // beside the board, 30 and 50 the near wall before it, and 65 and 95 the board.
  for (const int x : {15, 30, 50, 65, 95, 105}) EXPECT_EQ(exported.at(x, 45), painted.at(x, 45)) << x;
}

// The board reaches through the pane, so its picture has to be sent once more. By then it is none.
TEST(ExportedScenes, EndWhenTheHostTakesTexturesAwayMeanwhile) {
  Drawing pane(120, 90);
  defineTexel(1, 0xFFFF0000);
  pane.area(0x800000FF, 1, rectangle(2, 0, 10, 10, 110, 80));
  pane.area(0x00C000, 0, {20, 20, -9, 100, 20, 9, 100, 70, 9, 20, 70, -9});
  // Static because the callbacks are plain function pointers and cannot capture anything. The
  // values are set again before the export, since statics outlive the test.
  static RDView* view;
  static int pictures;
  view = pane.view, pictures = 0;
  rd_viewSmooth(view, 0, 4 | 8 | 32);
  rd_assignPlot(view, 120, 90, 0, 0, 0, 0, 0, 0, 1, 120, 90, nullptr);
  const RDExportPath path = [](int32_t, const uint8_t*, const float*, int32_t) {};
  // While the host gets the first picture it changes the display of the view that is being
  // exported. The export has to end with 0 and must not send the second picture.
  const RDExportRaster raster = [](const double*, const double*, int32_t, int32_t, int32_t, int32_t, uint32_t,
                                   const void*, double, int32_t) { ++pictures, rd_viewSmooth(view, 0, 4); };
  EXPECT_EQ(rd_paintExportPlot2(view, 0, nullptr, nullptr, nullptr, path, path, path, path, nullptr, nullptr, raster),
            0);
  EXPECT_EQ(pictures, 1);
}

// The line waits while the host gets the picture behind it.
TEST(ExportedScenes, KeepWhatWaitsWhileTheHostExportsAnother) {
  Drawing wall(120, 90), empty(120, 90);
  defineTexel(1, 0xFFFF0000);
  const double way[] = {5, 5, 5, 115, 85, 5};
  wall.element(rd_defineMatSymb(0x0000FF, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, way); });
  wall.area(0, 1, rectangle(2, 0, 10, 10, 110, 80));
  // The callbacks capture nothing, so the other view and the counters have to be static.
  static RDView* inner;
  static int lines, innerLines;
  inner = empty.view, lines = innerLines = 0;
  rd_viewSmooth(wall.view, 0, 4 | 8 | 32);
  for (RDView* const view : {wall.view, empty.view})
    rd_assignPlot(view, 120, 90, 0, 0, 0, 0, 0, 0, 1, 120, 90, nullptr);
  const RDExportPath line = [](int32_t, const uint8_t*, const float*, int32_t) { ++lines; };
  // Exports the second, empty view from within the first export. The first one still holds its
  // line at this time, and must neither hand it to the inner callbacks nor lose it.
  const RDExportRaster raster = [](const double*, const double*, int32_t, int32_t, int32_t, int32_t, uint32_t,
                                   const void*, double, int32_t) {
    const RDExportPath innerLine = [](int32_t, const uint8_t*, const float*, int32_t) { ++innerLines; };
    rd_paintExportPlot2(inner, 0, nullptr, nullptr, nullptr, innerLine, nullptr, innerLine, nullptr, nullptr, nullptr,
                        nullptr);
  };
  rd_paintExportPlot2(wall.view, 0, nullptr, nullptr, nullptr, line, nullptr, line, nullptr, nullptr, nullptr, raster);
  // The same counter is given for both path callbacks in use, so 1 means that the line came
  // exactly once, by whichever way. The empty view has nothing to send, and an inner line could
  // only be the one that waits.
  EXPECT_EQ(lines, 1);
  EXPECT_EQ(innerLines, 0);
}

// The ground is sent twice, for a face that is buried in it comes between. What lies over it covers parts of pixels.
TEST(ExportedScenes, AllOfTheGroundComesBeforeWhatLiesOnIt) {
  Drawing map(120, 90);
  defineTexel(1, 0xFF00C000);
  constexpr uint32_t buried = 0x0000FF, sign = 0xFF0000;
  map.area(0, 1, rectangle(2, 0, 10, 10, 110, 80));
  // This face rises from z = -9 at x = 20 to 9 at x = 100 and meets the ground at x = 60. Left of
  // that the ground is on top and is sent again after it; the label at x 30 to 36 lies there and
  // must follow the second ground.
  map.area(buried, 0, {20, 20, -9, 100, 20, 9, 100, 70, 9, 20, 70, -9});
  const double place[] = {30, 40, 3}, x[] = {20, 0, 0}, y[] = {0, 20, 0};
  const uint16_t code = 'I';
  defineBar(1, 0.3);
  map.element(rd_defineMatSymb(0, 0, 1, 0),
              [&](RDElement* e) { rd_addTextString(e, 1, 1, 0, &code, place, x, y, nullptr); });
  const double eye[] = {60, 45, 100}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  rd_defineCamera(map.view, eye, ahead, up, -60, 60, -45, 45, 1, 200, 1, 0);
  rd_viewSmooth(map.view, 0, 4 | 8 | 32);
  rd_assignPlot(map.view, 120, 90, 0, 0, 0, 0, 0, 0, 1, 120, 90, nullptr);
  static std::string sent;
  static uint32_t fill;
  // Exports the current state and returns the order of what arrived as words. The symbology
  // callback keeps the latest fill, by which the path callback names the shape that follows. A
  // fill other than buried and sign counts as the label.
  const auto send = [&] {
    sent.clear();
    rd_paintExportPlot2(
        map.view, 0, nullptr, nullptr, [](uint32_t, uint32_t f, int32_t, uint32_t, int32_t, int32_t) { fill = f; },
        nullptr,
        [](int32_t, const uint8_t*, const float*, int32_t) {
          sent += fill == buried ? "buried " : fill == sign ? "sign " : "label ";
        },
        nullptr, nullptr, nullptr, nullptr,
        [](const double*, const double*, int32_t, int32_t, int32_t, int32_t, uint32_t, const void*, double, int32_t) {
          sent += "ground ";
        });
    return sent;
  };
  EXPECT_EQ(send(), "ground buried ground label ");
  // The sign spans x 33.4 to 50.4 and y 30 to 50 at z = 20, so it covers the lower right part of
  // the letter, which spans x 30 to 36 and y 40 to 60. Now sign and label both have to come once
  // more after the second ground.
  map.area(sign, 0, rectangle(2, 20, 33.4, 30, 50.4, 50));  // before a part of the label
  EXPECT_EQ(send(), "ground buried label sign ground sign label ");
}

// Half of the wall follows once more, for the floor that comes after it reaches through it. Cut around a letter its
// outline would eat into that; but what the host draws itself it gets only once.
TEST(ExportedScenes, LettersFollowWhatComesOnceMoreBehindThem) {
  Drawing room(120, 90);
  constexpr uint32_t wall = 0xC0C0C0, floor = 0x0000FF, sign = 0xFF0000;
  const auto area = [&](uint32_t colour, const Shape& shape) {
    room.element(rd_defineMatSymb(0, colour, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, shape.data(), 1); });
  };
  const double places[] = {24, 40, 20, 45, 40, 20}, x[] = {20, 0, 0}, y[] = {0, 20, 0};
  const uint16_t codes[] = {'I', 'I'};
  defineBar(1, 0.3);
  room.element(rd_defineMatSymb(0, 0, 1, 0),
               [&](RDElement* e) { rd_addTextString(e, 1, 2, 0, codes, places, x, y, nullptr); });
  area(wall, rectangle(2, 0, 10, 10, 110, 80));
  area(floor, {20, 20, -9, 100, 20, 9, 100, 70, 9, 20, 70, -9});
  area(sign, rectangle(2, 30, 48, 55, 118, 80));  // before a letter, so that these are none of the last texts
  const double eye[] = {60, 45, 100}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  rd_defineCamera(room.view, eye, ahead, up, -60, 60, -45, 45, 1, 200, 1, 0);
  rd_viewSmooth(room.view, 0, 4 | 8 | 32);
  rd_assignPlot(room.view, 120, 90, 0, 0, 0, 0, 0, 0, 1, 120, 90, nullptr);
  static std::string sent;  // with the number of loops
  static uint32_t fill;
  // With a text function the host is offered the texts as such; without one the letters come as
  // outlines. The word after each name is the number of 'm' operations, one for the start of each
  // loop: 2 is two letters in one path, or a shape with a second loop.
  const auto send = [&](RDExportText text) {
    sent.clear();
    rd_paintExportPlot2(
        room.view, 0, nullptr, nullptr, [](uint32_t, uint32_t f, int32_t, uint32_t, int32_t, int32_t) { fill = f; },
        nullptr,
        [](int32_t count, const uint8_t* ops, const float*, int32_t) {
          sent += fill == wall ? "wall " : fill == floor ? "floor " : fill == sign ? "sign " : "letter ";
          sent += std::to_string(std::count(ops, ops + count, 'm')) + ' ';
        },
        nullptr, nullptr, text, nullptr, nullptr);
    return sent;
  };
  EXPECT_EQ(send(nullptr), "wall 1 floor 1 letter 2 sign 1 wall 1 letter 2 ");
  // The host takes the text by returning 0, so no letters come as paths and they cannot be sent
  // again. The wall that is repeated has a second loop instead of one.
  EXPECT_EQ(send([](int32_t, const uint16_t*, int32_t, const uint16_t*, const float*, const float*, const float*,
                    const uint8_t*, int32_t) { return 0; }),
            "wall 1 floor 1 sign 1 wall 2 ");
}

// Viewers with smooth borders show what lies in a part of a pixel.
TEST(ExportedScenes, NoRimIsLeftOfWhatTheNearWallHides) {
  Drawing alcove(120, 90);
  alcove.element(rd_defineMatSymb(0x0000FF, 0x0000FF, 1, 0), [&](RDElement* e) {
    // The two near parts meet at x = 49.3 and together hide all of the pot, whose edge is at 49.6.
    // Just 0.3 of a pixel lies between the joint and that edge, where a part of the pot could be
    // left over.
    for (const Shape& part :
         {rectangle(2, -40, 10, 10, 110, 80), rectangle(2, 40, 10, 10, 49.3, 80), rectangle(2, 40, 49.3, 10, 110, 80)})
      rd_addShape(e, 4, part.data(), 1);
  });
  const Shape pot = rectangle(2, 0, 20, 20, 49.6, 70);
  alcove.element(rd_defineMatSymb(0x00C000, 0x00C000, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, pot.data(), 1); });
  const double eye[] = {60, 45, 100}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  rd_defineCamera(alcove.view, eye, ahead, up, -60, 60, -45, 45, 1, 200, 1, 0);
  rd_viewSmooth(alcove.view, 0, 32);
  rd_assignPlot(alcove.view, 120, 90, 0, 0, 0, 0, 0, 0, 1, 120, 90, nullptr);
  static uint32_t fill, seen;
  // Tests whether the point (49.45, 45.2) is inside the path, by counting the edges that cross its
  // height to the right of it. For the pot, 20 to 49.6, one edge is to the right, so it would be
  // inside. No corner has the height 45.2. seen keeps the fill of the last path over the point.
  const RDExportPath polygons = [](int32_t count, const uint8_t* ops, const float* points, int32_t) {
    bool inside = false;  // 49.45, 45
    for (const std::vector<Vec2f>& loop : linesOfPath(count, ops, points))
      for (size_t i = 0, j = loop.size() - 1; i < loop.size(); j = i++)
        if (const Vec2f a = loop[j], b = loop[i]; (a.y > 45.2f) != (b.y > 45.2f))
          inside ^= a.x + (b.x - a.x) * (45.2f - a.y) / (b.y - a.y) > 49.45f;
    if (inside) seen = fill;
  };
  rd_paintExportPlot2(
      alcove.view, 0, nullptr, nullptr, [](uint32_t, uint32_t f, int32_t, uint32_t, int32_t, int32_t) { fill = f; },
      nullptr, polygons, nullptr, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(seen, 0x0000FFu);
}

// A glass screen, half of it before two plants and half behind them, and a box behind all: whichever comes first.
TEST(ExportedScenes, PlantsLieBehindTheGlassThatIsBeforeThem) {
  for (const bool glassFirst : {true, false}) {
    Drawing screen(120, 90);
    defineLeaves();
    const auto add = [&](uint32_t fill, uint32_t material, const std::vector<Shape>& faces) {
      screen.element(rd_defineMatSymbExt(fill, fill, 1, 0, 0, 0, 0, 0, material), [&](RDElement* e) {
        for (const Shape& face : faces) rd_addShape(e, 4, face.data(), 1);
      });
    };
    const auto addGlass = [&] {
      // The left half of the glass, at z = -40, is behind the plants and the right half, at z =
      // 40, before them. As one element it has no single place in the order, and its parts must be
      // sorted on their own.
      add(0x80FF0000, 0, {rectangle(2, -40, 5, 5, 60, 85), rectangle(2, 40, 60, 5, 115, 85)});
    };
    if (glassFirst) addGlass();
    for (const double left : {10, 65}) add(0xFFFFFF, 1, {rectangle(2, 0, left, 10, left + 45, 80)});
    if (!glassFirst) addGlass();
    // The small square at z = 60 in the corner makes this element reach from behind everything to
    // before everything, so the element's nearest or farthest depth tells nothing about the box.
    add(0x0000FF, 0, {rectangle(2, -60, 5, 35, 115, 65), rectangle(2, 60, 0, 0, 3, 3)});
    const double eye[] = {60, 45, 100}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
    rd_defineCamera(screen.view, eye, ahead, up, -60, 60, -45, 45, 1, 200, 1, 0);
    rd_viewSmooth(screen.view, 0, 4 | 8 | 32);
    screen.paint(), rd_paintLast(screen.view, 9, nullptr, nullptr);
    const Picture painted = screen.picture(), exported = exportedPicture(screen, true, true);
    if (const char* folder = std::getenv("PICTURES"))
      painted.writePng(std::string(folder) + "/screen-painted.png"),
          exported.writePng(std::string(folder) + "/screen-exported.png");
    // Column 112 lies beside the plants, where just glass is over the box or the paper. Row 40 is
    // at y = 50 and crosses the box, which spans 35 to 65; rows 20 and 60 miss it. The three
    // channels may each differ by 20, as blending may round differently.
    for (const int x : {30, 50, 70, 90, 112})
      for (const int y : {20, 40, 60})
        for (const int shift : {0, 8, 16})
          EXPECT_NEAR(int(exported.at(x, y) >> shift & 255), int(painted.at(x, y) >> shift & 255), 20)
              << x << ", " << y << (glassFirst ? ", the glass first" : ", the plants first");
  }
}

// The one on the pane is at full strength.
TEST(ExportedScenes, LinesCloseBehindATiltedPaneAreDimmed) {
  Drawing pane(240, 180);
  const double eye[] = {120, -300, 300}, ahead[] = {0, 1, -1}, up[] = {0, 0, 1};
  rd_defineCamera(pane.view, eye, ahead, up, -120, 120, -90, 90, 1, 900, 1, 0);
  // The lines go down and away from the pane so that all three are seen through it. Measured along
  // the view they are 1.4 times behind away from it: 0, about 4 and 17 units.
  for (const double behind : {0, 3, 12}) {
    const double y = 5 * behind, line[] = {40, y, -behind, 200, y, -behind};
    pane.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
  }
  pane.element(rd_defineMatSymb(0x80C0C0C0, 0x80C0C0C0, 1, 0),
               [&](RDElement* e) { rd_addShape(e, 4, rectangle(2, 0, 20, -80, 220, 80).data(), 1); });
  rd_viewSmooth(pane.view, 0, 4 | 8 | 32);
  const Picture exported = exportedPicture(pane, true, true);
  std::vector<uint32_t> lines;
  for (int y = 0; y < 180; ++y)
    if (const uint32_t shown = exported.at(120, y) & 255; shown < 128) lines.push_back(shown);
  EXPECT_EQ(lines, (std::vector<uint32_t>{95, 95, 0}));
}

// To cut each face at all others would take seconds.
TEST(ExportedScenes, AHeapOfGlassWhoseFacesReachThroughEachOther) {
  Drawing heap(240, 180);
  // The seed is fixed and the results of mt19937 are laid down by the standard, so the heap is the
  // same in each run. Without a camera a smaller z is nearer: the wall at z = 1 is before all
  // triangles, whose z goes from 10 to 89.
  std::mt19937 random(1);
  const Shape wall = rectangle(2, 1, 100, 10, 150, 170);
  heap.element(rd_defineMatSymbExt(0, 0x808080, 1, 0, 0, 0, 0, 0, 0),
               [&](RDElement* e) { rd_addShape(e, 4, wall.data(), 1); });
  heap.element(rd_defineMatSymbExt(0, 0x8040C040, 1, 0, 0, 0, 0, 0, 0), [&](RDElement* e) {
    for (int i = 0; i < 1000; ++i) {
      double corners[9];
      for (int k = 0; k < 9; ++k) corners[k] = k % 3 == 2 ? 10 + random() % 80 : 20 + random() % 130;
      rd_addShape(e, 3, corners, 1);
    }
  });
  rd_viewSmooth(heap.view, 0, 4 | 8 | 32);
  heap.paint(), rd_paintLast(heap.view, 9, nullptr, nullptr);
  const Picture painted = heap.picture(), exported = exportedPicture(heap, true, true);
  EXPECT_EQ(strays(exported, painted), 0);
  EXPECT_EQ(strays(painted, exported), 0);
  EXPECT_EQ(exported.at(120, 90), painted.at(120, 90)) << "behind the wall";
}

// What is too transparent to hide lines has no fill in displays that show edges.
TEST(ExportedScenes, AGhostedHousingShowsItsShaft) {
  Drawing gear(240, 180);
  const double eye[] = {260, -340, 260}, ahead[] = {-260, 340, -260}, up[] = {0, 0, 1};
  const double left[] = {-55, 0, 0}, right[] = {55, 0, 0};
  rd_defineCamera(gear.view, eye, ahead, up, -80, 80, -60, 60, 10, 1200, 500, 0);
  // The housing has a transparency of 0xC0, that is 192 / 255 = 0.75, and is over this limit. The
  // shaft is 15 units longer than the housing at both ends, so it is seen inside and outside.
  rd_setHLineMaxTransparency(gear.view, 0.5);
  gear.element(rd_defineMatSymb(0x202020, 0x3070C0, 1, 0),
               [&](RDElement* e) { rd_addCone(e, along[1], along[2], left, right, 12, 12, 1); });
  gear.slab(0xC0E0B080, rectangle(2, -25, -40, -25, 40, 25), 2, 50);
  gear.expectSameExport();
}

// The icon comes first in the list, then the rod and then a glass ball before the rod. The test
// asks that the ball still tints the rod. One unit is a pixel: (120, 60) is where the ball covers
// the rod, and (60, 60) is on the bare rod.
TEST(ExportedScenes, GlassTintsWhatIsDeliveredAfterAnIcon) {
  Drawing rod(240, 120);
  const double eye[] = {120, -900, 60}, left[] = {20, 60, 60}, right[] = {220, 60, 60}, ball[] = {120, 20, 60};
  rd_defineCamera(rod.view, eye, along[1], along[2], -120, 120, -60, 60, 100, 2000, 100, 0);
  const std::vector<uint8_t> texels(8 * 8 * 3, 200);
  rd_defineIcon(1, nullptr, 8, 8, 0, 2, texels.data());
  const double above[] = {120, -60, 95};
  rod.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addIcon(e, 1, 0, above, nullptr); });
  rod.element(rd_defineMatSymb(0, 0x60A0FF, 1, 0),
              [&](RDElement* e) { rd_addCone(e, along[1], along[2], left, right, 20, 20, 1); });
  rod.element(rd_defineMatSymb(0, 0x8060FFA0, 1, 0),
              [&](RDElement* e) { rd_addSphere(e, along[2], along[0], ball, 30, nullptr, nullptr); });
  rd_viewSmooth(rod.view, 0, 4 | 8 | 32);
  const Picture exported = exportedPicture(rod, true, true);
  EXPECT_NE(exported.at(120, 60), exported.at(60, 60));
}

// The part of the floor that the low shelf covers comes once more, after it.
TEST(ExportedScenes, WideGlassLinesStayOnAFloorThatIsSentTwice) {
  Drawing room(240, 180);
  const auto areas = [&](uint32_t colour, std::initializer_list<Shape> shapes) {
    room.element(rd_defineMatSymb(0, colour, 1, 0), [&](RDElement* e) {
      for (const Shape& shape : shapes) rd_addShape(e, 4, shape.data(), 1);
    });
  };
  areas(0xC0C0C0, {rectangle(2, 50, 20, 20, 220, 160)});
  // The line is at z = 48, just before the floor at 50, for without a camera a smaller z is
  // nearer. When a part of the floor comes again, the line has to lie on that part, too, and its
  // glass must not tint the same place twice.
  const double way[] = {30, 90, 48, 210, 90, 48, 120, 140, 48};
  room.element(rd_defineFullMatSymb(0x8000A000, 0, 0, 0, 12, 12, 0, nullptr, 0, 0),
               [&](RDElement* e) { rd_addLineStrip(e, 3, way); });
  // One element with a shelf before the floor, at z = 10, and one behind it, at z = 90, which
  // sticks out by 15 units on the right. This is why no single place in the order suits it.
  areas(0x4040FF, {rectangle(2, 10, 40, 30, 70, 60), rectangle(2, 90, 170, 40, 235, 120)});
  rd_viewSmooth(room.view, 0, 4 | 8 | 32);
  room.paint(), rd_paintLast(room.view, 9, nullptr, nullptr);
  const Picture painted = room.picture(), exported = exportedPicture(room, true, true);
  EXPECT_LE(strayColours(painted, exported), 4);
}

// Icon, glass and a later opaque fill share the plane z = 0, and the fill overlaps both. One clear
// texel in the icon makes it a picture with gaps. lieFlat is called within show, as the comparison
// assigns the window anew before each round.
TEST(ExportedScenes, IconsAndGlassInTheLayerOfLaterFills) {
  Drawing plan(240, 180);
  std::vector<uint32_t> sign(20 * 20, 0xFF0000C0);
  sign[0] = 0;
  rd_defineIcon(79, nullptr, 20, 20, 1, 0, sign.data());
  const auto area = [&](uint32_t colour, const Shape& shape) {
    plan.element(rd_defineMatSymb(colour, colour, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, shape.data(), 1); });
  };
  const double place[] = {60, 60, 0};
  plan.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addIcon(e, 79, 0, place, nullptr); });
  area(0x80FF0000, rectangle(2, 0, 120, 20, 180, 100));
  area(0xC0FFC0, rectangle(2, 0, 20, 40, 160, 120));
  plan.expectSameExport("plan", [&] {
    plan.lieFlat();
    rd_viewWireframe(plan.view, 0, 0);
  });
}

// But for lists that are painted in their order.
TEST(ExportedScenes, LinesOfAPlanLieOnLaterFillsAndUnderGlassAndTexts) {
  const double wire[] = {10, 60, 0, 230, 60, 0}, place[] = {90.5, 50.5, 0};  // on the sides of pixels
  const double wide[] = {20, 0, 0}, tall[] = {0, 20, 0};
  defineBar(78, 1);
  // The same plan with four settings of the display list, for these decide whether the list is
  // sorted or painted in its order. The wire at y = 60 crosses the glass, the letter and all three
  // fills, so a wrong order shows at each of them.
  for (const uint32_t attributes : {0, 1, 0x200, 0x201}) {
    SCOPED_TRACE(attributes);
    Drawing plan(240, 180);
    plan.lieFlat();
    rd_setDispListAttributes(plan.view, attributes);
    constexpr uint32_t smoothText =
        0x200;  // without it characters are areas, which lie under the lines of sorted plans
    if (attributes != 1) rd_setViewAttributes(plan.view, rd_getViewAttributes(plan.view) & ~smoothText);
    const auto area = [&](uint32_t colour, const Shape& shape) {
      plan.element(rd_defineMatSymb(0, colour, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, shape.data(), 1); });
    };
    area(0x80FF0000, rectangle(2, 0, 130, 40, 170, 80));
    plan.element(rd_defineMatSymb(0x0000C0, 0, 1, 0), [&](RDElement* e) {
      const uint16_t code = 'I';
      rd_addTextString(e, 78, 1, 0, &code, place, wide, tall, nullptr);
    });
    plan.element(rd_defineMatSymb(0x00A000, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, wire); });
    area(0xFFFFFF, rectangle(2, 0, 60, 40, 80, 80));
    area(0xC0FFFF, rectangle(2, 0, 30, 20, 200, 120));
    area(0xFFC0C0, rectangle(2, 5, 180, 30, 220, 90));
    plan.expectSameExport();
  }
}

// Glass ones lie on all that is in their plane.
TEST(ExportedScenes, PicturesOfAPlanLieUnderItsLines) {
  const std::vector<uint32_t> texels(64, 0xFF00C000);
  const uint32_t tile = 77;
  rd_defineTile(tile, nullptr, 8, 8, 0, 0, texels.data()), rd_defineIcon(78, nullptr, 8, 8, 0, 0, texels.data());
  Drawing plan(240, 180);
  plan.lieFlat();
  const auto photo = [&](uint32_t fill, double x, double y, double z) {
    plan.element(rd_defineMatSymb(0, fill, 1, 0), [&](RDElement* e) {
      // A mosaic takes its corners row by row, so the third lies above the first; the order of
      // rectangle() would twist the picture.
      const double corners[] = {x, y, z, x + 40, y, z, x, y + 40, z, x + 40, y + 40, z};
      rd_addMosaic(e, 1, 1, &tile, corners);
    });
  };
  const auto area = [&](double x, double y) {
    plan.element(rd_defineMatSymb(0x0000C0, 0xC0FFFF, 1, 0),
                 [&](RDElement* e) { rd_addShape(e, 4, rectangle(2, 0, x, y, x + 50, y + 50).data(), 1); });
  };
  const double wire[] = {5, 30, 0, 235, 30, 0}, centre[] = {60, 120, 0}, up[] = {0, 0, 1}, place[] = {220, 160, 0};
  plan.element(rd_defineMatSymb(0xC00000, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, wire); });
  plan.element(rd_defineMatSymb(0xC00000, 0xFFE0E0, 1, 0), [&](RDElement* e) { rd_addCircle(e, centre, up, 30, 1); });
  // The wire at y = 30 crosses the first three: an opaque one in its plane, an opaque one at z = 5
  // and a glass one. The fourth is away from the wire and meets the area that is added at (160,
  // 70).
  photo(0, 20, 10, 0), photo(0, 80, 10, 5), photo(0x80FFFFFF, 140, 10, 0), photo(0x80FFFFFF, 140, 90, 0);
  plan.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addIcon(e, 78, 0, place, nullptr); });
  area(60, 100), area(160, 70);
  plan.expectSameExport();
}

// The later area covers the line, the pictures and the blank letter, and shows through the glass and the hatch.
TEST(ExportedScenes, OnlyWhatOneSeesThroughWaitsForTheRestOfAPlan) {
  const std::vector<uint8_t> texels(8 * 8 * 3, 100), dots(4, 255);
  const uint32_t photo = 77;
  rd_defineTile(photo, nullptr, 8, 8, 0, 2, texels.data()), rd_defineIcon(78, nullptr, 8, 8, 0, 2, texels.data());
  rd_defineTexture(79, nullptr, 2, 2, 1, 5, dots.data()), rd_setFillTexture(79, 79, nullptr);
  rd_defineIcon(80, nullptr, 2, 2, 1, 5, dots.data());
  defineBar(78, 1);
  Drawing plan(240, 180);
  plan.lieFlat();
  constexpr uint32_t smoothLinesAndText = 0x300;
  rd_setViewAttributes(plan.view, rd_getViewAttributes(plan.view) & ~smoothLinesAndText);
  plan.element(rd_defineMatSymb(0x0000C0, 0x80FF0000, 1, 0), [](RDElement* e) {
    const double line[] = {10, 90, 0, 200, 90, 0}, place[] = {60, 80, 0};
    rd_addShape(e, 4, rectangle(2, 0, 20, 100, 100, 170).data(), 1);
    rd_addLineStrip(e, 2, line), rd_addIcon(e, 78, 0, place, nullptr);
  });
  plan.element(rd_defineMatSymbExt(0x0000C0, 0x00A000, 1, 0, 0, 0, 0, 79, 0), [&](RDElement* e) {
    const double corners[] = {20, 10, 0, 100, 10, 0, 20, 60, 0, 100, 60, 0};
    rd_addShape(e, 4, rectangle(2, 0, 110, 10, 180, 60).data(), 1), rd_addMosaic(e, 1, 1, &photo, corners);
  });
  plan.element(rd_defineBlankMatSymb(0x00FFFF), [](RDElement* e) {
    const double place[] = {120, 100, 0}, wide[] = {40, 0, 0}, tall[] = {0, 30, 0};
    const uint16_t code = 'I';
    rd_addIcon(e, 80, 0, place, nullptr), rd_addTextString(e, 78, 1, 0, &code, place, wide, tall, nullptr);
  });
  // Spans x 60 to 140 and y 40 to 150, so it overlaps a part of everything above: the line at y =
  // 90, the glass from y = 100, the hatch and the photo up to y = 60, and the left half of the
  // blank letter.
  plan.element(rd_defineMatSymb(0, 0xC0FFFF, 1, 0),
               [](RDElement* e) { rd_addShape(e, 4, rectangle(2, 0, 60, 40, 140, 150).data(), 1); });
  plan.expectSameExport("lines", [&] { rd_viewWireframe(plan.view, 0, 0); });
  plan.expectSameExport("fills", [&] { rd_viewSmooth(plan.view, 0, 4 | 8 | 32); });
}

// What shows through comes later than the shapes, and not with each of them, too.
TEST(ExportedScenes, PartsOfAPlanComeOnceAlsoWithTexturedBorders) {
  const std::vector<uint8_t> dots(4, 255);
  rd_defineTexture(79, nullptr, 2, 2, 1, 5, dots.data()), rd_setLineTexture(79, 79);
  const double place[] = {60, 40, 0}, wide[] = {100, 0, 0}, tall[] = {0, 100, 0};
  const uint16_t code = 'I';
  defineBar(1, 0.3);
  Drawing plan(240, 180);
  plan.lieFlat();
  rd_viewWireframe(plan.view, 0, 1);
  // The letter spans x 60 to 90 and y 40 to 140, inside the first shape, and a second shape
  // follows. Borders with a texture go to the raster callback, so the paths counted are the two
  // fills and the letter.
  plan.element(rd_defineFullMatSymb(0x0000FF, 0xE0E0E0, 0, 0, 6, 6, 0, nullptr, 79, 0), [&](RDElement* e) {
    const double line[] = {120, 20, 0, 120, 160, 0};
    rd_addShape(e, 4, rectangle(2, 0, 20, 20, 110, 160).data(), 1), rd_addLineStrip(e, 2, line);
    rd_addTextString(e, 1, 1, 0, &code, place, wide, tall, nullptr);
    rd_addShape(e, 4, rectangle(2, 0, 130, 20, 220, 160).data(), 1);
  });
  rd_assignPlot(plan.view, 240, 180, 0, 0, 0, 0, 0, 0, 1, 240, 180, nullptr);
  static std::map<uint32_t, int> areas;  // by colour
  static uint32_t fill;
  rd_paintExportPlot2(
      plan.view, 0, nullptr, nullptr, [](uint32_t, uint32_t f, int32_t, uint32_t, int32_t, int32_t) { fill = f; },
      nullptr, [](int32_t, const uint8_t*, const float*, int32_t) { ++areas[fill]; }, nullptr, nullptr, nullptr,
      nullptr,
      [](const double*, const double*, int32_t, int32_t, int32_t, int32_t, uint32_t, const void*, double, int32_t) {});
  // The letter has the line colour and comes once, the two shapes have the fill and make two. A
  // letter sent along with each shape would raise the first count.
  EXPECT_EQ(areas, (std::map<uint32_t, int>{{0x0000FF, 1}, {0xE0E0E0, 2}}));
}

// They have an alpha of their own, whatever the host does with that of the page.
TEST(ExportedScenes, ClearPicturesStaySoWhereTheHostSharesAlpha) {
  constexpr int32_t wide = 240;
  const std::vector<uint32_t> texels(16 * 16, 0x800000FF);
  const double place[] = {60, 60, 10};
  rd_defineIcon(7, nullptr, 16, 16, 1, 1, texels.data());
  for (const int32_t shares : {0, 1}) {
    Drawing page(wide, 180);
    page.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0), [&](RDElement* e) { rd_addIcon(e, 7, 0, place, nullptr); });
    rd_assignPlot(page.view, wide, 180, 0, 0, 0, 0, 1, 0, 1, wide, 180, nullptr);
    rd_shareAlpha(page.view, shares);
    static uint32_t middle;
    // Reset in each round, so that a round without a picture fails instead of passing with the
    // value of the one before.
    middle = 0;
    rd_paintExportPlot2(
        page.view, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
        [](const double*, const double*, int32_t x, int32_t y, int32_t w, int32_t h, uint32_t, const void* rows, double,
           int32_t) { middle = static_cast<const uint32_t*>(rows)[(y + h / 2) * wide + x + w / 2]; });
    EXPECT_EQ(middle, 0x800000FFu) << shares;
  }
}

// A blank area hides the wire between x = 80 and 160 even when the view shows no fills, while the
// other area keeps at most its outline. Clearing the lowest attribute bit turns the fills off.
TEST(ExportedScenes, BlankAreasCoverLinesAlsoWithoutFills) {
  Drawing plan(240, 180);
  const double wire[] = {10, 60, 0, 230, 60, 0};
  plan.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, wire); });
  plan.element(rd_defineBlankMatSymb(0xFFFFFF),
               [](RDElement* e) { rd_addShape(e, 4, rectangle(2, 0, 80, 40, 160, 80).data(), 1); });
  plan.element(rd_defineMatSymb(0, 0xFF8000, 1, 0),
               [](RDElement* e) { rd_addShape(e, 4, rectangle(2, 0, 20, 100, 60, 140).data(), 1); });
  constexpr uint32_t fills = 1;
  rd_setViewAttributes(plan.view, rd_getViewAttributes(plan.view) & ~fills);
  plan.expectSameExport("plan", [&] { rd_viewWireframe(plan.view, 0, 0); });
}

// Three things that consist of fill alone: a mosaic, an icon and a mesh with colours of its own.
// With fills off the window leaves them out, and the export has to agree.
TEST(ExportedScenes, WithoutFillsPicturesAndColouredMeshesStayAway) {
  Drawing plan(240, 180);
  const uint32_t texel = 0x800000FF, texture = 1;
  rd_defineTexture(1, nullptr, 1, 1, 0, 1, &texel);
  const std::vector<uint32_t> texels(16 * 16, 0xFF00C000);
  rd_defineIcon(7, nullptr, 16, 16, 1, 1, texels.data());
  const double photo[] = {20, 140, 0, 100, 140, 0, 20, 40, 0, 100, 40, 0}, place[] = {180, 40, 0};
  const double corners[] = {120, 100, 0, 220, 100, 0, 220, 160, 0};
  const auto symbology = rd_defineMatSymb(0, 0xFFFFFF, 1, 0);
  plan.element(symbology, [&](RDElement* e) { rd_addMosaic(e, 1, 1, &texture, photo); });
  plan.element(symbology, [&](RDElement* e) { rd_addIcon(e, 7, 0, place, nullptr); });
  plan.element(symbology, [&](RDElement* e) {
    // The indices count from 1. places goes through the three corners, and own gives all of them
    // the one colour in the list.
    const int32_t places[] = {1, 2, 3}, own[] = {1, 1, 1};
    const float colour[] = {1, 0, 0};
    rd_addColorFillTriMesh(e, 3, places, own, corners, colour);
  });
  constexpr uint32_t fills = 1;
  rd_setViewAttributes(plan.view, rd_getViewAttributes(plan.view) & ~fills);
  plan.expectSameExport("without fills", [&] { rd_viewWireframe(plan.view, 0, 0); });
}

// The first wire runs at z = 30 through the box, which hides its middle part. The second lies on
// the plate and passes before the box, at y = -45. Both have to look the same whether they are
// added before or after the solids.
TEST(ExportedScenes, AStripedWireRunsIntoADeviceAndOverItsPlate) {
  std::vector<uint8_t> stripes;
  for (int i = 0; i < 16; ++i) stripes.insert(stripes.end(), {uint8_t(i < 8 ? 255 : 0), 200, 0});
  rd_defineTexture(1, nullptr, 16, 1, 0, 2, stripes.data()), rd_setLineTexture(1, 1);
  const double eye[] = {-300, -500, 400}, ahead[] = {3, 5, -4}, up[] = {0, 0, 1};
  const double wires[][6] = {{-80, 0, 30, 100, 0, 30}, {-60, -45, 0, 60, -45, 0}};
  for (const bool wiresFirst : {true, false}) {
    SCOPED_TRACE(wiresFirst);
    Drawing panel(240, 180);
    rd_defineCamera(panel.view, eye, ahead, up, -120, 120, -90, 90, 100, 1000, 500, 0);
    const auto addWires = [&] {
      for (const auto& wire : wires)
        panel.element(rd_defineFullMatSymb(0, 0, 0, 0, 8, 8, 1, nullptr, 1, 0),
                      [&](RDElement* e) { rd_addLineStrip(e, 2, wire); });
    };
    if (wiresFirst) addWires();
    panel.slab(0x808080, rectangle(2, 0, -30, -30, 30, 30), 2, 60);
    panel.element(rd_defineMatSymb(0, 0xFFC0C0, 1, 0),
                  [](RDElement* e) { rd_addShape(e, 4, rectangle(2, 0, -80, -60, 80, 60).data(), 1); });
    if (!wiresFirst) addWires();
    panel.expectSameExport("panel", [&] { rd_viewSmooth(panel.view, 0, 4 | 32); });
    panel.expectSameExport("edges", [&] { rd_viewSmooth(panel.view, 0, 5 | 32); });
  }
}

// What is painted late lies over what came after it.
TEST(ExportedScenes, TextsGlassAndHighlightsInThePlaneOfOtherThings) {
  Drawing sheet(240, 180);
  defineBar(78, 1);
  const auto area = [&](uint32_t colour, const Shape& shape) {
    return sheet.element(rd_defineMatSymb(0, colour, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, shape.data(), 1); });
  };
  const auto label = [](RDElement* e, double x) {
    const double place[] = {x, 130, 0}, right[] = {30, 0, 0}, up[] = {0, 20, 0};
    const uint16_t code = 'I';
    rd_addTextString(e, 78, 1, 0, &code, place, right, up, nullptr);
  };
  sheet.element(rd_defineMatSymb(0x0000C0, 0xC0FFFF, 1, 0), [&](RDElement* e) {
    label(e, 20);
    rd_addShape(e, 4, rectangle(2, 0, 10, 120, 60, 160).data(), 1);
  });
  sheet.element(rd_defineMatSymb(0x0000C0, 0, 1, 0), [&](RDElement* e) { label(e, 90); });
  area(0xC0FFC0, rectangle(2, 0, 80, 120, 130, 160));
  area(0xFF8040, rectangle(2, 0, 150, 30, 200, 80));
  // Two highlighted areas overlap the one at z = 0, one on each side of its plane, so the
  // highlight is tested both before and behind other things.
  for (const double depth : {-20, 20}) rd_highlightElement(area(0x808080, rectangle(2, depth, 170, 50, 220, 100)), 1);
  constexpr uint32_t smoothLinesAndText = 0x300;
  rd_setViewAttributes(sheet.view, rd_getViewAttributes(sheet.view) & ~smoothLinesAndText);
  // The first round has no glass and is compared in wireframe. The second adds to the same sheet a
  // pane and a later fill that overlaps it, and goes through all three displays.
  for (const bool hasGlass : {false, true}) {
    if (hasGlass) {  // which wireframe exports leave in its turn
      area(0x8000C000, rectangle(2, 0, 20, 20, 80, 70));
      area(0x4040FF, rectangle(2, 0, 50, 40, 110, 100));
    }
    const float line[] = {1, 0, 0}, fill[] = {1, 1, 0};
    for (const uint32_t mode : {0, 1, 2}) {
      SCOPED_TRACE(mode);
      rd_setHighlightMode(sheet.view, 0, mode, line, fill);
      if (hasGlass)
        sheet.expectSameExport();
      else
        sheet.expectSameExport("wireframe", [&] { rd_viewWireframe(sheet.view, 0, 1); });
    }
  }
}

// The fill is a pattern that repeats every 16 units, and the outline has another colour, so a
// missing or an extra border is seen. Each setting of the display list is tested, as the border
// may depend on it.
TEST(ExportedScenes, HatchesHaveTheirOutlineWhereTheWindowShowsOne) {
  const std::vector<uint8_t> texels(4, 255);
  const double uv[] = {1 / 16.0, 0, 0, 0, 1 / 16.0, 0};
  rd_defineTexture(1, nullptr, 2, 2, 1, 5, texels.data()), rd_setFillTexture(1, 1, uv);
  for (const uint32_t attributes : {0, 1, 0x200}) {
    SCOPED_TRACE(attributes);
    Drawing plan(240, 180);
    plan.lieFlat();
    rd_setDispListAttributes(plan.view, attributes);
    plan.element(rd_defineMatSymbExt(0x0000FF, 0xFF8000, 1, 0, 0, 0, 0, 1, 0),
                 [](RDElement* e) { rd_addShape(e, 4, rectangle(2, 0, 20, 20, 200, 150).data(), 1); });
    plan.expectSameExport("plan", [&] { rd_viewWireframe(plan.view, 0, 0); });
  }
}

// The picture comes first in the list and the area overlaps its left half. Once the picture is
// highlighted, window and export must agree on which of them is in front there.
TEST(ExportedScenes, PicturesThatAreHighlightedOverEverything) {
  Drawing plan(240, 180);
  const std::vector<uint8_t> texels(8 * 8 * 3, 128);
  rd_defineTexture(1, nullptr, 8, 8, 0, 2, texels.data());
  const double corners[] = {40, 140, -5, 200, 140, -5, 40, 40, -5, 200, 40, -5};
  const uint32_t texture = 1;
  RDElement* const picture = plan.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0),
                                          [&](RDElement* e) { rd_addMosaic(e, 1, 1, &texture, corners); });
  plan.element(rd_defineMatSymb(0, 0xFF8040, 1, 0),
               [](RDElement* e) { rd_addShape(e, 4, rectangle(2, 0, 20, 20, 120, 160).data(), 1); });
  const float green[] = {0, 1, 0};
  rd_setHighlightMode(plan.view, 0, 2, green, green);
  rd_highlightElement(picture, 1);
  plan.expectSameExport("highlight", [&] { rd_viewSmooth(plan.view, 0, 12); });
}

// Wide borders with a striped texture around a circle and two complex shapes, first with an opaque
// fill and then with glass. The second group is 110 units to the right, so its last shape ends at
// x = 225, still on the page of 240.
TEST(ExportedScenes, BordersKeepTheirTextureAroundFills) {
  std::vector<uint8_t> stripes;
  for (int i = 0; i < 16; ++i) stripes.insert(stripes.end(), {uint8_t(i < 8 ? 255 : 0), 200, 0});
  rd_defineTexture(1, nullptr, 16, 1, 0, 2, stripes.data()), rd_setLineTexture(1, 1);
  Drawing plan(240, 180);
  const double up[] = {0, 0, 1};
  double x = 40;
  for (const uint32_t fill : {0xE0E0E0u, 0x8000C000u}) {
    const auto symbology = rd_defineFullMatSymb(0x0000FF, fill, 0, 0, 12, 12, 0, nullptr, 1, 0);
    const double centre[] = {x, 50, 0};
    plan.element(symbology, [&](RDElement* e) { rd_addCircle(e, centre, up, 25, 1); });
    for (const uint32_t word : {1u, 0x8000u})
      plan.element(symbology, [&](RDElement* e) {
        const double left = word == 1 ? x - 25 : x + 35;
        rd_beginComplexShape(e, word);
        rd_addShape(e, 4, rectangle(2, 0, left, 100, left + 40, 160).data(), 1);
        rd_endComplex(e);
      });
    x += 110;
  }
  for (const uint32_t outlines : {0, 1}) {
    SCOPED_TRACE(outlines);
    plan.expectSameExport(outlines ? "outlined" : "plain", [&] { rd_viewWireframe(plan.view, 0, outlines); });
  }
}

// The textured area comes once more, right before the photo.
TEST(ExportedScenes, APhotoStaysInFrontWhereWhatLiesBehindItIsSentAgain) {
  defineTexel(1, 0xFF804020), defineTexel(2, 0xFF00C000);
  Drawing crossing(240, 180);
  const double eye[] = {60, -90, 70}, ahead[] = {-60, 90, -70}, up[] = {0, 0, 1};
  rd_defineCamera(crossing.view, eye, ahead, up, -100, 100, -75, 75, 10, 500, 130, 0);
  crossing.area(0, 1, {-15, -21, -1, 15, -21, -27, 15, 20, -42, -15, 20, -16});
  crossing.element(rd_defineMatSymb(0, 0x0080C0, 1, 0), [](RDElement* e) {
    const double area[] = {-56, 17, 18, -3, 17, 6, -3, 60, 29, -56, 60, 41};
    const double photo[] = {-20, -5, 20, 26, -5, 40, -20, 44, 56, 26, 44, 76};
    const uint32_t texture = 2;
    // Area and photo are one element with the photo second, and the face added next makes a third
    // layer. The photo's corners go row by row, the area's go round.
    rd_addShape(e, 4, area, 1), rd_addMosaic(e, 1, 1, &texture, photo);
  });
  crossing.area(0x808040, 0, {-30, 7, -11, 20, 7, -21, 20, 35, -53, -30, 35, -42});
  crossing.expectSameExport("photo", [&] { rd_viewSmooth(crossing.view, 0, 4 | 8 | 32); });
}

// Only wireframe display leaves it out.
TEST(ExportedScenes, ShapesWithoutAFillWearTheirTexture) {
  std::vector<uint8_t> stripes;
  for (int i = 0; i < 16; ++i) stripes.insert(stripes.end(), {uint8_t(i < 8 ? 255 : 0), 200, 0});
  rd_defineTexture(1, nullptr, 16, 1, 0, 2, stripes.data());
  rd_defineFullRenderMaterial(1, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "stripes", 0);
  rd_setRenderTexture(1, 1, 0, nullptr, 0, 0);
  Drawing plan(240, 180);
  // The 0 at the end of rd_addShape leaves the shape without a fill, where the other scenes pass
  // 1. The material still gives it the stripes in this smooth display.
  plan.element(rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, 1),
               [](RDElement* e) { rd_addShape(e, 4, rectangle(2, 0, 20, 20, 200, 150).data(), 0); });
  plan.expectSameExport("smooth", [&] { rd_viewSmooth(plan.view, 0, 4 | 8 | 32); });
}
