// What draws paint, in a form that can wait: items, and what the items of a draw have in common.
#pragma once

#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "base/function_ref.h"
#include "kelvor/glyph_masks.h"
#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/later_depths.h"
#include "kelvor/raster/line_pattern.h"
#include "kelvor/raster/mask.h"
#include "kelvor/raster/point.h"
#include "kelvor/raster/selection.h"
#include "kelvor/raster/shape.h"
#include "kelvor/settled_columns.h"
#include "kelvor/uneven_mask.h"
#include "kelvor/wide_pieces.h"

namespace kelvor {

struct Draw {
  KelvorDrawState state;
  Fill fills[3] = {}, wideFills[3] = {};  // by road; the second ones for many columns
  DrawLine step = nullptr, pairs = nullptr;
  DrawStrip strip = nullptr;  // of smoothed strips, or null
  DrawPoint point = nullptr;
  DrawMasks masks = nullptr;               // of characters
  const LittleRoutines* little = nullptr;  // null: each face is painted by itself
  DrawPatch patch = nullptr;               // of faces; null likewise
  DrawPieces pieces = nullptr;             // of wide lines; null likewise
  Disc disc;
  float pixelCost = 1;      // ns
  bool opaque = false;      // faces with a picture, of which every pixel hides what is below
  bool even = false;        // faces at one depth change all pixels that they cover by one rule, but for patterns
  bool keepsDepth = false;  // it writes none
  bool operator==(const Draw&) const = default;

  void setFills(const Features& features);
  // Those of a draw with the same features and target.
  void setFills(const Draw& like);
  void fill(const KelvorDrawState& part, Road road, const Shape& shape) const {
    const std::array<Corner, 4>& c = shape.corner;
    const bool wide = road == Road::Clipped || std::abs(c[0].x - c[1].x) + std::abs(c[0].x - c[2].x) > 64;
    (wide ? wideFills : fills)[int(road)](part, shape);
  }
};

// What else can happen to an area than that it is filled.
enum class Ground : uint8_t {
  Stays,
  Dark,         // planes beside it become black: the picture in one light
  Lit,          // and that is added
  Recoloured,   // pixels without depth that have the old colour get the new one
  SetAside,     // the depths go to another plane, and it looks as if nothing was drawn
  BroughtBack,  // with depth 0 where something was drawn on nothing
  PutBack,      // just as they were
  Shown         // a function is called with the parts that are painted
};

// An area of the planes that is filled: those that are named, the stencil with 0.
struct Clearing {
  ClipRect area;
  bool depth = false, stencil = false, colour = false;
  float emptyDepth = 0;
  uint32_t word = 0;
  float rgb[3] = {}, alpha = 0;  // for float targets
  Ground ground = Ground::Stays;
  ClipRect stays = {};   // what is not recoloured
  uint32_t oldWord = 0;  // its alpha does not count
  float oldRgb[3] = {};
  float* depthAside = nullptr;
  RasterTarget light = {};  // the planes of the picture in one light
  int doublings = 0;        // of that; then `rests` has what bytes do not hold of the sum, in 256 parts of a level
  uint32_t* rests = nullptr;
  const FunctionRef<void(const ClipRect&)>* show = nullptr;
};

enum class ItemKind : uint8_t {
  Flat,        // a face in one colour on the screen: places
  FlatDeep,    // the same of a perspective view
  Piece,       // of a wide line: its area and its corners
  Course,      // a whole strip of a wide line: places
  Outline,     // the same, closed
  Shape,       // a face that is ready
  Little,      // a small one, which is painted together with others
  Patch,       // close ones in one colour: the patch, and their corners
  Lines,       // thin lines in one colour: two places
  Strip,       // the same, joined: how it begins, and up to 64 places
  WholeStrip,  // all of such a strip: places
  Segment,     // of a dashed line or with colours of its own
  Point,
  Masks,  // of small characters that follow each other
  Glyph,  // any other one: its loops
  Clearing
};
// The head of an item, before its data.
struct Item {
  static constexpr size_t longestStrip = 64, mostMasks = 32;
  uint16_t draw;
  ItemKind kind;
  uint8_t count;  // of corners or places

  template <class T>
  const T* data() const {
    return reinterpret_cast<const T*>(this + 1);
  }
  template <class T>
  T* data() {
    return reinterpret_cast<T*>(this + 1);
  }
};

// Data of some items. A place on the raster takes three floats.
struct SegmentItem {
  float ends[2][6];  // place and colour
  LinePattern pattern;
  ClipRect area;  // in which it is painted
  bool strip;
};
struct PointItem {
  float at[3], rgb[3];
};
struct GlyphItem {
  GlyphLoops loops;
  GlyphPlace place;
  ClipRect box;  // of pixels, counted from this one on
  int column, row;
  float z, dzdx, dzdy;  // as in a Mask, for the first pixel of the box
  bool small;           // painted as its mask would be
  LineMiddle middle;    // on the raster
};
// Followed by its bands, its corners without what they do not need, and the footprint of a texture.
struct ShapeItem {
  uint8_t road, bands;
  bool clockwise, textured, coloured;
};
size_t sizeOf(const ShapeItem& head, int corners);
void write(std::byte* to, const ShapeItem& head, const Shape& shape, int corners);

// Paints pieces of wide lines, together where there is a routine for it: then they wait for one another.
class PiecePainter {
 public:
  // `area` bounds what the piece may paint.
  void add(const Draw& draw, const KelvorDrawState& state, std::span<const PieceCorner> corners, const ClipRect& area);
  // All pieces of a whole strip.
  void addStrip(const Draw& draw, const KelvorDrawState& state, std::span<const Vec3f> places, bool closed);
  // Comes before anything else is painted, and before the draw or its state changes.
  void finish(const Draw& draw, const KelvorDrawState& state) { paintWaiting(draw, state), settled_.forget(); }

 private:
  void paintWaiting(const Draw& draw, const KelvorDrawState& state);
  WidePieces line_;  // of the strip that is added
  WidePieces::Pieces pieces_;
  LinePieces waiting_;
  SettledColumns settled_;
};

// Paints characters that have no mask, a part at a time.
class GlyphPainter {
 public:
  void paint(const KelvorDrawState& state, const GlyphItem& glyph, FunctionRef<void(const Mask&)> part);

 private:
  static constexpr size_t partBytes = UnevenMask::mostBytes;
  GlyphArea area_;
  std::array<uint8_t, partBytes + 2 * Mask::beside> part_;
  UnevenMask uneven_;
};

// Paints items in the rows top .. end - 1.
class ItemPainter {
 public:
  // What thin lines add to `later` that wait for the faces is written after them, the rest stays there.
  ItemPainter(int top, int end, LaterDepths& later) : top_(top), end_(end), later_(later) {}
  ItemPainter(const ItemPainter&) = delete;
  ~ItemPainter() { finish(), begin(nullptr), clearGround(); }
  // The plane that gets these depths of what follows; null when that has not waited for the faces.
  void begin(float* depths) {
    float* const last = std::exchange(depths_, depths);
    if (!last || last == depths) return;
    finish();
    later_.write([=, from = state_.target.depth](float* at) -> float& { return last[at - from]; });
  }
  void paint(const Draw& draw, const Item& item);

 private:
  void use(const Draw& draw);
  void finish();  // small faces and pieces that wait
  void fill(const Draw& draw, Road road);
  void paintFlat(const Draw& draw, Road road, int corners);
  // Whether the shape hides all of a cleared area.
  bool hides(const Draw& draw, Road road, const Clearing& cleared) const;
  void clearGround();

  int top_, end_;
  LaterDepths& later_;
  float* depths_ = nullptr;
  RasterTarget target_;
  bool flat_ = true;                // some of these rows may have one depth that is not written
  std::optional<Clearing> ground_;  // waits for what comes next: below a picture it is left out
  const Draw* draw_ = nullptr;
  KelvorDrawState state_;
  Shape shape_;
  int waiting_ = 0;  // small faces of this draw
  const LittleFace* little_[LittleVertices::most];
  PiecePainter pieces_;
  SettledColumns settled_;  // by flat faces
  GlyphPainter glyphs_;
};

// Calls f with the ends of each segment of a solid line, and with how it goes on from those before.
template <class F>
void forEachSegment(std::span<const Vec3f> places, const LineJoint& start, bool smoothed, F f) {
  const auto corner = [](const Vec3f& p) { return Corner{p.x, p.y, p.z, {}, {}, {}}; };
  LinePattern solid;
  solid.setJoint(start);
  for (size_t i = 1; i < places.size(); ++i) {
    const Vec3f &from = places[i - 1], &to = places[i];
    f(corner(from), corner(to), solid);
    solid.pass({from.x, from.y}, {to.x, to.y}, smoothed);
  }
}

// How single items are painted.
void paintFace(const Draw& draw, const KelvorDrawState& state, Road road, Shape& shape, int corners);
void paintLine(const Draw& draw, const KelvorDrawState& state, Corner from, Corner to, bool strip,
               const LinePattern& pattern, const ClipRect& area);
// Thin lines without a pattern, in one colour: a strip, or a single segment.
void paintLines(const Draw& draw, const KelvorDrawState& state, std::span<const Vec3f> places, bool strip,
                const LineJoint& start);
void clear(const RasterTarget& target, const Clearing& clearing, int top, int end);
// Gives a corner the place of that of a piece.
inline void place(Corner& c, const PieceCorner& p) {
  c.x = p.place.x, c.y = p.place.y, c.z = p.place.z;
  c.texture[0] = p.u, c.texture[1] = p.v, c.texture[2] = 1;
}

}  // namespace kelvor
