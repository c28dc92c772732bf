// Pictures of textured faces, as vector output sends them.
#pragma once

#include "draw/draw_context.h"
#include "resources/texture.h"

// Whether one sees what lies behind the faces that are drawn now.
inline bool isSeenThrough(const RDDrawContext& context) {
  const TextureRecord* const texture = context.fillTexture;
  if (!texture) return false;
  if (texture->colorBlock) return context.renderState->hiddenLineDisplay && texture->hasAlphaChannel();
  return texture->alphaMode != 0;
}
