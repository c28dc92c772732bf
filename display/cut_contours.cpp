#include "display/cut_contours.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>
#include <vector>

#include "base/restore.h"
#include "display/element_reach.h"
#include "display/point_set.h"
#include "display/visible_region.h"

namespace {

// A piece, and how far it reaches along some way.
struct Reach {
  const VisibleRegion::Piece* piece;
  float low = 0, high = 0;
};

class ContourCutter {
 public:
  ContourCutter(const RDDrawContext& context, bool closed, const VisibleRegion& region, RegionTessellator& tessellator)
      : context_(context),
        closed_(closed),
        region_(region),
        tessellator_(tessellator),
        tolerance_(roundingIn(context, {tessellator.boxMin, tessellator.boxMax})) {}

  // Adds what all pieces leave of the contours. Each of many is given only what lies near it.
  void cut(const ContourList& given, std::span<Reach> pieces) {
    constexpr size_t few = 16;
    if (given.empty()) return;
    if (pieces.size() <= few) {
      for (const Reach& reach : pieces) cut(given, *reach.piece);
      return;
    }
    const Vec2f along = spread(pieces);
    for (Reach& reach : pieces) {
      reach.low = INFINITY, reach.high = -INFINITY;
      for (const Vec2f corner : region_.cornersOf(*reach.piece))
        reach.low = std::min(reach.low, dot(along, corner)), reach.high = std::max(reach.high, dot(along, corner));
    }
    const auto half = pieces.begin() + ptrdiff_t(pieces.size() / 2);
    std::ranges::nth_element(pieces, half, {}, [](const Reach& r) { return r.low + r.high; });
    const std::span low(pieces.begin(), half), high(half, pieces.end());
    const float end = std::ranges::max(low, {}, &Reach::high).high, begin = std::ranges::min(high, {}, &Reach::low).low;
    const float size = std::ranges::max(high, {}, &Reach::high).high - std::ranges::min(low, {}, &Reach::low).low;
    const float beside = size * 1e-3f;  // their own planes make the cuts that are seen
    const Vec3f normal{along.x, along.y, 0};
    cut(inside(given, -normal, -(end + beside)), low);
    cut(inside(given, normal, begin - beside), high);
  }

  ContourList visible;

 private:
  // The way along which most of them follow each other.
  Vec2f spread(std::span<const Reach> pieces) const {
    const auto middle = [](const Reach& r) {
      const Vec3f sum = r.piece->box.min + r.piece->box.max;
      return Vec2d{sum.x, sum.y};
    };
    Vec2d mean;
    for (const Reach& reach : pieces) mean = mean + middle(reach) * (1 / double(pieces.size()));
    double xx = 0, xy = 0, yy = 0;
    for (const Reach& reach : pieces) {
      const Vec2d off = middle(reach) - mean;
      xx += off.x * off.x, xy += off.x * off.y, yy += off.y * off.y;
    }
    const double angle = std::atan2(2 * xy, xx - yy) / 2;
    return {float(std::cos(angle)), float(std::sin(angle))};
  }

  ContourList inside(const ContourList& given, Vec3f normal, float offset) {
    tessellator_.takeContours(given);
    tessellator_.keepFront(closed_, normal, offset);
    return std::move(tessellator_.contours);
  }

  void cut(const ContourList& given, const VisibleRegion::Piece& piece) {
    tessellator_.takeContours(given);
    ContourList& left = tessellator_.contours;
    region_.forEachPlane(piece, [&](int32_t, const ClipPlane& plane) {
      if (!plane.shared && !reachesBeyond(context_, plane, tolerance_)) return true;
      tessellator_.keepFront(closed_, to<float>(plane.normal), float(plane.d));
      return !left.empty();
    });
    if (left.empty()) return;
    if (!visible.empty()) left[0].flags |= ContourRecord::NewLoop;
    for (const ContourRecord& contour : left) visible.append(tessellator_.copy(contour));
  }

  const RDDrawContext& context_;
  const bool closed_;
  const VisibleRegion& region_;
  RegionTessellator& tessellator_;
  const double tolerance_;
};

}  // namespace

ContourList cutContours(const RDDrawContext& context, bool closed, const VisibleRegion& region,
                        RegionTessellator& tessellator) {
  ContourList given = tessellator.contours;
  const AtExit putBack([&] { tessellator.takeContours(std::move(given)); });
  std::vector<Reach> pieces;
  region.visit({tessellator.boxMin, tessellator.boxMax},
               [&](const VisibleRegion::Piece& piece) { return pieces.push_back({&piece}), true; });
  ContourCutter cutter(context, closed, region, tessellator);
  cutter.cut(given, pieces);
  return std::move(cutter.visible);
}
