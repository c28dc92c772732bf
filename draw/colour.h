// Which colour an element is drawn in, and in which pass: rules that never call a back end.
#pragma once

#include <cstdint>

#include "draw/draw_context.h"

// The single colour of the constant-colour states.
void constantColour(const RDDrawContext& context, float* colour);
// White lines and fills are printed black on white paper when the view asks for it.
bool printsLineBlack(const RDRenderState& view, const MatSymb& symbology);
bool printsFillBlack(const RDRenderState& view, const MatSymb& symbology);
uint32_t packedColour(const float* rgb);  // as symbologies have it
// These return whether blending is needed. The boundary of a filled area softens it in the soft pass; a texture is
// the one that the primitive carries, `own` that of the symbology. What is tinted has no paper.
bool resolveLineColour(const RDDrawContext& context, float* colour, bool boundary = false,
                       const TextureRecord* own = nullptr);
bool resolveFillColour(const RDDrawContext& context, float* colour, const TextureRecord* texture,
                       bool* fromMaterial = nullptr, const TextureRecord* own = nullptr, bool tinted = false);
// A colour too close to its surroundings becomes a grey that stands out.
void keepColourApart(float* colour, const float* reference, const RDRenderState& view);

// Opacity of an element's parts and the pass that each belongs to: 0 the first, 1 soft, 2 transparent, 3 overlay.
struct Transparency {
  float lineAlpha = 1, fillAlpha = 1;
  bool highlighted = false;
  int32_t text = 0, line = 0, fill = 0, boundary = 0;
};
// That of what one sees through.
inline int32_t passOfGlass(const RDRenderState& view) { return view.sortsGlass() ? 1 : 2; }
Transparency transparencyCodes(const RDDrawContext& context, const RenderMaterial* material);
// Whether the normals between the corners of faces count: those of pixels that are lit, and of places that are located.
bool blendsNormals(const RDDrawContext& context);
// Whether a face in this role, with this picture or none, waits like glass whatever the fill does: what its colour lets
// through, and where lights cast shadows what is seen behind its picture.
bool waitsLikeGlass(const RDDrawContext& context, Role role, const TextureRecord* picture);
// When such a face is drawn, as PassSwitches have it.
int32_t passOfFill(const RDDrawContext& context, Role role, const TextureRecord* picture);
// Of a picture in its own colours, also in displays whose fills are opaque.
float transparencyOf(const RDDrawContext& context, Role picture);
// Whether wireframe display paints the outline of what it fills.
bool outlinesFill(const RDDrawContext& context);
// Half of what the edges of faces are wide, in pixels; 0 in displays without edges.
float halfEdgeWidth(const RDDrawContext& context);
