#include "display/display_context.h"

struct DisplayContext::Work {};

DisplayContext::DisplayContext(RDDrawContext& context) : context_(context) { static_cast<void>(context_); }
DisplayContext::~DisplayContext() = default;

void DisplayContext::reset() {
  clipped_ = false;
  clipMode = 1;
  edgePass = 0;
}

uint32_t DisplayContext::buildPaintClip(const PlaneSet*, uint32_t) {
  reset();
  return 0;
}
