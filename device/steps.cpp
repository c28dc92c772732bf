// Draws that keep their order where they overlap on the screen, and share a step of the painting where they don't.
#include <algorithm>
#include <limits>
#include <optional>
#include <utility>

#include "base/restore.h"
#include "device/device_glib.h"
#include "draw/draw_context.h"

// Without those beside them.
gpu::Area DeviceGlib::pixelsAt(const device::DrawKind& kind, const Vec3f& low, const Vec3f& high) const {
  const gpu::Area a = device::pixelsOf(viewOf(kind), low, high);
  return {a.x + 1, a.y + 1, a.width - 2, a.height - 2};
}

void DeviceGlib::addStep(const device::DrawKind& kind, size_t vertices, FunctionRef<void(device::FaceBatch&)> add) {
  if (!frame_) return;
  if (vertices > device::FaceBatch::mostVertices) flushFaces();  // it may be painted in parts
  Step& part = keepsTogether ? parts_.emplace_back() : part_;
  part.kind = kind, add(part.faces);
  if (keepsTogether) return wait();
  if (!part.faces.empty()) place(part);
  part.faces.clear();
}

void DeviceGlib::addStep(FunctionRef<void(device::Strokes&)> add) {
  Step& part = keepsTogether ? parts_.emplace_back() : part_;
  part.kind = kindOfStrokes(device::LineTest::ByDepth), add(part.strokes);
  if (keepsTogether) return;
  if (!context_->renderState->view2d) part.strokes.lieInSpace();
  if (!part.strokes.empty()) place(part);
  part.strokes.clear();
}

bool DeviceGlib::comeBetweenFaces() {
  if (pass_ != Pass::InOrder) return false;
  const auto drawsAlone = [](const device::DrawKind& kind, const device::FaceBatch& faces) {
    return faces.lit() || kind.texture.texture;
  };
  const auto* const alone = faces_.alone();
  const bool come = (alone && drawsAlone(alone->kind, alone->faces)) ||
                    std::ranges::any_of(steps_, [&](const Step& s) { return drawsAlone(s.kind, s.faces); });
  return come && kindOfStrokes(device::LineTest::ByDepth).pass == Pass::InOrder;
}

void DeviceGlib::endTogether() {
  std::vector<Step> parts = std::exchange(parts_, {});
  std::erase_if(parts, [](const Step& part) { return part.empty(); });
  if (placeOutlined(parts)) return;
  for (Step& part : parts) place(part);
}

void DeviceGlib::place(Step& part) {
  if (part.faces.empty()) {
    countInSteps(2 * part.strokes.count());
    Step& step = stepFor(part.kind, part.strokes.pixels(viewOf(part.kind)),
                         [&](const Step& s) { return s.faces.empty() && s.strokes.areLike(part.strokes); });
    return step.strokes.empty() ? std::swap(step.strokes, part.strokes) : step.strokes.append(part.strokes);
  }
  const device::FaceBatch& faces = part.faces;
  countInSteps(faces.indices().size() / 3);
  Step& step = stepFor(part.kind, pixelsAt(part.kind, faces.low(), faces.high()), [&](const Step& s) {
    return !s.faces.empty() && s.faces.lit() == faces.lit() && s.faces.hasRoom(faces.vertices().size()) &&
           s.faces.indices().size() / 3 < device_->portion();
  });
  step.faces.empty() ? std::swap(step.faces, part.faces) : step.faces.append(faces);
}

bool DeviceGlib::placeOutlined(std::span<Step> parts) {
  constexpr size_t few = 3000;  // many take less time in a draw of their own
  device::Strokes area;
  const device::DrawKind* kind = nullptr;  // of the outline
  std::optional<device::Plane> plane;
  gpu::Area pixels;
  for (const Step& part : parts) {
    const device::FaceBatch& faces = part.faces;
    if (!faces.empty() && !part.kind.colour) continue;  // their depths, which the strokes leave
    if (!faces.empty()) {
      if (kind || !area.empty() || faces.lit() || part.kind.texture.texture || faces.indices().size() > few)
        return false;
      area.add(faces, part.kind.blend == gpu::Blend::Off);
      plane = planeOf(faces, viewOf(part.kind), 1 / context_->renderState->pixelsPerUnit[0]);
      pixels = pixelsAt(part.kind, faces.low(), faces.high());
      continue;
    }
    if (area.empty() || part.strokes.hasCharacters() || (kind && *kind != part.kind)) return false;
    kind = &part.kind, area.append(part.strokes), pixels = device::around(pixels, part.strokes.pixels(viewOf(*kind)));
  }
  if (!kind || !kind->depth.write || (kind->depth.stencil && kind->depth.writeMask)) return false;
  area.layAreas();
  countInSteps(2 * area.count());
  Step& step = stepFor(
      *kind, pixels, [&](const Step& s) { return s.faces.empty() && s.strokes.areLike(area); },
      plane ? &*plane : nullptr);
  step.strokes.empty() ? std::swap(step.strokes, area) : step.strokes.append(area);
  return true;
}

DeviceGlib::Step& DeviceGlib::stepFor(const device::DrawKind& kind, const gpu::Area& pixels,
                                      FunctionRef<bool(const Step&)> takes, const device::Plane* plane) {
  if (steps_.size() == device::Overlaps::most || areaPlanes_.size() == std::numeric_limits<uint16_t>::max())
    paintSteps();
  if (steps_.empty()) beginSteps();
  const auto isLike = [&](const Step& s) { return s.underLines == keepsTogether && s.kind == kind && takes(s); };
  size_t i = overlaps_.last(pixels);
  const auto isPlane = [&](uint16_t number) { return number && areOne(areaPlanes_[number - 1], *plane); };
  // Faces keep their order within a step, too, and so do areas in one plane.
  const auto mayJoin = [&](const Step& s) {
    return isLike(s) && (!s.faces.empty() || (plane && overlaps_.holdsForLast(pixels, i, isPlane)));
  };
  if (i && mayJoin(steps_[i - 1])) --i;
  while (i < steps_.size() && !isLike(steps_[i])) ++i;
  if (i == steps_.size()) steps_.emplace_back().kind = kind, steps_[i].underLines = keepsTogether;
  if (plane && !isPlane(uint16_t(areaPlanes_.size()))) areaPlanes_.push_back(*plane);
  overlaps_.add(pixels, i + 1, plane ? uint16_t(areaPlanes_.size()) : uint16_t(0));
  return steps_[i];
}

void DeviceGlib::beginSteps() {
  device::FaceBatches::Batch* const before = faces_.alone();
  const bool joins = before && before->kind.pass == Pass::InOrder && !keepsTogether;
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
  for (Step& part : std::exchange(parts_, {}))
    if (!part.empty()) place(part);
  trianglesInSteps_ = 0, areaPlanes_.clear();
  for (Step& step : std::exchange(steps_, {})) {
    if (!step.underLines) {
      step.faces.empty() ? strokesFor(step.kind, device::LineTest::ByDepth).append(step.strokes)
                         : paintFaces(step.kind, step.faces);
      continue;
    }
    finishLayers();
    if (!step.faces.empty())
      paintNow(step.kind, step.faces);
    else
      paint(step, device::LineTest::ByDepth, step.kind, {}, true);
  }
}
