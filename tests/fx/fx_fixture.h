// An effects object on a context of its own: a view of 100 x 100 pixels, one unit each, that looks along -z.
#pragma once

#include <gtest/gtest.h>

#include "fx/effects.h"
#include "tests/support/recording_glib.h"

struct FxFixture : testing::Test {
  RDRenderState view;
  RDDrawContext context;
  RecordingGlib glib;
  RDFXImp fx;

  FxFixture() {
    context.renderState = &view;
    view.drawContext = &context;
    context.glib = &glib;
    context.placement.orthonormal = true;
    view.viewport = view.sidePlaneRect = {0, 0, 100, 100};
    view.pixelsPerUnit[0] = view.pixelsPerUnit[1] = 1;
    setView(false);
  }
  ~FxFixture() override { fx.detach(); }

  // Parallel: x and y from 0 to 100. Perspective: the same rectangle at z = -100, seen from the middle of its bottom
  // left corner. z from -1 to -1000.
  void setView(bool perspective) {
    ViewDefinition& def = view.def;
    def.perspective = perspective;
    def.distance = 100;
    def.near = 1, def.far = 1000;
    def.xMin = def.yMin = 0, def.xMax = def.yMax = 100;
    const float s = perspective ? std::sqrt(0.5f) : 0;
    const Plane sides[6] = {{{perspective ? 0.0f : 100.0f, 0, 0}, {perspective ? -s : -1, 0, -s}},
                            {{0, 0, 0}, {1, 0, 0}},
                            {{0, perspective ? 0.0f : 100.0f, 0}, {0, perspective ? -s : -1, -s}},
                            {{0, 0, 0}, {0, 1, 0}},
                            {{0, 0, -1}, {0, 0, -1}},
                            {{0, 0, -1000}, {0, 0, 1}}};
    std::copy(sides, sides + 6, view.planes);
    std::copy(sides, sides + 6, view.savedPlanes);
  }
};
