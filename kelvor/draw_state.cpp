// Settles all that a draw depends on: what is painted where, with which features and colour terms.
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <memory>

#include "base/restore.h"
#include "displaylist/element.h"
#include "draw/draw_context.h"
#include "kelvor/raster/convert.h"
#include "kelvor/rdkelvor.h"
#include "resources/texture.h"

using kelvor::LateTurn;
using kelvor::Rgba;
namespace Ask = kelvor::Ask;

// Collects all that a draw depends on, afresh each time. False when it can paint nothing.
bool RDKelvor::prepareDraw(int kind, const kelvor::ClipRect* area) {
  if (!context_ || !vertices_.count || !target_.depth) return false;
  decideTurn(kind & Lines ? Drawn::Lines : Drawn::Faces);
  const bool goesOn = turn_.pass == waiting_.pass && turn_.pass != Pass::InOrder && !turn_.endsWaiting;
  if (!goesOn) paintLateLines();
  if (waiting_.lines.crowd(size_t(target_.width) * size_t(target_.height))) thinOutLines();
  seen_.read(*context_);
  if (!vertices_.areOnRaster()) project();
  std::construct_at(&draw_);  // an assignment would copy it
  if (!setClip()) return false;
  const LateTurn late = kelvor::lateTurnOf(turn_, kind, look_.alphaMode);
  const LateTurn::Does does = late.does && meetsLate(late.where, area) ? late.does : LateTurn::Nothing;
  if (does == LateTurn::Follows) bands_.endLate();
  bands_.begin();

  kelvor::KelvorDrawState& s = draw_.state;
  seen_.place(s);
  s.target = light_.isOpen() ? light_.planes() : target_;
  s.depthOffset = depthOffset_;
  s.depthTestOffset = depthTest_ ? depthOffset_ : 258.0f;
  s.testMask = stencilTest_.mask, s.testRef = stencilTest_.reference;
  if (areas_.now()) {
    limitTo(areas_.now());
    if (s.clip.left >= s.clip.right || s.clip.top >= s.clip.bottom) return false;
  }
  s.passClear = stencilPass_.clear, s.passSet = stencilPass_.set;
  s.failClear = stencilFail_.clear, s.failSet = stencilFail_.set;
  setRamp(coverage());
  s.multiplyPass = multiplyPass_;

  if (drawsDepthAlone() && counts_.countsThrough()) counts_.addThrough(area ? *area : reach());
  if (tiles_ && (ground_ || !tiles_->allPainted())) noteDraw(area);

  featureWord_ = prepareColours() | prepareTexels();
  if (depthWriteFlag)
    featureWord_ |= Ask::DepthWrite;
  else if (featureWord_ & Ask::Colour)
    featureWord_ |= Ask::Blend;  // with nothing of the old pixel: routines that do not blend always write depth
  if (coversWholly()) featureWord_ &= ~Ask::Blend;
  if (s.target.stencil)
    featureWord_ |= stencilPass_.clear || stencilFail_.clear ? Ask::StencilMark : s.testMask ? Ask::StencilTest : 0;
  if (tiles_ && featureWord_ & Ask::StencilMark) tiles_->mark();
  if (turn_.when == DrawTurn::AfterLights && context_->shadowPass == ShadowPass::Ambient && featureWord_ & Ask::Blend &&
      featureWord_ & Ask::TextureCutout)
    light_.showThrough();
  const bool inScene = turn_.isInScene() && !look_.alphaMode;
  if (inScene && kind & Soft) hasSoftSides = true;
  if (does == LateTurn::Waits)
    if (const auto depths = placeOfDraw(kind); late.where != LateTurn::InPlane || bands_.anyLateIn(depths.planes))
      bands_.letWaitLonger(depths, area ? *area : reach(), areas_.now());
  if (inScene && turn_.depthWaits && (bands_.isLate() || turn_.when == DrawTurn::Now)) s.later = bands_.laterDepths();
  return true;
}

// Whether something of the draw is seen, and late ones are there for it, whatever their planes.
bool RDKelvor::meetsLate(LateTurn::Where where, const kelvor::ClipRect* area) const {
  if (where != LateTurn::Always && !bands_.anyLate()) return false;
  if (!area && isBeside()) return false;  // characters reach beyond their vertices
  return where != LateTurn::InPlace || bands_.anyLateIn(area ? *area : reach());
}

// Whether nothing of the draw can be seen: then it changes nothing, as those that are never drawn.
bool RDKelvor::isBeside() const {
  if (seen_.view.insideView || (vertices_.codes && seen_.projection.perspective)) return false;
  const kelvor::ClipRect& c = draw_.state.clip;
  const float beside = float(look_.width) / 2 + 1;
  const auto all = [&](auto isOut) { return std::ranges::all_of(vertices_.places(), isOut); };
  return all([&](const Vec3f& p) { return p.x + beside < float(c.left); }) ||
         all([&](const Vec3f& p) { return p.x - beside > float(c.right); }) ||
         all([&](const Vec3f& p) { return p.y + beside < float(c.top); }) ||
         all([&](const Vec3f& p) { return p.y - beside > float(c.bottom); });
}

PaintingOrder::Place RDKelvor::placeOfDraw(int kind) {
  return placeOf(
      kind & Lines   ? Drawn::Lines
      : kind & Texts ? Drawn::Texts
                     : Drawn::Faces,
      kind & Slopes ? 0 : vertices_.count, [this](size_t i) { return vertices_.positions[i].z; },
      [this](float z) { return seen_.projection.depthOf(z) + depthOffset_; }, middleOf);
}

// Whether faces in element coordinates may lie in a plane with late draws.
bool RDKelvor::liesAmongLate(size_t count, const Vec3f* positions) const {
  if (!bands_.anyLate()) return false;
  const Placement& place = context_->placement;
  const auto depthOf = [&](const Vec3f& p) { return place.toView(p).z; };
  return std::all_of(positions, positions + count, [&](const Vec3f& p) { return depthOf(p) == depthOf(positions[0]); });
}

// Whether blending with the old pixels comes to the same as writing one colour.
bool RDKelvor::coversWholly() {
  constexpr uint32_t asked = Ask::Blend | Ask::Words | Ask::DepthWrite;
  const kelvor::KelvorDrawState& s = draw_.state;
  if ((featureWord_ & (asked | Ask::VertexColours)) != asked || texel_ != kelvor::Texel::None || multiplyPass_ ||
      s.destFactor != 0)
    return false;
  // Most draws have the colour of the one before.
  if (!(s.sourceTerms == lastTerms_))
    lastTerms_ = s.sourceTerms, lastWord_ = kelvor::pack(std::bit_cast<kelvor::Channels>(lastTerms_));
  return s.packedColour == lastWord_;
}

// The part of the clip rectangle that the loaded vertices may change, as faces, lines or points.
kelvor::ClipRect RDKelvor::reach() const {
  const bool undivided = vertices_.codes && seen_.projection.perspective;
  const int unplaced = kelvor::ClipCode::NotFinite | (undivided ? kelvor::ClipCode::Near : 0);
  constexpr float most = std::numeric_limits<float>::max();
  Vec2f low{most, most}, high{-most, -most};
  for (size_t i = 0; i < vertices_.count; ++i) {
    if (vertices_.codes && vertices_.codes[i] & unplaced) return draw_.state.clip;
    const Vec3f& at = vertices_.places()[i];
    const Vec3f p = undivided ? seen_.projection.divide(at) : at;
    low = {std::min(low.x, p.x), std::min(low.y, p.y)}, high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  }
  const kelvor::ClipRect& c = draw_.state.clip;
  const float beside = float(look_.width) / 2 + 3;
  return {kelvor::snap(low.x - beside, c.left, c.right), kelvor::snap(low.y - beside, c.top, c.bottom),
          kelvor::snap(high.x + beside, c.left, c.right), kelvor::snap(high.y + beside, c.top, c.bottom)};
}

// Tells the tiles where this draw lies.
void RDKelvor::noteDraw(const kelvor::ClipRect* known) {
  const bool follows = known || tiles_->follows(vertices_.count);
  const kelvor::ClipRect area = known ? *known : follows ? reach() : areaOf(target_);
  completeTiles(area);
  if (ground_) tiles_->prepare(area, [&](const kelvor::ClipRect& part) { clearPart(*ground_, part); });
  follows ? tiles_->paint(area) : tiles_->paint();
}

// Colours of vertices, light and the colour terms; returns what they ask of a pixel.
uint32_t RDKelvor::prepareColours() {
  colours_ = look_.ownColours ? vertices_.colours : nullptr;
  lit_ = colourWrite_ && isLit() && (vertices_.normals || hasConstantNormal_);
  if (!colourWrite_) return 0;
  const bool cuts = cutsOut(lit_);
  const Restore cut(look_.blends, look_.blends && !cuts);
  if (isLit()) {
    const kelvor::KelvorLighting light = kelvor::readLighting(*context_, look_.material);
    setColourTerms(light.material.diffuse);
    if (lit_) prepareLighting(light);
  } else {
    const float gain = float(1 << light_.doublings()), *const c = look_.colour;  // pictures have a share of each light
    const float seen[] = {gain * c[0], gain * c[1], gain * c[2], c[3]};
    setColourTerms(seen);
  }
  if (cuts) draw_.state.sourceTerms.a *= 255;  // any texel that is left covers its pixel
  return (target_.colour ? Ask::Floats
          : target_.word ? Ask::Words
                         : 0) |
         (lit_ || colours_ ? Ask::VertexColours : 0) | (blends() ? Ask::Blend : 0);
}

uint32_t RDKelvor::prepareTexels() {
  texel_ = kelvor::Texel::None;
  draw_.state.alphaTestRef = -std::numeric_limits<float>::infinity();
  if (!look_.texture || !look_.texture->hasSize() || !look_.texture->levels[0]) return 0;
  if (!vertices_.texCoords && !vertices_.projectiveTexCoords) return 0;
  kelvor::SampledTexture now(*look_.texture, look_.sampling, look_.alphaMode, &look_.drawing);
  now.linear = look_.mixesTexels();
  if (!(now == sampled_)) sampled_ = now, bands_.forgetDraws();
  draw_.state.texture = &sampled_;
  draw_.state.textureAlpha = look_.alphaMode;
  texel_ = kelvor::Texel::Image;
  if (!look_.alphaMode || equalDepthPass_) return 0;
  draw_.state.alphaTestScale = look_.alpha, draw_.state.alphaTestRef = look_.sampling.alphaThreshold;
  return Ask::TextureCutout;
}

// Devices stretch dashes by any scale. Here they keep whole pixels, so that all look alike.
float RDKelvor::dashScale(bool anchored) const {
  return std::floor((anchored ? seen_.view.edgePatternScale : seen_.view.patternScale) + 0.5f);
}

void RDKelvor::setColourTerms(const float* c) {
  kelvor::KelvorDrawState& s = draw_.state;
  const float unit = target_.colour ? 1 : 255;
  const Rgba set{look_.colour[0], look_.colour[1], look_.colour[2], look_.colour[3]};
  s.packedColour = packColor(c);
  if (multiplyPass_) s.colourFactors = set;
  if (!blends()) {
    s.sourceFactor = 1, s.destFactor = 0, s.sourceScale = unit;
    s.sourceTerms = {unit * c[0], unit * c[1], unit * c[2], unit * c[3]};
    s.weight = 1, s.alphaWeight = 1;
    return;
  }
  if (multiplyPass_) {
    s.sourceFactor = s.destFactor = 1, s.sourceScale = 0;
    s.destFactors = set;
  } else {
    const float from = c[3], d = 1 - from, k = from * unit;
    s.sourceFactor = from, s.destFactor = d, s.sourceScale = k;
    s.sourceTerms = {c[0] * k, c[1] * k, c[2] * k, k};
    s.destFactors = {d, d, d, d};
  }
  s.weight = multiplyPass_ ? 0.9f : 1;
  s.alphaWeight = multiplyPass_ ? 0 : s.sourceFactor;
}

void RDKelvor::prepareLighting(const kelvor::KelvorLighting& light) {
  if (hasConstantNormal_ && !vertices_.normals)
    seenNormal_ = kelvor::towardsEye(constantNormal_, vertices_.positions[0], seen_.view.perspective);
  lighting_.sortFor(kelvor::elementOf(*context_), [this] { return kelvor::readSphere(*context_); });
  lighting_.setMaterial(light);
}
