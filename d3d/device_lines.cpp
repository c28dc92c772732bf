// Lines and points wait until the faces are there that they are tested with.
#include <algorithm>

#include "d3d/device_glib.h"
#include "draw/draw_context.h"

using d3d::Look;

d3d::DepthOfLines DeviceGlib::depthOfLines() const {
  const RDRenderState& state = *context_->renderState;
  const float* const m = ownMatrix_ ? matrix_ : state.projection[0];
  const float end = std::max(1 - range_[1], d3d::farthest), used = range_[1] - range_[0];
  if (!state.def.perspective) return {end, used};
  return {end + used * m[14] / state.def.far, used * m[10]};
}

DeviceGlib::LineGroup& DeviceGlib::groupOfLines(bool hidden) {
  Look look = lookNow();
  if (look.blend == gpu::Blend::Off) look.blend = gpu::Blend::Over;  // their sides fade
  const bool asks = context_->renderState->linesWait() && depthTest_ && colourWrite_;
  const d3d::LineTest test = !asks ? d3d::LineTest::ByDepth : hidden ? d3d::LineTest::Hidden : d3d::LineTest::Seen;
  if (asks) look.depth.compare = gpu::Compare::Always;
  if (hidden) look.depth.write = false;
  if (lineGroups_ && look.pass != lines_[0].look.pass) finishDraws();
  if (look.pass == d3d::Pass::InOrder) flushFaces();
  wait();
  // Hidden lines are painted before the others, so each kind keeps an order of its own.
  size_t last = lineGroups_;
  while (last && (lines_[last - 1].test == d3d::LineTest::Hidden) != hidden) --last;
  if (last && lines_[last - 1].look == look && lines_[last - 1].test == test) return lines_[last - 1];
  if (lineGroups_ == lines_.size()) lines_.emplace_back();
  lines_[lineGroups_].look = look, lines_[lineGroups_].test = test;
  return lines_[lineGroups_++];
}

void DeviceGlib::lines(const LineSet& set, bool transform) {
  if (!context_ || !frame_) return;
  if (!colourWrite_ && depthTest_ && context_->renderState->linesWait()) return;  // nothing is to be in front of faces
  LineGroup& group = groupOfLines();
  planner_.lines(*this, set, transform, depthOfLines(), group.records);
  if (hiddenLines.width && group.test == d3d::LineTest::Seen)
    planner_.hiddenLines(*this, set, transform, depthOfLines(), groupOfLines(true).records);
}

void DeviceGlib::points(const PointArray& points, const uint8_t* colours, bool transform) {
  if (context_ && frame_) planner_.points(*this, points, colours, transform, depthOfLines(), groupOfLines().records);
}

void DeviceGlib::flushLines() {
  const std::span<LineGroup> groups = std::span(lines_).first(std::exchange(lineGroups_, 0));
  // What hides a line does not hide it from those that are seen.
  for (const bool hidden : {true, false})
    for (LineGroup& group : groups)
      if ((group.test == d3d::LineTest::Hidden) == hidden) paint(group, group.look, nullptr);
  for (LineGroup& group : groups) group.records.clear();
}

void DeviceGlib::hideBehindLines(gpu::Texture* faces) {
  for (const LineGroup& group : std::span(lines_).first(lineGroups_)) {
    if (group.look.pass != d3d::Pass::Glass || group.test != d3d::LineTest::ByDepth) continue;
    Look look = group.look;
    look.colour = false, look.blend = gpu::Blend::Off, look.depth.write = true;
    paint(group, look, faces);
  }
}

void DeviceGlib::paint(const LineGroup& group, const Look& look, gpu::Texture* faces) {
  if (!frame_ || group.records.empty()) return;
  gpu::Draw draw;
  draw.constants[0] = viewOf(look.projection);
  draw.targets = {{{{look.colour ? frame_->colour.get() : nullptr}, {faces}}}, frame_->depth.get()};
  draw.viewport = look.viewport, draw.scissor = look.scissor;
  draw.depth = look.depth, draw.blend = look.blend;
  if (group.test != d3d::LineTest::ByDepth) draw.textures[0].texture = copyDepth();
  lostDraws_ |= !d3d::drawLines(device_, draw, group.records, group.test);
}

const gpu::Texture* DeviceGlib::copyDepth() {
  const int32_t width = frame_->width, height = frame_->height;
  if (!askedDepth_ || gpu::infoOf(*askedDepth_).width < width || gpu::infoOf(*askedDepth_).height < height)
    askedDepth_ =
        device_.texture({.format = gpu::Format::DepthStencil, .width = width, .height = height, .target = true});
  if (askedDepth_) device_.copy(*askedDepth_, 0, 0, *frame_->depth, {0, 0, width, height});
  return askedDepth_.get();
}

uint8_t DeviceGlib::awaitedMarks() const {
  uint8_t marks = 0;
  for (const LineGroup& group : std::span(lines_).first(lineGroups_))
    if (group.look.depth.stencil) marks |= group.look.depth.readMask;
  return marks;
}

void DeviceGlib::setupStencil(uint32_t bits, int flags) {
  if (bits != 255 && bits & awaitedMarks()) finishDraws();
  PassState::setupStencil(bits, flags);
}
