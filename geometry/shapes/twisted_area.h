// Areas whose outline lies in no plane.
#pragma once

struct OpenElementState;

// Spans a ruled surface over the outline in the element's tessellator. False when it lies in a plane, is more than one
// loop or crosses itself too often: then nothing is added.
bool addTwistedArea(OpenElementState& builder);
