#include "geometry/shapes/text/glyph_atlas.h"

#include <algorithm>
#include <cmath>

#include "base/settle.h"
#include "geometry/shapes/fringe.h"
#include "geometry/shapes/region.h"
#include "resources/texture.h"

namespace {

constexpr size_t cellSize = 32, cellsAcross = 16, levels = 4;
constexpr float room = 28;          // pixels of a cell that a glyph takes
constexpr float lineRadius = 1.5f;  // of outlines, on every level
constexpr float smallest = 0.2f;    // side of a glyph's box, in its units

// A convex polygon that is cut at limits of x and y.
struct Polygon {
  std::array<Vec2f, 8> corners;
  size_t count = 0;

  void cut(float Vec2f::*axis, float limit, float side) {
    std::array<Vec2f, 8> kept;
    size_t n = 0;
    for (size_t i = 0; i < count; ++i) {
      const Vec2f a = corners[i], b = corners[(i + 1) % count];
      const float da = side * (a.*axis - limit), db = side * (b.*axis - limit);
      if (da >= 0 && n < kept.size()) kept[n++] = a;
      if ((da > 0 && db < 0) || (da < 0 && db > 0))
        if (n < kept.size()) kept[n++] = a + (b - a) * (da / (da - db));
    }
    corners = kept, count = n;
  }
  float area() const {
    float sum = 0;
    for (size_t i = 0; i < count; ++i) {
      const Vec2f a = corners[i] - corners[0], b = corners[(i + 1) % count] - corners[0];
      sum += a.x * b.y - a.y * b.x;
    }
    return std::abs(sum) / 2;
  }
};

struct Range {
  size_t first, end;
};
Range pixelsOf(float low, float high, size_t size) {
  const auto limit = [&](float v) { return size_t(std::clamp(v, 0.0f, float(size))); };
  return {limit(std::floor(low)), limit(std::ceil(high))};
}

void writeLevel(std::span<const float> coverage, size_t size, size_t column, size_t row, uint8_t* level) {
  const size_t pitch = size * cellsAcross;
  for (size_t y = 0; y < size; ++y)
    std::transform(&coverage[y * size], &coverage[y * size] + size, level + (row * size + y) * pitch + column * size,
                   [](float c) { return uint8_t(std::min(c, 1.0f) * 255 + 0.5f); });
}

}  // namespace

void triangleCoverage(const std::array<Vec2f, 3>& p, size_t width, size_t height, std::span<float> coverage) {
  const Range rows = pixelsOf(std::min({p[0].y, p[1].y, p[2].y}), std::max({p[0].y, p[1].y, p[2].y}), height);
  for (size_t y = rows.first; y < rows.end; ++y) {
    Polygon row{{p[0], p[1], p[2]}, 3};
    row.cut(&Vec2f::y, float(y), 1);
    row.cut(&Vec2f::y, float(y + 1), -1);
    if (row.count < 3) continue;
    const auto [low, high] = std::minmax_element(row.corners.begin(), row.corners.begin() + ptrdiff_t(row.count),
                                                 [](Vec2f a, Vec2f b) { return a.x < b.x; });
    const Range columns = pixelsOf(low->x, high->x, width);
    for (size_t x = columns.first; x < columns.end; ++x) {
      Polygon pixel = row;
      pixel.cut(&Vec2f::x, float(x), 1);
      pixel.cut(&Vec2f::x, float(x + 1), -1);
      if (pixel.count > 2) coverage[y * width + x] += pixel.area();
    }
  }
}

void strokeCoverage(std::span<const Vec2f> line, float radius, size_t width, size_t height, std::span<float> coverage) {
  for (size_t i = 0; i + 1 < line.size(); ++i) {
    const Vec2f a = line[i], way = line[i + 1] - a;
    const float length2 = way.x * way.x + way.y * way.y;
    const Range columns = pixelsOf(std::min(a.x, line[i + 1].x) - radius, std::max(a.x, line[i + 1].x) + radius, width);
    const Range rows = pixelsOf(std::min(a.y, line[i + 1].y) - radius, std::max(a.y, line[i + 1].y) + radius, height);
    for (size_t y = rows.first; y < rows.end; ++y)
      for (size_t x = columns.first; x < columns.end; ++x) {
        const Vec2f p = Vec2f{float(x) + 0.5f, float(y) + 0.5f} - a;
        const float t = length2 > 0 ? std::clamp((p.x * way.x + p.y * way.y) / length2, 0.0f, 1.0f) : 0;
        const Vec2f off = p - way * t;
        float& pixel = coverage[y * width + x];
        pixel = std::max(pixel, std::clamp(radius - std::sqrt(off.x * off.x + off.y * off.y), 0.0f, 1.0f));
      }
  }
}

std::unique_ptr<TextureRecord> newAtlasPage() {
  auto page = newTextureRecord(cellSize * cellsAcross, cellSize * cellsAcross);
  page->levelCount = levels;  // on smaller ones a cell is less than a few texels
  return page;
}

namespace {

// From a glyph's units to the pixels of its cell.
struct CellSpace {
  Vec2f low, scale;
  float margin;

  Vec2f operator()(Vec2f p) const { return {(p.x - low.x) * scale.x + margin, (p.y - low.y) * scale.y + margin}; }
  Vec3f place(Vec3f p) const {
    const Vec2f q = (*this)({p.x, p.y});
    return {q.x, q.y, 0};
  }
};

// A hundredth of a pixel shows nowhere.
bool isFlat(const BezierSeg& part) {
  const Vec3f a = part.points[0], chord = part.points[part.degree] - a;
  const float length2 = dot(chord, chord);
  for (size_t i = 1; i < part.degree; ++i) {
    const Vec3f off = part.points[i] - a, across = cross(chord, off);
    if (length2 > 1e-4f ? dot(across, across) > 1e-4f * length2 : dot(off, off) > 1e-4f) return false;
  }
  return true;
}

void fillCell(const Region& glyph, const CellSpace& space, std::span<float> coverage) {
  const PointArray points = glyph.points.first(glyph.count);
  const auto at = [&](size_t i) {
    const Vec3d p = points[i];
    return space({float(p.x), float(p.y)});
  };
  for (const TriFaceGroup& group : glyph.groups)
    for (size_t i = 0; i + 2 < group.count; i += 3) {
      const auto corner = [&](size_t k) { return at(group.firstVertex + group.indices[i + k]); };
      triangleCoverage({corner(0), corner(1), corner(2)}, cellSize, cellSize, coverage);
    }
  const auto place = [&](Vec3f p) { return space.place(p); };
  const auto flat = [](const BezierSeg& part) { return isFlat(part); };
  forEachFringeTriangle(glyph, {place, flat}, [&](const FringeTriangle& t) {
    std::array<Vec2f, 3> corners;
    std::ranges::transform(t, corners.begin(), [](Vec3f p) { return Vec2f{p.x, p.y}; });
    triangleCoverage(corners, cellSize, cellSize, coverage);
  });
}

void strokeCurve(const BezierSeg& part, int level, size_t size, std::span<float> coverage) {
  constexpr int deepest = 8;
  if (level < deepest && !isFlat(part)) {
    const BezierHalves halves(part);
    strokeCurve(halves.first, level + 1, size, coverage);
    return strokeCurve(halves.second, level + 1, size, coverage);
  }
  const Vec3f a = part.points[0], b = part.points[part.degree];
  strokeCoverage(std::array{Vec2f{a.x, a.y}, Vec2f{b.x, b.y}}, lineRadius, size, size, coverage);
}

void strokeCell(const Region& glyph, const CellSpace& space, size_t size, std::span<float> coverage) {
  const PointArray points = glyph.points.first(glyph.count);
  for (const CurvePiece& piece : glyph.pieces) {
    const auto at = [&](size_t i) { return space.place(to<float>(points[size_t(piece.firstPoint) + i])); };
    if (piece.word & CurvePiece::Straight || piece.count() > maxBezierDegree + 1) {
      for (size_t i = 0; i + 1 < piece.count(); ++i) {
        const Vec3f a = at(i), b = at(i + 1);
        strokeCoverage(std::array{Vec2f{a.x, a.y}, Vec2f{b.x, b.y}}, lineRadius, size, size, coverage);
      }
      continue;
    }
    std::array<Vec3f, maxBezierDegree + 1> placed;
    for (size_t i = 0; i < piece.count(); ++i) placed[i] = at(i);
    const float* weights = piece.firstWeight < 0 ? nullptr : glyph.weights.data() + piece.firstWeight;
    strokeCurve({piece.count() - 1, placed.data(), weights}, 0, size, coverage);
  }
}

}  // namespace

AtlasCell renderGlyphCell(const Region& glyph, Vec2f low, Vec2f high, uint16_t code, TextureRecord& page) {
  const auto widen = [](float& a, float& b) {
    const float missing = smallest - (b - a);
    if (missing > 0) a -= missing / 2, b += missing / 2;
  };
  widen(low.x, high.x), widen(low.y, high.y);
  const bool filled = !glyph.groups.empty();
  const float margin = filled ? 0.1f : lineRadius;  // pixels around the glyph
  const Vec2f size = high - low;
  const float larger = std::max(size.x, size.y);
  const auto pixelsFor = [&](float side) {
    return side == larger ? room : std::min(std::trunc((room - 2 * margin) * side / larger + 2 * margin + 1), room);
  };
  const Vec2f pixels{pixelsFor(size.x), pixelsFor(size.y)};
  const Vec2f scale{(pixels.x - 2 * margin) / size.x, (pixels.y - 2 * margin) / size.y};

  settle();
  const size_t column = code & 15, row = code >> 4 & 15;
  std::array<float, cellSize * cellSize> coverage{};
  if (filled) fillCell(glyph, {low, scale, margin}, coverage);
  size_t side = cellSize;
  for (size_t level = 0; level < levels; ++level, side /= 2) {
    if (!filled) {
      const float part = float(side) / cellSize;
      coverage.fill(0);
      strokeCell(glyph, {low, scale * part, margin * part}, side, coverage);
    }
    writeLevel(coverage, side, column, row, page.levels[level]);
    for (size_t y = 0; y < side / 2 && filled; ++y)
      for (size_t x = 0; x < side / 2; ++x) {
        const float* const four = &coverage[2 * y * side + 2 * x];
        coverage[y * (side / 2) + x] = (four[0] + four[1] + four[side] + four[side + 1]) / 4;
      }
  }
  page.noteChange({int32_t(column * cellSize), int32_t(row * cellSize), cellSize, cellSize});

  const Vec2f around{margin / scale.x, margin / scale.y};
  constexpr float cell = 1.0f / cellsAcross;
  return {&page,
          low - around,
          high + around,
          {float(column) * cell, float(row) * cell},
          {(float(column) + pixels.x / cellSize) * cell, (float(row) + pixels.y / cellSize) * cell}};
}
