#include "kelvor/view_input.h"

#include <algorithm>
#include <limits>

#include "displaylist/element.h"
#include "draw/draw_context.h"
#include "draw/pixel_margin.h"

namespace kelvor {

void readView(const RDDrawContext& context, KelvorView& v) {
  const RDRenderState& state = *context.renderState;
  const ViewDefinition& def = state.def;
  v.perspective = def.perspective, v.view2d = state.view2d, v.mirrored = state.plotMirror;
  v.insideView = context.insideView && context.shadowPass == ShadowPass::None;
  v.projection = state.projection[0], v.planes = state.planes;
  v.left = def.xMin, v.bottom = def.yMin, v.near = def.near;
  v.right = def.xMax, v.top = def.yMax, v.far = def.far, v.distance = def.distance;
  v.pixelSize = pixelSize(state), v.anchorPatterns = state.anchorPatterns;
  v.patternScale = state.dashScale();
  v.edgePatternScale = state.dashScale() * state.edgePatternScale;
}

KelvorPlacement readPlacement(const RDDrawContext& context) {
  const Placement& p = context.placement;
  return {p.originView, p.normalMatrix, p.translation, p.rotationD};
}

KelvorLighting readLighting(const RDDrawContext& context, const LitMaterial& from) {
  KelvorLighting l;
  KelvorMaterial& m = l.material;
  std::copy_n(from.diffuse, 4, m.diffuse), std::copy_n(from.specular, 3, m.specular);
  std::copy_n(from.ambient, 3, m.ambient), std::copy_n(from.emissive, 3, m.emissive);
  m.power = from.power;
  m.diffuseFactor = from.diffuseCoef, m.specularFactor = from.specularCoef, m.ambientFactor = from.ambientCoef;
  std::copy_n(context.ambient, 3, l.ambient);
  const ToneTerms& tone = context.renderState->tone;
  l.mapTones = tone.apply, l.clampTones = tone.clamp;
  l.toneScale = tone.scale, l.whiteTerm = tone.whiteTerm;
  return l;
}

const ToneTerms& readTone(const RDDrawContext& context) { return context.renderState->tone; }

KelvorSphere readSphere(const RDDrawContext& context) {
  if (!context.element) return {{}, std::numeric_limits<float>::infinity()};
  const Placement& p = context.placement;
  const Vec3f low = p.toView(context.element->rangeMin);
  const Vec3f high = p.toView(context.element->rangeMax);
  const Vec3f centre = (low + high) * 0.5f;
  return {centre, length(centre - low)};
}

float readTolerance(const RDDrawContext& context) {
  if (!context.element) return 0;
  const Vec3f d = (context.element->rangeMax - context.element->rangeMin) * 1e-6f;
  return dot(d, d) * context.placement.meanScale2;
}

KelvorElement elementOf(const RDDrawContext& context) { return {context.element, context.placement.stamp}; }

bool hasLightPaper(const RDDrawContext& context) {
  const float* const c = context.renderState->background;
  const double luminance = 0.715158 * c[1] + 0.212656 * c[0] + 0.0721856 * c[2];
  return luminance >= double(0.88f);
}

}  // namespace kelvor
