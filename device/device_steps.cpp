// What comes by turns in a drawing that keeps its order waits in steps.
#include <algorithm>
#include <utility>

#include "base/restore.h"
#include "device/device_glib.h"
#include "draw/draw_context.h"

void DeviceGlib::addStep(const device::DrawKind& kind, size_t vertices, AddFaces add) {
  if (!frame_) return;
  if (vertices > device::FaceBatch::mostVertices) provide(Need::Faces);  // it may be painted in parts
  Step& part = turn_.together ? parts_.emplace_back() : part_;
  part.kind = kind, add(part.faces);
  if (turn_.together) return wait();
  if (!part.faces.empty()) place(part);
  part.faces.clear();
}

void DeviceGlib::addStep(FunctionRef<void(device::Strokes&)> add) {
  Step& part = turn_.together ? parts_.emplace_back() : part_;
  part.kind = kindOfStrokes(device::LineTest::ByDepth), add(part.strokes);
  if (turn_.together) return;
  if (!context_->renderState->view2d) part.strokes.lieInSpace();
  if (!part.strokes.empty()) place(part);
  part.strokes.clear();
}

bool DeviceGlib::meetSteps(const device::DrawKind& kind, size_t vertices, AddFaces add) {
  if (vertices > device::FaceBatch::mostVertices || (kind.depth.stencil && kind.depth.writeMask)) return true;
  const AtExit clear([this] { part_.faces.clear(); });
  part_.kind = kind, add(part_.faces);
  return !part_.faces.empty() && steps_.meet(part_);
}

bool DeviceGlib::comeBetweenFaces() {
  if (pass_ != Pass::InOrder) return turn_.follows(pass_);
  const auto drawsAlone = [](const device::DrawKind& kind, const device::FaceBatch& faces) {
    return faces.lit() || kind.texture.texture;
  };
  const auto* const alone = faces_.alone();
  const bool come = (alone && drawsAlone(alone->kind, alone->faces)) ||
                    std::ranges::any_of(steps_.all(), [&](const Step& s) { return drawsAlone(s.kind, s.faces); });
  return come && turn_.pass == Pass::InOrder;
}

void DeviceGlib::endTogether() {
  std::vector<Step> parts = std::exchange(parts_, {});
  std::erase_if(parts, [](const Step& part) { return part.empty(); });
  if (auto area = steps_.outlined(parts, 1 / context_->renderState->pixelsPerUnit[0]))
    return place(area->step, area->place);
  for (Step& part : parts) place(part);
}

void DeviceGlib::place(Step& part, const device::Steps::Place& where) {
  part.underLines = turn_.together;
  if (!steps_.hasRoom(part)) paintSteps();
  if (steps_.empty()) beginSteps();
  steps_.add(part, where, device_->portion());
}

void DeviceGlib::beginSteps() {
  device::FaceBatches::Batch* const before = faces_.alone();
  const bool joins = before && before->kind.pass == Pass::InOrder && !turn_.together;
  if (!joins) provide(Need::Faces);
  wait(), steps_.begin(frame_->width, frame_->height);
  if (!joins) return;
  Step first;
  first.kind = before->kind, std::swap(first.faces, before->faces);
  faces_.clear();
  steps_.beginWith(std::move(first));
}

void DeviceGlib::paintSteps() {
  for (Step& part : std::exchange(parts_, {}))
    if (!part.empty()) place(part);
  std::vector<Step> steps = steps_.take();
  bool follow = false;  // the last ones keep their order with lines
  for (Step& step : steps) {
    if (follow == step.underLines) provide(Need::Lines), follow = !follow;
    if (!step.underLines) {
      step.faces.empty() ? lines_.strokesFor(step.kind, device::LineTest::ByDepth).append(step.strokes)
                         : paintFaces(step.kind, step.faces);
      continue;
    }
    finishLayers();
    if (!step.faces.empty())
      paintNow(step.kind, step.faces);
    else
      painter_.paint(step, {.hasOtherPaper = hasOtherPaper()});
  }
  if (follow) flushLines(true);  // faces that come next do not ask for them
}
