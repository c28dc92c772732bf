// Solids painted beside the B-spline surface that has exactly their shape.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <string>

#include "tests/display/definition.h"
#include "tests/geometry/surfaces/host_surface.h"
#include "tests/support/exported_picture.h"

constexpr int pictureSize = 160;

struct SolidDisplay {
  const char* what;
  void (*mode)(RDView*, int32_t, uint32_t) = rd_viewSmooth;
  bool perspective = false, clipped = false;
  const double* placement = nullptr;
  uint32_t flags = 0;
};

// Rows of a transform that shears and stretches around the middle of the picture.
constexpr double sheared[] = {0.9, 0.4, 0.1, -24, -0.2, 0.7, 0.3, 40, 0, 0.1, 1.2, 0};

using AddSolid = std::function<void(RDElement*)>;

inline Picture paintSolid(const SolidDisplay& display, const AddSolid& add) {
  BoundView view(pictureSize, pictureSize);
  display.mode(view.view, 0, display.flags);
  const double eye[] = {80, 80, -300}, direction[] = {0, 0, 1}, up[] = {0, -1, 0};
  if (display.perspective) rd_defineCamera(view.view, eye, direction, up, -80, 80, -80, 80, 5, 1000, 300, 1);
  const Definition clip{{{-1, 0.2, 0.1, -80}}};
  if (display.clipped || display.placement) {
    rd_defineTransClip(view.view, 1, 0, display.placement, 0, display.clipped ? clip.host() : nullptr);
    rd_pushTransClip(view.view, 1);
  }
  view.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), add);
  return view.paint();
}

inline void expectSamePicture(const Picture& a, const Picture& b, const std::string& what) {
  if (const char* folder = std::getenv("PICTURES")) {
    a.writePng(std::string(folder) + "/" + what + ".png");
    b.writePng(std::string(folder) + "/" + what + ", surface.png");
  }
  EXPECT_LT(b.count(paperColour), b.pixels.size()) << what;
  EXPECT_LE(strays(a, b) + strays(b, a), 1) << what;  // the tip of a free wedge
  EXPECT_LT(a.differences(b, 40), a.pixels.size() / 50) << what << " has other colours";
}
