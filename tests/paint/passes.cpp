#include <gtest/gtest.h>

#include <sstream>

#include "base/restore.h"
#include "displaylist/display_list.h"
#include "paint/paint.h"
#include "tests/support/recording_glib.h"
#include "tests/view/scene.h"
#include "view/view.h"

namespace {

// The pass calls of the back end when slots hold a square each.
std::string passes(std::initializer_list<uint32_t> slots) {
  Scene scene;
  scene.square(red, 5, 5);
  RDView& view = *scene.view;
  EXPECT_EQ(rdi_beginPaint(&view, 9, nullptr, nullptr, 1), 0);
  DisplayList& list = *view.currentList;
  for (const uint32_t slot : slots) {
    list.requestTemporarySlot(slot);
    list.addToSlot(view, *list.queue(0).head, slot);
    view.drawContext.deferredPending = true;
  }
  RecordingGlib glib;
  {
    const Restore backEnd(view.drawContext.glib, &glib);
    EXPECT_EQ(paintDeferredPasses(view, true), 0);
  }
  EXPECT_FALSE(view.drawContext.deferredPending);
  EXPECT_EQ(list.currentSlot, 0u);
  for (uint32_t slot = 1; slot < 4; ++slot) EXPECT_EQ(list.queue(slot).head, nullptr);
  EXPECT_EQ(rdi_endPaint(&view), 0);

  std::string found;
  std::istringstream calls(glib.text());
  for (std::string call; std::getline(calls, call);)
    if (call.find("Pass") != std::string::npos || call.find("depthTestO") == 0) found += call + ' ';
  return found;
}

TEST(Passes, FollowInTheirOrder) {
  EXPECT_EQ(passes({}), "");
  EXPECT_EQ(passes({1}), "beginAdditivePass endPass depthTestOn ");
  EXPECT_EQ(passes({2}), "beginMultiplyPass beginDepthOnlyPass beginEqualDepthBlendPass endPass depthTestOn ");
  EXPECT_EQ(passes({3}), "depthTestOff depthTestOn ");
  EXPECT_EQ(passes({3, 2, 1}),
            "beginAdditivePass endPass beginMultiplyPass beginDepthOnlyPass beginEqualDepthBlendPass endPass "
            "depthTestOff depthTestOn ");
}

TEST(Passes, ReachHighlightedElementsOnTop) {
  Scene scene;
  const float bright[] = {0, 1, 0};
  rd_setHighlightMode(scene.view, 0, 2, bright, bright);
  RDElement* const behind = scene.square(red, 5, 5, 20, 5);
  scene.square(blue, 5, 5, 20, 0);
  rd_highlightElement(behind, 1);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  EXPECT_EQ(scene.at(10, 10), seenGreen);

  // They stay when a transparent one is added.
  const double points[] = {40, 10, 0, 60, 10, 0};
  rd_highlightElement(
      scene.element(rd_defineMatSymb(red, red, 3, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, points); }), 1);
  scene.square(halfRed, 5, 30);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  scene.square(halfRed, 20, 30);
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  rd_paintLast(scene.view, 9, nullptr, nullptr);
  EXPECT_EQ(scene.at(50, 10), seenGreen);
}

TEST(Passes, BlendWhatFollowsAnOutlinedFill) {
  const RDMatSymb* const glass = rd_defineMatSymb(0x80FF0000, 0x8000FF00, 3, 0);
  const double line[] = {2, 30, 0, 60, 30, 0}, box[] = {5, 5, 0, 15, 5, 0, 15, 15, 0, 5, 15, 0};
  uint32_t seen[2];
  for (const bool filled : {false, true}) {
    Scene scene;
    rd_viewWireframe(scene.view, 0, 1);
    scene.square(red, 20, 20, 20);
    if (filled) scene.element(glass, [&](RDElement* e) { rd_addShape(e, 4, box, 1); });
    scene.element(glass, [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    seen[filled] = scene.at(30, 30);
  }
  EXPECT_EQ(seen[true], seen[false]);
}

}  // namespace
