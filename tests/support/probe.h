// An element geometry that draws through a test's own function, to be painted, located and exported like any other.
#pragma once

#include "displaylist/builder.h"
#include "displaylist/generic_pool.h"
#include "displaylist/geom.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"

struct Probe : RDGeom {
  void (*drawing)(RDDrawContext&);

  explicit Probe(void (*f)(RDDrawContext&)) : drawing(f) {}
  void draw(RDDrawContext& context) override { drawing(context); }
  GeomCode classify(GeomByType&) override { return GeomCode::Wire; }
  void releaseStorage(GenericPool& pool) override { pool.free(this); }
};

// A ring of the element in view coordinates, and a ring of its normals.
inline Ring ringInView(const RDDrawContext& context, Ring ring) {
  const Placement& placement = context.placement;
  ring.centre = placement.toView(ring.centre);
  ring.a = placement.rotation * ring.a, ring.b = placement.rotation * ring.b;
  return ring;
}
inline Ring normalsInView(const RDDrawContext& context, Ring ring) {
  const Mat3f& toView = context.placement.normalMatrix;
  return {toView * ring.centre, toView * ring.a, toView * ring.b, ring.segments};
}

// What it draws lies within 1000 units around the world's origin.
inline void addProbe(RDElement* element, void (*drawing)(RDDrawContext&)) {
  OpenElementState& builder = *builderOf(element);
  const Vec3f range[] = {{-1000, -1000, -1000}, {1000, 1000, 1000}};
  builder.head->growRange(2, range);
  builder.setOriginOnce(Vec3d{});
  builder.add<Probe>(drawing);
}
