#include "geometry/shapes/fill_planes.h"

#include <algorithm>
#include <array>
#include <vector>

#include "displaylist/display_list.h"
#include "draw/thinning.h"
#include "draw/view_record.h"
#include "geometry/curves/flatness.h"
#include "geometry/shapes/fringe.h"
#include "geometry/shapes/region.h"

namespace {

constexpr uint32_t filledGroup = 0x7FFFFFFE;  // before the groups of all clip sets

bool isBefore(const Vec3f& a, const Vec3f& b) { return a.x != b.x ? a.x < b.x : a.y != b.y ? a.y < b.y : a.z < b.z; }

struct Side {
  Vec3f from, to;  // in this order for both triangles beside it
  size_t triangle;
  Vec3f opposite;

  bool operator<(const Side& o) const { return from == o.from ? isBefore(to, o.to) : isBefore(from, o.from); }
  bool liesOn(const Side& o) const { return from == o.from && to == o.to; }
};

// Square to the line of sight and to a side, in view coordinates.
Vec3d across(const RDRenderState& state, const Vec3f& from, const Vec3f& to_) {
  const Vec3d a = to<double>(from), b = to<double>(to_);
  return state.def.perspective ? cross(a, b) : Vec3d{a.y - b.y, b.x - a.x, 0};
}

}  // namespace

PlaneSet* fillPlanes(RDView& view, const Region& region) {
  const RDRenderState& state = view.renderState;
  const RDDrawContext& context = view.drawContext;
  std::vector<Side> sides;
  size_t triangles = 0;
  const auto add = [&](const FringeTriangle& t) {
    if (!context.insideView && isOutsideView(state, t)) return;
    if (dot(across(state, t[0], t[1]), to<double>(t[2] - t[0])) == 0) return;  // seen from its edge
    for (size_t i = 0; i < 3; ++i) {
      const Vec3f &a = t[i], &b = t[(i + 1) % 3];
      const bool inOrder = isBefore(a, b);
      sides.push_back({inOrder ? a : b, inOrder ? b : a, triangles, t[(i + 2) % 3]});
    }
    ++triangles;
  };

  std::vector<Vec3f> placed(region.count);
  region.points.first(region.count).visit([&](const auto* p) {
    const thinning::ToView<std::remove_cvref_t<decltype(*p)>> toView(context.placement);
    std::transform(p, p + region.count, placed.begin(), toView);
  });
  for (const TriFaceGroup& group : region.groups) {
    const Vec3f* p = group.part(placed.data());
    for (size_t i = 0; i + 2 < group.count; i += 3)
      add({p[group.indices[i]], p[group.indices[i + 1]], p[group.indices[i + 2]]});
  }
  const auto isFlat = [&](const BezierSeg& part) {
    return (!context.insideView && isOutsideView(state, {part.points, part.degree + 1})) || isFlatInView(state, part);
  };
  forEachFringeTriangle(region,
                        {thinning::ToView<Vec3f>(context.placement), isFlat, context.renderState->mostSplits(),
                         [](const CurvePiece&) { return 0u; }},
                        add);

  // Sides that two triangles share lie within the area.
  std::vector<size_t> order(sides.size());
  for (size_t i = 0; i < order.size(); ++i) order[i] = i;
  std::ranges::sort(order, [&](size_t a, size_t b) { return sides[a] < sides[b]; });
  std::vector<bool> shared(sides.size());
  for (size_t i = 1; i < order.size(); ++i)
    if (sides[order[i - 1]].liesOn(sides[order[i]])) shared[order[i - 1]] = shared[order[i]] = true;

  const Mat3d toWorld = transposed(state.def.rows);
  PlaneSet* chain = nullptr;
  for (size_t i = 0; i < sides.size(); ++i) {
    const Side& side = sides[i];
    const Vec3d a = to<double>(side.from);
    Vec3d normal = across(state, side.from, side.to);
    if (dot(normal, to<double>(side.opposite) - a) < 0) normal = -normal;
    PlaneSet* plane = view.currentList->clips.fillPlanes.take();
    plane->point = toWorld * a + state.def.origin;
    plane->normal = normalized(toWorld * normal);
    plane->groupId = filledGroup;
    plane->pieceId = uint32_t(side.triangle);
    plane->attribute = shared[i];
    plane->next = std::exchange(chain, plane);
  }
  return chain;
}
