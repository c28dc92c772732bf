#include "geometry/shapes/region.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "base/arcs.h"
#include "base/batch_limits.h"
#include "base/room.h"
#include "base/vertex_arena.h"
#include "display/display_context.h"
#include "displaylist/element.h"
#include "displaylist/generic_pool.h"
#include "draw/draw_context.h"
#include "draw/placed_faces.h"
#include "draw/rdfx.h"
#include "draw/thinning.h"
#include "geometry/curves/flatness.h"
#include "geometry/shapes/export_path.h"
#include "geometry/shapes/far_parts.h"
#include "geometry/shapes/fringe.h"
#include "geometry/shapes/texture_frame.h"
#include "geometry/surfaces/edge_tree.h"
#include "geometry/surfaces/solids/ring_band.h"
#include "geometry/surfaces/surface_pass.h"

namespace {

constexpr size_t fringeBatch = 333;  // triangles that go on in one call

constexpr auto inOrder = [] {
  std::array<uint16_t, 3 * fringeBatch> indices{};
  for (size_t i = 0; i < indices.size(); ++i) indices[i] = uint16_t(i);
  return indices;
}();

// Of a piece that is an arc: its corners are those of a disc's rim. 0 for others.
uint32_t arcSteps(const RDDrawContext& context, const Region& region, const CurvePiece& piece) {
  if (piece.count() != 3 || piece.firstWeight < 0) return 0;
  const PieceArc arc(&region.weights[size_t(piece.firstWeight)]);
  if (!arc) return 0;
  const PointArray points = region.points.first(region.count).part(size_t(piece.firstPoint), 3);
  const Vec3f control[] = {to<float>(points[0]), to<float>(points[1]), to<float>(points[2])};
  const Placement& placement = context.placement;
  Ring ring = arc.ring(control);
  ring = {placement.toView(ring.centre), placement.rotation * ring.a, placement.rotation * ring.b};
  const double steps = cornersOfTurn(2 * projectedSize(context, ring)) * arc.sweep() / Ring::FullTurn;
  return uint32_t(std::clamp(std::ceil(steps - 0.01), 1.0, 1e9));
}

// As many steps as keep a curve within a fraction of a pixel.
uint32_t stepsOf(const RDDrawContext& context, const Region& region, const CurvePiece& piece) {
  if (const uint32_t steps = arcSteps(context, region, piece)) return steps;
  const RDRenderState& view = *context.renderState;
  const PointArray points = region.points.first(region.count).part(size_t(piece.firstPoint), piece.count());
  const auto at = [&](size_t i) { return context.placement.rotation * to<float>(points[i]); };
  const Vec3f first = at(0), last = at(points.size() - 1), chord = normalized(last - first);
  float bulge2 = 0;
  for (size_t i = 1; i + 1 < points.size(); ++i) {
    const Vec3f off = at(i) - first, across = off - chord * dot(off, chord);
    bulge2 = std::max(bulge2, dot(across, across));
  }
  float bulge = std::sqrt(bulge2) * view.pixelsPerUnit[0];
  if (view.def.perspective) {
    const float depth = -((first.z + last.z) / 2 + context.placement.originView.z);
    bulge *= view.def.distance / std::max(depth, view.def.near);
  }
  return bulge > 0 ? 1 + uint32_t(std::sqrt(std::min(2 * bulge, float(batchLimits::vertices)))) : 1;  // or no number
}

// On pages of millions of pixels there would be tens of thousands, each a triangle as long as the curve.
constexpr uint32_t longestFan = 1500;

// Beyond that a curve reaches far out of the view.
uint32_t mostSteps(const RDRenderState& view) {
  return std::min(1 + uint32_t(std::sqrt(2 * (float(view.viewport.w) + float(view.viewport.h)))), longestFan);
}

// Fills a region in view coordinates, in which its curves stay smooth however near one looks. Its points are placed
// once, so that triangles and fringes meet exactly.
class RegionFill {
 public:
  // `reachesFar`: floats would move what is seen of it.
  RegionFill(RDDrawContext& context, const Region& region, const TexturePlaneRecord* frame, bool reachesFar)
      : context_(context),
        region_(region),
        frame_(frame),
        placedFrame_(frame ? planeInView(context.placement, *frame) : TexturePlaneRecord()),
        normal_(normalInView(context.placement, region.normal)),
        clipped_(context.displayContext->clipPathMode()),
        memory_(context.drawMemory),
        points_(memory_->array<Vec3f>(region.count)) {
    region.points.first(region.count).visit([&](const auto* p) {
      const thinning::ToView<std::remove_cvref_t<decltype(*p)>> toView(context.placement);
      std::transform(p, p + region.count, points_, toView);
    });
    if (reachesFar && !clipped_) far_.emplace(*context.renderState);
  }

  void draw(bool edges, bool fill) {
    for (const TriFaceGroup& group : region_.groups)
      send(edges, fill, group.vertexCount(), group.part(points_), group.count, group.indices);
    const RDRenderState& view = *context_.renderState;
    Room<Vec3f, 3 * fringeBatch> corners;
    size_t count = 0;
    const auto flush = [&] {
      if (count) send(edges, fill, count, corners.data(), count, inOrder.data());
      count = 0;
    };
    const SurfaceView surface(context_, {}, 0);
    const auto isFlat = [&](const BezierSeg& part) {
      if (!context_.insideView && isOutsideView(view, {part.points, part.degree + 1})) return true;
      if (!region_.endsSurface) return isFlatInView(view, part);
      return surface.isStraight(part.degree, [&](size_t i) { return part.points[i]; }, {});
    };
    const auto steps = [&](const CurvePiece& piece) {
      const uint32_t n = region_.endsSurface ? 0 : arcSteps(context_, region_, piece);
      return n <= mostSteps(view) ? n : 0;
    };
    forEachFringeTriangle(region_,
                          {thinning::ToView<Vec3f>(context_.placement), isFlat, view.mostSplits(), steps,
                           region_.endsSurface ? halvingsOfSides(surface) : 0},
                          [&](const FringeTriangle& t) {
                            if (count == corners.size()) flush();
                            for (const Vec3f& p : t) corners[count++] = p;
                          });
    flush();
  }

 private:
  // The sides of a solid are as fine as the nearest of them has to be: what reaches a bit over their ends leaves no
  // gap.
  int halvingsOfSides(const SurfaceView& view) const {
    if (!view.perspective || (context_.insideView && !view.onlyCasts)) return 0;
    float nearest = 0, size2 = 0;
    if (const ElementRecord* const element = context_.element) {
      const Vec3f low = context_.placement.toView(element->rangeMin),
                  high = context_.placement.toView(element->rangeMax);
      nearest = (low.z + high.z + length(high - low)) / 2;
    }
    for (size_t i = 1; i < region_.count; ++i)
      size2 = std::max(size2, dot(points_[i] - *points_, points_[i] - *points_));
    int halvings = 0;  // each leaves a fourth of the bulge
    for (float bulge2 = size2 / view.squaredTolerance(nearest, 2); bulge2 > 1 && halvings < SurfaceView::stripHalvings;
         bulge2 /= 16)
      ++halvings;
    return halvings;
  }

  void send(bool edges, bool fill, size_t vertexCount, const Vec3f* positions, size_t n, const uint16_t* indices) {
    if (clipped_) {
      DisplayContext& display = *context_.displayContext;
      display.setPointArrays(vertexCount, positions, nullptr, nullptr, nullptr);
      display.setFacePlane(&region_.normal, frame_);
      return display.drawIndexedFaces(edges, fill, 3, n, indices);
    }
    if (!fill) return;
    if (far_ && positions != near_.data()) return sendNear(n, positions, indices);
    context_.fx->setTransformPoints(false);
    context_.fx->faces({.indexCount = n,
                        .indices = indices,
                        .vertexCount = vertexCount,
                        .positions = positions,
                        .constantNormal = &normal_,
                        .texData = frame_ ? &placedFrame_ : nullptr,
                        .texKind = frame_ ? TexKind::Mapping : TexKind::None});
  }

  // What lies near the view of each triangle.
  void sendNear(size_t n, const Vec3f* positions, const uint16_t* indices) {
    const auto flush = [&] {
      if (!near_.empty()) send(false, true, near_.size(), near_.data(), near_.size(), inOrder.data());
      near_.clear();
    };
    std::vector<Vec3f> part;
    for (size_t i = 0; i + 2 < n; i += 3) {
      part = {positions[indices[i]], positions[indices[i + 1]], positions[indices[i + 2]]};
      far_->cut(part, true);
      for (size_t k = 2; k < part.size(); ++k) {
        if (near_.size() == inOrder.size()) flush();
        near_.insert(near_.end(), {part[0], part[k - 1], part[k]});
      }
    }
    flush();
  }

  RDDrawContext& context_;
  const Region& region_;
  const TexturePlaneRecord* frame_;
  const TexturePlaneRecord placedFrame_;
  const Vec3f normal_;
  const bool clipped_;
  const DrawMemory memory_;
  Vec3f* const points_;
  std::optional<FarParts> far_;
  std::vector<Vec3f> near_;
};

// Quadratics, and cubics that are not rational. Those that fit into the view have the same corners wherever its border
// cuts them.
bool backEndDivides(const RDDrawContext& context, const Region& region) {
  const RDRenderState& view = *context.renderState;
  if (context.displayContext->clipPathMode() || (!context.insideView && view.def.perspective)) return false;
  const uint32_t most = context.insideView ? longestFan : mostSteps(view);
  return std::ranges::all_of(region.pieces, [&](const CurvePiece& piece) {
    if (piece.word & CurvePiece::Straight) return true;
    return (piece.count() < 4 || (piece.count() == 4 && piece.firstWeight < 0)) &&
           stepsOf(context, region, piece) <= most;
  });
}

void fillInSteps(RDDrawContext& context, const Region& region, const TexturePlaneRecord* frame) {
  RDFX& fx = *context.fx;
  const PointArray points = region.points.first(region.count);
  fx.setTransformPoints(true);
  for (const TriFaceGroup& group : region.groups)
    fx.faces({.indexCount = group.count,
              .indices = group.indices,
              .vertexCount = group.vertexCount(),
              .positions = group.part(region.points.xyz),
              .constantNormal = &region.normal,
              .texData = frame,
              .texKind = frame ? TexKind::Mapping : TexKind::None,
              .positions2d = group.part(region.points.xy)});
  Room<CurveSegment, 200> segments;
  size_t count = 0;
  const auto flush = [&] {
    if (count) fx.filledCurves({{segments.data(), count}, points, region.weights.data(), &region.normal, frame});
    count = 0;
  };
  for (const CurvePiece& piece : region.pieces) {
    if (piece.word & (CurvePiece::Straight | CurvePiece::OutlineOnly) || piece.count() < 3) continue;
    const bool inward = piece.word & CurvePiece::Inward;
    const uint32_t steps = stepsOf(context, region, piece);
    if (steps == 1 && !inward) continue;
    if (count == segments.size()) flush();
    const uint32_t weight = piece.firstWeight < 0 ? CurveSegment::Unweighted : uint32_t(piece.firstWeight);
    segments[count++] = {uint32_t(piece.firstPoint), weight, steps, piece.count() == 4, inward};
  }
  flush();
}

}  // namespace

void fillRegion(RDDrawContext& context, const Region& region, bool edges, bool fill) {
  const auto frame = fillFrame(context, region.normal, region.outline(), &region.frame);
  const bool reachesFar = FarParts::reach(context, region.points.first(region.count));
  if (!reachesFar && !region.endsSurface && backEndDivides(context, region))
    return fill ? fillInSteps(context, region, frame ? &*frame : nullptr) : void();
  RegionFill area(context, region, frame ? &*frame : nullptr, reachesFar);
  if (fill) area.draw(false, true);
  if (edges) area.draw(true, false);
}

void drawRegion(RDDrawContext& context, const Region& region, const FillDecision& decision) {
  const CurveChain outline = region.outline();
  if (context.fx->wanted().paths)
    return exportArea(context, outline, region.fill > 0, decision,
                      [&](bool edges, bool faces) { fillRegion(context, region, edges, faces); });
  drawFilledArea(
      context, decision, region.normal, [&] { drawCurveChain(context, outline); },
      [&](bool edges, bool faces) { fillRegion(context, region, edges, faces); });
}

void drawRegion(RDDrawContext& context, const Region& region) {
  if (region.endsSurface && context.renderState->wireframeDisplay) {  // the surface draws its outline
    if (surfacePass(context).cutEdges) fillRegion(context, region, true, false);
    return;
  }
  // A negative word fills in wireframe display only what is looked for.
  const int16_t fill = region.fill < 0 && !context.fx->wanted().places ? int16_t(0) : region.fill;
  if (const FillDecision decision = decideFill(context, fill, region.points.xy)) drawRegion(context, region, decision);
}

void turnOver(Region& region) {
  region.normal = -region.normal;
  Vec3f& v = region.frame.vAxis;
  if (const float squared = dot(v, v); squared > 0) region.frame.origin += v * (1 / squared);
  v = -v;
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
