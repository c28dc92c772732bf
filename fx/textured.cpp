// Faces under the texture of their material.
#include "fx/effects.h"

#include "resources/texture.h"

bool RDFXImp::mapsFaces() const {
  return paints() && context_->look.texture && context_->textureMapping && !options.texture;
}

MappedDraw RDFXImp::mappedDraw() const {
  return {*context_, options.transformPoints, textureSpan_, options.normalsOut};
}

// Where lines leave marks, the lines of a drawing on a face do too: it is drawn for them once more.
template <class Draw>
void RDFXImp::drawTextured(Draw draw) {
  draw();
  const TextureRecord* const texture = context_->look.texture;
  if (sink_ != &marks_ || !marks_.marksLinesAlone() || texture->kind != TextureKind::Geometry) return;
  const Restore drawings(marks_.marksDrawings, true);
  Look lines = context_->look;
  lines.alphaMode = 1, lines.blends = true;
  context_->glib->setLook(lines);
  draw();
  context_->glib->setLook(context_->look);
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
