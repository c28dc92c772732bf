// Draws what the trims of a surface leave of one patch.
#pragma once

#include "base/function_ref.h"
#include "geometry/surfaces/cells.h"
#include "geometry/surfaces/trim_data.h"

template <class P>
class TrimDrawer {
 public:
  TrimDrawer(const SurfaceView& view, PatchCells<P>& cells, VertexArena& memory, const SurfaceParts& parts)
      : view_(view), cells_(cells), memory_(memory), parts_(parts) {}

  // The patch is the one that the cells began with. `isDrawn` tells whether a line is drawn along the part of a border
  // between two parameter points.
  void draw(const PatchTrim& trim, FunctionRef<bool(const Vec2f&, const Vec2f&)> isDrawn);

 private:
  struct Edge {
    EdgeSplit* split = nullptr;
    bool built = false;
  };
  const Corner& corner(uint32_t vertex);
  Side side(uint32_t edge, uint32_t from);
  Side newSide(const Corner& from, const Corner& to) { return {cells_.build(cells_.innerEdges(), from.uv, to.uv)}; }

  void drawCurve(const TrimCurve& curve);
  void outward(const BezierSeg& part, const Corner& from, const Corner& to, Side chord, int level);
  void inward(const BezierSeg& part, const Corner& apex, const Corner& from, const Corner& to, Side toFrom, Side toEnd,
              int level);
  bool isStraight(const BezierSeg& part) const;

  const SurfaceView& view_;
  PatchCells<P>& cells_;
  VertexArena& memory_;
  const SurfaceParts parts_;

  const PatchTrim* trim_ = nullptr;
  std::span<Corner> corners_;
  std::span<Edge> edges_;
  size_t splits_ = 0;  // that a curve still has
};

extern template class TrimDrawer<Vec3f>;
extern template class TrimDrawer<WeightedPoint>;
