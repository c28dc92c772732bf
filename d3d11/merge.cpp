#include "d3d11/merge.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/restore.h"
#include "d3d11/shaders.h"
#include "device/screen.h"
#include "device/view.h"
#include "draw/rdglib_d3d.h"

namespace d3d11 {

static gpu::Area united(const gpu::Area& a, const gpu::Area& b) {
  const int32_t x = std::min(a.x, b.x), y = std::min(a.y, b.y);
  return {x, y, std::max(a.x + a.width, b.x + b.width) - x, std::max(a.y + a.height, b.y + b.height) - y};
}

static gpu::Area common(const gpu::Area& a, const gpu::Area& b) {
  const Rect r = intersection({a.x, a.y, a.width, a.height}, {b.x, b.y, b.width, b.height});
  return {r.x, r.y, r.w, r.h};
}

// A bit for each light in the slices of the shadows.
constexpr size_t lightsPerSlice = 32, mostSlices = 32;
constexpr size_t shadowsPlace = 5;  // among the textures of a shader

gpu::Texture* Merge::texture(DeviceScratch::Use use) const { return frame_->scratch->on(*device_, use); }

bool Merge::bind(DeviceFrame& frame) {
  finish();
  frame_ = &frame;
  using enum DeviceScratch::Use;
  return frame.scratch->grow(*device_, {Type, Normals, Owns}, frame.width, frame.height);
}

bool Merge::begin(Layer layer, const device::DrawKind& kind) {
  const gpu::Area& viewport = kind.viewport;
  if (layer == open_ && viewport == viewport_ && kind.scissor == scissor_ && kind.lights == lights_) return true;
  finish();
  const device::View view{{}, {float(viewport.x), float(viewport.y), float(viewport.width), float(viewport.height)}};
  view_ = device_->room(sizeof view, gpu::Until::FrameEnd);
  if (!view_.data) return false;
  std::memcpy(view_.data, &view, sizeof view);
  open_ = layer, viewport_ = viewport, scissor_ = kind.scissor, lights_ = kind.lights, drawn_ = {};
  return true;
}

void Merge::cover(const Cover& faces) {
  if (drawn_.width) {
    drawn_ = united(drawn_, faces.pixels), box_.add(faces.box);
    if (faces.projection != projection_) projection_.reset();
  } else {
    drawn_ = faces.pixels, box_ = faces.box, projection_ = faces.projection;
  }
}

gpu::Targets Merge::faceTargets(const Cover& faces) {
  cover(faces);
  using enum DeviceScratch::Use;
  return {{{{frame_->colour.get()}, {texture(Type)}, {texture(Normals)}, {texture(Owns)}}}, frame_->depth.get()};
}

gpu::Targets Merge::glassTargets(const Cover& faces) {
  if (antialias_.isOn()) return faceTargets(faces);
  cover(faces);
  return {{{{frame_->colour.get()}}}, frame_->depth.get()};
}

std::optional<FloatBox> Merge::boxOf(uint32_t projection) const {
  return open_ != Layer::None && projection == projection_ ? std::optional(box_) : std::nullopt;
}

void Merge::drawLater(const gpu::Draw& draw, const Cover& faces, std::shared_ptr<const gpu::Texture> texture,
                      const device::ClipAreas::Area& area, const gpu::Shader* inShadows) {
  waiting_.push_back({draw, faces.box, std::move(texture), area, inShadows});
  if (draw.depth.stencil) awaitedMarks_ |= draw.depth.readMask;
}

bool Merge::holdsBack(const Cover& faces) const {
  if (waiting_.empty()) return false;
  float farthest = 0;
  for (size_t i = 0; i < 3; ++i)
    farthest = std::max({farthest, std::abs(faces.box.min[i]), std::abs(faces.box.max[i])});
  const FloatBox box = faces.box.widened(1e-6f * farthest);  // for rounding
  return std::ranges::any_of(waiting_, [&](const Later& later) { return later.box.overlaps(box); });
}

void Merge::finish() {
  const AtExit clear([this] { waiting_.clear(), awaitedMarks_ = 0; });
  const Layer ends = std::exchange(open_, Layer::None);
  if (ends == Layer::Faces) merge(), forgetSurfaces(false);
  for (Later& later : waiting_) {
    marker_.limitTo(later.area, later.draw.depth);
    shade(later.draw, later.inShadows);
    device_->draw(later.draw);
  }
  if (ends == Layer::Glass && antialias_.isOn()) forgetSurfaces(true);
  clearShadows();
}

void Merge::shade(gpu::Draw& draw, const gpu::Shader* inShadows) const {
  if (!inShadows || !hasShadows()) return;
  draw.pixel = inShadows, draw.textures[shadowsPlace].texture = texture(DeviceScratch::Shadows);
}

void Merge::clearShadows() {
  const std::array<uint32_t, 4> nothing{};
  for (; shadowedSlices_; --shadowedSlices_)
    device_->clear({{{{texture(DeviceScratch::Shadows), int32_t(shadowedSlices_ - 1)}}}}, part(), {&nothing, 1});
}

void Merge::makeRoomForShadows(size_t lights) {
  size_t slices = std::min((lights + lightsPerSlice - 1) / lightsPerSlice, mostSlices);
  while (slices > 1 &&
         !frame_->scratch->grow(*device_, {DeviceScratch::Shadows}, frame_->width, frame_->height, int32_t(slices)))
    slices /= 2;
}

void Merge::addShadow(size_t light, device::Volumes& volumes, const gpu::Draw& inView, const device::View& view) {
  const size_t slice = light / lightsPerSlice, bit = light % lightsPerSlice;
  gpu::Texture* const shadows = texture(DeviceScratch::Shadows);
  const gpu::Area area = part();
  if (open_ == Layer::None || area.width < 1 || area.height < 1 || !shadows ||
      slice >= size_t(gpu::infoOf(*shadows).slices))
    return volumes.clear();
  // What waits is in the picture then.
  std::vector<gpu::Draw> missing;
  for (const Later& later : waiting_)
    if (later.inShadows && later.draw.depth.write) missing.push_back(later.draw);
  volumes.copyDepths(*frame_, missing);
  gpu::Draw counting = inView;
  counting.scissor = inView.scissor ? common(*inView.scissor, area) : area;
  if (!volumes.count(*frame_, counting, view)) return;
  gpu::Draw draw;
  draw.vertex = &device::screen::vertex, draw.pixel = &device::screen::pixel, draw.count = 3;
  float colour[4] = {};
  colour[bit / 8] = float(1 << bit % 8) / 255;  // each bit comes once, so their sum is exact
  draw.constants[1] = device_->room(sizeof colour);
  if (!draw.constants[1].data) return volumes.forget();
  std::memcpy(draw.constants[1].data, colour, sizeof colour);
  draw.targets.colours[0] = {shadows, int32_t(slice)};
  draw.viewport = area, draw.blend = gpu::Blend::Add;
  volumes.limitToShadow(*frame_, draw);
  device_->draw(draw);
  shadowedSlices_ = std::max(shadowedSlices_, slice + 1);
}

gpu::Area Merge::limits() const {
  const gpu::Area view = common(viewport_, {0, 0, frame_->width, frame_->height});
  return scissor_ ? common(view, *scissor_) : view;
}

gpu::Area Merge::part() const { return common(drawn_, limits()); }

void Merge::merge() {
  const gpu::Area area = part();
  if (area.width < 1 || area.height < 1) return;
  using enum DeviceScratch::Use;
  const bool shadowed = shadowedSlices_ != 0;
  gpu::Draw draw;
  draw.constants = {view_, {}, lights_.block, lights_.aims};
  draw.vertex = &device::screen::vertex, draw.count = 3;
  draw.pixel =
      &shaders::merge[(shadowed ? shaders::Shadowed : 0) | (lights_.correctsGamma ? shaders::CorrectsGamma : 0)];
  const gpu::Texture* const read[shadowsPlace + 1] = {
      frame_->depth.get(), texture(Type), texture(Normals),
      texture(Owns),       nullptr,       shadowed ? texture(Shadows) : nullptr};
  for (size_t i = 0; i < std::size(read); ++i) draw.textures[i].texture = read[i];
  draw.records = table_.records();
  draw.targets.colours[0] = {frame_->colour.get()};
  draw.viewport = viewport_, draw.scissor = area;
  device_->draw(draw);
}

void Merge::forgetSurfaces(bool glass) {
  const gpu::Area area = part();
  if (area.width < 1 || area.height < 1) return;
  // What lies beside a surface differs from it, too.
  const gpu::Area around{area.x - 1, area.y - 1, area.width + 2, area.height + 2};
  antialias_.measure(*frame_, glass, viewport_, common(around, limits()));

  const std::array<uint32_t, 4> nothing{};
  device_->clear({{{{texture(DeviceScratch::Type)}}}}, area, {&nothing, 1});
}

}  // namespace d3d11
