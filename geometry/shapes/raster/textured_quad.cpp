#include "geometry/shapes/raster/textured_quad.h"

#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"
#include "resources/texture.h"

Vec2f contentOf(const TextureRecord& texture) {
  return {float(texture.width) / float(texture.storageWidth), float(texture.height) / float(texture.storageHeight)};
}

void drawTexturedFaces(RDDrawContext& context, TextureRecord& texture, size_t count, const Vec3f* points,
                       const Vec2f* texCoords, size_t indexCount, const uint16_t* indices) {
  RDFX& fx = *context.fx;
  DisplayContext& display = *context.displayContext;
  fx.setTransformPoints(0);
  context.requestedState |= state::Resend;  // the last fill has left its colour
  fx.setTexture(&texture);
  if (display.clipPathMode()) {
    display.setPointArrays(count, points, nullptr, nullptr, texCoords);
    display.drawIndexedFaces(false, true, 3, indexCount, indices);
  } else {
    fx.faces({.indexCount = indexCount,
              .indices = indices,
              .vertexCount = count,
              .positions = points,
              .texData = texCoords,
              .texKind = TexKind::Coordinates});
  }
  fx.setTexture(nullptr);
  context.requestedState |= state::Resend;
}

void drawTexturedQuad(RDDrawContext& context, const QuadCorners& corners, TextureRecord& texture) {
  if (texture.hasSize()) drawTexturedQuad(context, corners, texture, contentOf(texture));
}

void drawTexturedQuad(RDDrawContext& context, const QuadCorners& corners, TextureRecord& texture, Vec2f content) {
  const Vec2f texCoords[] = {{0, 0}, {content.x, 0}, {0, content.y}, content};
  constexpr uint16_t indices[] = {0, 1, 2, 1, 3, 2};
  drawTexturedFaces(context, texture, 4, corners.data(), texCoords, 6, indices);
}

bool drawsRasterNow(RDDrawContext& context, const TextureRecord& texture) {
  return texture.hasSize() && context.passNow(context.acceptRasterElement(&texture)) > 0;
}
