// A surface of Bezier patches as it is drawn: B-spline surfaces and sweeps keep one, large cones and spheres make one
// on the stack.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "base/vec.h"
#include "geometry/surfaces/trim_data.h"

struct RDDrawContext;

// Texture coordinates along both directions, by the length of the surface: for each patch the coefficients of a
// polynomial of one degree more, from 0 to 1 over the whole surface. Neighbours share one.
struct TextureRows {
  std::array<float*, 2> coefficients{};  // null until a draw needs them
  std::array<float, 2> length{};         // of the surface, in the element's units
};

// What is at a border of patches besides the surface.
struct PatchBorder {
  static constexpr uint8_t Crease = 1;  // an edge is drawn
  static constexpr uint8_t Gap = 2;     // the patches behind it only lead to where the surface goes on
  static constexpr uint8_t GoesOn = 4;  // at the outside: the net ends, but not the surface
};

// Pairs are along the rows (u) and across them (v).
struct SurfaceNet {
  std::array<size_t, 2> degree{1, 1};
  std::array<size_t, 2> count{};                   // control points: patches * degree + 1
  const Vec3f* points = nullptr;                   // row after row
  Vec3d origin;                                    // theirs, in element coordinates
  const float* weights = nullptr;                  // one a point, or null
  std::array<bool, 2> closed{};                    // the last border is the first one: no outline is drawn there
  std::array<std::array<bool, 2>, 2> elsewhere{};  // the first and last borders whose lines another net draws
  std::array<const uint8_t*, 2> borders{};         // PatchBorder bits, one a border; or null
  bool facets = false;                             // of degree 1 and drawn as its quads
  float tolerance = 0;                             // squared, in element coordinates: what is smaller is nothing
  std::span<const PatchTrim> trims;                // none: the whole surface
  const CoarserTrims* coarserTrims = nullptr;
  TextureRows* textureRows = nullptr;  // keeps them in the pool of the element; null: for this draw only

  size_t patches(size_t direction) const { return (count[direction] - 1) / degree[direction]; }
};

// How often a surface may still be divided: of wild numbers no part would ever be flat. More than a cell for 32 pixels
// of the picture shows nothing.
struct SurfaceBudget {
  explicit SurfaceBudget(const RDDrawContext& context);

  size_t cells, splits, innerSplits;  // splits of edges: between patches and within them
  size_t cellsMore;                   // for patches that come when no cells are left
  float layers;                       // pixels that patches may cover when no splits are left, one on another
};

void drawSurface(RDDrawContext& context, const SurfaceNet& net);
// A part of a surface, all of which share what there is.
void drawSurface(RDDrawContext& context, const SurfaceNet& part, SurfaceBudget& budget);
