// The fills of vector output as they were sent: element after element. No such order is right for solids that reach
// through each other. Where a fill has covered one that is in front, that one is sent once more, as far as it is seen.
// Glass waits for all this: it comes last, and only where nothing is in front of it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/vec.h"
#include "draw/covered_picture.h"
#include "draw/render_state.h"
#include "fx/seen_faces.h"
#include "fx/seen_outline.h"

class FillOrder {
 public:
  struct Source {
    ExportLooks looks;
    int32_t id = 0;
    const ElementRecord* picture = nullptr;  // whose fills are one
    const ClipSetEntry* clipSet = nullptr;   // of the picture
    bool isGlass = false;
    bool operator==(const Source&) const = default;
  };

  // A convex polygon that the host has got, but for glass. Points are pixels of the page with their seenDepth.
  void add(const Source& source, std::span<const Vec3f> corners);
  // Pictures that are covered too early are returned.
  std::vector<CoveredPicture> sendCovered(const ExportCallbacks& host);
  // Forgets all fills.
  void sendGlass(const ExportCallbacks& host);
  size_t size() const { return fills_.size(); }
  // Forgets fills that the page neither shows nor should.
  void dropUnseen();
  void clear() { *this = {}; }

 private:
  struct Fill {
    PageFace face;
    uint32_t source;
  };
  // What the page should show in a cell, and the fill that it got last.
  struct Cell {
    float depth;
    uint32_t nearest, last;
  };
  // From the corner of the box.
  struct CellPlace {
    int32_t x, y;
  };
  // A part of the page whose cells stay in the caches, and the fills that may reach into it or the cells around.
  struct Tile {
    Rect box;      // in cells
    Vec2f middle;  // in pixels, as the way from there to the end of the cells around
    float reach;
    std::vector<uint32_t> fills;
  };
  // A fill that is to be sent in this box.
  struct Covered {
    uint32_t fill;
    PageBox box;
    std::vector<uint32_t> before;  // fills that may hide it there
  };

  bool hasColours() const;
  bool looksLike(uint32_t source, uint32_t other) const;
  std::vector<Tile> divide();
  void dropGround(Tile& tile) const;
  void paint(const Tile& tile, std::vector<Cell>& cells) const;
  CoveredPicture pictureOf(const Source& source, std::span<const CellPlace> seen) const;
  std::vector<Covered> findCovered(std::vector<CoveredPicture>& pictures);
  bool findBefore(std::vector<Covered>& covered) const;
  void sendSeen(std::span<const Covered> covered, const ExportCallbacks& host) const;

  std::vector<Source> sources_;
  std::vector<Fill> fills_;
  bool inOrder_ = false;  // what was covered too early has been sent

  // Of the page around all fills.
  Rect box_;        // in cells from its bottom left corner
  float cell_ = 1;  // in pixels
};
