// The depth and stencil planes of a frame.
#pragma once

#include <cstdint>

class RDGlib;
struct RDView;

// What is drawn in its time leaves the depths as they were, and is hidden by nothing that was there before, unless it
// keeps the old ones, too.
class OwnDepth {
 public:
  explicit OwnDepth(const RDView& view, bool keepsOld = false);
  ~OwnDepth();
  OwnDepth(const OwnDepth&) = delete;
  OwnDepth& operator=(const OwnDepth&) = delete;

 private:
  RDGlib* glib_;
};
void clearStencil(RDView& view);
// Clears the depth of what was drawn in the area that is repainted.
void clearDepthArea(RDView& view);
// Depth values, with the margins that drawing leaves at both ends of the range. 0, or 12.
int32_t readDepthValues(RDView& view, int32_t x, int32_t y, float* nearValue, float* farValue, float* destination,
                        int32_t width, int32_t height, int32_t pitch, bool topDown);
