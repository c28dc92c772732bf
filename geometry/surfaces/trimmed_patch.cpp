#include "geometry/surfaces/trimmed_patch.h"

#include <algorithm>
#include <array>

namespace {

constexpr int deepest = 16;  // halvings of one curve

// Room for n records with their defaults, the old one if it is large enough.
template <class T>
void renew(std::span<T>& records, size_t n, VertexArena& memory) {
  if (records.size() < n) records = {memory.array<T>(2 * n), 2 * n};
  std::fill_n(records.begin(), n, T());
}

}  // namespace

template <class P>
const Corner& TrimDrawer<P>::corner(uint32_t vertex) {
  Corner& c = corners_[vertex];
  if (!c.vertex) c = cells_.corner(trim_->vertices[vertex]);
  return c;
}

template <class P>
Side TrimDrawer<P>::side(uint32_t number, uint32_t from) {
  const TrimEdge& given = trim_->edges[number];
  Edge& edge = edges_[number];
  if (!edge.built) {
    const Corner &low = corner(given.from), &high = corner(given.to);
    edge = {isOnBorder(low.uv, high.uv) ? borders_->edge(low, high) : cells_.build(cells_.innerEdges(), low, high),
            true};
  }
  return {edge.split, from != given.from};
}

template <class P>
bool TrimDrawer<P>::isOnBorder(Vec2f from, Vec2f to) {
  return (from.x == to.x && (to.x == 0 || to.x == 1)) || (from.y == to.y && (to.y == 0 || to.y == 1));
}

template <class P>
void TrimDrawer<P>::draw(const PatchTrim& trim, const Borders& borders) {
  trim_ = &trim, borders_ = &borders;
  renew(corners_, trim.vertices.size(), memory_);
  renew(edges_, trim.edges.size(), memory_);
  if (parts_.needsFaces())
    for (const auto& [c, e] : trim.triangles)
      cells_.drawTriangle({corner(c[0]), corner(c[1]), corner(c[2])},
                          {side(e[0], c[0]), side(e[1], c[1]), side(e[2], c[2])});
  if (parts_.edges)
    for (uint32_t i = 0; i < trim.edges.size(); ++i) {
      const auto [from, to, kind] = trim.edges[i];
      if (kind == TrimEdge::Line ||
          (kind == TrimEdge::Border && borders.isDrawn(trim.vertices[from], trim.vertices[to])))
        cells_.drawLine(side(i, from), corner(from), corner(to));
    }
  for (const TrimCurve& curve : trim.curves) drawCurve(curve);
}

template <class P>
void TrimDrawer<P>::drawCurve(const TrimCurve& curve) {
  std::array<Vec3f, maxSplineDegree + 1> points;
  for (size_t i = 0; i <= curve.degree; ++i) {
    const Vec2f p = trim_->points[curve.firstPoint + i];
    points[i] = {p.x, p.y, 0};
  }
  const float* const weights = curve.firstWeight == TrimCurve::none ? nullptr : &trim_->weights[curve.firstWeight];
  const BezierSeg whole{curve.degree, points.data(), weights};
  const Corner &from = corner(curve.start), &to = corner(curve.end);
  splits_ = view_.mostSplits;
  if (curve.apex == TrimCurve::none)
    outward(whole, from, to, side(curve.edges[0], curve.start), 0);
  else
    inward(whole, corner(curve.apex), from, to, side(curve.edges[0], curve.apex), side(curve.edges[1], curve.apex), 0);
}

// Whether the surface's line between the ends can stand for the curve.
template <class P>
bool TrimDrawer<P>::isStraight(const BezierSeg& part) const {
  const Vec3f start = part.points[0], chord = part.points[part.degree] - start;
  const float length2 = dot(chord, chord);
  std::array<Vec3f, maxSplineDegree + 1> seen;
  bool straight = true;
  for (size_t i = 0; i <= part.degree; ++i) {
    const Vec3f p = part.points[i];
    const auto inPatch = [](Vec3f q) { return Vec2f{std::clamp(q.x, 0.0f, 1.0f), std::clamp(q.y, 0.0f, 1.0f)}; };
    seen[i] = cells_.patch().pointAt(inPatch(p));
    if (i == 0 || i == part.degree) continue;
    const float along = length2 > 0 ? std::clamp(dot(p - start, chord) / length2, 0.0f, 1.0f) : 0;
    const Vec3f off = seen[i] - cells_.patch().pointAt(inPatch(start + chord * along));
    straight &= dot(off, off) <= view_.squaredTolerance(seen[i].z + view_.origin.z);
  }
  return straight || view_.placeOf(seen.data(), part.degree + 1) == SurfaceView::Place::Outside;
}

template <class P>
void TrimDrawer<P>::outward(const BezierSeg& part, const Corner& from, const Corner& to, Side chord, int level) {
  if (level == deepest || splits_ == 0 || isStraight(part)) {
    if (parts_.edges) cells_.drawLine(chord, from, to);
    return;
  }
  --splits_;
  const BezierHalves halves(part);
  const Vec3f p = halves.second.points[0];
  const Corner middle = cells_.corner({p.x, p.y});
  const Side first = newSide(from, middle), second = newSide(middle, to);
  if (parts_.needsFaces()) cells_.drawTriangle({from, middle, to}, {first, second, chord.back()});
  outward(halves.first, from, middle, first, level + 1);
  outward(halves.second, middle, to, second, level + 1);
}

template <class P>
void TrimDrawer<P>::inward(const BezierSeg& part, const Corner& apex, const Corner& from, const Corner& to, Side toFrom,
                           Side toEnd, int level) {
  if (level == deepest || splits_ == 0 || isStraight(part)) {
    const Side chord = newSide(from, to);
    if (parts_.needsFaces()) cells_.drawTriangle({from, to, apex}, {chord, toEnd.back(), toFrom});
    if (parts_.edges) cells_.drawLine(chord, from, to);
    return;
  }
  --splits_;
  const BezierHalves halves(part);
  const Vec3f p = halves.second.points[0];
  const Corner middle = cells_.corner({p.x, p.y});
  const Side toMiddle = newSide(apex, middle);
  inward(halves.first, apex, from, middle, toFrom, toMiddle, level + 1);
  inward(halves.second, apex, middle, to, toMiddle, toEnd, level + 1);
}

template class TrimDrawer<Vec3f>;
template class TrimDrawer<WeightedPoint>;
