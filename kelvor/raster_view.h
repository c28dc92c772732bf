// What the setters of a back end leave of a view: where it lies on the raster, and what of it is painted.
#pragma once

#include <climits>

#include "base/vec.h"
#include "kelvor/page_raster.h"
#include "kelvor/project.h"
#include "kelvor/raster/draw_state.h"
#include "kelvor/view_input.h"

struct RDDrawContext;

namespace kelvor {

class RasterView {
 public:
  void setMatrix(const float* m);  // null: that of the view
  void setViewport(const Rect& onRaster);
  const Rect& viewport() const { return viewport_; }
  void setScissor(const ClipRect& onRaster) { scissor_ = onRaster; }
  void endScissor() { scissor_ = everywhere; }

  void read(const RDDrawContext& context) { readView(context, view); }
  // Afterwards the projection is that of the view, the matrix and the viewport.
  void define() { projection.define(view, ownMatrix_ ? matrix_ : view.projection, viewport_); }
  // The viewport within the raster, and the part of it that is painted; false when that is empty.
  bool clip(KelvorDrawState& state, const RasterTarget& target, const PageRaster& page) const;
  // Where projected vertices lie on the raster.
  void place(KelvorDrawState& state) const;

  KelvorView view;  // as it was read last
  Projection projection;

 private:
  static constexpr ClipRect everywhere{0, 0, INT_MAX, INT_MAX};
  Rect viewport_;
  ClipRect scissor_ = everywhere;
  int subpixelScale_ = 1;
  float matrix_[16] = {};
  bool ownMatrix_ = false;
};

}  // namespace kelvor
