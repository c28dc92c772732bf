#include "kelvor/raster_view.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

namespace kelvor {
namespace {

// The smallest depth that is not beyond the far limit, by the test -(scale / z) >= -far.
float farthestDepth(float scale, float far) {
  const float least = std::numeric_limits<float>::denorm_min();
  const auto passes = [=](float z) { return -(scale / z) >= -far; };
  float z = scale / far;
  if (!(z > 0) || !std::isfinite(z)) return least;
  for (int i = 0; i < 4 && !passes(z); ++i) z = std::nextafter(z, 2.0f);
  for (int i = 0; i < 4 && z > least && passes(std::nextafter(z, 0.0f)); ++i) z = std::nextafter(z, 0.0f);
  return z;
}

}  // namespace

void RasterView::setMatrix(const float* m) {
  ownMatrix_ = m != nullptr;
  if (m) std::copy_n(m, 16, matrix_);
}

void RasterView::setViewport(const Rect& onRaster) {
  viewport_ = onRaster;
  // The smallest power of two that makes 16384 subpixels or more of the larger side, and no less on a large page.
  const auto side = uint32_t(std::max({onRaster.w, onRaster.h, 0}));
  subpixelScale_ = side ? std::max(int(std::bit_ceil((16384 + side - 1) / side)), 8) : 1;
}

bool RasterView::clip(KelvorDrawState& s, const RasterTarget& on, const PageRaster& page) const {
  const ClipRect target = areaOf(on);
  const int right = page.isOpen() ? page.page().right : target.right,
            bottom = page.isOpen() ? page.page().bottom : target.bottom;
  const auto end = [](int from, int length, int limit) {
    return int(std::clamp<int64_t>(int64_t(from) + length, 0, limit));
  };
  s.view = {std::clamp(viewport_.x, 0, right), std::clamp(viewport_.y, 0, bottom), end(viewport_.x, viewport_.w, right),
            end(viewport_.y, viewport_.h, bottom)};
  s.clip = intersection(intersection(s.view, target), scissor_);
  return s.clip.left < s.clip.right && s.clip.top < s.clip.bottom;
}

void RasterView::place(KelvorDrawState& s) const {
  s.centreX = projection.centreX, s.centreY = projection.centreY;
  s.halfWidth = projection.halfWidth, s.halfHeight = projection.halfHeight;
  s.depthScale = projection.depthScale;
  s.farthest = projection.perspective ? farthestDepth(s.depthScale, view.far) : 0;
  s.subpixelScale = subpixelScale_;
}

}  // namespace kelvor
