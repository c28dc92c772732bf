// Moves finished pixels between the frame, its saved copy and the window.
#pragma once

#include <cstdint>

class RDGlib;
struct RDView;

// While it lives, the picture of a frame that is open has all that was drawn so far, also lines that wait for more
// faces: it goes on without those.
class LookAtFrame {
 public:
  explicit LookAtFrame(const RDView& view);
  ~LookAtFrame();
  LookAtFrame(const LookAtFrame&) = delete;
  LookAtFrame& operator=(const LookAtFrame&) = delete;

 private:
  RDGlib* glib_;
};

// What a picture is that is shown.
enum class Presented : uint8_t {
  New,        // a frame that the figures count
  Moved,      // not counted
  Unfinished  // nor does it wait for the screen
};
// Copies a rectangle from one picture to others; a dynamic frame counts only while it is open. Returns 0, 12 nothing to
// show, 14 no window context, 55 a device context without a picture.
int32_t presentFrame(RDView& view, uint32_t from, uint32_t to, int32_t x, int32_t y, int32_t width, int32_t height,
                     Presented what = Presented::New);
// The update that a device counts ends: its picture was shown, or read.
void endUpdate(RDView& view, bool shown);
// Shows what an open full frame has so far.
int32_t showProgress(RDView& view);
