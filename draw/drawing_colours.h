// The colours in which a drawing that is a texture appears on a face.
#pragma once

#include "draw/draw_context.h"

// Recolours the drawing for a face of that colour: its ground, and its lines where they would not stand out. `ink`
// replaces the colours of all lines, or is null.
void adjustDrawingColours(RDDrawContext& context, TextureRecord& drawing, const float* colour, const float* ink);
