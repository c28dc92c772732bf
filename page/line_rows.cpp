#include "page/line_rows.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <new>

#include "draw/line_depths.h"
#include "draw/pixel_way.h"
#include "platform/crew.h"

LineRows::LineRows(const PageBox& box) : start_(box.low) {
  constexpr float most = 2048;  // pixels of the raster on each side: that of larger pages is coarser
  const Vec2f size = box.high - box.low;
  scale_ = std::min(1.0f, most / std::max({size.x, size.y, 1.0f}));
  const auto pixels = [=, this](float side) { return int(std::min(side * scale_, most)) + 2; };
  raster_ = {0, 0, pixels(size.x), pixels(size.y)};
  nearest_.assign(size_t(raster_.w) * size_t(raster_.h), {-INFINITY, 0});
}

// Strip by strip: of so few rows a core keeps the pixels at hand.
void LineRows::find() {
  constexpr int rows = 32;
  const int strips = (raster_.h + rows - 1) / rows;
  std::vector<std::vector<Part>> found(static_cast<size_t>(strips));
  std::atomic<bool> lacksMemory = false;
  share(strips, [&](int i) {
    const Rect strip{0, i * rows, raster_.w, std::min(rows, raster_.h - i * rows)};
    addTo(strip);
    try {
      findIn(strip, found[size_t(i)]);
    } catch (const std::bad_alloc&) { lacksMemory = true; }
  });
  if (lacksMemory) throw std::bad_alloc();
  for (const std::vector<Part>& some : found) parts_.insert(parts_.end(), some.begin(), some.end());
  std::ranges::sort(parts_, [](const Part& a, const Part& b) {
    return a.segment != b.segment ? a.segment < b.segment : a.from < b.from;
  });
  size_t count = 0;
  for (const Part& part : parts_)
    if (count && parts_[count - 1].goesOnIn(part))
      parts_[count - 1].join(part);
    else
      parts_[count++] = part;
  parts_.resize(count);
  std::erase_if(parts_, [](const Part& part) { return !part.goesBelow(); });
}

static bool meets(const Vec3f& a, const Vec3f& b, const Rect& strip) {
  return std::max(a.y, b.y) > float(strip.y - 1) && std::min(a.y, b.y) < float(strip.y + strip.h);
}

void LineRows::addTo(const Rect& strip) {
  Nearest* const plane = &nearest_[size_t(strip.y) * size_t(strip.w)];
  for (const Segment& s : segments_) {
    if (!meets(s.a, s.b, strip)) continue;
    const auto add = [plane, line = s.line, from = s.a.z, rise = s.b.z - s.a.z](size_t pixel, float share) {
      const float depth = from + rise * share;
      plane[pixel] = depth > plane[pixel].depth ? Nearest{depth, line} : plane[pixel];
    };
    PixelWay(s.a, s.b).forEachPixel(strip, add);
  }
}

// Of the many places where lines cross none are kept, unless they may go on in the next strip.
void LineRows::findIn(const Rect& strip, std::vector<Part>& found) const {
  const Nearest* const plane = &nearest_[size_t(strip.y) * size_t(strip.w)];
  const size_t second = size_t(strip.w), last = size_t(strip.w) * size_t(strip.h - 1);
  for (const Segment& s : segments_) {
    const PixelWay way(s.a, s.b);
    if (!meets(s.a, s.b, strip) || way.run == 0) continue;
    const auto number = uint32_t(&s - segments_.data());
    const float half = 0.5f / std::abs(way.run) + 0x1p-20f;  // neighbours overlap
    const auto add = [&, half](uint32_t over, size_t pixel, float share) {
      const bool isOpen = pixel < second || pixel >= last;
      const Part part{number, over, share - half, share + half, 1, std::min(share, 1 - share) < half, isOpen};
      if (!found.empty() && found.back().goesOnIn(part)) return found.back().join(part);
      if (!found.empty() && !found.back().isOpen && !found.back().goesBelow()) found.pop_back();
      found.push_back(part);
    };
    const auto look = [plane, &add, line = s.line, from = s.a.z, rise = s.b.z - s.a.z,
                       perPixel = way.perPixel(s.b.z - s.a.z)](size_t pixel, float share) {
      const Nearest over = plane[pixel];
      if (LineDepths::isNearer(over.depth, from + rise * share, perPixel) && over.line < line)
        add(over.line, pixel, share);
    };
    way.forEachPixel(strip, look);
  }
}

std::optional<uint32_t> LineRows::nearerAt(const Vec3f& place, float perPixel, uint32_t line) const {
  const Vec3f at = onRaster(place);
  const float x = at.x + PixelWay::half, y = at.y + PixelWay::half;
  if (!(x >= 0 && y >= 0 && x < float(raster_.w) && y < float(raster_.h))) return {};
  const Nearest& over = nearest_[size_t(y) * size_t(raster_.w) + size_t(x)];
  if (over.line >= line || !LineDepths::isNearer(over.depth, at.z, perPixel / scale_)) return {};
  return over.line;
}

std::span<const LineRows::Part> LineRows::of(size_t segment) const {
  return std::ranges::equal_range(parts_, segment, {}, &Part::segment);
}
