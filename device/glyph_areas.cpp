#include "device/glyph_areas.h"

#include <vector>

#include "draw/glyph_run.h"

namespace device {

void GlyphAreas::add(const GlyphRun& run, const View& view, const Mat3f& place, float pixel, FunctionRef<void()> full) {
  std::vector<Vec3f> corners;
  std::vector<uint16_t> indices;
  const auto note = [&] {
    if (corners.empty()) return;
    if (!areas_.hasRoom(corners.size())) full();
    if (areas_.empty()) order_.begin(view, place, pixel);
    const FaceBatch::End begin = areas_.end();
    areas_.add({.kind = FaceKind::Quads,
                .indexCount = indices.size(),
                .indices = indices.data(),
                .vertexCount = corners.size(),
                .positions = corners.data()},
               {}, nullptr, nullptr);
    order_.add({1, &areas_, begin, areas_.end()});
    corners.clear(), indices.clear();
  };
  constexpr size_t together = 64;  // near each other
  for (size_t i = 0; i < run.shapes.size(); ++i) {
    const GlyphShape& shape = *run.shapes[i];
    const Vec3f x = run.x[run.frameOf(i)], y = run.y[run.frameOf(i)];
    const Vec2f low = shape.low, high = shape.high;
    for (const Vec2f& c : {low, Vec2f{high.x, low.y}, high, Vec2f{low.x, high.y}}) {
      indices.push_back(uint16_t(corners.size()));
      corners.push_back(run.places[i] + x * c.x + y * c.y);
    }
    if (corners.size() == 4 * together) note();
  }
  note();
}

}  // namespace device
