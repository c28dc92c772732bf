// How a primitive looks: what decides it, and all that a back end is told of it.
#pragma once

#include <cstdint>

#include "base/vec.h"
#include "resources/texture.h"

struct RDDrawContext;
struct RenderMaterial;

// What is drawn. It is known where it is made, and decides the colour, the light and the pass.
enum class Role : uint8_t {
  Area,          // the fill of the symbology and its textures
  Surface,       // the same under its material, where there is light
  Mosaic,        // a picture in the fill colour, like an area with this texture
  Picture,       // a picture in its own colours, as transparent as the fill
  SmallPicture,  // the same, with texels smaller than pixels
  Icon,          // the same, as transparent as the line
  ColouredMesh,  // colours of its vertices, which no light changes, perhaps under a texture
  Line,          // lines and points that the back end makes
  Stroke,        // areas in the colour and texture of the line: wide lines, characters
  Boundary,      // the soft rim of an area, in the line's colour even among coloured edges
  Edge,          // of faces
};
inline bool isFace(Role role) { return role <= Role::ColouredMesh; }
// Of a picture with this texture, as the host has defined it.
Role pictureRole(const TextureRecord& texture);

// A material in the colours of an element.
struct LitMaterial {
  float color[3] = {}, diffuse[4] = {}, specular[3] = {}, ambient[3] = {}, emissive[3] = {};
  float power = 1, diffuseCoef = 0, specularCoef = 0, ambientCoef = 0;

  LitMaterial() = default;
  LitMaterial(const RenderMaterial& material);
  bool operator==(const LitMaterial&) const = default;
};

struct Look {
  enum class Light : uint8_t { None, Full, ShadowsAlone };  // the last where a back end lights pixels later
  enum Smoothing : uint8_t { Hard, Smooth, WholePixels };   // the last: all that a smooth line touches, entirely

  Role role = Role::Area;
  Light light = Light::None;
  Smoothing smoothing = Hard;                            // of lines
  bool transparent = false;                              // as a whole
  bool blends = false;                                   // so are its edges or texels, perhaps
  bool ownColours = true;                                // those of vertices count
  float colour[4] = {1, 1, 1, 1}, hiddenColour[4] = {};  // the second of edges, where faces hide them
  float alpha = 1;                                       // of the alpha test, and of colours in the multiply pass
  float leftToHost = 0;                                  // transparency of a picture that it gets
  LitMaterial material;                                  // under full light
  int32_t width = 1;                                     // of lines and points
  uint32_t style = 0;                                    // 0 solid
  // Only read: what differs in this draw stands beside it.
  TextureRecord* texture = nullptr;
  uint16_t alphaMode = 0;
  TextureSampling sampling;
  ColorBlock drawing;  // of a drawing as texture

  void setTexture(TextureRecord* used) { used ? setTexture(used, used->kind) : setTexture(nullptr, 0); }
  // As the kind in which it serves here.
  void setTexture(TextureRecord* used, uint16_t kind) {
    texture = used;
    alphaMode = used ? used->alphaMode : 0, sampling = used ? used->samplingAs(kind) : TextureSampling();
    drawing = used && used->colorBlock ? *used->colorBlock : ColorBlock();
  }
  // Else each pixel shows a single texel.
  bool mixesTexels() const { return role == Role::SmallPicture ? sampling.minifyLinear : sampling.magnifyLinear; }
};

// What lies behind something transparent is multiplied by this before it is covered, which only darkens, by a little.
Vec3f filterOf(const Vec3f& colour, float opacity);

// Edges have a look of their own, and all lines where the view asks for it.
bool looksLikeEdge(const RDDrawContext& context, Role role);
// The look of what is drawn next. Changes nothing.
Look lookOf(const RDDrawContext& context, Role role, TextureRecord* picture = nullptr);
