// The contours that an element, a glyph or a trimmed surface collects, with their plane, and what is done to them piece
// by piece.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "base/point_array.h"
#include "base/vec.h"
#include "base/vertex_arena.h"
#include "kernel/regions/plane_fit.h"
#include "kernel/splines/bezier.h"

// A line string or one Bezier segment.
struct ContourRecord {
  enum Flag : uint16_t {
    NewLoop = 1,
    NewProfile = 16,  // of a sweep, or of a complex shape
    AfterGap = 32,    // does not begin where the piece before it ended
    LoopStart = NewLoop | NewProfile,
  };

  uint32_t count = 0;         // of points
  uint16_t kind = 1;          // the degree; 1: a line string of any length
  uint16_t flags = 0;         // of Flag
  bool arcMark = false;       // belongs to an arc
  uint32_t id = 0;            // the region, where loops are sorted by region
  Vec3f* points = nullptr;    // these arrays lie in the tessellator's memory
  Vec2f* points2d = nullptr;  // in the plane, once the contours are projected
  float* weights = nullptr;   // null: not rational

  bool isCurve() const { return kind > 1; }
  Vec3f first() const { return points[0]; }
  Vec3f last() const { return points[count - 1]; }
  // Of a curve.
  BezierSeg segment() const { return {kind, points, weights}; }
  // The other way round.
  void reverse();
  // Leaves the segment from the first to the last point.
  void makeChord();
};

// Pieces in the order in which they follow each other, loop after loop.
class ContourList {
 public:
  using Loop = std::span<ContourRecord>;

  bool empty() const { return pieces_.empty(); }
  size_t size() const { return pieces_.size(); }
  ContourRecord& operator[](size_t i) { return pieces_[i]; }
  const ContourRecord& operator[](size_t i) const { return pieces_[i]; }
  ContourRecord& back() { return pieces_.back(); }
  const ContourRecord& back() const { return pieces_.back(); }
  auto begin() { return pieces_.begin(); }
  auto end() { return pieces_.end(); }
  auto begin() const { return pieces_.begin(); }
  auto end() const { return pieces_.end(); }

  void clear() { pieces_.clear(); }
  void append(const ContourRecord& piece) {
    if (pieces_.empty()) pieces_.reserve(8);  // most have so few
    pieces_.push_back(piece);
  }
  void append(std::span<const ContourRecord> pieces) { pieces_.insert(end(), pieces.begin(), pieces.end()); }
  void insert(size_t position, const ContourRecord& piece) { pieces_.insert(begin() + ptrdiff_t(position), piece); }
  // Takes out all from this piece on.
  ContourList cut(size_t from);
  // The order of a loop's pieces and of their points; the first one keeps the loop's flags.
  static void reverse(Loop loop);

  // Each from a piece with a flag of LoopStart to the one before the next such piece.
  std::vector<Loop> loops();

 private:
  std::vector<ContourRecord> pieces_;
};

// An elliptic arc as the host gave it.
struct ArcRecord {
  Vec3d centre, xAxis, yAxis;
  double xRadius = 0, yRadius = 0, start = 0, sweep = 0;
};

class RegionTessellator {
 public:
  ContourList contours;
  ContourList altContours;                // strokes of a glyph that are not filled
  uint16_t pendingFlags = 0;              // of the next contour
  size_t loopCount = 0;                   // loops that were ended
  std::optional<ArcRecord> loopArc;       // the first arc of the latest loop that has one
  std::optional<ArcRecord> firstLoopArc;  // the same of the first loop

  // Of all contours, kept once they were asked for.
  Vec3f boxMin, boxMax;
  float tolerance = 0;  // a length, squared, that is nothing beside the box
  PlaneBasis plane;
  bool planeFitted = false, planar = false;
  bool nonPlanar = false;  // there is a plane, but the points stray from it

  // Begins a new set of contours and keeps the memory.
  void reset();

  // Room for n points, linked nowhere.
  ContourRecord newContour(size_t n, size_t kind, bool weighted);

  // Input in the element's floats. Of degree 1 the points are one line string, else a chain of Bezier segments that
  // share their ends; points that fill no segment are left out.
  void addPolylineContours(size_t degree, const PointArray& points, const float* weights = nullptr);
  // A line string that returns to its first point.
  void addClosedContour(const PointArray& points);

  // Whether the arc goes on where the one added just before in this loop ended, on the same ellipse; if not, it is
  // remembered in its place. What is added next belongs to an arc.
  bool continuesArc(const ArcRecord& arc);
  const ArcRecord& lastArc() const { return lastArc_; }
  // Gives the arc before a new sweep and drops its contours: the caller adds those of the whole arc.
  void extendArc(double sweep);
  void endLoop();

  void computeBounds();
  // Whether the contours lie in a plane. Asks once: whoever knows the plane calls setPlane.
  bool fitPlane();
  void setPlane(const PlaneBasis& basis) { plane = basis, planeFitted = planar = true, nonPlanar = false; }
  void projectContours();

  // Goes on with these contours: their box is found anew, the plane stays.
  void takeContours(ContourList list) { contours = std::move(list), bounded_ = false; }
  // With points of its own.
  ContourRecord copy(const ContourRecord& piece);
  ContourList duplicateContours(const ContourList& list);
  // A line string, and a curve cut at this parameter.
  ContourRecord line(std::span<const Vec3f> points, uint32_t id = 0);
  std::pair<ContourRecord, ContourRecord> parts(const ContourRecord& curve, float t);
  // Makes every curve a chain of plain cubics, within this squared distance.
  void reduceToCubics(float maximumError);

  // The contours on both sides of the plane dot(normal, p) = offset. Open, their pieces end at the plane; closed, each
  // side has closed loops. Where outer ones came before their holes they still do.
  struct Sides {
    ContourList front, back;
  };
  Sides clipToPlane(bool closed, Vec3f normal, float offset) { return clip(closed, normal, offset, true); }
  // Leaves those in front.
  void keepFront(bool closed, Vec3f normal, float offset) { takeContours(clip(closed, normal, offset, false).front); }
  // Whether all lies in front of it: then there is nothing to clip.
  bool liesBefore(Vec3f normal, float offset);
  // Sorts loops by their id, and each before those of its id that lie in it.
  void orderLoops(ContourList& list) const;
  // The same, and outer loops run counter-clockwise in the plane then, holes clockwise.
  void orientLoops();
  // The same for loops of built regions, of which each id has one: they are nested and sorted already.
  void orientRegions();
  // How each loop lies in the plane, and in the others.
  struct LoopPlace {
    size_t depth = 0;  // loops around it
    bool clockwise = false;
    // Against the way that orientLoops gives it.
    bool isTurned() const { return clockwise != (depth % 2 == 1); }
  };
  // With `crossing`, a loop that crosses another lies in that when its larger part does.
  std::vector<LoopPlace> placesOfLoops(ContourList& list, bool crossing = false) const;

  // Marks the pieces that begin elsewhere than the one before ended, and returns their number; at first also the pieces
  // that begin a new loop, if wanted.
  size_t joinOpenContours(bool detectLoops);

 private:
  void add(ContourRecord& contour);
  Sides clip(bool closed, Vec3f normal, float offset, bool withBack);
  void sortLoops(ContourList& list, bool orient) const;

  ArcRecord lastArc_;
  size_t arcContour_ = 0, lastArcEnd_ = 0;  // its contours
  size_t arcsInLoop_ = 0;
  bool pendingArcMark_ = false;  // the next contours are those of an arc
  bool bounded_ = false;
  VertexArena memory_;
};
