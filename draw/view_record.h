// A view: its window, viewlets, render state, paint context and display lists. Handles are checked in view/.
#pragma once

#include <cstdint>
#include <memory>

#include "base/handles.h"
#include "draw/draw_context.h"
#include "draw/paint_mode.h"
#include "draw/render_state.h"

struct DisplayList;
struct RDWindowContext;

// What the frame that is open in a view is, beside what the host asked of its paint. A paint has a frame for each
// change between the view and its viewlets.
struct OpenFrame {
  bool anew = false;       // it begins with an empty picture
  bool isPart = false;     // of the picture, so that the sides of the view cut
  bool isShaped = false;   // for a viewlet with a shape of its own: the parent's marks that, the viewlet's keeps to it
  bool isOutside = false;  // it has no pixels of the view
};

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
  uint32_t asked = 0;  // of the paint or capture that is open, for calls that go on with it; 0: none is
  OpenFrame frame;
  bool detachPending = false, deletePending = false;  // by the host, while it is in use
  TextureRecord* transientTextures = nullptr;
  uint32_t immediateElementId = 0;

  RDView();
  ~RDView();
  RDView(const RDView&) = delete;
  RDView& operator=(const RDView&) = delete;
};

inline bool isCapturing(const RDView& view) { return view.asked & paint::Capture; }

// The window that a view draws in: its own, else its parent's.
inline RDWindowContext* windowOf(const RDView* view) {
  for (; view; view = view->parent)
    if (view->windowContext) return view->windowContext.get();
  return nullptr;
}
