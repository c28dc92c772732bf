#include <gtest/gtest.h>

#include <vector>

#include "displaylist/display_list.h"
#include "tests/view/scene.h"
#include "view/view.h"

namespace {

struct Lit : Scene {
  LightList& lights = view->mainList->lights;
  RDDrawContext& context = view->drawContext;

  LightRecord* add(float red) {
    LightRecord light;
    light.clipSet = view->mainList->clips.base;
    light.colour[0] = red;
    return lights.append(light);
  }
  uint32_t modeOfAPaint(uint32_t flags = 9) {
    EXPECT_EQ(rdi_beginPaint(view, flags, nullptr, nullptr, 1), 0);
    const uint32_t mode = context.lightMode;
    rdi_endPaint(view);
    return mode;
  }
};

TEST(Lights, AreTheDefaultOnesWithoutAList) {
  Lit scene;
  EXPECT_EQ(scene.modeOfAPaint(), 1u);
  EXPECT_EQ(scene.context.lights.tail()->colour[0], 0.3f);
  scene.add(0.5f);
  EXPECT_EQ(scene.modeOfAPaint(), 2u);
  EXPECT_EQ(scene.context.lights.tail(), scene.context.lights.head());
  EXPECT_EQ(scene.context.ambient[0], 0.5f);
  scene.add(1.2f);
  EXPECT_EQ(scene.modeOfAPaint(), 3u) << "brighter than white";
}

TEST(Lights, CanBeSwitchedOff) {
  setenv("RD_DEFAULTLIGHTS", "1", 1);
  Lit scene;
  scene.add(1.2f);
  EXPECT_EQ(scene.modeOfAPaint(), 1u);
}

TEST(Lights, CanBeSwitchedOffWhileTheViewMoves) {
  setenv("RD_DLIGHTS", "0", 1);
  Lit scene;
  scene.add(0.5f);
  EXPECT_EQ(scene.modeOfAPaint(2), 1u);
  EXPECT_EQ(rd_isHealCurrent(scene.view), 0);
  EXPECT_EQ(scene.modeOfAPaint(9), 2u);
  EXPECT_EQ(rd_isHealCurrent(scene.view), 1);
}

// The scene's brightness is estimated afresh for each frame, and never from what the last one showed.
TEST(Lights, ShineAlikeWhenAViewComesBack) {
  Scene scene;
  rd_viewSmooth(scene.view, 0, 0);
  const float white[] = {1, 1, 1};
  const double down[] = {0.2, 0.1, -1};
  rd_addSolarLight(scene.view, white, down);
  scene.square(0x305030, 20, 10, 30);
  std::vector<uint32_t> seen;
  for (const double x : {0.0, 9.0, 0.0, -12.0, 0.0}) {
    look(scene.view, x);
    seen.push_back(scene.paint().at(35, 20));
  }
  EXPECT_NE(seen[0], seenWhite);
  EXPECT_EQ(seen[2], seen[0]);
  EXPECT_EQ(seen[4], seen[0]);
}

TEST(Lights, ShineAlikeInWhateverViewOrListOthersWereChanged) {
  const float bright[] = {4, 4, 4}, dim[] = {0.2f, 0.2f, 0.2f};
  const double down[] = {0.2, 0.1, -1};
  Scene scene, clone;
  rd_viewSmooth(scene.view, 0, 0);
  scene.square(0x305030, 10, 10, 30);
  const auto shine = [&](const float* colour) {
    rd_deleteLights(scene.view);
    rd_addSolarLight(scene.view, colour, down);
  };
  shine(bright);
  ASSERT_EQ(rd_cloneView(scene.view, clone.view), 0);
  scene.paint(), clone.paint();
  shine(dim);
  const Picture seen = scene.paint();
  EXPECT_TRUE(samePicture(clone.paint(), seen));

  rd_selectAltList(scene.view);
  shine(bright), scene.paint();
  rd_selectMainList(scene.view);
  EXPECT_TRUE(samePicture(scene.paint(), seen));
}

TEST(Lights, LeaveNothingOfTheirTonesBehind) {
  const float white[] = {1, 1, 1};
  const double down[] = {0, 0, 1}, corner[] = {10, 10, -12};
  Picture pictures[2];
  for (const int i : {0, 1}) {
    Scene scene;
    rd_viewSmooth(scene.view, 0, 0);
    scene.square(0xF0F0F0, 10, 10, 30);
    if (i) {
      rd_addSolarLight(scene.view, white, down);
      scene.paint();
      rd_deleteLights(scene.view);
    }
    for (int k = 0; k < 2; ++k) rd_addLight(scene.view, white, 0, corner, nullptr, 0, 0);
    pictures[i] = scene.paint();
  }
  EXPECT_TRUE(samePicture(pictures[1], pictures[0]));
}

TEST(Lights, ShineAlikeHoweverTheSceneWasTurned) {
  const float white[] = {1, 1, 1};
  const double slanting[] = {1, 0, 0.2};
  const double transforms[][16] = {{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1},
                                   {0, 0, -1, 30, 0, 1, 0, 0, 1, 0, 0, 0, 0, 0, 0, 1}};
  Picture pictures[2];
  for (const int i : {0, 1}) {
    Scene scene;
    rd_viewSmooth(scene.view, 0, 0);
    rd_defineRootTransform(scene.view, transforms[1 - i]);
    rd_addSolarLight(scene.view, white, slanting);
    const double wall[] = {0, 10, -15, 0, 10, 15, 0, 40, 15, 0, 40, -15};
    scene.element(rd_defineMatSymb(0, 0x305030, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, wall, 1); });
    if (i) scene.paint();
    rd_defineRootTransform(scene.view, transforms[1]);
    pictures[i] = scene.paint();
  }
  EXPECT_NE(pictures[0].at(30, 20), seenWhite);
  EXPECT_TRUE(samePicture(pictures[1], pictures[0]));
}

TEST(Lights, ShineAlikeInAViewletWhateverItsParentShowed) {
  Scene scene;
  const float bright[] = {1.8f, 1.8f, 1.8f}, strong[] = {4, 4, 4};
  const double down[] = {0.2, 0.1, -1}, middle[] = {32, 24, 0};
  rd_addSolarLight(scene.view, strong, down);
  RDView* const viewlet = rd_createView();
  ASSERT_EQ(rd_attachViewlet(scene.view, viewlet, middle, 40, 30, nullptr, nullptr), 0);
  rd_viewSmooth(viewlet, 0, 0);
  rd_addSolarLight(viewlet, bright, down);
  rd_assignElementToView(viewlet, scene.makeSquare(0x305030, -500, -500, 1500), 0);
  scene.square(0x808080, 2, 2);
  const uint32_t seen = scene.paint().at(32, 24);
  EXPECT_NE(seen, seenWhite);
  rd_viewSmooth(scene.view, 0, 0);
  EXPECT_EQ(scene.paint().at(32, 24), seen);
  rd_viewWireframe(scene.view, 0, 0);
  EXPECT_EQ(scene.paint().at(32, 24), seen);
  rd_deleteView(viewlet);
}

TEST(Lights, ShineInMeteredPaints) {
  const double fromTheEye[] = {0, 0, 1};
  float average[2] = {};
  for (const int i : {0, 1}) {
    Scene scene;
    rd_viewSmooth(scene.view, 0, 0);
    const float strength = i ? 0.8f : 0.1f, light[] = {strength, strength, strength};
    rd_addSolarLight(scene.view, light, fromTheEye);
    RDElement* const square = scene.square(0x808080, 10, 10, 30);
    const Picture plain = scene.paint();
    rdi_beginPaintMetered(scene.view);
    rdi_endPaint(scene.view);
    EXPECT_TRUE(samePicture(scene.paint(), plain)) << "nothing was metered";
    rdi_beginPaintMetered(scene.view);
    rdi_displayElement(scene.view, square);
    rdi_endPaint(scene.view);
    rd_getLuminanceValues(scene.view, &average[i], nullptr);
  }
  EXPECT_GT(average[1], 1.5f * average[0]);
}

TEST(Lights, AreCarriedIntoTheView) {
  Lit scene;
  scene.add(0.2f);  // the ambient one
  LightRecord* const lamp = scene.add(1);
  lamp->position = {42, 24, 0};
  lamp->kind = LightKind::Spot;
  lamp->direction = {0, 3, 0};
  scene.add(1)->isFlash = 1;
  LightRecord* const own = scene.add(1);
  own->isViewFixed = 1;
  own->viewDirection = {0.5f, 0, 0};
  scene.modeOfAPaint();
  const LightRecord *const placed = scene.context.lights.head()->next, *const flash = placed->next,
                           *const fixed = flash->next;
  EXPECT_FLOAT_EQ(placed->viewPosition.x, 10) << "from the middle of the window";
  EXPECT_FLOAT_EQ(placed->viewDirection.y, -1) << "pixels count down";
  EXPECT_EQ(flash->kind, LightKind::Directional);
  EXPECT_EQ(flash->viewDirection.z, -1);
  EXPECT_EQ(fixed->viewDirection.x, 0.5f);

  look(scene.view, 0, 0, 0.5);
  scene.modeOfAPaint();
  EXPECT_EQ(flash->kind, LightKind::Point) << "at the eye";
}

}  // namespace
