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
  bool isOutside = false;  // the frame that is open has no pixels of it
  bool deletePending = false;
  TextureRecord* transientTextures = nullptr;
  uint32_t immediateElementId = 0;

  RDView();
  ~RDView();
  RDView(const RDView&) = delete;
  RDView& operator=(const RDView&) = delete;
};

// The window that a view draws in: its own, else its parent's.
inline RDWindowContext* windowOf(const RDView* view) {
  for (; view; view = view->parent)
    if (view->windowContext) return view->windowContext.get();
  return nullptr;
}
