#include "geometry/shapes/raster/mosaic.h"

#include <algorithm>
#include <span>

#include "base/point_array.h"
#include "base/restore.h"
#include "displaylist/builder.h"
#include "draw/draw_context.h"
#include "geometry/curves/flatness.h"
#include "geometry/shapes/raster/textured_quad.h"
#include "rendara/images.h"
#include "rendara/resources.h"
#include "resources/texture.h"

namespace {

constexpr size_t mostCells = size_t(1) << 24;

template <class In>
void addDefined(ElementRecord* element, int32_t columns, int32_t rows, const uint32_t* ids, const In* points) {
  Mosaic* const mosaic = addMosaic(element, columns, rows, points);
  if (!mosaic || !ids) return;
  std::transform(ids, ids + mosaic->rows * mosaic->columns, mosaic->textures,
                 [](uint32_t id) { return rd_haveTexture(id) ? referToTexture(id) : nullptr; });
}

}  // namespace

void Mosaic::draw(RDDrawContext& context) {
  const Placement& placement = context.placement;
  const size_t across = columns + 1;
  for (size_t row = 0; row < rows; ++row) {
    for (size_t column = 0; column < columns; ++column) {
      TextureRecord* const texture = textures[row * columns + column];
      if (!texture) continue;
      QuadCorners corners;
      for (size_t i = 0; i < 4; ++i) corners[i] = placement.toView(points[(row + i / 2) * across + column + i % 2]);
      if (!context.insideView && isOutsideView(*context.renderState, corners)) continue;
      if (drawsRasterNow(context, *texture)) drawTexturedQuad(context, corners, *texture);
    }
  }
}

GeomCode Mosaic::classify(GeomByType& out) {
  const size_t last = (columns + 1) * rows;
  const size_t places[] = {0, columns, last, last + columns};
  std::transform(places, places + 4, out.corners, [this](size_t place) { return points[place]; });
  out.mosaic = this;
  out.texture = textures[0];
  return GeomCode::Mosaic;
}

void Mosaic::releaseStorage(GenericPool& pool) {
  pool.free(textures);
  pool.free(points);
  pool.free(this);
}

template <class In>
Mosaic* addMosaic(ElementRecord* element, int32_t columns, int32_t rows, const In* points) {
  OpenElementState* const builder = builderOf(element);
  if (addTo(builder) != AddTo::Element || !points || columns < 1 || rows < 1 ||
      size_t(columns) > mostCells / size_t(rows))
    return nullptr;
  const size_t cells = size_t(columns) * size_t(rows), count = (size_t(columns) + 1) * (size_t(rows) + 1);
  if (!std::all_of(points, points + count, [](const In& p) { return isFinite(to<float>(PointArray::widened(p))); }))
    return nullptr;
  const Restore grid(builder->toGrid, builder->gridFor(std::span(points, count)));
  Mosaic& mosaic = *builder->add<Mosaic>();
  GenericPool& pool = builder->cache->geometryPool;
  mosaic.points = pool.array<Vec3f>(count);
  mosaic.textures = pool.array<TextureRecord*>(cells);
  std::fill_n(mosaic.textures, cells, nullptr);
  mosaic.rows = size_t(rows);
  mosaic.columns = size_t(columns);
  builder->toLocal(count, points, mosaic.points);
  builder->head->growRange(count, mosaic.points);
  return &mosaic;
}
template Mosaic* addMosaic(ElementRecord*, int32_t, int32_t, const Vec2d*);
template Mosaic* addMosaic(ElementRecord*, int32_t, int32_t, const Vec3d*);

void rd_addMosaic(RDElement* element, int32_t columns, int32_t rows, const uint32_t* textures, const double* points) {
  addDefined(element, columns, rows, textures, reinterpret_cast<const Vec3d*>(points));
}
void rd_addMosaic2d(RDElement* element, int32_t columns, int32_t rows, const uint32_t* textures, const double* points) {
  addDefined(element, columns, rows, textures, reinterpret_cast<const Vec2d*>(points));
}
