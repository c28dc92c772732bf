// An element while it is built: takes the host's coordinates into the element's own space, where geometry is stored as
// floats relative to the element's origin.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <optional>
#include <type_traits>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/vec.h"
#include "displaylist/cache.h"
#include "displaylist/element.h"

class RegionTessellator;
struct OpenSurface;
struct SweepState;

// What a host has begun in an element and not ended yet. Adders give it their pieces in place of the element.
struct OpenConstruct {
  enum class Mode : uint8_t { None, String, Shape };
  enum class Sweep : uint8_t { None, Extrude, Project, Revolve };

  uint8_t depth = 0;  // 1: a string, a shape or a sweep; 2: a string or a shape that is a loop of the sweep's profile
  Mode mode = Mode::None;
  Sweep sweep = Sweep::None;
  int16_t fill = 0;          // of the shape
  int32_t surfaceStage = 0;  // of a B-spline surface: while it is not 0, nothing else is added

  bool isOpen() const { return depth || surfaceStage; }
  bool inProjectSweep() const { return depth == 1 && sweep == Sweep::Project; }
};

// What the host's call has added last, on this thread: it is taken out when memory runs out before it is complete.
struct NewestGeometry {
  ElementRecord* head = nullptr;
  RDGeom* geometry = nullptr;
};
inline constinit thread_local NewestGeometry newestGeometry [[gnu::tls_model("initial-exec")]];
void dropNewestGeometry();

struct OpenElementState {
  Vec3d origin;           // fixed by the first point added; until then only its z counts
  double depth = 0;       // z of two-dimensional input
  Mat3d placement;        // linear part of the placement transform
  Vec3d placementOffset;  // its translation, minus the origin once that is set
  double cornerGrid = 0;  // see gridFor
  double toGrid = 0;      // rounds what is stored now: it is added, and taken away again
  bool hasPlacement = false;
  bool originSet = false;
  bool expanded = false;  // the element was closed before, and stays even when nothing is in it
  Cache* cache = nullptr;
  ElementRecord* head = nullptr;
  const RDGeom* reopened = nullptr;         // the newest geometry that the head had when a closed element was expanded
  std::unordered_set<const RDGeom*> known;  // the same of all open records; what lies behind it is in order
  // The other records by their symbology, once they were searched a few times.
  std::optional<std::unordered_map<SymbologyKey, ElementRecord*>> behindHead;
  uint32_t searches = 0;

  OpenConstruct construct;
  std::shared_ptr<RegionTessellator> tessellator;  // has the pieces of the construct, and is kept for later elements
  std::shared_ptr<OpenSurface> openSurface;
  std::shared_ptr<SweepState> openSweep;

  // The first geometry of an element fixes its origin; call it before the points are converted.
  void setOriginOnce(Vec3d p) {
    if (!originSet) setOrigin(p);
  }
  void setOriginOnce(Vec2d p) { setOriginOnce(Vec3d{p.x, p.y, depth}); }

  // The same for corners of faces. Returns what `toGrid` shall be for them: a grid whose step depends on the element's
  // size alone. So neighbours of like size have the corners that they share in the same places, and nothing shines
  // through between them. Areas do without one that is coarser: hosts zoom in on their rims until a few units fill the
  // view.
  static constexpr double coarsestOfAreas = 0x1p-6;
  template <class Corners>
  double gridFor(const Corners& corners, double coarsest = coarsestOfAreas) {
    const bool isFirst = !originSet;
    setOriginOnce(*std::begin(corners));
    Vec3d low, high;  // around the origin, too
    for (const auto& corner : corners) {
      const Vec3d p = inElement(inSpace(corner));
      for (size_t k = 0; k < 3; ++k) low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
    }
    return growGrid(high - low, isFirst, coarsest);
  }

  Vec3f toLocal(double x, double y, double z) const {
    const Vec3d p = inElement({x, y, z}), shift{toGrid, toGrid, toGrid};
    return to<float>((p + shift) - shift);
  }
  Vec3f toLocal(Vec3d p) const { return toLocal(p.x, p.y, p.z); }
  Vec3f toLocal(Vec2d p) const { return toLocal(p.x, p.y, depth); }
  // n points, of two or three doubles to two or three floats.
  template <class In, class Out>
  void toLocal(size_t n, const In* in, Out* out) const {
    for (size_t i = 0; i < n; ++i) store(toLocal(in[i]), out[i]);
  }
  // n poles that are multiplied by their weights.
  template <class In, class Out>
  void toLocal(size_t n, const In* in, const double* weights, Out* out) const {
    for (size_t i = 0; i < n; ++i) store(toLocal(in[i] * (1 / weights[i])), out[i]);
  }
  bool mirrors() const { return hasPlacement && dot(cross(placement[0], placement[1]), placement[2]) < 0; }
  // A direction or offset: neither translation nor origin take part.
  Vec3f toLocalVector(Vec3d v) const { return to<float>(hasPlacement ? placement * v : v); }
  // A normal of length 1 stays square to its face. A mirror turns it around, for it turns the order of corners too.
  Vec3f toLocalNormal(Vec3d n) const {
    if (!hasPlacement) return normalized(to<float>(n));
    const Mat3d& m = placement;
    return to<float>(
        normalized(Vec3d{dot(cross(m[1], m[2]), n), dot(cross(m[2], m[0]), n), dot(cross(m[0], m[1]), n)}));
  }

  // Makes geometry in the cache's pool and puts it in front of the element's list.
  template <class Geom, class... A>
  Geom* add(A&&... a) {
    static_assert(std::is_base_of_v<RDGeom, Geom>);
    Geom* geometry = cache->geometryPool.make<Geom>(std::forward<A>(a)...);
    geometry->next = head->geometry;
    head->geometry = geometry;
    newestGeometry = {head, geometry};
    return geometry;
  }

  // Null takes the placement away.
  void setPlacement(const double* transform);
  void setOrigin(Vec3d p);

  // An empty tessellator for what is begun now.
  RegionTessellator& resetCollectors();
  void dropConstruct();

 private:
  double growGrid(const Vec3d& size, bool movesOrigin, double coarsest);
  Vec3d inSpace(Vec3d p) const { return p; }
  Vec3d inSpace(Vec2d p) const { return {p.x, p.y, depth}; }
  Vec3d inElement(Vec3d p) const { return hasPlacement ? placement * p + placementOffset : p - origin; }
  static void store(Vec3f p, Vec3f& out) { out = p; }
  static void store(Vec3f p, Vec2f& out) { out = {p.x, p.y}; }
};

// The builder of an element to which geometry can be added now: null when it is closed or no longer lives.
inline OpenElementState* builderOf(ElementRecord* element) {
  return cacheOfElement(element) ? element->builder : nullptr;
}

// Where an adder puts what it is given now.
enum class AddTo : uint8_t { Nothing, Element, Contours };
inline AddTo addTo(const OpenElementState* builder) {
  if (!builder || builder->construct.surfaceStage) return AddTo::Nothing;
  return builder->construct.depth ? AddTo::Contours : AddTo::Element;
}

// The exports of the same names.
int32_t endElement(ElementRecord* head);
void expandElement(ElementRecord* head, const double* transform);
void deleteElement(ElementRecord* head);
void deleteSubElement(ElementRecord* head, SymbologyKey key);
// What is added from now on has this symbology; `own` marks one that the host gave as the element's own.
void setElementSymbology(ElementRecord* head, SymbologyKey key, const MatSymb* symbology, bool own);
// The record of an open element that has this symbology, or null.
ElementRecord* recordOf(ElementRecord* head, SymbologyKey key);
void setElementWireMode(ElementRecord* head, bool noHiddenEdges, bool noVisibleEdges);

// Three axes of the rotation (w, x, y, z), which need not have length 1; the identity for a zero quaternion.
Mat3d quaternionToAxes(const double* quaternion);

// A smooth curve through all points but the first two and the last two, which only shape its ends: cubic pieces, each
// sharing its last pole with the next. Writes interpolatingBezierSize(n) poles.
constexpr size_t interpolatingBezierSize(size_t n) { return n < 6 ? 0 : 3 * (n - 4) - 2; }
void buildInterpolatingBezier(const OpenElementState& builder, size_t n, const Vec3d* points, Vec3f* out);
void buildInterpolatingBezier(const OpenElementState& builder, size_t n, const Vec2d* points, Vec3f* out);
void buildInterpolatingBezier(const OpenElementState& builder, size_t n, const Vec2d* points, Vec2f* out);
