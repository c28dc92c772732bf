// The planes of the target as a whole: cleared, given another ground for a while, shown.
#include <algorithm>
#include <cmath>
#include <utility>

#include "base/restore.h"
#include "draw/draw_context.h"
#include "draw/paint_mode.h"
#include "kelvor/rdkelvor.h"
#include "resources/tone.h"

void RDKelvor::clearPart(kelvor::Clearing clearing, const kelvor::ClipRect& part) {
  kelvor::ClipRect& a = clearing.area;
  a = intersection(a, part);
  bands_.clear(clearing);
}

void RDKelvor::clear(const kelvor::Clearing& c) {
  endLines();
  if (c.stencil) hideAreas();
  if (!tiles_) return bands_.clear(c);
  tiles_->clear(c, [this](const kelvor::Clearing& part) { bands_.clear(part); });
}

void RDKelvor::completeTiles(const kelvor::ClipRect& area, bool onlyColours) {
  if (tiles_)
    tiles_->complete(
        area, [this](const kelvor::Clearing& part) { bands_.clear(part); }, onlyColours);
}

void RDKelvor::changeGround(const kelvor::Clearing& c) { tiles_ ? void(ground_ = c) : bands_.clear(c); }

void RDKelvor::changeGroundBack(const kelvor::Clearing& c) {
  if (!tiles_) return bands_.clear(c);
  ground_.reset();
  tiles_->restore([&](const kelvor::ClipRect& part) { clearPart(c, part); });
}

bool RDKelvor::paintAndShow(const kelvor::Tiles& tiles, const kelvor::ClipRect& area, kelvor::Tiles::Part show) {
  if (tiles_ != &tiles || tiles.all() != areaOf(target_)) return false;
  kelvor::Clearing shown;
  shown.ground = kelvor::Ground::Shown, shown.show = &show;
  const AtExit painted([&] { bands_.settle(); });  // also when memory runs out between them: they need `show`
  completeTiles(area, true);
  tiles.forEachNew(area, [&](const kelvor::ClipRect& part) { shown.area = part, bands_.clear(shown); });
  return true;
}

// The part of an area that the target has.
kelvor::ClipRect RDKelvor::within(const Rect& area) const {
  const int x = page_.x(), y = page_.y();
  const Rect part = intersection(area, {x + target_.left, y + target_.top, target_.width, target_.height});
  return {part.x - x, part.y - y, part.x - x + part.w, part.y - y + part.h};
}

void RDKelvor::clear(const Rect& area, uint32_t planes, const float* rgba) {
  kelvor::Clearing clearing;
  clearing.area = within(area);
  clearing.depth = planes & Depth, clearing.stencil = planes & Stencil;
  clearing.colour = planes & Colour, clearing.emptyDepth = emptyDepth;
  if (clearing.colour) clearing.word = packColor(rgba), std::copy_n(rgba, 3, clearing.rgb);
  clear(clearing);
}

void RDKelvor::recolourGround(const Rect& area, const Rect& stays, const float* from, const float* to, float alpha) {
  endLines();
  kelvor::Clearing change;
  change.area = within(area), change.stays = within(stays);
  change.ground = kelvor::Ground::Recoloured, change.emptyDepth = emptyDepth;
  change.word = packColor(to), change.oldWord = packColor(from);
  std::copy_n(to, 3, change.rgb), std::copy_n(from, 3, change.oldRgb);
  change.alpha = alpha;
  ground_ ? changeGroundBack(change) : changeGround(change);
  changePaper(change.oldWord, change.word);
}

void RDKelvor::clearDrawnDepth(const Rect& area, uint32_t bits) {
  endLines();
  settle();
  const uint8_t mask = target_.stencil ? uint8_t(bits) : 0;
  const float farthest = std::nextafter(emptyDepth, 0.0f);  // behind all layers
  const auto isMarked = [&](ptrdiff_t i) { return !mask || (target_.stencil[i] & mask) == mask; };
  const auto clearDrawn = [&](const kelvor::ClipRect& part) {
    for (int y = part.top; target_.depth && y < part.bottom; ++y) {
      const ptrdiff_t row = ptrdiff_t(y) * target_.width, end = row + part.right;
      for (ptrdiff_t i = row + part.left; i < end; ++i)  // where nothing is painted, nothing changes
        if (target_.depth[i] != emptyDepth && isMarked(i)) target_.depth[i] = farthest;
    }
  };
  tiles_ ? tiles_->change(within(area), clearDrawn) : clearDrawn(within(area));
}

template <class T>
T* RDKelvor::reserve(Scratch<T>& scratch, size_t channels) {
  const size_t needed = channels * size_t(target_.width) * size_t(target_.height);
  if (scratch.size < needed) {
    settle();
    scratch.values = makeZeroedArray<T>(needed);
    scratch.size = scratch.values ? needed : 0;
  }
  return scratch.values ? scratch.values.get() - ptrdiff_t(channels) * target_.first() : nullptr;
}

void RDKelvor::beginOwnDepth() {
  endLines();
  float* const aside = reserve(depthAside_);
  if (!aside || !target_.depth) return;
  kelvor::Clearing& change = ownDepth_.emplace();
  change.area = areaOf(target_);
  change.ground = kelvor::Ground::SetAside, change.depthAside = aside;
  change.depth = true, change.emptyDepth = emptyDepth;
  changeGround(change);
}

void RDKelvor::endOwnDepth() {
  if (!ownDepth_) return;
  endLines();
  kelvor::Clearing change = *std::exchange(ownDepth_, std::nullopt);
  change.ground = kelvor::Ground::BroughtBack, change.depth = false;
  changeGroundBack(change);
}

bool RDKelvor::castsShadows() {
  return target_.stencil && counts_.reserve(target_) && (!target_.word || reserve(lightWords_)) &&
         (!target_.colour || reserve(lightColours_, 3));
}

void RDKelvor::shadowVolumePass() {
  PassState::shadowVolumePass();
  settle();
  if (!context_ || !target_.depth || !setClip()) return;
  kelvor::readView(*context_, view_);
  projection_.define(view_, ownMatrix_ ? matrixStore_ : view_.projection, viewport_);
  counts_.begin(target_, tiles_, intersection(draw_.state.view, areaOf(target_)), draw_.state.clip, projection_);
}

void RDKelvor::markLit(const LightRecord& light) {
  PassState::markLit(light);
  if (!setClip()) return;
  if (tiles_) tiles_->mark();
  counts_.markLit(StencilBit::Lit);
}

// Null without the memory for them.
uint32_t* RDKelvor::restsOfLight() {
  uint32_t* const rests = reserve(lightRests_);
  if (!rests || std::exchange(hasRests_, true)) return rests;
  settle();
  constexpr uint32_t halves = 0x80808080;  // so the sum is rounded
  std::fill_n(rests + target_.first(), size_t(target_.width) * size_t(target_.height), halves);
  return rests;
}

// Painted like any other, so each pixel has the light of the face that is seen there, whatever lies in the same place.
// castsShadows has made room for it.
void RDKelvor::shadowFinalPass(LightRecord* light) {
  doublings_ = light && context_ && target_.word
                   ? kelvor::doublingsOf(*light, kelvor::readTone(*context_), context_->renderState->lightShare)
                   : 0;
  rests_ = doublings_ ? restsOfLight() : nullptr;
  if (!rests_) doublings_ = 0;
  lighting_.setOptions(true, light, target_.word ? kelvor::roundingOf(lightsAdded_++) : 0, doublings_);
  light_ = target_, light_.alpha = nullptr;
  if (target_.word) light_.word = reserve(lightWords_);
  if (target_.colour) light_.colour = reserve(lightColours_, 3);
  // With the depths of the whole picture nothing behind others would get its light.
  if (float* const own = showsThrough_ ? reserve(lightDepths_) : nullptr) light_.depth = own, light_.flat = nullptr;
  kelvor::Clearing change;
  change.area = areaOf(target_), change.ground = kelvor::Ground::Dark, change.light = light_;
  change.emptyDepth = emptyDepth;
  changeGround(change);
}

void RDKelvor::endShadowFinalPass() {
  if (!light_.depth) return;
  kelvor::Clearing change;
  change.area = areaOf(target_), change.ground = kelvor::Ground::Lit, change.light = std::exchange(light_, {});
  change.doublings = std::exchange(doublings_, 0), change.rests = rests_;
  changeGroundBack(change);
}
