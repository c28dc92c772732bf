// The planes of the target as a whole: cleared, given another ground for a while, shown.
#include <algorithm>
#include <cmath>
#include <utility>

#include "base/left_out.h"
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

void RDKelvor::clearMarks(uint32_t bits) {
  endLines();
  settle();
  if (!target_.stencil) return;
  uint8_t* const first = target_.stencil + target_.first();
  std::for_each(first, first + size_t(target_.width) * size_t(target_.height), [bits](uint8_t& m) { m &= ~bits; });
}

void RDKelvor::beginOwnDepth(bool keepsOld) {
  endLines();
  float* const aside = depthAside_.of(target_, [this] { settle(); });
  if (!aside || !target_.depth) return;
  kelvor::Clearing& change = ownDepth_.emplace();
  change.area = areaOf(target_);
  change.ground = kelvor::Ground::SetAside, change.depthAside = aside;
  change.depth = !keepsOld, change.emptyDepth = emptyDepth;
  changeGround(change);
}

void RDKelvor::endOwnDepth() {
  if (!ownDepth_) return;
  endLines();
  kelvor::Clearing change = *std::exchange(ownDepth_, std::nullopt);
  change.ground = std::exchange(change.depth, false) ? kelvor::Ground::BroughtBack : kelvor::Ground::PutBack;
  changeGroundBack(change);
}

bool RDKelvor::castsShadows() {
  if (!target_.stencil) return false;
  const bool hasRoom = counts_.reserve(target_) && light_.reserve(target_, [this] { settle(); });
  if (!hasRoom) leftSomethingOut = true;
  return hasRoom;
}

void RDKelvor::shadowVolumePass() {
  PassState::shadowVolumePass();
  settleFaces();
  if (!context_ || !target_.depth || !setClip()) return;
  seen_.read(*context_), seen_.define();
  counts_.begin(target_, tiles_, intersection(draw_.state.view, areaOf(target_)), draw_.state.clip, seen_.projection);
}

void RDKelvor::markLit(const LightRecord& light) {
  PassState::markLit(light);
  if (!setClip()) return;
  if (tiles_) tiles_->mark();
  counts_.markLit(StencilBit::Lit);
}

// castsShadows has made room for it.
void RDKelvor::shadowFinalPass(LightRecord* light) {
  const size_t before = light_.added();
  const kelvor::Clearing change = light_.open(target_, light, context_, [this] { settleFaces(); });
  lighting_.setOptions(true, light, target_.word ? kelvor::roundingOf(before) : 0, light_.doublings());
  changeGround(change);
}

void RDKelvor::endShadowFinalPass() {
  if (light_.isOpen()) changeGroundBack(light_.close(target_));
}
