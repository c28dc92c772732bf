// What faces show.
#pragma once

#include <cstdint>

struct TextureRecord;

// It is known where they are made, and decides their colour, their light and their pass.
enum class Role : uint8_t {
  Area,          // the fill of the symbology under its own textures
  Mosaic,        // a picture in the fill colour, like an area with this texture
  Picture,       // a picture in its own colours, as transparent as the fill
  Icon,          // the same, as transparent as the line
  ColouredMesh,  // colours of its vertices, which no light changes, perhaps under a texture
};
// Of a picture with this texture, as the host has defined it.
Role pictureRole(const TextureRecord& texture);
