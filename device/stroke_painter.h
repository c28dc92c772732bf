// Paints strokes when their turn has come: by the depth test, or where they find out from the picture that they are
// seen.
#pragma once

#include <span>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "device/frame.h"
#include "device/line_group.h"

namespace device {

class StrokePainter {
 public:
  StrokePainter(const Turn& device, Frame& frame, Views& views, AreaMarker& marker)
      : device_(device), frame_(frame), views_(views), marker_(marker) {}

  struct Task {
    bool more = true;            // comes in this picture, maybe behind them
    bool hasOtherPaper = false;  // see PassState::changePaper
  };
  // A group that asks nothing.
  void paint(LineGroup& group, const Task& task) { paint(group, group.test, {}, task); }
  // Groups that waited for all faces before them. Faces among them are painted by `paintFaces`.
  void paint(std::span<LineGroup> groups, const Task& task, FunctionRef<void(const LineGroup&)> paintFaces);

  // Lines that the picture has, for the edges of glass, which ask whether they are seen before them.
  const std::vector<LineGroup>& painted() const { return painted_; }
  std::vector<LineGroup> takePainted() { return std::exchange(painted_, {}); }
  void setPainted(std::vector<LineGroup> groups) { painted_ = std::move(groups); }

 private:
  struct AskedDepths {  // in which lines find out where they are seen
    const gpu::Texture *picture = nullptr, *lines = nullptr, *painted = nullptr, *limits = nullptr;
  };
  void paint(LineGroup& group, LineTest test, const AskedDepths& asked, const Task& task);
  const gpu::Texture* limitsIn(const gpu::Texture* picture, std::span<const LineGroup> groups);
  const gpu::Texture* depthsOfLines(std::span<LineGroup> groups);
  const gpu::Texture* depthsOfPainted(std::span<const LineGroup> groups);
  const gpu::Texture* gatherDepths(std::span<LineGroup> groups, DeviceScratch::Use use,
                                   FunctionRef<bool(const LineGroup&)> counts);

  const Turn device_;
  Frame& frame_;
  Views& views_;
  AreaMarker& marker_;
  std::vector<LineGroup> painted_;
};

}  // namespace device
