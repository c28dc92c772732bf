// The colours in which a drawing that is a texture appears on a face.
#pragma once

#include "draw/draw_context.h"

// Those of a drawing on a face of that colour: its ground, and its lines where they would not stand out. `ink` replaces
// the colours of all lines, or is null; `wireframe`: the face itself is not seen.
ColorBlock drawingColours(const RDDrawContext& context, ColorBlock drawing, const float* colour, const float* ink,
                          bool wireframe);
