// Draws a net patch by patch. Neighbours share the edges between them.
#include <algorithm>
#include <array>
#include <limits>
#include <map>
#include <tuple>

#include "base/clip_params.h"
#include "base/restore.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"
#include "geometry/surfaces/cells.h"
#include "geometry/surfaces/facets.h"
#include "geometry/surfaces/kept_surfaces.h"
#include "geometry/surfaces/surface_net.h"
#include "geometry/surfaces/surface_pass.h"
#include "geometry/surfaces/texture_rows.h"
#include "geometry/surfaces/trimmed_patch.h"

namespace {

Vec3f weighted(Vec3f p, const float*, Vec3f*) { return p; }
WeightedPoint weighted(Vec3f p, const float* weight, WeightedPoint*) { return {p * *weight, *weight}; }

template <class P>
class SurfaceDrawer {
 public:
  SurfaceDrawer(RDDrawContext& context, const SurfaceNet& net, const SurfaceParts& parts, SurfaceBudget& budget,
                VertexArena& memory, const TextureRows& texture, TessOutput& output)
      : context_(context),
        net_(net),
        parts_(parts),
        view_(context, net.origin, net.tolerance * context.placement.meanScale2),
        budget_(budget),
        output_(output),
        cells_(view_, memory, output_, budget, parts.needsFaces(), context.fillTexture && parts.faces),
        edges_(view_, memory, budget.splits, view_.arcSplits),
        texture_(texture),
        points_(memory.array<P>((net.degree[0] + 1) * (net.degree[1] + 1))),
        trims_(view_, cells_, memory, parts) {
    for (size_t k = 0; k < 2; ++k) {
      patches_[k] = net.patches(k);
      wraps_[k] = net.closed[k] && patches_[k] > 1;
    }
    for (size_t k = 0; k < 2; ++k) borders_[k] = memory.array<Border>((patches_[k] + 1) * patches_[1 - k]);
  }

  void draw() {
    const std::span<const PatchTrim> trims = trimsForView();
    if (trims.empty()) {
      for (size_t v = 0; v < patches_[1]; ++v)
        for (size_t u = 0; u < patches_[0]; ++u)
          if (load({u, v})) drawWhole({u, v}), output_.endPatch();
    }
    for (const PatchTrim& trim : trims) {
      const Place at{trim.place[0], trim.place[1]};
      if (!load(at, trim.triangles.size())) continue;
      if (trim.vertices.empty())
        drawWhole(at);
      else
        drawTrimmed(trim);
      output_.endPatch();
    }
    output_.send();
  }

 private:
  using Place = std::array<size_t, 2>;  // of a patch: column and row
  // The curve between two patches, or at the outside.
  struct Border {
    EdgeSplit* split = nullptr;
    bool built = false, drawn = false;
  };

  std::span<const PatchTrim> trimsForView() const;
  SurfaceView::Place read(const Place& place, P* points) const;
  bool load(const Place& place, size_t triangles = 0);
  float longestBeyond(size_t direction, size_t side, Place place) const;
  void drawWhole(const Place& place);
  void drawTrimmed(const PatchTrim& trim);
  void meetAtPole(size_t direction, size_t number, const Corner& from, const Corner& to) const;
  Border& border(size_t direction, size_t number, size_t patch) {
    if (wraps_[direction] && number == patches_[direction]) number = 0;
    return borders_[direction][number * patches_[1 - direction] + patch];
  }
  bool isDrawn(size_t direction, size_t number) const;
  bool isPole(size_t direction, size_t number, size_t patch) const;

  RDDrawContext& context_;
  const SurfaceNet& net_;
  const SurfaceParts parts_;
  const SurfaceView view_;
  SurfaceBudget& budget_;
  TessOutput& output_;
  PatchCells<P> cells_;
  EdgeBuilder<P> edges_;  // between patches
  const TextureRows texture_;
  Place patches_;
  std::array<bool, 2> wraps_;
  std::array<Border*, 2> borders_;                                         // at the breaks of each direction
  std::map<std::tuple<const Border*, float, float>, Border> borderParts_;  // that trims leave

  P* points_;  // of the loaded patch, from the element's origin
  Patch<P> patch_;
  bool inside_ = false;
  TrimDrawer<P> trims_;
};

// The coarsest that nobody can tell from those that were given. All patches take the same, so that they meet.
template <class P>
std::span<const PatchTrim> SurfaceDrawer<P>::trimsForView() const {
  std::span<const PatchTrim> trims = net_.trims;
  if (!net_.coarserTrims) return trims;
  constexpr float halfPixels = 0.2f;
  const Placement& placement = context_.placement;
  float nearest = -std::numeric_limits<float>::max();
  for (size_t i = 0; i < net_.count[0] * net_.count[1]; ++i)
    nearest = std::max(nearest, dot(placement.rotation[2], net_.points[i]) + view_.origin.z);
  const float tolerance = view_.squaredTolerance(nearest, halfPixels);
  for (auto* t = net_.coarserTrims; t && t->error * t->error * placement.meanScale2 <= tolerance; t = t->next)
    trims = t->patches;
  return trims;
}

// The control points of a patch, and whether any of it can be seen.
template <class P>
SurfaceView::Place SurfaceDrawer<P>::read(const Place& at, P* points) const {
  for (size_t k = 0; k < 2; ++k)
    if (net_.borders[k] && net_.borders[k][at[k]] & PatchBorder::Gap) return SurfaceView::Place::Outside;
  const size_t n = net_.degree[0], m = net_.degree[1];
  bool finite = true;  // else no part of it would ever be flat
  for (size_t j = 0; j <= m; ++j)
    for (size_t i = 0; i <= n; ++i) {
      const size_t k = (at[1] * m + j) * net_.count[0] + at[0] * n + i;
      const Vec3f p = context_.placement.rotation * net_.points[k];
      finite &= isFinite(p + view_.origin);
      points[j * (n + 1) + i] = weighted(p, net_.weights ? net_.weights + k : nullptr, static_cast<P*>(nullptr));
    }
  return finite ? view_.placeOf(points, (n + 1) * (m + 1)) : SurfaceView::Place::Outside;
}

// False when nothing of the patch can be seen.
template <class P>
bool SurfaceDrawer<P>::load(const Place& at, size_t triangles) {
  const auto where = read(at, points_);
  if (where == SurfaceView::Place::Outside) return false;
  inside_ = where == SurfaceView::Place::Inside;
  const size_t n = net_.degree[0], m = net_.degree[1];
  patch_ = {n, m, points_};
  PatchTexture texture;
  if (texture_.coefficients[0])
    texture = {{texture_.coefficients[0] + at[0] * (n + 1), n + 2},
               {texture_.coefficients[1] + at[1] * (m + 1), m + 2}};
  cells_.begin(patch_, inside_, texture, triangles);
  return true;
}

// Outside borders and creases are lines; so are all borders across which the surface is linear.
template <class P>
bool SurfaceDrawer<P>::isDrawn(size_t direction, size_t number) const {
  if (!wraps_[direction] && (number == 0 || number == patches_[direction]))
    return !net_.elsewhere[direction][number != 0] &&
           !(net_.borders[direction] && net_.borders[direction][number] & PatchBorder::GoesOn);
  if (wraps_[direction] && number == patches_[direction]) number = 0;
  return net_.degree[direction] < 2 || (net_.borders[direction] && net_.borders[direction][number]);
}

// All patches around a pole have the same point there, to the last bit: else their common sides are not found.
template <class P>
void SurfaceDrawer<P>::meetAtPole(size_t direction, size_t number, const Corner& from, const Corner& to) const {
  const auto isSame = [&](Vec3f a, Vec3f b) { return dot(a - b, a - b) <= view_.least; };
  Vec3f &p = from.vertex->position, &q = to.vertex->position;
  if (!isSame(p, q)) return;
  const size_t first = number * net_.degree[direction] * (direction == 0 ? 1 : net_.count[0]);
  const Vec3f pole = context_.placement.rotation * net_.points[first] + view_.origin;
  p = q = isSame(p, pole) ? pole : p;
}

// Whether a border of a patch is a point, as where a turned profile meets its axis.
template <class P>
bool SurfaceDrawer<P>::isPole(size_t direction, size_t number, size_t patch) const {
  const size_t along = 1 - direction, step[] = {1, net_.count[0]};
  const Vec3f* const first =
      net_.points + number * net_.degree[direction] * step[direction] + patch * net_.degree[along] * step[along];
  for (size_t i = 1; i <= net_.degree[along]; ++i)
    if (const Vec3f away = first[i * step[along]] - *first; !(dot(away, away) <= net_.tolerance)) return false;
  return true;
}

// What a strip on the other side of a border may have of it in one piece: the first patch to come makes it for both.
template <class P>
float SurfaceDrawer<P>::longestBeyond(size_t direction, size_t side, Place at) const {
  if (!view_.perspective || net_.degree[direction] > 1 || net_.degree[1 - direction] == 1) return 2;
  const size_t n = patches_[direction];
  if (!wraps_[direction] && at[direction] == (side ? n - 1 : 0)) return 2;
  at[direction] = (at[direction] + (side ? 1 : n - 1)) % n;
  std::array<P, 2 * (maxSplineDegree + 1)> points;
  const auto where = read(at, points.data());
  if (where == SurfaceView::Place::Outside) return 2;
  return cells_.longestOfStrip({net_.degree[0], net_.degree[1], points.data()}, where == SurfaceView::Place::Inside);
}

template <class P>
void SurfaceDrawer<P>::drawWhole(const Place& at) {
  // A profile may run along its axis.
  for (size_t k = 0; k < 2; ++k)
    if (net_.degree[k] == 1 && isPole(k, at[k], at[1 - k]) && isPole(k, at[k] + 1, at[1 - k])) return;

  std::array<Corner, 4> corners;
  for (size_t k = 0; k < 4; ++k) corners[k] = cells_.corner({float(k & 1), float(k >> 1)});

  // Under many layers nobody sees whether an edge is round.
  const bool divides = budget_.splits > 0 || budget_.layers > 0;
  if (budget_.splits == 0 && divides) {
    const auto place = [&](size_t k) { return corners[k].vertex->position; };
    budget_.layers -= view_.pixelsWithin(place(0), place(1), place(3), place(2));
  }
  std::array<EdgeSplit*, 4> sides;
  for (size_t k = 0; k < 4; ++k) {
    // Along v = 0, v = 1, u = 0 and u = 1.
    const size_t across = k < 2 ? 1 : 0, number = at[across] + (k & 1);
    const Corner &from = corners[k == 1 ? 2 : k == 3 ? 1 : 0], &to = corners[k == 0 ? 1 : k == 2 ? 2 : 3];
    Border& edge = border(across, number, at[1 - across]);
    if (!edge.built && divides) edge.split = cells_.build(edges_, from, to, longestBeyond(across, k & 1, at));
    edge.built = true;
    sides[k] = edge.split;
    if (!edge.split) meetAtPole(across, number, from, to);
    if (parts_.edges && !edge.drawn && isDrawn(across, number) && !isPole(across, number, at[1 - across])) {
      cells_.drawLine({edge.split}, from, to);
      edge.drawn = true;
    }
  }
  if (parts_.needsFaces()) cells_.drawWhole(corners, sides);
}

template <class P>
void SurfaceDrawer<P>::drawTrimmed(const PatchTrim& trim) {
  const Place place{trim.place[0], trim.place[1]};
  const auto directionOf = [](Vec2f from, Vec2f to) -> size_t { return from.x == to.x ? 0 : 1; };
  const auto numberOf = [&](size_t direction, Vec2f at) -> size_t {
    return trim.place[direction] + (at[direction] == 1);
  };
  const auto isLine = [&](const Vec2f& from, const Vec2f& to) {
    const size_t direction = directionOf(from, to);
    return isDrawn(direction, numberOf(direction, from));
  };
  const auto edge = [&](const Corner& from, const Corner& to) {
    const size_t direction = directionOf(from.uv, to.uv), along = 1 - direction;
    Border* shared = &border(direction, numberOf(direction, from.uv), trim.place[along]);
    if (const float low = from.uv[along], high = to.uv[along]; low != 0 || high != 1)
      shared = &borderParts_[{shared, low, high}];
    if (!shared->built)
      shared->split = cells_.build(edges_, from, to, longestBeyond(direction, from.uv[direction] == 1, place));
    shared->built = true;
    return shared->split;
  };
  trims_.draw(trim, {isLine, edge});
}

bool liesInView(const RDDrawContext& context, const SurfaceNet& net) {
  const Placement& placement = context.placement;
  const Vec3f origin = to<float>(placement.rotationD * net.origin + placement.originView);
  float distances[6];
  return std::all_of(net.points, net.points + net.count[0] * net.count[1], [&](const Vec3f& p) {
    return viewBoxOutcode(context.renderState->planes, placement.rotation * p + origin, distances) == 0;
  });
}

}  // namespace

SurfaceBudget::SurfaceBudget(const RDDrawContext& context) {
  const RDRenderState& view = *context.renderState;
  const auto [w, h] = view.paintedExtent();
  cells = splits = innerSplits = std::min(8 * view.mostSplits() + w * h / 32, size_t(1) << 17);
  cellsMore = 32 * view.mostSplits() + w * h / 2;
  layers = 64 * float(w) * float(h);
}

void drawSurface(RDDrawContext& context, const SurfaceNet& net) {
  SurfaceBudget budget(context);
  drawSurface(context, net, budget);
}

void drawSurface(RDDrawContext& context, const SurfaceNet& net, SurfaceBudget& budget) {
  for (size_t k = 0; k < 2; ++k)
    if (net.degree[k] < 1 || net.degree[k] > maxSplineDegree || net.count[k] <= net.degree[k]) return;
  const SurfaceParts parts = surfacePass(context);
  if (!parts.any()) return;

  RDFX& fx = *context.fx;
  const bool wireframe = context.renderState->wireframeDisplay;
  const AtExit restore([&] {
    if (wireframe) fx.setMeshFlag(false);
    if (parts.hiddenEdges) fx.setShadingParams(false, true);
  });
  fx.setTransformPoints(false);
  if (wireframe) fx.setMeshFlag(true);
  if (parts.hiddenEdges) fx.setShadingParams(true, parts.faces);

  // What reaches beyond the view may be far too large for it to be fine all over: it is divided for each light, where
  // its shadow can be seen.
  const bool castsInPart = context.shadowPass == ShadowPass::Volume && !liesInView(context, net);
  const Restore inside(context.insideView, context.insideView && !castsInPart);
  const DrawMemory memory(context.drawMemory);
  if (net.facets && net.trims.empty()) return drawFacets(context, net, parts, *memory);
  TextureRows texture;
  if (context.fillTexture && parts.faces) texture = textureRows(context, net, *memory);
  TextureLengths lengths(fx);
  if (texture.coefficients[0] && context.hasWorldSizeTexture())
    lengths.set(lengthsInView(net, texture, context.placement));
  SurfaceParts made = parts;
  KeptSurface* const kept = KeptSurfaces::placeFor(context, net, made);
  TessOutput output(context, kept ? context.keptSurfaces->memory : *memory, parts, made, kept);
  if (kept && kept->left) {
    budget = *kept->left;
    return output.sendKept();
  }
  if (kept) kept->lists.clear();  // of a draw that failed
  if (net.weights)
    SurfaceDrawer<WeightedPoint>(context, net, made, budget, *memory, texture, output).draw();
  else
    SurfaceDrawer<Vec3f>(context, net, made, budget, *memory, texture, output).draw();
  if (kept) context.keptSurfaces->finish(*kept, budget);
}
