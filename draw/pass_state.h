// What the setters of a back end leave: look, depth test, blending, passes and stencil marks, by the same rules for
// all.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "draw/draw_context.h"
#include "draw/look.h"
#include "draw/paint_mode.h"
#include "draw/painting_order.h"
#include "draw/rdglib.h"

class PassState : public RDGlib {
 public:
  void setLook(const Look& look) override { look_ = look; }
  const Look& look() const { return look_; }
  Look& look() { return look_; }

  void depthTestNormal() override { depthTest_ = true, depthTestForcedOff_ = false, depthWriteFlag = 1; }
  void depthTestAlways() override { depthTest_ = false, depthTestForcedOff_ = true, depthWriteFlag = 1; }
  void depthTestOn() override { depthTest_ |= !depthTestForcedOff_; }
  void depthTestOff() override { depthTest_ = false; }
  void depthWriteOn() override { depthWriteFlag = 1; }
  void depthWriteOff() override { depthWriteFlag = 0; }

  void blendForceOff() override { blendLocked_ = 1; }
  void blendRestore() override { blendLocked_ = 0; }
  void setTransparencyOverride(int on) override;

  void beginNoColorPass(Colourless why) override;
  void endNoColorPass(Colourless why) override;
  void beginMultiplyPass() override { multiplyPass_ = true, depthWriteFlag = 0; }
  void beginDepthOnlyPass() override;
  void beginEqualDepthBlendPass() override;
  void endPass() override { equalDepthPass_ = false; }

  void setupStencil(uint32_t bits, int flags) override;
  void endStencil(int bits) override;
  void addStencilBits(uint32_t bits) override { stencilBits_ |= bits, setStencilTest(); }
  void removeStencilBits(uint32_t bits) override { stencilBits_ &= ~bits, setStencilTest(); }
  void shadowVolumePass() override;
  void markLit(const LightRecord&) override { endStencil(0); }

  bool blends() const { return look_.blends && !blendLocked_; }
  bool writesColour() const { return colourWrite_; }
  bool multiplies() const { return multiplyPass_; }  // blending darkens what is there
  bool asksEqualDepth() const { return equalDepthPass_; }

 protected:
  bool drawsDepthAlone() const { return colourless_ == Colourless::DepthPass; }
  // When a draw in this state is painted, by draw/painting_order.h. Points and characters that are areas count as
  // faces.
  enum class Drawn : uint8_t { Faces, Lines, Texts };
  void decideTurn(Drawn what);
  DrawTurn::Asks asksOf(Drawn what) const;
  // Where it lies among what waits, by the z of its points; without any, or where they lie in no plane, by the middle
  // of its element, whatever part of that it is. It holds until the next draw.
  template <class Z, class DepthOf, class MiddleOf>
  PaintingOrder::Place placeOf(Drawn what, size_t count, Z z, DepthOf depthOf, MiddleOf middleOf) {
    const auto middle = [&] {
      return context_->element ? context_->placement.toView(middleOf(*context_->element)).z : count ? z(0) : 0;
    };
    PaintingOrder::Place place = PaintingOrder::placeOf(count, z, depthOf, what == Drawn::Lines, middle, planesOfDraw_);
    place.liesOnTop = what == Drawn::Texts && context_->passKind == PassKind::Soft;
    return place;
  }
  // Whether faces are cut out of a picture: lit ones have sharp edges, or those would keep the colours of what was
  // there before, and so have meshes in their own colours as long as what lies behind them may still come.
  bool cutsOut(bool lit) const;
  // What each frame begins with.
  void resetPasses();
  void beginColours();
  void setStencilTest();

  // The paper gets another colour for a while. What filters it leaves out soft edges: they get no depth, by which such
  // pixels would be known when the paper gets its own colour back.
  void changePaper(uint32_t from, uint32_t to) { otherPaper_ ^= from != to; }
  bool hasOtherPaper() const { return otherPaper_; }

  bool isLit() const { return look_.light == Look::Light::Full; }

  RDDrawContext* context_ = nullptr;
  Look look_;
  bool colourWrite_ = true, depthTest_ = true;
  struct {
    uint8_t mask = 0, reference = 0;
  } stencilTest_;
  struct StencilChange {
    uint8_t clear = 0, set = 0;
  } stencilPass_, stencilFail_;  // where the depth test passes, and where it fails
  bool countFaces_ = false;      // of shadow volumes, in a plane of their own

  bool multiplyPass_ = false;
  bool equalDepthPass_ = false;
  DrawTurn turn_;  // of the current draw

 private:
  int blendLocked_ = 0, transparencyOverride_ = 0;
  bool depthTestForcedOff_ = false;
  uint32_t stencilBits_ = 0;
  Colourless colourless_ = Colourless::No;
  bool savedDepthWrite_ = false, otherPaper_ = false;
  bool stencilMode_ = false;  // between setupStencil and endStencil
  std::vector<float> planesOfDraw_;
  Pass passOf(bool asks) const;
  void beginMarks();
};
