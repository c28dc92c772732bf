#include "geometry/shapes/raster/textured_quad.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <span>

#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/picture_run.h"
#include "draw/rdfx.h"
#include "resources/texture.h"

Vec2f contentOf(const TextureRecord& texture) {
  return {float(texture.width) / float(texture.storageWidth), float(texture.height) / float(texture.storageHeight)};
}

namespace {

// Whether a picture has smaller texels than pixels, as its first face shows them. Each pixel would leave some out, and
// the thin lines of a scanned drawing would get gaps.
bool isReduced(const RDRenderState& view, const TextureRecord& texture, std::span<const Vec3f> points,
               const Vec2f* texCoords, const uint16_t* face) {
  float scale = view.pixelsPerUnit[0];
  if (view.def.perspective) {
    float nearest = -FLT_MAX;
    for (const Vec3f& p : points) nearest = std::max(nearest, p.z);
    scale *= view.def.distance / std::max(-nearest, view.def.near);
  }
  for (int i = 0; i < 3; ++i) {
    const uint16_t a = face[i], b = face[(i + 1) % 3];
    const Vec2f part = texCoords[b] - texCoords[a];
    const float texels = std::hypot(part.x * float(texture.storageWidth), part.y * float(texture.storageHeight));
    if (!(length(points[b] - points[a]) * scale < 0.99f * texels)) return false;
  }
  return true;
}

void drawTexturedFaces(RDDrawContext& context, TextureRecord& texture, FaceKind kind, size_t count, const Vec3f* points,
                       const Vec2f* texCoords, size_t indexCount, const uint16_t* indices) {
  RDFX& fx = *context.fx;
  DisplayContext& display = *context.displayContext;
  fx.setTransformPoints(false);
  const Role role = pictureRole(texture);
  const bool isSmall =
      role == Role::Picture && isReduced(*context.renderState, texture, {points, count}, texCoords, indices);
  fx.setTexture(&texture, isSmall ? Role::SmallPicture : role);
  if (display.clipPathMode()) {
    display.setPointArrays(count, points, nullptr, nullptr, texCoords);
    display.drawIndexedFaces(false, true, int(kind), indexCount, indices);
  } else {
    fx.faces({.kind = kind,
              .indexCount = indexCount,
              .indices = indices,
              .vertexCount = count,
              .positions = points,
              .texData = texCoords,
              .texKind = TexKind::Coordinates});
  }
  fx.setTexture(nullptr);
}

// Whether a picture is only moved and scaled on the screen, which is the least work as one face.
bool isLevel(const QuadCorners& c) {
  return c[0].x == c[2].x && c[1].x == c[3].x && c[0].y == c[1].y && c[2].y == c[3].y && c[0].z == c[1].z &&
         c[0].z == c[2].z && c[0].z == c[3].z;
}

}  // namespace

void drawTexturedFaces(RDDrawContext& context, TextureRecord& texture, size_t count, const Vec3f* points,
                       const Vec2f* texCoords, size_t indexCount, const uint16_t* indices) {
  drawTexturedFaces(context, texture, FaceKind::Triangles, count, points, texCoords, indexCount, indices);
}

void drawTexturedQuad(RDDrawContext& context, const QuadCorners& corners, TextureRecord& texture) {
  if (texture.hasSize()) drawTexturedQuad(context, corners, texture, contentOf(texture));
}

void drawTexturedQuad(RDDrawContext& context, const QuadCorners& corners, TextureRecord& texture, Vec2f content) {
  const Vec2f texCoords[] = {{0, 0}, {content.x, 0}, {0, content.y}, content};
  constexpr uint16_t triangles[] = {0, 1, 2, 1, 3, 2}, quad[] = {0, 1, 3, 2};
  const bool level = isLevel(corners);
  if (context.pictures && level && !context.displayContext->clipPathMode())
    return context.pictures->add(context, texture, {corners[0], corners[1], corners[3], corners[2]}, content);
  if (context.pictures) context.pictures->draw(context);  // they lie behind this one
  if (level)
    drawTexturedFaces(context, texture, FaceKind::Quads, 4, corners.data(), texCoords, 4, quad);
  else
    drawTexturedFaces(context, texture, 4, corners.data(), texCoords, 6, triangles);
}

bool drawsRasterNow(RDDrawContext& context, const TextureRecord& texture) {
  return texture.hasSize() && context.passNow(context.acceptRasterElement(&texture)) > 0;
}
