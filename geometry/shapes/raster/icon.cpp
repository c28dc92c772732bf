#include "geometry/shapes/raster/icon.h"

#include <algorithm>
#include <cmath>

#include "base/restore.h"
#include "displaylist/builder.h"
#include "draw/draw_context.h"
#include "geometry/shapes/raster/textured_quad.h"
#include "paint/immediate.h"
#include "rendara/images.h"
#include "rendara/resources.h"
#include "resources/texture.h"
#include "view/kept.h"

namespace {

// How much smaller things are drawn at a depth than at the distance where pixels are measured.
float scaleAt(const RDRenderState& view, float z) {
  return view.def.perspective ? view.def.distance / std::max(-z, view.def.near) : 1;
}

// Of length 1. A direction towards the eye has none in the view, whatever rounding leaves of it.
Vec2f alongInView(const Vec3f& direction) {
  const float seen = std::hypot(direction.x, direction.y);
  if (!(seen > 1e-5f * std::hypot(seen, direction.z))) return {1, 0};
  return {direction.x / seen, direction.y / seen};
}

// One texel on one pixel of the window or page, the rows along a direction in the view.
void drawIconQuad(RDDrawContext& context, TextureRecord& texture, const Vec3f& at, const Vec3f& direction) {
  const RDRenderState& view = *context.renderState;
  const Vec2f along = alongInView(direction);
  const float k = scaleAt(view, at.z), w = float(texture.width), h = float(texture.height);
  const float sx = view.pixelsPerUnit[0] / view.pixelsPerTexel, sy = view.pixelsPerUnit[1] / view.pixelsPerTexel;
  // A pixel takes its colour from its top left corner: the middle of a texel lies there, whatever side of the icon is
  // up.
  const auto snapped = [](float pixels, float size) { return std::floor(pixels - size / 2 + 0.5f) + size / 2; };
  const float across = std::abs(along.x), down = std::abs(along.y);
  const float x = (snapped((at.x * k - view.def.xMin) * sx, w * across + h * down) - 0.5f) / sx + view.def.xMin;
  const float y = (snapped((at.y * k - view.def.yMin) * sy, h * across + w * down) + 0.5f) / sy + view.def.yMin;
  const Vec3f centre{x / k, y / k, at.z};
  const float ax = 0.5f / (k * sx), ay = 0.5f / (k * sy);
  const Restore inside(context.insideView, false);  // depths that are alike come out alike, also at the rim
  const Vec3f right{w * along.x * ax, w * along.y * ay, 0}, up{-h * along.y * ax, h * along.x * ay, 0};
  drawTexturedQuad(context, {centre - right + up, centre + right + up, centre - right - up, centre + right - up},
                   texture);
}

bool isSound(const Vec3d* position, const Vec3d* direction) {
  return position && isFinite(to<float>(*position)) && (!direction || isFinite(to<float>(*direction)));
}

// The range of an icon that is drawn at once has its place as origin, and the icon itself for its size.
int32_t displayIcon(RDView* view, uint32_t id, const Vec3d* position, const Vec3d* direction, bool flat) {
  if (!isSound(position, direction) || !rd_haveTexture(id)) return 0;
  Icon icon;
  icon.texture = icon.alternateTexture = referToTexture(id);
  if (direction) icon.direction = to<float>(*direction);
  return displayNow(
      view, [&](RDDrawContext& context) { return context.acceptRasterElement(icon.texture); },
      [&](RangeRecord& range) {
        range.origin = *position;
        range.flags = ElementFlag::HasIcon | (flat ? ElementFlag::TwoD : 0);
        range.geometry = &icon;
      },
      [&](RDView& v) {
        rd_addIcon(flat ? openImmediateElement2d(v, position->z) : openImmediateElement3d(v), id, id, &position->x,
                   direction ? &direction->x : nullptr);
      },
      [&](RDView& v) {
        icon.drawHere(v.drawContext, *icon.texture);
        return 1;
      },
      false);
}

}  // namespace

// Whatever side is up.
static float reachOf(const TextureRecord& picture) {
  return std::hypot(float(picture.width), float(picture.height)) / 2 + 1;
}

float Icon::reach() const { return std::max(reachOf(*texture), reachOf(*alternateTexture)); }

TextureRecord* Icon::shown(const RDDrawContext& context) const {
  return context.requestedState & (state::Override | state::Highlighted) ? alternateTexture : texture;
}

void Icon::draw(RDDrawContext& context) {
  TextureRecord& picture = *shown(context);
  if (drawsRasterNow(context, picture)) drawHere(context, picture);
}

void Icon::drawHere(RDDrawContext& context, TextureRecord& picture) const {
  const Placement& placement = context.placement;
  drawIconQuad(context, picture, placement.toView(position), placement.rotation * direction);
}

void Icon::extendRange(const RDDrawContext& context, Vec3f& low, Vec3f& high) const {
  const RDRenderState& view = *context.renderState;
  const Placement& placement = context.placement;
  const float z = placement.toView(position).z;
  if (view.def.perspective && -z < view.def.near) return;
  const float r = reachOf(*shown(context)) * view.pixelsPerTexel /
                  (scaleAt(view, z) * view.pixelsPerUnit[0] * std::sqrt(placement.minScale2));
  low = {std::min(low.x, position.x - r), std::min(low.y, position.y - r), std::min(low.z, position.z - r)};
  high = {std::max(high.x, position.x + r), std::max(high.y, position.y + r), std::max(high.z, position.z + r)};
}

void Icon::releaseStorage(GenericPool& pool) { pool.free(this); }

void rd_addIcon(RDElement* element, uint32_t texture, uint32_t alternate, const double* position,
                const double* direction) {
  const auto* given = reinterpret_cast<const Vec3d*>(position);
  const auto* along = reinterpret_cast<const Vec3d*>(direction);
  OpenElementState* builder = builderOf(element);
  if (addTo(builder) != AddTo::Element || !isSound(given, along) || !rd_haveTexture(texture)) return;
  const Vec3d at{given->x, given->y, builder->head->is2d() ? builder->depth : given->z};
  builder->setOriginOnce(at);
  Icon& icon = *builder->add<Icon>();
  icon.position = builder->toLocal(at);
  if (along) icon.direction = builder->toLocalVector(*along);
  icon.texture = referToTexture(texture);
  icon.alternateTexture = rd_haveTexture(alternate) ? referToTexture(alternate) : icon.texture;
  builder->head->flags |= ElementFlag::HasIcon;
  builder->head->growRange(1, &icon.position);
}

void rdi_displayIcon(RDView* view, uint32_t texture, const double* position, const double* direction) {
  displayIcon(view, texture, reinterpret_cast<const Vec3d*>(position), reinterpret_cast<const Vec3d*>(direction),
              false);
}

void rdi_displayIcon2d(RDView* view, uint32_t texture, const double* position, const double* direction, double depth) {
  if (!position) return;
  const Vec3d at{position[0], position[1], depth}, along{direction ? direction[0] : 0, direction ? direction[1] : 0, 0};
  displayIcon(view, texture, &at, &along, true);
}
