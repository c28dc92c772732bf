#include "geometry/shapes/region.h"

#include <algorithm>
#include <array>
#include <cfloat>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/generic_pool.h"
#include "draw/draw_context.h"
#include "draw/thinning.h"
#include "geometry/curves/flatness.h"
#include "geometry/curves/point_buffer.h"
#include "geometry/shapes/fringe.h"
#include "geometry/shapes/texture_frame.h"
#include "resources/symbology.h"

namespace {

constexpr size_t fringeBatch = 333;  // triangles that go on in one call

constexpr auto inOrder = [] {
  std::array<uint16_t, 3 * fringeBatch> indices{};
  for (size_t i = 0; i < indices.size(); ++i) indices[i] = uint16_t(i);
  return indices;
}();

// Fills a region in view coordinates, in which its curves stay smooth however near one looks. Its points are placed
// once, so that triangles and fringes meet exactly.
class RegionFill {
 public:
  RegionFill(RDDrawContext& context, const Region& region, const TexturePlaneRecord& frame)
      : context_(context),
        region_(region),
        frame_(frame),
        placedFrame_(placed(frame, context.placement)),
        normal_(normalized(context.placement.normalMatrix * region.normal)),
        clipped_(context.displayContext->clipPathMode()),
        points_(region.count) {
    region.points.first(region.count).visit([&](const auto* p) {
      std::transform(p, p + region_.count, points_.data(),
                     thinning::ToView<std::remove_cvref_t<decltype(*p)>>(context.placement));
    });
  }

  void draw(bool edges, bool fill) {
    for (const TriFaceGroup& group : region_.groups)
      send(edges, fill, group.vertexCount(), group.part(points_.data()), group.count, group.indices);
    const RDRenderState& view = *context_.renderState;
    std::array<Vec3f, 3 * fringeBatch> corners;
    size_t count = 0;
    const auto flush = [&] {
      if (count) send(edges, fill, count, corners.data(), count, inOrder.data());
      count = 0;
    };
    const auto isFlat = [&](const BezierSeg& part) {
      return (!context_.insideView && isOutsideView(view, {part.points, part.degree + 1})) || isFlatInView(view, part);
    };
    forEachFringeTriangle(region_, {thinning::ToView<Vec3f>(context_.placement), isFlat}, [&](const FringeTriangle& t) {
      if (count == corners.size()) flush();
      for (const Vec3f& p : t.corners) corners[count++] = p;
    });
    flush();
  }

 private:
  void send(bool edges, bool fill, size_t vertexCount, const Vec3f* positions, size_t n, const uint16_t* indices) {
    if (clipped_) {
      DisplayContext& display = *context_.displayContext;
      display.setPointArrays(vertexCount, positions, nullptr, nullptr, nullptr);
      display.setFacePlane(&region_.normal, &frame_.origin);
      return display.drawIndexedFaces(edges, fill, 3, n, indices);
    }
    if (!fill) return;
    context_.fx->setTransformPoints(0);
    context_.fx->faces({.indexCount = n,
                        .indices = indices,
                        .vertexCount = vertexCount,
                        .positions = positions,
                        .constantNormal = &normal_,
                        .texData = &placedFrame_,
                        .texKind = TexKind::Mapping});
  }

  RDDrawContext& context_;
  const Region& region_;
  const TexturePlaneRecord frame_, placedFrame_;
  const Vec3f normal_;
  const bool clipped_;
  PointBuffer<Vec3f> points_;
};

// With the edges that a clip cuts into the area. They are drawn under all of the fill and over it.
void fillRegion(RDDrawContext& context, const Region& region, bool edges, bool fill) {
  const GradientFill* gradient = fill && context.symbology ? context.symbology->fillWord : nullptr;
  RegionFill area(context, region, gradient ? gradientFrame(*gradient, region.normal, region.outline()) : region.frame);
  uint32_t& edgePass = context.displayContext->edgePass;
  if (!edges || edgePass != 3) return area.draw(edges, fill);
  edgePass = 1;
  area.draw(true, fill);
  context.fx->setEdgePass(2), edgePass = 2;
  area.draw(true, false);
}

}  // namespace

void drawRegion(RDDrawContext& context, const Region& region, const FillDecision& decision) {
  if (const bool bare = context.locate.mode & 0x4; bare || decision.triangles)
    return fillRegion(context, region, decision.triangles, bare);
  const CurveChain outline = region.outline();
  drawFilledArea(
      context, decision, [&] { drawCurveChain(context, outline); },
      [&] { fillRegion(context, region, decision.cutEdges, decision.fill); });
}

void drawRegion(RDDrawContext& context, const Region& region) {
  // A negative word fills in wireframe display only what is looked for.
  const int16_t fill = region.fill < 0 && !context.locate.mode ? int16_t(0) : region.fill;
  if (const FillDecision decision = decideFill(context, fill, region.points.xy)) drawRegion(context, region, decision);
}

Region copied(GenericPool& pool, const Region& region) {
  const auto span = [&](const auto& from) { return std::span(copied(pool, from.data(), from.size()), from.size()); };
  Region copy = region;
  copy.points = region.points.copy(pool, region.count);
  if (!region.weights.empty()) copy.weights = span(region.weights);
  if (!region.pieces.empty()) copy.pieces = span(region.pieces);
  if (!region.groups.empty()) copy.groups = span(region.groups);
  for (TriFaceGroup& group : copy.groups) group.indices = copied(pool, group.indices, group.count);
  copy.distances = nullptr;
  return copy;
}

void release(GenericPool& pool, const Region& region) {
  region.points.free(pool);
  pool.free(region.weights.data()), pool.free(region.pieces.data());
  for (const TriFaceGroup& group : region.groups) pool.free(group.indices);
  pool.free(region.groups.data());
}
