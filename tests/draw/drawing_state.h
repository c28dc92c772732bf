// Render state and paint context without a view, for tests of what only reads them.
#pragma once

#include "draw/draw_context.h"
#include "draw/render_state.h"
#include "resources/symbology.h"
#include "tests/support/recording_glib.h"

struct DrawingState {
  RDRenderState state;
  RDDrawContext context;
  MatSymb symbology = MatSymb::ofColor(0);
  RecordingGlib glib;

  DrawingState() {
    state.drawContext = &context;
    state.viewport = {0, 0, 100, 100};
    context.renderState = &state;
    context.symbology = &symbology;
    context.glib = &glib;
  }
  void paper(float grey) {
    for (int i = 0; i < 3; ++i) state.background[i] = grey;
    state.backgroundKind = 2;
  }
};
