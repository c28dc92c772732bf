// Draws points and lines.
#include <algorithm>
#include <limits>

#include "base/point_array.h"
#include "kelvor/raster/selection.h"
#include "kelvor/rdkelvor.h"

namespace Ask = kelvor::Ask;

// What was laid out begins so, in the state that was prepared.
void RDKelvor::prepareLines(bool coloured) {
  if (!lines_.isWide()) return linePainter_.beginThin(draw_, featureWord_, coloured);
  // Solid ones in one colour are painted many pieces at once as well, as lines that cover all.
  constexpr uint32_t asked = Ask::Words | Ask::Blend | Ask::DepthWrite;
  const uint32_t pattern = lines_.style().pattern;
  const bool plain = texel_ == kelvor::Texel::None && !coloured && !multiplyPass_ && !equalDepthPass_ &&
                     (featureWord_ & asked) == (Ask::Words | Ask::DepthWrite);
  const bool patterned = pattern || draw_.state.smoothed || plain;
  const uint32_t word = featureWord_ | (patterned && !equalDepthPass_ ? Ask::PatternCutout : 0);
  const kelvor::Features f = kelvor::wideLineFeatures(word, texel_, patterned, coloured, multiplyPass_);
  kelvor::KelvorDrawState& s = draw_.state;
  s.lineWidth = float(lines_.style().width);
  const bool covers = kelvor::weighs(f.texel);
  if (covers)
    s.alphaTestScale = 1,
    s.alphaTestRef = word & (Ask::TextureCutout | Ask::PatternCutout) ? 0 : -std::numeric_limits<float>::infinity();
  linePainter_.beginWide(s, f, f.texel != kelvor::Texel::None && !covers, pattern);
}

// The lines of the draw that was prepared.
void RDKelvor::layOut(uint32_t flags) {
  kelvor::LineStyle style(look_, seen_.view, flags);
  if (style.pattern) style.patternScale = dashScale(style.anchored);
  draw_.state.useScaledPattern = style.anchored, draw_.state.smoothed = style.smoothed;
  lines_.begin(style, flags);
  lines_.use(vertices_, seen_.projection, colours_, multiplyPass_ ? &look_.alpha : nullptr);
}

void RDKelvor::noteLine(size_t a, size_t b) {
  if (a >= vertices_.count || b >= vertices_.count) return;
  const std::span<const Vec3f> at = vertices_.places();
  if (!vertices_.codes || !(vertices_.codes[a] & vertices_.codes[b])) detail_->addLine(at[a], at[b]);
}

void RDKelvor::drawLineStrings(uint32_t flags) {
  guarded([&] {
    if (look_.width <= 0 || !prepareDraw(kindOfLines())) return;
    for (size_t i = 1; detail_ && i < vertices_.count; i += flags & LineFlag::Segments ? 2 : 1) noteLine(i - 1, i);
    layOut(flags);
    if (turn_.asks) {
      if (const auto look = looksToKeep()) waiting_.keep(vertices_, colours_, flags, look->seen, look->hidden);
      return;
    }
    if (flags & LineFlag::Unseen) draw_.state.clip = {};
    prepareLines(colours_);
    lines_.strings(flags);
  });
}

void RDKelvor::drawIndexedLines(uint32_t flags, size_t indexCount, const uint16_t* indices) {
  guarded([&] {
    if (look_.width <= 0 || !prepareDraw(kindOfLines())) return;
    for (size_t i = 1; detail_ && i < indexCount; i += 2) noteLine(indices[i - 1], indices[i]);
    layOut(flags);
    const std::span pairs(indices, indexCount);
    if (turn_.asks) {
      if (const auto look = looksToKeep()) waiting_.keepPairs(pairs, colours_, look->seen, look->hidden);
      return;
    }
    if (flags & LineFlag::Unseen) draw_.state.clip = {};
    prepareLines(colours_);
    lines_.pairs(pairs);
  });
}

void RDKelvor::drawPoints() {
  guarded([&] {
    const bool single = look_.width == 1;
    if (look_.width <= 0 || !prepareDraw(single || pointShape ? HardPoints : Soft)) return;
    if (!single && pointShape != 0 && pointShape != 1) return;
    if (!single && look_.width <= 32) setRamp(discCoverage());
    const kelvor::Disc disc{std::min(look_.width, 1 << 29), pointShape == 1, nullptr};
    linePainter_.beginPoints(draw_, featureWord_, colours_, disc);
    lines_.use(vertices_, seen_.projection, colours_, multiplyPass_ ? &look_.alpha : nullptr);
    lines_.points(seen_, look_.width);
  });
}
