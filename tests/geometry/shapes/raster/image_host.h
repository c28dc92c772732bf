// A host of images: it gives tiles whose texels say where they lie, in colours or as another format has them.
#pragma once

#include <algorithm>
#include <cstring>
#include <tuple>
#include <vector>

#include "tests/support/bound_view.h"

struct ImageHost {
  int32_t width = 1000, height = 600, tile = 256;
  bool flat = false;
  std::vector<std::tuple<int32_t, int32_t, int32_t>> asked;  // level, row, column
  static inline ImageHost* current = nullptr;

  ImageHost() {
    current = this;
    rd_defineImageTileCB(answer);
  }
  ~ImageHost() { rd_defineImageTileCB(nullptr); }
  ImageHost(const ImageHost&) = delete;
  ImageHost& operator=(const ImageHost&) = delete;

  // Of a texel: red grows with x, green with y.
  static uint32_t colour(int32_t x, int32_t y, int32_t level) {
    return uint32_t((x << level) & 255) << 16 | uint32_t((y << level) & 255) << 8 | 100;
  }
  int32_t size(int32_t whole, int32_t level, int32_t index) const {
    return std::min(tile, ((whole - 1) >> level) + 1 - index * tile);
  }
  void addTile(RDElement* e, RDMultiResImage* image, int32_t level, int32_t row, int32_t column) const {
    const int32_t w = size(width, level, column), h = size(height, level, row);
    std::vector<uint32_t> texels;
    for (int32_t y = 0; y < h; ++y)
      for (int32_t x = 0; x < w; ++x) texels.push_back(0xFF000000 | colour(column * tile + x, row * tile + y, level));
    rd_addImageTile(e, image, level, row, column, h, w * 4, w, h, reinterpret_cast<const uint8_t*>(texels.data()));
  }

  static RDElement* answer(RDView*, RDCache* cache, RDMultiResImage* image, int32_t level, int32_t row,
                           int32_t column) {
    current->asked.emplace_back(level, row, column);
    RDElement* const e = current->flat ? rd_beginElement2d(cache, 1, nullptr, 0) : rd_beginElement(cache, 1, nullptr);
    current->addTile(e, image, level, row, column);
    return rd_endElement(e) ? e : nullptr;
  }
};

// A plot of one tile, in which x and y are pixels, y down.
struct PlotView : BoundView {
  PlotView(int width, int height) : BoundView(width, height) {
    const float paper[] = {1, 1, 1};
    rd_assignPlot(view, width, height, 0, 0, 0, 0, 0, 0, 1, width, height, paper);
  }
  // Keeps an image in the list of the view, as hosts do for a plot.
  int32_t capture(RDMultiResImage* image) {
    rdi_beginPaintCapture(view);
    const int32_t answer = rdi_getVisibleTiles(view, image, 0, nullptr);
    rdi_endPaint(view);
    return answer;
  }
  Picture paint() {
    rd_plotTile(view, 0, nullptr, nullptr);
    Picture picture;
    picture.width = int(size[0]), picture.height = int(size[1]);
    picture.pixels.resize(size_t(picture.width) * picture.height);
    rd_readPixels(view, 8, 0, 0, 1, picture.width * 4, picture.width, picture.height, 1, picture.pixels.data());
    return picture;
  }
};
