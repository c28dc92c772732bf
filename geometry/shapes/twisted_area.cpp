#include "geometry/shapes/twisted_area.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "displaylist/builder.h"
#include "geometry/surfaces/sweeps/swept_surf.h"
#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"
#include "kernel/splines/bezier_roots.h"

namespace {

// Two parts of an outline, of equally many pieces, that lie opposite each other.
using Rails = std::vector<ContourList>;

ContourList listOf(std::span<const ContourRecord> pieces) {
  ContourList list;
  list.append(pieces);
  return list;
}

ContourList reversed(ContourList list) {
  ContourList::reverse({list.begin(), list.end()});
  return list;
}

class Outline {
 public:
  explicit Outline(RegionTessellator& contours) : contours_(contours) { contours.computeBounds(); }

  Rails rails() {
    const ContourList& given = contours_.contours;
    if (std::ranges::any_of(given, &ContourRecord::flags)) return {};
    if (std::ranges::none_of(given, &ContourRecord::isCurve)) return ofPolygon();
    const auto alike = [&](size_t a, size_t b) {
      return given[a].kind == given[b].kind && given[a].count == given[b].count;
    };
    if (given.size() == 4 && alike(0, 2) && alike(1, 3))
      for (const size_t straight : {0, 1})
        if (given[straight].count == 2)
          return {listOf({&given[1 - straight], 1}), reversed(listOf({&given[3 - straight], 1}))};
    return ofCurves();
  }

 private:
  bool areApart(Vec3f a, Vec3f b) const { return dot(a - b, a - b) > contours_.tolerance; }

  // From the first corner to the one opposite, both ways round. Those of a quadrilateral are two of its sides.
  Rails ofPolygon() {
    std::vector<Vec3f> corners;
    for (const ContourRecord& piece : contours_.contours)
      for (const Vec3f p : std::span(piece.points, piece.count))
        if (corners.empty() || areApart(corners.back(), p)) corners.push_back(p);
    while (corners.size() > 1 && !areApart(corners.front(), corners.back())) corners.pop_back();
    const size_t n = corners.size(), count = n == 4 ? 2 : n / 2 + 1, last = n == 4 ? 3 : n / 2 * 2;
    if (n < 4) return {};
    std::vector<Vec3f> back(count);
    for (size_t i = 0; i < count; ++i) back[i] = corners[(last - i) % n];
    corners.resize(count);
    const ContourRecord first = contours_.line(corners), second = contours_.line(back);
    return {listOf({&first, 1}), listOf({&second, 1})};
  }

  Rails ofCurves() {
    makeRing();
    chooseDirections();
    std::ranges::rotate(ring_, ring_.begin() + ptrdiff_t(cutFarthest(-along_)));
    const size_t middle = cutFarthest(along_);
    if (middle == 0) return {};
    const std::span<const ContourRecord> all(ring_);
    const size_t count = std::max(middle, ring_.size() - middle);
    return {divided(all.first(middle), count), reversed(divided(all.subspan(middle), count))};
  }

  // The outline as a closed chain of segments that all have one degree.
  void makeRing() {
    degree_ = std::ranges::max(contours_.contours, {}, &ContourRecord::kind).kind;
    rational_ = std::ranges::any_of(contours_.contours, [](const ContourRecord& c) { return c.weights; });
    Vec3f end = contours_.contours.back().last();
    const auto addLine = [&](Vec3f from, Vec3f to) {
      const Vec3f ends[] = {from, to};
      if (areApart(from, to)) add({1, ends, nullptr});
    };
    for (const ContourRecord& piece : contours_.contours) {
      addLine(end, piece.first());
      if (piece.isCurve()) add(piece.segment());
      for (size_t i = 1; i < piece.count && !piece.isCurve(); ++i) addLine(piece.points[i - 1], piece.points[i]);
      end = piece.last();
    }
  }

  void add(const BezierSeg& segment) {
    ContourRecord piece = contours_.newContour(degree_ + 1, degree_, rational_);
    std::copy_n(segment.points, segment.degree + 1, piece.points);
    if (rational_ && segment.weights) std::copy_n(segment.weights, segment.degree + 1, piece.weights);
    if (rational_ && !segment.weights) std::fill_n(piece.weights, segment.degree + 1, 1.0f);
    for (size_t degree = segment.degree; degree < degree_; ++degree) {
      std::array<Vec3f, maxSplineDegree + 1> points;
      std::array<float, maxSplineDegree + 1> weights;
      BezierSeg{degree, piece.points, piece.weights}.elevateDegree(points.data(), weights.data());
      std::copy_n(points.begin(), degree + 2, piece.points);
      if (rational_) std::copy_n(weights.begin(), degree + 2, piece.weights);
    }
    ring_.push_back(piece);
  }

  // The outline is cut where it reaches farthest from its centre. Where two or four corners do, it is between two of
  // them: in the plane through the centre that is square to their side.
  void chooseDirections() {
    std::vector<Vec3f> corners;
    for (const ContourRecord& piece : ring_) corners.push_back(piece.first() - contours_.plane.origin);
    const auto reach = [](Vec3f p) { return dot(p, p); };
    const size_t most = std::min(corners.size(), size_t(4));
    std::ranges::partial_sort(corners, corners.begin() + ptrdiff_t(most), std::greater(), reach);
    const float farthest = reach(corners[0]), nearlyAs = farthest * 0.99996f * 0.99996f;
    along_ = corners[0];
    const size_t equal = most == 4 && reach(corners[3]) >= nearlyAs ? 4 : std::min(most, size_t(2));
    for (size_t i = 0; i < equal; ++i)
      for (size_t j = i + 1; j < equal; ++j) {
        const float angle = dot(corners[i], corners[j]);
        if (reach(corners[j]) < nearlyAs || angle < 1e-3f * farthest || angle >= nearlyAs) continue;
        along_ = corners[i] + corners[j], side_ = normalized(corners[j] - corners[i]);
      }
  }

  // Returns the segment that begins where the outline reaches farthest along a direction.
  size_t cutFarthest(Vec3f direction) {
    size_t segment = 0;
    float at = 0;
    std::optional<float> farthest;
    const auto consider = [&](size_t i, float t) {
      const float reach = dot(direction, ring_[i].segment().pointAt(t) - contours_.plane.origin);
      if (!farthest || reach > *farthest) farthest = reach, segment = i, at = t;
    };
    for (size_t i = 0; i < ring_.size(); ++i) {
      PlaneSides sides;
      if (!side_) consider(i, 0);
      if (side_)
        for (const float t : intersectPlane(ring_[i].segment(), *side_, dot(*side_, contours_.plane.origin), sides))
          consider(i, t);
    }
    if (at < 0.01f) return segment;
    if (at <= 0.99f) {
      const auto [first, second] = contours_.parts(ring_[segment], at);
      ring_[segment] = first;
      ring_.insert(ring_.begin() + ptrdiff_t(segment) + 1, second);
    }
    return (segment + 1) % ring_.size();
  }

  // The same curve in this many segments.
  ContourList divided(std::span<const ContourRecord> segments, size_t count) {
    ContourList list;
    for (size_t i = 0; i < segments.size(); ++i) {
      ContourRecord rest = segments[i];
      for (size_t parts = count * (i + 1) / segments.size() - count * i / segments.size(); parts > 1; --parts) {
        const auto [first, second] = contours_.parts(rest, 1 / float(parts));
        list.append(first), rest = second;
      }
      list.append(rest);
    }
    return list;
  }

  RegionTessellator& contours_;
  size_t degree_ = 1;
  bool rational_ = false;
  std::vector<ContourRecord> ring_;
  Vec3f along_;
  std::optional<Vec3f> side_;
};

}  // namespace

bool addTwistedArea(OpenElementState& builder) {
  RegionTessellator& contours = *builder.tessellator;
  return contours.nonPlanar && !crossTooOften(contours) && addRuledSurface(builder, Outline(contours).rails());
}
