#include "geometry/shapes/complex_shape.h"

#include <algorithm>
#include <vector>

#include "displaylist/builder.h"
#include "draw/draw_context.h"
#include "geometry/curves/curve_elements.h"
#include "geometry/shapes/pack_groups.h"
#include "geometry/shapes/texture_frame.h"
#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"
#include "paint/ranges.h"

namespace {

// Pairs in the plane of a 2-D element, else triples.
StoredPoints store(OpenElementState& builder, const std::vector<Vec3f>& points) {
  const auto write = [&](auto* out) {
    std::ranges::transform(points, out, [](Vec3f p) {
      if constexpr (std::is_same_v<decltype(out), Vec2f*>)
        return Vec2f{p.x, p.y};
      else
        return p;
    });
  };
  const bool flat = std::ranges::all_of(points, [](Vec3f p) { return p.z == 0; });
  return flat ? storePoints<Vec2d>(builder, points.size(), write) : storePoints<Vec3d>(builder, points.size(), write);
}

void addChain(OpenElementState& builder, const OutlineChain& chain) {
  GenericPool& pool = builder.cache->geometryPool;
  const uint32_t count = uint32_t(chain.points.size());
  if (count < 2) return;
  if (!chain.hasCurves()) {
    Wire& wire = *builder.add<Wire>();
    wire.count = count;
    wire.points = store(builder, chain.points);
    return;
  }
  Spline& spline = *builder.add<Spline>();
  spline.segmentCount = uint32_t(chain.pieces.size());
  spline.poleCount = count;
  spline.pieces = copied(pool, chain.pieces.data(), chain.pieces.size());
  spline.points = store(builder, chain.points);
  if (!chain.weights.empty()) spline.weights = copied(pool, chain.weights.data(), chain.weights.size());
}

void store(OpenElementState& builder, BuiltRegion& built, Region& region) {
  GenericPool& pool = builder.cache->geometryPool;
  region.normal = built.plane.normal();
  region.groups = packGroups(pool, built.triangles, built.points);
  region.count = uint32_t(built.points.size());
  region.points = store(builder, built.points);
  region.pieces = {copied(pool, built.pieces.data(), built.pieces.size()), built.pieces.size()};
  if (!built.weights.empty())
    region.weights = {copied(pool, built.weights.data(), built.weights.size()), built.weights.size()};
  region.frame = textureFrame(region.normal, region.outline());
}

}  // namespace

void ComplexShape::draw(RDDrawContext& context) {
  if (isPartBeside(region.points.first(region.count), context)) return;
  region.distances = &distances;
  drawRegion(context, region);
}

RDGeom* ComplexShape::clone(GenericPool& pool) const {
  ComplexShape* copy = pool.make<ComplexShape>();
  copy->region = copied(pool, region);
  return copy;
}

void ComplexShape::releaseStorage(GenericPool& pool) {
  release(pool, region);
  pool.free(distances.values);
  pool.free(this);
}

bool addRegion(OpenElementState& builder, int16_t fill, bool unite) {
  const Cache& cache = *builder.cache;
  BuiltRegion built =
      buildRegion(*builder.tessellator, {.unite = unite, .smoothing = cache.thinSwitch ? cache.thinTolerance : 0});
  if (built.empty()) return false;
  Region& region = builder.add<ComplexShape>()->region;
  store(builder, built, region);
  region.fill = fill;
  for (const OutlineChain& chain : built.leftovers) addChain(builder, chain);
  return true;
}

ComplexShape* makeCap(OpenElementState& builder, BuiltRegion area) {
  if (area.empty()) return nullptr;
  ComplexShape* const cap = builder.cache->geometryPool.make<ComplexShape>();
  store(builder, area, cap->region);
  cap->region.fill = -1;
  cap->region.endsSurface = true;
  return cap;
}

void addOutlines(OpenElementState& builder) {
  for (const OutlineChain& chain : outlineChains(*builder.tessellator)) addChain(builder, chain);
}
