/*
 * Checks painting in which the host itself opens a frame, draws into it call by call and closes
 * it. The Stepwise tests open with a form of rdi_beginPaint and show the result with rdi_endPaint;
 * they cover transparency, overlays, other views used in between and the tiles of a plot. The
 * Capture tests open with rdi_beginPaintCapture instead, where the calls draw nothing at once but
 * are kept for later paints of the view. Results are read back as pixels, so a picture must be
 * read before the next paint of the same scene replaces it.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "tests/support/scratch_folder.h"
#include "tests/view/scene.h"
#include "view/view.h"

namespace {

TEST(Stepwise, DrawsIntoTheOpenFrame) {
  Scene scene;
  RDElement* const stored = scene.makeSquare(red, 5, 5);
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  rdi_displayElement(scene.view, stored);
  // The last passes may run while the frame is open, but the pixels stay 0 until rdi_endPaint.
  EXPECT_EQ(rd_paintLast(scene.view, 9, nullptr, nullptr), 0);
  EXPECT_EQ(scene.at(10, 10), 0u) << "not shown yet";
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
  EXPECT_EQ(scene.at(10, 10), seenRed);
  EXPECT_EQ(scene.at(30, 10), seenWhite);
  EXPECT_EQ(rdi_endPaint(scene.view), 0) << "nothing is open";
  // Drawing with no frame open has no result to compare; the call just has to return.
  rdi_displayElement(scene.view, stored);
}

TEST(Stepwise, LeavesTransparentElementsForTheLastPasses) {
  for (const bool atOnce : {false, true}) {
    Scene scene;
    ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
    rdi_displayElement(scene.view, scene.makeSquare(halfRed, 5, 5));
    if (atOnce) rdi_showTransparent(scene.view);
    rdi_endPaint(scene.view);
    // Without rdi_showTransparent the pixel is still white after the frame ends, and rd_paintLast
    // brings the glass. With it, the glass is already there.
    EXPECT_EQ(scene.at(10, 10) == seenWhite, !atOnce);
    rd_paintLast(scene.view, 9, nullptr, nullptr);
    EXPECT_NE(scene.at(10, 10), seenWhite);
  }
}

TEST(Stepwise, LightCoversTheLinesThatWait) {
  Scene scene;
  const double line[] = {5, 5, 0, 60, 40, 0};
  const float grey[10 * 10 * 3] = {};
  rd_shareAlpha(scene.view, 1);
  scene.paint();
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  rdi_displayLineStrip(scene.view, nullptr, 2, line);
  EXPECT_EQ(rd_copyfRGBToHeal(scene.view, 10, 10, 10, 10, 10, grey, nullptr, 1), 0);
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
  // All 3072 pixels must match the corner, which the line from (5, 5) does not reach. A line held
  // back until after the light was copied would leave pixels of another colour.
  EXPECT_EQ(scene.picture().count(scene.at(0, 0)), 64u * 48);
}

TEST(Stepwise, OverlaysLieOnTop) {
  Scene scene;
  // In this view the smaller z is nearer. Red covers 5 to 25 and blue only 5 to 15, so (10, 10)
  // lies in both squares and (20, 20) in red alone.
  RDElement* const near = scene.makeSquare(red, 5, 5, 20, -100);
  RDElement* const far = scene.makeSquare(blue, 5, 5, 10, 100);
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  rdi_displayElement(scene.view, near);
  rdi_displayElement(scene.view, far);
  rdi_endPaint(scene.view);
  EXPECT_EQ(scene.at(10, 10), seenRed);
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  rdi_displayElement(scene.view, near);
  // What was drawn before this call no longer hides what follows. In the first frame, the same
  // order of squares left blue hidden behind red.
  rdi_overlay(scene.view);
  rdi_displayElement(scene.view, far);
  rdi_endPaint(scene.view);
  // The lowest byte is the blue channel. A bound is used because the shade differs from that of a
  // normal paint.
  EXPECT_GT(scene.at(10, 10) & 0xFF, 0xC0u) << "blue, in the shading of overlays";
  EXPECT_EQ(scene.at(20, 20), seenRed);
}

TEST(Stepwise, OverlaysLeaveTheModeOfLaterPasses) {
  Scene scene;
  RDElement* const glass = scene.square(halfRed, 5, 5);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  const Picture before = scene.picture();
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 0), 0);
  // The overlay is switched on in a frame that nothing switches back explicitly. If its mode
  // outlived the frame, the full paint below would treat the glass differently from the one
  // before.
  rdi_overlay(scene.view);
  rdi_displayElement(scene.view, glass);
  rdi_endPaint(scene.view);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  EXPECT_TRUE(samePicture(scene.picture(), before));
}

TEST(Stepwise, LinesMixWithWhatLiesBehindHoweverOftenAFrameWasOverlaid) {
  for (const int times : {1, 2}) {
    Scene scene;
    scene.paint();
    ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 0), 0);
    // Calling this twice in one frame must leave the same state for later paints as calling it
    // once.
    for (int i = 0; i < times; ++i) rdi_overlay(scene.view);
    rdi_endPaint(scene.view);
    const double line[] = {2, 10, 0, 40, 20, 0};
    scene.element(rd_defineMatSymb(blue, 0, 3, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
    // The red square comes after the line but lies behind it at z 100, so the soft sides of the
    // line must mix with something that was assigned later.
    scene.square(red, 5, 5, 20, 100);
    rd_paint(scene.view, 9, nullptr, nullptr, 0);
    // Kept as a copy before scene.paint() below, which paints everything afresh and gives the
    // picture to compare with.
    const Picture added = scene.picture();
    EXPECT_TRUE(samePicture(added, scene.paint())) << times;
  }
}

TEST(Stepwise, PaintsOfOtherViewsLeaveTheFrameAlone) {
  Scene scene, other;
  other.square(blue, 5, 5);
  RDElement* const first = scene.makeSquare(red, 5, 5);
  RDElement* const second = scene.makeSquare(green, 25, 5);
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  rdi_displayElement(scene.view, first);
  // Painting, and then picking with rd_locate, both use another view while this frame is open. The
  // next square must still land in the first view.
  EXPECT_EQ(other.paint().at(10, 10), seenBlue);
  const double point[] = {10, 10};
  rd_bookmark(other.view, 0, 0);
  EXPECT_NE(rd_locate(other.view, point, 2, 0, nullptr, nullptr), nullptr);
  rdi_displayElement(scene.view, second);
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
  EXPECT_EQ(scene.at(10, 10), seenRed);
  EXPECT_EQ(scene.at(30, 10), seenGreen);
  // Reads the other view without painting it again, so a green square that went astray would be
  // seen.
  EXPECT_EQ(other.picture().count(seenGreen), 0u);
}

TEST(Stepwise, GoesOnWhenACloneIsReset) {
  Scene scene, clone;
  ASSERT_EQ(rd_cloneView(scene.view, clone.view), 0);
  const double line[] = {5, 10, 0, 60, 10, 0};
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  // The second round matters most: it defines the symbol and draws again after the shared display
  // list was emptied while the frame was open. The lines are transparent, so they may still be
  // waiting when the reset comes.
  for (int i = 0; i < 2; ++i) {
    rd_matSymb(scene.view, 0, halfRed, halfRed, 1, 0);
    rdi_displayLineStrip(scene.view, nullptr, 2, line);
    rd_resetView(clone.view);  // they have one display list
  }
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
}

TEST(Stepwise, DrawsTheTilesOfAPlot) {
  Scene scene;
  ASSERT_EQ(rd_assignPlot(scene.view, 64, 48, 40, 24, 40, 0, 0, 0, 1, 32, 24, nullptr), 0);  // columns 20 to 60
  RDElement* const e = scene.square(red, 5, 5, 20);
  // The same tile is given from either edge of the 48 rows: 14 from the bottom with a height of 24
  // leaves 48 - 14 - 24 = 10 from the top.
  const double fromBottom[] = {10, 14}, fromTop[] = {10, 10}, size[] = {32, 24};
  const auto tile = [&](int32_t status) {
    EXPECT_EQ(status, 0);
    // rd_plotTile paints the assigned element by itself, while the two begin calls leave a frame
    // open for the host. The flag tells them apart, so the helper draws and closes the frame only
    // when that is needed.
    if (scene.view->asked) rdi_displayElement(scene.view, e), rdi_endPaint(scene.view);
    Picture picture{32, 24, std::vector<uint32_t>(32 * 24)};
    rd_copyHealToBGRA(scene.view, 0, 0, 4 * 32, 32, 24, picture.pixels.data());
    return picture;
  };
  const Picture painted = tile(rd_plotTile(scene.view, 0, fromBottom, size));
  // Makes sure that the reference tile shows the square; three empty tiles would match as well.
  EXPECT_GT(painted.count(seenRed), 100u);
  EXPECT_TRUE(samePicture(tile(rdi_beginPaintPlot(scene.view, fromBottom, size)), painted));
  EXPECT_TRUE(samePicture(tile(rdi_beginPaintTiled(scene.view, 0, fromTop, size)), painted));
}

TEST(Stepwise, LosesNoLineBetweenTheTilesOfAPlot) {
  const double eye[] = {40, 24, 50}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0}, size[] = {40, 48};
  const float paper[] = {1, 1, 1};
  for (const int perspective : {0, 1})
    for (const double x : {39.55, 39.65, 39.85, 40.15, 40.35, 40.45}) {
      Scene scene;
      ASSERT_EQ(rd_assignPlot(scene.view, 80, 48, 0, 0, 0, 0, 1, 0, 1, 40, 48, paper), 0);
      // The eye stands over x 40 and sees 40 to either side, so x 0 to 80 fills the 80 columns and
      // x 40 falls on the border of the tiles. The line lies 50 from the eye, where perspective
      // keeps the same scale.
      rd_defineCamera(scene.view, eye, ahead, up, -40, 40, -24, 24, 40, 60, 50, perspective);
      const double ends[] = {x, 4, 0, x, 44, 0};
      scene.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
      size_t painted = 0;
      for (const double left : {0, 40}) {
        const double origin[] = {left, 0};
        ASSERT_EQ(rd_plotTile(scene.view, 0, origin, size), 0);
        Picture tile{40, 48, std::vector<uint32_t>(40 * 48)};
        rd_copyHealToBGRA(scene.view, 0, 0, 4 * 40, 40, 48, tile.pixels.data());
        painted += 40 * 48 - tile.count(seenWhite);
      }
      // The line is 40 long and one pixel wide, so both tiles together hold about 41 painted
      // pixels. A line lost at the border would give about 0, one painted in both tiles about
      // twice as many.
      EXPECT_NEAR(double(painted), 41, 1) << perspective << ' ' << x;
    }
}

TEST(Stepwise, SmoothLinesAlongTheBorderOfTwoTilesKeepTheirInk) {
  // From x 39.2 to 40.9 the line leans across the border at 40 and passes it at about y 22.7, so
  // its soft rim falls on both tiles over much of its length.
  const double ends[] = {39.2, 2, 0, 40.9, 46, 0}, eye[] = {40, 24, 50}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  const float paper[] = {1, 1, 1};
  Picture pages[2];
  for (const int tiles : {1, 2}) {
    Scene scene;
    const int width = 80 / tiles;
    ASSERT_EQ(rd_assignPlot(scene.view, 80, 48, 0, 0, 0, 0, 1, 0, 1, width, 48, paper), 0);
    rd_defineCamera(scene.view, eye, ahead, up, -40, 40, -24, 24, 40, 60, 50, 0);
    scene.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
    Picture& page = pages[tiles - 1] = {80, 48, std::vector<uint32_t>(80 * 48)};
    for (int left = 0; left < 80; left += width) {
      const double origin[] = {double(left), 0}, size[] = {double(width), 48};
      ASSERT_EQ(rd_plotTile(scene.view, 0, origin, size), 0);
      // Rows are 80 pixels apart in the page though a tile may be 40 wide, and the offset left
      // sets the tiles side by side.
      rd_copyHealToBGRA(scene.view, 0, 0, 4 * 80, width, 48, &page.pixels[size_t(left)]);
    }
  }
  // Asks for more than 60 pixels that are not white. The line is 44 high, so a hard line of one
  // pixel per row would fail, as would an empty page.
  EXPECT_LT(pages[0].count(seenWhite), 80u * 48 - 60);
  EXPECT_TRUE(samePicture(pages[1], pages[0], 30));
}

TEST(Stepwise, AWholePaintEndsTheOpenFrame) {
  Scene scene;
  scene.square(red, 5, 5);
  ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  // The full paint replaces the open frame. The rdi_endPaint that follows finds nothing to close,
  // returns 0 and must leave the picture as it is.
  EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 1), 0);
  EXPECT_EQ(scene.at(10, 10), seenRed);
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
  EXPECT_EQ(scene.at(10, 10), seenRed);
}

TEST(Capture, KeepsWhatIsDrawnForTheNextPaint) {
  Scene scene;
  RDElement* const stored = scene.makeSquare(red, 5, 5);
  ASSERT_EQ(rdi_beginPaintCapture(scene.view), 0);
  // A second begin on the same view is refused with 18 and leaves the running capture intact;
  // rdi_beginPaintCaptureMore below is the call that may continue it.
  EXPECT_EQ(rdi_beginPaintCapture(scene.view), 18);
  EXPECT_TRUE(captureInProgress());
  rdi_displayElement(scene.view, stored);
  EXPECT_EQ(rdi_beginPaintCaptureMore(scene.view), 0);
  const double points[] = {20, 20, 0, 50, 20, 0};
  rdi_displayLineStrip(scene.view, nullptr, 2, points);
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
  EXPECT_FALSE(captureInProgress());
  // Ending a capture puts nothing on the screen; the square appears with the next rd_paint.
  EXPECT_EQ(scene.picture().count(seenRed), 0u);

  EXPECT_EQ(rd_paint(scene.view, 9, nullptr, nullptr, 1), 0);
  const Picture picture = scene.picture();
  EXPECT_EQ(picture.at(10, 10), seenRed);
  EXPECT_NE(picture.at(35, 20), seenWhite);
  rd_resetView(scene.view);
  EXPECT_EQ(scene.paint().count(seenWhite), 64u * 48u);
  // A view may be deleted in the middle of its capture, which must then no longer count as in
  // progress.
  EXPECT_EQ(rdi_beginPaintCapture(scene.view), 0);
  rd_deleteView(scene.view);
  EXPECT_FALSE(captureInProgress());
}

// Icons that one sees through wait for glass where light casts shadows.
TEST(Capture, KeepsIconsInPhongDisplay) {
  Scene scene;
  const float bright[] = {1, 1, 1};
  const double down[] = {0, 0, -1}, place[] = {20, 20}, along[] = {1, 0};
  const std::vector<uint8_t> texels(16 * 16, 128);
  rd_addSolarLight(scene.view, bright, down);
  rd_viewPhong(scene.view, 0, 0);
  rd_defineTexture(4, nullptr, 16, 16, 1, 5, texels.data());
  scene.paint();
  ASSERT_EQ(rdi_beginPaintCapture(scene.view), 0);
  rdi_displayIcon2d(scene.view, 4, place, along, 0);
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
  // More than 100 of the 3072 pixels must differ from white, so the icon has to show in the first
  // paint after the capture.
  EXPECT_LT(scene.paint().count(seenWhite), 64u * 48 - 100);
}

TEST(Capture, KeepsNothingElseThatTheHostDeletes) {
  Scene scene;
  RDElement *const glass = scene.square(halfRed, 5, 5), *const captured = scene.square(halfRed, 25, 5);
  ASSERT_EQ(rdi_beginPaintCapture(scene.view), 0);
  rdi_setCaptureElementID(scene.view, 42);
  rdi_displayElement(scene.view, captured);
  ASSERT_EQ(rdi_endPaint(scene.view), 0);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  // The ids are read now because the elements must not be touched once they are deleted.
  const uint32_t ids[] = {glass->id, captured->id};
  rd_deleteElement(glass);
  rd_deleteElement(captured);
  for (const uint32_t id : ids) EXPECT_EQ(rd_checkElementIDInView(scene.view, id, nullptr), 0);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  EXPECT_EQ(scene.at(10, 10), seenWhite);
  // The host deleted this element too, but the capture drew it and still paints it. The one at
  // (10, 10) was merely assigned to the view and is gone.
  EXPECT_NE(scene.at(30, 10), seenWhite);
}

TEST(Capture, KeepsTheOnlyPartOfAnElementThatIsDeleted) {
  Scene scene;
  RDElement* const e = scene.square(red, 5, 5);
  ASSERT_EQ(rdi_beginPaintCapture(scene.view), 0);
  rdi_displayElement(scene.view, e);
  ASSERT_EQ(rdi_endPaint(scene.view), 0);
  // Removes the single part of the element. The capture still paints it until the reset below;
  // assigned again after that, the element turns out to be empty.
  rd_deleteSubElement(e, uintptr_t(e->matSymb));
  EXPECT_EQ(scene.paint().at(10, 10), seenRed);
  rd_resetView(scene.view);
  rd_assignElementToView(scene.view, e, 0);
  EXPECT_EQ(scene.paint().at(10, 10), seenWhite);
}

TEST(Capture, LetsGoOfWhatItKept) {
  Scene scene;
  RDElement *const early = scene.makeSquare(red, 5, 5), *const late = scene.makeSquare(red, 25, 5);
  ASSERT_EQ(rdi_beginPaintCapture(scene.view), 0);
  for (RDElement* e : {early, late}) rdi_displayElement(scene.view, e);
  ASSERT_EQ(rdi_endPaint(scene.view), 0);
  // The two elements are let go in opposite orders: this one is deleted while the capture still
  // needs it, so its memory lasts until the reset. The other loses its capture first and is
  // deleted afterwards.
  rd_deleteElement(early);
  EXPECT_EQ(scene.paint().at(10, 10), seenRed);
  rd_resetView(scene.view);
  EXPECT_EQ(cacheOfElement(early), nullptr) << "its memory is free again";
  rd_deleteElement(late);
  scene.paint();
  EXPECT_EQ(cacheOfElement(late), nullptr);
}

TEST(Capture, LeavesTheWireModeOfElementsToTheHost) {
  Scene scene;
  RDElement* const e = scene.square(red, 5, 5, 20);
  {
    Scene other;
    ASSERT_EQ(rdi_beginPaintCapture(other.view), 0);
    rdi_displayElement(other.view, e);
    ASSERT_EQ(rdi_endPaint(other.view), 0);
  }
  rd_setElemWireMode(e, 1, 0);
  EXPECT_EQ(scene.paint().at(15, 15), seenWhite) << "only its edges";
}

TEST(Capture, OfTwoViewsGoOnIndependently) {
  Scene a, b;
  ASSERT_EQ(rdi_beginPaintCapture(a.view), 0);
  ASSERT_EQ(rdi_beginPaintCapture(b.view), 0);
  rdi_displayElement(b.view, b.makeSquare(blue, 5, 5));
  // Ending the capture of one view leaves the other running, which is why captureInProgress() is
  // still true.
  EXPECT_EQ(rdi_endPaint(b.view), 0);
  EXPECT_TRUE(captureInProgress());
  rdi_displayElement(a.view, a.makeSquare(red, 5, 5));
  EXPECT_EQ(rdi_endPaint(a.view), 0);
  EXPECT_EQ(a.paint().at(10, 10), seenRed);
  EXPECT_EQ(b.paint().at(10, 10), seenBlue);
}

// With RD_TESTPDF, the first restart becomes a capture; its end paints it between two test files.
TEST(Capture, ServesTheTestOfVectorOutput) {
  setenv("RD_TESTPDF", "1", 1);
  // The folder has to exist before the paint, since the file is written there and looked up under
  // its path.
  const ScratchFolder folder;
  Scene scene;
  EXPECT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
  EXPECT_TRUE(captureInProgress());
  rdi_displayElement(scene.view, scene.makeSquare(red, 5, 5));
  EXPECT_EQ(rdi_endPaint(scene.view), 0);
  EXPECT_EQ(scene.at(10, 10), seenRed);
  // A lower bound on the size tells a file with content from one that was merely created.
  EXPECT_GT(std::filesystem::file_size(folder.path / "rdTest.pdf"), 500u);
  // The capture served this one output, so no display list may stay behind in the view.
  EXPECT_EQ(rd_haveDispList(scene.view), 0);
}

}  // namespace
