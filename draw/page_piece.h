// What the pieces of a page are to each other. The readers of vector output know no depths: these kinds, and the place
// of a piece, decide what is sent before what (paint/page_order.h).
#pragma once

#include "draw/draw_context.h"
#include "resources/symbology.h"
#include "resources/texture.h"

enum class PagePiece : uint8_t {
  Solid,         // hides what lies behind it
  Glass,         // shows it, and waits for it
  Line,          // wide ones have an area, too
  Picture,       // painted, for it is no path; it hides what lies behind it
  ClearPicture,  // shows it, at least in places
};

// Whether one sees what lies behind the texture that fills have now.
inline bool isClearTexture(const RDDrawContext& context) {
  const TextureRecord* const texture = context.fillTexture;
  if (!texture) return false;
  if (texture->colorBlock) return context.renderState->hiddenLineDisplay && texture->hasAlphaChannel();
  return texture->alphaMode != 0;
}

// Whether lines are pictures. The host draws those with a width in pixels itself. Beside textured fills none are.
inline bool paintsLines(const RDDrawContext& context) {
  return context.lineTexture && !context.fillTexture && context.symbology->flags & symb::WorldWidth;
}

// With `painted` the host has pictures of what has images and textures.
inline PagePiece pieceOf(const RDDrawContext& context, const Look& look, bool painted) {
  const bool isImage = look.role >= Role::Mosaic && look.role <= Role::Icon;
  if (painted && look.role == Role::Stroke && paintsLines(context)) return PagePiece::ClearPicture;
  if (!isFace(look.role)) return look.transparent ? PagePiece::Glass : PagePiece::Line;
  if (!painted || !(isImage || context.fillTexture)) return look.transparent ? PagePiece::Glass : PagePiece::Solid;
  return isImage || look.transparent || isClearTexture(context) ? PagePiece::ClearPicture : PagePiece::Picture;
}
// Of what is drawn now.
inline PagePiece pieceOf(const RDDrawContext& context) { return pieceOf(context, context.look, context.fillsSent); }
