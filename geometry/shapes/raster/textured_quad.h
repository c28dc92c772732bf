// A texture on four corners: what icons, mosaics, tiles of images and rasters that are drawn at once come down to.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "base/vec.h"

struct RDDrawContext;
struct TextureRecord;

// In view coordinates. The first texel lies at corner 0, rows run to corner 1 and columns to corner 2.
using QuadCorners = std::array<Vec3f, 4>;

// What of a texture's storage its content takes, from 0 to 1.
Vec2f contentOf(const TextureRecord& texture);
// Faces under a texture, whole or cut at the clip of the element.
void drawTexturedFaces(RDDrawContext& context, TextureRecord& texture, size_t count, const Vec3f* points,
                       const Vec2f* texCoords, size_t indexCount, const uint16_t* indices);
// `content` is what the quad shows of the storage.
void drawTexturedQuad(RDDrawContext& context, const QuadCorners& corners, TextureRecord& texture, Vec2f content);
void drawTexturedQuad(RDDrawContext& context, const QuadCorners& corners, TextureRecord& texture);

// Whether a raster is drawn now; one that belongs to a later pass is asked for there.
bool drawsRasterNow(RDDrawContext& context, const TextureRecord& texture);
