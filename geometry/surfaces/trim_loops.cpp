#include "geometry/surfaces/trim_loops.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <tuple>
#include <utility>
#include <vector>

#include "kernel/regions/region_tessellator.h"
#include "kernel/splines/bezier_roots.h"

namespace {

constexpr float onBorder = 1e-4f;  // a trim that comes so near to the surface's border runs along it
constexpr float mostTurns = 4;     // of one loop around the surface

void move(ContourList::Loop pieces, size_t k, float by) {
  for (const ContourRecord& piece : pieces)
    for (Vec3f& p : std::span(piece.points, piece.count)) p[k] += by;
}

class TrimCloser {
 public:
  TrimCloser(RegionTessellator& trims, std::array<bool, 2> closed) : trims_(trims), closed_(closed) {
    trims.setPlane({});
  }

  void run() {
    ContourList given = std::exchange(trims_.contours, {});
    for (const ContourList::Loop pieces : given.loops()) {
      ContourList loop = joined(pieces);
      const Vec3f start = loop[0].first();
      const std::array<float, 2> turns{turnsBetween(start, loop.back().last(), 0),
                                       turnsBetween(start, loop.back().last(), 1)};
      if (std::fabs(turns[0]) + std::fabs(turns[1]) == 1) {
        const size_t k = turns[0] ? 0 : 1;
        around_[k].push_back(fromSeam(std::move(loop), k, turns[k]));
      } else {
        leadTo(loop, start);
        add(std::move(loop), 0);
      }
    }
    for (size_t k = 0; k < 2; ++k) addBands(k);
    trims_.takeContours(std::move(closedLoops_));
  }

 private:
  // Around the surface, from 0 to 1 along one direction.
  struct Around {
    ContourList pieces;
    bool leftAbove = false;  // what lies on its left has the higher values in the other direction
  };

  // How many periods lie between two points, at the most half a one left over.
  float turnsBetween(Vec3f from, Vec3f to, size_t k) const { return closed_[k] ? std::nearbyint(to[k] - from[k]) : 0; }

  void leadTo(ContourList& loop, Vec3f to) {
    const Vec3f from = loop.back().last(), gap = to - from;
    if (dot(gap, gap) > 4e-12f) loop.append(trims_.line(std::array{from, to}));
  }

  // Each piece in the period in which it goes on where the one before it ended.
  ContourList joined(ContourList::Loop pieces) {
    ContourList loop;
    for (ContourRecord& piece : pieces) {
      if (!loop.empty()) {
        for (size_t k = 0; k < 2; ++k) move({&piece, 1}, k, turnsBetween(piece.first(), loop.back().last(), k));
        leadTo(loop, piece.first());
      }
      piece.flags = 0;
      loop.append(piece);
    }
    return loop;
  }

  // Both sides of the place where a piece first comes to a value; false when it does not.
  bool cut(const ContourRecord& piece, size_t k, float at, ContourRecord& first, ContourRecord& second) {
    if (piece.isCurve()) {
      PlaneSides sides;
      const BezierParameters found =
          intersectPlane(piece.segment(), k == 0 ? Vec3f{1, 0, 0} : Vec3f{0, 1, 0}, at, sides);
      if (found.empty()) return false;
      std::tie(first, second) = trims_.parts(piece, found[0]);
      return true;
    }
    const std::span<const Vec3f> points(piece.points, piece.count);
    const auto next = std::ranges::find_if(points.subspan(1), [&](Vec3f p) { return p[k] >= at; });
    if (next == points.end()) return false;
    const Vec3f before = next[-1], middle = before + (*next - before) * ((at - before[k]) / ((*next)[k] - before[k]));
    std::vector<Vec3f> part(points.begin(), next);
    part.push_back(middle);
    first = trims_.line(part);
    part.assign(next, points.end());
    part.insert(part.begin(), middle);
    second = trims_.line(part);
    return true;
  }

  Around fromSeam(ContourList loop, size_t k, float turn) {
    if (turn < 0) ContourList::reverse({&loop[0], loop.size()});
    const float start = loop[0].first()[k], seam = std::ceil(start - onBorder);
    if (start < seam - onBorder) {
      ContourRecord first, second;
      size_t i = 0;
      while (i < loop.size() && !cut(loop[i], k, seam, first, second)) ++i;
      if (i < loop.size()) {
        ContourList behind = loop.cut(i);
        behind[0] = second;
        loop.append(first);
        move({&loop[0], loop.size()}, k, 1);
        leadTo(behind, loop[0].first());
        behind.append({&loop[0], loop.size()});
        loop = std::move(behind);
      }
    }
    move({&loop[0], loop.size()}, k, -seam);
    loop[0].points[0][k] = 0;
    Vec3f& end = loop.back().points[loop.back().count - 1];
    end[k] = 1;
    if (const float begin = loop[0].first()[1 - k]; std::fabs(end[1 - k] - begin) < 1e-6f) end[1 - k] = begin;
    return {std::move(loop), (turn > 0) == (k == 0)};
  }

  void addBands(size_t k) {
    std::vector<Around>& loops = around_[k];
    if (loops.empty()) return;
    const auto height = [k](const Around& a) { return a.pieces[0].first()[1 - k]; };
    std::ranges::sort(loops, {}, height);
    const bool above = loops[0].leftAbove;
    if (loops.size() % 2) {
      // The border of the surface is the other side.
      Vec3f line[2];
      line[1][k] = 1, line[0][1 - k] = line[1][1 - k] = above ? 1 : 0;
      Around border;
      border.pieces.append(trims_.line(line));
      loops.insert(above ? loops.end() : loops.begin(), std::move(border));
    } else if (closed_[1 - k] && !above) {
      move({&loops[0].pieces[0], loops[0].pieces.size()}, 1 - k, 1);
      std::ranges::rotate(loops, loops.begin() + 1);
    }
    for (size_t i = 0; i < loops.size(); i += 2) {
      ContourList band = std::move(loops[i].pieces);
      const ContourList::Loop back(&loops[i + 1].pieces[0], loops[i + 1].pieces.size());
      ContourList::reverse(back);
      leadTo(band, back[0].first());
      band.append(back);
      leadTo(band, band[0].first());
      add(std::move(band), 0);
    }
  }

  // Period by period, each part in its place on the surface.
  void add(ContourList loops, size_t k) {
    if (loops.empty()) return;
    if (k == 2) {
      for (const ContourList::Loop loop : loops.loops()) {
        for (ContourRecord& piece : loop) piece.flags = 0;
        loop[0].flags = ContourRecord::NewLoop;
        closedLoops_.append(loop);
      }
      return;
    }
    if (closed_[k]) {
      float low = loops[0].first()[k], high = low;
      for (const ContourRecord& piece : loops)
        for (const Vec3f p : std::span(piece.points, piece.count))
          low = std::min(low, p[k]), high = std::max(high, p[k]);
      float period = std::floor(low + onBorder);
      const float last = std::ceil(high - onBorder) - 1;
      for (; last - period <= mostTurns && period < last; ++period) {
        trims_.takeContours(std::move(loops));
        auto [rest, part] = trims_.clipToPlane(true, k == 0 ? Vec3f{1, 0, 0} : Vec3f{0, 1, 0}, period + 1);
        if (!part.empty()) move({&part[0], part.size()}, k, -period);
        add(std::move(part), k + 1);
        loops = std::move(rest);
      }
      if (!loops.empty() && last - period <= mostTurns) move({&loops[0], loops.size()}, k, -period);
    }
    add(std::move(loops), k + 1);
  }

  RegionTessellator& trims_;
  const std::array<bool, 2> closed_;
  std::array<std::vector<Around>, 2> around_;
  ContourList closedLoops_;
};

// Where all of them lie beside the surface they were given a period away; what almost reaches its border ends on it.
void fitIntoDomain(ContourList& contours) {
  Vec3f shift;
  for (size_t k = 0; k < 2; ++k) {
    float low = std::numeric_limits<float>::max(), high = -low;
    for (const ContourRecord& c : contours)
      for (const Vec3f p : std::span(c.points, c.count)) low = std::min(low, p[k]), high = std::max(high, p[k]);
    if (low > 1 - onBorder || high < onBorder) shift[k] = std::floor((low + high) / 2);
  }
  for (ContourRecord& c : contours)
    for (Vec3f& p : std::span(c.points, c.count)) {
      p -= shift;
      for (size_t k = 0; k < 2; ++k)
        if (const float border = std::round(p[k]); std::fabs(p[k] - border) < onBorder) p[k] = border;
    }
}

}  // namespace

void closeTrims(RegionTessellator& trims, std::array<bool, 2> closed) {
  TrimCloser(trims, closed).run();
  fitIntoDomain(trims.contours);
}
