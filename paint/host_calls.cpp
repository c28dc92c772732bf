#include "paint/host_calls.h"

#include <utility>

#include "platform/floats.h"

HostCalls* HostCalls::current = nullptr;

HostCalls::HostCalls(ExportCallbacks& exports)
    : outer_(std::exchange(current, this)), exports_(exports), host_(exports) {
  if (host_.symbology)
    exports.symbology.function = [](uint32_t line, uint32_t fill, int32_t width, uint32_t style, int32_t extendedId,
                                    int32_t materialId) {
      current->looks_ = {line, fill, width, style, extendedId, materialId};
    };
  if (host_.curves) exports.curves.function = receive<&ExportCallbacks::curves>;
  if (host_.polygons) exports.polygons.function = receive<&ExportCallbacks::polygons>;
  if (host_.clip)
    exports.clip.function = [](int32_t count, const uint8_t* ops, const float* points, int32_t id) {
      current->sendPath(), current->sendLooks(id);
      callHost(current->host_.clip.function, count, ops, points, id);
    };
  if (host_.popState)
    exports.popState.function = [] {
      current->sendPath();
      current->told_.reset();  // the host may have those back that it had before the clip path
      callHost(current->host_.popState.function);
    };
  if (host_.text)
    exports.text.function = [](int32_t font, const uint16_t* string, int32_t n, const uint16_t* codes,
                               const float* points, const float* xs, const float* ys, const uint8_t* flags,
                               int32_t id) {
      current->sendPath(), current->sendLooks(id);
      return callHost(current->host_.text.function, font, string, n, codes, points, xs, ys, flags, id);
    };
  if (host_.raster)
    exports.raster.function = [](const double* corner0, const double* corner1, int32_t x, int32_t y, int32_t w,
                                 int32_t h, uint32_t format, const void* rows, double transparency, int32_t id) {
      current->sendPath();
      callHost(current->host_.raster.function, corner0, corner1, x, y, w, h, format, rows, transparency, id);
    };
}

HostCalls::~HostCalls() {
  exports_ = host_;
  current = outer_;
}

template <HostCalls::Path kind>
void HostCalls::receive(int32_t count, const uint8_t* ops, const float* points, int32_t id) {
  current->add(kind, count, ops, points, id);
}

void HostCalls::add(Path kind, int32_t count, const uint8_t* ops, const float* points, int32_t id) {
  constexpr size_t many = 8192;  // coordinates: no host needs to hold a whole mesh
  if (kind != kind_ || id != id_ || (looks_ && looks_ != told_) || points_.size() > many) sendPath();
  sendLooks(id);
  kind_ = kind, id_ = id;
  size_t n = 0;
  for (int32_t i = 0; i < count; ++i) n += ops[i] == 'h' ? 0 : ops[i] == 'c' ? 6 : 2;
  ops_.insert(ops_.end(), ops, ops + count);
  points_.insert(points_.end(), points, points + n);
}

void HostCalls::sendPath() {
  if (ops_.empty()) return;
  // The host may begin another export.
  const std::vector<uint8_t> ops = std::exchange(ops_, {});
  const std::vector<float> points = std::exchange(points_, {});
  callHost((host_.*kind_).function, int32_t(ops.size()), ops.data(), points.data(), id_);
}

void HostCalls::sendLooks(int32_t id) {
  const std::optional<ExportLooks> looks = std::exchange(looks_, std::nullopt);
  if (!looks || (looks == told_ && id == toldId_)) return;
  told_ = looks, toldId_ = id;
  callHost([&] { host_.send(*looks); });
}
