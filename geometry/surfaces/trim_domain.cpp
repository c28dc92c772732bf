#include "geometry/surfaces/trim_domain.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory_resource>
#include <optional>
#include <set>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "base/restore.h"
#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"
#include "kernel/splines/bezier_roots.h"

namespace {

constexpr PlaneBasis parameters{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
constexpr float same = 1e-5f;     // places on a patch's border that are one
constexpr float nothing = 1e-6f;  // the distance of a vertex from a side that it lies on

float laidOnBorder(float t, float near) { return std::fabs(t) < near ? 0 : std::fabs(t - 1) < near ? 1 : t; }

// The part of a patch, from 0 to 1 over it.
struct Window {
  Vec2f low, high;
  Vec3f map(Vec3f p) const {
    const Vec3f q = mapFreely(p);
    return {laidOnBorder(q.x, same), laidOnBorder(q.y, same), 0};
  }
  std::vector<Vec3f> map(const ContourRecord& piece) const {
    std::vector<Vec3f> points(piece.points, piece.points + piece.count);
    for (Vec3f& p : points) p = map(p);
    // A curve that only ends at a border keeps its way there.
    for (size_t i = 1; i + 1 < points.size() && piece.isCurve(); ++i)
      for (size_t k = 0; k < 2; ++k)
        if (points.front()[k] != points.back()[k]) points[i][k] = mapFreely(piece.points[i])[k];
    return points;
  }

 private:
  Vec3f mapFreely(Vec3f p) const { return {(p.x - low.x) / (high.x - low.x), (p.y - low.y) / (high.y - low.y), 0}; }
};

bool isWhole(const ContourList& part, const Window& window) {
  double area = 0;
  for (const ContourRecord& c : part) {
    if (c.isCurve()) return false;
    for (size_t i = 0; i < c.count; ++i) {
      const Vec3f p = window.map(c.points[i]);
      if ((p.x != 0 && p.x != 1) || (p.y != 0 && p.y != 1)) return false;
      if (i > 0) area += cross(to<double>(window.map(c.points[i - 1])), to<double>(p)).z / 2;
    }
  }
  return std::fabs(area) > 0.5;
}

// Vertices by their place: the pieces of a region have points of their own.
class Mesh {
 public:
  Mesh(PatchTrimDraft& draft, std::pmr::memory_resource* memory) : draft_(draft), vertices_(memory), edges_(memory) {}

  // The grid of the region may have moved it a little off the border.
  uint32_t vertex(Vec3f p) {
    const Vec2f at{laidOnBorder(p.x, nothing), laidOnBorder(p.y, nothing)};
    const auto [found, isNew] = vertices_.try_emplace({at.x, at.y}, uint32_t(draft_.vertices.size()));
    if (isNew) draft_.vertices.push_back(at);
    return found->second;
  }
  uint32_t edge(uint32_t a, uint32_t b) {
    const Vec2f p = draft_.vertices[a], q = draft_.vertices[b];
    if (std::tie(q.x, q.y) < std::tie(p.x, p.y)) std::swap(a, b);
    const auto [found, isNew] = edges_.try_emplace({a, b}, uint32_t(draft_.edges.size()));
    if (isNew) draft_.edges.push_back({a, b, TrimEdge::Inner});
    return found->second;
  }

 private:
  PatchTrimDraft& draft_;
  std::pmr::map<std::pair<float, float>, uint32_t> vertices_;
  std::pmr::map<std::pair<uint32_t, uint32_t>, uint32_t> edges_;
};

using Triangles = std::vector<std::array<uint32_t, 3>>;

// Triangles without area were left out: there a side passes through vertices that lie on it. Each triangle is divided
// there, so that neighbours have whole sides in common. `outline` runs around the triangles, counter-clockwise.
void divideAtVertices(Triangles& triangles, const std::vector<std::pair<uint32_t, uint32_t>>& outline,
                      const std::vector<Vec2f>& vertices, std::pmr::memory_resource* memory) {
  std::pmr::set<std::pair<uint32_t, uint32_t>> sides(memory);
  for (const auto& t : triangles)
    for (size_t k = 0; k < 3; ++k) sides.insert({t[k], t[(k + 1) % 3]});
  // The sides that miss a triangle, and where they lead.
  std::pmr::multimap<uint32_t, uint32_t> missing(memory);
  const std::pmr::set<std::pair<uint32_t, uint32_t>> outside(outline.begin(), outline.end(), memory);
  for (const auto& side : outside)
    if (!sides.contains(side)) missing.insert(side);
  for (const auto& [a, b] : sides)
    if (!outside.contains({a, b}) && !sides.contains({b, a})) missing.insert({b, a});
  if (missing.empty()) return;

  for (size_t i = 0; i < triangles.size(); ++i)
    for (size_t k = 0; k < 3; ++k) {
      const uint32_t a = triangles[i][k], b = triangles[i][(k + 1) % 3], c = triangles[i][(k + 2) % 3];
      if (outside.contains({a, b}) || sides.contains({b, a})) continue;
      // The nearest vertex on the way.
      const Vec2f way = vertices[b] - vertices[a];
      uint32_t next = b;
      float nearest = dot(way, way);
      for (auto [m, end] = missing.equal_range(a); m != end; ++m) {
        const Vec2f step = vertices[m->second] - vertices[a];
        const float along = dot(step, way), off = cross(step, way);
        if (m->second != b && m->second != c && along > 0 && along < nearest &&
            off * off <= nothing * nothing * dot(way, way))
          next = m->second, nearest = along;
      }
      if (next == b) continue;
      triangles[i] = {a, next, c};
      triangles.push_back({next, b, c});
      sides.insert({{a, next}, {next, b}, {next, c}, {c, next}});
      break;
    }
}

// Turns diagonals until no triangle has another's corner in its circle: narrow ones would seem to be folds where the
// surface is curved.
class DiagonalTurner {
 public:
  DiagonalTurner(Triangles& triangles, const std::vector<Vec2f>& vertices, std::pmr::memory_resource* memory)
      : triangles_(triangles), vertices_(vertices), sides_(memory), waiting_(memory) {}

  void run() {
    for (uint32_t i = 0; i < triangles_.size(); ++i) place(i, triangles_[i]);
    // Each turn makes the smallest angles larger; rounding could go round in circles.
    for (size_t left = 20 * triangles_.size(); left > 0 && !waiting_.empty(); --left) {
      const auto [a, b] = waiting_.back();
      waiting_.pop_back();
      const auto first = sides_.find(key(a, b)), second = sides_.find(key(b, a));
      if (first == sides_.end() || second == sides_.end()) continue;
      const uint32_t i = first->second, j = second->second, c = third(i, a, b), d = third(j, a, b);
      if (!isBetter(a, b, c, d)) continue;
      // Both sides of the old diagonal become those of the new one, in the same memory.
      for (auto [side, now] : {std::pair(first, key(c, d)), {second, key(d, c)}}) {
        auto node = sides_.extract(side);
        node.key() = now;
        sides_.insert(std::move(node));
      }
      place(i, {a, d, c}), place(j, {d, b, c});
    }
  }

 private:
  static uint64_t key(uint32_t a, uint32_t b) { return uint64_t(a) << 32 | b; }
  uint32_t third(uint32_t triangle, uint32_t a, uint32_t b) const {
    const auto& t = triangles_[triangle];
    return t[0] ^ t[1] ^ t[2] ^ a ^ b;
  }
  void place(uint32_t i, const std::array<uint32_t, 3>& t) {
    triangles_[i] = t;
    for (size_t k = 0; k < 3; ++k) {
      const uint32_t a = t[k], b = t[(k + 1) % 3];
      sides_[key(a, b)] = i;
      waiting_.push_back({a, b});
    }
  }
  // Whether the diagonal from c to d parts the quadrangle a, d, b, c better than the one from a to b.
  bool isBetter(uint32_t a, uint32_t b, uint32_t c, uint32_t d) const {
    const auto from = [&](uint32_t p, uint32_t q) {
      return Vec2d{double(vertices_[q].x) - vertices_[p].x, double(vertices_[q].y) - vertices_[p].y};
    };
    const Vec2d ca = from(c, a), cb = from(c, b), da = from(d, a), db = from(d, b), dc = from(d, c);
    if (!(cross(dc, da) < 0 && cross(dc, db) > 0) && !(cross(dc, da) > 0 && cross(dc, db) < 0)) return false;
    // Both angles over the diagonal are more than a half turn.
    const double sine = std::fabs(cross(ca, cb)) * dot(da, db) + dot(ca, cb) * std::fabs(cross(da, db));
    return sine < -1e-9 * length(ca) * length(cb) * length(da) * length(db);
  }

  Triangles& triangles_;
  const std::vector<Vec2f>& vertices_;
  std::pmr::unordered_map<uint64_t, uint32_t> sides_;  // the triangle to the left of each
  std::pmr::vector<std::pair<uint32_t, uint32_t>> waiting_;
};

PatchTrimDraft draftOf(const BuiltRegion& region) {
  PatchTrimDraft draft;
  std::array<std::byte, 8192> room;  // few trims need more in a patch
  std::pmr::monotonic_buffer_resource memory(room.data(), room.size());
  Mesh mesh(draft, &memory);
  const auto at = [&](size_t point) { return mesh.vertex(region.points[point]); };
  Triangles triangles;
  for (size_t i = 0; i + 2 < region.triangles.size(); i += 3) {
    const uint32_t a = at(region.triangles[i]), b = at(region.triangles[i + 1]), c = at(region.triangles[i + 2]);
    if (a != b && b != c && c != a) triangles.push_back({a, b, c});
  }
  std::vector<std::pair<uint32_t, uint32_t>> outline;
  for (const CurvePiece& piece : region.pieces) {
    const size_t first = size_t(piece.firstPoint), count = piece.count(), last = first + count - 1;
    if (piece.word & CurvePiece::Straight) {
      for (size_t i = first; i < last; ++i)
        if (const uint32_t a = at(i), b = at(i + 1); a != b) {
          outline.push_back({a, b});
          draft.edges[mesh.edge(a, b)].kind = TrimEdge::Line;
        }
      continue;
    }
    const uint32_t start = at(first), end = at(last);
    if (start == end) continue;
    TrimCurve curve{
        uint32_t(draft.points.size()), TrimCurve::none, uint32_t(count - 1), start, end, TrimCurve::none, {}};
    for (size_t i = first; i <= last; ++i) draft.points.push_back({region.points[i].x, region.points[i].y});
    if (piece.firstWeight >= 0) {
      curve.firstWeight = uint32_t(draft.weights.size());
      const auto weights = region.weights.begin() + piece.firstWeight;
      draft.weights.insert(draft.weights.end(), weights, weights + ptrdiff_t(count));
    }
    if (piece.word & CurvePiece::Inward) {
      curve.apex = at(last + 1);
      curve.edges = {mesh.edge(curve.apex, start), mesh.edge(curve.apex, end)};
      outline.insert(outline.end(), {{start, curve.apex}, {curve.apex, end}});
    } else {
      curve.edges = {mesh.edge(start, end), 0};
      outline.push_back({start, end});
    }
    draft.curves.push_back(curve);
  }
  divideAtVertices(triangles, outline, draft.vertices, &memory);
  DiagonalTurner(triangles, draft.vertices, &memory).run();
  for (const auto& [a, b, c] : triangles)
    draft.triangles.push_back({{a, b, c}, {mesh.edge(a, b), mesh.edge(b, c), mesh.edge(c, a)}});
  return draft;
}

// Where trims come so near to a border of the patch that hardly a face fits between, they run along it: else the border
// would be open there.
void layAlongBorder(RegionTessellator& cell, size_t k, float border) {
  constexpr float near = 2 * same;
  const auto isNear = [&](Vec3f p) { return std::fabs(p[k] - border) < near * 1.01f; };
  const auto laid = [&](Vec3f p) { return p[k] = border, p; };
  const float inwards = border == 0 ? 1 : -1;
  const Vec3f normal = k == 0 ? Vec3f{inwards, 0, 0} : Vec3f{0, inwards, 0};
  ContourList list;
  for (const ContourRecord& piece : cell.contours) {
    const std::span<Vec3f> points(piece.points, piece.count);
    if (!piece.isCurve()) {
      bool before = false;
      for (size_t i = 0; i < points.size(); ++i) {
        const bool now = isNear(points[i]), alone = !before && (i + 1 == points.size() || !isNear(points[i + 1]));
        if (now && !alone) points[i] = laid(points[i]);
        before = now;
      }
      list.append(piece);
      continue;
    }
    const auto add = [&](const ContourRecord& part) {
      const BezierSeg curve = part.segment();
      const Vec3f first = part.first(), last = part.last(), way = last - first;
      const bool along = isNear(curve.pointAt(0.25f)) && isNear(curve.pointAt(0.5f)) && isNear(curve.pointAt(0.75f)) &&
                         isNear(first) && isNear(last) && dot(way, way) > 16 * near * near;
      list.append(along ? cell.line(std::array{first, laid(first), laid(last), last}) : part);
      list.back().flags = part.flags;
    };
    PlaneSides sides;
    ContourRecord rest = piece;
    float start = 0;
    for (const float t : intersectPlane(piece.segment(), normal, border * inwards + near, sides)) {
      if (t - start < 1e-5f || t > 1 - 1e-5f) continue;
      const auto [part, after] = cell.parts(rest, (t - start) / (1 - start));
      add(part);
      rest = after, start = t;
    }
    add(rest);
  }
  cell.takeContours(std::move(list));
}

// Patches that meet at a border meet at the same places on it. A piece of a border that only one of them has is an edge
// of the trims.
class BorderMatcher {
 public:
  BorderMatcher(std::vector<PatchTrimDraft>& drafts, const TrimOptions& options) : drafts_(drafts), options_(options) {}

  void run() {
    for (PatchTrimDraft& d : drafts_)
      for (Vec2f& p : d.vertices)
        for (size_t k = 0; k < 2; ++k)
          if (p[k] == 0 || p[k] == 1) places_.push_back({border(d, k, p[k] == 1), &p[1 - k]});
    std::ranges::sort(places_, [](const Place& a, const Place& b) {
      return std::tie(a.border, *a.value) < std::tie(b.border, *b.value);
    });
    for (size_t i = 1; i < places_.size(); ++i)
      if (places_[i].border == places_[i - 1].border && *places_[i].value - *places_[i - 1].value < same)
        *places_[i].value = *places_[i - 1].value;

    for (const Place& place : places_)
      if (std::vector<float>& values = inner_[place.border];
          *place.value > 0 && *place.value < 1 && (values.empty() || values.back() != *place.value))
        values.push_back(*place.value);
    places_.clear();
    for (PatchTrimDraft& d : drafts_) divideSides(d);

    for (PatchTrimDraft& d : drafts_) forEachPiece(d, [&](const Piece& piece, TrimEdge*) { ++uses_[piece]; });
    for (PatchTrimDraft& d : drafts_) {
      bool alone = false;
      forEachPiece(d, [&](const Piece& piece, TrimEdge*) { alone |= isAlone(piece); });
      if (alone && d.vertices.empty()) d = wholePatch(d);  // a trim runs along it
    }
    for (PatchTrimDraft& d : drafts_)
      forEachPiece(d, [&](const Piece& piece, TrimEdge* edge) {
        if (!edge) return;
        if (isAlone(piece)) return;
        const auto [direction, number, patch] = std::get<0>(piece);
        const bool upper = d.place[direction] == number;  // the border is at its 0
        edge->kind = upper && number > 0 ? TrimEdge::Inner : TrimEdge::Border;
      });
  }

 private:
  using Border = std::tuple<size_t, size_t, size_t>;  // direction, number of the break, patch along it
  using Piece = std::tuple<Border, float, float>;
  struct Place {
    Border border;
    float* value;
  };

  Border border(const PatchTrimDraft& d, size_t direction, bool upper) const {
    size_t number = d.place[direction] + upper;
    if (options_.closed[direction] && number + 1 == options_.breaks[direction].size()) number = 0;
    return {direction, number, d.place[1 - direction]};
  }

  // Within the surface, with nothing on its other side.
  bool isAlone(const Piece& piece) const {
    const auto [direction, number, patch] = std::get<0>(piece);
    const bool outside = number == 0 || number + 1 == options_.breaks[direction].size();
    return uses_.at(piece) < 2 && (!outside || options_.closed[direction]);
  }

  // As two triangles.
  static PatchTrimDraft wholePatch(const PatchTrimDraft& d) {
    PatchTrimDraft whole;
    whole.place = d.place;
    whole.vertices = {{0, 0}, {1, 0}, {0, 1}, {1, 1}};
    whole.edges = {{0, 1, TrimEdge::Line},
                   {2, 3, TrimEdge::Line},
                   {0, 2, TrimEdge::Line},
                   {1, 3, TrimEdge::Line},
                   {2, 1, TrimEdge::Inner}};
    whole.triangles = {{{0, 1, 2}, {0, 4, 2}}, {{1, 3, 2}, {3, 1, 4}}};
    return whole;
  }

  // At the places that the patch on the other side has on its border.
  void divideSides(PatchTrimDraft& d) const {
    const auto innerOf = [&](size_t direction, bool upper) -> std::span<const float> {
      const auto found = inner_.find(border(d, direction, upper));
      return found == inner_.end() ? std::span<const float>() : found->second;
    };
    if (d.vertices.empty()) {
      if (innerOf(0, false).empty() && innerOf(0, true).empty() && innerOf(1, false).empty() &&
          innerOf(1, true).empty())
        return;
      d = wholePatch(d);
    }
    const auto firstPlace = [&](const TrimEdge& edge) -> std::optional<Vec2f> {
      const Vec2f p = d.vertices[edge.from], q = d.vertices[edge.to];
      for (size_t k = 0; k < 2; ++k) {
        if (edge.kind == TrimEdge::Inner || p[k] != q[k] || (p[k] != 0 && p[k] != 1)) continue;
        const std::span<const float> inner = innerOf(k, p[k] == 1);
        const auto next = std::ranges::upper_bound(inner, p[1 - k]);
        if (next != inner.end() && *next < q[1 - k]) return k == 0 ? Vec2f{p.x, *next} : Vec2f{*next, p.y};
      }
      return std::nullopt;
    };
    for (size_t t = 0; t < d.triangles.size(); ++t)
      for (size_t side = 0; side < 3;)
        if (const auto place = firstPlace(d.edges[d.triangles[t].edges[side]]))
          divide(d, t, side, *place), side = 0;  // its sides have changed their places
        else
          ++side;
  }

  // Leaves the part with the first corner of the side, and appends the other one.
  static void divide(PatchTrimDraft& d, size_t triangle, size_t side, Vec2f place) {
    const TrimTriangle whole = d.triangles[triangle];
    const uint32_t middle = uint32_t(d.vertices.size()), upper = uint32_t(d.edges.size()), inner = upper + 1;
    const size_t next = (side + 1) % 3, last = (side + 2) % 3;
    const uint32_t from = whole.corners[side], to = whole.corners[next], third = whole.corners[last];
    const uint32_t lower = whole.edges[side];
    d.vertices.push_back(place);
    const Vec2f opposite = d.vertices[third];
    d.edges.push_back({middle, d.edges[lower].to, TrimEdge::Line});
    const bool rises = std::tie(place.x, place.y) < std::tie(opposite.x, opposite.y);
    d.edges.push_back({rises ? middle : third, rises ? third : middle, TrimEdge::Inner});
    const bool forth = d.edges[lower].from == from;
    d.edges[lower].to = middle;
    d.triangles[triangle] = {{from, middle, third}, {forth ? lower : upper, inner, whole.edges[last]}};
    d.triangles.push_back({{middle, to, third}, {forth ? upper : lower, whole.edges[next], inner}});
  }

  template <class F>
  void forEachPiece(PatchTrimDraft& d, F visit) const {
    if (d.vertices.empty())
      for (size_t k = 0; k < 4; ++k) visit(Piece{border(d, k / 2, k % 2), 0, 1}, static_cast<TrimEdge*>(nullptr));
    for (TrimEdge& edge : d.edges) {
      const Vec2f p = d.vertices[edge.from], q = d.vertices[edge.to];
      for (size_t k = 0; k < 2; ++k)
        if (edge.kind != TrimEdge::Inner && p[k] == q[k] && (p[k] == 0 || p[k] == 1))
          visit(Piece{border(d, k, p[k] == 1), p[1 - k], q[1 - k]}, &edge);
    }
  }

  std::vector<PatchTrimDraft>& drafts_;
  const TrimOptions& options_;
  std::vector<Place> places_;
  std::map<Border, std::vector<float>> inner_;  // the places between the corners, ascending
  std::map<Piece, int> uses_;
};

constexpr RegionOptions asOne{.unite = true, .leftovers = false};

// The area within the trims, in whatever direction they run: loops that lie in others, even if they touch them, cut
// holes, and those that overlap or come twice are one. An outline's holes may stick out of it.
BuiltRegion resolvedTrims(RegionTessellator& trims, bool holesAlone) {
  ContourList contours = trims.duplicateContours(trims.contours);
  trims.takeContours({});
  const std::vector<RegionTessellator::LoopPlace> places = trims.placesOfLoops(contours, !holesAlone);
  const std::vector<ContourList::Loop> loops = contours.loops();
  const size_t deepest = std::ranges::max_element(places, {}, &RegionTessellator::LoopPlace::depth)->depth;
  for (size_t depth = 0; depth <= deepest; ++depth) {
    ContourList level;
    for (size_t i = 0; i < loops.size(); ++i) {
      if (places[i].depth != depth) continue;
      if (places[i].clockwise) ContourList::reverse(loops[i]);
      loops[i].front().flags = ContourRecord::NewLoop;
      level.append(loops[i]);
    }
    RegionTessellator united;
    united.takeContours(std::move(level));
    united.setPlane(parameters);
    BuiltRegion region = buildRegion(united, asOne);
    if (deepest == 0) return region;
    addLoops(trims, region);
  }
  return buildRegion(trims, {.leftovers = false});
}

}  // namespace

std::vector<PatchTrimDraft> tessellateTrimmedDomain(RegionTessellator& trims, const TrimOptions& options) {
  if (trims.contours.empty()) return {};

  // All is made in their tessellator, which keeps its memory for the next surfaces.
  const AtExit putBack([&trims, given = trims.contours]() mutable { trims.takeContours(std::move(given)); });
  trims.setPlane(parameters);
  const BuiltRegion outline = resolvedTrims(trims, options.holes);
  RegionTessellator& whole = trims;
  whole.takeContours({});
  if (options.holes) {
    const Vec3f frame[] = {{-0.5f, -0.5f, 0}, {1.5f, -0.5f, 0}, {1.5f, 1.5f, 0}, {-0.5f, 1.5f, 0}};
    whole.addClosedContour({4, frame});
  } else if (outline.empty()) {
    return {};
  }
  addLoops(whole, outline);
  whole.orientLoops();

  const auto cut = [&](size_t direction, float at) {
    return whole.clipToPlane(true, direction == 0 ? Vec3f{1, 0, 0} : Vec3f{0, 1, 0}, at);
  };
  for (size_t k = 0; k < 2; ++k) {
    whole.contours = cut(k, 0).front;
    whole.contours = cut(k, 1).back;
  }

  std::vector<PatchTrimDraft> drafts;
  RegionTessellator cell;
  const auto& [us, vs] = options.breaks;
  for (uint32_t j = 0; j + 1 < vs.size() && !whole.contours.empty(); ++j) {
    if (vs[j + 1] == vs[j]) continue;  // a gap
    ContourList above;
    if (j + 2 < vs.size()) {
      RegionTessellator::Sides sides = cut(1, vs[j + 1]);
      above = std::move(sides.front), whole.contours = std::move(sides.back);
    }
    for (uint32_t i = 0; i + 1 < us.size() && !whole.contours.empty(); ++i) {
      if (us[i + 1] == us[i]) continue;
      ContourList right;
      if (i + 2 < us.size()) {
        RegionTessellator::Sides sides = cut(0, us[i + 1]);
        right = std::move(sides.front), whole.contours = std::move(sides.back);
      }
      const Window window{{us[i], vs[j]}, {us[i + 1], vs[j + 1]}};
      if (isWhole(whole.contours, window)) {
        drafts.emplace_back().place = {i, j};
      } else {
        cell.reset();
        for (const ContourRecord& c : whole.contours) {
          const std::vector<Vec3f> points = window.map(c);
          cell.pendingFlags |= c.flags & ContourRecord::LoopStart;
          cell.addPolylineContours(c.kind, {points.size(), points.data()}, c.weights);
        }
        cell.setPlane(parameters);
        for (size_t k = 0; k < 4; ++k) layAlongBorder(cell, k / 2, float(k % 2));
        PatchTrimDraft draft = draftOf(buildRegion(cell, asOne));
        draft.place = {i, j};
        if (!draft.triangles.empty() || !draft.curves.empty()) drafts.push_back(std::move(draft));
      }
      whole.contours = std::move(right);
    }
    whole.contours = std::move(above);
  }
  BorderMatcher(drafts, options).run();
  return drafts;
}
