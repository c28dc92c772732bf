#include "geometry/surfaces/sweeps/swept_surf.h"

#include <algorithm>
#include <array>

#include "base/restore.h"
#include "displaylist/cache.h"
#include "displaylist/generic_pool.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"
#include "geometry/shapes/complex_shape.h"
#include "geometry/surfaces/sweeps/sweep_pieces.h"
#include "geometry/surfaces/texture_rows.h"

namespace {

void drawCap(RDDrawContext& context, Region area, bool turned) {
  RDFX& fx = *context.fx;
  const AtExit end([&] { fx.setSideFlag(false); });
  fx.setSideFlag(turned);
  if (turned) turnOver(area);
  drawRegion(context, area);
}

}  // namespace

void SweptSurf::draw(RDDrawContext& context) {
  spreadTexture(context);
  SurfaceBudget budget(context);
  for (const Piece& piece : pieces) drawSurface(context, piece.net, budget);
  if (!cap || context.renderState->wireframeDisplay) return;
  drawCap(context, cap->region, capFacesPath);
  drawEndCap(context);
}

// With the points that the pieces have there.
void SweptSurf::drawEndCap(RDDrawContext& context) const {
  const Mat3d& m = toEnd.linear;
  const Mat3d normals{{cross(m[1], m[2]), cross(m[2], m[0]), cross(m[0], m[1])}};
  const double volume = dot(m[0], normals[0]);
  if (volume == 0) return;
  const auto square = [&](Vec3f v, double scale) { return to<float>(normals * to<double>(v) * scale); };

  const DrawMemory memory(context.drawMemory);
  Region end = cap->region;
  Vec3f* const moved = memory->array<Vec3f>(end.count);
  for (size_t i = 0; i < end.count; ++i) moved[i] = toEnd(to<float>(end.points.first(end.count)[i]));
  end.points = {moved, nullptr};
  end.normal = normalized(square(end.normal, 1));
  end.frame = {toEnd(end.frame.origin), square(end.frame.uAxis, 1 / volume), square(end.frame.vAxis, 1 / volume)};
  end.distances = nullptr;
  drawCap(context, end, !capFacesPath);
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
