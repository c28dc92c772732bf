// The host reads the pixels of a window, writes its own, and moves them.
#pragma once

#include <cstdint>

struct RDView;

// Reads an area into byte planes; any may be null. 0, or 12.
int32_t mapFrameForRead(RDView& view, int32_t x, int32_t y, uint8_t* red, uint8_t* green, uint8_t* blue, uint8_t* alpha,
                        int32_t width, int32_t height, int32_t pixelStride, int32_t rowStride, bool topDown);
// Reads blue, green, red and, with 4 bytes a pixel, alpha when it is wanted.
int32_t readBackPixels(RDView& view, int32_t x, int32_t y, void* destination, int32_t width, int32_t height,
                       int32_t bytesPerPixel, int32_t rowStride, bool topDown, bool wantAlpha);
// Writes 255 for each pixel of an area in a picture in memory that was drawn on, 0 for others. Returns 0, 12 or 54.
int32_t readDrawnPixels(const RDView& view, int32_t x, int32_t y, uint8_t* drawn, int32_t width, int32_t height);
// Writes blue, green, red into the frame; the source's rows run from the top.
int32_t writeHealImage(RDView& view, int32_t x, int32_t y, const void* source, int32_t width, int32_t height,
                       int32_t pixelStride, int32_t rowStride, bool wantSaved);
// Loads a float image, with or without alpha, whose rows are `rowStride` pixels apart.
int32_t bindSoftwareTarget(RDView& view, int32_t x, int32_t y, const float* rgb, const float* alpha, int32_t width,
                           int32_t height, int32_t rowStride, bool clear);
// Copies a rectangle from the saved frame to the full one or back, then to the same place of the one it came from,
// unless that is to be kept. False when there is nothing to copy.
bool scrollPixels(RDView& view, uint32_t from, int32_t fromX, int32_t fromY, uint32_t keep, int32_t toX, int32_t toY,
                  int32_t width, int32_t height);
