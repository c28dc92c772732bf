#include "kernel/regions/build_region.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/make_room.h"
#include "kernel/regions/region_edges.h"
#include "kernel/regions/triangulator.h"

namespace {

constexpr uint32_t none = SweepLine::none;
using Step = RegionLoop::Step;

// Writes steps as line strings and curves. In a region each has points of its own, in a chain neighbours share one.
class PieceWriter {
 public:
  PieceWriter(const RegionEdges& edges, bool shared, std::vector<CurvePiece>& pieces, std::vector<Vec3f>& points,
              std::vector<float>& weights)
      : edges_(edges), shared_(shared), pieces_(pieces), points_(points), weights_(weights) {}

  // Returns the index of the point where the step begins.
  uint32_t straight(const Step& s) {
    if (!line_) begin(s, CurvePiece::Straight | (shared_ ? 0 : uint32_t(CurvePiece::OutlineOnly)));
    line_ = true;
    points_.push_back(edges_.point(edges_.endOf(s)));
    ++pieces_.back().word;
    return uint32_t(points_.size()) - 2;
  }

  uint32_t curve(const Step& s, const CurvePart& part) {
    begin(s, 0);
    line_ = false;
    const auto first = uint32_t(points_.size()) - 1;
    const ContourRecord& given = edges_.pieceOf(part);
    const WeightedCurve<Vec3d> curve = edges_.solidPart(part);
    for (size_t i = 1; i < curve.degree; ++i) points_.push_back(to<float>(curve.point(i)));
    points_.push_back(edges_.point(edges_.endOf(s)));
    pieces_.back().word += uint32_t(curve.degree);
    if (given.weights) {
      // Equal weights at both ends, if it has no longer those that were given.
      pieces_.back().firstWeight = int32_t(weights_.size());
      const bool whole = std::min(part.start, part.end) == 0 && std::max(part.start, part.end) == 1;
      const double first0 = curve.controls[0].weight, last = curve.controls[curve.degree].weight;
      double scale = whole ? 1 : 1 / first0;
      const double step = whole ? 1 : std::pow(first0 / last, 1 / double(curve.degree));
      for (size_t i = 0; i <= curve.degree; ++i, scale *= step)
        weights_.push_back(float(curve.controls[i].weight * scale));
    }
    return first;
  }

 private:
  void begin(const Step& s, uint32_t bits) {
    if (!shared_ || points_.empty()) points_.push_back(edges_.point(edges_.startOf(s)));
    pieces_.push_back({int32_t(points_.size()) - 1, -1, 1 | bits});
  }

  const RegionEdges& edges_;
  const bool shared_;
  bool line_ = false;  // the last piece is a line string
  std::vector<CurvePiece>& pieces_;
  std::vector<Vec3f>& points_;
  std::vector<float>& weights_;
};

class RegionBuilder {
 public:
  explicit RegionBuilder(const RegionOptions& options) : options_(options) {}

  BuiltRegion run(RegionTessellator& contours, bool keepCurves) {
    if (!edges_.collect(contours, options_.smoothing, keepCurves)) return {};
    const Inside inside = !options_.unite ? Inside::Odd : options_.solid ? Inside::Solid : Inside::United;
    std::optional<std::vector<RegionLoop>> loops;
    for (int round = 0; round < 20 && !loops && edges_.resolve(); ++round)
      loops = findLoops(edges_.arrangement(), inside);
    result_.isTangled = !loops;
    if (!loops) return std::move(result_);
    result_.plane = contours.plane;
    result_.hasSeams = std::ranges::any_of(edges_.arrangement().edges, [&](const ArrangedEdge& e) {
      return e.passes() % 2 == 0 && !edges_.isBridge(e) && !edges_.isLoose(e);
    });
    for (const std::span<RegionLoop> region : inOrder(*loops)) emitRegion(region);
    if (options_.leftovers) emitLeftovers();
    return std::move(result_);
  }
  // Whether all regions have their triangles.
  bool covered() const { return covered_; }

 private:
  // A corner of the rings that are triangulated.
  struct Corner {
    uint32_t output;  // among the points of the result
    uint32_t place;   // in the arrangement, or `none` for an apex
    uint32_t next;    // the place to which a straight side leads
  };

  // Loops begin with the point that was given first, and regions follow each other as their outer loops do.
  std::vector<std::span<RegionLoop>> inOrder(std::vector<RegionLoop>& loops) const {
    const auto given = [this](const Step& s) { return edges_.arrangement().given[edges_.startOf(s)]; };
    std::vector<std::span<RegionLoop>> regions;
    for (size_t first = 0, end; first < loops.size(); first = end) {
      for (end = first + 1; end < loops.size() && loops[end].hole;) ++end;
      regions.push_back({&loops[first], end - first});
    }
    for (RegionLoop& loop : loops) std::ranges::rotate(loop.steps, std::ranges::min_element(loop.steps, {}, given));
    std::ranges::stable_sort(regions, {}, [&](std::span<RegionLoop> region) { return given(region[0].steps[0]); });
    return regions;
  }

  void emitRegion(std::span<const RegionLoop> loops) {
    Triangulator triangulator(0);
    corners_.clear();
    for (const RegionLoop& loop : loops) {
      emitLoop(loop, triangulator);
      if (options_.triangles) triangulator.closeRing();
    }
    if (!options_.triangles) return;
    findTouching();
    std::vector<uint32_t> triangles;
    triangles.reserve(3 * corners_.size());
    triangulator.triangulate(triangles);
    covered_ = covered_ && triangulator.covered();
    for (size_t i = 0; i < triangles.size(); i += 3) {
      uint8_t sides = 0;
      for (size_t k = 0; k < 3; ++k) {
        const Corner &corner = corners_[triangles[i + k]], &next = corners_[triangles[i + (k + 1) % 3]];
        result_.triangles.push_back(corner.output);
        if (isSide(corner, next)) sides |= uint8_t(1 << k);
      }
      result_.outline.push_back(sides);
    }
  }

  // Where loops touch, a place has several corners, and the triangles name any of them.
  void findTouching() {
    cornerAt_.resize(edges_.arrangement().points.size());
    touching_.clear();
    for (const Corner& c : corners_)
      if (c.place != none && std::exchange(cornerAt_[c.place], uint8_t(1))) touching_.push_back({c.place, c.next});
    if (!touching_.empty())
      for (const Corner& c : corners_)
        if (c.next != none) touching_.push_back({c.place, c.next});
    std::ranges::sort(touching_);
    for (const Corner& c : corners_)
      if (c.place != none) cornerAt_[c.place] = 0;
  }
  bool isSide(const Corner& from, const Corner& to) const {
    if (from.place == none || to.place == none) return false;
    return from.next == to.place || std::ranges::binary_search(touching_, std::pair(from.place, to.place));
  }

  void emitLoop(const RegionLoop& loop, Triangulator& triangulator) {
    const size_t firstPiece = result_.pieces.size();
    makeRoom(result_.points, loop.steps.size() + 1);
    PieceWriter writer(edges_, false, result_.pieces, result_.points, result_.weights);
    const auto corner = [&](Vec2d at, uint32_t output, uint32_t place, uint32_t next) {
      if (!options_.triangles) return;
      triangulator.point(at.x, at.y, uint32_t(corners_.size()));
      corners_.push_back({output, place, next});
    };
    for (const Step& s : loop.steps) {
      const uint32_t place = edges_.startOf(s);
      const GridPoint from = edges_.arrangement().points[place], to = edges_.arrangement().points[edges_.endOf(s)];
      const Vec2d at{double(from.x), double(from.y)}, chord = Vec2d{double(to.x), double(to.y)} - at;
      if (edges_.isStraight(s)) {
        corner(at, writer.straight(s), place, edges_.endOf(s));
        continue;
      }
      const CurvePart part = edges_.curvePart(s);
      corner(at, writer.curve(s, part), place, none);
      const std::optional<Vec2d> apex = findApex(edges_.flatPart(part));
      const bool inward = apex && cross(chord, *apex - at) > 0;
      if (inward) result_.pieces.back().word |= CurvePiece::Inward;
      if (!inward && !options_.allApexes) continue;
      if (inward) corner(*apex, uint32_t(result_.points.size()), none, none);
      result_.points.push_back(apexPoint(part, apex.value_or(at + chord * 0.5)));
    }
    result_.pieces[firstPiece].word |= loop.hole ? CurvePiece::FurtherLoop : CurvePiece::NewRegion;
  }

  // On the tangent, which may leave the plane a little.
  Vec3f apexPoint(const CurvePart& part, Vec2d apex) const {
    const WeightedCurve<Vec3d> solid = edges_.solidPart(part);
    const PlaneCurve flat = edges_.flatPart(part);
    const Vec2d d = apex - flat.point(0);
    size_t i = 1;
    while (i < flat.degree && length(flat.point(i) - flat.point(0)) < 1e-3 * length(d)) ++i;
    const Vec2d leg = flat.point(i) - flat.point(0);
    const double t = dot(leg, leg) > 0 ? dot(d, leg) / dot(leg, leg) : 0;
    return to<float>(solid.point(0) + (solid.point(i) - solid.point(0)) * t);
  }

  // Lines that enclose nothing. Where two outlines run along each other there is nothing to be seen.
  void emitLeftovers() {
    const std::vector<ArrangedEdge>& edges = edges_.arrangement().edges;
    std::vector<uint32_t> left;
    for (uint32_t i = 0; i < edges.size(); ++i)
      if (edges_.isLoose(edges[i]) && (options_.unite ? edges[i].forth == edges[i].back : edges[i].passes() % 2 == 0))
        left.push_back(i);
    if (left.empty()) return;
    std::vector<uint32_t> edgesAt(edges_.arrangement().points.size());  // both numbers, where there are two
    std::vector<uint8_t> count(edgesAt.size());
    for (const uint32_t e : left)
      for (const uint32_t p : {edges[e].left, edges[e].right})
        edgesAt[p] ^= e, count[p] = uint8_t(std::min(count[p] + 1, 3));

    // From ends and forks first; what remains are rings.
    std::vector<bool> used(edges.size());
    for (const bool rings : {false, true})
      for (const uint32_t first : left)
        for (const bool forth : {true, false})
          if (Step s{first, forth}; !used[first] && (rings || count[edges_.startOf(s)] != 2)) {
            OutlineChain& chain = result_.leftovers.emplace_back();
            PieceWriter writer(edges_, true, chain.pieces, chain.points, chain.weights);
            while (!used[s.edge]) {
              used[s.edge] = true;
              edges_.isStraight(s) ? writer.straight(s) : writer.curve(s, edges_.curvePart(s));
              const uint32_t end = edges_.endOf(s);
              if (count[end] != 2) break;
              s.edge ^= edgesAt[end];
              s.forth = edges[s.edge].left == end;
            }
          }
  }

  const RegionOptions& options_;
  RegionEdges edges_;
  BuiltRegion result_;
  std::vector<Corner> corners_;
  std::vector<uint8_t> cornerAt_;                        // of each place
  std::vector<std::pair<uint32_t, uint32_t>> touching_;  // the sides of a region whose loops touch
  bool covered_ = true;
};

}  // namespace

void addLoops(RegionTessellator& to, const BuiltRegion& region) {
  const auto add = [&](const auto& outline) {
    for (const CurvePiece& piece : outline.pieces) {
      if (piece.word & CurvePiece::NewLoop) to.pendingFlags = ContourRecord::NewLoop;
      const size_t count = piece.count();
      to.addPolylineContours(piece.word & CurvePiece::Straight ? 1 : count - 1,
                             {count, &outline.points[size_t(piece.firstPoint)]},
                             piece.firstWeight < 0 ? nullptr : &outline.weights[size_t(piece.firstWeight)]);
    }
  };
  add(region);
  for (const OutlineChain& chain : region.leftovers) to.pendingFlags = ContourRecord::NewLoop, add(chain);
}

bool crossTooOften(const RegionTessellator& contours) {
  size_t sides = 0;
  const auto sidesOf = [](const ContourRecord& piece) { return piece.isCurve() ? size_t(1) : piece.count - 1; };
  for (const ContourRecord& piece : contours.contours) sides += sidesOf(piece);
  constexpr size_t many = size_t(1) << 13;
  if (sides < many) return false;
  const size_t step = sides < 8 * many ? 17 : 67;  // prime: sides of shapes that are alike take turns
  ContourList few;
  size_t next = 0;  // counted from the first side of the piece
  for (const ContourRecord& piece : contours.contours) {
    for (; next < sidesOf(piece); next += step) {
      few.append(piece);
      few.back().flags = ContourRecord::NewLoop;
      if (!piece.isCurve()) few.back().points += next, few.back().count = 2;
    }
    next -= sidesOf(piece);
  }
  RegionTessellator sample;
  sample.takeContours(std::move(few));
  sample.setPlane(contours.plane);
  RegionEdges edges;
  return edges.collect(sample, 0, false, step) && edges.areTangled();
}

BuiltRegion buildRegion(RegionTessellator& contours, const RegionOptions& options) {
  BuiltRegion region;
  if (contours.contours.empty() || !contours.fitPlane()) return region;
  region.isTangled = crossTooOften(contours);
  if (region.isTangled) return region;
  RegionBuilder builder(options);
  region = builder.run(contours, true);
  // Curves that nearly touch everywhere may defy their separation; as lines they always come out.
  return builder.covered() ? region : RegionBuilder(options).run(contours, false);
}
