// Services for one frame of a view: binding, background, passes, depth, projection, tone, presentation and pixels.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/handles.h"
#include "frame/window_context.h"

struct RDDeviceCaps;
struct RDDrawContext;
struct RDRenderState;

// Chooses the window's back end, makes its buffers and points the view's draw context at them. `request` are
// pictures, the window alone stands for a full frame in it; the frame is taken out of them, and `frameKind` says which
// it is, or 0. Returns 0, 12 when nothing was bound, 52 before rd_init.
int32_t bindGlib(RDView& view, uint32_t& request, uint32_t& frameKind);
// Makes the buffers that the window's back end needs: 0, or 12.
int32_t selectRasterizer(RDWindowContext& window, bool wantSaved, bool wantAlpha);
// Points the view's draw context at the back end and surface of its window, or at none.
void bindTarget(RDView& view, bool on);
// Capabilities of the back end that the view draws with, also before it is bound; null without a window.
const RDDeviceCaps* glibCaps(const RDView& view);

// Begins a frame of a view or viewlet: viewport, clears, projection, effects, backdrop and grid.
void paintBackground(RDView& view, int32_t x, int32_t y, int32_t width, int32_t height);
// Ends it.
void finishFramePasses(RDView& view);
// Gives every pixel that nothing was drawn on the background colour, or a lighter one. False without a target.
bool paintFullViewPass(RDView& view, bool faded);
// Exchanges drawn and undrawn pixels in the stencil.
void stencilOverlayPass(RDDrawContext& context);
// From here on things are drawn over the scene.
void setOverlay(RDView& view);

// Draws on the far plane, with or without a depth test.
void resetDepthOffset(RDDrawContext& context, bool normalTest);
// Draws in the scene, on top of it (not tested), or behind it (not in the scene).
void setDepthState(RDDrawContext& context, bool inScene, bool depthTested);
// Pins drawing to the depth of the context's `depthOffset`.
void applyDepthOffset(RDDrawContext& context);
void clearStencil(RDView& view);
// Clears the depth of what was drawn in the area that is repainted.
void clearDepthArea(RDView& view);
// Depth values, with the margins that drawing leaves at both ends of the range. 0, or 12.
int32_t readDepthValues(RDView& view, int32_t x, int32_t y, float* nearValue, float* farValue, float* destination,
                        int32_t width, int32_t height, int32_t pitch, bool topDown);

void updateProjection(RDRenderState& state);
// Pixels as units, for screen-aligned drawing.
void updatePixelProjection(RDRenderState& state);

// Derives the tone terms once a frame, from an estimate of the scene when nothing was measured or given.
void ensureToneMap(RDRenderState& state);
// Measures the float image of a frame.
void calcLuminance(RDRenderState& state, RDFrameBuffers& frame);
// After a metered paint.
void updateLuminance(RDRenderState& state, RDWindowContext& window);
// Maps the frame's float image to its 32-bit picture.
void toneMapFrame(RDRenderState& state, RDFrameBuffers& frame);

// Copies a rectangle from one picture to others; a dynamic frame counts only while it is open. Returns 0, 12 nothing to
// show, 14 no window context, 55 a device context without a picture.
int32_t presentFrame(RDView& view, uint32_t from, uint32_t to, int32_t x, int32_t y, int32_t width, int32_t height);
// Shows what an open full frame has so far.
int32_t showProgress(RDView& view);

// Reads an area into byte planes; any may be null. 0, or 12.
int32_t mapFrameForRead(RDView& view, int32_t x, int32_t y, uint8_t* red, uint8_t* green, uint8_t* blue, uint8_t* alpha,
                        int32_t width, int32_t height, int32_t pixelStride, int32_t rowStride, bool topDown);
// Reads blue, green, red and, with 4 bytes a pixel, alpha when it is wanted.
int32_t readBackPixels(RDView& view, int32_t x, int32_t y, void* destination, int32_t width, int32_t height,
                       int32_t bytesPerPixel, int32_t rowStride, bool topDown, bool wantAlpha);
// Writes blue, green, red into the frame; the source's rows run from the top.
int32_t writeHealImage(RDView& view, int32_t x, int32_t y, const void* source, int32_t width, int32_t height,
                       int32_t pixelStride, int32_t rowStride, bool wantSaved);
// Loads a float image, with or without alpha, whose rows are `rowStride` pixels apart.
int32_t bindSoftwareTarget(RDView& view, int32_t x, int32_t y, const float* rgb, const float* alpha, int32_t width,
                           int32_t height, int32_t rowStride, bool clear);
// Copies a rectangle from the saved frame to the full one or back, then to the same place of the one it came from,
// unless that is to be kept.
void scrollPixels(RDView& view, uint32_t from, int32_t fromX, int32_t fromY, uint32_t keep, int32_t toX, int32_t toY,
                  int32_t width, int32_t height);
