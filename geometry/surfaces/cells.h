// Divides one patch into cells until each can be drawn as a quad or a triangle.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "geometry/surfaces/edge_tree.h"
#include "geometry/surfaces/surface_net.h"
#include "geometry/surfaces/tess_output.h"

// Coefficients of the texture coordinates of a patch, empty where they are its parameters.
struct PatchTexture {
  std::span<const float> u, v;
};

struct Corner {
  Vec2f uv;
  TessVertex* vertex = nullptr;
};

template <class P>
class PatchCells {
 public:
  PatchCells(const SurfaceView& view, VertexArena& memory, TessOutput& output, SurfaceBudget& budget, bool normals,
             bool textured);

  // How much of its bent sides a strip of straight lines may have in one piece; 2 for other patches.
  float longestOfStrip(const Patch<P>& patch, bool inside) const;
  // The patch must live as long as its cells are drawn. Its vertices are its own. `triangles`: into which trims cut it.
  void begin(const Patch<P>& patch, bool inside, const PatchTexture& texture, size_t triangles);

  const Patch<P>& patch() const { return patch_; }
  EdgeBuilder<P>& innerEdges() { return edges_; }
  Corner corner(Vec2f uv) { return {uv, newVertex(uv, place(patch_.pointAt(uv)) + view_.origin)}; }
  // Where a side is halved.
  Corner middle(Side side, const Corner& from, const Corner& to);
  // The edge along a straight line of the patch's parameters, for as long as the builder remembers it. `longest`: what
  // a patch beyond it may have in one piece.
  EdgeSplit* build(EdgeBuilder<P>& builder, const Corner& from, const Corner& to, float longest = 2) const;

  // Corners (0, 0), (1, 0), (0, 1), (1, 1); sides along v = 0, v = 1, u = 0 and u = 1, each from its lower end.
  void drawWhole(const std::array<Corner, 4>& corners, const std::array<EdgeSplit*, 4>& sides);
  // Sides from a to b, b to c and c to a.
  void drawTriangle(const std::array<Corner, 3>& corners, const std::array<Side, 3>& sides);
  void drawLine(Side side, const Corner& from, const Corner& to);

 private:
  static constexpr size_t deepest = 20;

  struct Rectangle {
    std::array<Corner, 4> corners;
    std::array<EdgeSplit*, 4> sides;
    bool inside;
  };
  void rectangle(P* net, const Rectangle& cell, size_t level);
  bool isTorn(const Corner& from, const Corner& to) const;
  // Copies the control points of a side; returns its degree.
  size_t sideOf(const P* net, size_t side, P* curve) const;
  // Whether a straight side has no length, as at a pole.
  bool isPoint(const P* net, size_t side) const;
  EdgeSplit* build(EdgeBuilder<P>& builder, const P* curve, size_t degree, bool inside, const Corner& from,
                   const Corner& to, float longest = 2) const;
  void halveAlong(bool u, P* net, const Rectangle& cell, size_t level);
  void drawAsTriangles(const Rectangle& cell, bool flat, size_t pole);
  bool isAtContour(const std::array<Corner, 4>& c) const;
  bool isFlat(const P* net, const std::array<Corner, 4>& corners) const;

  // What is known of a triangle.
  struct Knowledge {
    Bend bend;
    bool inside, flat;
    bool lifted;  // one of its corners was put on the surface to show a bulge
    bool unseen = false;
    bool last = false;  // only the sides that it has are followed
  };
  void triangle(const std::array<Corner, 3>& corners, const std::array<Side, 3>& sides, Knowledge known, size_t level);
  void emit(TessVertex* a, TessVertex* b, TessVertex* c);
  // `sag`: of its sides, squared.
  void examine(const std::array<Corner, 3>& corners, Knowledge& known, float sag);
  size_t bentUnseen(const std::array<Corner, 3>& corners, const Bend& bend) const;
  Side innerEdge(const Corner& from, const Corner& to, const Knowledge& known);
  void findBend() {
    if (bend_.uu < 0) bend_ = patch_.bend({1, 1});
  }
  TessVertex* newVertex(Vec2f uv, Vec3f position);
  size_t pointCount() const { return (patch_.n + 1) * (patch_.m + 1); }

  const SurfaceView& view_;
  VertexArena& memory_;
  TessOutput& output_;
  EdgeBuilder<P> edges_;  // within the patch
  const bool normals_, textured_;

  Patch<P> patch_;
  bool inside_ = false, endless_ = false;
  PatchTexture texture_;
  Vec2f longest_, evenly_;  // parts of an edge, by the patch's parameters; those over which the texture runs evenly
  Bend bend_;
  size_t& cellsLeft_;  // that may still be divided; a patch whose numbers make no surface would never be flat
  size_t& cellsMore_;  // for patches that come when none are left
  size_t& splitsLeft_;
  uint32_t number_ = 0;
  std::array<P*, deepest + 2> nets_{};  // of the cells that wait at each level
  P* part_ = nullptr;
};

extern template class PatchCells<Vec3f>;
extern template class PatchCells<WeightedPoint>;
