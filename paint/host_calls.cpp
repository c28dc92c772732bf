#include "paint/host_calls.h"

#include <algorithm>
#include <utility>

#include "base/make_room.h"
#include "paint/hosts_turn.h"
#include "platform/floats.h"

HostCalls* HostCalls::current = nullptr;

template <class Function, class... Arguments>
auto HostCalls::ask(Function function, Arguments... arguments) {
  const HostsTurn turn(view_.currentViewlet ? *view_.currentViewlet : view_);
  return callHost(function, arguments...);
}

HostCalls::HostCalls(RDView& view, Vec2f page)
    : ink(page), outer_(std::exchange(current, this)), view_(view), host_(view.renderState.exports) {
  ExportCallbacks& exports = view.renderState.exports;
  if (host_.symbology)
    exports.symbology.function = [](uint32_t line, uint32_t fill, int32_t width, uint32_t style, int32_t extendedId,
                                    int32_t materialId) {
      current->looks_ = {line, fill, width, style, extendedId, materialId};
    };
  if (host_.curves) exports.curves.function = receive<&ExportCallbacks::curves>;
  if (host_.polygons) exports.polygons.function = receive<&ExportCallbacks::polygons>;
  if (host_.clip)
    exports.clip.function = [](int32_t count, const uint8_t* ops, const float* points, int32_t id) {
      current->sendPath(), current->sendLooks();
      current->ask(current->host_.clip.function, count, ops, points, id);
    };
  if (host_.popState)
    exports.popState.function = [] {
      current->sendPath();
      current->told_.reset();  // the host may have those back that it had before the clip path
      current->ask(current->host_.popState.function);
    };
  if (host_.text)
    exports.text.function = [](int32_t font, const uint16_t* string, int32_t n, const uint16_t* codes,
                               const float* points, const float* xs, const float* ys, const uint8_t* flags,
                               int32_t id) {
      current->sendPath(), current->sendLooks();
      for (int32_t i = 0; i < n; ++i) {
        const auto at = [i](const float* p) { return Vec2f{p[2 * i], p[2 * i + 1]}; };
        const float reach = 2 * (length(at(xs)) + length(at(ys)));
        current->ink.add({at(points) - Vec2f{reach, reach}, at(points) + Vec2f{reach, reach}});
      }
      return current->ask(current->host_.text.function, font, string, n, codes, points, xs, ys, flags, id);
    };
  if (host_.raster)
    exports.raster.function = [](const double* corner0, const double* corner1, int32_t x, int32_t y, int32_t w,
                                 int32_t h, uint32_t format, const void* rows, double transparency, int32_t id) {
      current->sendPath();
      PageInk::Box box;
      for (const double* corner : {corner0, corner1}) box.add({float(corner[0]), float(corner[1])});
      current->ink.add(box);
      current->ask(current->host_.raster.function, corner0, corner1, x, y, w, h, format, rows, transparency, id);
    };
}

HostCalls::~HostCalls() {
  view_.renderState.exports = host_;
  current = outer_;
}

template <HostCalls::Path kind>
void HostCalls::receive(int32_t count, const uint8_t* ops, const float* points, int32_t id) {
  current->add(kind, {ops, size_t(count)}, points, id);
}

// Polygon by polygon, or line by line.
void HostCalls::add(Path kind, std::span<const uint8_t> ops, const float* points, int32_t id) {
  const std::optional<ExportLooks>& looks = looks_ ? looks_ : told_;
  const bool areas = kind == &ExportCallbacks::polygons, hides = areas && paper && looks && looks->fill == *paper;
  while (!ops.empty()) {
    const auto end = std::find(ops.begin() + 1, ops.end(), areas ? 'h' : 'm');
    const auto piece = ops.first(size_t(end - ops.begin()) + (areas && end != ops.end()));
    size_t n = 0;
    for (const uint8_t op : piece) n += op == 'h' ? 0 : op == 'c' ? 6 : 2;
    PageInk::Box box;
    for (size_t i = 0; i < n; i += 2) box.add({points[i], points[i + 1]});
    if (!hides) ink.add(box);
    if (!hides || ink.meets(box)) append(kind, piece, {points, n}, id);
    ops = ops.subspan(piece.size()), points += n;
  }
}

void HostCalls::append(Path kind, std::span<const uint8_t> ops, std::span<const float> points, int32_t id) {
  constexpr size_t many = 8192;  // coordinates: no host needs to hold a whole mesh
  if (kind != kind_ || id != id_ || (looks_ && looks_ != told_) || points_.size() > many) sendPath();
  sendLooks();
  kind_ = kind, id_ = id;
  makeRoom(ops_, ops.size()), makeRoom(points_, points.size());
  ops_.insert(ops_.end(), ops.begin(), ops.end());
  points_.insert(points_.end(), points.begin(), points.end());
}

void HostCalls::sendPath() {
  if (ops_.empty()) return;
  // The host may begin another export.
  const std::vector<uint8_t> ops = std::exchange(ops_, {});
  const std::vector<float> points = std::exchange(points_, {});
  ask((host_.*kind_).function, int32_t(ops.size()), ops.data(), points.data(), id_);
}

void HostCalls::sendLooks() {
  const std::optional<ExportLooks> looks = std::exchange(looks_, std::nullopt);
  if (!looks || looks == told_) return;
  told_ = looks;
  ask([&] { host_.send(*looks); });
}
