// The views that live: their handles, their order, and what holds or ends them.
#pragma once

#include <cstdint>
#include <memory>

#include "base/function_ref.h"
#include "base/handles.h"
#include "draw/view_record.h"

struct DisplayList;

// The view that takes a call: the current viewlet, else the view itself; null when the handle no longer lives.
RDView* target(RDView* view);
bool isLive(const RDView* view);
// Head of the top-level views, linked through `next`.
RDView* firstTopLevelView();
// Visits every view there is, viewlets and those of the library too.
void forEachView(FunctionRef<void(const RDView&)> visit);

// The capture cache of the first view that captures, else null.
Cache* findCaptureCache();
bool captureInProgress();
void setCaptureInProgress(bool on);
void deleteAllViews();
// Gives a new view its list and its display context. No list of views knows it yet.
void prepareView(RDView& view);
// Inside a callback of a paint or locate nothing may be freed: answers true then, and rd_deleteAll is called again when
// that call ends.
bool postponeDeleteAll();

// Holds a view during a call that asks the host back. What a callback deletes meanwhile goes when the last such call on
// the view returns, so declare it first.
class ViewInUse {
 public:
  explicit ViewInUse(RDView* view);
  ~ViewInUse();
  ViewInUse(const ViewInUse&) = delete;
  ViewInUse& operator=(const ViewInUse&) = delete;

  // Whether such a call runs on the view, its parent or one of its viewlets.
  static bool of(const RDView* view);
  static bool any();

 private:
  RDView* view_;
  ViewInUse* outer_;
};

// Moves a view to the end of a parent's viewlets, or back to the top-level views.
void attachTo(RDView& view, RDView* parent);
// Unlinks a view that draws nothing any more and deletes it.
void destroyView(RDView* view);
// Calls f(viewlet) in the order of the chain; f may unlink or delete the viewlet.
template <class F>
void forEachViewlet(const RDView& view, F f) {
  for (RDView *viewlet = view.firstViewlet, *next; viewlet; viewlet = next) {
    next = viewlet->nextSibling;
    f(*viewlet);
  }
}

// Applies a setting to a view, and to its viewlets when they are all meant.
template <class F>
void setInAll(RDView& view, int32_t allViewlets, F set) {
  set(view.renderState);
  if (allViewlets) forEachViewlet(view, [&](RDView& viewlet) { set(viewlet.renderState); });
}

// Ends the frame or capture that a step-wise paint left open.
void closeOpenFrame(RDView& view);

void setBackground(RDRenderState& state, const float* colour);
void resetViewLists(RDView& view);

inline void forgetModes(RDRenderState& state) {
  state.modes.clear();
  state.mode = 0;
}

// Places all viewlets in the window; one that lies behind the eye keeps its place, and if it is this one, gives 16.
int32_t layoutViewlets(RDView& view, const RDView* asked = nullptr);
// In a capture: what is drawn from now on belongs to a viewlet, or to the view.
void switchImmediateViewlet(RDView& view, RDView* viewlet);

// The list that a call on a view works on: of the current viewlet, else of the view; null for a handle that no longer
// lives.
DisplayList* listOf(RDView* view);

// An image that is drawn at once; null for a format or size that cannot be used.
std::unique_ptr<TextureRecord> newTransientRasterTexture(int32_t rowBytes, int32_t width, int32_t height, bool alpha,
                                                         uint32_t format, const void* texels);
// It lives in the view until the end of its paint.
TextureRecord* keepTransientTexture(RDView& view, std::unique_ptr<TextureRecord> texture);
void freeViewTransientTextures(RDView* view);

// Sampled as this kind, whatever else the texture is used for; a gradient comes with its texture.
void setBackdrop(RDView& view, TextureRecord* texture, uint16_t kind, GradientFill* gradient = nullptr);

// The view in which drawings become textures, made by paint/ when it is needed.
void deleteTextureView();

// Two changes that reach into an open frame, made by paint/.
// What is drawn from now on lies in a filled clip, and in those around it; null: in none.
void switchClipSet(RDView& view, ClipSetEntry* clip);
// Ends the frame of the current viewlet or the view, and begins that of a viewlet (null: the view) on the same window.
// 117: nothing of it can be seen.
int32_t switchFrameViewlet(RDView& view, RDView* viewlet, bool restart);
