#include "kelvor/late_texts.h"

namespace kelvor {

void LateTexts::begin(size_t lines, const Bands::Kept& draw, const ClipAreas::Area& area) {
  if (!known_) known_ = GlyphMasks::ofProcess().hold();
  lines_ = lines;
  constexpr size_t recent = 8;  // elements of a few kinds follow each other
  for (size_t i = looks_.size(); i-- > 0 && i + recent >= looks_.size();)
    if (looks_[i].area == area && *looks_[i].draw == *draw) return void(look_ = uint32_t(i));
  look_ = uint32_t(looks_.size());
  looks_.push_back({draw, area});
}

void LateTexts::add(std::span<const Mask> masks) {
  const size_t first = masks_.size();
  masks_.insert(masks_.end(), masks.begin(), masks.end());
  const bool goesOn = !runs_.empty() && runs_.back().end && runs_.back().lines == lines_ && runs_.back().look == look_;
  if (!goesOn) runs_.push_back({lines_, look_, first, 0});
  runs_.back().end = masks_.size();
}

void LateTexts::add(const GlyphItem& glyph) {
  runs_.push_back({lines_, look_, shapes_.count(), 0});
  shapes_.add(uint32_t(shapes_.count()), glyph);
}

void LateTexts::clear() {
  runs_.clear(), looks_.clear(), masks_.clear(), shapes_.clear(), known_.reset();
  shown_ = 0;
}

}  // namespace kelvor
