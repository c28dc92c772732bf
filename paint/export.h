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

// Paints a part of an entry that is no path, and hands it to the host tile by tile. `draw` draws it into each of them.
// Lines that wait for the faces before them may wait on, or come before the pictures. With `seenPart` no more is sent.
void paintPictures(RDView& view, DisplayEntry& entry, Part pictures, bool linesWait, const CoveredPicture* seenPart,
                   FunctionRef<void()> draw);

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
