// Lines and points wait until the faces are there that they are tested with.
#include <algorithm>

#include "d3d/device_glib.h"
#include "draw/draw_context.h"

using d3d::Look;

d3d::DepthOfLines DeviceGlib::depthOfLines() const {
  const RDRenderState& state = *context_->renderState;
  const float* const m = ownMatrix_ ? matrix_ : state.projection[0];
  const float end = std::max(1 - range_[1], d3d::farthest), used = range_[1] - range_[0];
  if (!state.def.perspective) return {end, used};  // d3d::View::depth
  return {end + used * m[14] / state.def.far, used * m[10]};
}

void DeviceGlib::enter(d3d::Pass pass) {
  if (pass == pass_) return;
  if (lineGroups_ || pass == d3d::Pass::InOrder) finishDraws();
  pass_ = pass;
}

d3d::Strokes& DeviceGlib::strokesFor(const Look& look, d3d::LineTest test) {
  wait();
  // Hidden lines are painted before the others, so each kind keeps an order of its own.
  const bool hidden = test == d3d::LineTest::Hidden;
  size_t last = lineGroups_;
  while (last && (lines_[last - 1].test == d3d::LineTest::Hidden) != hidden) --last;
  if (last && lines_[last - 1].look == look && lines_[last - 1].test == test) return lines_[last - 1].strokes;
  if (lineGroups_ == lines_.size()) lines_.emplace_back();
  LineGroup& group = lines_[lineGroups_++];
  group.look = look, group.test = test;
  return group.strokes;
}

d3d::Strokes& DeviceGlib::strokesNow(d3d::LineTest test) {
  Look look = lookNow();
  if (look.blend == gpu::Blend::Off) look.blend = gpu::Blend::Over;  // their sides fade
  if (test != d3d::LineTest::ByDepth) look.depth.compare = gpu::Compare::Always;
  if (test == d3d::LineTest::Hidden) look.depth.write = false;
  enter(look.pass);
  if (look.pass == d3d::Pass::InOrder) flushFaces();
  return strokesFor(look, test);
}

void DeviceGlib::lines(const LineSet& set, bool transform) {
  if (!context_ || !frame_) return;
  const bool asks = context_->renderState->linesWait() && depthTest_;
  if (asks && !colourWrite_) return;  // nothing is to be in front of faces
  planner_.lines(*this, set, transform, depthOfLines(),
                 strokesNow(asks ? d3d::LineTest::Seen : d3d::LineTest::ByDepth));
  if (asks && hiddenLines.width)
    planner_.hiddenLines(*this, set, transform, depthOfLines(), strokesNow(d3d::LineTest::Hidden));
}

void DeviceGlib::points(const PointArray& points, const uint8_t* colours, bool transform) {
  if (!context_ || !frame_) return;
  planner_.points(*this, points, colours, transform, depthOfLines(), strokesNow(d3d::LineTest::ByDepth));
}

void DeviceGlib::glyphs(const GlyphRun& run) {
  if (context_ && frame_) planner_.glyphs(*this, run, depthOfLines(), strokesNow(d3d::LineTest::ByDepth));
}

// A draw for each change between faces and lines would take long.
bool DeviceGlib::joinLines() {
  constexpr size_t few = 3000;
  if (faces_.lit() || look_.texture.texture || faces_.indices().size() > few) return false;
  if (context_->renderState->def.perspective && !d3d::Strokes::isPlain(faces_)) return false;  // colours run otherwise
  const bool opaque = look_.blend == gpu::Blend::Off;
  if (!opaque && look_.blend != gpu::Blend::Over) return false;
  Look look = look_;
  look.blend = gpu::Blend::Over;
  strokesFor(look, d3d::LineTest::ByDepth).add(faces_, opaque);
  return true;
}

void DeviceGlib::flushLines() {
  const std::span<LineGroup> groups = std::span(lines_).first(std::exchange(lineGroups_, 0));
  // What hides a line does not hide it from those that are seen.
  for (const bool hidden : {true, false})
    for (LineGroup& group : groups)
      if ((group.test == d3d::LineTest::Hidden) == hidden) paint(group, group.look, nullptr);
  for (LineGroup& group : groups) group.strokes.clear();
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
  if (!frame_ || group.strokes.empty()) return;
  gpu::Draw draw;
  draw.constants[0] = viewOf(look.projection);
  draw.targets = {{{{look.colour ? frame_->colour.get() : nullptr}, {faces}}}, frame_->depth.get()};
  draw.viewport = look.viewport, draw.scissor = look.scissor;
  draw.depth = look.depth, draw.blend = look.blend;
  if (group.test != d3d::LineTest::ByDepth && !(draw.textures[0].texture = copyDepth())) return;
  group.strokes.draw(device_, draw, group.test), device_.flushPortion();
}

const gpu::Texture* DeviceGlib::copyDepth() {
  if (!growScratch({DeviceScratch::SeenDepth})) return nullptr;
  gpu::Texture* const copy = (*frame_->scratch)[DeviceScratch::SeenDepth];
  device_.copy(*copy, 0, 0, *frame_->depth, {0, 0, frame_->width, frame_->height});
  return copy;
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
