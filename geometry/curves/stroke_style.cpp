#include "geometry/curves/stroke_style.h"

#include <algorithm>
#include <cmath>

#include "draw/draw_context.h"
#include "resources/material.h"
#include "resources/symbology.h"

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

constexpr size_t mostDashes = 16;

// Cumulative shares of the period; returns its length.
float setDashes(StrokeStyle& s, const ExtSymbology& extended) {
  const auto sound = [](float x) { return std::isfinite(x) && x > 0 ? x : 0; };
  float period = 0;
  for (const ExtSymbology::Dash& dash : extended.dashes) {
    if (s.dashCount == 2 * mostDashes) break;
    s.dashEnds[s.dashCount++] = period += sound(dash.length);
    s.dashEnds[s.dashCount++] = period += sound(dash.gap);
  }
  if (!(period > 0)) return s.dashCount = 0, 0.0f;
  std::for_each_n(s.dashEnds.begin(), s.dashCount, [=](float& end) { end /= period; });
  return period;
}

// Those of an on/off pattern, each of whose 32 bits is a pixel long. It begins with a dash, if only one of length 0.
void setDashes(StrokeStyle& s, uint32_t pattern) {
  s.dashCount = 0;
  for (uint32_t at = 0; at < 32;)
    for (const uint32_t on : {1, 0}) {
      while (at < 32 && (pattern >> (31 - at) & 1) == on) ++at;
      s.dashEnds[s.dashCount++] = float(at) / 32;
    }
}

// Returns by how much the ends grew together so that they can be seen.
float setWorldWidths(StrokeStyle& s, const RDDrawContext& context) {
  const RDRenderState& view = *context.renderState;
  const MatSymb& symbology = *context.symbology;
  const float scale = context.widthScale();
  s.halfWidthStart = symbology.startHalfWorldWidth * scale, s.halfWidthEnd = symbology.endHalfWorldWidth * scale;
  float least = std::max(s.halfWidthStart, s.halfWidthEnd) * 0.01f;
  const float sum = std::max(s.halfWidthStart, least) + std::max(s.halfWidthEnd, least);
  if (view.viewAttributes & ViewBit::LeastWidth) {
    const float seen = view.minLineWidth / view.pixelsPerUnit[0];
    s.leastHalfWidth = s.perspective ? seen / view.def.distance : seen;
    if (!s.perspective) least = std::max(least, seen);
  }
  s.halfWidthStart = std::max(s.halfWidthStart, least), s.halfWidthEnd = std::max(s.halfWidthEnd, least);
  s.facesEye = symbology.flags & symb::WorldWidthOption;
  if (!s.facesEye) {
    const Mat3f& m = context.placement.rotation;
    s.eye = normalized(Vec3f{m[0].z, m[1].z, m[2].z});
  }
  return sum > 0 ? (s.halfWidthStart + s.halfWidthEnd) / sum : 1;
}

void setFinishes(StrokeStyle& s, const ExtSymbology& extended) {
  const uint32_t f = extended.finishes;
  s.squareCaps = f & finish::SquareCap, s.pointedCaps = f & finish::PointedCap, s.roundCaps = f & finish::RoundCap;
  s.bevelJoins = f & finish::BevelJoin, s.miterJoins = f & finish::MitreJoin, s.roundJoins = f & finish::RoundJoin;
  if (!s.miterJoins) return;
  const float limit = extended.miterLimitCos;
  s.miterCosine = limit >= -0.5f && limit <= 1 ? limit : -0.5f;
  setMiterReach(s);
}

// A texture of the host's, dashes of this period, or those of a line style.
void setFill(StrokeStyle& s, const RDDrawContext& context, float period, float widening) {
  const RDRenderState& view = *context.renderState;
  const float pixels = view.pixelsPerUnit[0] / view.dashScale();  // of the dashes
  // In periods a unit. A texture is as high as the line is wide.
  if (const TextureRecord* line = context.lineTexture; line && line->hasSize()) {
    s.fill = StrokeStyle::Fill::Texture;
    s.texture = context.lineTexture;
    const float aspect = float(line->storageHeight) / float(line->storageWidth);
    s.uScale = aspect / (2 * std::min(s.halfWidthStart, s.halfWidthEnd));
  } else if (period > 0) {
    s.fill = StrokeStyle::Fill::Dashes;
    s.uScale = (s.worldWidths ? 1 : pixels) / period;
  } else if (context.lineStyle && !s.worldWidths) {
    s.fill = StrokeStyle::Fill::Dashes;
    setDashes(s, context.lineStyle->id);
    s.uScale = pixels / 32;
  }
  if (s.fill == StrokeStyle::Fill::Plain) return;
  s.onScreen = s.perspective && !s.worldWidths;
  if (s.fill == StrokeStyle::Fill::Texture || s.onScreen) s.qScale = 1 / s.maxHalfWidth;
  if (s.fill == StrokeStyle::Fill::Texture) s.uScale *= s.halfWidthEnd * s.qScale * widening;
}

}  // namespace

float stretchOf(const RDDrawContext& context) {
  const float(&pixels)[2] = context.renderState->pixelsPerUnit;
  const float stretch = pixels[1] / pixels[0];
  return context.symbology->flags & symb::WorldWidth || std::fabs(stretch - 1) < 0.01f ? 1 : stretch;
}

LineMeasure::LineMeasure(const RDDrawContext& context)
    : worldWidths(context.symbology->flags & symb::WorldWidth), stretch(stretchOf(context)) {}

StrokeStyle::Join StrokeStyle::joinAt(float cosine) const {
  if (roundJoins) return Join::Round;
  if (miterJoins && !(bevelJoins && cosine < miterCosine)) return Join::Mitre;
  return bevelJoins ? Join::Bevel : Join::None;
}

bool StrokeStyle::isGap(float period) const {
  if (fill != Fill::Dashes) return false;
  const float share = period - std::floor(period);
  return (std::upper_bound(dashEnds.begin(), dashEnds.begin() + ptrdiff_t(dashCount), share) - dashEnds.begin()) % 2;
}

StrokeStyle::StrokeStyle(const RDDrawContext& context, float length) {
  const RDRenderState& view = *context.renderState;
  const MatSymb& symbology = *context.symbology;
  perspective = view.def.perspective;
  worldWidths = symbology.flags & symb::WorldWidth;
  float widening = 1;
  if (worldWidths) {
    widening = setWorldWidths(*this, context);
  } else {
    halfWidthStart = halfWidthEnd = (context.halfWidth() + 0.4f) / view.pixelsPerUnit[0];
    roundJoins = context.halfWidth() >= 1.1f;
    stretch = stretchOf(context);
  }
  maxHalfWidth = std::max(halfWidthStart, halfWidthEnd);
  tapered = length > 0 && halfWidthStart != halfWidthEnd;
  if (tapered) taperSlope = (halfWidthEnd - halfWidthStart) / length;
  const float near = (halfWidthStart + halfWidthEnd) * 0.5f * 1e-6f;
  tolerance2 = near * near;

  float period = 0;
  if (const ExtSymbology* extended = symbology.extSymbology) {
    setFinishes(*this, *extended);
    period = setDashes(*this, *extended);
  }
  if (length > 0 && maxHalfWidth > 0) setFill(*this, context, period, widening);
}
