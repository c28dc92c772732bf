// What is painted in one draw when its turn comes: strokes, or faces between them that need a draw of their own.
#pragma once

#include "device/draw_kind.h"
#include "device/face_batch.h"
#include "device/strokes.h"
#include "device/views.h"

namespace device {

struct LineGroup {
  DrawKind kind;
  LineTest test = LineTest::ByDepth;
  bool amongGlass = false;  // characters, over which glass may come; lines come last
  Strokes strokes;
  FaceBatch faces;
  gpu::Area pixelsOfFaces;

  bool empty() const { return strokes.empty() && faces.empty(); }
  bool hasFaces() const { return strokes.hasFaces() || !faces.empty(); }
  void clear() { strokes.clear(), faces = {}; }
  // What is tested by depth in the scene is there before lines ask for the picture's depths.
  static bool isInScene(const DrawKind& k, LineTest t) { return k.pass == Pass::Solid && t == LineTest::ByDepth; }
  bool isInScene() const { return isInScene(kind, test); }
  // Whether it needs the depths of faces: of characters alone the depth test tells where they are seen.
  bool asksFaces() const { return test != LineTest::ByDepth && strokes.hasLines(); }
  // Whether strokes that look like this may follow.
  bool takes(const DrawKind& k, LineTest t) const { return faces.empty() && kind == k && test == t; }
  gpu::Area place(const Views& views) { return faces.empty() ? strokes.place(views.of(kind)) : pixelsOfFaces; }
};

}  // namespace device
