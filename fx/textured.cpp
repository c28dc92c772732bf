// Faces under the texture of their material.
#include "fx/effects.h"

#include "resources/texture.h"

bool RDFXImp::mapsFaces() const {
  return paints() && context_->look.texture && context_->textureMapping && !options.texture;
}

MappedDraw RDFXImp::mappedDraw() const {
  return {*context_, options.transformPoints != 0, options.scaleU, options.scaleV, options.normalsOut};
}

// Where stencils mark what is drawn, a drawing on a face marks only its lines, and is drawn for them once more.
template <class Draw>
void RDFXImp::drawTextured(Draw draw) {
  draw();
  const TextureRecord* texture = context_->look.texture;
  if (context_->stencilClip != 0x4000 || texture->kind != TextureKind::Geometry) return;
  RDGlib& glib = *context_->glib;
  const auto restartStencil = [&](int mode) {
    glib.endStencil(StencilBit::Marked);
    glib.removeStencilBits(StencilBit::Marked);
    glib.setupStencil(StencilBit::Marked, mode);
  };
  restartStencil(0x11);
  Look lines = context_->look;
  lines.alphaMode = 1, lines.blends = true;
  glib.setLook(lines);
  draw();
  glib.setLook(context_->look);
  restartStencil(0x30);
}

void RDFXImp::drawMapped(const FaceSet& set) {
  texCoords_.prepareMeshTexCoords(mappedDraw(), set,
                                  [&](const FaceSet& mapped) { drawTextured([&] { sink_->faces(mapped); }); });
}

void RDFXImp::drawMapped(const TessLists& lists) {
  texCoords_.prepareTessellationTexCoords(
      mappedDraw(), lists, [&](const FaceSet& mapped) { drawTextured([&] { sink_->faces(mapped); }); },
      [&](const TessLists& mapped) { drawTextured([&] { sink_->lists(mapped); }); });
}
