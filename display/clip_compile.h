// Clips: from the host's pieces to planes, and from there to the coordinates of a view.
#pragma once

#include <cstdint>

#include "displaylist/clips.h"
#include "rendara/displaylist.h"

struct RDRenderState;

// A new chain from the pool, with group id 0 and one piece id for each piece; null for an empty definition.
PlaneSet* compileClip(const ClipDefinitionPiece* definition, PlaneSetPool& pool);
