// Lines that wait until the faces of a picture are painted, and what of them is seen then: see draw/edge_rule.h. In
// sorted plans texts come by turns with them.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "base/vec.h"
#include "draw/line_depths.h"
#include "kelvor/clip_faces.h"
#include "kelvor/late_strokes.h"
#include "kelvor/late_texts.h"
#include "kelvor/raster/draw_state.h"
#include "kelvor/wide_pieces.h"

namespace kelvor {

// What the lines of a draw look like.
struct LineLook {
  KelvorDrawState state;
  uint32_t features = 0;  // of Ask
  int width = 1;
  uint32_t pattern = 0;  // 0: solid
  float patternScale = 1;
  ClipAreas::Area area;     // outside of which they do not show, or null
  bool asksPixels = false;  // each by its depth, where the middle of the line does not answer for all
  bool operator==(const LineLook&) const = default;
};

class LateLines {
 public:
  enum Kind : uint8_t {
    Strip = 1,      // its segments are joined; else it is a single one
    Closed = 2,     // and its last place is the first one
    GoesOn = 4,     // the pattern runs on from the line before
    Unseen = 8,     // it only lets the pattern run on
    Coloured = 16,  // a colour for each place
    Turns = 32,     // towards the eye or away within a pixel: the ends of each segment in space
    Stroke = 64,    // the middle of one of `strokes`, which is painted in its place
    Joined = 128,   // it ends where a line began that leads to the place behind all of its own
  };
  using Ends = SegmentEnds;
  struct Line {
    uint32_t first, count;  // places on the raster; their colours, or the ends of their segments, follow them
    uint32_t look, hidden;  // of what is seen, and of the rest
    uint8_t kind;
  };
  static constexpr uint32_t noLook = ~0u;

  bool empty() const { return lines.empty() && texts.empty(); }
  // Whether colours tell which of two lines comes first.
  bool differ() const;
  // Without the soft sides that a stroke has, too.
  int widthOf(const Line& l) const { return looks[l.look].width - (l.kind & Stroke ? 2 : 0); }
  // Whether a line is seen on both sides of another that lies along it.
  static bool isMuchWider(int width, int other) { return width >= 2 * std::max(other, 1); }
  // The first one from there on that is much wider than others; the number of all without one.
  size_t firstWide(size_t from) const;
  float layerOf(const Line& l) const { return looks[l.look].state.depthOffset; }
  bool nearestLayerIsLast() const;
  void clear() {
    lines.clear(), places.clear(), looks.clear(), strokes.clear(), texts.clear();
    shown = 0, crowd_ = fewest;
  }
  // Whether there are so many in a picture that it is time to look which of them matter: that takes some room itself.
  bool crowd(size_t pixels) const { return lines.size() >= std::max(crowd_, pixels / 4); }
  void letCrowd() { crowd_ = 2 * std::max(lines.size(), fewest); }
  // Forgets all but those for which stays(number) is true.
  template <class Stays>
  void keep(Stays stays) {
    size_t count = 0, room = 0, shownNow = 0, text = 0;
    for (size_t i = 0; i < lines.size(); ++i) {
      texts.renumber(text, i, count);
      if (!stays(i)) continue;
      Line l = lines[i];
      const size_t end = i + 1 < lines.size() ? lines[i + 1].first : places.size(), first = room;
      for (size_t at = l.first; at < end; ++at) places[room++] = places[at];
      if (l.kind & Stroke) strokes.renumber(uint32_t(i), uint32_t(count));
      l.first = uint32_t(first), lines[count++] = l, shownNow += i < shown;
    }
    texts.renumber(text, lines.size(), count);
    lines.resize(count), places.resize(room);
    shown = shownNow, crowd_ = count + std::max(count, fewest);
  }
  // A picture that was looked at has all that came so far.
  void noteShown() { shown = lines.size(), texts.noteShown(); }
  void useTarget(const RasterTarget& target) {
    for (LineLook& look : looks) look.state.target = target;
    texts.useTarget(target);
  }
  // The number of a look, for lines that are added.
  uint32_t use(const LineLook& look);
  // `colours` may be null. Lines without colours may have `ends`, one for each segment. `next`: what the end joins.
  void add(std::span<const Vec3f> at, const Vec3f* colours, uint32_t look, uint32_t hidden, uint8_t kind,
           std::span<const Ends> ends = {}, const Vec3f* next = nullptr);
  // Gets those of others, as far as their depths count: not what strokes cover, and no texts.
  void take(LateLines& others);
  // Their depths, as a picture has them: those of a line, and of all.
  void gather(const Line& l, LineDepths& depths) const;
  // Their numbers, when all depths are there.
  void number(uint32_t line, LineDepths& depths) const;
  void gatherAll(LineDepths& depths) const;
  // The part of an area in which those from one on lie.
  ClipRect partOf(const ClipRect& area, size_t first) const;
  std::span<const Vec3f> of(const Line& l) const { return {places.data() + l.first, l.count}; }
  // Where a segment lies in space, by which it is seen or hidden.
  Ends endsOf(const Line& l, size_t segment) const {
    const Vec3f* const at = places.data() + l.first + (l.kind & Turns ? l.count + 2 * segment : segment);
    return {at[0], at[1]};
  }
  // Where the way goes on from the end, or null.
  const Vec3f* nextOf(const Line& l) const {
    const size_t behind = l.count + (l.kind & Coloured ? l.count : 0) + (l.kind & Turns ? 2 * (l.count - 1) : 0);
    return l.kind & Closed ? &places[l.first + 1] : l.kind & Joined ? &places[l.first + behind] : nullptr;
  }
  const Vec3f* coloursOf(const Line& l) const {
    return l.kind & Coloured ? places.data() + l.first + l.count : nullptr;
  }

  std::vector<Line> lines;
  std::vector<Vec3f> places;
  std::vector<LineLook> looks;
  LateStrokes strokes;
  LateTexts texts;
  size_t shown = 0;  // the first of them, see noteShown

 private:
  // Calls f(from, to) for segments by whose depths others may be hidden.
  template <class F>
  void forEachCovering(const Line& l, F f) const;

  static constexpr size_t fewest = 1 << 19;  // take little room
  size_t crowd_ = fewest;
};

// The part of an area in which a thin segment is painted from one share of its way to another: its pixels are those of
// the whole one, wherever it is cut.
ClipRect areaOfPart(ClipRect area, const Vec3f& a, const Vec3f& b, float from, float to);

// The parts of lines that are seen, those behind other lines, and those between them.
class LineParts {
 public:
  // A place on a line: a share of the way from one of its points to the next.
  struct Spot {
    uint32_t segment;
    float share;
  };
  // Behind faces; behind a nearer line; nowhere near what is painted, or of a line that only lets its pattern run on.
  enum class Place : uint8_t { Hidden, Behind, Seen, Beside };
  static constexpr Place places[] = {Place::Hidden, Place::Behind, Place::Seen};  // in the order of painting
  struct Part {
    uint32_t line;
    Spot from, to;
    Place place;
    bool whole;
    bool far = false;  // see isFar
    // The part of an area in which it has pixels of a thin segment of its line.
    ClipRect within(const ClipRect& area, std::span<const Vec3f> at, uint32_t i) const {
      return areaOfPart(area, at[i], at[i + 1], i == from.segment ? from.share : 0, i == to.segment ? to.share : 1);
    }
  };

  void clear() { parts.clear(); }
  // Looks a line up in the depths of its target, and in those of the lines when there are any.
  // `painted`: the depths of lines that the picture has already.
  void find(const LateLines& all, uint32_t line, const LineDepths* lines = nullptr,
            const LineDepths* painted = nullptr);
  // Whether a line leads so far out of the picture that it has to be cut.
  static bool isFar(std::span<const Vec3f> line);
  // Calls f with the parts of each line.
  template <class F>
  void forEachLine(F f) const {
    for (auto at = parts.begin(); at != parts.end();) {
      const auto next = std::find_if(at, parts.end(), [=](const Part& p) { return p.line != at->line; });
      f(std::span(std::exchange(at, next), next));
    }
  }

  std::vector<Part> parts;

 private:
  // The pixels of a segment, one in each column or row that it crosses.
  struct Run {
    uint32_t segment;
    bool flat;       // one in each column
    int from, to;    // its columns or rows
    int first, way;  // that of the first pixel that is asked, and 1 or -1 to the next
    size_t begin;    // number of that pixel
  };
  void ask(const LateLines& all, uint32_t line, uint32_t segment, const LineDepths* lines, const LineDepths* painted);
  void askNeighbours(bool closed);
  void findCovered(size_t half);
  void hideBehindPainted();

  std::vector<Run> runs_;
  std::vector<uint8_t> asked_, covered_, painted_;  // pixel by pixel: by faces, by lines that wait, and by painted ones
  std::vector<Place> seen_;
  bool far_ = false;
};

}  // namespace kelvor
