// What a trimmed surface keeps of its patches: triangles and curves over each patch's parameters.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/vec.h"

// A straight side between two vertices, from the lower one: by u, then by v.
struct TrimEdge {
  enum Kind : uint32_t {
    Inner,   // between two triangles
    Line,    // of a trim
    Border,  // along the patch's border, and this patch draws it if it is drawn at all
  };
  uint32_t from, to;
  Kind kind;
};

struct TrimTriangle {
  std::array<uint32_t, 3> corners;  // vertices
  std::array<uint32_t, 3> edges;    // from each corner to the next
};

// A curved side. The area between it and the triangles is added to them: up to its chord where it bends outwards, up to
// an apex where it bends into the surface.
struct TrimCurve {
  static constexpr uint32_t none = ~0u;
  uint32_t firstPoint, firstWeight;  // none: not rational
  uint32_t degree;
  uint32_t start, end, apex;      // vertices; none: it bends outwards
  std::array<uint32_t, 2> edges;  // the chord, or the edges from the apex to both ends
};

struct PatchTrim {
  std::array<uint32_t, 2> place{};  // column and row of the patch
  std::span<const Vec2f> vertices;  // none: the whole patch
  std::span<const TrimEdge> edges;
  std::span<const TrimTriangle> triangles;
  std::span<const TrimCurve> curves;
  std::span<const Vec2f> points;  // control points of the curves
  std::span<const float> weights;
};

// The same trims with fewer corners, for views from afar.
struct CoarserTrims {
  float error = 0;  // how far their lines may stray, in the element's units
  std::span<const PatchTrim> patches;
  CoarserTrims* next = nullptr;  // still coarser
};

class GenericPool;

// The same while it is made.
struct PatchTrimDraft {
  std::array<uint32_t, 2> place{};
  std::vector<Vec2f> vertices;
  std::vector<TrimEdge> edges;
  std::vector<TrimTriangle> triangles;
  std::vector<TrimCurve> curves;
  std::vector<Vec2f> points;
  std::vector<float> weights;
};

// All in one block, which begins with the first of them.
std::span<const PatchTrim> store(GenericPool& pool, const std::vector<PatchTrimDraft>& drafts);
