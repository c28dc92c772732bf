#include "kelvor/vertices.h"

#include <algorithm>

#include "base/packed.h"
#include "base/point_placement.h"

namespace kelvor {
namespace {

// Room for n records in storage that is kept; they hold anything.
template <class T>
T* room(std::vector<T>& store, size_t n) {
  if (store.size() < n) store.resize(n);
  return store.data();
}

}  // namespace

void Vertices::load(const PointArray& points, const Vec3f* itsNormals, const VertexSet& rest,
                    const RDDrawContext& context) {
  const KelvorPlacement place = readPlacement(context);
  const size_t n = points.size();
  Vec3f *const out = room(positionStore_, n), *const turned = itsNormals ? room(normalStore_, n) : nullptr;
  if (turned) {
    const PackedTurn toView(place.normals);
    for (size_t i = 0; i < n; ++i) store(turned[i], toView(itsNormals[i]));
  }
  const PointPlacement toView(place.rotationD, points.isFloat() ? place.origin : place.translation);
  if (points.float3())
    toView(n, points.float3(), out);
  else
    points.visit([&](const auto* from) { std::transform(from, from + n, out, toView); });
  load({.count = n, .positions = out, .normals = turned, .colours = rest.colours, .texCoords = rest.texCoords});
}

const Vec3f* Vertices::expand(size_t n, const uint8_t* rgb, const float (&values)[256]) {
  if (!rgb || !n) return nullptr;
  Vec3f* const out = room(colourStore_, n);
  for (size_t i = 0; i < n; ++i, rgb += 3) out[i] = {values[rgb[0]], values[rgb[1]], values[rgb[2]]};
  return out;
}

Vertices::Room Vertices::makeRoom(size_t n, bool forFaces) {
  return {room(positionStore_, n), forFaces ? room(normalStore_, n) : nullptr,
          forFaces ? room(texCoordStore_, n) : nullptr};
}

void Vertices::project(RasterView& v) {
  v.define();
  Vec3f* const out = room(places_, count);
  onRaster_ = true, ++number, codes = nullptr;
  if (v.view.insideView && v.projection.project(count, positions, out)) return;
  uint8_t* const found = room(codeStore_, count);
  v.projection.clip(count, positions, out, found), codes = found;
}

}  // namespace kelvor
