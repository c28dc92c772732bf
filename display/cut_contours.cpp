#include "display/cut_contours.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "base/restore.h"
#include "display/visible_region.h"

namespace {

class ContourCutter {
 public:
  using Pieces = std::span<const VisibleRegion::Piece*>;

  ContourCutter(bool closed, const VisibleRegion& region, RegionTessellator& tessellator)
      : closed_(closed), region_(region), tessellator_(tessellator) {}

  // Adds what all pieces leave of the contours. Each of many is given only what lies near it.
  void cut(const ContourList& given, Pieces pieces) {
    constexpr size_t few = 16;
    if (given.empty()) return;
    if (pieces.size() <= few) {
      for (const VisibleRegion::Piece* piece : pieces) cut(given, *piece);
      return;
    }
    FloatBox all = pieces[0]->box;
    for (const VisibleRegion::Piece* piece : pieces) all.add(piece->box);
    const Vec3f size = all.max - all.min;
    const size_t axis = size.x > size.y ? 0 : 1;
    const auto middle = [axis](const VisibleRegion::Piece* p) { return p->box.min[axis] + p->box.max[axis]; };
    std::ranges::nth_element(pieces, pieces.begin() + ptrdiff_t(pieces.size() / 2), {}, middle);
    const Pieces low = pieces.first(pieces.size() / 2), high = pieces.subspan(low.size());
    float end = all.min[axis], begin = all.max[axis];
    for (const VisibleRegion::Piece* piece : low) end = std::max(end, piece->box.max[axis]);
    for (const VisibleRegion::Piece* piece : high) begin = std::min(begin, piece->box.min[axis]);
    Vec3f along;
    along[axis] = 1;
    const float beside = size[axis] * 1e-3f;  // their own planes make the cuts that are seen
    cut(inside(given, -along, -(end + beside)), low);
    cut(inside(given, along, begin - beside), high);
  }

  ContourList visible;

 private:
  ContourList inside(const ContourList& given, Vec3f normal, float offset) {
    tessellator_.takeContours(tessellator_.duplicateContours(given));
    return tessellator_.clipToPlane(closed_, normal, offset).front;
  }

  void cut(const ContourList& given, const VisibleRegion::Piece& piece) {
    tessellator_.takeContours(tessellator_.duplicateContours(given));
    ContourList& left = tessellator_.contours;
    region_.forEachPlane(piece, [&](int32_t, const ClipPlane& plane) {
      tessellator_.takeContours(tessellator_.clipToPlane(closed_, to<float>(plane.normal), float(plane.d)).front);
      return !left.empty();
    });
    if (left.empty()) return;
    if (!visible.empty()) left[0].flags |= ContourRecord::NewLoop;
    visible.append(std::span(&left[0], left.size()));
  }

  const bool closed_;
  const VisibleRegion& region_;
  RegionTessellator& tessellator_;
};

}  // namespace

ContourList cutContours(bool closed, const VisibleRegion& region, RegionTessellator& tessellator) {
  ContourList given = tessellator.contours;
  const AtExit putBack([&] { tessellator.takeContours(std::move(given)); });
  std::vector<const VisibleRegion::Piece*> pieces;
  region.visit({tessellator.boxMin, tessellator.boxMax},
               [&](const VisibleRegion::Piece& piece) { return pieces.push_back(&piece), true; });
  ContourCutter cutter(closed, region, tessellator);
  cutter.cut(given, pieces);
  return std::move(cutter.visible);
}
