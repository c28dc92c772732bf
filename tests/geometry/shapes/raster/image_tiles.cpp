// Images of many levels: what a view shows of them, and what it asks the host for.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "tests/geometry/shapes/raster/image_host.h"
#include "tests/support/seeds.h"

namespace {

using Corners = std::vector<double>;

// Corners of an image that is turned, and stretched toward the last corner.
Corners cornersOf(double x, double y, double width, double height, double angle = 0, double warp = 0) {
  Corners corners;
  for (int i = 0; i < 4; ++i) {
    // The corners go row by row and not round the rim: origin, along the width, along the height,
    // opposite. With a width of 100, a height of 60 and a warp of 0.5 the last one moves from
    // (100, 60) to (150, 90).
    const double k = i == 3 ? 1 + warp : 1, u = k * (i % 2) * width, v = k * (i / 2) * height;
    corners.insert(corners.end(),
                   {x + u * std::cos(angle) - v * std::sin(angle), y + u * std::sin(angle) + v * std::cos(angle), 0});
  }
  return corners;
}

// Half transparent, a pixel shows how often it was painted.
const RDMatSymb* glass() { return rd_defineMatSymb(0x80000000, 0x80000000, 1, 0); }
enum Times { Never, Once, Often };
// The host's texels have a blue of 100. Half of that over white paper gives about 177, and a
// second coat about 139, so 150 tells one coat from two.
Times timesPainted(uint32_t pixel) { return (pixel & 255) == 255 ? Never : (pixel & 255) > 150 ? Once : Often; }

// But for the rim, where a row of tiles may be rounded in another way than a shape.
void expectEachPixelOnce(PlotView& plot, const Picture& picture, const Corners& c) {
  // A shape wants its corners round the rim, so the last two change places: 0, 1, 3, 2.
  const double ring[] = {c[0], c[1], c[2], c[3], c[4], c[5], c[9], c[10], c[11], c[6], c[7], c[8]};
  // This takes the image out of the view, so the caller must have painted its picture before. The
  // next paint shows the shape alone.
  rd_resetMainList(plot.view);
  plot.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, ring, 1); });
  const Picture shape = plot.paint();
  size_t inner = 0, missing = 0, beside = 0, often = 0;
  for (int y = 1; y < picture.height - 1; ++y)
    for (int x = 1; x < picture.width - 1; ++x) {
      // Of the 3 x 3 pixels around this one, how many the shape covers: 9 is well inside, 0 well
      // outside, and 1 to 8 is the rim, where only a double coat counts as wrong. The loops leave
      // out the outermost pixels so that all nine exist.
      int inside = 0;
      for (int i = 0; i < 9; ++i) inside += shape.at(x + i % 3 - 1, y + i / 3 - 1) != 0xFFFFFF;
      const Times times = timesPainted(picture.at(x, y));
      inner += inside == 9;
      missing += inside == 9 && times == Never;
      beside += inside == 0 && times != Never;
      often += times == Often;
    }
  // Without this, a view that shows nothing would pass the three checks below.
  EXPECT_GT(inner, 100u);
  EXPECT_EQ(missing, 0u);
  EXPECT_EQ(beside, 0u);
  EXPECT_EQ(often, 0u);
}

}  // namespace

TEST(ImageTile, CoversEachPixelOnceAtEveryZoom) {
  const struct {
    double zoom, angle, warp;
  } cases[] = {{0.04, 0, 0},   {0.2, 0, 0}, {0.35, 0.3, 0}, {0.77, 0, 0},
               {0.77, 1, 0.5}, {1, 0, 0},   {2.3, 0.1, 0},  {0.5, 0.2, 2}};
  for (const auto& [zoom, angle, warp] : cases) {
    SCOPED_TRACE(zoom);
    ImageHost host;
    PlotView plot(400, 300);
    rd_setViewMatSymb(plot.view, glass(), 0);
    const Corners corners = cornersOf(100, 20, 1000 * zoom, 600 * zoom, angle, warp);
    // Size and tile side must be those that ImageHost starts with, as addTile cuts its texels by
    // its own fields. Five levels take the width from 1000 through 500, 250 and 125 to 63.
    RDMultiResImage* const image = rd_defineMultiResImage(corners.data(), 1000, 600, 256, 256, 0, 1, 0, 5);
    ASSERT_EQ(plot.capture(image), -1);
    const Picture picture = plot.paint();
    // The first paint has fetched what it needs, so a second one of the same view must not ask
    // again.
    host.asked.clear();
    plot.paint();
    EXPECT_EQ(host.asked.size(), 0u);
    expectEachPixelOnce(plot, picture, corners);
    rd_deleteMultiResImage(image);

    const double flat[] = {corners[0], corners[1], corners[3], corners[4],
                           corners[6], corners[7], corners[9], corners[10]};
    RDMultiResImage* const flatImage = rd_defineMultiResImage2d(flat, 3, 1000, 600, 256, 256, 0, 1, 0, 5);
    host.flat = true;
    // The list still holds the black shape of the check above, which would hide the flat image.
    rd_resetMainList(plot.view);
    rd_setViewMatSymb(plot.view, glass(), 0);
    ASSERT_EQ(plot.capture(flatImage), -1);
    EXPECT_TRUE(samePicture(plot.paint(), picture));
    rd_deleteMultiResImage(flatImage);
  }
}

// A camera over a wide image, which may be warped: near tiles are finer than far ones.
TEST(ImageTile, CoversEachPixelOnceWhereLevelsMeet) {
  forEachSeed(40, [](uint32_t seed) {
    std::mt19937 random(seed);
    // Gives a but never b, in 100000 steps. The declarators below are evaluated from left to
    // right, so a seed leads to the same camera each time; another order of the draws would give
    // other cameras.
    const auto between = [&](double a, double b) { return a + (b - a) * (random() % 100000) / 1e5; };
    ImageHost host;
    host.width = 100000, host.height = 60000;
    PlotView plot(400, 300);
    const double x = between(-40, 40), y = between(0, 50), z = between(1, 30), eye[] = {x, y, z};
    const double slope = between(0.1, 1), turn = between(-1, 1), east = std::sin(turn), north = std::cos(turn);
    // The two are at right angles: slope * (east * east + north * north) - slope is 0, because the
    // squares of sine and cosine add up to 1.
    const double ahead[] = {east, north, -slope}, up[] = {east * slope, north * slope, 1};
    rd_defineCamera(plot.view, eye, ahead, up, -4, 4, -3, 3, 1, 10000, 5, 1);
    rd_setViewMatSymb(plot.view, glass(), 0);
    // Even seeds keep a parallelogram and draw no number for the warp.
    const double angle = between(0, 0.5), warp = seed % 2 ? between(0, 0.5) : 0;
    const Corners corners = cornersOf(-50, 0, 100, 100, angle, warp);
    // A unit of the plan holds 1000 texels across, so near and far parts need different levels.
    // Level 9, with 196 x 118 texels, is the first that fits into one tile; the twelve levels end
    // at 49 x 30.
    RDMultiResImage* const image = rd_defineMultiResImage(corners.data(), 100000, 60000, 256, 256, 0, 1, 0, 12);
    if (plot.capture(image) == -1) {  // not every camera sees it
      const Picture picture = plot.paint();
      expectEachPixelOnce(plot, picture, corners);
    }
    rd_deleteMultiResImage(image);
  });
}

namespace {

// A picture of two colours, in any format that tiles may come in.
bool isSecond(int32_t x, int32_t y) { return (x / 3 + y / 5) % 2; }
constexpr uint32_t first = 0x204060, second = 0xC08030, grey0 = 0x404040, grey1 = 0xC0C0C0;

struct TileForm {
  const char* name;
  int32_t format;  // 8 and 9: indices, and run lengths
  uint32_t flags;

  int32_t defined() const {
    // The same colours as first and second with their bytes turned round: 0x204060 becomes
    // 0x604020. Index 0 stands for the first, index 1 for the second, as row() writes them.
    const uint32_t colours[] = {0x604020, 0x3080C0};  // red is the lowest byte
    return format < 8 ? format : rd_defineCIFormat(format - 7, 2, colours);
  }
  uint32_t colour(bool other) const { return format == 4 ? (other ? grey1 : grey0) : other ? second : first; }
  // One row, from x on. Levels that the host gives are all of the second colour.
  std::vector<uint8_t> row(int32_t x, int32_t y, int32_t width, bool far) const {
    std::vector<uint8_t> bytes;
    const auto texel = [&](int32_t i) { return far || isSecond(x + i, y); };
    // Runs take turns, beginning with the first colour, and their count is odd. Eight texels from
    // x = 0 give 3, 3, 2 at y = 0. At y = 5 they begin with the second colour, which gives 0, 3,
    // 3, 2 and a last 0 to end on the first.
    if (format == 9) {
      std::vector<uint16_t> runs(1);
      for (int32_t i = 0; i < width; ++i) {
        if (texel(i) != (runs.size() % 2 == 0)) runs.push_back(0);
        ++runs.back();
      }
      if (runs.size() % 2 == 0) runs.push_back(0);
      bytes.resize(runs.size() * 2);
      std::memcpy(bytes.data(), runs.data(), bytes.size());
      return bytes;
    }
    for (int32_t i = 0; i < width; ++i) {
      const uint32_t c = colour(texel(i));
      const auto r = uint8_t(c >> 16), g = uint8_t(c >> 8), b = uint8_t(c);
      if (format == 4) bytes.push_back(g);
      if (format == 8) bytes.push_back(texel(i));
      // Below 4, even formats put red first and odd ones blue; 0 and 1 add a fourth byte. Grey
      // takes just one channel, as its three are equal.
      if (format < 4 && format % 2 == 0) bytes.insert(bytes.end(), {r, g, b});
      if (format < 4 && format % 2 == 1) bytes.insert(bytes.end(), {b, g, r});
      if (format < 2) bytes.push_back(255);
    }
    return bytes;
  }
};

}  // namespace

// Tiles at the edge too, whose storage is smaller. Seen from afar, a tile shows the levels that the host gave.
TEST(ImageTile, ReadsAllFormatsAndTheHostsLevels) {
  const TileForm forms[] = {
      {"RGBA", 0, 0},       {"BGRA", 1, 1},           {"RGB", 2, 0},         {"BGR", 3, 0},
      {"grey", 4, 0},       {"indices", 8, 0},        {"runs", 9, 0},        {"runs, levels", 9, 0x30},
      {"BGR, given", 3, 2}, {"indices, given", 8, 2}, {"grey, given", 4, 2}, {"runs, given", 9, 0x32}};
  // Three columns of 64, 64 and 24 texels, and two rows of 64 and 36, so that tiles at the right
  // and at the bottom are cut short.
  constexpr int32_t width = 152, height = 100, side = 64;
  for (const TileForm& form : forms) {
    SCOPED_TRACE(form.name);
    for (const int zoomOut : {1, 4}) {
      BoundView bound(160, 110);
      const Corners corners = cornersOf(4, 4, double(width) / zoomOut, double(height) / zoomOut);
      RDMultiResImage* const image =
          rd_defineMultiResImage(corners.data(), width, height, side, side, 0, form.defined(), form.flags, 1);
      ASSERT_TRUE(image);
      bound.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) {
        for (int32_t row = 0; row < 2; ++row)
          for (int32_t column = 0; column < 3; ++column) {
            const int32_t w = std::min(side, width - column * side), h = std::min(side, height - row * side);
            const bool given = (form.flags & 15) == 2;
            std::vector<uint8_t> texels;
            size_t rowBytes = 0;
            // A host may fill its rows up to a power of two, but for run lengths.
            int32_t rowWidth = given && form.format != 9 ? side / (column == 2 ? 2 : 1) : w, rows = h;
            // The first round writes the tile itself, each later one a level of half the size,
            // down to 1 x 1. The tile at the lower right goes 32 x 36, 16 x 18, 8 x 9, 4 x 4, 2 x
            // 2, 1 x 1. Without given levels one round is enough.
            for (bool far = false;; far = true) {
              for (int32_t y = 0; y < rows; ++y) {
                std::vector<uint8_t> line = form.row(column * side, row * side + y, rowWidth, far);
                // Rows are filled up to a multiple of four bytes: two BGR texels take 6 bytes and
                // become 8. Run lengths follow each other without a gap.
                if (form.format != 9) line.resize((line.size() + 3) & ~size_t(3));
                if (!far) rowBytes = line.size();
                texels.insert(texels.end(), line.begin(), line.end());
              }
              if (!given || (rowWidth == 1 && rows == 1)) break;
              rowWidth = std::max(rowWidth / 2, 1), rows = std::max(rows / 2, 1);
            }
            // The size is that of the texels to be seen, even where the rows are stored wider: 24
            // of 32 in the last column.
            rd_addImageTile(e, image, 0, row, column, h, int32_t(rowBytes), w, h, texels.data());
          }
      });
      const Picture picture = bound.paint();
      const bool given = (form.flags & 15) == 2;
      // At full size each texel must have its exact colour. At a quarter, given levels show the
      // second colour alone, which proves that they were used; otherwise it is only asked that no
      // paper shows through.
      size_t wrong = 0;
      for (int32_t y = 0; y < height / zoomOut; ++y)
        for (int32_t x = 0; x < width / zoomOut; ++x) {
          const uint32_t pixel = picture.at(4 + x, 4 + y);
          if (zoomOut == 1)
            wrong += pixel != form.colour(isSecond(x, y));
          else if (given)
            wrong += pixel != form.colour(true);
          else
            wrong += pixel == 0xFFFFFF;
        }
      EXPECT_EQ(wrong, 0u) << zoomOut;
      // Just right of the image lies paper, so the filling of the wider rows must not be painted.
      EXPECT_EQ(picture.at(4 + width / zoomOut, 20), 0xFFFFFFu);
      rd_deleteMultiResImage(image);
    }
  }
}

// As in a scanned drawing: no pixel may leave out the one row of texels that a line is.
TEST(ImageTile, ThinLinesStayWholeWhenTheyAreSeenSmaller) {
  constexpr int32_t side = 64;
  std::vector<uint8_t> texels(side * side, 255);
  // Black rows at 3, 13, 23 and so on up to 63, which makes seven.
  for (int32_t y = 3; y < side; y += 10) std::fill_n(texels.begin() + y * side, side, uint8_t(0));
  for (const double zoom : {1.0, 0.9, 0.7, 0.55}) {
    BoundView bound(80, 80);
    const Corners corners = cornersOf(4, 4, side * zoom, side * zoom);
    RDMultiResImage* const image = rd_defineMultiResImage(corners.data(), side, side, side, side, 0, 4, 0, 1);
    bound.element(rd_defineMatSymb(0, 0, 1, 0),
                  [&](RDElement* e) { rd_addImageTile(e, image, 0, 0, 0, side, side, side, side, texels.data()); });
    const Picture picture = bound.paint();
    int lines = 0;
    // A line counts where the column turns from light to dark, so one that is spread over two
    // pixels counts once. At 0.55 the first line lies at 4 + 3 * 0.55 = 5.65, so starting at 5
    // misses none.
    for (int y = 5; y < 4 + side * zoom; ++y)
      lines += (picture.at(20, y) & 255) < 200 && (picture.at(20, y - 1) & 255) >= 200;
    EXPECT_EQ(lines, 7) << zoom;
    rd_deleteMultiResImage(image);
  }
}

namespace {

// An image that covers 100 x 60 pixels for each of its tiles.
RDMultiResImage* rowOfTiles(int32_t count) {
  // Each tile has 8 x 8 texels and covers as many units of the plan: ten tiles make an image of 80
  // x 8. The host's width, height and tile must be set to match.
  const Corners corners = cornersOf(0, 0, 8 * count, 8);
  return rd_defineMultiResImage(corners.data(), 8 * count, 8, 8, 8, 0, 1, 0, 1);
}

}  // namespace

// What a paint used stays for the next one, and as many others as make 32.
TEST(ImageTile, KeepsTheTilesThatWereUsedLast) {
  ImageHost host;
  host.width = 8 * 40, host.height = host.tile = 8;
  RDMultiResImage* const image = rowOfTiles(40);
  // The view lives only as long as the call. What the capture may have asked for is cleared, so
  // that the paint alone is counted.
  const auto asksFor = [&](int width) {
    PlotView plot(width, 8);
    EXPECT_EQ(plot.capture(image), -1);
    host.asked.clear();
    plot.paint();
    return host.asked.size();
  };
  EXPECT_EQ(asksFor(320), 40u);
  EXPECT_EQ(asksFor(320), 40u) << "the tiles of a view go with it";
  PlotView wide(320, 8), narrow(80, 8);
  wide.capture(image), narrow.capture(image);
  host.asked.clear();
  wide.paint();
  EXPECT_EQ(host.asked.size(), 40u);
  narrow.paint();
  EXPECT_EQ(host.asked.size(), 40u) << "one view takes what another one has";
  // The narrow paint used 10 tiles, and with 22 others 32 stayed. The wide view needs 40 and asks
  // for the 8 that went.
  wide.paint();
  EXPECT_EQ(host.asked.size(), 48u) << "32 were kept";
  rd_deleteMultiResImage(image);
}

namespace {

// The answers below are plain functions and can't capture anything, so the second view reaches
// them through this pointer, which each case sets before it paints.
PlotView* otherView = nullptr;

bool showsTiles(const Picture& picture) {
  return std::any_of(picture.pixels.begin(), picture.pixels.end(), [](uint32_t p) { return (p & 255) == 100; });
}

RDElement* answerOnce(RDView*, RDCache* cache, RDMultiResImage* image, int32_t level, int32_t row, int32_t column) {
  // Made when the first tile is asked for and given again for each later one, though it holds only
  // that first tile.
  static RDElement* const only = ImageHost::answer(nullptr, cache, image, level, row, column);
  return only;
}

}  // namespace

// The host may do anything when it is asked, and the next paint shows what is left.
TEST(ImageTile, BearsWhatTheHostDoesWhenItIsAsked) {
  const struct {
    const char* name;
    RDImageTileCallback answer;
    bool paintedAtLast;
  } cases[] = {
      {"nothing there yet",
       [](RDView*, RDCache*, RDMultiResImage*, int32_t, int32_t, int32_t) -> RDElement* { return nullptr; }, true},
      {"unfinished",
       [](RDView*, RDCache* cache, RDMultiResImage* i, int32_t l, int32_t r, int32_t c) {
         RDElement* const e = rd_beginElement(cache, 1, nullptr);
         ImageHost::current->addTile(e, i, l, r, c);
         return e;
       },
       true},
      {"one element for all", answerOnce, true},
      {"cache reset and deleted",
       [](RDView* v, RDCache* cache, RDMultiResImage* i, int32_t l, int32_t r, int32_t c) {
         RDElement* const e = ImageHost::answer(v, cache, i, l, r, c);
         rd_resetCache(cache), rd_deleteCache(cache);
         return e;
       },
       true},
      {"element deleted",
       [](RDView* v, RDCache* cache, RDMultiResImage* i, int32_t l, int32_t r, int32_t c) {
         RDElement* const e = ImageHost::answer(v, cache, i, l, r, c);
         rd_deleteElement(e);
         return e;
       },
       true},
      {"another view painted",
       [](RDView* v, RDCache* cache, RDMultiResImage* i, int32_t l, int32_t r, int32_t c) {
         // Painting the other view comes back to this same function. The test of the view ends
         // that after one step.
         if (v != otherView->view) otherView->paint();
         return ImageHost::answer(v, cache, i, l, r, c);
       },
       true},
      {"image deleted",
       [](RDView* v, RDCache* cache, RDMultiResImage* i, int32_t l, int32_t r, int32_t c) {
         RDElement* const e = ImageHost::answer(v, cache, i, l, r, c);
         rd_deleteMultiResImage(i);
         return e;
       },
       false},
      {"element taken from the view",
       [](RDView* v, RDCache* cache, RDMultiResImage* i, int32_t l, int32_t r, int32_t c) {
         rd_removeElementIDFromView(v, 0, nullptr);
         return ImageHost::answer(v, cache, i, l, r, c);
       },
       false},
      {"view deleted",
       [](RDView* v, RDCache* cache, RDMultiResImage* i, int32_t l, int32_t r, int32_t c) {
         rd_deleteView(v);
         return ImageHost::answer(v, cache, i, l, r, c);
       },
       false},
      {"all deleted",
       [](RDView* v, RDCache* cache, RDMultiResImage* i, int32_t l, int32_t r, int32_t c) {
         rd_deleteAll();
         return ImageHost::answer(v, cache, i, l, r, c);
       },
       false},
  };
  for (const auto& [name, answer, paintedAtLast] : cases) {
    SCOPED_TRACE(name);
    ImageHost host;
    host.width = 8 * 10, host.height = host.tile = 8;
    RDMultiResImage* const image = rowOfTiles(10);
    PlotView plot(100, 20), other(100, 20);
    otherView = &other;
    ASSERT_EQ(plot.capture(image), -1);
    ASSERT_EQ(other.capture(image), -1);
    // The odd answer serves one paint only. With the usual one back, the second paint shows tiles
    // again unless the image, its place in the view or the view itself is gone.
    rd_defineImageTileCB(answer);
    plot.paint();
    rd_defineImageTileCB(ImageHost::answer);
    EXPECT_EQ(showsTiles(plot.paint()), paintedAtLast);
    rd_deleteMultiResImage(image);
    EXPECT_FALSE(showsTiles(plot.paint()));
  }
}

TEST(ImageTile, GivesNoLayerToWhatTheHostAssignsWhenItIsAsked) {
  static PlotView* plot;
  PlotView own(100, 20);
  plot = &own;
  // Static, as is the pointer to the view, because the callback below uses it without a capture.
  static const auto add = [](uint32_t colour, double z) {
    const double corners[] = {50, 5, z, 60, 5, z, 60, 15, z, 50, 15, z};
    plot->element(rd_defineMatSymb(colour, colour, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
  };
  ImageHost host;
  host.width = 8, host.height = host.tile = 8;
  RDMultiResImage* const image = rowOfTiles(1);
  add(0xFF0000, -0.5);
  rd_projectDepth(own.view, 0.5);
  own.element(rd_defineMatSymb(0, 0, 1, 0), [](RDElement* e) {
    const double ends[] = {80, 5, 0, 90, 15, 0};
    rd_addLineStrip(e, 2, ends);
  });
  ASSERT_EQ(own.capture(image), -1);
  // The line and the image were taken in at a depth of 0.5. Back at 0, the blue square that comes
  // while the image is painted must not get the image's depth.
  rd_projectDepth(own.view, 0);
  rd_defineImageTileCB([](RDView* v, RDCache* cache, RDMultiResImage* i, int32_t l, int32_t r, int32_t c) {
    add(0x0000FF, 0);
    return ImageHost::answer(v, cache, i, l, r, c);
  });
  own.paint();
  // The square is added during the first paint, so the second is looked at. Here the two squares
  // overlap, while the image ends at x = 8 and the line begins at 80.
  EXPECT_EQ(own.paint().at(55, 10), 0x0000FFu) << "the nearer one";
  rd_deleteMultiResImage(image);
}

// Flat images lie at their depth.
TEST(ImageTile, TakesTheClipSetAndTheRoomThatItIsGiven) {
  BoundView bound(200, 100);
  const double flat[] = {0, 0, 200, 0, 0, 100, 200, 100};
  RDMultiResImage* const image = rd_defineMultiResImage2d(flat, 3, 200, 100, 50, 50, 0, 1, 0, 2);
  int32_t tiles[24];
  // The mark -7 shows which numbers were left alone. Room for 6 holds two tiles of level, row and
  // column, yet the answer counts all 4 x 2 tiles.
  std::fill_n(tiles, 24, -7);
  EXPECT_EQ(rd_getVisibleTiles(bound.view, image, nullptr, 6, tiles), 8);
  EXPECT_EQ(std::vector(tiles, tiles + 7), (std::vector{0, 0, 0, 0, 0, 1, -7}));
  EXPECT_EQ(rd_getVisibleTiles(bound.view, image, nullptr, 5, nullptr), 8);
  // Moved out of sight but for a corner, and half as large.
  const double moved[] = {0.5, 0, 0, 160, 0, 0.5, 0, 60, 0, 0, 1, 0, 0, 0, 0, 1};
  // The image now lies from (160, 60) to (260, 110), of which 40 x 40 pixels are in view. At half
  // size level 1 is enough, with 100 x 50 texels in two tiles, and only the left one is seen.
  rd_defineTransClip(bound.view, 5, 0, moved, 0, nullptr);
  rd_pushTransClip(bound.view, 5);
  rd_popTransClip(bound.view);
  const uint32_t ids[] = {5, 0}, unknown[] = {6, 0};
  EXPECT_EQ(rd_getVisibleTiles(bound.view, image, ids, 24, tiles), 1);
  EXPECT_EQ(std::vector(tiles, tiles + 3), (std::vector{1, 0, 0}));
  EXPECT_EQ(rd_getVisibleTiles(bound.view, image, unknown, 24, tiles), 0);
  // The view as it is defined now, before any paint.
  const double eye[] = {25, 25, 30}, down[] = {0, 0, -1}, up[] = {0, 1, 0};
  for (const double x : {25.0, 175.0}) {
    const double over[] = {x, eye[1], eye[2]};
    rd_defineCamera(bound.view, over, down, up, -10, 10, -5, 5, 1, 100, 30, 1);
    ASSERT_GT(rd_getVisibleTiles(bound.view, image, nullptr, 24, tiles), 0);
    // Columns are 50 wide: x = 25 lies in column 0 and x = 175 in column 3.
    EXPECT_EQ(tiles[2], int(x) / 50) << "column";
  }
  rd_deleteMultiResImage(image);
  EXPECT_EQ(rd_getVisibleTiles(bound.view, image, nullptr, 24, tiles), 0);
}
