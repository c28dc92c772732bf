// Settles all that a draw depends on: what is painted where, with which features and colour terms.
#include <algorithm>
#include <cmath>
#include <limits>

#include "base/point_array.h"
#include "kelvor/rdkelvor.h"
#include "resources/texture.h"

using kelvor::Rgba;

namespace {

// The smallest depth that is not beyond the far limit, by the test -(scale / z) >= -far.
float farthestDepth(float scale, float far) {
  const float least = std::numeric_limits<float>::denorm_min();
  const auto passes = [=](float z) { return -(scale / z) >= -far; };
  float z = scale / far;
  if (!(z > 0) || !std::isfinite(z)) return least;
  for (int i = 0; i < 4 && !passes(z); ++i) z = std::nextafter(z, 2.0f);
  for (int i = 0; i < 4 && z > least && passes(std::nextafter(z, 0.0f)); ++i) z = std::nextafter(z, 0.0f);
  return z;
}

int patternScale(float scale) { return scale >= 1 ? int(std::min(scale, 1e6f) + 0.5f) : 1; }

}  // namespace

// Collects all that a draw depends on, afresh each time. False when it can paint nothing.
bool RDKelvor::prepareDraw(uint32_t lineFlags) {
  if (!context_ || !set_.count || !target_.depth) return false;
  if (!set_.isProjected) project();
  kelvor::readView(*context_, view_);

  kelvor::KelvorDrawState& s = state_;
  s = {};
  s.target = target_;
  if (multiplyPass_) s.target.alpha = nullptr;
  const auto end = [](int from, int length, int limit) {
    return int(std::clamp<int64_t>(int64_t(from) + length, 0, limit));
  };
  s.view = {std::clamp(viewport_.x, 0, target_.width), std::clamp(viewport_.y, 0, target_.height),
            end(viewport_.x, viewport_.w, target_.width), end(viewport_.y, viewport_.h, target_.height)};
  s.clip = {std::max(s.view.left, scissor_.left), std::max(s.view.top, scissor_.top),
            std::min(s.view.right, scissor_.right), std::min(s.view.bottom, scissor_.bottom)};
  if (s.clip.left >= s.clip.right || s.clip.top >= s.clip.bottom) return false;

  s.centreX = projection_.centreX, s.centreY = projection_.centreY;
  s.halfWidth = projection_.halfWidth, s.halfHeight = projection_.halfHeight;
  s.depthScale = projection_.depthScale;
  s.farthest = projection_.perspective ? farthestDepth(s.depthScale, view_.far) : 0;
  s.depthOffset = depthOffset_;
  s.depthTestOffset = depthTest_ ? depthOffset_ : 258.0f;
  s.testMask = stencilA_.first, s.testRef = stencilA_.second;
  s.passClear = stencilB_.first, s.passSet = stencilB_.second;
  s.failClear = stencilB2_.first, s.failSet = stencilB2_.second;
  s.subpixelScale = subpixelScale_;
  s.ramp = chosenTable_;
  s.multiplyPass = multiplyPass_;

  s.useScaledPattern = linePatternMask_ && (view_.anchorPatterns || (lineFlags & LineFlag::ScaledPattern));
  pattern_.init(linePatternMask_, s.useScaledPattern ? patternScale(view_.patternScale) : 1);
  s.smoothed = lineFlags & LineFlag::Styled || (lineSmoothing && !(lineFlags & LineFlag::Plain));

  uint32_t w = depthWriteFlag ? 0x2 : 0;
  colours_ = modeWord_ ? nullptr : set_.colours;
  lit_ = colourWrite_ && lightingEnabled_ && (set_.normals || hasConstantNormal_) && view_.hasMaterial;
  if (colourWrite_) {
    w |= target_.colour ? 0x1000 : target_.word ? 0x800 : 0;
    if (lit_ || colours_) w |= 0x200;
    if (blendEnabled_) w |= 0x400;
    if (lightingEnabled_ && view_.hasMaterial) {
      const kelvor::KelvorLighting light = kelvor::readLighting(*context_);
      setColourTerms(light.material.diffuse);
      if (lit_) prepareLighting(light);
    } else {
      setColourTerms(blendFactors_);
    }
  }

  texel_ = kelvor::Texel::None;
  s.alphaTestRef = -std::numeric_limits<float>::infinity();
  if (texture_ && texture_->hasSize() && texture_->levels[0] && (set_.texCoords || set_.projectiveTexCoords)) {
    s.texture = texture_;
    texel_ = texture_->bytesPerTexel == 1 ? kelvor::Texel::Byte : kelvor::Texel::Rgba;
    if (texture_->alphaMode && !equalDepthPass_) {
      w |= 0x4000;
      s.alphaTestScale = view_.alpha, s.alphaTestRef = texture_->alphaThreshold;
    }
  }
  if (target_.stencil) w |= countFaces_ ? 0x10 : stencilB_.first || stencilB2_.first ? 0x8 : stencilA_.first ? 0x4 : 0;
  featureWord_ = w;
  return true;
}

void RDKelvor::setColourTerms(const float* c) {
  kelvor::KelvorDrawState& s = state_;
  const float unit = target_.colour ? 1 : 255;
  const Rgba set{blendFactors_[0], blendFactors_[1], blendFactors_[2], blendFactors_[3]};
  s.packedColour = packColor(c);
  if (multiplyPass_) s.colourFactors = set;
  if (!blendEnabled_) {
    s.sourceFactor = 1, s.destFactor = 0, s.sourceScale = unit;
    s.sourceTerms = {unit * c[0], unit * c[1], unit * c[2], unit * c[3]};
    s.weight = 1, s.alphaWeight = 1;
    return;
  }
  if (blendMode_ == 1) {
    s.sourceFactor = s.destFactor = 1, s.sourceScale = 0;
    s.destFactors = set;
  } else {
    const float from = blendMode_ == 2 ? 1 : c[3], d = blendMode_ ? 1 : 1 - c[3], k = from * unit;
    s.sourceFactor = from, s.destFactor = d, s.sourceScale = k;
    s.sourceTerms = {c[0] * k, c[1] * k, c[2] * k, k};
    s.destFactors = {d, d, d, d};
  }
  s.weight = blendMode_ && multiplyPass_ ? 0.9f : 1;
  s.alphaWeight = blendMode_ ? 0 : s.sourceFactor;
}

void RDKelvor::prepareLighting(const kelvor::KelvorLighting& light) {
  if (hasConstantNormal_ && !set_.normals) {  // it turns towards the eye
    const float away = view_.perspective ? dot(set_.positions[0], constantNormal_) : -constantNormal_.z;
    if (away > 0) constantNormal_ = -constantNormal_;
  }
  lighting_.sortFor(kelvor::elementOf(*context_), [this] { return kelvor::readSphere(*context_); });
  lighting_.setMaterial(light, shadowFinalPass_);
}
