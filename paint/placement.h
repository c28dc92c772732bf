// From the coordinates of an element and of its clip set to those of the view.
#pragma once

struct ClipSetEntry;
struct RDDrawContext;

// Placement of what is drawn next under a clip set, which cuts it from then on; the origin is three doubles or null.
void prepareElement(RDDrawContext& context, ClipSetEntry* entry, const double* origin);
// What is drawn next has view coordinates, and no clip.
void setIdentityPlacement(RDDrawContext& context);
