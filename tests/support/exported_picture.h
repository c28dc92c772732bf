// What a view exports, drawn as a picture, and how pictures compare that were made in different ways.
#pragma once

#include <algorithm>
#include <cmath>

#include "tests/support/bound_view.h"
#include "tests/support/exported_path.h"

constexpr uint32_t paperColour = 0xFFFFFF;

// Pixels of `a` that are drawn, or free, although all around them are not in `b`.
inline int strays(const Picture& a, const Picture& b, bool freeToo = true) {
  int n = 0;
  for (int y = 1; y < a.height - 1; ++y)
    for (int x = 1; x < a.width - 1; ++x) {
      bool found = !freeToo && a.at(x, y) == paperColour;
      for (int j = -1; j <= 1; ++j)
        for (int i = -1; i <= 1; ++i) found |= (a.at(x, y) == paperColour) == (b.at(x + i, y + j) == paperColour);
      n += !found;
    }
  return n;
}

// Pixels of `a` whose colour is nowhere around in `b`.
inline int strayColours(const Picture& a, const Picture& b) {
  const auto isLike = [](uint32_t p, uint32_t q) {
    int most = 0;
    for (const int shift : {0, 8, 16}) most = std::max(most, std::abs(int(p >> shift & 255) - int(q >> shift & 255)));
    return most < 48;
  };
  int n = 0;
  for (int y = 2; y < a.height - 2; ++y)
    for (int x = 2; x < a.width - 2; ++x) {
      bool found = false;
      for (int i = 0; i < 25 && !found; ++i) found = isLike(a.at(x, y), b.at(x + i % 5 - 2, y + i / 5 - 2));
      n += !found;
    }
  return n;
}

// Areas in grey, if they are wanted, and lines in black, or all in its colours with the pictures. The view becomes a
// plot of the same size.
inline Picture exportedPicture(BoundView& view, bool withAreas = true, bool inColours = false) {
  static Picture* page;
  static uint32_t lineColour, areaColour;
  lineColour = 0, areaColour = 0x808080;
  Picture picture{int(view.size[0]), int(view.size[1]), {}};
  picture.pixels.assign(size_t(picture.width * picture.height), 0xFFFFFF);
  page = &picture;
  // The highest byte of a colour is its transparency.
  static constexpr auto put = [](int x, int y, uint32_t colour) {
    if (x < 0 || y < 0 || x >= page->width || y >= page->height) return;
    uint32_t& pixel = page->pixels[size_t((page->height - 1 - y) * page->width + x)];
    uint32_t mixed = 0;
    for (const int shift : {0, 8, 16})
      mixed |= ((pixel >> shift & 255) * (colour >> 24) + (colour >> shift & 255) * (255 - (colour >> 24))) / 255
               << shift;
    pixel = mixed;
  };
  // Half a pixel to the right and down, as windows have them, or lines beside a hatch cover other pixels of it.
  static constexpr auto placed = [](int32_t count, const uint8_t* ops, const float* p) {
    std::vector<std::vector<Vec2f>> loops = linesOfPath(count, ops, p);
    for (std::vector<Vec2f>& loop : loops)
      for (Vec2f& at : loop) at = at + Vec2f{0.5f, -0.5f};
    return loops;
  };
  const RDExportPath lines = [](int32_t count, const uint8_t* ops, const float* p, int32_t) {
    for (const std::vector<Vec2f>& line : placed(count, ops, p))
      for (size_t i = 1; i < line.size(); ++i) {
        const Vec2f step = line[i] - line[i - 1];
        const int steps = int(std::min(2 * length(step), 1e5f)) + 1;
        for (int k = 0; k <= steps; ++k) {
          const Vec2f at = line[i - 1] + step * (float(k) / float(steps));
          put(int(std::floor(at.x)), int(std::floor(at.y)), lineColour);
        }
      }
  };
  static constexpr auto fill = [](const std::vector<std::vector<Vec2f>>& loops) {
    for (int y = 0; y < page->height; ++y) {
      // Where the loops cross the middle of the row.
      std::vector<float> crossings;
      const float middle = float(y) + 0.5f;
      for (const std::vector<Vec2f>& loop : loops)
        for (size_t i = 0, j = loop.size() - 1; i < loop.size(); j = i++)
          if (const Vec2f a = loop[j], b = loop[i]; (a.y > middle) != (b.y > middle))
            crossings.push_back(a.x + (b.x - a.x) * (middle - a.y) / (b.y - a.y));
      std::ranges::sort(crossings);
      for (size_t i = 0; i + 1 < crossings.size(); i += 2)
        for (int x = int(std::ceil(std::max(crossings[i], 0.0f) - 0.5f));
             x < page->width && float(x) + 0.5f < crossings[i + 1]; ++x)
          put(x, y, areaColour);
    }
  };
  // What a step "h" closes is an area of its own.
  const RDExportPath areas = [](int32_t count, const uint8_t* ops, const float* p, int32_t) {
    for (const uint8_t *end = ops + count, *next; ops < end; ops = next) {
      next = std::find(ops, end, 'h');
      next += next < end;
      fill(placed(int32_t(next - ops), ops, p));
      for (const uint8_t* op = ops; op < next; ++op) p += *op == 'h' ? 0 : *op == 'c' ? 6 : 2;
    }
  };
  const RDExportSymbology keep = [](uint32_t l, uint32_t f, int32_t, uint32_t, int32_t, int32_t) {
    const auto shown = [](uint32_t c) { return (c & 255) << 16 | (c & 0xFF00FF00) | (c >> 16 & 255); };
    lineColour = shown(l), areaColour = shown(f);
  };
  const RDExportRaster place = [](const double* corner, const double*, int32_t x, int32_t y, int32_t w, int32_t h,
                                  uint32_t, const void* rows, double transparency, int32_t) {
    const uint32_t clear = uint32_t(transparency * 255 + 0.5) << 24;
    for (int32_t i = 0; i < w * h; ++i)
      if (const uint32_t pixel = static_cast<const uint32_t*>(rows)[(y + i / w) * page->width + x + i % w]; pixel >> 24)
        put(int(corner[0]) + i % w, int(corner[1]) - 1 - i / w, (pixel & 0xFFFFFF) | clear);
  };
  const int w = picture.width, h = picture.height;
  if (rd_assignPlot(view.view, w, h, 0, 0, 0, 0, 0, 0, 1, w, h, nullptr) != 0 ||
      rd_paintExportPlot2(
          view.view, 0, nullptr, nullptr,
          inColours ? keep : [](uint32_t, uint32_t, int32_t, uint32_t, int32_t, int32_t) {}, lines,
          withAreas ? areas : nullptr, lines, areas, nullptr, nullptr, inColours && withAreas ? place : nullptr) != 0)
    return {};
  return picture;
}
