// Pictures in exports: painted in pieces, and put together again by the host.
#include <fstream>
#include <sstream>

#include "base/vec.h"
#include "tests/geometry/shapes/raster/image_host.h"
#include "tests/support/scratch_folder.h"

#include <gtest/gtest.h>

namespace {

constexpr uint32_t white = 0xFFFFFF;
constexpr double identity[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

// A page of 200 x 150 with everything that is no path. Its buffers hold 64 x 48 pixels of it.
struct Page : PlotView {
  ImageHost host;
  RDView* viewlet = rd_createView();
  std::vector<uint32_t> texels;

  Page() : PlotView(200, 150) {
    // Without bit 32 the same content comes out shaded; the first test leaves the bit out and
    // expects a different picture.
    rd_viewSmooth(view, 0, 4 | 8 | 32);
    // The low byte differs for all 64 texels, as odd ones keep i and even ones get 0x80 on top: 1
    // becomes 0x840301 and 2 becomes 0x080682. A picture that is shifted, mirrored or turned
    // therefore cannot pass for the right one.
    for (uint32_t i = 0; i < 64; ++i) texels.push_back(0xFF000000 | (i * 0x040301) | (i % 2 ? 0x800000 : 0x80));
    rd_defineTile(1, nullptr, 8, 8, 0, 1, texels.data());
    rd_defineTexture(2, nullptr, 8, 8, 0, 1, texels.data());
    rd_defineIcon(3, nullptr, 8, 8, 0, 1, texels.data());
    rd_defineFullRenderMaterial(2, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "m", 0);
    // Ties texture 2 to material 2, so symbology that names material 2 as its last argument gets a
    // textured fill.
    rd_setRenderTexture(2, 2, 0, nullptr, 0, 0);
  }
  // The viewlet belongs to the page. This body runs before the destructor of PlotView, as the
  // language has it for a base class.
  ~Page() { rd_deleteView(viewlet); }

  void mosaic(RDView* in, double x, double y, double dx, double dy, uint32_t fill = 0) {
    RDElement* const e = rd_beginElement(cache, nextId++, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(0, fill, 1, 0));
    // The second id is 0, for which the page defines no tile, while the other three places show
    // tile 1.
    const uint32_t ids[] = {1, 0, 1, 1};
    std::vector<double> points;
    for (int i = 0; i < 9; ++i) {
      // The division i / 3 is a whole one and gives the row. (dx, dy) is one edge of the square
      // and (-dy, dx) the other, so with 20, 10, 40.3, 20.1 point 5 has u = 1, v = 0.5 and lies at
      // 50.25, 50.25.
      const double u = i % 3 / 2.0, v = i / 3 / 2.0;
      points.insert(points.end(), {x + dx * u - dy * v, y + dy * u + dx * v, 0});
    }
    rd_addMosaic(e, 2, 2, ids, points.data());
    rd_endElement(e);
    rd_assignElementToView(in, e, 0);
  }
  void fill() {
    mosaic(view, 20, 10, 40.3, 20.1);
    element(rd_defineMatSymb(0, 0, 1, 0), [](RDElement* e) {
      const double at[] = {128, 100, 0};
      rd_addIcon(e, 3, 0, at, nullptr);
    });
    element(rd_defineMatSymbExt(0, white, 1, 0, 0, 0, 0, 0, 2), [](RDElement* e) {
      const double corners[] = {150.3, 90.2, 0, 190.1, 95.4, 0, 170.7, 140.3, 0};
      rd_addShape(e, 3, corners, 1);
    });
    element(rd_defineMatSymbExt(0, white, 1, 0, 0, 0, 0, 0, 2), [](RDElement* e) {
      const double corners[] = {150.3, 60.2, 0, 190.1, 62.4, 3, 185.7, 85.3, 1, 148.2, 80.1, 2};
      const double uvs[] = {0, 0, 1, 0, 1, 1, 0, 1};
      // Corners are counted from one: four are given and the highest number is 4. The same list
      // picks the uvs.
      const int32_t triangles[] = {1, 2, 3, 1, 3, 4};
      rd_addIndexedPolys(e, 3, 6, triangles, nullptr, triangles, corners, nullptr, uvs, nullptr, 0);
    });
    RDElement* const hole = rd_beginElement(cache, nextId++, nullptr);
    // The triangle lies wholly inside the mosaic that is drawn through it, which spans 20 to 84
    // and 80 to 144, so the edges seen there are those of the clip.
    const double outline[] = {30, 85, 0, 80.2, 100, 0, 25.1, 140, 0};
    rd_addShape(hole, 3, outline, 1);
    rd_endElement(hole);
    rd_defineTransClipFill(view, 3, 0, identity, 0, hole);
    rd_pushTransClip(view, 3);
    mosaic(view, 20, 80, 64, 0);
    // Ends the clip before the viewlet and the image follow, which would otherwise be cut to the
    // triangle too.
    rd_popAll(view);
    // The volume is 16 by 16 and is attached below at 16 by 16, so a unit of the viewlet is as
    // large as one of the page.
    const double p0[] = {0, 0, -10}, p1[] = {16, 0, -10}, p2[] = {0, 16, -10}, p3[] = {0, 0, 10};
    rd_defineFrustum(viewlet, p0, p1, p2, p3, 1);
    mosaic(viewlet, 2, 2, 10, 0);
    const double middle[] = {100, 130, 0};
    rd_attachViewlet(view, viewlet, middle, 16, 16, nullptr, nullptr);
    // 70 by 42 has the proportions of 1000 by 600, so the texels stay square.
    const double corners[] = {110, 10, 0, 180, 10, 0, 110, 52, 0, 180, 52, 0};
    capture(rd_defineMultiResImage(corners, 1000, 600, 256, 256, 0, 1, 0, 4));
  }
  // In wireframe display.
  void hatchedArea(double left, double bottom, double right, double top) {
    // Four empty texels: the fill leaves no ink of its own, and black pixels in the result can
    // only come from the outline.
    const uint8_t open[4] = {};
    rd_defineTexture(4, nullptr, 2, 2, 1, 5, open);
    rd_setFillTexture(4, 4, nullptr);
    element(rd_defineMatSymbExt(0, 0, 1, 0, 0, 0, 0, 4, 0), [&](RDElement* e) {
      const double corners[] = {left, bottom, 0, right, bottom, 0, right, top, 0, left, top, 0};
      rd_addShape(e, 4, corners, 1);
    });
    rd_viewWireframe(view, 0, 0);
  }
  // Tests that compare with paint() call that first, while the view is not yet bound to the small
  // buffers. A failing ASSERT leaves this function but not the test that called it.
  void bind(double scale = 1) {
    const float paper[] = {1, 1, 1};
    ASSERT_EQ(rd_assignPlot(view, 200, 150, 0, 0, 0, 0, 0, 0, scale, 64, 48, paper), 0);
  }
};

// The export callbacks are plain function pointers without a context argument, so what they see
// has to go into a global like this one or into statics of the test.
struct Received {
  RDView* view = nullptr;
  Picture page;
  int pieces = 0, pixels = 0;
} received;

// corner0 is the upper left and corner1 the lower right corner on the page, with heights counted
// from the bottom. x and y tell where the piece begins within the buffer behind rows.
void takePiece(const double* corner0, const double* corner1, int32_t x, int32_t y, int32_t w, int32_t h, uint32_t,
               const void* rows, double, int32_t) {
  ++received.pieces;
  received.pixels += w * h;
  // The three colour bands share one scratch buffer, as just the alpha band is looked at.
  std::vector<uint8_t> alpha(size_t(w * h)), other(alpha.size());
  EXPECT_EQ(
      rd_copyImage32ToBands(received.view, x, y, 1, w, 1, w, h, other.data(), other.data(), other.data(), alpha.data()),
      0);
  const auto* const pixels = static_cast<const uint32_t*>(rows);
  const int left = int(corner0[0]), top = received.page.height - int(corner0[1]);
  // Coarser pieces do not fit the picture pixel for pixel. They have been counted above and are
  // not drawn: at scale 0.5 the corners lie 2 * w apart.
  if (corner1[0] - corner0[0] != w || corner0[1] - corner1[1] != h) return;
  for (int j = 0; j < h; ++j)
    for (int i = 0; i < w; ++i)
      if (alpha[size_t(j * w + i)])
        received.page.pixels[size_t((top + j) * received.page.width + left + i)] = pixels[(y + j) * 64 + x + i];
}

int32_t exportPage(Page& page, uint32_t flags, RDExportRaster take = takePiece) {
  // Members left out here fall back to 0, so the counters start afresh with each export.
  received = {page.view, {200, 150, std::vector<uint32_t>(200 * 150, white)}};
  // No callback but the last is given, so whatever the test is to see has to arrive as a picture.
  return rd_paintExportPlot2(page.view, flags, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                             nullptr, take);
}

// The pictures of a test file, each in its place on a page.
Picture picturesOfPdf(std::istream& in, int width, int height) {
  Picture page{width, height, std::vector<uint32_t>(size_t(width * height), white)};
  double w = 0, h = 0, x = 0, y = 0, zero;
  for (std::string line; std::getline(in, line);) {
    std::istringstream words(line);
    // The matrix comes before its image and is kept until the line that opens the data: w and h
    // are the size, x and y the lower left corner.
    if (line.ends_with(" cm")) words >> w >> zero >> zero >> h >> x >> y;
    if (line != "    ID") continue;
    int i = 0;
    // Rows of the picture count from the top and y from the bottom: an image 60 high at y = 80 on
    // a page of 150 starts in row 150 - 140 = 10.
    for (std::string pixel; in >> pixel && pixel != ">"; ++i)
      page.pixels[size_t((height - int(y + h) + i / int(w)) * width + int(x) + i % int(w))] =
          uint32_t(std::stoul(pixel, nullptr, 16));
    // One pixel for each unit of the page, otherwise the rows above would have been placed
    // wrongly.
    EXPECT_EQ(i, w * h);
  }
  return page;
}

}  // namespace

TEST(ImageExport, PiecesMakeUpThePaintedPicture) {
  Page page;
  page.fill();
  const Picture painted = page.paint();
  page.bind();
  for (const uint32_t flags : {0u, 2u, 0x100u}) {
    EXPECT_EQ(exportPage(page, flags), 0);
    // The page is 200 by 150 and a buffer 64 by 48, so covering it takes up to 4 by 4 pieces.
    EXPECT_GT(received.pieces, 10);
    EXPECT_TRUE(samePicture(received.page, painted)) << flags;
  }
  // Taken from the last pass, before the export of the other page resets the counters.
  const int pixels = received.pixels;
  {
    Page lit;
    rd_viewSmooth(lit.view, 0, 4 | 8);
    lit.fill();
    const Picture shaded = lit.paint();
    lit.bind();
    // If shading changed nothing, the comparison after it would prove nothing either.
    EXPECT_NE(shaded.differences(painted), 0u);
    EXPECT_EQ(exportPage(lit, 0), 0);
    EXPECT_TRUE(samePicture(received.page, shaded));
  }
  page.bind(0.5);
  EXPECT_EQ(exportPage(page, 0), 0);
  // Half the scale halves both sides, which leaves a quarter of the pixels; edges that are rounded
  // to whole pixels account for the tolerance.
  EXPECT_NEAR(received.pixels, pixels / 4, pixels / 20);
}

TEST(ImageExport, PicturesOnEnormousPagesAreCoarser) {
  Page page;
  const double size = 1 << 25;
  ASSERT_EQ(rd_assignPlot(page.view, 1 << 29, 1 << 29, 0, 0, 0, 0, 0, 0, 1, 64, 48, nullptr), 0);
  page.mosaic(page.view, size, 0, size, 0);
  // left starts at the far edge of the page and right at 0, so the first piece replaces both.
  static double left = 1 << 29, right;
  static int pieces;
  const auto take = [](const double* a, const double* b, int32_t, int32_t, int32_t, int32_t, uint32_t, const void*,
                       double, int32_t) { left = std::min(left, a[0]), right = std::max(right, b[0]), ++pieces; };
  ASSERT_EQ(exportPage(page, 0, take), 0);
  // At one pixel a unit the mosaic of 1 << 25 a side would take more than 10^11 buffers of 64 by
  // 48. Staying under 8192 requires a coarser picture.
  EXPECT_LT(pieces, 1 << 13);
  EXPECT_NEAR(left, size, size / 100);
  EXPECT_NEAR(right, 2 * size, size / 100);
}

TEST(ImageExport, CoarserPicturesLieInTheirPlace) {
  Page page;
  page.element(rd_defineMatSymb(0, 0, 1, 0), [](RDElement* e) {
    const double at[] = {131, 67, 0};
    rd_addIcon(e, 3, 0, at, nullptr);
  });
  static Vec2d middle;
  const auto take = [](const double* a, const double* b, int32_t, int32_t, int32_t, int32_t, uint32_t, const void*,
                       double, int32_t) {
    middle = {(a[0] + b[0]) / 2, (a[1] + b[1]) / 2};
  };
  for (const double angle : {0.0, M_PI / 2, M_PI, 1.5 * M_PI}) {
    Vec2d fine;
    // Scale 1 has to come first, since its middle is the measure for the other two.
    for (const double scale : {1.0, 0.5, 0.25}) {
      ASSERT_EQ(rd_assignPlot(page.view, 203, 199, 101, 99, 200, angle, 1, 0, scale, 203, 199, nullptr), 0);
      ASSERT_EQ(exportPage(page, 0, take), 0);
      if (scale == 1) fine = middle;
      // Three quarters of a pixel at the scale in hand: 1.5 units at 0.5 and 3 units at 0.25.
      EXPECT_LE(length(middle - fine), 0.75 / scale) << angle;
    }
  }
}

TEST(ImageExport, NoPaperShowsBetweenATexturedFillAndItsOutline) {
  Page page;
  const uint32_t black = 0xFF000000;
  rd_defineTexture(4, nullptr, 1, 1, 0, 1, &black);
  rd_setFillTexture(4, 4, nullptr);
  page.element(rd_defineMatSymbExt(0, white, 1, 0, 0, 0, 0, 4, 0), [](RDElement* e) {
    const double corners[] = {10.3, 10.3, 0, 50.3, 14.6, 0, 44.6, 40.6, 0, 12.3, 36.6, 0};
    rd_addShape(e, 4, corners, 1);
  });
  page.bind();
  rd_viewWireframe(page.view, 0, 1);
  ASSERT_EQ(exportPage(page, 0), 0);
  const Picture& seen = received.page;
  // The four corners enclose about 953 units of area, so 800 leaves room for the edges.
  EXPECT_GT(seen.count(0), 800u);
  // A pixel in which paper was mixed with fill or outline would be neither black nor white, and
  // the two counts would fall short of the page.
  EXPECT_EQ(seen.count(0) + seen.count(white), seen.pixels.size());
}

TEST(ImageExport, LinesOfTheWorldKeepTheirTexture) {
  const double points[] = {20, 20, 0, 120, 20, 0, 120, 70, 0, 20, 70, 0};
  for (const bool closed : {false, true}) {
    Page page;
    std::vector<uint32_t> halves(16, 0xFFFF0000);
    // One half of the texture is 0xFF0000FF and the other 0xFFFF0000, so a line that lost its
    // texture cannot show both colours.
    std::fill_n(halves.begin(), 8, 0xFF0000FF);
    rd_defineTexture(5, nullptr, 16, 1, 0, 1, halves.data());
    rd_setLineTexture(5, 5);
    page.element(rd_defineMatSymbExt(0, 0, 0, 0, 10, 10, 1, 5, 0),
                 [&](RDElement* e) { closed ? rd_addShape(e, 4, points, 0) : rd_addLineStrip(e, 4, points); });
    rd_viewWireframe(page.view, 0, 0);
    page.bind();
    ASSERT_EQ(exportPage(page, 0), 0);
    for (const uint32_t colour : {0xFF0000, 0xFF}) EXPECT_GT(received.page.count(colour), 500u) << closed;
  }
}

TEST(ImageExport, HiddenLineViewsShowTheHatchesOfSolids) {
  Page page;
  RDElement* const drawing = rd_beginElement(page.cache, 99, nullptr);
  // The drawing is one line across the middle of an 8 by 8 area. It is not assigned to the view,
  // so it can appear only through the material of the sphere.
  const double line[] = {0, 4, 0, 8, 4, 0}, area[] = {0, 0, 8, 8}, middle[] = {100, 70, -9};
  rd_setElemMatSymb(drawing, rd_defineMatSymb(0xFF0000, 0, 1, 0));
  rd_addLineStrip(drawing, 2, line);
  rd_endElement(drawing);
  ASSERT_EQ(rd_defineGeometryTexture(6, nullptr, drawing, area, 0, 0), 0);
  rd_defineFullRenderMaterial(6, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "hatch", 0);
  const double scale[] = {0.125, 0, 0, 0, 0.125, 0}, x[] = {1, 0, 0}, z[] = {0, 0, 1};
  rd_defineGeometryMapping(6, 6, scale, 3, 1, nullptr, nullptr, nullptr, nullptr, nullptr);
  page.element(rd_defineMatSymbExt(0, white, 1, 0, 0, 0, 0, 0, 6),
               [&](RDElement* e) { rd_addSphere(e, z, x, middle, 8, nullptr, nullptr); });
  rd_viewRasterHLine(page.view, 0, 4 | 8 | 16);
  page.bind();
  ASSERT_EQ(exportPage(page, 0), 0);
  EXPECT_GT(received.pieces, 0);
}

TEST(ImageExport, HatchedAreasKeepTheirOutline) {
  Page page;
  page.hatchedArea(10, 10, 50, 40);
  page.bind();
  for (const uint32_t flags : {0u, 2u}) {
    ASSERT_EQ(exportPage(page, flags), 0);
    // An area of 40 by 30 has an outline of 2 * 40 + 2 * 30 = 140 pixels. More would mean ink from
    // the fill, fewer a gap.
    EXPECT_EQ(received.page.count(0), 140u) << flags;
  }
  // As a path, where the host takes paths.
  static int lines;
  lines = 0;
  const RDExportPath count = [](int32_t, const uint8_t*, const float*, int32_t) { ++lines; };
  // Filled in by hand, as exportPage() offers the host no path callback.
  received = {page.view, {200, 150, std::vector<uint32_t>(200 * 150, white)}};
  ASSERT_EQ(rd_paintExportPlot2(page.view, 0, nullptr, nullptr, nullptr, count, nullptr, nullptr, nullptr, nullptr,
                                nullptr, takePiece),
            0);
  EXPECT_EQ(lines, 1);
  // The outline has gone out as a path and must not be in the picture a second time.
  EXPECT_EQ(received.page.count(0), 0u);
  // Clears bit 0 of the attributes, which stands for fills.
  rd_setViewAttributes(page.view, rd_getViewAttributes(page.view) & ~1u);
  ASSERT_EQ(exportPage(page, 0), 0);
  EXPECT_EQ(received.pieces, 0) << "nor a hatch where fills are off";
}

TEST(ImageExport, HatchesOfATurnedPlanKeepTheirSize) {
  Page page;
  page.hatchedArea(80, 60, 100, 80);
  ASSERT_EQ(rd_assignPlot(page.view, 200, 150, 100, 75, 200, 0.5, 1, 0, 1, 200, 150, nullptr), 0);
  ASSERT_EQ(exportPage(page, 0), 0);
  EXPECT_EQ(received.pieces, 1);
  // Turned by 0.5 radians, a square of 20 spans 20 * (cos 0.5 + sin 0.5), about 27 units, which
  // leaves ample room below 60.
  EXPECT_LT(received.pixels, 60 * 60);
}

// Else the fills that come later would hide them.
TEST(ImageExport, LinesFollowAfterTexturedFills) {
  Page page;
  rd_viewSmooth(page.view, 0, 4 | 8 | 1);
  double x = 10;
  for (const uint32_t material : {0u, 2u, 0u}) {
    page.element(rd_defineMatSymbExt(0, white, 1, 0, 0, 0, 0, 0, material), [&](RDElement* e) {
      const double corners[] = {x, 10, 0, x + 60, 10, 0, x, 60, 0};
      rd_addShape(e, 3, corners, 1);
    });
    x += 10;
  }
  page.bind();
  static std::string order;
  // Cleared by hand because a static keeps its contents when the test is repeated in one process.
  order.clear();
  const RDExportPath line = [](int32_t, const uint8_t*, const float*, int32_t) { order += 'l'; };
  const RDExportPath area = [](int32_t, const uint8_t*, const float*, int32_t) { order += 'a'; };
  const RDExportRaster picture = [](const double*, const double*, int32_t, int32_t, int32_t, int32_t, uint32_t,
                                    const void*, double, int32_t) { order += 'p'; };
  rd_paintExportPlot2(
      page.view, 0, nullptr, nullptr, [](uint32_t, uint32_t, int32_t, uint32_t, int32_t, int32_t) {}, line, area,
      nullptr, nullptr, nullptr, nullptr, picture);
  // The textured fill has to come before the last plain one, as it was added between the two.
  // Without any picture find() gives npos, the largest value, and the check fails.
  EXPECT_LT(order.find('p'), order.rfind('a'));
  // An order of "apalll" passes and "aplal" does not, since there an area comes after a line.
  EXPECT_LT(std::max(order.rfind('a'), order.rfind('p')), order.find('l')) << order;
}

TEST(ImageExport, IconsComeThoughNothingFollowsThem) {
  Page page;
  // The view holds icons and nothing else, so no later element of another kind can be what makes
  // the export send them.
  for (const double x : {20, 60})
    page.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) {
      const double at[] = {x, 100, 0};
      rd_addIcon(e, 3, 0, at, nullptr);
    });
  const Picture painted = page.paint();
  page.bind();
  EXPECT_EQ(exportPage(page, 0), 0);
  EXPECT_TRUE(samePicture(received.page, painted));
}

TEST(ImageExport, TestFilesHaveImagesInTheirPlace) {
  // Has to be set before the frame is painted, and stays set for the rest of the process.
  setenv("RD_TESTPDF", "1", 1);
  const ScratchFolder folder;
  Page page;
  page.mosaic(page.view, 20, 10, 40.3, 20.1);
  page.mosaic(page.view, 100, 10, 60, 0);
  const Picture painted = page.paint();
  page.bind();
  rd_paintFrame(page.view, 9, nullptr, nullptr);
  std::ifstream file(folder.path / "rdTest.pdf");
  const Picture pictures = picturesOfPdf(file, 200, 150);
  EXPECT_TRUE(samePicture(pictures, painted));
}

TEST(ImageExport, HostsCanPlaceImagesThemselves) {
  Page page;
  page.mosaic(page.view, 100, 10, 60, 0);
  page.bind();
  static std::vector<double> place;
  const auto take = [](const double* a, const double* b, int32_t, int32_t, int32_t w, int32_t, uint32_t,
                       const void* rows, double, int32_t id) {
    place = {a[0], a[1], b[0], b[1], double(w), double(rows != nullptr), double(id)};
  };
  EXPECT_EQ(exportPage(page, 0x20, take), 0);
  // The mosaic spans 10 to 70 in y and the corners count from the opposite edge: 150 - 10 = 140
  // and 150 - 70 = 80. Width 0 and no rows mean that a place was sent instead of pixels.
  EXPECT_EQ(place, (std::vector<double>{100, 140, 160, 80, 0, 0, 1}));
}

// A logo lies on its box, and a label on its photo. But each picture takes a frame, and no page waits for dozens of
// them.
TEST(ImageExport, PicturesAndAreasOfAnElementComeAsTheyArePainted) {
  static std::string order;
  // Notes a letter only when it differs from the last one, so the number of pieces does not
  // matter: "ppa" is kept as "pa".
  static constexpr auto note = [](char piece) { order.ends_with(piece) ? void() : order.push_back(piece); };
  std::string many;
  for (int i = 0; i < 20; ++i) many += "pa";
  // Short sequences keep their order. Twenty alternations are sent as one run of pictures and one
  // of areas.
  for (const auto& [painted, sent] : {std::pair<std::string, std::string>("ap", "ap"), {"pap", "pap"}, {many, "pa"}}) {
    Page page;
    rd_viewWireframe(page.view, 0, 0);
    page.element(rd_defineMatSymb(0, white, 1, 0), [&](RDElement* e) {
      // Going backwards makes painted[0] the last one added and thus the first one painted.
      // Neighbours are one unit apart and overlap, so their order shows.
      for (size_t i = painted.size(); i-- > 0;) {  // the newest geometry comes first
        const double x = 20 + double(i), area[] = {x, 20, 0, x + 30, 20, 0, x, 60, 0}, at[] = {x, 30, 0};
        painted[i] == 'a' ? rd_addShape(e, 3, area, 1) : rd_addIcon(e, 3, 0, at, nullptr);
      }
    });
    page.bind(), order.clear();
    const RDExportPath area = [](int32_t, const uint8_t*, const float*, int32_t) { note('a'); };
    const RDExportRaster picture = [](const double*, const double*, int32_t, int32_t, int32_t, int32_t, uint32_t,
                                      const void*, double, int32_t) { note('p'); };
    rd_paintExportPlot2(page.view, 0, nullptr, nullptr, nullptr, nullptr, area, nullptr, nullptr, nullptr, nullptr,
                        picture);
    EXPECT_EQ(order, sent);
  }
}

TEST(ImageExport, SymbolsComeOpaqueBesideAClearPhotoOfTheirElement) {
  Page page;
  page.element(rd_defineMatSymb(0, 0x80000000, 1, 0), [](RDElement* e) {
    const uint32_t tile = 1;
    const double corners[] = {10, 10, 0, 30, 10, 0, 10, 30, 0, 30, 30, 0}, at[] = {45, 20, 0};
    // The icon is added last and so comes first in the list of what was sent.
    rd_addMosaic(e, 1, 1, &tile, corners), rd_addIcon(e, 3, 0, at, nullptr);
  });
  page.bind();
  static std::vector<int> sent;  // transparencies in percent, -1 for a place
  const auto take = [](const double*, const double*, int32_t, int32_t, int32_t, int32_t, uint32_t, const void* rows,
                       double transparency, int32_t) { sent.push_back(rows ? int(transparency * 100 + 0.5) : -1); };
  for (const auto& [flags, photo] : {std::pair(0u, 50), {0x20u, -1}}) {
    sent.clear(), exportPage(page, flags, take);
    // The fill has 0x80 in its top byte, 128 / 255 or 50 percent, which applies to the mosaic and
    // not to the icon. With flag 0x20 the mosaic becomes a mere place, while the icon is still
    // sent as pixels.
    EXPECT_EQ(sent, (std::vector{0, photo})) << flags;
  }
}

TEST(ImageExport, ATexturedAreaIsWholeAroundTheSymbolOnIt) {
  Page page;
  const std::vector<uint32_t> symbol(32 * 32, 0xFF0000FF);
  rd_defineIcon(7, nullptr, 32, 32, 0, 1, symbol.data());
  page.element(rd_defineMatSymbExt(0, white, 1, 0, 0, 0, 0, 0, 2), [](RDElement* e) {
    const double corners[] = {20, 20, 0, 120, 20, 0, 120, 100, 0, 20, 100, 0}, before[] = {70, 60, -5};
    rd_addShape(e, 4, corners, 1), rd_addIcon(e, 7, 0, before, nullptr);
  });
  const Picture painted = page.paint();
  page.bind();
  ASSERT_EQ(exportPage(page, 0), 0);
  // No texel of the page's texture is white, so a hole left in the area around the symbol would
  // raise the count of white.
  for (const uint32_t colour : {white, 0xFFu}) EXPECT_EQ(received.page.count(colour), painted.count(colour));
  // All 32 * 32 pixels show, so the symbol at z = -5 lies in front of the area at 0.
  EXPECT_EQ(painted.count(0xFF), symbol.size());
}

// Soft ones would keep the paper where a tree of two pictures has one behind the other.
TEST(ImageExport, TreesHaveSharpEdgesInTheLight) {
  Page page;
  rd_viewSmooth(page.view, 0, 4 | 8);
  std::vector<uint32_t> tree(8 * 8);
  // Opaque in columns 2 to 5 of rows 2 to 5, a quarter of the texture. The clear texels have the
  // same colour and differ in alpha alone.
  for (int i = 0; i < 64; ++i) tree[i] = i % 8 / 2 % 3 && i / 16 % 3 ? 0xFF208020 : 0x00208020;
  // Replaces the texture set up by Page; material 2 refers to it by number and needs no change.
  rd_defineTexture(2, nullptr, 8, 8, 1, 7, tree.data());
  page.element(rd_defineMatSymbExt(0, white, 1, 0, 0, 0, 0, 0, 2), [](RDElement* e) {
    const double corners[] = {10, 10, 0, 50, 10, 0, 50, 40, 0, 10, 40, 0};
    rd_addShape(e, 4, corners, 1);
  });
  page.bind();
  static int opaque, soft;
  opaque = soft = 0;
  exportPage(page, 0,
             [](const double*, const double*, int32_t x, int32_t y, int32_t w, int32_t h, uint32_t, const void* rows,
                double, int32_t) {
               for (int i = 0; i < w * h; ++i) {
                 const uint32_t alpha = static_cast<const uint32_t*>(rows)[(y + i / w) * 64 + x + i % w] >> 24;
                 opaque += alpha == 255, soft += alpha && alpha < 255;
               }
             });
  // A quarter of the 40 by 30 area is 300 pixels, so 200 makes sure that the tree was there to be
  // judged.
  EXPECT_GT(opaque, 200);
  EXPECT_EQ(soft, 0);
}

// And the image is whole wherever the border of the page lies between its tiles.
TEST(ImageExport, ATowerRisesOutOfAnImageInTiles) {
  constexpr int texels = 2000, tile = 64, level = 2, columns = 3;
  for (const double beyond : {0.2, 0.6, 1.0, 5.0}) {  // so many pixels after the border the next column begins
    Page page;
    page.host.width = page.host.height = texels, page.host.tile = tile;
    page.element(rd_defineMatSymb(0, 0x00FF00, 1, 0), [](RDElement* e) {
      // The tower reaches from z = -10 to 10 and so passes through the image at 0.
      const double foot[] = {80, 50, -10, 110, 50, -10, 110, 80, -10, 80, 80, -10}, up[] = {0, 0, 20};
      rd_beginSweepExtrude(e, up, nullptr, 1, 1), rd_addShape(e, 4, foot, 1), rd_endSweep(e);
    });
    // Three columns of 64 tiles' texels at level 2 span 192 << 2 = 768 of the 2000. With beyond =
    // 1 they end at 201, so right is 40 + 161 * 2000 / 768, about 459. That is 4.8 texels a pixel,
    // which suits level 2 with its 4.
    const double left = 40, right = left + (200 + beyond - left) * texels / (columns * tile << level);
    const double corners[] = {left, 20, 0, right, 20, 0, left, 130, 0, right, 130, 0};
    page.capture(rd_defineMultiResImage(corners, texels, texels, tile, tile, 0, 1, 0, 4));
    page.bind();
    received = {page.view, {200, 150, std::vector<uint32_t>(200 * 150, white)}};
    // Takes the areas of the tower and drops them, so its place stays white in the received page.
    const RDExportPath areas = [](int32_t, const uint8_t*, const float*, int32_t) {};
    rd_paintExportPlot2(page.view, 0, nullptr, nullptr, nullptr, nullptr, areas, nullptr, nullptr, nullptr, nullptr,
                        takePiece);
    // The part of the image on the page is 160 by 110, from which the tower cuts 30 by 30: 30000 -
    // 17600 + 900 = 13300 white pixels. A lost column of tiles would add far more than 150.
    EXPECT_NEAR(double(received.page.count(white)), 200 * 150 - 160 * 110 + 30 * 30, 150) << beyond;
  }
}

TEST(ImageExport, TellsTheColoursAndTransparencyOfAPicture) {
  static std::vector<uint32_t> seen;  // format, transparency in percent, a pixel, the colours
  static RDView* view = nullptr;
  const auto take = [](const double*, const double*, int32_t x, int32_t y, int32_t, int32_t, uint32_t format,
                       const void* rows, double transparency, int32_t) {
    uint32_t table[256];
    const int32_t colours = rd_copyImageColorTable(view, table);
    // Two pixels in from the corner of the piece, away from its edge. The buffer is 64 wide, as
    // set by bind().
    seen = {format, uint32_t(transparency * 100 + 0.5), static_cast<const uint32_t*>(rows)[(y + 2) * 64 + x + 2]};
    seen.insert(seen.end(), table, table + std::min(colours, 3));
  };
  const auto exported = [&](auto add) {
    Page page;
    view = page.view;
    add(page);
    page.bind();
    exportPage(page, 0, take);
    return seen;
  };
  const std::vector<uint32_t> half(64, 0x803264C8), ones(16, 0x01010101);
  const auto tile = [&](int32_t alpha, uint32_t format, const std::vector<uint32_t>& texels, uint32_t fill) {
    return exported([&](Page& page) {
      rd_defineTile(1, nullptr, 8, 8, alpha, format, texels.data());
      page.mosaic(page.view, 100, 10, 20, 0, fill);
    });
  };
  // With an alpha channel the transparency stays in the pixels and the picture as a whole counts
  // as opaque.
  EXPECT_EQ(tile(1, 1, half, 0), (std::vector<uint32_t>{0, 0, 0x803264C8}));
  // Without one the alpha of the texels is ignored, the pixel comes out opaque, and the 50 percent
  // of the fill are told separately.
  EXPECT_EQ(tile(0, 1, half, 0x80000000), (std::vector<uint32_t>{0, 50, 0xFF3264C8}));
  const auto icon = exported([&](Page& page) {  // which fades with its lines
    page.element(rd_defineMatSymb(0x80000000, 0, 1, 0), [](RDElement* e) {
      const double at[] = {110, 20, 0};
      rd_addIcon(e, 3, 0, at, nullptr);
    });
  });
  EXPECT_EQ(icon[1], 50u);
  // The bytes are indices here: value 1 picks the second entry of a table of 256 greys, and the
  // pixel in the buffer already has that colour.
  EXPECT_EQ(tile(0, 4, ones, 0), (std::vector<uint32_t>{256, 0, 0xFF010101, 0xFF000000, 0xFF010101, 0xFF020202}));
  const auto image = exported([&](Page& page) {
    rd_defineImageTileCB([](RDView*, RDCache* cache, RDMultiResImage* of, int32_t, int32_t, int32_t) {
      // One byte for each of the 8 by 8 texels, all naming the second colour. The image is as
      // large as its tile, so this one tile is the whole of it.
      const std::vector<uint8_t> indices(64, 1);
      RDElement* const e = rd_beginElement(cache, 1, nullptr);
      rd_addImageTile(e, of, 0, 0, 0, 8, 8, 8, 8, indices.data());
      return rd_endElement(e) ? e : nullptr;
    });
    const uint32_t colours[] = {0x0000FF, 0x00FF00, 0xFF0000};
    const double corners[] = {10, 10, 0, 40, 10, 0, 10, 40, 0, 40, 40, 0};
    page.capture(rd_defineMultiResImage(corners, 8, 8, 8, 8, 0, rd_defineCIFormat(1, 3, colours), 0, 1));
  });
  // The table holds 3 entries, with red and blue exchanged against the colours given: 0x0000FF
  // comes back as 0xFFFF0000. Green is the same either way.
  EXPECT_EQ(image, (std::vector<uint32_t>{3, 0, 0xFF00FF00, 0xFFFF0000, 0xFF00FF00, 0xFF0000FF}));
}
