#include "draw/pass_state.h"

#include <utility>

#include "draw/draw_context.h"
#include "draw/paint_mode.h"
#include "resources/texture.h"

void PassState::resetPasses() {
  look_ = {};
  depthTest_ = true, depthWriteFlag = 1;
  multiplyPass_ = equalDepthPass_ = depthTestForcedOff_ = otherPaper_ = false;
  transparencyOverride_ = 0;
  // A frame that ended on another back end left its marks.
  stencilBits_ = 0;
  endStencil(0);
  beginColours();
}

// What shows through keeps its place, and so does all in lists that keep their order. In displays with edges that is
// only what has soft sides there, but for lines and texts that ask where they are seen.
Pass PassState::passOf(bool asks) const {
  if (multiplyPass_) return Pass::Multiply;
  if (equalDepthPass_) return Pass::Glass;
  if (drawsDepthAlone()) return Pass::Depths;
  const bool leavesDepth = depthWriteFlag || keepsTogether;
  const bool inTurn = context_->keepsOrder() && (blends() || !context_->renderState->linesWait());
  const bool keepsPlace = look_.transparent || inTurn;
  return depthTest_ && leavesDepth && (asks || !keepsPlace) ? Pass::Solid : Pass::InOrder;
}

DrawTurn::Asks PassState::asksOf(Drawn what) const {
  const RDRenderState& view = *context_->renderState;
  const bool waits = what == Drawn::Lines ? view.linesWait() : what == Drawn::Texts && view.textsWait();
  if (depthTest_ && waits) return DrawTurn::Middle;
  return depthTest_ && equalDepthPass_ && what == Drawn::Lines ? DrawTurn::Pixels : DrawTurn::Nothing;
}

void PassState::decideTurn(Drawn what) {
  const RDRenderState& view = *context_->renderState;
  DrawTurn& turn = turn_ = {.asks = asksOf(what), .together = keepsTogether};
  turn.pass = passOf(turn.asks);
  // Marks of hidden-line display are for later displays, others for the next draws.
  const bool marks = stencilPass_.clear & ~StencilBit::Marked;
  turn.endsWaiting = marks || !(colourWrite_ || keepsTogether || turn.pass == Pass::Depths);
  turn.comesLater = context_->passKind == PassKind::Soft;
  if (context_->shadowPass && !context_->shadowSlot)
    turn.when = DrawTurn::AfterLights;
  else if (turn.pass != Pass::Solid || turn.endsWaiting)
    turn.when = DrawTurn::InOrder;
  else if (context_->linesMayWait && !turn.together)
    turn.when = DrawTurn::AfterFaces;
  // All lies in one plane, and nothing comes behind it.
  const bool isFlat = view.view2d || view.wireframeDisplay;
  const bool needsDepths = context_->linesMayWait || view.linesWait() || turn.when == DrawTurn::AfterLights;
  if (turn.pass == Pass::Solid && isFlat && !needsDepths) turn.pass = Pass::InOrder;
  const bool leavesDepth = turn.isInScene() && !turn.asks && !turn.together;
  turn.depthWaits = context_->depthsWait && what == Drawn::Lines && leavesDepth;
}

bool PassState::cutsOut(bool lit) const {
  const uint32_t pass = context_->passKind;
  const bool byDepth = pass == PassKind::None || pass == PassKind::Soft || pass == PassKind::RecordTexture;
  const bool tooEarly = pass == PassKind::None && look_.role == Role::ColouredMesh;
  return byDepth && (lit || tooEarly) && look_.alphaMode == 1 && look_.texture->cutsOut() && look_.alpha >= 1;
}

void PassState::setTransparencyOverride(int on) { transparencyOverride_ = blendLocked_ = on; }

void PassState::beginNoColorPass(Colourless why) {
  if (colourless_ != Colourless::No) return;
  colourless_ = why;
  colourWrite_ = false;
  blendLocked_ = 1;
}
void PassState::endNoColorPass(Colourless why) {
  if (why == colourless_) beginColours();
}
void PassState::beginColours() {
  colourless_ = Colourless::No;
  colourWrite_ = true;
  blendLocked_ = transparencyOverride_;
}

void PassState::beginDepthOnlyPass() {
  multiplyPass_ = false;
  beginNoColorPass(Colourless::DepthPass);
  depthWriteFlag = 1;
}
void PassState::beginEqualDepthBlendPass() {
  equalDepthPass_ = true;
  endNoColorPass(Colourless::DepthPass);
  depthWriteFlag = 0;
}

// What is drawn leaves marks alone.
void PassState::beginMarks() {
  savedDepthWrite_ = depthWriteFlag;
  depthWriteFlag = 0;
  beginNoColorPass(Colourless::Marks);
}

void PassState::setupStencil(uint32_t bits, int flags) {
  savedDepthWrite_ = false;
  if (!(flags & Paints)) beginMarks();
  stencilMode_ = true;
  const auto kept = uint8_t(flags & Within ? stencilBits_ & ~bits : 0), mark = uint8_t(bits);
  const uint8_t set = flags & Sets ? mark : 0;
  const bool marksFailed = !(bits & (StencilBit::Covered | StencilBit::Edges | StencilBit::Marked));
  stencilTest_ = {kept, uint8_t(kept & 0xF0)};
  stencilPass_ = {mark, set};
  stencilFail_ = marksFailed ? stencilPass_ : StencilChange();
  stencilBits_ = (stencilBits_ & ~bits) | set;
}

// In a plane of their own: the marks stay as they are.
void PassState::shadowVolumePass() {
  beginMarks();
  stencilMode_ = countFaces_ = true;
}

void PassState::endStencil(int) {
  if (std::exchange(savedDepthWrite_, false)) depthWriteFlag = 1;
  endNoColorPass(Colourless::Marks);
  stencilMode_ = countFaces_ = false;
  stencilPass_ = stencilFail_ = {};
  setStencilTest();
}

void PassState::setStencilTest() {
  if (!stencilMode_) stencilTest_ = {uint8_t(stencilBits_), uint8_t(stencilBits_ & 0xF0)};
}
