// The points of a geometry in its cache's pool: pairs of coordinates where a 2-D element took pairs, else triples.
#pragma once

#include <algorithm>
#include <cstddef>
#include <type_traits>

#include "base/point_array.h"
#include "displaylist/builder.h"
#include "displaylist/generic_pool.h"

// n records once more; null stays null.
template <class T>
T* copied(GenericPool& pool, const T* from, size_t n) {
  if (!from) return nullptr;
  T* const copy = pool.array<T>(n);
  std::copy_n(from, n, copy);
  return copy;
}

struct StoredPoints {
  Vec3f* xyz = nullptr;
  Vec2f* xy = nullptr;  // in place of them

  PointArray first(size_t n) const { return xyz ? PointArray(n, xyz) : PointArray(n, xy); }
  StoredPoints copy(GenericPool& pool, size_t n) const { return {copied(pool, xyz, n), copied(pool, xy, n)}; }
  void free(GenericPool& pool) const { pool.free(xyz), pool.free(xy); }
};

// Room for n points of a host's kind In, which `write` fills; the element's range grows by them.
template <class In, class Write>
StoredPoints storePoints(OpenElementState& builder, size_t n, Write write) {
  StoredPoints points;
  const auto fill = [&](auto*& out) {
    out = builder.cache->geometryPool.array<std::remove_reference_t<decltype(*out)>>(n);
    write(out);
    builder.head->growRange(n, out);
  };
  if (builder.head->is2d() && std::is_same_v<In, Vec2d>)
    fill(points.xy);
  else
    fill(points.xyz);
  return points;
}
template <class In>
StoredPoints storePoints(OpenElementState& builder, size_t n, const In* in) {
  return storePoints<In>(builder, n, [&](auto* out) { builder.toLocal(n, in, out); });
}
