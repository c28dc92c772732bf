#include "page/seen_faces.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>

#include "page/pixel_face.h"

namespace {

constexpr float mostPixels = 1 << 24;  // whose depths are held at once

// Leaves in each pixel the farthest of the depths there and around: what reaches out from behind others between the
// centres of pixels is seen, too.
void spreadFarthest(std::vector<float>& depths, size_t columns) {
  std::vector<float> before, here;
  for (size_t first = 0; first < depths.size(); first += columns) {
    float* const row = &depths[first];
    here.assign(row, row + columns);
    for (size_t x = 1; x + 1 < columns; ++x) row[x] = std::min({here[x - 1], here[x], here[x + 1]});
  }
  for (size_t first = 0; first < depths.size(); first += columns) {
    float* const row = &depths[first];
    here.assign(row, row + columns);
    if (first > 0 && first + columns < depths.size())
      for (size_t x = 0; x < columns; ++x) row[x] = std::min(std::min(before[x], here[x]), row[columns + x]);
    before.swap(here);
  }
}

}  // namespace

void dropHidden(std::pmr::vector<PageFace>& faces) {
  Vec2f low{std::numeric_limits<float>::max(), std::numeric_limits<float>::max()}, high = -low;
  for (const PageFace& face : faces)
    for (const Vec3f& p : face.corners)
      low = {std::min(low.x, p.x), std::min(low.y, p.y)}, high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  const Vec2f size = high - low;
  if (!(size.x < mostPixels && size.y < mostPixels)) return;
  const int columns = std::max(int(std::ceil(size.x)), 1), rows = std::max(int(std::ceil(size.y)), 1);
  // Few faces on a large page take less time to search than the page to fill.
  if (size.x * size.y > std::max(mostPixels, 1024 * float(faces.size()))) return;
  const int band = std::clamp(int(mostPixels) / columns, 1, rows);

  // Faces that lie over one another hundreds of times are not all looked at, of large ones fewer.
  constexpr size_t most = 1 << 29;
  size_t left = std::min(64 * size_t(columns) * size_t(rows), most) + 512 * faces.size();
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
    for (const PageFace& each : faces) {
      const PageFace face = moved(each);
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
    spreadFarthest(nearest, size_t(columns));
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
        const float start = pixels.depthAt(from + 0.5, y + 0.5), change = pixels.change();
        bool any = left == 0;
        for (int x = from; x < to; ++x) any |= start + float(x - from) * change + slope >= row[x];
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
