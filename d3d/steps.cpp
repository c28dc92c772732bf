// Draws that keep their order where they overlap on the screen, and share a step of the painting where they don't.
#include "base/restore.h"
#include "d3d/device_glib.h"

void DeviceGlib::addStep(const d3d::DrawKind& kind, size_t vertices, FunctionRef<void(d3d::FaceBatch&)> add) {
  if (!frame_) return;
  if (vertices > d3d::FaceBatch::mostVertices) flushFaces();  // it may be painted in parts
  const AtExit clear([this] { over_.clear(); });
  add(over_);
  if (over_.empty()) return;
  const gpu::Area a = pixelsOf(kind, over_);
  const gpu::Area pixels{a.x + 1, a.y + 1, a.width - 2, a.height - 2};  // without those beside them
  const size_t triangles = over_.indices().size() / 3;
  Step& step = stepFor(kind, pixels, [this](const Step& s) {
    return !s.faces.empty() && s.faces.lit() == over_.lit() && s.faces.hasRoom(over_.vertices().size()) &&
           s.faces.indices().size() / 3 < device_->portion();
  });
  step.faces.empty() ? std::swap(step.faces, over_) : step.faces.append(over_);
  countInSteps(triangles);
}

void DeviceGlib::addStep(FunctionRef<void(d3d::Strokes&)> add) {
  const AtExit clear([this] { laid_.clear(); });
  add(laid_);
  if (laid_.empty()) return;
  const d3d::DrawKind kind = kindOfStrokes(d3d::LineTest::ByDepth);
  const size_t triangles = 2 * laid_.count();
  Step& step = stepFor(kind, laid_.pixels(viewOf(kind)),
                       [this](const Step& s) { return s.faces.empty() && s.strokes.areLike(laid_); });
  step.strokes.empty() ? std::swap(step.strokes, laid_) : step.strokes.append(laid_);
  countInSteps(triangles);
}

DeviceGlib::Step& DeviceGlib::stepFor(const d3d::DrawKind& kind, const gpu::Area& pixels,
                                      FunctionRef<bool(const Step&)> takes) {
  if (!faces_.empty()) flushFaces();
  if (steps_.size() == d3d::Overlaps::most) paintSteps();
  if (steps_.empty()) wait(), overlaps_.begin(frame_->width, frame_->height);
  const auto isLike = [&](const Step& s) { return s.underLines == keepsTogether && s.kind == kind && takes(s); };
  // Faces keep their order within a step, too.
  const auto mayJoin = [&](const Step& s) { return !s.faces.empty() && isLike(s); };
  size_t i = 0;
  if (steps_.size() != 1 || !mayJoin(steps_[0])) {
    i = overlaps_.last(pixels);
    if (i && mayJoin(steps_[i - 1])) --i;
    while (i < steps_.size() && !isLike(steps_[i])) ++i;
  }
  if (i == steps_.size()) steps_.emplace_back().kind = kind, steps_[i].underLines = keepsTogether;
  overlaps_.add(pixels, i + 1);
  return steps_[i];
}

void DeviceGlib::countInSteps(size_t triangles) {
  constexpr size_t most = 500'000;
  trianglesInSteps_ += triangles;
  if (trianglesInSteps_ >= most) paintSteps();
}

void DeviceGlib::paintSteps() {
  trianglesInSteps_ = 0;
  for (Step& step : std::exchange(steps_, {})) {
    if (!step.underLines) {
      paintFaces(step.kind, step.faces);
      continue;
    }
    finishLayers();
    if (!step.faces.empty())
      paintNow(step.kind, step.faces);
    else
      paint(step, d3d::LineTest::ByDepth, step.kind, {}, true);
  }
}
