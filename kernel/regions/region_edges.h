// What the contours of a region become on the grid: edges that do not cross, each knowing the piece it is a part of.
#pragma once

#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "kernel/regions/arrangement.h"
#include "kernel/regions/hulls.h"
#include "kernel/regions/loops.h"
#include "kernel/regions/region_tessellator.h"

// A part of a curve on the way along an edge.
struct CurvePart {
  uint32_t curve;
  double start, end;  // against the direction of the curve the greater one comes first
};

class RegionEdges {
 public:
  // The contours have their plane. False when they have no size. Line strings are smoothed by this distance; curves may
  // be taken as lines, and are where they cross too often. A sample says how many times as many contours it stands for.
  bool collect(RegionTessellator& contours, float smoothing, bool keepCurves, size_t times = 1);

  const Arrangement& arrangement() const { return arrangement_; }
  // Cuts the edges where they meet; once more when the first cuts have moved edges over others. False when they cross
  // too often.
  bool resolve();
  // Whether those that the sample stands for cross too often.
  bool areTangled() { return arrangement_.isTangled(times_); }
  Vec3f point(uint32_t place) const { return points_[place]; }
  // Whether the edge only closes a gap.
  bool isBridge(const ArrangedEdge& e) const { return e.source >= firstBridge_; }
  // Whether it was given, and the way back only closes it.
  bool isLoose(const ArrangedEdge& e) const { return !isBridge(e) && e.last >= firstBridge_; }

  uint32_t startOf(const RegionLoop::Step& s) const {
    return s.forth ? arrangement_.edges[s.edge].left : arrangement_.edges[s.edge].right;
  }
  uint32_t endOf(const RegionLoop::Step& s) const { return startOf({s.edge, !s.forth}); }
  bool isStraight(const RegionLoop::Step& s) const { return sources_[arrangement_.edges[s.edge].source].curve == none; }
  CurvePart curvePart(const RegionLoop::Step& s) const;

  // The control points of a part, those of a whole curve as they were given.
  const ContourRecord& pieceOf(const CurvePart& part) const { return *pieces_[part.curve]; }
  WeightedCurve<Vec3d> solidPart(const CurvePart& part) const;
  PlaneCurve flatPart(const CurvePart& part) const;

 private:
  static constexpr uint32_t none = SweepLine::none;
  static constexpr double reach = 1.4;  // of the tolerance, in squares of the grid

  // A straight edge between two given points, or the chord of a part of a curve.
  struct Source {
    uint32_t from, to;
    uint32_t curve = none;
    double start = 0, end = 1;
  };

  void setAxes(const RegionTessellator& contours);
  void addContours(float smoothing, bool keepCurves);
  size_t linesFor(const ContourRecord& piece) const;
  void addPoint(Vec3f p) { given_.push_back(p), flat_.push_back(flat(p)); }
  Vec2d flat(Vec3f p) const;
  bool isNear(uint32_t a, uint32_t b) const;
  bool separate();
  void locatePoints();
  double along(const Source& source, uint32_t place) const;

  const RegionTessellator* contours_ = nullptr;
  size_t times_ = 1;
  double scale_ = 1;
  Vec3d origin_, axis1_, axis2_;
  std::vector<Vec3f> given_;  // the points of all pieces, and on the grid
  std::vector<Vec2d> flat_;
  std::vector<Source> sources_, bridges_;  // at last the bridges stand behind the others
  uint32_t firstBridge_ = 0;
  std::vector<const ContourRecord*> pieces_;  // the curves
  std::vector<PlaneCurve> curves_;
  std::vector<StraightEdge> curveEnds_;
  Arrangement arrangement_;
  std::vector<Vec3f> points_;  // of the arrangement
};
