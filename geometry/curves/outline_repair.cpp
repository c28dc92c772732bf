#include "geometry/curves/outline_repair.h"

#include <algorithm>
#include <limits>

namespace {

Vec2f flat(Vec3f p) { return {p.x, p.y}; }

// A squared length that is nothing beside the box of all points.
float toleranceOf(std::span<const ContourRecord> pieces) {
  Vec2f low = flat(pieces[0].points[0]), high = low;
  for (const ContourRecord& piece : pieces)
    for (const Vec3f& p : std::span(piece.points, piece.count))
      for (size_t k = 0; k < 2; ++k) low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
  const Vec2f size = (high - low) * 1e-6f;
  return dot(size, size);
}

// The control point lies where the end tangents meet.
void makeQuadratic(ContourRecord& piece) {
  Vec3f* p = piece.points;
  const Vec3f tangent0 = p[1] - p[0], tangent1 = p[2] - p[3];
  const Vec2f chord = flat(p[0] - p[3]);
  float c0 = cross(chord, flat(tangent0)), c1 = cross(chord, flat(tangent1));
  float turn = cross(flat(tangent1), flat(tangent0));
  if (turn < 0) c0 = -c0, c1 = -c1, turn = -turn;
  if (turn <= std::numeric_limits<float>::min()) return;
  const auto along = [&](float c) { return c >= 0 && c <= 3 * turn ? c / turn : 1; };
  const Vec3f middle = (p[0] + tangent0 * along(c1) + (p[3] + tangent1 * along(c0))) * 0.5f;
  p[1] = middle, p[2] = p[3];
  piece.kind = 2, piece.count = 3;
}

bool doublesBack(const ContourRecord& piece, float tolerance) {
  const Vec3f* p = piece.points;
  const Vec2f chord = flat(p[0] - p[3]), tangent0 = flat(p[1] - p[0]), tangent1 = flat(p[2] - p[3]);
  const auto leaves = [&](Vec2f tangent) {
    const float off = cross(chord, tangent);
    return off * off > dot(chord, chord) * tolerance;
  };
  return dot(chord, flat(p[2] - p[1])) > 0 || (dot(chord, tangent0) > 0 && leaves(tangent0)) ||
         (dot(chord, tangent1) < 0 && leaves(tangent1));
}

}  // namespace

void repairOutline(std::span<ContourRecord> pieces, bool quadratic) {
  if (pieces.empty()) return;
  const float tolerance = toleranceOf(pieces);
  for (ContourRecord& piece : pieces) {
    if (piece.kind != 3) continue;
    const Vec2f chord = flat(piece.first() - piece.last());
    if (dot(chord, chord) < tolerance)
      piece.makeChord();
    else if (quadratic)
      makeQuadratic(piece);
    else if (doublesBack(piece, tolerance))
      piece.makeChord();
  }
}
