#include "geometry/curves/stroke_style.h"

#include <algorithm>
#include <cmath>

#include "resources/material.h"
#include "resources/symbology.h"
#include "view/draw_context.h"

namespace {

// How far the outer edges run beyond the corner, in half widths, when a miter reaches its limit.
void setMiterReach(StrokeStyle& s) {
  const float v = s.miterCosine, t = s.taperSlope, sine = std::sqrt(1 - v * v);
  const Vec2f out = [](Vec2f p) { return length(p) > 0 ? p * (1 / length(p)) : p; }({t * v + sine, t * sine - v});
  const Vec2f in = Vec2f{1, -t} * (1 / std::sqrt(1 + t * t));
  float forIn = (v - 1) * in.x - sine * in.y, forOut = (v - 1) * out.y - sine * out.x;
  float divisor = in.y * out.y - in.x * out.x;
  if (divisor < 0) forIn = -forIn, forOut = -forOut, divisor = -divisor;
  const auto reach = [divisor](float x) { return x >= 3 * divisor ? 3.0f : x > 0 ? x / divisor : 0.0f; };
  s.miterReachIn = reach(forIn), s.miterReachOut = reach(forOut);
}

// Cumulative shares of the period; returns its length.
float setDashes(StrokeStyle& s, const ExtSymbology& extended) {
  const auto sound = [](float x) { return std::isfinite(x) && x > 0 ? x : 0; };
  float period = 0;
  for (const ExtSymbology::Dash& dash : extended.dashes) {
    if (s.dashCount == s.dashEnds.size()) break;
    s.dashEnds[s.dashCount++] = period += sound(dash.length);
    s.dashEnds[s.dashCount++] = period += sound(dash.gap);
  }
  if (!(period > 0)) return s.dashCount = 0, 0.0f;
  std::for_each_n(s.dashEnds.begin(), s.dashCount, [=](float& end) { end /= period; });
  return period;
}

}  // namespace

StrokeStyle::StrokeStyle(RDDrawContext& context, float length) {
  const RDRenderState& view = *context.renderState;
  const MatSymb& symbology = *context.symbology;
  const float pixels = view.pixelsPerUnit[0], widthInPixels = symbology.halfWidth + 0.4f;
  perspective = view.def.perspective;
  worldWidths = symbology.flags & symb::WorldWidth;

  float widening = 1;
  if (worldWidths) {
    const float scale = context.unitScale();
    halfWidthStart = symbology.startHalfWorldWidth * scale, halfWidthEnd = symbology.endHalfWorldWidth * scale;
    maxHalfWidth = std::max(halfWidthStart, halfWidthEnd);
    float least = maxHalfWidth * 0.01f;
    const float sum = std::max(halfWidthStart, least) + std::max(halfWidthEnd, least);
    if (view.viewAttributes & ViewBit::LeastWidth) {
      if (perspective)
        leastHalfWidth = view.minLineWidth / pixels / view.def.distance;
      else
        least = std::max(least, view.minLineWidth / pixels);
    }
    halfWidthStart = std::max(halfWidthStart, least), halfWidthEnd = std::max(halfWidthEnd, least);
    if (sum > 0) widening = (halfWidthStart + halfWidthEnd) / sum;
    maxHalfWidth = std::max(halfWidthStart, halfWidthEnd);
    facesEye = symbology.flags & symb::WorldWidthOption;
    if (!facesEye) {
      const Mat3f& m = context.placement.rotation;
      eye = {m[0].z, m[1].z, m[2].z};
    }
  } else {
    halfWidthStart = halfWidthEnd = maxHalfWidth = widthInPixels / pixels;
    roundJoins = symbology.halfWidth >= 1.1f;
  }
  tapered = length > 0 && halfWidthStart != halfWidthEnd;
  if (tapered) taperSlope = (halfWidthEnd - halfWidthStart) / length;
  const float near = (halfWidthStart + halfWidthEnd) * 0.5f * 1e-6f;
  tolerance2 = near * near;

  float period = 0;
  if (const ExtSymbology* extended = symbology.extSymbology) {
    const uint32_t f = extended->finishes;
    squareCaps = f & finish::SquareCap, pointedCaps = f & finish::PointedCap, roundCaps = f & finish::RoundCap;
    bevelJoins = f & finish::BevelJoin, miterJoins = f & finish::MitreJoin, roundJoins = f & finish::RoundJoin;
    if (miterJoins) {
      const float limit = extended->miterLimitCos;
      miterCosine = limit >= -0.5f && limit <= 1 ? limit : -0.5f;
      setMiterReach(*this);
    }
    period = setDashes(*this, *extended);
  }

  if (!(length > 0) || !(maxHalfWidth > 0)) return;
  float aspect = 0, textureLength = 0;  // width of the line in periods
  if (const TextureRecord* line = context.lineTexture; line && line->hasSize()) {
    fill = Fill::Texture;
    texture = context.lineTexture;
    textureLength = float(line->storageWidth);
    aspect = float(line->storageHeight) / textureLength;
  } else if (period > 0) {
    fill = Fill::Dashes;
    textureLength = period;
    uScale = (worldWidths ? 1 : pixels) / period;
  } else if (context.lineStyle && !worldWidths) {
    // A pattern texture is as high as a power of two; the ribbon grows with it.
    const int32_t k = std::clamp(int32_t(std::min(widthInPixels, 15.0f)), 1, 15);
    std::unique_ptr<TextureRecord>& pattern = context.lineStyle->patternTextures[k];
    if (!pattern) pattern = makeLinePatternTexture(2 * k, context.lineStyle->id);
    fill = Fill::Texture;
    texture = pattern.get();
    textureLength = float(texture->storageWidth);
    aspect = widthInPixels / float(k) * float(texture->storageHeight) / textureLength;
    const float grown = float(texture->storageHeight) * 0.5f / float(k);
    halfWidthStart *= grown, halfWidthEnd *= grown, maxHalfWidth *= grown;
    narrowing = 1 / grown;
  }
  if (fill == Fill::Plain) return;
  if (perspective && !worldWidths) projectedScale = pixels * view.def.distance / textureLength;
  if (fill == Fill::Texture || projectedScale > 0) qScale = 1 / maxHalfWidth;
  if (fill == Fill::Texture)
    uScale = aspect / (2 * std::min(halfWidthStart, halfWidthEnd)) * halfWidthEnd * qScale * widening;
}
