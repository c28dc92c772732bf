#include "fx/seen_faces.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>

namespace {

constexpr float mostPixels = 1 << 24;  // whose depths are held at once

// A face over the pixels whose centres it covers, in a band of rows of the page.
class PixelFace {
 public:
  explicit PixelFace(const PageFace& face) : corners_(face.corners) {
    const Vec3d p = to<double>(corners_[0]), q = to<double>(corners_[1]) - p, r = to<double>(corners_[2]) - p;
    const double area = q.x * r.y - q.y * r.x;
    hasArea_ = area != 0;
    if (!hasArea_) return;
    riseX_ = (q.z * r.y - r.z * q.y) / area, riseY_ = (r.z * q.x - q.z * r.x) / area;
    start_ = p.z - riseX_ * p.x - riseY_ * p.y;
  }
  bool hasArea() const { return hasArea_; }
  // By which the depth changes within a pixel.
  float slope() const { return float(std::abs(riseX_) + std::abs(riseY_)); }
  float depthAt(double x, double y) const { return float(start_ + riseX_ * x + riseY_ * y); }
  float change() const { return float(riseX_); }

  // Calls row(y, from, end) with the pixels of each row, until it says no.
  template <class Row>
  void forRows(int firstRow, int endRow, int columns, Row&& row) const {
    const auto [low, high] = std::minmax({corners_[0].y, corners_[1].y, corners_[2].y});
    const auto pixel = [](float at, int first, int end) {  // the first one whose centre lies behind that
      return int(std::ceil(std::clamp(at - 0.5f, float(first), float(end))));
    };
    const int end = pixel(high, firstRow, endRow);
    for (int y = pixel(low, firstRow, endRow); y < end; ++y) {
      const float centre = float(y) + 0.5f;
      float left = std::numeric_limits<float>::max(), right = -left;
      for (size_t i = 0; i < 3; ++i) {
        const Vec3f &a = corners_[i], &b = corners_[(i + 1) % 3];
        if ((a.y <= centre) == (b.y <= centre)) continue;
        const float x = a.x + (centre - a.y) / (b.y - a.y) * (b.x - a.x);
        left = std::min(left, x), right = std::max(right, x);
      }
      if (const int from = pixel(left, 0, columns), to = pixel(right, 0, columns); from < to && !row(y, from, to))
        return;
    }
  }

 private:
  const Vec3f (&corners_)[3];
  bool hasArea_;
  double start_ = 0, riseX_ = 0, riseY_ = 0;
};

}  // namespace

void dropHidden(std::vector<PageFace>& faces) {
  Vec2f low{std::numeric_limits<float>::max(), std::numeric_limits<float>::max()}, high = -low;
  for (const PageFace& face : faces)
    for (const Vec3f& p : face.corners)
      low = {std::min(low.x, p.x), std::min(low.y, p.y)}, high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  const Vec2f size = high - low;
  if (!(size.x < mostPixels && size.y < mostPixels)) return;
  const int columns = int(size.x) + 1, rows = int(size.y) + 1;
  const int band = std::clamp(int(mostPixels) / columns, 1, rows);

  // Faces that lie over one another hundreds of times are not all looked at.
  size_t left = 64 * size_t(columns) * size_t(rows) + 512 * faces.size();
  std::vector<uint8_t> seen(faces.size());
  std::vector<float> nearest(size_t(columns) * size_t(band));
  for (int first = 0; first < rows; first += band) {
    const int end = std::min(first + band, rows);
    const auto rowOf = [&](int y) { return &nearest[size_t(y - first) * size_t(columns)]; };
    const auto moved = [&](PageFace face) {
      for (Vec3f& p : face.corners) p.x -= low.x, p.y -= low.y;
      return face;
    };
    std::ranges::fill(nearest, -std::numeric_limits<float>::infinity());
    for (const PageFace& given : faces) {
      const PageFace face = moved(given);
      const PixelFace pixels(face);
      if (!pixels.hasArea()) continue;
      pixels.forRows(first, end, columns, [&](int y, int from, int to) {
        float* const row = rowOf(y);
        const float start = pixels.depthAt(from + 0.5, y + 0.5), change = pixels.change();
        for (int x = from; x < to; ++x) row[x] = std::max(row[x], start + float(x - from) * change);
        left -= std::min(left, size_t(to - from));
        return left > 0;
      });
    }
    for (size_t i = 0; i < faces.size(); ++i) {
      if (seen[i]) continue;
      const PageFace face = moved(faces[i]);
      const PixelFace pixels(face);
      if (!pixels.hasArea()) continue;
      const float slope = pixels.slope();
      bool covers = false;
      pixels.forRows(first, end, columns, [&](int y, int from, int to) {
        covers = true;
        const float* const row = rowOf(y);
        const float start = pixels.depthAt(from + 0.5, y + 0.5) + slope, change = pixels.change();
        bool any = left == 0;
        for (int x = from; x < to; ++x) any |= start + float(x - from) * change >= row[x];
        seen[i] = any;
        left -= std::min(left, size_t(to - from));
        return !any;
      });
      if (covers) continue;
      // One that lies between the centres is judged where it is.
      const Vec3f middle = (face.corners[0] + face.corners[1] + face.corners[2]) * (1 / 3.0f);
      const int y = int(middle.y), x = std::min(int(middle.x), columns - 1);
      if (y >= first && y < end) seen[i] = middle.z + slope >= rowOf(y)[x];
    }
  }
  size_t kept = 0;
  for (size_t i = 0; i < faces.size(); ++i)
    if (seen[i]) faces[kept++] = faces[i];
  faces.resize(kept);
}
