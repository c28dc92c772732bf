// Names for the bits and codes of views and paints.
#pragma once

#include <cstdint>

// Bits of RDRenderState::attributes, which the exports for view modes set.
namespace ModeBit {
enum : uint32_t {
  Wireframe = 0x1,
  HiddenLine = 0x2,
  PaperFill = 0x4,  // hidden-line display fills in the background's colour
  Phong = 0x8,
  FilledOutlines = 0x10,  // wireframe display outlines what it fills
  Unlit = 0x40,
  Monochrome = 0x80,
  Textures = 0x100,
  Materials = 0x200,
  SecondTextures = 0x400,
  Software = 0x800,
  Edges = 0x1000,
  MarkLines = 0x4000,  // hidden-line display leaves marks where its lines are seen,
  MarkAll = 0x6000,    // or wherever it draws,
  KeepMarked = 0x8000  // and pixels with them stay as they are
};
}

// Bits of RDRenderState::viewAttributes, which the host sets.
namespace ViewBit {
enum : uint32_t {
  Fills = 0x1,
  LineStyles = 0x2,
  LineWidths = 0x4,
  LeastWidth = 0x8,
  Underlines = 0x10,
  TextAsGeometry = 0x20,
  NoCutEdges = 0x40,
  InOrder = 0x80,
  SmoothLines = 0x100,
  SmoothText = 0x200,
  NoSmoothLines = 0x400,
  PlainText = 0x800,  // drawn with the rest
  SoftBoundaries = 0x1000,
  BlackForWhite = 0x2000,
  BlackForTableWhite = 0x4000,
  SoftLines = 0x8000,
  AnchorPatterns = 0x10000,
};
}

// Bits of RDRenderState::listAttributes, which the host sets.
namespace ListBit {
enum : uint32_t {
  Sorted = 0x1,
  BeforeParent = 0x100,  // the viewlet is painted before its parent
  WithoutDepth = 0x200,  // for 2-D views
  PlaneClips = 0x400,    // filled clips cut with planes, not with the stencil
  AltLists = 0x1000,     // viewlets paint from their alternate lists
  Unset = 0x80000000,
};
}

// Bits of RDRenderState::edge: what an override replaces, and flags for all edges.
namespace EdgeOption {
enum : uint16_t { Colour = 0x1, Width = 0x10, Style = 0x20 };
}
namespace EdgeFlag {
enum : uint16_t { Silhouettes = 0x400, SymbologyStyle = 0x800, OwnColour = 0x1000 };
}

// Bits of what a host asks of a paint.
namespace paint {
enum : uint32_t {
  Restart = 0x1,
  MainQueue = 0x2,
  Overlay = 0x4,
  FromHead = 0x8,
  Plot = 0x40,
  WhiteOut = 0x100,
  RecordTexture = 0x800,
  Stepwise = 0x1000,
  NoPresent = 0x2000,
  Part = 0x4000,  // a part of the window is painted anew, with all passes at once
  Export = 0x8000,
  Capture = 0x10000,
  CaptureForOutput = 0x20000,
  Metered = 0x80000,
  IntoTexture = 0x100000,
};
}

// Bits of the stencil. Only some are in use at a time; among these a pixel is painted where the lower half is clear and
// the upper half set.
namespace StencilBit {
enum : uint32_t {
  Lit = 0x1,        // reached by the light that is added next
  Covered = 0x1,    // when all are there: by areas, which lie over lines that came before them
  Edges = 0x2,      // of the element being drawn, which its faces leave out
  Marked = 0x4,     // by hidden-line display, for modes with KeepMarked
  BlankArea = 0x8,  // what lies over the blank areas of an element
  ClipArea = 0x10,  // what shows in filled clips: see draw/clip_areas.h
  Viewlet = 0x20,   // the shape of a viewlet's frame
  OtherClipArea = 0x40,
  ViewBox = 0x80,  // of a turned plot
};
}

// Bits of RDDrawContext::requestedState.
namespace state {
enum : uint32_t {
  Override = 0x1,
  Background = 0x2,
  FixedColour = 0x4,
  NewGroup = 0x100,
  Furniture = 0x400,
  Contrast = 0x800,
  Highlighted = 0x1000,  // without a highlight mode: only icons show it
  ConstantColour = 0xC02,
};
}

// RDDrawContext::passKind. The last two take all parts of an element, also those that have a later pass elsewhere.
namespace PassKind {
enum : uint32_t { None, Soft, Multiply, DepthOnly, Blend, AtOnce, RecordTexture };
}

// RDDrawContext::shadowPass.
namespace ShadowPass {
enum : uint32_t { None, Ambient, Volume, Lit };
}

// Where something lies in a range, a clip or the view; also the cached bits of a display entry.
namespace Visibility {
enum : uint32_t { Outside = 0x10000000, Inside = 0x20000000, Crossing = 0x30000000 };
}

// What paints draw and copies read and write: the window, its frame as a finished picture or as one of many in a
// movement, and the saved frame.
namespace picture {
enum : uint32_t { Window = 1, Dynamic = 2, Saved = 4, Full = 8, Frame = Dynamic | Full };
}
