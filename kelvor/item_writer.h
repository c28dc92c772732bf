// Writes faces as items: `Out` says where their memory is.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <span>

#include "kelvor/faces.h"
#include "kelvor/items.h"

namespace kelvor {

template <class Out>
struct ItemWriter {
  static constexpr size_t placeBytes = 3 * sizeof(float);
  Out out;
  const KelvorDrawState& state;
  const LittleRoutines* little;
  bool patches, textured, coloured;
  Shape shape{};

  void flat(Road road, int n) {
    const auto [first, last] = seenRows(shape.corner.data(), n, state);
    if (first >= last) return;
    std::byte* to = out.add(road == Road::Screen ? ItemKind::Flat : ItemKind::FlatDeep, n, size_t(n) * placeBytes,
                            first, last, shape);
    for (int i = 0; i < n; ++i, to += placeBytes) std::memcpy(to, &shape.corner[size_t(i)], placeBytes);
  }
  LittleFace& addLittle(int top, int end) {
    return *reinterpret_cast<LittleFace*>(out.add(ItemKind::Little, 3, LittleFace::size(coloured), top, end, shape));
  }
  void patch(const Patch& patch, std::span<const Vec2f> corners) {
    std::byte* const to = out.add(ItemKind::Patch, int(corners.size()), sizeof patch + corners.size_bytes(),
                                  patch.area.top, patch.area.bottom, shape);
    std::memcpy(to, &patch, sizeof patch), std::memcpy(to + sizeof patch, corners.data(), corners.size_bytes());
  }
  void shaped(Road road, int n) {
    const ShapeItem head{uint8_t(road), uint8_t(shape.bands), shape.clockwise, textured, coloured};
    const int top = shape.band[0].top, end = shape.band[size_t(shape.bands) - 1].end;
    write(out.add(ItemKind::Shape, n, sizeOf(head, n), top, end, shape), head, shape, n);
  }
};

}  // namespace kelvor
