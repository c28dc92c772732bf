// A view without a window: a clip, a display context and the effects calls it makes.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <vector>

#include "display/display_context.h"
#include "displaylist/clip_buffer.h"
#include "draw/draw_context.h"
#include "tests/display/definition.h"
#include "tests/support/recording_fx.h"

// How often memory was taken from the heap so far.
extern std::atomic<size_t> allocations;

struct Scene {
  RDRenderState view;
  RDDrawContext context;
  RecordingFx fx;
  PlaneSetPool pool;
  DisplayContext display{context};

  enum Kind { Parallel, Perspective, Flat };

  // Sees 100 x 100 units around the origin on 100 x 100 pixels, in a parallel view from z = 100 on down.
  explicit Scene(Kind kind = Parallel) {
    context.renderState = &view;
    context.fx = &fx;
    context.displayContext = &display;
    view.view2d = kind == Flat;
    view.def.perspective = kind == Perspective;
    view.def.xMin = view.def.yMin = -50;
    view.def.xMax = view.def.yMax = 50;
    view.def.near = kind == Perspective ? 10 : -100;
    view.def.far = kind == Perspective ? 300 : 100;
    view.def.distance = 100;
    view.pixelsPerUnit[0] = view.pixelsPerUnit[1] = 1;
    look(Mat3d(), kind == Perspective ? Vec3d{0, 0, 100} : Vec3d());
  }
  // The rows take world directions to those of the view.
  void look(const Mat3d& rows, const Vec3d& origin) {
    view.def.rows = rows;
    view.def.origin = origin;
    Placement& placement = context.placement;
    placement.rotationD = rows;
    placement.rotation = placement.normalMatrix = to<float>(rows);
    placement.translation = rows * -origin;
    placement.originView = placement.translation;
  }
  // Clips by all definitions at once and returns the complexity.
  uint32_t clip(std::initializer_list<const Definition*> definitions) {
    PlaneSet* chain = nullptr;
    uint32_t group = 0;
    for (const Definition* definition : definitions) {
      PlaneSet* head = compileClip(definition->host(), pool);
      for (PlaneSet* plane = head; plane; plane = plane->next) {
        plane->groupId = group;
        if (plane->next) continue;
        plane->next = chain;
        break;
      }
      if (head) chain = head;
      ++group;
    }
    display.buildPaintClip(chain);
    display.clipMode = 0x10000000;
    return display.complexity();
  }
  Vec3d toView(const Vec3d& p) const { return context.placement.rotationD * p + context.placement.translation; }
};

inline Mat3d turned(double x, double z) {
  const Mat3d aroundX{{{1, 0, 0}, {0, std::cos(x), -std::sin(x)}, {0, std::sin(x), std::cos(x)}}};
  const Mat3d aroundZ{{{std::cos(z), -std::sin(z), 0}, {std::sin(z), std::cos(z), 0}, {0, 0, 1}}};
  return aroundX * aroundZ;
}
