// The planes of a clip set as the host gives and reads them: a union of convex pieces.
#pragma once

#include <cstddef>
#include <cstdint>

#include "displaylist/clips.h"

// Bytes that all pieces need, at most what the type holds.
uint32_t clipBufferSize(const PlaneSet* chain);
// Writes the pieces that fit and returns the last one, which leads back to the first; null when there is none.
ClipDefinitionPiece* writeClipBuffer(const ViewDefinition& view, const PlaneSet* chain, size_t size, void* buffer);

// A new chain from the pool, with group id 0 and one piece id for each piece; null for an empty definition.
PlaneSet* compileClip(const ClipDefinitionPiece* definition, PlaneSetPool& pool);
