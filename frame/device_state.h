// Lost devices: who finds one, what is counted, and how much is too much.
#pragma once

#include <cstdint>

class PaintingDevice;
struct RDWindowContext;

// Of one window.
struct DeviceLosses {
  int32_t sequential = 0;   // since devices last painted it well for a while
  int32_t withShadows = 0;  // while it showed some, likewise
  int32_t goodPresents = 0;
  bool reverted = false;          // it stays with Kelvor, and the log knows
  bool refusedSize = false;       // the device had no memory for a window of this size
  bool lackedDraws = false;       // it refused some of the last picture
  bool shadows = false;           // it shows some now
  int32_t occlusionFailures = 0;  // while there are any, no queries are made
  bool queriesAreSlow = false;    // in this frame nobody waits for them any more
};

// Whether a device that paints the window is lost. The first one to find it counts it. `operation` names what was
// tried.
bool findLoss(PaintingDevice* device, RDWindowContext& window, const char* operation);
// How often a device hung in this process.
int32_t hangs();
// The window has shown a picture of its device.
void countGoodPresent(RDWindowContext& window);

// The program ends: from then on the driver may be gone, and devices paint no more. Called when there is one.
void watchForEnd();
bool hasEnded();

// A device was lost now, or could not be made again.
void noteLoss();
// How often that was in the last minute.
int32_t recentLosses();
