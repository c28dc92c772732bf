// A view: its window, viewlets, render state, paint context and display lists.
#pragma once

#include <cstdint>
#include <memory>

#include "base/handles.h"
#include "draw/draw_context.h"
#include "draw/paint_mode.h"
#include "draw/render_state.h"

struct DisplayList;
struct RDWindowContext;

struct RDView {
  RDView* next = nullptr;  // of the top-level views
  RDView* parent = nullptr;
  RDView *firstViewlet = nullptr, *nextSibling = nullptr;
  RDView* currentViewlet = nullptr;                // paints, exports or draws in this view's place
  std::unique_ptr<RDWindowContext> windowContext;  // none for most viewlets
  RDRenderState renderState;
  RDDrawContext drawContext;
  DisplayList* currentList = nullptr;
  std::shared_ptr<DisplayList> mainList, altList;
  bool altSelected = false;
  uint32_t paintMode = 0;
  bool frameOpen = true;
  bool deletePending = false;
  TextureRecord* transientTextures = nullptr;
  uint32_t immediateElementId = 0;

  RDView();
  ~RDView();
  RDView(const RDView&) = delete;
  RDView& operator=(const RDView&) = delete;

  // Switches a filled clip set on or off at the back end.
  void switchClipSet(ClipSetEntry* entry, bool on);
  void setUpLights();
  // A quad over the whole view at the far depth, cut by a display context's clip when one is given.
  void drawViewQuad(DisplayContext* clip = nullptr);
  void drawBackdrop();
  void drawGrid(const float* colour);
  int32_t paintDeferredPasses(bool resetScratch);
  // Drops what the last frame kept; with a cache reset also its deferred entries.
  void releasePaintState(bool resetCaches);

  // Immediate drawing.
  void flushImmediateElement();
  ElementRecord* openImmediateElement3d();
  ElementRecord* openImmediateElement2d(double z);
  // Prepares the view for immediate drawing; 0 when nothing may be drawn now.
  int32_t endImmediateElement();
};

// The view that takes a call: the current viewlet, else the view itself; null when the handle no longer lives.
RDView* target(RDView* view);
bool isLive(const RDView* view);
// Head of the top-level views, linked through `next`.
RDView* firstTopLevelView();
// The window that a view draws in: its own, else its parent's.
RDWindowContext* windowOf(const RDView* view);

// The capture cache of the first view that captures, else null.
Cache* findCaptureCache();
bool captureInProgress();
void deleteAllViews();
// Inside a callback of a paint or locate nothing may be freed: answers true then, and rd_deleteAll is called again when
// that call ends.
bool postponeDeleteAll();
