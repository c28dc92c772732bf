// A picture that is looked at before all its faces are there: it shows the lines that wait so far, without which it
// goes on.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "draw/rdglib.h"
#include "kelvor/kept_margin.h"
#include "kelvor/late_draws.h"
#include "kelvor/late_lines.h"

namespace kelvor {

struct PausedPicture final : PausedLines {
  LateLines lines, painted;  // that wait, and that came before them
  LateDraws late;
  Pass pass = Pass::Solid;
  KeptMargin margin;

  // Keeps the picture without lines. Those that it showed before come back, but for what has changed since, and unless
  // all are painted anew.
  void keep(const RasterTarget& target, bool anew);
  // Keeps it with lines.
  void keepShown(const RasterTarget& target);
  // Puts back the one without in an area, and tells around which of its rows were not as they had been shown. Nothing
  // for a target of another size.
  std::optional<Rect> putBack(const RasterTarget& target, const ClipRect& area) const;

 private:
  int width_ = 0, height_ = 0;
  std::vector<uint32_t> plain_, withLines_;  // colours, a number for each channel
  std::vector<float> depth_;
};

}  // namespace kelvor
