#include "kernel/regions/build_region.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kernel/regions/loops.h"
#include "kernel/regions/region_tessellator.h"
#include "kernel/regions/triangulator.h"

namespace {

constexpr uint32_t none = SweepLine::none;

class RegionBuilder {
 public:
  RegionBuilder(RegionTessellator& contours, const RegionOptions& options) : contours_(contours), options_(options) {}

  BuiltRegion run() {
    result_.plane = contours_.plane;
    if (!setGrid()) return {};
    addContours();
    std::vector<uint32_t> places;
    arrangement_.placePoints(flat_, reach, places);
    for (uint32_t i = 0; i < sources_.size(); ++i)
      arrangement_.addEdge(places[sources_[i].from], places[sources_[i].to], i);
    // Edges that were moved to a point may cross others, which is rare; it ends, for edges only come together.
    std::optional<std::vector<RegionLoop>> loops;
    for (int round = 0; round < 20 && !loops; ++round)
      arrangement_.resolve(), loops = findLoops(arrangement_, options_.unite);
    if (!loops) return {};
    locatePoints();
    for (const std::span<RegionLoop> region : inOrder(*loops)) emitRegion(region);
    if (options_.leftovers) emitLeftovers();
    return std::move(result_);
  }

 private:
  // A straight edge between two given points.
  struct Source {
    uint32_t from, to;
  };
  // A corner of the rings that are triangulated.
  struct Corner {
    uint32_t output;  // among the points of the result
    uint32_t place;   // in the arrangement
    uint32_t next;    // the place to which a straight side leads
  };
  static constexpr double reach = 1.4;  // of the tolerance, in squares of the grid

  // The squares are a little smaller than the tolerance, and than what floats resolve at this distance from zero.
  bool setGrid() {
    contours_.computeBounds();
    if (!(contours_.tolerance >= std::numeric_limits<float>::min()) || !std::isfinite(contours_.tolerance))
      return false;
    float farthest = 0;
    for (size_t k = 0; k < 3; ++k)
      farthest = std::max({farthest, std::abs(contours_.boxMin[k]), std::abs(contours_.boxMax[k])});
    const double tolerance =
        std::max(std::sqrt(double(contours_.tolerance)), double(farthest) * std::numeric_limits<float>::epsilon());
    scale_ = reach / tolerance;
    origin_ = to<double>(contours_.contours[0].first());
    return true;
  }

  uint32_t addPoint(Vec3f p) {
    const Vec3d d = to<double>(p) - origin_;
    given_.push_back(p);
    flat_.push_back(
        {dot(to<double>(result_.plane.axis1), d) * scale_, dot(to<double>(result_.plane.axis2), d) * scale_});
    return uint32_t(given_.size()) - 1;
  }

  bool isNear(uint32_t a, uint32_t b) const {
    const Vec2d step = flat_[a] - flat_[b];
    return dot(step, step) <= 16 * reach * reach;
  }

  // The pieces of each loop, and then what closes its gaps. A loop also ends where it is back at its start and the next
  // piece begins elsewhere.
  void addContours() {
    std::vector<Source> bridges;
    uint32_t start = 0, last = none;
    for (const ContourRecord& piece : contours_.contours) {
      if (!std::all_of(piece.points, piece.points + piece.count, [](Vec3f p) { return isFinite(p); })) continue;
      const uint32_t first = uint32_t(given_.size());
      if (piece.isCurve())
        for (size_t i = 0; i <= 24; ++i) addPoint(piece.segment().pointAt(float(i) / 24));
      else
        for (const Vec3f p : std::span(piece.points, piece.count)) addPoint(p);
      for (uint32_t i = first + 1; i < given_.size(); ++i) sources_.push_back({i - 1, i});
      if (last == none || piece.flags & ContourRecord::LoopStart || (isNear(last, start) && !isNear(last, first))) {
        if (last != none) bridges.push_back({last, start});
        start = first;
      } else {
        bridges.push_back({last, first});
      }
      last = uint32_t(given_.size()) - 1;
    }
    if (last != none) bridges.push_back({last, start});
    firstBridge_ = uint32_t(sources_.size());
    sources_.insert(sources_.end(), bridges.begin(), bridges.end());
  }

  // Where edges cross, the point lies on one of them.
  void locatePoints() {
    points_.resize(arrangement_.points.size());
    for (uint32_t i = 0; i < points_.size(); ++i)
      if (arrangement_.given[i] != none) points_[i] = given_[arrangement_.given[i]];
    for (const ArrangedEdge& e : arrangement_.edges)
      for (const uint32_t p : {e.left, e.right})
        if (arrangement_.given[p] == none) points_[p] = onSource(sources_[e.source], arrangement_.points[p]);
  }

  Vec3f onSource(const Source& source, GridPoint p) const {
    const Vec2d from = flat_[source.from], along = flat_[source.to] - from;
    const double t = std::clamp(dot(Vec2d{double(p.x), double(p.y)} - from, along) / dot(along, along), 0.0, 1.0);
    const Vec3d a = to<double>(given_[source.from]), b = to<double>(given_[source.to]);
    return to<float>(a + (b - a) * t);
  }

  uint32_t startOf(const RegionLoop::Step& s) const {
    return s.forth ? arrangement_.edges[s.edge].left : arrangement_.edges[s.edge].right;
  }

  // Loops begin with the point that was given first, and regions follow each other as their outer loops do.
  std::vector<std::span<RegionLoop>> inOrder(std::vector<RegionLoop>& loops) const {
    const auto given = [this](const RegionLoop::Step& s) { return arrangement_.given[startOf(s)]; };
    std::vector<std::span<RegionLoop>> regions;
    for (size_t first = 0, end; first < loops.size(); first = end) {
      for (end = first + 1; end < loops.size() && loops[end].hole;) ++end;
      regions.push_back({&loops[first], end - first});
    }
    for (RegionLoop& loop : loops) std::ranges::rotate(loop.steps, std::ranges::min_element(loop.steps, {}, given));
    std::ranges::stable_sort(regions, {}, [&](std::span<RegionLoop> region) { return given(region[0].steps[0]); });
    return regions;
  }

  void emitRegion(std::span<RegionLoop> loops) {
    Triangulator triangulator(0);
    corners_.clear();
    for (const RegionLoop& loop : loops) {
      emitLoop(loop, triangulator);
      triangulator.closeRing();
    }
    std::vector<uint32_t> triangles;
    triangles.reserve(3 * corners_.size());
    triangulator.triangulate(triangles);
    for (size_t i = 0; i < triangles.size(); i += 3) {
      uint8_t sides = 0;
      for (size_t k = 0; k < 3; ++k) {
        const Corner &corner = corners_[triangles[i + k]], &next = corners_[triangles[i + (k + 1) % 3]];
        result_.triangles.push_back(corner.output);
        if (corner.next == next.place) sides |= uint8_t(1 << k);
      }
      result_.outline.push_back(sides);
    }
  }

  void emitLoop(const RegionLoop& loop, Triangulator& triangulator) {
    const auto first = uint32_t(result_.points.size());
    for (size_t i = 0; i < loop.steps.size(); ++i) {
      const uint32_t place = startOf(loop.steps[i]), next = startOf(loop.steps[(i + 1) % loop.steps.size()]);
      triangulator.point(arrangement_.points[place].x, arrangement_.points[place].y, uint32_t(corners_.size()));
      corners_.push_back({uint32_t(result_.points.size()), place, next});
      result_.points.push_back(points_[place]);
    }
    result_.points.push_back(Vec3f(result_.points[first]));
    result_.pieces.push_back({int32_t(first), -1,
                              uint32_t(result_.points.size() - first) | CurvePiece::Straight | CurvePiece::OutlineOnly |
                                  (loop.hole ? CurvePiece::FurtherLoop : CurvePiece::NewRegion)});
  }

  // Edges that were run along, but part nothing.
  void emitLeftovers() {
    std::vector<uint32_t> left;
    for (uint32_t i = 0; i < arrangement_.edges.size(); ++i) {
      const ArrangedEdge& e = arrangement_.edges[i];
      if (e.source < firstBridge_ && (options_.unite ? e.forth == e.back : e.passes() % 2 == 0)) left.push_back(i);
    }
    std::vector<uint32_t> edgesAt(left.empty() ? 0 : points_.size());  // the sum of their numbers, while there are two
    std::vector<uint8_t> count(edgesAt.size());
    for (const uint32_t e : left)
      for (const uint32_t p : {arrangement_.edges[e].left, arrangement_.edges[e].right})
        edgesAt[p] ^= e, count[p] = uint8_t(std::min(count[p] + 1, 3));

    // From ends and forks first; what remains are rings.
    std::vector<bool> used(left.empty() ? 0 : arrangement_.edges.size());
    const auto trace = [&](uint32_t e, uint32_t from) {
      OutlineChain chain;
      chain.points.push_back(points_[from]);
      while (!used[e]) {
        used[e] = true;
        from = arrangement_.edges[e].left == from ? arrangement_.edges[e].right : arrangement_.edges[e].left;
        chain.points.push_back(points_[from]);
        if (count[from] == 2) e ^= edgesAt[from];
      }
      chain.pieces.push_back({0, -1, uint32_t(chain.points.size()) | CurvePiece::Straight});
      result_.leftovers.push_back(std::move(chain));
    };
    for (const bool rings : {false, true})
      for (const uint32_t e : left)
        for (const uint32_t p : {arrangement_.edges[e].left, arrangement_.edges[e].right})
          if (!used[e] && (rings || count[p] != 2)) trace(e, p);
  }

  RegionTessellator& contours_;
  const RegionOptions& options_;
  BuiltRegion result_;

  double scale_ = 1;
  Vec3d origin_;
  std::vector<Vec3f> given_;  // the points of all pieces, and on the grid
  std::vector<Vec2d> flat_;
  std::vector<Source> sources_;
  uint32_t firstBridge_ = 0;  // from there on they close gaps
  Arrangement arrangement_;
  std::vector<Vec3f> points_;  // of the arrangement
  std::vector<Corner> corners_;
};

}  // namespace

BuiltRegion buildRegion(RegionTessellator& contours, const RegionOptions& options) {
  if (contours.contours.empty() || !contours.fitPlane()) return {};
  return RegionBuilder(contours, options).run();
}
