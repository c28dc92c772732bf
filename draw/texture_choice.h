// Which textures an element is drawn with.
#pragma once

#include "draw/draw_context.h"

struct TextureChoice {
  TextureRecord* line = nullptr;
  // Of fills and surfaces, with the mapping that lays it on them.
  TextureRecord* fill = nullptr;
  MappingRecord* fillMapping = nullptr;
  // A texture whose opaque region shapes are cut out by.
  TextureRecord* outline = nullptr;
  MappingRecord* outlineMapping = nullptr;
  TextureRecord* hiddenLine = nullptr;  // lends fills its colour in hidden-line display
  bool unlit = false;
};

// Follows from the symbology and the display words of the context alone.
TextureChoice chooseTextures(const RDDrawContext& context, const MatSymb& symbology);
