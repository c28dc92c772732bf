// Collects what a host tells of a B-spline surface, and adds it when all is there.
#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "base/restore.h"
#include "displaylist/builder.h"
#include "geometry/surfaces/spline_surf.h"
#include "geometry/surfaces/trim_levels.h"
#include "kernel/regions/region_tessellator.h"
#include "kernel/splines/bezier.h"
#include "kernel/splines/bspline.h"
#include "rendara/surfaces.h"

// The surface that is being built.
struct OpenSurface {
  enum class Kind { None, Rows, Mesh } kind = Kind::None;
  std::array<size_t, 2> degree{}, poleCount{};  // along the rows (u), and from row to row
  std::array<size_t, 2> usedPoles{};            // that the knots can carry
  std::array<int, 2> closure{};
  std::array<Knots, 2> knots;
  bool hasKnots = false;  // the host gave them
  std::vector<Vec3d> poles;
  std::vector<float> weights;  // for all poles, once one row has some
  bool trimsAreHoles = false;
  std::optional<int32_t> trimCurve;  // the last trim was a piece of this one
  std::array<bool, 2> meshClosed{};

  bool complete() const { return kind != Kind::None && poles.size() == poleCount[0] * poleCount[1]; }
};

namespace {

// Points of the caller's, row after row: poles, or those of Bezier patches. Without weights they are all 1.
struct Net {
  std::array<size_t, 2> count{};
  std::span<Vec3f> points;
  std::span<float> weights;

  // Along the rows, or from row to row.
  SplineRow::Steps steps(size_t k) const {
    return k == 0 ? SplineRow::Steps{1, count[0]} : SplineRow::Steps{count[0], 1};
  }
};

OpenSurface* openSurface(RDElement* element) {
  OpenElementState* const builder = builderOf(element);
  return builder && builder->construct.surfaceStage ? builder->openSurface.get() : nullptr;
}

bool isSound(Vec3d p) { return isFinite(to<float>(p)); }

// Orders, closures and poles as a surface can have them.
bool isSound(int64_t degree, int32_t closure, int64_t poles) {
  return degree >= 1 && degree <= int64_t(maxSplineDegree) && poles >= std::max<int64_t>(degree + (closure ? 0 : 1), 2);
}

std::span<const double> knotsOf(const double* knots, int32_t count) {
  const std::span<const double> all(knots, knots && count > 0 ? size_t(count) : 0);
  return std::ranges::all_of(all, [](double k) { return std::isfinite(k); }) ? all : std::span<const double>();
}

// How the lines of poles in a direction become chains of patches. A last pole that repeats the first one is dropped, in
// all lines or in none.
SplineRow rowIn(size_t k, const OpenSurface& s, const Net& net, float tolerance) {
  const SplineRow::Steps steps = net.steps(k);
  bool repeats = tolerance > 0;
  for (size_t line = 0; line < net.count[1 - k] && repeats; ++line) {
    const Vec3f* const first = &net.points[line * steps.row];
    const Vec3f gap = *first - first[(s.usedPoles[k] - 1) * steps.point];
    repeats = dot(gap, gap) < tolerance;
  }
  return {s.degree[k], s.knots[k], s.usedPoles[k], s.closure[k], repeats};
}

void convert(size_t k, const SplineRow& row, const Net& from, const Net& to) {
  row.convert(from.count[1 - k], from.points.data(), from.weights.empty() ? nullptr : from.weights.data(),
              from.steps(k), to.points.data(), to.weights.data(), to.steps(k));
}

// Whether the surface meets itself at both ends of a direction. Then they are one to the last bit.
bool closeSeam(const Net& net, size_t k, float tolerance) {
  const size_t lines = net.count[1 - k], step = k == 0 ? net.count[0] : 1;
  const size_t last = (net.count[k] - 1) * (k == 0 ? 1 : net.count[0]);
  for (size_t line = 0; line < lines; ++line) {
    const Vec3f gap = net.points[line * step + last] - net.points[line * step];
    if (!(dot(gap, gap) <= tolerance)) return false;
  }
  for (size_t line = 0; line < lines; ++line) net.points[line * step + last] = net.points[line * step];
  return true;
}

// The surface has creases where a knot is repeated, if only nearly.
std::vector<uint8_t> bordersOf(const Knots& knots, const std::vector<float>& breaks) {
  const float near = std::min(1e-4f, 0.02f / float(breaks.size()));
  std::vector<uint8_t> found;
  for (size_t i = 0; i < breaks.size(); ++i) {
    const auto first = std::ranges::upper_bound(knots.values, breaks[i] - near);
    const auto last = std::ranges::lower_bound(knots.values, breaks[i] + near);
    found.push_back(last - first > 1 ? PatchBorder::Crease : 0);
    if (i + 1 < breaks.size() && breaks[i + 1] == breaks[i]) found.back() |= PatchBorder::Gap;
  }
  return found;
}

bool isFlat(const Net& net, float tolerance) {
  const Vec3f a = net.points[0], normal = normalized(cross(net.points[1] - a, net.points[2] - a));
  const float off = dot(normal, net.points[3] - a);
  return off * off < tolerance;
}

// How far the surface goes at most for a step of 1 in each parameter, of which it has as much.
Vec2f speedOf(const Net& net, std::array<size_t, 2> degree, const std::array<std::vector<float>, 2>& breaks) {
  float least = 1, most = 1;
  if (!net.weights.empty()) {
    const auto [low, high] = std::ranges::minmax_element(net.weights);
    least = *low, most = *high;
  }
  const float bend = most * most / (least * least);  // weights draw the surface to some poles
  Vec2f speed;
  for (size_t k = 0; k < 2; ++k) {
    const size_t step = k == 0 ? 1 : net.count[0];
    for (size_t i = 0; i + step < net.points.size(); ++i) {
      const size_t along = k == 0 ? i % net.count[0] : i / net.count[0];
      if (along + 1 == net.count[k]) continue;
      const size_t patch = along / degree[k];
      const float part = breaks[k][patch + 1] - breaks[k][patch];
      if (part == 0) continue;
      speed[k] = std::max(speed[k], length(net.points[i + step] - net.points[i]) * float(degree[k]) * bend / part);
    }
  }
  return speed;
}

void addSurface(OpenElementState& builder, OpenSurface& s) {
  builder.setOriginOnce(s.poles[0]);
  std::vector<Vec3f> poles(s.poles.size());
  builder.toLocal(poles.size(), s.poles.data(), poles.data());
  const float near = boxToleranceSq(poles);
  const Net given{s.poleCount, poles, s.weights};
  const SplineRow row = rowIn(0, s, given, near);
  std::vector<Vec3f> rowPoints(row.pointCount() * given.count[1]);
  std::vector<float> rowWeights(given.weights.empty() ? 0 : rowPoints.size());
  const Net rows{{row.pointCount(), given.count[1]}, rowPoints, rowWeights};
  convert(0, row, given, rows);
  const SplineRow column = rowIn(1, s, rows, near);
  Net net{{rows.count[0], column.pointCount()}, {}, {}};
  if (net.count[0] <= s.degree[0] || net.count[1] <= s.degree[1]) return;

  // They may be the most of a drawing, so that they are made where they stay. Weights and borders lie behind them.
  GenericPool& pool = builder.cache->geometryPool;
  const std::array<std::vector<float>, 2> breaks{row.breaks(), column.breaks()};
  const std::vector<uint8_t> flags[] = {bordersOf(s.knots[0], breaks[0]), bordersOf(s.knots[1], breaks[1])};
  const size_t size = net.count[0] * net.count[1], weightCount = given.weights.empty() ? 0 : size;
  const size_t bytes = weightCount * sizeof(float) + (s.hasKnots ? flags[0].size() + flags[1].size() : 0);
  auto giveBack = [&pool](Vec3f* p) { pool.free(p); };
  std::unique_ptr<Vec3f, decltype(giveBack)> points(
      pool.array<Vec3f>(size + (bytes + sizeof(Vec3f) - 1) / sizeof(Vec3f)), giveBack);
  net.points = {points.get(), size};
  net.weights = {reinterpret_cast<float*>(points.get() + size), weightCount};
  convert(1, column, rows, net);

  builder.head->growRange(size, net.points.data());
  const Vec3f corners[] = {builder.head->rangeMin, builder.head->rangeMax};
  // Points that lie towards the infinite say nothing of the size.
  const bool endless = std::ranges::any_of(net.weights, [](float w) { return w <= 0; });
  const float tolerance = boxToleranceSq(endless ? std::span<const Vec3f>(poles) : corners);
  const std::array<bool, 2> meets{closeSeam(net, 0, tolerance), closeSeam(net, 1, tolerance)};
  std::vector<TrimLevelDraft> trims;
  if (!builder.tessellator->contours.empty())
    trims = trimLevels(*builder.tessellator, {breaks, meets, s.trimsAreHoles}, speedOf(net, s.degree, breaks));

  SplineSurf& surface = *builder.add<SplineSurf>();
  surface.net.degree = s.degree, surface.net.count = net.count;
  for (size_t k = 0; k < 2; ++k) surface.net.closed[k] = (s.closure[k] || s.meshClosed[k]) && meets[k];
  surface.net.tolerance = tolerance;
  surface.net.textureRows = &surface.textureRows;
  surface.net.points = points.release();
  if (!trims.empty()) surface.net.trims = store(pool, trims[0].patches);
  for (size_t i = trims.size(); i-- > 1;) {
    CoarserTrims* const level = pool.array<CoarserTrims>(1);
    *level = {trims[i].error, store(pool, trims[i].patches), const_cast<CoarserTrims*>(surface.net.coarserTrims)};
    surface.net.coarserTrims = level;
  }
  surface.net.facets = size == 4 && tolerance > 0 && isFlat(net, tolerance);

  if (!net.weights.empty()) surface.net.weights = net.weights.data();
  uint8_t* bits = reinterpret_cast<uint8_t*>(net.weights.data() + net.weights.size());
  for (size_t k = 0; k < 2 && s.hasKnots; ++k)
    surface.net.borders[k] = bits, bits = std::ranges::copy(flags[k], bits).out;
}

// Adds a row's or a mesh's poles, if all of them are sound. `record` gives pole i: its weight comes fourth, and its
// coordinates are multiplied by it where `multiplied` is set.
template <class Record>
void addPoles(OpenSurface& s, size_t n, bool weighted, bool multiplied, Record record) {
  std::vector<Vec3d> poles;
  std::vector<float> weights;
  poles.reserve(n);
  for (size_t i = 0; i < n; ++i) {
    const std::array<double, 4> r = record(i);
    const Vec3d p = Vec3d{r[0], r[1], r[2]} * (multiplied ? 1 / r[3] : 1.0);
    if (!isSound(p) || !std::isfinite(float(r[3]))) return;
    poles.push_back(p), weights.push_back(float(r[3]));
  }
  if (weighted && s.weights.empty()) s.weights.assign(s.poles.size(), 1.0f);
  s.poles.insert(s.poles.end(), poles.begin(), poles.end());
  if (weighted || !s.weights.empty()) s.weights.insert(s.weights.end(), weights.begin(), weights.end());
}

// The pieces between two parameters, the first and the last one cut.
BezierChain part(const BezierChain& chain, const std::vector<float>& breaks, float from, float to) {
  const size_t d = chain.degree;
  BezierChain out{d, {}, {}, {}};
  std::array<Vec3f, 2 * maxSplineDegree + 1> points;
  std::array<float, 2 * maxSplineDegree + 1> weights;
  for (size_t k = 0; k + 1 < breaks.size(); ++k) {
    const float low = breaks[k], size = breaks[k + 1] - low;
    const float a = std::clamp((from - low) / size, 0.0f, 1.0f), b = std::clamp((to - low) / size, 0.0f, 1.0f);
    if (!(b - a > 1e-6f)) continue;
    const bool rational = !chain.weights.empty();
    BezierSeg piece{d, &chain.points[k * d], rational ? &chain.weights[k * d] : nullptr};
    std::array<Vec3f, maxSplineDegree + 1> kept;
    std::array<float, maxSplineDegree + 1> keptWeights;
    const auto keep = [&](size_t first) {
      std::copy_n(&points[first], d + 1, kept.begin()), std::copy_n(&weights[first], d + 1, keptWeights.begin());
      piece = {d, kept.data(), rational ? keptWeights.data() : nullptr};
    };
    if (a > 0) piece.split(a, points.data(), weights.data()), keep(d);
    if (b < 1) piece.split((b - a) / (1 - a), points.data(), weights.data()), keep(0);
    const size_t skipped = out.points.empty() ? 0 : 1;
    out.points.insert(out.points.end(), piece.points + skipped, piece.points + d + 1);
    if (rational) out.weights.insert(out.weights.end(), piece.weights + skipped, piece.weights + d + 1);
  }
  return out;
}

bool define(OpenSurface& s, OpenSurface::Kind kind, std::array<int64_t, 2> degree, std::array<int32_t, 2> poles,
            std::array<int32_t, 2> closure) {
  if (s.kind != OpenSurface::Kind::None || !isSound(degree[0], closure[0], poles[0]) ||
      !isSound(degree[1], closure[1], poles[1]))
    return false;
  s.kind = kind, s.closure = closure;
  for (size_t k = 0; k < 2; ++k) s.degree[k] = size_t(degree[k]), s.poleCount[k] = s.usedPoles[k] = size_t(poles[k]);
  return true;
}

}  // namespace

void rd_beginBSplineSurface(RDElement* element) {
  OpenElementState* const builder = builderOf(element);
  if (!builder || builder->construct.isOpen()) return;
  builder->resetCollectors();
  builder->openSurface = std::make_shared<OpenSurface>();
  builder->construct.surfaceStage = 1;
}

void rd_addBSplineSurface(RDElement* element, int32_t uOrder, int32_t vOrder, int32_t uClosed, int32_t vClosed,
                          int32_t uPoles, int32_t vPoles, int32_t uKnotCount, int32_t vKnotCount, const double* uKnots,
                          const double* vKnots, int32_t trimsAreHoles) {
  OpenSurface* const s = openSurface(element);
  if (!s || !define(*s, OpenSurface::Kind::Rows, {int64_t(uOrder) - 1, int64_t(vOrder) - 1}, {uPoles, vPoles},
                    {uClosed, vClosed}))
    return;
  s->trimsAreHoles = trimsAreHoles;
  const std::span<const double> knots[] = {knotsOf(uKnots, uKnotCount), knotsOf(vKnots, vKnotCount)};
  for (size_t k = 0; k < 2; ++k) {
    s->knots[k] = makeKnots(s->degree[k], s->usedPoles[k], s->closure[k], knots[k]);
    s->hasKnots |= !knots[k].empty();
    if (isSound(int64_t(s->degree[k]), s->closure[k], int64_t(s->usedPoles[k]))) continue;
    s->usedPoles[k] = s->poleCount[k];  // knots that carry no surface count as none
    s->knots[k] = makeKnots(s->degree[k], s->usedPoles[k], s->closure[k], {});
  }
}

void rd_addBSplineRow(RDElement* element, const double* poles, const double* weights, int32_t homogeneous) {
  OpenSurface* const s = openSurface(element);
  if (!s || !poles || s->kind != OpenSurface::Kind::Rows || s->complete()) return;
  addPoles(*s, s->poleCount[0], weights, weights && homogeneous, [&](size_t i) -> std::array<double, 4> {
    return {poles[3 * i], poles[3 * i + 1], poles[3 * i + 2], weights ? weights[i] : 1};
  });
}

void rd_addBSplineMesh(RDElement* element, int32_t uDegree, int32_t vDegree, int32_t uPoles, int32_t vPoles,
                       int32_t weighted, const double* poles, int32_t uKnotCount, int32_t vKnotCount,
                       const int32_t* uMultiplicities, const int32_t* vMultiplicities, const double* uKnots,
                       const double* vKnots, int32_t, int32_t, int32_t uClosed, int32_t vClosed) {
  OpenSurface* const s = openSurface(element);
  // The net of a closed mesh ends with its first poles again, so it is converted as an open one.
  if (!s || !poles || !define(*s, OpenSurface::Kind::Mesh, {uDegree, vDegree}, {uPoles, vPoles}, {0, 0})) return;
  s->meshClosed = {uClosed != 0, vClosed != 0};
  s->knots[0] = makeKnots(s->degree[0], s->poleCount[0], knotsOf(uKnots, uKnotCount), uMultiplicities);
  s->knots[1] = makeKnots(s->degree[1], s->poleCount[1], knotsOf(vKnots, vKnotCount), vMultiplicities);
  const size_t size = weighted ? 4 : 3, columns = s->poleCount[0], rows = s->poleCount[1];
  addPoles(*s, columns * rows, weighted, weighted, [&](size_t i) -> std::array<double, 4> {
    const double* const r = poles + ((i % columns) * rows + i / columns) * size;
    return {r[0], r[1], r[2], weighted ? r[3] : 1};
  });
}

void rd_addBSplineTrim(RDElement* element, int32_t count, const double* uv) {
  OpenSurface* const s = openSurface(element);
  if (!s || !uv || count < 3 || s->kind != OpenSurface::Kind::Rows) return;
  std::vector<Vec3f> points;
  for (size_t i = 0; i < size_t(count); ++i) points.push_back({float(uv[2 * i]), float(uv[2 * i + 1]), 0});
  if (!std::ranges::all_of(points, [](Vec3f p) { return isFinite(p); })) return;
  RegionTessellator& trims = *element->builder->tessellator;
  s->trimCurve.reset();
  trims.pendingFlags = ContourRecord::NewLoop;
  trims.addClosedContour({points.size(), points.data()});
}

void rd_addBSplineTrimCurve(RDElement* element, int32_t, int32_t id, int32_t, int32_t degree, int32_t poleCount,
                            int32_t weighted, const double* poles, int32_t knotCount, const int32_t* multiplicities,
                            const double* knots, const double* range) {
  OpenSurface* const s = openSurface(element);
  if (!s || !poles || s->kind == OpenSurface::Kind::None || degree < 1 || degree > int32_t(maxSplineDegree) ||
      poleCount <= degree)
    return;
  const auto normalised = [&](size_t k, double x) {
    return float((x - s->knots[k].low) / (s->knots[k].high - s->knots[k].low));
  };
  std::vector<Vec3f> points;
  std::vector<float> weights;
  for (size_t i = 0; i < size_t(poleCount); ++i) {
    const double* const p = poles + i * (weighted ? 3 : 2);
    const double w = weighted ? p[2] : 1;
    points.push_back({normalised(0, p[0] / w), normalised(1, p[1] / w), 0});
    if (weighted) weights.push_back(float(w));
    if (!isFinite(points.back()) || !std::isfinite(float(w))) return;
  }
  const Knots curveKnots = makeKnots(size_t(degree), points.size(), knotsOf(knots, knotCount), multiplicities);
  const double low = curveKnots.low, size = curveKnots.high - low;
  const SplineRow row(size_t(degree), curveKnots, points.size(), 0, false);
  BezierChain chain = row.convert(points, weights);
  if (range) {
    const float from = float((range[0] - low) / size), to = float((range[1] - low) / size);
    if (!(from < to && from < 1 && to > 0)) return;
    chain = part(chain, row.breaks(), from, to);
  }
  RegionTessellator& trims = *element->builder->tessellator;
  if (std::exchange(s->trimCurve, id) != id) trims.pendingFlags = ContourRecord::NewLoop;
  trims.addPolylineContours(chain.degree, {chain.points.size(), chain.points.data()},
                            chain.weights.empty() ? nullptr : chain.weights.data());
}

void rd_endBSplineSurface(RDElement* element) {
  OpenSurface* const s = openSurface(element);
  if (!s) return;
  OpenElementState& builder = *element->builder;
  const AtExit end([&] { builder.dropConstruct(); });
  if (s->complete()) addSurface(builder, *s);
}
