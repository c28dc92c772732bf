#include "geometry/surfaces/cells.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float flatness = 2;      // half pixels by which a face may miss the surface
constexpr float leastTurn = 0.2f;  // by which normals turn along a straight line, and that shows
constexpr float shortest = 32;     // half pixels of a piece of such a line
constexpr float longer = 2.25f;    // squared: a side that is so much longer than the others is halved alone

float distanceSq(const TessVertex* a, const TessVertex* b) {
  const Vec3f d = a->position - b->position;
  return dot(d, d);
}
float distanceSq(const Corner& a, const Corner& b) { return dot(a.uv - b.uv, a.uv - b.uv); }

// How far a side is from straight where it is halved first, squared.
float sagSq(Side side, const Corner& from, const Corner& to) {
  if (!side) return 0;
  const Vec3f chord = to.vertex->position - from.vertex->position, off = side.split->point - from.vertex->position;
  const float length2 = dot(chord, chord), along = dot(off, chord);
  return dot(off, off) - (length2 > 0 ? along * along / length2 : 0);
}

}  // namespace

template <class P>
PatchCells<P>::PatchCells(const SurfaceView& view, VertexArena& memory, TessOutput& output, SurfaceBudget& budget,
                          bool normals, bool textured)
    : view_(view),
      memory_(memory),
      output_(output),
      edges_(view, memory, budget.innerSplits, 4),
      normals_(normals),
      textured_(textured),
      cellsLeft_(budget.cells),
      cellsMore_(budget.cellsMore),
      splitsLeft_(budget.innerSplits) {}

template <class P>
void PatchCells<P>::begin(const Patch<P>& patch, bool inside, const PatchTexture& texture, size_t triangles) {
  patch_ = patch, inside_ = inside, texture_ = texture, ++number_;
  endless_ = !inside && passesInfinite(patch.points, pointCount());
  // Between the vertices of a texture its coordinates run evenly.
  longest_ = evenly_ = textured_ ? Vec2f{1.01f / float(patch.n), 1.01f / float(patch.m)} : Vec2f{2, 2};
  bend_.uu = -1;  // found when it is needed
  edges_.forget();
  // What a patch leaves goes to the next ones. Later ones get a few more, until they must lie over each other. Trims of
  // many pieces make thin triangles, each of which has to be divided all along the patch.
  const size_t thin = 64 * triangles, least = std::max(thin, size_t(32));
  const size_t more = std::min(least - std::min(cellsLeft_, least), cellsMore_);
  cellsLeft_ += more, cellsMore_ -= more;
  splitsLeft_ = std::max(splitsLeft_, std::min(thin, cellsLeft_));
  float& bent = patch.n == 1 ? longest_.y : longest_.x;
  bent = std::min(bent, longestOfStrip(patch, inside));
}

// Both ends are as fine as the nearer one must be: the lines have no points in between.
template <class P>
float PatchCells<P>::longestOfStrip(const Patch<P>& patch, bool inside) const {
  // What only casts shadows may lie anywhere.
  if ((inside && !view_.onlyCasts) || !view_.perspective || (patch.n == 1) == (patch.m == 1)) return 2;
  const Vec3f c[] = {place(patch.at(0, 0)), place(patch.at(patch.n, 0)), place(patch.at(0, patch.m)),
                     place(patch.at(patch.n, patch.m))};
  const auto [farthest, nearest] = std::ranges::minmax(c, {}, &Vec3f::z);
  // In about one depth each end is divided as its neighbours are there, or gaps would open.
  constexpr float deep = 2;
  if (farthest.z + view_.origin.z > deep * (nearest.z + view_.origin.z)) return 2;
  const float z = view_.seenDepth(nearest + view_.origin, c[1] - c[0], c[2] - c[0]);
  const float error = patch.bend({1, 1}).error(patch.n == 1 ? Vec2f{0, 1} : Vec2f{1, 0});
  const float tolerance = std::sqrt(view_.squaredTolerance(z, flatness));
  constexpr float narrowest = 1.0f / (1 << SurfaceView::stripHalvings);
  return error > tolerance ? std::max(std::sqrt(tolerance / error), narrowest) : 2;
}

template <class P>
TessVertex* PatchCells<P>::newVertex(Vec2f uv, Vec3f position) {
  TessVertex* vertex = output_.newVertex();
  vertex->position = position;
  if (normals_) vertex->normal = patch_.normalAt(uv, view_.least);
  if (textured_) {
    vertex->u = texture_.u.empty() ? uv.x : bernsteinValue(texture_.u, uv.x);
    vertex->v = texture_.v.empty() ? uv.y : bernsteinValue(texture_.v, uv.y);
  }
  return vertex;
}

template <class P>
Corner PatchCells<P>::middle(Side side, const Corner& from, const Corner& to) {
  const Vec2f uv = (from.uv + to.uv) * 0.5f;
  EdgeSplit& split = *side.split;
  if (split.patch != number_) split.vertex = newVertex(uv, split.point), split.patch = number_;
  return {uv, split.vertex};
}

template <class P>
EdgeSplit* PatchCells<P>::build(EdgeBuilder<P>& builder, const Corner& from, const Corner& to, float longest) const {
  std::array<P, maxBezierDegree + 1> curve;
  const size_t degree = patch_.curveBetween(from.uv, to.uv, curve.data());
  return build(builder, curve.data(), degree, inside_, from, to, longest);
}

template <class P>
EdgeSplit* PatchCells<P>::build(EdgeBuilder<P>& builder, const P* curve, size_t degree, bool inside, const Corner& from,
                                const Corner& to, float most) const {
  const Vec2f extent{std::fabs(to.uv.x - from.uv.x), std::fabs(to.uv.y - from.uv.y)};
  Vec2f longest{std::min(longest_.x, most), std::min(longest_.y, most)};
  if (degree == 1 && normals_ && !view_.onlyCasts) {
    // Along a straight line the surface may turn all the same.
    const Vec3f turn = to.vertex->normal - from.vertex->normal;
    if (dot(turn, turn) > leastTurn * leastTurn) {
      const float z = std::max(from.vertex->position.z, to.vertex->position.z);
      const float length = std::sqrt(distanceSq(from.vertex, to.vertex) / view_.squaredTolerance(z, shortest));
      const float pieces = std::max(std::min(std::sqrt(dot(turn, turn)) / leastTurn, length), 1.0f);
      longest = {std::min(longest.x, extent.x / pieces), std::min(longest.y, extent.y / pieces)};
    }
  }
  return builder.build(curve, degree, inside, extent, longest);
}

template <class P>
void PatchCells<P>::drawLine(Side side, const Corner& from, const Corner& to) {
  if (!side) {
    if (distanceSq(from.vertex, to.vertex) > view_.least && !isTorn(from, to))  // not at a pole
      output_.addSegment(from.vertex, to.vertex);
    return;
  }
  const Corner m = middle(side, from, to);
  drawLine(side.first(), from, m);
  drawLine(side.second(), m, to);
}

// Whether the line to the next corner leads through the infinite, where the straight one would cross the view.
template <class P>
bool PatchCells<P>::isTorn(const Corner& from, const Corner& to) const {
  if (!endless_) return false;
  std::array<P, maxBezierDegree + 1> curve;
  const size_t degree = patch_.curveBetween(from.uv, to.uv, curve.data());
  return passesInfinite(curve.data(), degree + 1);
}

template <class P>
void PatchCells<P>::drawWhole(const std::array<Corner, 4>& corners, const std::array<EdgeSplit*, 4>& sides) {
  if (!nets_[0]) nets_[0] = memory_.array<P>(pointCount());
  std::copy_n(patch_.points, pointCount(), nets_[0]);
  rectangle(nets_[0], {corners, sides, inside_}, 0);
}

template <class P>
void PatchCells<P>::drawTriangle(const std::array<Corner, 3>& corners, const std::array<Side, 3>& sides) {
  findBend();
  triangle(corners, sides, {bend_, inside_, false, false}, 0);
}

template <class P>
size_t PatchCells<P>::sideOf(const P* net, size_t side, P* curve) const {
  const size_t n = patch_.n, m = patch_.m, row = n + 1;
  const size_t degree = side < 2 ? n : m, step = side < 2 ? 1 : row;
  const P* const first = net + (side == 1 ? m * row : side == 3 ? n : 0);
  for (size_t i = 0; i <= degree; ++i) curve[i] = first[i * step];
  return degree;
}

template <class P>
bool PatchCells<P>::isPoint(const P* net, size_t side) const {
  std::array<P, maxBezierDegree + 1> curve;
  const size_t degree = sideOf(net, side, curve.data());
  const Vec3f off = place(curve[degree]) - place(curve[0]);
  return dot(off, off) <= view_.least;
}

template <class P>
void PatchCells<P>::rectangle(P* net, const Rectangle& given, size_t level) {
  Rectangle cell = given;
  if (!cell.inside && level > 0) {  // a whole patch is known to be seen
    const auto where = view_.placeOf(net, pointCount());
    if (where == SurfaceView::Place::Outside) return;
    cell.inside = where == SurfaceView::Place::Inside;
  }
  const auto& c = cell.corners;
  const auto& sides = cell.sides;
  // A straight side stays whole, for its neighbour has no point on it. Poles have no length, and nobody sees a gap
  // outside the view.
  const auto follows = [&](size_t side) {
    if (sides[side] || isPoint(net, side)) return true;
    if (cell.inside) return false;
    std::array<P, maxBezierDegree + 1> curve;
    const size_t degree = sideOf(net, side, curve.data());
    return view_.placeOf(curve.data(), degree + 1) == SurfaceView::Place::Outside;
  };
  bool flat = false;
  if (level < deepest) {
    // When there was enough division cells still follow their sides, for a diagonal would cut off a long arc.
    const bool enough = cellsLeft_ == 0;
    const auto isHalved = [&](size_t a, size_t b) {
      return enough ? sides[a] && sides[b] : (sides[a] || sides[b]) && follows(a) && follows(b);
    };
    bool alongU = isHalved(0, 1), alongV = isHalved(2, 3);
    const auto ends = [&] { return cell.inside || !passesInfinite(net, pointCount()); };
    if (!alongU && !alongV && !enough && !(flat = ends() && isFlat(net, c)))
      alongU = follows(0) && follows(1), alongV = follows(2) && follows(3);
    if (alongU || alongV) {
      if (!enough) --cellsLeft_;
      const bool wide = distanceSq(c[0].vertex, c[1].vertex) + distanceSq(c[2].vertex, c[3].vertex) >
                        distanceSq(c[0].vertex, c[2].vertex) + distanceSq(c[1].vertex, c[3].vertex);
      return halveAlong(alongU && (wide || !alongV), net, cell, level);
    }
  }
  size_t pole = 0;
  while (pole < 4 && (sides[pole] || !isPoint(net, pole) || isPoint(net, pole ^ 1))) ++pole;
  if (pole < 4 || !flat || std::ranges::any_of(sides, [](const EdgeSplit* side) { return side; }))
    return drawAsTriangles(cell, flat, pole);
  output_.addQuad(c[0].vertex, c[1].vertex, c[3].vertex, c[2].vertex);
}

template <class P>
void PatchCells<P>::halveAlong(bool u, P* net, const Rectangle& cell, size_t level) {
  P*& upper = nets_[level + 1];
  if (!upper) upper = memory_.array<P>(pointCount());
  const size_t row = patch_.n + 1, rows = patch_.m + 1;
  std::array<P, maxBezierDegree + 1> border;
  if (u) {
    for (size_t j = 0; j < rows; ++j) halve(patch_.n, net + j * row, upper + j * row), border[j] = upper[j * row];
  } else {
    for (size_t i = 0; i < row; ++i) halve(patch_.m, net + i, upper + i, row), border[i] = upper[i];
  }

  // Across the halved sides a and b, and along the other two.
  const auto& c = cell.corners;
  const size_t a = u ? 0 : 2, b = a + 1, low = u ? 2 : 0, high = low + 1;
  const auto halfway = [&](size_t side, const Corner& from, const Corner& to, const P& point) {
    if (cell.sides[side]) return middle({cell.sides[side]}, from, to);
    const Vec2f uv = (from.uv + to.uv) * 0.5f;
    // Cells that meet at a pole have the same point there, to the last bit.
    const Vec3f &p = from.vertex->position, &q = to.vertex->position;
    return Corner{uv, newVertex(uv, p == q ? p : place(point) + view_.origin)};
  };
  const size_t end = u ? rows - 1 : row - 1;
  const Corner onA = halfway(a, c[0], u ? c[1] : c[2], border[0]), onB = halfway(b, u ? c[2] : c[1], c[3], border[end]);
  EdgeSplit* const inner =
      cellsLeft_ ? build(edges_, border.data(), u ? patch_.m : patch_.n, cell.inside, onA, onB) : nullptr;

  Rectangle first = cell, second = cell;
  for (const size_t side : {a, b})
    if (const EdgeSplit* split = cell.sides[side])
      first.sides[side] = split->half[0], second.sides[side] = split->half[1];
  first.sides[high] = second.sides[low] = inner;
  first.corners[u ? 1 : 2] = second.corners[0] = onA;
  first.corners[3] = second.corners[u ? 2 : 1] = onB;
  rectangle(upper, second, level + 1);
  rectangle(net, first, level + 1);
}

// Along the shorter diagonal. In a flat cell with almost straight sides it is a straight line. With a pole as one of
// its sides the cell is a triangle itself.
template <class P>
void PatchCells<P>::drawAsTriangles(const Rectangle& cell, bool flat, size_t pole) {
  const auto& c = cell.corners;
  const std::array<Side, 4> s{Side{cell.sides[0]}, Side{cell.sides[1]}, Side{cell.sides[2]}, Side{cell.sides[3]}};
  const float tolerance = view_.squaredTolerance(c[0].vertex->position.z, flatness);
  flat = flat && std::max({sagSq(s[0], c[0], c[1]), sagSq(s[1], c[2], c[3]), sagSq(s[2], c[0], c[2]),
                           sagSq(s[3], c[1], c[3])}) <= tolerance;
  const bool last = cellsLeft_ == 0;
  if (!flat && !last) findBend();
  const Knowledge known{.bend = bend_, .inside = cell.inside, .flat = flat, .lifted = false, .last = last};
  if (pole == 0) return triangle({c[s[3] ? 1 : 0], c[3], c[2]}, {s[3], s[1].back(), s[2].back()}, known, 0);
  if (pole == 1) return triangle({c[0], c[1], c[s[3] ? 3 : 2]}, {s[0], s[3], s[2].back()}, known, 0);
  if (pole == 2) return triangle({c[s[1] ? 2 : 0], c[1], c[3]}, {s[0], s[3], s[1].back()}, known, 0);
  if (pole == 3) return triangle({c[0], c[s[1] ? 3 : 1], c[2]}, {s[0], s[1].back(), s[2].back()}, known, 0);
  if (distanceSq(c[0].vertex, c[3].vertex) < distanceSq(c[1].vertex, c[2].vertex)) {
    const Side diagonal = innerEdge(c[0], c[3], known);
    triangle({c[0], c[1], c[3]}, {s[0], s[3], diagonal.back()}, known, 0);
    triangle({c[0], c[3], c[2]}, {diagonal, s[1].back(), s[2].back()}, known, 0);
  } else {
    const Side diagonal = innerEdge(c[1], c[2], known);
    triangle({c[0], c[1], c[2]}, {s[0], diagonal, s[2].back()}, known, 0);
    triangle({c[1], c[3], c[2]}, {s[3], s[1].back(), diagonal.back()}, known, 0);
  }
}

// Without building the curve where it cannot be far from straight, or where there was enough division.
template <class P>
Side PatchCells<P>::innerEdge(const Corner& from, const Corner& to, const Knowledge& known) {
  if (known.last) return {};
  const Vec2f extent{std::fabs(to.uv.x - from.uv.x), std::fabs(to.uv.y - from.uv.y)};
  const auto isStraight = [&] {
    const float error = known.bend.error(extent), z = std::max(from.vertex->position.z, to.vertex->position.z);
    return error * error <= view_.squaredTolerance(z);
  };
  if (extent.x <= evenly_.x && extent.y <= evenly_.y && (known.flat || isStraight())) return {};
  return {build(edges_, from, to)};
}

// Whether the surface turns away from the eye in a cell or, if it goes on alike, in one beside it. All by which faces
// miss it shows there, and would hide the line of the contour.
template <class P>
bool PatchCells<P>::isAtContour(const std::array<Corner, 4>& c) const {
  if (!view_.hasEdges) return false;
  const auto facing = [this](const Corner& corner) {
    return dot(corner.vertex->normal, normalized(view_.towardsEye(corner.vertex->position)));
  };
  const auto [least, most] = std::minmax({facing(c[0]), facing(c[1]), facing(c[2]), facing(c[3])});
  const float turn = most - least;
  return least < turn && most > -turn;
}

// Whether all control points lie near the plane between the corners, or near a line where there is none.
template <class P>
bool PatchCells<P>::isFlat(const P* net, const std::array<Corner, 4>& corners) const {
  const size_t n = patch_.n, last = pointCount() - 1;
  const Vec3f p00 = place(net[0]), p10 = place(net[n]), p01 = place(net[last - n]), p11 = place(net[last]);
  const Vec3f centre = (p00 + p10 + p01 + p11) * 0.25f, d1 = p11 - p00, d2 = p10 - p01;
  // Not from the diagonals: those of a long strip are almost parallel, and floats then lose the plane.
  const Vec3f across = cross(p10 - p00 + (p11 - p01), p01 - p00 + (p11 - p10)) * 0.5f;
  const float area2 = dot(across, across), l1 = dot(d1, d1), l2 = dot(d2, d2);
  const float tolerance =
      view_.squaredTolerance(view_.seenDepth(centre + view_.origin, d1, d2), isAtContour(corners) ? 1 : flatness);
  const Vec3f along = l1 > l2 ? d1 : d2;
  const float length2 = std::max(l1, l2);
  for (size_t i = 0; i <= last; ++i) {
    const Vec3f off = place(net[i]) - centre;
    float distance2 = dot(off, off);
    if (area2 > tolerance * tolerance) {
      const float h = dot(off, across);
      distance2 = h * h / area2;
    } else if (length2 > tolerance) {
      const float s = dot(off, along);
      distance2 -= s * s / length2;
    }
    if (!(distance2 <= tolerance)) return false;
  }
  return true;
}

template <class P>
void PatchCells<P>::examine(const std::array<Corner, 3>& c, Knowledge& known, float sag) {
  const Vec2f low{std::min({c[0].uv.x, c[1].uv.x, c[2].uv.x}), std::min({c[0].uv.y, c[1].uv.y, c[2].uv.y})};
  const Vec2f high{std::max({c[0].uv.x, c[1].uv.x, c[2].uv.x}), std::max({c[0].uv.y, c[1].uv.y, c[2].uv.y})};
  Vec3f nearest = c[0].vertex->position;
  for (const Corner& corner : c)
    if (corner.vertex->position.z > nearest.z) nearest = corner.vertex->position;
  const float z = view_.seenDepth(nearest, c[1].vertex->position - c[0].vertex->position,
                                  c[2].vertex->position - c[0].vertex->position);
  const float tolerance = view_.squaredTolerance(z, flatness);
  const bool bulges = sag > tolerance;
  const auto isFlat = [&] {
    const float error = known.bend.error(high - low);
    return error * error <= tolerance;
  };
  known.flat = isFlat();
  if (known.inside && (known.flat || bulges)) return;
  if (!part_) part_ = memory_.array<P>(pointCount());
  patch_.part(low, high, part_);
  if (!known.inside) {
    const auto where = view_.placeOf(part_, pointCount());
    known.unseen = where == SurfaceView::Place::Outside, known.inside = where == SurfaceView::Place::Inside;
  }
  if (known.flat || known.unseen) return;
  known.bend = Patch<P>{patch_.n, patch_.m, part_}.bend(high - low);
  known.flat = isFlat();
}

// Thin triangles may stand steeply in the surface where it is curved, and turn over. They show the side that its
// normals tell, for else there would seem to be a fold, lit from behind. As casters all turn alike, for there is none.
template <class P>
void PatchCells<P>::emit(TessVertex* a, TessVertex* b, TessVertex* c) {
  const Vec3f &p = a->position, &q = b->position, &r = c->position;
  if (p == q || q == r || r == p) return;
  if (view_.onlyCasts) return output_.addTriangle(a, b, c);
  const Vec3f normal = cross(q - p, r - p), surface = a->normal + b->normal + c->normal, eye = view_.towardsEye(p);
  const float along = dot(normal, surface);
  const bool steep = along * along < 0.8f * dot(normal, normal) * dot(surface, surface);
  if ((steep ? dot(normal, eye) * dot(surface, eye) : along) < 0) std::swap(b, c);
  output_.addTriangle(a, b, c);
}

// The side that may be farthest from straight, if it lies outside the view; else 3.
template <class P>
size_t PatchCells<P>::bentUnseen(const std::array<Corner, 3>& c, const Bend& bend) const {
  size_t most = 3;
  float worst = 0;
  std::array<P, maxBezierDegree + 1> curve;
  for (size_t k = 0; k < 3; ++k) {
    const Corner &from = c[k], &to = c[(k + 1) % 3];
    const float error = bend.error({std::fabs(to.uv.x - from.uv.x), std::fabs(to.uv.y - from.uv.y)});
    const Vec3f p = from.vertex->position, q = to.vertex->position;
    if (!(error > worst) || error * error <= view_.squaredTolerance(view_.seenDepth(p.z > q.z ? p : q, q - p)))
      continue;
    const size_t degree = patch_.curveBetween(from.uv, to.uv, curve.data());
    if (view_.placeOf(curve.data(), degree + 1) == SurfaceView::Place::Outside) most = k, worst = error;
  }
  return most;
}

// A flat triangle gets straight lines between the points of its sides, others the surface's own.
template <class P>
void PatchCells<P>::triangle(const std::array<Corner, 3>& c, const std::array<Side, 3>& s, Knowledge known,
                             size_t level) {
  if (!known.flat && !known.last)
    examine(c, known, std::max({sagSq(s[0], c[0], c[1]), sagSq(s[1], c[1], c[2]), sagSq(s[2], c[2], c[0])}));
  if (known.unseen) return;
  known.last |= level >= deepest || cellsLeft_ == 0;
  known.flat |= known.last;
  if (!known.flat) --cellsLeft_;
  const size_t split = size_t(bool(s[0])) + bool(s[1]) + bool(s[2]);
  const auto go = [&](const Corner& p, const Corner& q, const Corner& r, Side pq, Side qr, Side rp) {
    triangle({p, q, r}, {pq, qr, rp}, known, level + 1);
  };
  if (split == 0) {
    if (known.flat || known.lifted) return emit(c[0].vertex, c[1].vertex, c[2].vertex);
    if (!known.inside)
      if (const size_t k = bentUnseen(c, known.bend); k < 3) {
        // Nobody sees that the neighbour has no point there.
        const Corner &from = c[k], &to = c[(k + 1) % 3], &third = c[(k + 2) % 3], m = corner((from.uv + to.uv) * 0.5f);
        const Side inner = innerEdge(m, third, known);
        go(from, m, third, {}, inner, {});
        return go(m, to, third, {}, {}, inner.back());
      }
    // Straight sides around a bulge.
    const Corner m = corner((c[0].uv + c[1].uv + c[2].uv) * (1 / 3.0f));
    const Side inner[] = {innerEdge(c[0], m, known), innerEdge(c[1], m, known), innerEdge(c[2], m, known)};
    known.lifted = true;
    for (size_t k = 0; k < 3; ++k) {
      const size_t next = (k + 1) % 3;
      go(c[k], c[next], m, s[k], inner[next], inner[k].back());
    }
    return;
  }
  known.lifted = false;

  // The longest of the sides that are halved.
  size_t a = 3;
  float length[3], second = 0;
  for (size_t k = 0; k < 3; ++k) {
    length[k] = s[k] ? distanceSq(c[k], c[(k + 1) % 3]) : 0;
    if (s[k] && (a == 3 || length[k] > length[a])) a = k;
  }
  for (size_t k = 0; k < 3; ++k)
    if (k != a) second = std::max(second, length[k]);
  size_t b = (a + 1) % 3, d = (a + 2) % 3;

  if (split == 1 || length[a] > longer * second) {
    const Corner m = middle(s[a], c[a], c[b]);
    const Side inner = innerEdge(m, c[d], known);
    go(c[a], m, c[d], s[a].first(), inner, s[d]);
    go(m, c[b], c[d], s[a].second(), s[b], inner.back());
  } else if (split == 2) {
    // The corner between both sides is cut off; the rest becomes two triangles.
    if (s[b]) a = b, b = (a + 1) % 3, d = (a + 2) % 3;
    const Corner m = middle(s[a], c[a], c[b]), q = middle(s[d], c[d], c[a]);
    const Side cut = innerEdge(m, q, known);
    go(c[a], m, q, s[a].first(), cut, s[d].second());
    if (distanceSq(m.vertex, c[d].vertex) < distanceSq(q.vertex, c[b].vertex)) {
      const Side inner = innerEdge(m, c[d], known);
      go(m, c[b], c[d], s[a].second(), s[b], inner.back());
      go(m, c[d], q, inner, s[d].first(), cut.back());
    } else {
      const Side inner = innerEdge(c[b], q, known);
      go(m, c[b], q, s[a].second(), inner, cut.back());
      go(c[b], c[d], q, s[b], s[d].first(), inner.back());
    }
  } else {
    const Corner ab = middle(s[0], c[0], c[1]), bc = middle(s[1], c[1], c[2]), ca = middle(s[2], c[2], c[0]);
    const Side x = innerEdge(ab, bc, known), y = innerEdge(bc, ca, known), z = innerEdge(ca, ab, known);
    go(c[0], ab, ca, s[0].first(), z.back(), s[2].second());
    go(ab, c[1], bc, s[0].second(), s[1].first(), x.back());
    go(ca, bc, c[2], y.back(), s[1].second(), s[2].first());
    go(ab, bc, ca, x, y, z);
  }
}

template class PatchCells<Vec3f>;
template class PatchCells<WeightedPoint>;
