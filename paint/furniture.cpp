// What surrounds the elements of a frame: backdrop, window grid, and the quad over the whole view.

#include "paint/furniture.h"

#include <algorithm>
#include <cmath>
#include <random>

#include "base/restore.h"
#include "display/display_context.h"
#include "draw/depth_range.h"
#include "draw/projection.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "frame/window_context.h"
#include "paint/placement.h"
#include "rendara/resources.h"
#include "rendara/view.h"
#include "resources/gradient.h"
#include "resources/texture.h"
#include "view/kept.h"
#include "view/view.h"

namespace {

constexpr uint16_t quadIndices[] = {0, 1, 2, 0, 2, 3};

// What is seen of the view at its far end, from the top left corner clockwise, just in front of the back plane. The
// places are parts of the whole on the left and above.
struct FarQuad {
  std::array<Vec3f, 4> corners;
  std::array<Vec2f, 4> places;
};
FarQuad farQuad(const RDRenderState& state) {
  const ViewDefinition& def = state.def;
  const double margin = double(depthMargin(state.view2d));
  const double front = def.near, back = def.far, inside = (back - front) * (1 - margin / 2);
  const double z = def.perspective ? front * back / (inside - back) : -inside - front;
  const double scale = def.perspective ? -z / def.distance : 1;
  // Pixels are seen at their upper left corner: on a turned page that would be another one of the view's.
  const float aside = state.plotRotated ? 0.5f : 0;
  const Vec2f shift{aside / ((def.xMax - def.xMin) * state.pixelsPerUnit[0]),
                    aside / ((def.yMax - def.yMin) * state.pixelsPerUnit[1])};
  const Vec2f from = state.seen.from - shift, to = state.seen.to - shift;
  FarQuad quad{{}, {{from, {to.x, from.y}, to, {from.x, to.y}}}};
  for (size_t i = 0; i < 4; ++i) {
    const Vec2d corner = boxPoint(def, quad.places[i]) * scale;
    quad.corners[i] = {float(corner.x), float(corner.y), float(z)};
  }
  return quad;
}

// What of a viewport the open frame paints, with a pixel around it: a page can be much larger than its device.
Rect paintedPart(const RDView& view) {
  const RDRenderState& state = view.renderState;
  const RDWindowContext& window = *windowOf(&view);
  Rect area = window.paintRect;
  if (!(view.asked & paint::Plot)) area = window.inBuffers(area);
  return intersection(state.viewport, {area.x - 1, area.y - 1, area.w + 2, area.h + 2});
}

// Lines of a grid that has a cell between two points of the window, across the whole viewport and in its pixels. Those
// beside the painted part are left out.
void addGridLines(const Rect& viewport, const Rect& painted, const double* corner, const double* opposite,
                  std::vector<Vec2d>& lines) {
  const double low[2] = {0, 0}, high[2] = {double(viewport.w), double(viewport.h)};
  const double first[2] = {double(painted.x) - viewport.x, double(painted.y) - viewport.y};
  const double last[2] = {first[0] + painted.w, first[1] + painted.h};
  for (int axis = 0; axis < 2; ++axis) {
    const double step = std::fabs(opposite[axis] - corner[axis]);
    if (!(step >= 2) || !std::isfinite(step) || !std::isfinite(corner[axis])) continue;  // closer ones fill the window
    const double start = corner[axis] - (axis ? viewport.y : viewport.x);
    for (double at = start + std::ceil((first[axis] - start) / step) * step; at < last[axis]; at += step) {
      Vec2d from{low[0], low[1]}, to{high[0], high[1]};
      from[axis] = to[axis] = at;
      lines.push_back(from);
      lines.push_back(to);
    }
  }
}

constexpr uint32_t testBackdropId = 0xFFFF0001;

}  // namespace

void drawFarQuad(RDDrawContext& context, DisplayContext* clip) {
  const std::array<Vec3f, 4> corners = farQuad(*context.renderState).corners;
  if (clip) {
    clip->setPointArrays(4, corners.data(), nullptr, nullptr, nullptr);
    clip->drawIndexedFaces(false, true, 3, 6, quadIndices);
  } else if (context.fx) {
    context.fx->setTransformPoints(false);
    context.fx->faces({.indexCount = 6, .indices = quadIndices, .vertexCount = 4, .positions = corners.data()});
  }
}

void drawBackdrop(RDView& view) {
  if (!view.drawContext.fx) return;
  // Over all that is there, at the far end of the view; a viewlet covers its parent like this.
  resetDepthOffset(view.drawContext, false);
  view.drawContext.resetDrawState(state::Furniture);
  const AtExit elementsAgain([&] { view.drawContext.requestedState = 0; });
  GradientFill* const gradient = view.renderState.backdropGradient;
  TextureRecord* const texture = gradient ? gradient->drawn() : view.renderState.backdrop;
  if (!texture || !texture->hasSize() || texture->alphaMode) drawFarQuad(view.drawContext, nullptr);
  if (!texture || !texture->hasSize()) return;

  auto [corners, places] = farQuad(view.renderState);
  const float u = float(texture->width) / float(texture->storageWidth);
  const float v = float(texture->height) / float(texture->storageHeight);
  // Images begin at the top; the angle of a gradient counts from the right upwards.
  for (Vec2f& place : places) place = {u * place.x, v * (gradient ? 1 - place.y : place.y)};
  view.drawContext.fx->setTransformPoints(false);
  view.drawContext.fx->setTexture(texture);
  view.drawContext.fx->faces({.indexCount = 6,
                              .indices = quadIndices,
                              .vertexCount = 4,
                              .positions = corners.data(),
                              .texData = places.data(),
                              .texKind = TexKind::Coordinates});
  view.drawContext.fx->setTexture(nullptr);
}

void drawGrid(RDView& view, const float* colour) {
  if (!view.drawContext.fx || !(view.renderState.gridFlags & 3)) return;
  std::vector<Vec2d> lines;
  const Rect painted = paintedPart(view);
  for (int pair = 0; pair < 2; ++pair)
    if (view.renderState.gridFlags >> pair & 1)
      addGridLines(view.renderState.viewport, painted, view.renderState.gridPoints[2 * pair],
                   view.renderState.gridPoints[2 * pair + 1], lines);
  if (lines.empty()) return;
  if (DamageRecord* const damage = view.drawContext.damageRecord) damage->grow(painted);

  view.drawContext.resetDrawState(state::FixedColour);
  view.drawContext.edge.hiddenWidth = 0;  // no part of it counts as a hidden edge
  const float opaque[] = {colour[0], colour[1], colour[2], 1};
  std::copy_n(opaque, 4, view.renderState.fixedColour);
  view.renderState.enterPixelView();
  setIdentityPlacement(view.drawContext);
  view.drawContext.fx->setTransformPoints(true);
  view.drawContext.fx->lines({LineFlag::Segments, {lines.size(), lines.data()}});
  view.drawContext.fx->setTransformPoints(false);
  view.renderState.restoreDefinition();
  view.drawContext.preparedEntry = nullptr;
  view.drawContext.requestedState = 0;
}

uint32_t makeTestBackdrop() {
  const TextureRecord* const known = findTexture(testBackdropId);
  if (known && known->hasSize()) return testBackdropId;

  constexpr int size = 512;
  std::vector<uint8_t> image(size * size * 3, 255);
  std::minstd_rand generator(1);
  const auto draw = [&] { return float(generator() >> 8 & 32767) / 32767; };
  for (int ball = 0; ball < 140; ++ball) {
    const float colour[] = {draw(), draw(), draw()};
    const float opacity = draw() * 0.5f, x = draw() * size, y = draw() * size, radius = draw() * 168.96f;
    const int top = std::max(int(y - radius - 1), 0), bottom = std::min(int(y + radius + 2), size);
    const int left = std::max(int(x - radius - 1), 0), right = std::min(int(x + radius + 2), size);
    for (int row = top; row < bottom; ++row) {
      for (int column = left; column < right; ++column) {
        const float dx = float(column) - x, dy = float(row) - y, distance = std::sqrt(dx * dx + dy * dy);
        if (distance > radius + 1) continue;
        const float weight = opacity * std::min(1 - (distance - radius), 1.0f);
        const float shade = distance < radius ? std::sqrt(1 - distance * distance / (radius * radius)) : 0;
        uint8_t* const pixel = &image[size_t(row * size + column) * 3];
        for (int i = 0; i < 3; ++i) {
          const float old = pixel[i];
          pixel[i] = uint8_t(old + (colour[i] * shade * 255 - old) * weight);
        }
      }
    }
  }
  rd_defineTexture(testBackdropId, nullptr, size, size, 0, 2, image.data());
  return testBackdropId;
}

void installTestBackdrop(RDView& view) {
  if (view.renderState.backdrop) return;
  setBackdrop(view, referToTexture(makeTestBackdrop()), TextureKind::Backdrop);
}

void rdi_displayGrid(RDView* view, const float* colour) {
  RDView* const place = target(view);
  if (!place || !colour || place->asked & (paint::Capture | paint::Plot)) return;
  const RDWindowContext* const window = windowOf(place);
  if (!window || !window->frameKind || place->frame.isOutside || !place->drawContext.glib) return;
  flushImmediateElement(*place);
  drawGrid(*place, colour);
}
