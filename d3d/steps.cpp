// Draws that keep their order where they overlap on the screen, and share a step of the painting where they don't.
#include <algorithm>

#include "base/restore.h"
#include "d3d/device_glib.h"

// Without those beside them.
gpu::Area DeviceGlib::pixelsAt(const d3d::DrawKind& kind, const Vec3f& low, const Vec3f& high) const {
  const gpu::Area a = d3d::pixelsOf(viewOf(kind), low, high);
  return {a.x + 1, a.y + 1, a.width - 2, a.height - 2};
}

void DeviceGlib::addStep(const d3d::DrawKind& kind, size_t vertices, FunctionRef<void(d3d::FaceBatch&)> add) {
  if (!frame_) return;
  if (vertices > d3d::FaceBatch::mostVertices) flushFaces();  // it may be painted in parts
  const AtExit clear([this] { over_.clear(); });
  add(over_);
  if (over_.empty()) return;
  const gpu::Area pixels = pixelsAt(kind, over_.low(), over_.high());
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
  if (steps_.size() == d3d::Overlaps::most) paintSteps();
  if (steps_.empty()) beginSteps();
  const auto isLike = [&](const Step& s) { return s.underLines == keepsTogether && s.kind == kind && takes(s); };
  // Faces keep their order within a step, too.
  const auto mayJoin = [&](const Step& s) { return !s.faces.empty() && isLike(s); };
  size_t i = overlaps_.last(pixels);
  if (i && mayJoin(steps_[i - 1])) --i;
  while (i < steps_.size() && !isLike(steps_[i])) ++i;
  if (i == steps_.size()) steps_.emplace_back().kind = kind, steps_[i].underLines = keepsTogether;
  overlaps_.add(pixels, i + 1);
  return steps_[i];
}

void DeviceGlib::beginSteps() {
  d3d::FaceBatches::Batch* const before = faces_.alone();
  const bool joins = before && before->kind.pass == d3d::Pass::InOrder && !keepsTogether;
  if (!joins) flushFaces();
  wait(), overlaps_.begin(frame_->width, frame_->height);
  if (!joins) return;
  Step& first = steps_.emplace_back();
  first.kind = before->kind, std::swap(first.faces, before->faces);
  faces_.clear();
  const std::vector<uint16_t>& corners = first.faces.indices();
  for (size_t i = 0; i < corners.size(); i += 3) {
    const auto at = [&](size_t c) { return first.faces.vertices()[corners[i + c]].position; };
    const Vec3f a = at(0), b = at(1), c = at(2);
    const auto x = std::minmax({a.x, b.x, c.x}), y = std::minmax({a.y, b.y, c.y}), z = std::minmax({a.z, b.z, c.z});
    overlaps_.add(pixelsAt(first.kind, {x.first, y.first, z.first}, {x.second, y.second, z.second}), 1);
  }
  trianglesInSteps_ = corners.size() / 3;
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
