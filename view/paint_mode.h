// Names for the bits and codes of a paint: paint mode, draw state, passes and visibility.
#pragma once

#include <cstdint>

// Bits of RDView::paintMode.
namespace paint {
enum : uint32_t {
  Restart = 0x1,
  MainQueue = 0x2,
  Overlay = 0x4,
  FromHead = 0x8,
  Shadow = 0x10,
  Dynamic = 0x20,
  Plot = 0x40,
  Partial = 0x80,
  WhiteOut = 0x100,
  ViewletFrame = 0x200,
  RecordTexture = 0x800,
  Stepwise = 0x1000,
  NoPresent = 0x2000,
  Export = 0x8000,
  Capture = 0x10000,
  CaptureForOutput = 0x20000,
  SoftwareTest = 0x40000,
  Metered = 0x80000,
  IntoTexture = 0x100000,
  LightsReady = 0x1000000,
  LightsWhite = 0x2000000,
  SlotsReady = 0x4000000,
  Progress = 0x40000000,
  BeginFailed = 0x80000000,
};
}

// Bits of RDDrawContext::requestedState and currentState.
namespace state {
enum : uint32_t {
  Override = 0x1,
  Background = 0x2,
  FixedColour = 0x4,
  Edge = 0x8,
  Stroke = 0x10,
  Surface = 0x20,
  Fill = 0x40,
  Resend = 0x80,
  NewGroup = 0x100,
  AdjustTexture = 0x200,
  Furniture = 0x400,
  Contrast = 0x800,
  ConstantColour = 0xC02,
};
}

// RDDrawContext::passKind.
namespace PassKind {
enum : uint32_t { None, Additive, Multiply, DepthOnly, Blend, Overlay, RecordTexture };
}

// RDDrawContext::shadowPass.
namespace ShadowPass {
enum : uint32_t { None, Ambient, Volume, Lit };
}

// Where something lies in a range, a clip or the view; also the cached bits of a display entry.
namespace Visibility {
enum : uint32_t { Outside = 0x10000000, Inside = 0x20000000, Crossing = 0x30000000 };
}
