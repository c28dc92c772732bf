/*
 * Feeds random icons, mosaics and image tiles to the rd_ calls, with sizes, ids and indices that
 * often make no sense. The parameters are drawn first and readableBytes then works out a buffer
 * that suits them, so that a read past its end is due to the raster code and not to a short
 * buffer.
 */
#include "tests/geometry/any_input.h"

namespace {

// As many bytes as a tile may be read from, so that a step beyond is found: host levels are half as large each, and
// rows of run lengths end after two runs for each texel.
size_t readableBytes(int32_t rows, int32_t rowBytes, int32_t width, bool runs, bool levels) {
  size_t size = 0;
  for (;;) {
    size += runs ? size_t(rows) * (2 * size_t(width) + 3) * 2 : size_t(rows) * size_t(rowBytes);
    if (!levels || (rows == 1 && width == 1)) return size;
    // For 4 rows of 4 texels in 16 bytes this gives 64, then 2 rows of 8 bytes, then 1 row of 4:
    // 84 in total. The lower bound of 1 lets the short side wait until the long one is down to 1
    // as well.
    rows = std::max(rows / 2, 1), width = std::max(width / 2, 1), rowBytes = std::max((rowBytes / 2 + 3) & ~3, 4);
  }
}

// Icons, mosaics and tiles of any image, whose texels are any bytes.
void addAnyRaster(AnyInput& in, RDElement* e) {
  std::vector<uint8_t> texels(64 * 64 * 4);
  for (uint8_t& byte : texels) byte = uint8_t(in.below(256));
  rd_defineTile(7, nullptr, 1 + in.below(64), 1 + in.below(64), in.below(2), uint32_t(in.below(8)), texels.data());
  const std::vector<double> points = in.numbers(60);
  // Neither 8 nor 0 is defined here. Six ids are enough for the largest mosaic, 3 by 2.
  const uint32_t ids[] = {7, 7, 8, 0, 7, 7};
  switch (in.below(6)) {
    case 0:
      return rd_addIcon(e, 7, uint32_t(in.below(9)), points.data(), in.below(2) ? &points[6] : nullptr);
    case 1:
      return in.below(2) ? rd_addMosaic(e, in.below(4), in.below(3), ids, points.data())
                         : rd_addMosaic2d(e, in.below(4), in.below(3), ids, points.data());
    default:
      break;
  }
  const uint32_t colours[] = {uint32_t(in.below(1 << 30)), uint32_t(in.below(1 << 30))};
  const int32_t kind = in.below(3);
  const int32_t format = kind ? rd_defineCIFormat(kind, 2, colours) : in.below(9);
  const uint32_t flags = uint32_t(in.below(64)) & (in.below(2) ? ~0u : ~1u);
  // Mostly 1 to 300, now and then up to 1 << 30, and rarely -5.
  const auto size = [&] { return in.below(9) ? 1 + in.below(300) : in.below(40) ? 1 + in.below(1 << 30) : -5; };
  const auto side = [&] { return in.below(3) ? 1 << in.below(7) : in.below(70); };
  const int32_t tileWidth = side(), tileHeight = side(), levels = in.below(9) ? 1 + in.below(5) : in.below(40);
  const int32_t imageWidth = size(), imageHeight = size();
  RDMultiResImage* const image = rd_defineMultiResImage(points.data(), imageWidth, imageHeight, tileWidth, tileHeight,
                                                        in.below(2), format, flags, levels);
  for (int n = in.below(5); n > 0; --n) {
    const int32_t w = in.below(4) ? tileWidth : in.below(70), h = in.below(4) ? tileHeight : in.below(70);
    const int32_t rows = in.below(4) ? h : in.below(70);
    // For w = 5 the list starts 0, 5, 15, 20, 8, 16: one, three or four bytes a texel, bare or
    // padded to a multiple of four.
    const int32_t bytes[] = {0, w, 3 * w, 4 * w, (w + 3) & ~3, (3 * w + 3) & ~3, 4 * tileWidth, in.below(300)};
    const int32_t rowBytes = bytes[in.below(std::size(bytes))];
    // rowBytes may be 0 or too small for w texels, so a row counts for at least four bytes a
    // texel.
    std::vector<uint8_t> data(readableBytes(std::max(rows, 1), std::max(rowBytes, 4 * w), std::max(w, tileWidth),
                                            kind == 2, (flags & 15) == 2 || flags & 2));
    for (uint8_t& byte : data) byte = uint8_t(in.below(4) ? in.below(256) : 0);
    rd_addImageTile(e, image, in.below(4) ? 0 : in.below(6) - 1, in.below(3) ? 0 : in.below(9) - 1,
                    in.below(3) ? 0 : in.below(9) - 1, rows, rowBytes, w, h, data.data());
  }
  // Deleted after its tiles went into the element, so that elements occur whose image is already
  // gone.
  if (in.below(2)) rd_deleteMultiResImage(image);
}

}  // namespace

TEST(Raster, TakesAnyInput) { expectAnyInputIsHarmless(addAnyRaster); }
