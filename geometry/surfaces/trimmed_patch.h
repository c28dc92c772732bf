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

  // The part of a border between two parameter points, the lower one first: whether a line is drawn along it, and the
  // edge that both patches follow.
  struct Borders {
    FunctionRef<bool(const Vec2f&, const Vec2f&)> isDrawn;
    FunctionRef<EdgeSplit*(const Corner&, const Corner&)> edge;
  };
  // The patch is the one that the cells began with.
  void draw(const PatchTrim& trim, const Borders& borders);

 private:
  struct Edge {
    EdgeSplit* split = nullptr;
    bool built = false;
  };
  const Corner& corner(uint32_t vertex);
  Side side(uint32_t edge, uint32_t from);
  static bool isOnBorder(Vec2f from, Vec2f to);
  Side newSide(const Corner& from, const Corner& to) { return {cells_.build(cells_.innerEdges(), from, to)}; }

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
  const Borders* borders_ = nullptr;
  std::span<Corner> corners_;
  std::span<Edge> edges_;
  size_t splits_ = 0;  // that a curve still has
};

extern template class TrimDrawer<Vec3f>;
extern template class TrimDrawer<WeightedPoint>;
