// The page of vector output in small cells, and which fill each of them shows.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <tuple>
#include <vector>

#include "base/vec.h"
#include "draw/page_piece.h"
#include "page/seen_faces.h"

class PageCells {
 public:
  static constexpr uint32_t none = ~uint32_t(0);
  static constexpr int32_t rim = 2;    // cells around that a viewer may fill, too, where something reaches into one
  static constexpr int32_t side = 64;  // of a tile, in cells
  static constexpr int32_t pitch = side + 2 * rim;
  static constexpr float beside = 0.01f;  // from the corner of a cell to the place that it shows

  struct Fill {
    PageFace face;
    uint32_t source;
    PagePiece piece = PagePiece::Solid;
    uint32_t turn = 0;  // of its element in the list
    bool isGlass() const { return piece == PagePiece::Glass; }
    bool isLine() const { return piece == PagePiece::Line; }
  };
  // What the page should show in a cell, and the fill that it got last.
  struct Cell {
    float depth = -PageBox::endless;
    uint32_t nearest = none, last = none;
    uint32_t sliver = none;  // the last narrow one behind the nearest, also where it lies beside the middle
  };
  // A part of the page whose cells stay in the caches.
  struct Tile {
    int32_t x = 0, y = 0;         // of its first cell
    std::vector<uint32_t> fills;  // that may reach into it or the cells around, in their order
    std::vector<uint32_t> thin;   // that do so, but reach the middle of no cell
    std::vector<Cell> cells;      // with those around; as a rule none before it is asked for again
    size_t painted = 0;           // fills that they showed the last time
    size_t paintedThin = 0;       // of the thin ones
    size_t crowd = 128;           // so many fills are worth a search for hidden ones
  };
  // Whether one lies on top of another in its plane, whichever the page got first.
  static bool liesOver(std::span<const Fill> fills, uint32_t i, uint32_t other) {
    const Fill &a = fills[i], &b = fills[other];
    return std::tuple(a.isLine(), a.turn, i) > std::tuple(b.isLine(), b.turn, other);
  }
  static size_t cellAt(int32_t column, int32_t row) { return size_t((row + rim) * pitch + column + rim); }

  // Of these the page gets what it has not got yet.
  void place(std::span<const Fill> fills);
  // The cells of a tile, with those around it, after all its fills that are shown. They hold until the next call.
  std::span<const Cell> cellsOf(Tile& tile, std::span<const Fill> fills);
  // Drops from a crowd what lies behind others, in all of its cells and around them.
  void dropHidden(Tile& tile, std::span<const Fill> fills, std::span<const Cell> cells) const;
  // Adds a fill to such cells.
  void paint(const Tile& tile, std::span<const Fill> fills, uint32_t which, std::span<Cell> cells) const;
  // A cell that shows a source, and how far behind it others of that source count there.
  struct Place {
    int32_t x;
    uint32_t source;
    float depth;
  };
  using Places = std::array<std::vector<Place>, size_t(pitch)>;  // in each row of a tile and around it
  // Around those of a fill's source that it lies in or beside.
  PageBox reachOf(const Tile& tile, std::span<const Fill> fills, uint32_t which, const Places& places) const;
  // The cells of a tile, and around it, that may have anything of this box.
  Rect cellsIn(const Tile& tile, const PageBox& box) const;
  // How near a fill comes there.
  float nearestIn(const Tile& tile, const PageFace& face) const;

  const PageBox& box() const { return all_; }
  // The middle of a cell, in pixels.
  Vec2f at(int32_t x, int32_t y) const { return Vec2f{float(x), float(y)} * size; }
  // Calls visit(tile) for each tile that a box meets.
  template <class Visit>
  void forTiles(const PageBox& box, Visit visit) {
    const Rect met = intersection(tilesOf(box), placed_);
    for (int32_t y = met.y; y < met.y + met.h; ++y)
      for (int32_t x = met.x; x < met.x + met.w; ++x)
        visit(tiles[size_t(y - placed_.y) * size_t(placed_.w) + size_t(x - placed_.x)]);
  }

  float size = 1;  // of a cell in pixels
  std::vector<Tile> tiles;

 private:
  struct Front;

  Rect tilesOf(const PageBox& box) const;
  PageFace inCells(const Tile& tile, PageFace face) const;
  // Of the fills that a tile has not shown yet those that may change it, in their order.
  std::span<const uint32_t> newFills(const Tile& tile, std::span<const Fill> fills);
  void makeTiles(const PageBox& all);
  // A narrow fill in the cells where it lies behind what is seen.
  void paintSliver(const Tile& tile, std::span<const Fill> fills, uint32_t which, std::span<Cell> cells,
                   Front& front) const;

  PageBox all_;             // around all fills
  Rect placed_;             // the tiles, counted from the corner of the page
  size_t count_ = 0;        // fills that it has got
  std::vector<Cell> once_;  // of a tile that is asked for the first time: as a rule it is the last, too
  std::vector<uint32_t> new_;
};
