#include "draw/look.h"

#include "resources/texture.h"

Role pictureRole(const TextureRecord& texture) {
  return texture.kind == TextureKind::Texture ? Role::Mosaic
         : texture.kind >= TextureKind::Icon  ? Role::Icon
                                              : Role::Picture;
}
