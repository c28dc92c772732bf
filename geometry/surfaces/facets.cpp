#include "geometry/surfaces/facets.h"

#include <algorithm>
#include <array>

#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"
#include "geometry/shapes/shape.h"
#include "geometry/surfaces/texture_rows.h"
#include "resources/texture.h"

namespace {

constexpr size_t quadsInGroup = 1000;

// A single quad whose texture has holes: its outline belongs to what the texture leaves.
bool isCutByTexture(const RDDrawContext& context, const SurfaceNet& net) {
  const TextureRecord* const texture = context.fillTexture;
  return texture && texture->bytesPerTexel == 4 && texture->alphaMode != 0 && net.count[0] == 2 && net.count[1] == 2 &&
         (context.edgesOn || context.pass.raster);
}

void drawAsShape(RDDrawContext& context, const SurfaceNet& net) {
  std::array points{net.points[0], net.points[1], net.points[3], net.points[2], net.points[0]};
  std::array<uint16_t, 6> indices{0, 1, 2, 0, 2, 3};
  Shape shape;
  shape.count = 4;
  shape.points.xyz = points.data();
  shape.normal = normalized(cross(points[1] - points[0], points[2] - points[1]));
  shape.indexCount = uint32_t(indices.size()), shape.indices = indices.data();
  shape.fill = 1;
  shape.draw(context);
}

}  // namespace

void drawFacets(RDDrawContext& context, const SurfaceNet& net, const SurfaceParts& parts, VertexArena& memory) {
  if (isCutByTexture(context, net)) return drawAsShape(context, net);
  const size_t columns = net.count[0] - 1, rows = net.count[1] - 1, quads = columns * rows;
  const bool textured = context.fillTexture && parts.faces;
  Vec3f* const positions = memory.array<Vec3f>(4 * quads);
  Vec3f* const normals = memory.array<Vec3f>(4 * quads);
  Vec2f* const texCoords = textured ? memory.array<Vec2f>(4 * quads) : nullptr;
  const TextureRows texture = textured ? textureRows(context, net, memory) : TextureRows();

  // The corners of a quad run around it.
  uint16_t* const corners = memory.array<uint16_t>(4 * std::min(quads, quadsInGroup));
  for (size_t i = 0; i < 4 * std::min(quads, quadsInGroup); ++i) corners[i] = uint16_t(i);
  const size_t groupCount = (quads + quadsInGroup - 1) / quadsInGroup;
  TriFaceGroup* const groups = memory.array<TriFaceGroup>(2 * groupCount);
  for (size_t g = 0; g < groupCount; ++g) {
    const size_t first = g * quadsInGroup, last = std::min(first + quadsInGroup, quads);
    uint16_t* const lines = memory.array<uint16_t>(8 * (last - first));
    size_t lineCount = 0;
    for (size_t q = first; q < last; ++q) {
      const size_t i = q % columns, j = q / columns;
      const Vec3f* const p = net.points + j * net.count[0] + i;
      const std::array quad{p[0], p[1], p[net.count[0] + 1], p[net.count[0]]};
      const Vec3f normal = normalized(cross(quad[2] - quad[0], quad[3] - quad[1]));
      std::copy(quad.begin(), quad.end(), positions + 4 * q);
      std::fill_n(normals + 4 * q, 4, normal);
      for (size_t k = 0; k < 4 && textured; ++k)
        texCoords[4 * q + k] = {texture.coefficients[0][2 * (i + (k == 1 || k == 2))],
                                texture.coefficients[1][2 * (j + (k > 1))]};
      // From corner k to the next.
      const auto& [across, along] = net.elsewhere;
      const bool drawn[] = {j == 0 && !along[0], i + 1 < columns || !across[1], j + 1 < rows || !along[1],
                            i == 0 && !across[0]};
      for (size_t k = 0; k < 4; ++k) {
        if (!drawn[k]) continue;
        lines[lineCount++] = uint16_t(4 * (q - first) + k),
        lines[lineCount++] = uint16_t(4 * (q - first) + (k + 1) % 4);
      }
    }
    const uint32_t from = uint32_t(4 * first), to = uint32_t(4 * last - 1);
    groups[2 * g] = {TriFaceGroup::Quads, uint16_t(4 * (last - first)), corners, from, to};
    groups[2 * g + 1] = {TriFaceGroup::Pairs, uint16_t(lineCount), lines, from, to};
  }

  RDFX& fx = *context.fx;
  DisplayContext& display = *context.displayContext;
  const bool clipped = display.clipPathMode();
  TextureLengths lengths(fx);
  if (textured && context.hasWorldSizeTexture()) lengths.set(lengthsInView(net, texture, context.placement));
  fx.setTransformPoints(true);
  if (clipped) {
    display.loadMeshVertices(4 * quads, positions, normals, nullptr, texCoords);
    display.drawPolygons(parts.edges, parts.faces || parts.hiddenEdges, 2 * groupCount, groups);
  } else {
    fx.mesh({parts.edges, parts.needsFaces(), 2 * groupCount, groups, positions, normals, nullptr, texCoords});
  }
}
