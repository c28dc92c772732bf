// A bound view with coloured squares, for tests that look at what a paint leaves in the window.
#pragma once

#include "displaylist/builder.h"
#include "platform/os.h"
#include "tests/support/bound_view.h"

// Packed colours of symbologies: red in the low byte, transparency in the high one.
constexpr uint32_t red = 0x0000FF, green = 0x00FF00, blue = 0xFF0000, halfRed = 0x800000FF;
// As pictures show them.
constexpr uint32_t seenRed = 0xFF0000, seenGreen = 0x00FF00, seenBlue = 0x0000FF, seenWhite = 0xFFFFFF;

struct Scene : BoundView {
  using BoundView::BoundView;

  // A filled square with its top left corner at (x, y), in pixels.
  RDElement* makeSquare(uint32_t colour, double x, double y, double side = 10, double z = 0) {
    const double corners[] = {x, y, z, x + side, y, z, x + side, y + side, z, x, y + side, z};
    RDElement* const e = rd_beginElement(cache, nextId++, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(colour, colour, 1, 0));
    rd_addShape(e, 4, corners, 1);
    rd_endElement(e);
    return e;
  }
  RDElement* square(uint32_t colour, double x, double y, double side = 10, double z = 0) {
    RDElement* const e = makeSquare(colour, x, y, side, z);
    rd_assignElementToView(view, e, 0);
    return e;
  }
  uint32_t at(int x, int y) const { return picture().at(x, y); }
};

// Shows 64 x 48 units of the world from (x, y) on, y up: in a scene of the usual size one pixel each.
inline int32_t look(RDView* view, double x, double y = 0, double fraction = 1) {
  const double p0[] = {x, y, -10}, p1[] = {x + 64, y, -10}, p2[] = {x, y + 48, -10}, p3[] = {x, y, 10};
  return rd_defineFrustum(view, p0, p1, p2, p3, fraction);
}

// Drawing it takes more than half a second by the library's clock: the progress callback is due after it.
struct SlowGeometry : RDGeom {
  void draw(RDDrawContext&) override { advanceClock(600); }
  GeomCode classify(GeomByType&) override { return GeomCode::Points; }
  void releaseStorage(GenericPool& pool) override { pool.free(this); }
};

// An element with a geometry of the test's own, in the middle of the view.
template <class Geometry>
void addElement(Scene& scene) {
  RDElement* const e = rd_beginElement(scene.cache, scene.nextId++, nullptr);
  builderOf(e)->setOriginOnce(Vec3d{scene.size[0] / 2, scene.size[1] / 2, 0});
  builderOf(e)->add<Geometry>();
  rd_endElement(e);
  rd_assignElementToView(scene.view, e, 0);
}
