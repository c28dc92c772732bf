// Adds line strings and points to an open element.

#include <algorithm>
#include <cfloat>

#include "displaylist/builder.h"
#include "geometry/curves/curve_elements.h"
#include "rendara/curves.h"

namespace {

// The host's points as vectors: two or three doubles each.
template <class In> const In* as(const double* points) { return reinterpret_cast<const In*>(points); }

// Converts points into an array of the element's own kind and takes them into its range.
template <class Geom, class In> void store(OpenElementState& builder, Geom& geometry, size_t n, const In* in,
                                           const uint8_t* colors = nullptr) {
  const auto fill = [&](auto*& out) {
    using Out = std::remove_reference_t<decltype(*out)>;
    const size_t behind = colors ? (3 * n + sizeof(Out) - 1) / sizeof(Out) : 0;
    out = builder.cache->geometryPool.array<Out>(n + behind);
    builder.toLocal(n, in, out);
    builder.head->growRange(n, out);
    if constexpr (requires { geometry.colors; }) {
      if (!colors) return;
      geometry.colors = reinterpret_cast<uint8_t*>(out + n);
      std::copy_n(colors, 3 * n, geometry.colors);
    }
  };
  if (builder.head->is2d() && std::is_same_v<In, Vec2d>)
    fill(geometry.xy);
  else
    fill(geometry.xyz);
}

template <class In> void addLineStrip(RDElement* element, int32_t count, const In* points) {
  OpenElementState* builder = builderOf(element);
  if (!builder || !points || count < 1) return;
  const In* const end = points + count;
  for (const In* first = points; first < end;) {
    const In* last = std::find_if(first, end, [](const In& p) { return p.x == DBL_MAX; });
    if (const size_t n = size_t(last - first); n >= 2 && (builder->originSet || isFinite(*first))) {
      builder->setOriginOnce(*first);
      Wire& wire = *builder->add<Wire>();
      wire.count = uint32_t(n);
      store(*builder, wire, n, first);
    }
    first = last + 1;
  }
}

template <class In> void addPoints(RDElement* element, int32_t count, const In* points, const uint8_t* colors) {
  OpenElementState* builder = builderOf(element);
  if (!builder || count < 0 || (count > 0 && (!points || !(builder->originSet || isFinite(*points))))) return;
  if (count > 0) builder->setOriginOnce(*points);
  Points& set = *builder->add<Points>();
  set.count = uint32_t(count);
  store(*builder, set, size_t(count), points, colors);
}

}  // namespace

void rd_addLineStrip(RDElement* element, int32_t count, const double* points) {
  addLineStrip(element, count, as<Vec3d>(points));
}
void rd_addLineStrip2d(RDElement* element, int32_t count, const double* points) {
  addLineStrip(element, count, as<Vec2d>(points));
}
void rd_addPoints(RDElement* element, int32_t count, const double* points, const uint8_t* colors) {
  addPoints(element, count, as<Vec3d>(points), colors);
}
void rd_addPoints2d(RDElement* element, int32_t count, const double* points, const uint8_t* colors) {
  addPoints(element, count, as<Vec2d>(points), colors);
}
void rd_addPointStrip(RDElement* element, int32_t count, const double* points) {
  rd_addPoints(element, count, points, nullptr);
}
void rd_addPointStrip2d(RDElement* element, int32_t count, const double* points) {
  rd_addPoints2d(element, count, points, nullptr);
}
