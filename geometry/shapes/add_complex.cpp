// Strings and shapes that a host puts together from several pieces.
#include "base/restore.h"
#include "displaylist/builder.h"
#include "geometry/shapes/complex_shape.h"
#include "geometry/shapes/twisted_area.h"
#include "kernel/regions/region_tessellator.h"
#include "rendara/shapes.h"

namespace {

using Mode = OpenConstruct::Mode;

// In an open sweep it becomes a loop of the profile.
bool begin(RDElement* element, Mode mode) {
  OpenElementState* builder = builderOf(element);
  if (addTo(builder) == AddTo::Nothing || builder->construct.mode != Mode::None || builder->construct.depth > 1)
    return false;
  if (builder->construct.depth == 0) builder->resetCollectors();
  ++builder->construct.depth;
  builder->construct.mode = mode;
  return true;
}

}  // namespace

void rd_beginComplexString(RDElement* element) { begin(element, Mode::String); }

void rd_beginComplexShape(RDElement* element, uint32_t fill) {
  if (begin(element, Mode::Shape)) element->builder->construct.fill = int16_t(fill);
}

void rd_addDisconnect(RDElement* element) {
  OpenElementState* builder = builderOf(element);
  if (!builder || builder->construct.surfaceStage) return;
  const OpenConstruct& construct = builder->construct;
  if (construct.sweep != OpenConstruct::Sweep::None || construct.mode == Mode::Shape)
    builder->tessellator->pendingFlags |= ContourRecord::NewLoop;
}

void rd_endComplex(RDElement* element) {
  OpenElementState* builder = builderOf(element);
  if (!builder || builder->construct.mode == Mode::None) return;
  OpenConstruct& construct = builder->construct;
  const AtExit end([&] {
    construct.mode = Mode::None;
    --construct.depth;
  });
  if (construct.sweep != OpenConstruct::Sweep::None)
    builder->tessellator->endLoop();
  else if (construct.mode != Mode::Shape ||
           !(addRegion(*builder, construct.fill, uint16_t(construct.fill) > 1) || addTwistedArea(*builder)))
    addOutlines(*builder);
}
