// The page of vector output in small cells, and which fill each of them shows.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "base/vec.h"
#include "draw/projection.h"
#include "fx/seen_faces.h"

class PageCells {
 public:
  static constexpr uint32_t none = ~uint32_t(0);
  static constexpr int32_t rim = 2;  // cells around that a viewer may fill, too, where something reaches into one

  struct Fill {
    PageFace face;
    uint32_t source;
  };
  // What the page should show in a cell, and the fill that it got last.
  struct Cell {
    float depth = -PageBox::endless;
    uint32_t nearest = none, last = none;
  };
  // A part of the page whose cells stay in the caches, and the fills that may reach into it or the cells around.
  struct Tile {
    Rect box;      // in cells
    Vec2f middle;  // in pixels, as the way from there to the end of the cells around
    float reach;
    std::vector<uint32_t> fills;

    int32_t pitch() const { return box.w + 2 * rim; }
    size_t cellAt(int32_t x, int32_t y) const { return size_t((y + rim) * pitch() + x + rim); }
  };

  // Around all fills, of which only those of some sources are shown.
  PageCells(std::span<const Fill> fills, const std::function<bool(uint32_t)>& showsSource);

  // With the cells around it.
  void clear(const Tile& tile, std::vector<Cell>& cells) const;
  void paint(const Tile& tile, std::span<const uint32_t> fills, std::vector<Cell>& cells) const;

  // The middle of a cell, in pixels.
  Vec2f at(int32_t x, int32_t y) const { return Vec2f{float(x + box.x), float(y + box.y)} * size; }

  Rect box;        // in cells from the bottom left corner of the page
  float size = 1;  // of a cell in pixels
  std::vector<Tile> tiles;

 private:
  std::span<const Fill> fills_;
};
