// What is drawn in one draw in the order in which it came: lines and points as Kelvor lays them on the raster, a record
// for each segment of a thin line, each piece of a wide one, each point and character, and between them small faces.
// The shaders make two triangles of each, and pick its pixels by the rules of kelvor/raster.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <optional>
#include <span>
#include <tuple>
#include <vector>

#include "device/depth_grid.h"
#include "device/pile.h"
#include "device/view.h"
#include "draw/clip_areas.h"
#include "draw/painting_order.h"
#include "platform/gpu/families.h"

namespace device {

class FaceBatch;

// How lines are tested: by depth pixel by pixel, or along their middle for where they are seen, or hidden; or seen and
// behind a nearer line, or not behind one. `Middle` takes the pixels on their middle alone.
enum class LineTest : uint32_t { ByDepth, Seen, Hidden, Behind, Before, Middle };

class Strokes {
 public:
  // Bits of all flags; the upper half of a thin segment's has the number of its pixels.
  enum : uint32_t {
    AlongX = 1,
    Back = 2,
    Up = 4,
    Smooth = 8,
    Late = 16,
    Whole = 32,
    Hard = 64,
    Joint = 128,
    Line = 256,  // what a mask belongs to, in place of a character
    Darkens = 4096
  };

  struct Thin {
    static constexpr uint32_t kind = 0;
    float z, dz, m, dm;     // of the first pixel: the depth, the exact place across, and how they change
    int32_t along, across;  // its column and row, or the other way round
    uint32_t flags, error, slope, full;
    // From the highest of so many bits on; the length of a bit, and where the first pixel begins, in 256ths of one.
    uint32_t pattern, bits, scale, phase;
    uint32_t from, to;  // colours
  };
  struct Piece {
    static constexpr uint32_t kind = 1;
    float x[4], y[4], z[4], u[4];  // corners; the place in the pattern, in periods
    float middle[9];               // from, to, and the place before that a joint asks
    float width;
    uint32_t pattern, flags;  // from bit 8 on: whether a corner lies on the line's second side
    uint32_t from, to;
  };
  struct Disc {
    static constexpr uint32_t kind = 2;
    float x, y, z, size;  // the first column and row
    uint32_t flags, colour;
  };
  struct Face {
    static constexpr uint32_t kind = 3;
    float x[4], y[4], z[4];  // in view coordinates; the last corner of a triangle comes twice
    uint32_t colours[4];
  };
  // A character, or a part of a finished line: how much it covers of each of its pixels follows, a byte each.
  struct Mask {
    static constexpr uint32_t kind = 4;
    int32_t x, y, width, height;
    float z, dzdx, dzdy;            // of the first pixel: the depth, and how it changes
    uint32_t flags, colour, pitch;  // from row to row, in words
    float middle[6];                // of a line: from, to
  };

  bool empty() const { return order_.empty(); }
  size_t count() const { return order_.size(); }
  bool hasCharacters() const { return has_.characters; }
  bool hasFaces() const { return has_.faces; }
  bool hasLines() const { return has_.lines; }
  bool hasSoftSides() const { return has_.softLines || has_.characters; }
  // Between which depths all lines and characters lie; those that slope may lie anywhere.
  struct Depths {
    float far = std::numeric_limits<float>::max(), near = std::numeric_limits<float>::lowest();
    void add(const Depths& d) { far = std::min(far, d.far), near = std::max(near, d.near); }
    void add(float z, bool slopes) { slopes ? add(Depths{-1, 2}) : add(Depths{z, z}); }
    bool areOne() const { return near - far <= far * 0x1p-21f; }  // but for rounding
  };
  const Depths& depths() const { return has_.depths; }
  // Whether both are drawn alike, down to the last bit of their depths.
  bool areLike(const Strokes& other) const {
    const auto look = [](const Strokes& s) {
      return std::tuple(s.has_.alike, s.has_.characters, s.has_.faces, s.has_.areas, s.has_.softLines, s.has_.slopes);
    };
    return look(*this) == look(other);
  }
  void clear() {
    words_.clear(), order_.clear(), numbers_.clear(), has_ = {}, pile_.forget(), around_ = nowhere, measured_ = 0;
  }
  // Those that follow have this number of PaintingOrder, until flat parts of lines from one on get their own.
  void number(float number) { number_ = number; }
  void numberFlatParts(size_t first, const PaintingOrder& order);
  template <class Stroke>
  void add(const Stroke& stroke) {
    if (Stroke::kind != Piece::kind) pile_.forget();
    note(stroke);
    const size_t at = words_.size();
    words_.resize(at + sizeof stroke / sizeof words_[0]);
    std::memcpy(&words_[at], &stroke, sizeof stroke);
    order_.push_back(uint32_t(at) | Stroke::kind << 29), numbers_.push_back(number_);
  }
  void add(const Mask& mask, const uint8_t* weights) {
    add(mask);
    const size_t at = words_.size(), words = size_t(mask.pitch) * size_t(mask.height);
    words_.resize(at + words);
    std::memcpy(&words_[at], weights, words * sizeof words_[0]);
  }
  void add(const FaceBatch& faces, bool opaque);
  // Areas with their outlines, which would sink into them: all leave their depths last.
  void layAreas() { has_.areas = true; }
  // Some may slope, though none does in the part of the picture that is painted: that looks as in the whole.
  void lieInSpace() { has_.slopes = true; }
  // Leaves out what is not seen in a picture of this size.
  void add(const Piece& piece, Vec2<int32_t> picture) {
    if (piece.from != piece.to) pile_.forget();
    if (piece.from != piece.to || pile_.add(piece.x, piece.y, piece.from, picture)) add(piece);
  }

  // The pixels around all. `view` is that of the faces.
  gpu::Area place(const View& view);
  // Around those from one on.
  gpu::Area place(const View& view, size_t first) const;
  // No more than they can change.
  gpu::Area pixels(const View& view) const;
  // What came later, in the same view.
  void append(const Strokes& later);
  void add(const Strokes& others, size_t first, size_t end);
  std::span<const float> numbers() const { return numbers_; }  // of each
  // Those that follow each other with one number, as most of an element do.
  struct Run {
    float number;
    size_t first, end;
  };
  void addRuns(std::vector<Run>& runs) const;
  // Whether lines have several colours, which tell what of them comes first.
  bool differ() const;

  // What a step has of its strokes: all, the pixels that take the depth, soft edges, which leave it as it was, or
  // depths without colours.
  enum class Part : uint32_t { All, Deep, Soft, Depth };
  // Strokes of one kind have shaders of their own, to which it takes less time to tell what they need.
  enum class Alike : uint32_t { None, Solid, Thin, Pieces, Faces };
  struct Step {
    size_t from, to;  // in the plan's order
    Part part = Part::All;
    Alike alike = Alike::None;
    bool hides = true;    // what comes later behind it; else it leaves the depth as it was
    bool covers = false;  // nothing shows through, so there is nothing to blend
    bool apart = false;   // characters among lines, of which the depth test tells where they are seen
    bool wholly = false;  // without pixels of which a line covers a part
    bool operator==(const Step&) const = default;
  };
  struct Plan {
    std::vector<uint32_t> order;  // the strokes as they came, then some once more
    std::vector<Step> steps;
  };
  // What a draw asks of them.
  struct Task {
    LineTest test = LineTest::ByDepth;
    bool colours = true;        // else depths alone
    bool hides = true;          // they leave depths, in as many steps as it takes: marks can be made only once
    bool more = false;          // comes later, maybe behind them: it goes on under soft edges
    size_t loose = ~size_t(0);  // from this one on they may cross at different depths
    bool softEdges = true;      // else they are left out
    const ClipPlace* clip = nullptr;
  };
  // The steps in which some of them are drawn, so that soft edges lie over what is behind them and hide nothing.
  Plan plan(const Task& task, size_t first, size_t last, const View& view, Vec2<int32_t> picture) const;

  // The draw has their state, and where they are tested along their middle, the depth to test with at texture 0, in the
  // size of its targets, that of lines at texture 1, and perhaps that of painted ones at texture 2. From column
  // `pageEnd.x` and row `pageEnd.y` on nothing is painted. `view` is that of the faces, and `clip` where those lie that
  // hide them. Where `more` comes in the same picture, it may lie behind them.
  void draw(gpu::Device& device, const gpu::Draw& draw, LineTest test, bool more, const View& view,
            Vec2<int32_t> pageEnd, const ClipPlace& clip, bool softEdges = true);
  // All draws that this may need, the usual ones first.
  static void addFamilies(std::vector<gpu::DrawFamily>& all);

 private:
  void note(const Thin& t) {
    noteLine(t.pattern == ~0u ? Alike::Solid : Alike::Thin, t.flags & Smooth, t.z, t.dz != 0, t.from & t.to);
  }
  static bool isFlat(const Piece& p) { return p.z[0] == p.z[1] && p.z[0] == p.z[2] && p.z[0] == p.z[3]; }
  void note(const Piece& p) { noteLine(Alike::Pieces, p.flags & Smooth, p.z[0], !isFlat(p), p.from & p.to); }
  void note(const Disc& d) { noteLine(Alike::None, d.size > 1 && !(d.flags & Hard), d.z, false, d.colour); }
  void note(const Face&) { has_.faces = true; }
  void note(const Mask& m) {
    const bool slopes = m.dzdx != 0 || m.dzdy != 0;
    if (m.flags & Line) return noteLine(Alike::None, true, m.z, slopes, m.colour);
    has_.characters = true, has_.depths.add(m.z, slopes);
  }
  void noteLine(Alike kind, bool soft, float z, bool slopes, uint32_t colour) {
    if (order_.empty()) has_.alike = kind, has_.level = z;
    const auto isThin = [](Alike a) { return a == Alike::Solid || a == Alike::Thin; };
    if (kind != has_.alike) has_.alike = isThin(kind) && isThin(has_.alike) ? Alike::Thin : Alike::None;
    has_.lines = true, has_.softLines |= soft, has_.clear |= colour >> 24 != 255;
    has_.depths.add(z, slopes);
    has_.slopes |= slopes, has_.space |= slopes || z != has_.level;
  }

  // Puts them into the order of their numbers, so that soft edges lie over what is behind them and hide nothing. Lines
  // that slope may lie before and behind the same thing: returns where nothing else follows.
  size_t sort();
  // Of strokes that ask along their middle; returns how many come before them.
  size_t putFreeCharactersLast(std::vector<uint32_t>& strokes, const View& view, Vec2<int32_t> picture) const;
  // Whether it lies in no plane along the screen.
  bool slopes(uint32_t stroke) const;
  // Of those that do: the farthest come first.
  void sortByDepth(std::span<uint32_t> flat) const;
  void drawPortion(gpu::Device& device, gpu::Draw draw, const Task& task, const View& view, Vec2<int32_t> pageEnd,
                   size_t first, size_t last);
  bool isCharacter(uint32_t stroke) const {
    return stroke >> 29 == Mask::kind && !(recordOf<Mask>(stroke).flags & Line);
  }
  // Joints lie on those of their segments.
  bool hasMiddle(uint32_t stroke) const {
    return stroke >> 29 == Piece::kind ? !(recordOf<Piece>(stroke).flags & Joint) : !isCharacter(stroke);
  }
  static size_t placeOf(uint32_t stroke) { return stroke & 0x1FFFFFFF; }
  template <class Stroke>
  Stroke recordOf(uint32_t stroke) const {
    Stroke record;
    std::memcpy(&record, &words_[placeOf(stroke)], sizeof record);
    return record;
  }
  // What shows through hides what comes later behind it, and what comes after characters goes on under them anyway.
  bool maySwap(uint32_t stroke) const;
  // About how many pixels a face or a piece of a wide line covers; others cover few.
  uint64_t coverOf(uint32_t stroke, const View& view) const;
  Reach reachOf(uint32_t stroke, const View& view) const;
  // Its depths as seen from a plane with the slope of a character: so those of one string do not hide each other.
  Reach reachOver(const Mask& slope, uint32_t stroke, const View& view) const;

  static constexpr Reach nowhere{1e30f, 1e30f, -1e30f, -1e30f, 1, 0};
  Reach around_ = nowhere;               // those that were measured
  size_t measured_ = 0;                  // the first ones
  std::vector<uint32_t> words_, order_;  // the records, and for each one where it begins and its kind
  std::vector<float> numbers_;           // and that of the draw
  float number_ = 0;                     // of those that follow
  struct {
    bool characters = false, faces = false, areas = false, lines = false, softLines = false;
    bool clear = false;  // some lines let others show through
    Depths depths;
    bool space = false, slopes = false;  // not all lines lie at one level, or some at none
    float level = 0;
    Alike alike = Alike::None;
  } has_;
  Pile pile_;
};

}  // namespace device
