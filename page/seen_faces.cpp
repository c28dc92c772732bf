#include "page/seen_faces.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>

#include "page/pixel_face.h"

namespace {

constexpr float mostPixels = 1 << 24;  // whose depths are held at once

}  // namespace

void dropHidden(std::vector<PageFace>& faces) {
  Vec2f low{std::numeric_limits<float>::max(), std::numeric_limits<float>::max()}, high = -low;
  for (const PageFace& face : faces)
    for (const Vec3f& p : face.corners)
      low = {std::min(low.x, p.x), std::min(low.y, p.y)}, high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  const Vec2f size = high - low;
  if (!(size.x < mostPixels && size.y < mostPixels)) return;
  const int columns = int(size.x) + 1, rows = int(size.y) + 1;
  // Few faces on a large page take less time to search than the page to fill.
  if (size.x * size.y > std::max(mostPixels, 1024 * float(faces.size()))) return;
  const int band = std::clamp(int(mostPixels) / columns, 1, rows);

  // Faces that lie over one another hundreds of times are not all looked at, of large ones fewer.
  constexpr size_t most = 1 << 29;
  size_t left = std::min(64 * size_t(columns) * size_t(rows), most) + 512 * faces.size();
  std::vector<uint8_t> seen(faces.size());
  std::vector<uint32_t> maySee;  // in a band
  std::vector<float> nearest(size_t(columns) * size_t(band));
  for (int first = 0; first < rows; first += band) {
    const int end = std::min(first + band, rows);
    const auto rowOf = [&](int y) { return &nearest[size_t(y - first) * size_t(columns)]; };
    const auto moved = [&](PageFace face) {
      for (Vec3f& p : face.corners) p.x -= low.x, p.y -= low.y;
      return face;
    };
    std::ranges::fill(nearest, -std::numeric_limits<float>::infinity());
    // What lies behind those before it needs no second look.
    maySee.clear();
    for (size_t i = 0; i < faces.size(); ++i) {
      const PageFace face = moved(faces[i]);
      const PixelFace pixels(face);
      if (!pixels.hasArea()) continue;
      const float slope = pixels.slope();
      bool covers = false, any = false;
      pixels.forRows(first, end, columns, [&](int y, int from, int to) {
        covers = true;
        float* const row = rowOf(y);
        const float start = pixels.depthAt(from + 0.5, y + 0.5), change = pixels.change();
        for (int x = from; x < to; ++x) {
          const float depth = start + float(x - from) * change;
          any |= depth + slope >= row[x], row[x] = std::max(row[x], depth);
        }
        left -= std::min(left, size_t(to - from));
        return left > 0;
      });
      if (!seen[i] && (any || !covers || left == 0)) maySee.push_back(uint32_t(i));
    }
    for (const uint32_t i : maySee) {
      const PageFace face = moved(faces[i]);
      const PixelFace pixels(face);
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
