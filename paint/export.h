// Vector output: what the view shows goes to the host as paths, and as pictures what is no path.
#pragma once

#include <cstdint>

#include "base/function_ref.h"
#include "base/vec.h"
#include "draw/covered_picture.h"
#include "draw/render_state.h"

struct DisplayEntry;
struct RDView;
struct Part;

int32_t exportPaint(RDView& view);
// The view as a PDF file in the temporary folder.
int32_t writeTestPdf(RDView& view);

// Paints what of an entry is no path, and hands it to the host tile by tile. `draw` draws it into each of them. Lines
// that wait for the faces before them may wait on, or come before the pictures. With `seenPart` no more is sent.
void paintPictures(RDView& view, DisplayEntry& entry, bool linesWait, const CoveredPicture* seenPart,
                   FunctionRef<void()> draw);
// Tells the host where the images of a part lie that it has itself.
void sendPlaces(RDView& view, DisplayEntry& entry, const Part& part);

// While it lives, a view in vector output has the pixels that its pictures get.
class PictureScale {
 public:
  explicit PictureScale(RDView& view);
  ~PictureScale();
  PictureScale(const PictureScale&) = delete;
  PictureScale& operator=(const PictureScale&) = delete;

 private:
  void moveView(Vec2f way);

  RDRenderState& state_;
  const Rect viewport_;
  const ViewDefinition def_;
};
