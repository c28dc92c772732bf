#include "geometry/shapes/texture_outline.h"

#include <algorithm>

#include "base/vertex_arena.h"
#include "geometry/shapes/pack_groups.h"
#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"
#include "rendara/shapes.h"
#include "resources/outline.h"
#include "resources/texture.h"

namespace {

constexpr float smoothing = 2;  // texels: outlines come as stairs

void build(TextureRecord& texture, AlphaOutline& outline) {
  const AlphaImage image{texture.levels[0], texture.width, texture.height, size_t(texture.storageWidth),
                         uint8_t(texture.sampling().alphaThreshold * 255 + 0.5f)};
  RegionTessellator contours;
  std::vector<Vec3f> corners;
  for (const std::vector<Vec2f>& polygon : traceAlphaOutline(image)) {
    corners.clear();
    for (const Vec2f p : polygon) corners.push_back({p.x, p.y, 0});
    contours.addPolylineContours(1, {corners.size(), corners.data()});
    contours.endLoop();
  }
  if (contours.contours.empty()) return;
  contours.setPlane({});
  BuiltRegion built = buildRegion(contours, {.leftovers = false, .smoothing = smoothing});
  if (built.empty()) return;

  Region& region = outline.region;
  region.groups = packGroups(outline.pool, built.triangles, built.points);
  region.count = uint32_t(built.points.size());
  region.points.xy = outline.pool.array<Vec2f>(region.count);
  const Vec2f texel{1 / float(texture.width), 1 / float(texture.height)};
  std::ranges::transform(built.points, region.points.xy, [=](Vec3f p) { return Vec2f{p.x * texel.x, p.y * texel.y}; });
  region.pieces = {copied(outline.pool, built.pieces.data(), built.pieces.size()), built.pieces.size()};
}

}  // namespace

const Region& makeAlphaOutlineShape(TextureRecord& texture) {
  if (!texture.outline) {
    auto outline = std::make_shared<AlphaOutline>();
    if (texture.alphaMode && texture.bytesPerTexel == 4 && texture.levels[0]) build(texture, *outline);
    texture.outline = std::move(outline);
  }
  return texture.outline->region;
}

Region laidOut(const Region& outline, VertexArena& memory, Vec3f origin, Vec3f sideU, Vec3f sideV, bool flipU,
               bool flipV) {
  Region region = outline;
  region.points = {memory.array<Vec3f>(region.count)};
  std::transform(outline.points.xy, outline.points.xy + region.count, region.points.xyz,
                 [&](Vec2f p) { return origin + sideU * (flipU ? 1 - p.x : p.x) + sideV * (flipV ? 1 - p.y : p.y); });
  region.fill = 1;
  return region;
}

int32_t rd_getAlphaOutlines(uint32_t id, int32_t capacity, float* points, uint8_t* flags) {
  TextureRecord* texture = findTexture(id);
  if (!texture) return 0;
  const Region& outline = makeAlphaOutlineShape(*texture);
  size_t total = 0;
  for (const CurvePiece& piece : outline.pieces) total += piece.count();
  if (!points || !flags) return int32_t(total);
  if (capacity < 0 || total > size_t(capacity)) return 0;
  for (const CurvePiece& piece : outline.pieces)
    for (size_t i = 0; i < piece.count(); ++i, points += 2) {
      const Vec2f p = outline.points.xy[size_t(piece.firstPoint) + i];
      points[0] = p.x, points[1] = p.y;
      *flags++ = i == 0 && piece.word & CurvePiece::NewLoop;
    }
  return int32_t(total);
}
