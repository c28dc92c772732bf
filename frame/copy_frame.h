// What presentation and pixel access share: copies between buffer sets, and the 32-bit picture of a float image.
#pragma once

#include <cstdint>

#include "base/vec.h"

struct RDFrameBuffers;
struct RDRenderState;
struct RDWindowContext;
struct ToneTerms;

struct FrameCopy {
  bool floatImage = false;  // of a window that shares alpha
  bool depth = false;
};
// Copies from (fromX, fromY) to an area of another set of the same size, which has its surface. 0, or 12. Around the
// area the picture stays: where one set has a float image and the other has none, both go on as 32-bit pictures.
// `changed` gets the part of the area that may look different from before.
int32_t copyFrame(RDRenderState& state, RDFrameBuffers& from, int32_t fromX, int32_t fromY, RDFrameBuffers& to,
                  const Rect& area, FrameCopy what, Rect* changed = nullptr);
// Converts a float image that is newer than the 32-bit picture. False when there is nothing to read.
bool currentPixels(RDRenderState& state, RDFrameBuffers& frame);
// Before something is painted over the frame: brings its picture into the image that the window paints into. With terms
// that image is going to be mapped by them, or nearly so.
void continuePicture(RDRenderState& state, RDWindowContext& window, const ToneTerms* terms = nullptr);
