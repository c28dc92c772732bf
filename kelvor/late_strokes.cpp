#include "kelvor/late_strokes.h"

#include <algorithm>

namespace kelvor {

void LateStrokes::add(uint32_t middle, const GlyphItem& stroke) {
  strokes_.push_back({middle, corners_.size(), ends_.size(), widths_.size(), stroke});
  corners_.insert(corners_.end(), stroke.loops.points.begin(), stroke.loops.points.end());
  ends_.insert(ends_.end(), stroke.loops.ends.begin(), stroke.loops.ends.end());
  widths_.insert(widths_.end(), stroke.middle.widths.begin(), stroke.middle.widths.end());
}

size_t LateStrokes::find(uint32_t middle) const {
  return size_t(std::ranges::lower_bound(strokes_, middle, {}, &Stroke::middle) - strokes_.begin());
}

GlyphItem LateStrokes::of(uint32_t middle) const {
  const Stroke& stroke = strokes_[find(middle)];
  GlyphItem item = stroke.item;
  item.loops.points = {corners_.data() + stroke.firstCorner, item.loops.points.size()};
  item.loops.ends = {ends_.data() + stroke.firstEnd, item.loops.ends.size()};
  item.middle.widths = {widths_.data() + stroke.firstWidth, item.middle.widths.size()};
  return item;
}

}  // namespace kelvor
