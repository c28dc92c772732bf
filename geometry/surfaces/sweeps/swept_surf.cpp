#include "geometry/surfaces/sweeps/swept_surf.h"

#include <algorithm>
#include <array>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/cache.h"
#include "displaylist/generic_pool.h"
#include "draw/draw_context.h"
#include "draw/project.h"
#include "draw/rdfx.h"
#include "geometry/shapes/complex_shape.h"
#include "geometry/surfaces/sweeps/sweep_pieces.h"
#include "geometry/surfaces/texture_rows.h"
#include "paint/ranges.h"

namespace {

// Whether an area is seen from where its normal points to.
bool isSeen(const RDDrawContext& context, const Region& area) {
  if (area.count == 0) return false;
  const Placement& placement = context.placement;
  const Vec3f normal = placement.normalMatrix * area.normal * (isMirrored(context) ? -1.0f : 1.0f);
  const Vec3f corner = placement.toView(to<float>(area.points.first(1)[0]));
  return context.renderState->def.perspective ? dot(normal, corner) < 0 : normal.z > 0;
}

// Vector output has no depths that hide the far side of a solid.
bool hidesItsBack(RDDrawContext& context) {
  if (!context.fx->wanted().paths || context.displayContext->clipPathMode() || context.edge.hiddenWidth) return false;
  if (!(extentOf(*context.element, context).along[0].low > context.renderState->def.near)) return false;  // cut open
  return !lookOf(context, Role::Area).transparent;
}

}  // namespace

void SweptSurf::draw(RDDrawContext& context) {
  if (isPartBeside({pointCount, points}, context)) return;
  spreadTexture(context);
  SurfaceBudget budget(context);
  const bool faces = !context.renderState->wireframeDisplay;
  const bool capped = cap && (faces || context.displayContext->clipPathMode());
  const bool solid = faces && (cap || closed) && hidesItsBack(context);
  const auto isShown = [&](bool last) {
    if (!solid || !cap) return capped;
    const DrawMemory memory(context.drawMemory);
    return isSeen(context, capArea(last, *memory));
  };
  const bool shown[] = {isShown(false), isShown(true)};
  // Dashes of both the cap and the surface would fill each other's gaps.
  const bool once = solid || (faces && context.edge.style);
  const auto isOutlined = [&](bool last) { return once && outlined[last] && (shown[last] || !cap); };
  {
    const AtExit whole([&] { context.fx->setSolid(false); });
    context.fx->setSolid(solid);
    for (const Piece& piece : pieces) {
      SurfaceNet net = piece.net;
      if (isOutlined(false) && piece.ring == 0) net.elsewhere[1][0] = true;
      if (isOutlined(true) && piece.ring == pieces.back().ring) net.elsewhere[1][1] = true;
      drawSurface(context, net, budget);
    }
  }
  for (const bool last : {false, true}) {
    if (!shown[last]) continue;
    const DrawMemory memory(context.drawMemory);
    const Region area = capArea(last, *memory);
    const AtExit end([&] { context.fx->setSideFlag(false); });
    context.fx->setSideFlag(last != capFacesPath);
    if (area.count) drawRegion(context, area);
  }
}

// One of the areas that close the ends, which faces outwards. The last one has the points that the pieces have there,
// or none where the sweep has shrunk to nothing.
Region SweptSurf::capArea(bool last, VertexArena& memory) const {
  Region area = cap->region;
  if (last) {
    const Mat3d& m = toEnd.linear;
    const Mat3d normals{{cross(m[1], m[2]), cross(m[2], m[0]), cross(m[0], m[1])}};
    const double volume = dot(m[0], normals[0]);
    if (volume == 0) return {};
    const auto square = [&](Vec3f v, double scale) { return to<float>(normals * to<double>(v) * scale); };

    Vec3f* const moved = memory.array<Vec3f>(area.count);
    for (size_t i = 0; i < area.count; ++i) moved[i] = toEnd(to<float>(area.points.first(area.count)[i]));
    area.points = {moved, nullptr};
    area.normal = normalized(square(area.normal, 1));
    const TexturePlaneRecord& frame = area.frame;
    area.frame = {toEnd(frame.origin), square(frame.uAxis, 1 / volume), square(frame.vAxis, 1 / volume)};
    area.distances = nullptr;
  }
  if (last != capFacesPath) turnOver(area);
  return area;
}

// Textures run from 0 to 1 over all pieces side by side, and over all that follow each other along the sweep.
void SweptSurf::spreadTexture(const RDDrawContext& context) {
  if (textures || !context.fillTexture || !context.element) return;
  Cache* const cache = cacheOfElement(context.element);
  if (!cache) return;
  size_t size = 0;
  for (const Piece& piece : pieces) size += textureRowSize(piece.net, 0) + textureRowSize(piece.net, 1);
  textures = cache->geometryPool.array<float>(size);

  std::array<std::vector<float>, 2> lengths, offsets;
  const auto lineOf = [](const Piece& piece, size_t k) { return size_t(k == 0 ? piece.ring : piece.place); };
  float* at = textures;
  for (Piece& piece : pieces) {
    TextureRows& rows = piece.textureRows;
    for (size_t k = 0; k < 2; ++k) rows.coefficients[k] = at, at += textureRowSize(piece.net, k);
    buildTextureParams(piece.net, rows);
    for (size_t k = 0; k < 2; ++k) {
      lengths[k].resize(std::max(lengths[k].size(), lineOf(piece, k) + 1));
      lengths[k][lineOf(piece, k)] += rows.length[k];
    }
  }
  for (size_t k = 0; k < 2; ++k) {
    offsets[k].resize(lengths[k].size());
    const float longest = *std::ranges::max_element(lengths[k]);
    for (Piece& piece : pieces) {
      const float total = lengths[k][lineOf(piece, k)];
      float& offset = offsets[k][lineOf(piece, k)];
      const float share = total > 0 ? piece.textureRows.length[k] / total : 0;
      for (float& c : std::span(piece.textureRows.coefficients[k], textureRowSize(piece.net, k)))
        c = c * share + offset;
      offset += share;
      piece.textureRows.length[k] = longest;
    }
  }
}

void SweptSurf::releaseStorage(GenericPool& pool) {
  pool.free(points), pool.free(weights), pool.free(textures);
  pool.free(pieces.data());
  if (cap) cap->releaseStorage(pool);
  pool.free(this);
}

SweptSurf* addRuledSurface(OpenElementState& builder, std::vector<ContourList> profiles) {
  std::vector<Station> stations;
  for (ContourList& profile : profiles) stations.push_back({withGaps(*builder.tessellator, std::move(profile))});
  SweepPieces pieces;
  for (size_t i = 0; i + 1 < stations.size(); ++i) pieces.addRing(std::span(stations).subspan(i, 2));
  return pieces.store(builder);
}
