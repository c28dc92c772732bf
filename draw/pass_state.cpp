#include "draw/pass_state.h"

#include <algorithm>

#include "draw/draw_context.h"
#include "draw/paint_mode.h"
#include "resources/texture.h"

void PassState::resetPasses() {
  look_ = {};
  depthTest_ = true, depthWriteFlag = 1;
  multiplyPass_ = equalDepthPass_ = depthTestForcedOff_ = false;
  transparencyOverride_ = 0;
  // A frame that ended on another back end left its marks.
  stencilBits_ = 0;
  endStencil(0);
  endColourPass();
}

bool PassState::cutsOut(const RDDrawContext& context) const {
  return look_.alphaMode == 1 && look_.texture->kind == TextureKind::Texture && context.passKind == PassKind::Soft &&
         look_.alpha >= 1;
}

void PassState::setTransparencyOverride(int on) { transparencyOverride_ = blendLocked_ = on; }

void PassState::beginColourlessPass(int id) {
  if (noColourPass_) return;
  noColourPass_ = id;
  colourWrite_ = false;
  blendLocked_ = 1;
}
void PassState::endColourPass() {
  noColourPass_ = 0;
  colourWrite_ = true;
  blendLocked_ = transparencyOverride_;
}
void PassState::endNoColorPass(int id) {
  if (id + 5 == 0 || id + 5 == noColourPass_) endColourPass();
}

void PassState::beginDepthOnlyPass() {
  multiplyPass_ = false;
  beginColourlessPass(1);
  depthWriteFlag = 1;
}
void PassState::beginEqualDepthBlendPass() {
  equalDepthPass_ = true;
  if (noColourPass_ == 1) endColourPass();
  depthWriteFlag = 0;
}

void PassState::setupStencil(uint32_t bits, int flags) {
  const int operation = flags & 15;
  savedDepthWrite_ = false;
  if (!(flags & 32)) {
    savedDepthWrite_ = depthWriteFlag;
    depthWriteFlag = 0;
    beginColourlessPass(2);
  }
  stencilMode_ = true;
  if (bits == 255) {  // in a plane of their own: the marks stay as they are
    countFaces_ = true;
    return;
  }
  const auto kept = uint8_t(flags & 16 ? stencilBits_ & ~bits : 0), mark = uint8_t(bits);
  const bool marksFailed = !(bits & 6);
  stencilTest_ = {kept, uint8_t(kept & 0xF0)};
  stencilPass_ = {mark, operation == 1 ? mark : uint8_t(0)};
  stencilFail_ = {marksFailed ? mark : uint8_t(0), marksFailed && operation ? mark : uint8_t(0)};
  if (operation == 0) stencilBits_ &= ~bits;
  if (operation == 1) stencilBits_ |= bits;
  if (operation == 2) stencilBits_ = bits;
}

void PassState::endStencil(int) {
  if (savedDepthWrite_) depthWriteFlag = 1;
  if (noColourPass_ == 2) endColourPass();
  stencilMode_ = countFaces_ = false;
  stencilPass_ = stencilFail_ = {};
  setStencilTest();
}

void PassState::setStencilTest() {
  if (!stencilMode_) stencilTest_ = {uint8_t(stencilBits_), uint8_t(stencilBits_ & 0xF0)};
}
