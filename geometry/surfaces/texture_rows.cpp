#include "geometry/surfaces/texture_rows.h"

#include <algorithm>
#include <array>

#include "displaylist/cache.h"
#include "draw/draw_context.h"
#include "kernel/splines/bezier.h"

void buildTextureParams(const SurfaceNet& net, TextureRows& rows) {
  for (size_t k = 0; k < 2; ++k) {
    const size_t degree = net.degree[k], patches = net.patches(k), other = 1 - k;
    const size_t along = k == 0 ? 1 : net.count[0], across = k == 0 ? net.count[0] : 1;
    float* const row = rows.coefficients[k];
    std::fill_n(row, textureRowSize(net, k), 0.0f);
    std::array<Vec3f, maxSplineDegree + 1> points;
    std::array<float, maxSplineDegree + 1> weights;
    std::array<float, maxSplineDegree + 2> lengths;
    for (size_t line = 0; line < net.count[other]; line += net.degree[other])
      for (size_t p = 0; p < patches; ++p) {
        for (size_t i = 0; i <= degree; ++i) {
          const size_t at = line * across + (p * degree + i) * along;
          points[i] = net.points[at], weights[i] = net.weights ? net.weights[at] : 1;
        }
        BezierSeg{degree, points.data(), net.weights ? weights.data() : nullptr}.arcLengthPolynomial(lengths.data(),
                                                                                                     nullptr);
        float* const piece = row + p * (degree + 1);
        if (lengths[degree + 1] > piece[degree + 1]) std::copy_n(&lengths[1], degree + 1, piece + 1);
      }
    // Each piece goes on where the one before ended.
    for (size_t p = 1; p < patches; ++p)
      for (size_t i = 1; i <= degree + 1; ++i) row[p * (degree + 1) + i] += row[p * (degree + 1)];
    const float total = row[patches * (degree + 1)];
    rows.length[k] = total;
    if (total > 0)
      for (size_t i = 1; i < textureRowSize(net, k); ++i) row[i] /= total;
  }
}

// A transform may stretch the rows of the net by another share than its columns.
Vec2f lengthsInView(const SurfaceNet& net, const TextureRows& rows, const Placement& placement) {
  Vec2f lengths;
  for (size_t k = 0; k < 2; ++k) {
    const size_t along = k == 0 ? 1 : net.count[0], across = k == 0 ? net.count[0] : 1;
    float before = 0, after = 0;
    for (size_t line = 0; !placement.orthonormal && line < net.count[1 - k]; ++line)
      for (size_t i = 1; i < net.count[k]; ++i) {
        const Vec3f* const p = net.points + line * across + i * along;
        const Vec3f edge = *p - *(p - along);
        before += length(edge), after += length(placement.rotation * edge);
      }
    lengths[k] = rows.length[k] * (before > 0 ? after / before : placement.maxScale);
  }
  return lengths;
}

TextureRows textureRows(RDDrawContext& context, const SurfaceNet& net, VertexArena& memory) {
  TextureRows own;
  TextureRows& rows = net.textureRows ? *net.textureRows : own;
  if (!rows.coefficients[0]) {
    const size_t size = textureRowSize(net, 0) + textureRowSize(net, 1);
    Cache* const cache = net.textureRows && context.element ? cacheOfElement(context.element) : nullptr;
    TextureRows made;
    made.coefficients[0] = cache ? cache->geometryPool.array<float>(size) : memory.array<float>(size);
    made.coefficients[1] = made.coefficients[0] + textureRowSize(net, 0);
    buildTextureParams(net, made);
    if (!cache) return made;
    rows = made;
  }
  return rows;
}
