// How a view shows its elements: its attribute word, the table of its modes, its edges and its light.
#pragma once

#include <cstddef>
#include <cstdint>

struct EdgeOverride;
struct RDDrawContext;
struct RDRenderState;
struct ViewMode;

// Puts the attribute word in force: display switches, the draw context's switches, the back end's stencil. `asked` are
// bits of paint, here and below: 0 outside a frame and in a capture.
void applyAttributes(RDRenderState& state, uint32_t asked);
// The flags of the smooth view mode as attribute bits, applied.
void setShadingFlags(RDRenderState& state, uint32_t asked, uint32_t flags);
// Hands the lights of the paint to the back end.
void switchLighting(RDDrawContext& context);

// Makes the row of the mode table current that matches the settings; a new one is added.
void findMode(RDRenderState& state);
ViewMode modeOf(const RDRenderState& state);
// Takes the settings of a row that an entry was queued under, while the view keeps its own.
void selectMode(RDRenderState& state, size_t row, uint32_t asked);
// Puts the view's own settings in their place, and those that were in force aside.
void exchangeModes(RDRenderState& state, uint32_t asked);

void overrideEdges(RDRenderState& state, const EdgeOverride& asked);
// The widths and styles of edges that follow from the override.
void updateEdgeStyle(RDRenderState& state);

// The settings of another view, for its clone.
void copySettings(RDRenderState& state, const RDRenderState& other);
