#include "kelvor/paused_picture.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <type_traits>

namespace kelvor {
namespace {

// Calls f(colours, channels) for each plane of colours: words, or floats with or without alpha.
template <class F>
void forEachPlane(const RasterTarget& t, F f) {
  if (t.word) return f(t.word + t.first(), size_t(1));
  if (t.colour) f(t.colour + 3 * t.first(), size_t(3));
  if (t.alpha) f(t.alpha + t.first(), size_t(1));
}
size_t pixelsOf(const RasterTarget& t) { return size_t(t.width) * size_t(t.height); }
size_t valuesOf(const RasterTarget& t) {
  size_t channelsOfAll = 0;
  forEachPlane(t, [&](auto*, size_t channels) { channelsOfAll += channels; });
  return channelsOfAll * pixelsOf(t);
}

}  // namespace

void PausedPicture::keep(const RasterTarget& t, bool anew) {
  const size_t pixels = pixelsOf(t), size = valuesOf(t);
  const bool again = !anew && t.width == width_ && t.height == height_ && size == plain_.size();
  width_ = t.width, height_ = t.height;
  plain_.resize(size), withLines_.resize(size), depth_.resize(pixels);
  const float* const depth = t.depth + t.first();
  size_t at = 0;
  forEachPlane(t, [&](auto* colours, size_t channels) {
    for (size_t i = 0; i < pixels; ++i) {
      const bool stays = again && depth[i] == depth_[i];
      for (size_t k = i * channels; k < (i + 1) * channels; ++k, ++at) {
        const auto now = std::bit_cast<uint32_t>(colours[k]), before = plain_[at];
        plain_[at] = now;
        if (stays && now == before)
          colours[k] = std::bit_cast<std::remove_reference_t<decltype(*colours)>>(withLines_[at]);
      }
    }
  });
  std::copy_n(depth, pixels, depth_.begin());
}

void PausedPicture::keepShown(const RasterTarget& t) {
  size_t at = 0;
  forEachPlane(t, [&](const auto* colours, size_t channels) {
    const size_t n = channels * pixelsOf(t);
    std::memcpy(withLines_.data() + at, colours, n * sizeof(uint32_t));
    at += n;
  });
}

std::optional<Rect> PausedPicture::putBack(const RasterTarget& t, const ClipRect& area) const {
  // A measured paint goes on in floats.
  if (t.width != width_ || t.height != height_ || valuesOf(t) != plain_.size()) return {};
  const size_t columns = size_t(std::max(0, area.right - area.left));
  int first = area.bottom, end = area.top;
  for (int y = area.top; y < area.bottom; ++y) {
    const size_t row = size_t(y - t.top) * size_t(width_) + size_t(area.left - t.left);
    size_t plane = 0;
    forEachPlane(t, [&](auto* colours, size_t channels) {
      const size_t at = plane + row * channels, size = columns * channels * sizeof(uint32_t);
      if (std::memcmp(colours + row * channels, withLines_.data() + at, size)) first = std::min(first, y), end = y + 1;
      std::memcpy(colours + row * channels, plain_.data() + at, size);
      plane += channels * pixelsOf(t);
    });
    std::copy_n(depth_.data() + row, columns, t.depth + t.first() + row);
  }
  return Rect{area.left, first, int(columns), std::max(0, end - first)};
}

}  // namespace kelvor
