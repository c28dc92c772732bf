// Clips that no planes can cut, in the frame of a view: they are marked in the stencil, cut out pixel by pixel, or sent
// to the host of vector output as paths.
#pragma once

#include <cstdint>

#include "base/function_ref.h"

struct ClipSetEntry;
struct PlaneSet;
struct RDDrawContext;
struct RDRenderState;
struct RDView;

// The planes that cut what is drawn: those of the filled clip that is on, then a clip set's own.
PlaneSet* cuttingPlanes(const RDDrawContext& context, PlaneSet* own);
// Ends all that are on.
void leaveClips(RDView& view);
// Limits drawing to the pixels of the display context's clip, if that has very many planes. Returns whether it does.
bool setRasterClip(RDRenderState& state, bool on);
// On a turned plot the view's box is no rectangle of pixels: a frame keeps to it by marks.
void keepToTurnedBox(RDView& view, bool on);
// Draws the element that frames a viewlet into its parent's view; returns the number of geometries.
int32_t drawViewletFrame(RDView& view, const RDView& viewlet);

// In vector output: makes what is drawn one clip path of the host. Returns the states that it pushed.
uint32_t drawAsClipPath(RDView& view, FunctionRef<void()> draw);
// Takes back the clip paths that vector output sent to the host.
void popClipStates(const RDRenderState& state, uint32_t& depth);
