// Edges of patches and of the cells within them: the surface's curve between two parameter points, halved until each
// piece is straight in the view. All cells that meet at an edge follow its halves, so that no gap opens between them.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "base/clip_params.h"
#include "base/vec.h"
#include "geometry/surfaces/records.h"
#include "kernel/splines/patch.h"

struct RDDrawContext;
struct TessVertex;

// A place where an edge is halved; a straight edge has none.
struct EdgeSplit {
  Vec3f point;  // in view coordinates
  EdgeSplit* half[2] = {};
  TessVertex* vertex = nullptr;  // made of it by this patch
  uint32_t patch = 0;
};

// An edge as the side of a cell, in one direction or the other.
struct Side {
  EdgeSplit* split = nullptr;
  bool turned = false;

  explicit operator bool() const { return split != nullptr; }
  Side first() const { return {split->half[turned], turned}; }
  Side second() const { return {split->half[!turned], turned}; }
  Side back() const { return {split, !turned}; }
};

// What can be seen of a surface: squared lengths in view coordinates, and places outside the view.
class SurfaceView {
 public:
  // Of a surface whose points have this origin in the element. Lengths whose square is below `least` are nothing.
  SurfaceView(const RDDrawContext& context, const Vec3d& surfaceOrigin, float least);

  // The square of a number of half pixels at a depth.
  float squaredTolerance(float z, float halfPixels = 1) const;
  // The z at which a line is seen at the nearest, given a point on it and its direction, and the same of a plane with
  // two: what passes the eye is nowhere nearer than they are.
  float seenDepth(Vec3f middle, Vec3f chord) const;
  float seenDepth(Vec3f point, Vec3f sideA, Vec3f sideB) const;
  // How many pixels a face with these corners covers, of those in the view.
  float pixelsWithin(Vec3f a, Vec3f b, Vec3f c, Vec3f d) const;
  // From a point in view coordinates.
  Vec3f towardsEye(Vec3f p) const;
  // Of points relative to the surface's origin: how they lie to the view.
  enum class Place { Outside, Crossing, Inside };
  template <class P>
  Place placeOf(const P* points, size_t count) const;
  // Whether its chord can stand for a curve of this degree. `at` gives its control points, seen from `from`.
  template <class At>
  bool isStraight(size_t degree, At at, Vec3f from) const;

  // Of the round ends of a strip of straight lines, at most, where its middle asks for them.
  static constexpr int stripHalvings = 6;

  const Vec3f origin;
  const float least;
  const size_t mostSplits;  // of one edge
  const size_t arcSplits;   // of a round edge that is as large as the picture
  const bool onlyCasts;     // its faces are not seen themselves, but their shadows
  const bool hasEdges;      // which are drawn over its faces
  const bool perspective;

 private:
  float depthAt(Vec3f p, float distance) const;
  template <class P>
  bool mayDarken(const P* points, size_t count) const;

  const RDDrawContext& context_;
  const ViewMargin margin_;  // edges in it are seen in a part of their width
};

template <class At>
bool SurfaceView::isStraight(size_t n, At at, Vec3f from) const {
  // Half pixels of a straight edge, unless the surface is of straight lines there: it may turn along it, and a face
  // shows only the normals at its corners.
  constexpr float longest = 128;
  const Vec3f start = at(0), end = at(n), chord = end - start, middle = (start + end) * 0.5f;
  const float length2 = dot(chord, chord);
  const float tolerance = squaredTolerance(seenDepth(middle + from, chord));
  if (n > 1 && length2 > tolerance * longest * longest) return false;
  for (size_t i = 1; i < n; ++i) {
    const Vec3f p = at(i);
    Vec3f off = p - middle;
    if (length2 >= tolerance) off = p - start - chord * std::clamp(dot(p - start, chord) / length2, 0.0f, 1.0f);
    if (!(dot(off, off) <= tolerance)) return false;
  }
  return true;
}

template <class P>
class EdgeBuilder {
 public:
  // Takes its halvings from the budget; when that is used up each edge still gets the least.
  EdgeBuilder(const SurfaceView& view, VertexArena& memory, size_t& budget, size_t least)
      : view_(view), records_(memory), left_(budget), least_(least) {}

  // Pieces that extend farther than `longest` in the patch's parameters are halved as well.
  EdgeSplit* build(const P* curve, size_t degree, bool inside, Vec2f extent, Vec2f longest);
  // Nobody refers to the edges any more.
  void forget() { records_.giveBack(); }

 private:
  EdgeSplit* halveAgain(P* curve, size_t degree, bool inside, Vec2f extent, Vec2f longest, int level);

  const SurfaceView& view_;
  Records<EdgeSplit> records_;
  // Halvings that an edge and all others still have: one that floats cannot resolve would never be straight.
  size_t splits_ = 0, &left_;
  const size_t least_;
};

extern template class EdgeBuilder<Vec3f>;
extern template class EdgeBuilder<WeightedPoint>;
