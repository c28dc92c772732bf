// Counts what would be seen.
#include "device/device_glib.h"
#include "device/places.h"
#include "draw/draw_context.h"

namespace {

// A face as wide as a pixel, towards the eye, for a thin line.
void addLine(const Vec3f& a, const Vec3f& b, float pixel, bool perspective, std::vector<Vec3f>& out) {
  const auto beside = [&](const Vec3f& p, float side) {
    // Where the line runs on the screen: in perspective as seen from the eye.
    const Vec2f way = perspective ? Vec2f{b.x * a.z - a.x * b.z, b.y * a.z - a.y * b.z} : Vec2f{b.x - a.x, b.y - a.y};
    const float n = length(way), k = side * pixel * (perspective ? -p.z : 1) / (n > 0 ? n : 1);
    return n > 0 ? Vec3f{p.x - way.y * k, p.y + way.x * k, p.z} : Vec3f{p.x + side * k, p.y, p.z};
  };
  const Vec3f corners[] = {beside(a, -0.5f), beside(a, 0.5f), beside(b, 0.5f), beside(b, -0.5f)};
  for (const size_t c : {0, 1, 2, 0, 2, 3}) out.push_back(corners[c]);
}

}  // namespace

std::shared_ptr<gpu::Samples> DeviceGlib::countSeen(std::span<const Vec3f> faces, std::span<const Vec3f> edges) {
  if (!frame_ || !context_) return nullptr;
  const device::DrawKind kind = kindNow();
  provide(Need::Faces);
  const std::shared_ptr<gpu::Samples> samples = device_->samples();
  if (!samples) return nullptr;
  const RDRenderState& state = *context_->renderState;
  const float pixel = 1 / (state.pixelsPerUnit[0] * (state.def.perspective ? state.def.distance : 1));
  std::vector<Vec3f> corners;
  corners.reserve(faces.size() + 3 * edges.size());
  corners.assign(faces.begin(), faces.end());
  for (size_t i = 0; i + 1 < edges.size(); i += 2)
    addLine(edges[i], edges[i + 1], pixel, state.def.perspective, corners);

  gpu::Draw draw = frame_.drawIn(views_, kind);
  draw.targets.depth = frame_->depth.get(), draw.blend = gpu::Blend::NoColour;
  draw.depth.test = true, draw.samples = samples.get();
  return device::drawPlaces(*device_, views_.of(kind), draw, corners, device::Depth::Own) ? samples : nullptr;
}
