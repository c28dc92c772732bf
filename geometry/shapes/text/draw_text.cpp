// Draws the characters of a string: their areas, lines where they are not filled, and underlines.
#include <algorithm>
#include <array>
#include <vector>

#include "base/restore.h"
#include "base/vertex_arena.h"
#include "display/clip_compile.h"
#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/project.h"
#include "draw/rdfx.h"
#include "draw/sent_area.h"
#include "geometry/curves/clip_polyline.h"
#include "geometry/curves/curve_chain.h"
#include "geometry/curves/flatness.h"
#include "geometry/shapes/export_path.h"
#include "geometry/shapes/text/area_run.h"
#include "geometry/shapes/text/fonts.h"
#include "geometry/shapes/text/text.h"
#include "paint/ranges.h"

namespace {

constexpr float largestOutline = 32;  // pixels: above, outlines are lines as others are
constexpr float smallestLines = 3;    // pixels: below, only their box shows

// The element's placement, carried on to the units of one character.
void placeCharacter(RDDrawContext& context, const Placement& element, const Text& text, size_t i) {
  Placement& p = context.placement;
  const Vec3f x = element.rotation * text.xDirections[text.frameOf(i)];
  const Vec3f y = element.rotation * text.yDirections[text.frameOf(i)];
  p.originView = to<double>(element.rotation * text.positions[i]) + element.originView;
  p.origin = {};                                        // a texture begins at the character
  const Vec3f z = cross(normalized(x), normalized(y));  // glyphs are flat: only their texture needs a third direction
  p.rotation = {{{x.x, y.x, z.x}, {x.y, y.y, z.y}, {x.z, y.z, z.z}}}, p.rotationD = to<double>(p.rotation);
  p.maxScale = p.maxScaleXY = length(y);
  p.meanScale2 = p.maxScale * p.maxScale;
  p.lineScale = (context.renderState->view2d ? element.maxScaleXY : element.maxScale) / p.maxScale;
  ++p.stamp;
}

float pixelsPerUnit(const RDDrawContext& context) {
  const RDRenderState& view = *context.renderState;
  const float pixels = context.placement.maxScale * view.pixelsPerUnit[0];
  return view.def.perspective
             ? pixels * view.def.distance / std::max(-float(context.placement.originView.z), view.def.near)
             : pixels;
}

void drawLines(RDDrawContext& context, std::span<const Vec2f> points) {
  CurvePiece piece{0, -1, CurvePiece::Straight | uint32_t(points.size())};
  drawCurveChain(context, {.pieces = {&piece, 1}, .points = {points.size(), points.data()}});
}

// Pieces that go on where the last one ended are one line, which closes where it ends at its start.
void drawPieces(RDDrawContext& context, const Region& region, std::span<const CurvePiece> pieces) {
  const Vec2f* const points = region.points.xy;
  const float* const weights = region.weights.empty() ? nullptr : region.weights.data();
  const auto start = [&](const CurvePiece& piece) { return points[piece.firstPoint]; };
  const auto end = [&](const CurvePiece& piece) { return (&points[piece.firstPoint])[piece.count() - 1]; };
  while (!pieces.empty()) {
    size_t n = 1;
    while (n < pieces.size() && !(pieces[n].word & CurvePiece::NewLoop) && start(pieces[n]) == end(pieces[n - 1])) ++n;
    drawCurveChain(context, {.pieces = pieces.first(n),
                             .points = region.points.first(region.count),
                             .weights = weights,
                             .closed = n > 1 && start(pieces[0]) == end(pieces[n - 1])});
    pieces = pieces.subspan(n);
  }
}

// In the colour of lines.
void fillArea(RDDrawContext& context, const Region& area) {
  const auto fill = [&] {
    const AtExit faces([&] { context.fx->setLineState(false); });
    context.fx->setLineState(true);
    drawRegion(context, area, {.fill = true});
  };
  if (!context.fx->wanted().paths) return fill();
  clipContoursToView(context, area.outline(), PathMode::Outline, context.renderState->exports.polygons);
  noteSentArea(context, fill);
}

void drawGlyph(RDDrawContext& context, const Glyph& glyph, const TexturePlaneRecord& frame) {
  if (!glyph.filled() && !context.fx->wanted().paths && pixelsPerUnit(context) <= smallestLines) {
    const Vec2f a = glyph.low, b = glyph.high;
    const std::array scribble{a, Vec2f{b.x, a.y}, Vec2f{a.x, b.y}, b};
    return drawLines(context, scribble);
  }
  if (glyph.filled()) {
    Region area = glyph.region;
    area.frame = frame;
    fillArea(context, area);
  } else {
    drawPieces(context, glyph.region, glyph.region.pieces);
  }
  drawPieces(context, glyph.region, glyph.strokes);
}

// A texture covers the square of a character once, as wide as it is high.
TexturePlaneRecord characterFrame(const Text& text) {
  const float width = length(text.xDirections[0]), height = length(text.yDirections[0]);
  const float size = std::max(width, height);
  return size > 0 ? TexturePlaneRecord{{}, {width / size, 0, 0}, {0, height / size, 0}} : TexturePlaneRecord();
}

// Whether back ends are to fill the areas of glyphs. What has a texture, marks a clip or is wanted as geometry is drawn
// as triangles.
bool showsAreas(const RDDrawContext& context) {
  const RDRenderState& view = *context.renderState;
  return (view.smoothText || view.smoothLines) && !context.textAsGeometry &&
         !(context.lineTexture && context.fillTexture) && !context.solidOnly();
}

// Whether it has the area of a character: always of a filled one, and of the outline of a small one.
bool hasArea(RDDrawContext& context, const Placement& element, const Text& text, size_t i) {
  const Glyph& glyph = *text.glyphs[i];
  if (!glyph.outline || context.displayContext->clipPathMode()) return glyph.filled();
  placeCharacter(context, element, text, i);
  const Vec2f size = glyph.high - glyph.low;
  return pixelsPerUnit(context) * std::max({1.0f, size.x, size.y}) <= largestOutline;
}

// The area from 0 to 1 both ways.
struct UnitSquare final : GlyphShape {
  UnitSquare() : GlyphShape(true) { high = {1, 1}; }
  void makeLoops(float, Loops& out) const override { out = {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, {4}}; }
};

// Below the glyph or, where there is none, below the way to the next character. Areas wait in a run of their own.
enum class Underline { Line, Faces, Area };
void drawUnderline(RDDrawContext& context, const Placement& element, const Text& text, size_t i, Underline kind,
                   AreaRun& areas) {
  const Placement& placement = context.placement;
  float from = UnderlineBar::beside, until = 0.6f - UnderlineBar::beside;
  if (const Glyph* const glyph = text.inkOf(i)) {
    from = glyph->low.x - UnderlineBar::beside, until = glyph->high.x + UnderlineBar::beside;
  } else {
    // Nothing follows the last character: it is as wide as the gap before it.
    size_t gap = i;
    for (size_t k = 0; i + 1 == text.count && k < i; ++k)
      if (!text.inkOf(k)) gap = k;
    if (gap + 1 < text.count) {
      const float way = length(element.rotation * (text.positions[gap + 1] - text.positions[gap]));
      until = std::min(way / placement.maxScale, 1.0f) - UnderlineBar::beside;
    }
  }
  constexpr float top = UnderlineBar::top;
  const float bottom = top - std::max(UnderlineBar::height, 1 / pixelsPerUnit(context));
  if (kind == Underline::Line) return drawLines(context, std::array{Vec2f{until, bottom}, Vec2f{from, bottom}});
  if (kind == Underline::Area) {
    static const auto& square = *new UnitSquare;  // hosts may paint until the very end
    const Mat3f axes = transposed(placement.rotation);
    return areas.add(square, placement.toView({from, bottom, 0}), axes[0] * (until - from), axes[1] * (top - bottom));
  }
  std::array<Vec2f, 5> corners{{{from, bottom}, {until, bottom}, {until, top}, {from, top}, {from, bottom}}};
  std::array<uint16_t, 6> indices{0, 1, 2, 0, 2, 3};
  TriFaceGroup group{TriFaceGroup::Triangles, 6, indices.data(), 0, 3};
  CurvePiece outline{0, -1, CurvePiece::Straight | uint32_t(corners.size())};
  Region bar;
  bar.count = uint32_t(corners.size());
  bar.points.xy = corners.data();
  bar.pieces = {&outline, 1};
  bar.groups = {&group, 1};
  fillArea(context, bar);
}

// Whether a placed character and its underline lie beside the view, as most of a long text can.
bool isAway(const RDDrawContext& context, const Text& text, size_t i, const ViewMargin& margin) {
  if (context.insideView || context.lineMethod == LineMethod::Stroker) return false;  // strokes can be of any width
  const auto [low, high] = text.boxOf(i);
  std::array<Vec3f, 4> corners;
  for (size_t k = 0; k < 4; ++k)
    corners[k] = context.placement.toView({k & 1 ? high.x : low.x, k & 2 ? high.y : low.y, 0});
  return isOutsideView(*context.renderState, corners, margin);
}

// Whether neither the clip of the element nor the front or the back of the view cuts anything off.
bool isWhole(const RDDrawContext& context, const Text& text) {
  const ViewDefinition& view = context.renderState->def;
  const bool hasClip = context.displayContext->clipPathMode();
  for (size_t i = 0; i < text.count; ++i) {
    std::array<Vec3f, 4> corners = text.cornersOf(i);
    for (Vec3f& p : corners) p = context.placement.toView(p);
    if (!std::ranges::all_of(corners, [&](const Vec3f& p) { return -p.z >= view.near && -p.z <= view.far; }))
      return false;
    if (!hasClip) continue;
    const auto isInside = [&](const ClipPlane* plane) {
      return std::ranges::all_of(corners, [&](const Vec3f& p) { return plane->distance(to<double>(p)) >= 0; });
    };
    bool whole = false;
    context.displayContext->forEachVisible(
        floatBounds({corners.size(), corners.data()}),
        [&](std::span<const ClipPlane* const> planes) { whole |= std::ranges::all_of(planes, isInside); });
    if (!whole) return false;
  }
  return true;
}

// Whether nothing of it can stand on the page, as of most labels of a road.
bool isBeside(const RDDrawContext& context, const Text& text) {
  if (!text.count) return true;
  Vec3f low = text.positions[0], high = low;
  text.extendRange(context, low, high);
  return isPartBeside(low, high, context);
}

// Offers the string to a host that draws text itself; true when it did. Such a host knows nothing of the clip.
bool exported(RDDrawContext& context, const Text& text) {
  const auto& callback = context.renderState->exports.text;
  if (!callback || !isWhole(context, text)) return false;
  const size_t n = text.count;
  std::vector<Vec3f> points(3 * n);  // the places, then the ends of both directions
  for (size_t i = 0; i < n; ++i) {
    points[i] = text.positions[i];
    points[n + i] = points[i] + text.xDirections[text.frameOf(i)];
    points[2 * n + i] = points[i] + text.yDirections[text.frameOf(i)];
  }
  std::vector<Vec2f> pixels(3 * n);
  transformAndProjectPoints(context, {points.size(), points.data()}, pixels.data());
  for (size_t i = n; i < 3 * n; ++i) pixels[i] = pixels[i] - pixels[i % n];
  uint32_t font = 0;
  std::vector<uint16_t> codes(n);
  for (size_t i = n; i-- > 0;)
    if (const Glyph* glyph = text.glyphs[i]) codes[i] = glyph->code, font = glyph->font->id;
  context.use(Role::Stroke);
  return callback(int32_t(font), text.string, int32_t(n), codes.data(), &pixels[0].x, &pixels[n].x, &pixels[2 * n].x,
                  text.flags, int32_t(context.entryGroup)) == 0;
}

}  // namespace

void Text::draw(RDDrawContext& context) {
  if (context.passNow(context.pass.text) < 1) return;
  const bool paths = context.fx->wanted().paths;
  if (paths && isBeside(context, *this)) return;
  if (paths && exported(context, *this)) {
    const Restore sent(context.textSent, true);
    return noteSentArea(context, [&] { draw(context); });
  }
  const Restore line(context.pass.line, context.pass.text);
  const Restore outline(context.pass.outline, 0);
  const Placement element = context.placement;
  const AtExit back([&] {
    const uint32_t stamp = context.placement.stamp + 1;
    context.placement = element;
    context.placement.stamp = stamp;
  });
  const Restore whole(context.displayContext->elementPlacement, &element);
  const Glyph* const* const first = std::find_if(glyphs, glyphs + count, [](const Glyph* g) { return g; });
  const bool lineFont = first != glyphs + count && (*first)->font->glyphs > 2 * (*first)->font->filled;
  const bool underlines = flags && context.renderState->viewAttributes & ViewBit::Underlines;
  const bool shown = showsAreas(context), areas = shown && context.fx->fillsGlyphs();
  // What is looked for has the outline that is painted.
  const bool plain = !areas && !context.renderState->smoothText && !(shown && context.fx->wanted().places);
  const TexturePlaneRecord frame = count ? characterFrame(*this) : TexturePlaneRecord();
  DrawMemory memory(context.drawMemory);
  const ViewMargin margin = lineMargin(context);
  const auto isSeen = [&](size_t i) {
    placeCharacter(context, element, *this, i);
    return context.placement.maxScale > 0 && !isAway(context, *this, i, margin);
  };
  bool all = areas && !underlines;
  if (areas) {
    AreaRun run(context, memory, count, ownFrames);
    Vec3f x, y;
    for (size_t i = 0; i < count; ++i) {
      if (i == 0 || ownFrames) x = element.rotation * xDirections[i], y = element.rotation * yDirections[i];
      const Glyph* const glyph = inkOf(i);
      if (!glyph) continue;
      const bool area = hasArea(context, element, *this, i);
      if (area) run.add(*glyph, element.toView(positions[i]), x, y);
      all &= area && glyph->strokes.empty();
    }
    run.draw();
  }
  if (all) return;
  AreaRun bars(context, memory, areas && underlines ? count : 0, true);
  const bool hairlines = lineFont || (plain && !context.textAsGeometry);
  const Underline kind = hairlines ? Underline::Line : areas ? Underline::Area : Underline::Faces;
  for (size_t i = 0; i < count; ++i) {
    const bool underlined = underlines && flags[i] & 1;
    const Glyph* const glyph = inkOf(i);
    if ((!glyph && !underlined) || !isSeen(i)) continue;
    if (underlined) drawUnderline(context, element, *this, i, kind, bars);
    if (!glyph) continue;
    if (areas && hasArea(context, element, *this, i))
      drawPieces(context, glyph->region, glyph->strokes);
    else
      drawGlyph(context, *glyph, frame);
  }
  bars.draw();
  if (!plain) return;
  // Triangles lose thin parts of a small glyph between the pixels: its outline keeps them.
  for (size_t i = 0; i < count; ++i)
    if (glyphs[i] && glyphs[i]->filled() && isSeen(i)) drawCurveChain(context, glyphs[i]->region.outline());
}
