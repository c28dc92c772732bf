// The layer's device: checks what callers ask for, so that the driver sees only what it can do.

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>
#include <unordered_set>
#include <utility>

#include "base/signals_blocked.h"
#include "platform/gpu/recording.h"  // of Vulkan or Direct3D, as the build chooses

namespace gpu {
namespace {

std::function<void(Device&)>& createCall() {
  static std::function<void(Device&)>& call = *new std::function<void(Device&)>;
  return call;
}

// A process may end while the GPU still draws: then the driver's libraries would go under its hands.
struct Living {
  std::mutex lock;
  std::unordered_set<Core*> cores;

  static Living& all() {
    alignas(Living) static std::byte place[sizeof(Living)];  // devices end whatever memory is left
    static Living& one = *new (place) Living;
    return one;
  }
  void add(Core& core) {
    const std::lock_guard hold(lock);
    cores.insert(&core);
  }
  void remove(Core& core) {
    const std::lock_guard hold(lock);
    cores.erase(&core);
  }
  // What is registered last ends first: so call it when the driver has drawn, and has all its libraries.
  static void waitAtExit() {
    static const int registered = std::atexit([] {
      {
        const std::lock_guard hold(all().lock);
        for (Core* core : all().cores) core->settle();
      }
      leaveDriver();
    });
    (void)registered;
  }
};

bool isInside(const Area& area, int32_t width, int32_t height) {
  const auto fits = [](int32_t from, int32_t length, int32_t size) {
    return from >= 0 && length > 0 && int64_t(from) + length <= size;
  };
  return fits(area.x, area.width, width) && fits(area.y, area.height, height);
}
bool holds(const Texture& texture, const Area& area, Part part) {
  const TextureInfo& info = texture.info;
  return part.level >= 0 && part.level < info.levels && part.slice >= 0 && part.slice < std::max(info.slices, 1) &&
         isInside(area, std::max(info.width >> part.level, 1), std::max(info.height >> part.level, 1));
}
bool canBe(const TextureInfo& info, const Limits& limits) {
  const int32_t longer = std::max(info.width, info.height);
  return info.format != Format::None && info.format != Format::RGB32F && info.width > 0 && info.height > 0 &&
         longer <= limits.texture && info.levels > 0 && info.levels <= int32_t(std::bit_width(uint32_t(longer))) &&
         info.slices >= 0 && info.slices <= limits.slices && (info.format != Format::DepthStencil || info.target);
}

Area allOf(const Texture& texture) { return {0, 0, texture.info.width, texture.info.height}; }

bool isPicture(const TextureInfo& info) { return info.format == Format::BGRA8 && info.levels == 1 && !info.slices; }
// As a picture holds it.
uint32_t texelOf(const std::array<uint32_t, 4>& colour) {
  uint32_t texel = 0;
  for (int i = 0; i < 4; ++i) {
    const float light = std::clamp(std::bit_cast<float>(colour[size_t(i)]), 0.0f, 1.0f);
    texel |= uint32_t(light * 255 + 0.5f) << (i < 3 ? 16 - 8 * i : 24);
  }
  return texel;
}

bool isTarget(const Texture* texture, const Targets& targets) {
  return texture == targets.depth ||
         std::ranges::find(targets.colours, texture, &Target::texture) != targets.colours.end();
}

}  // namespace

const TextureInfo& infoOf(const Texture& texture) { return texture.info; }

struct Device::Impl {
  Core core{};
  Rooms rooms{core};
  Textures textures{core};
  Pipelines pipelines{core};
  Queries queries{core};
  Recording recording{core, rooms, textures, pipelines, queries};
  Totals totals{};
  uint64_t handedOver = 0;  // of its triangles
  uint64_t waitingPixels = 0;
  uint32_t portion = 30000;
  bool hasDrawn = false;

  static Impl& of(const Device& device) { return *device.impl_; }
  bool start(const Adapter& adapter);
  bool owns(const Texture& texture) const { return texture.owner == &textures; }
  bool fits(const Targets& targets) const;
  bool isBound(const Slice& slice, size_t most = ~size_t(0)) const {
    return !slice.size || (slice.size <= most && rooms.isLent(slice));
  }
  bool isReady(const Draw& draw, const Pipeline& pipeline) const;
  bool texturesFit(const Draw& draw, const Pipeline& pipeline) const;
  void clearNow(const Targets& targets);
  void clearNow(const Texture* texture, const Targets& among = {});
  void count(const Draw& draw);
  bool submit();
};

bool Device::Impl::start(const Adapter& adapter) {
  return core.start(adapter) && rooms.start() && pipelines.start() && queries.start() && recording.start();
}

std::unique_ptr<Device> Device::create(const Adapter& adapter) {
  const SignalsBlocked here;  // drivers start threads
  std::unique_ptr<Device> made(new Device(std::make_unique<Impl>()));
  if (!made->impl_->start(adapter)) return nullptr;
  Living::all().add(made->impl_->core);
  if (createCall()) createCall()(*made);
  return made->loss() == Loss::None ? std::move(made) : nullptr;
}

void onCreate(std::function<void(Device&)> call) { createCall() = std::move(call); }

Device::Device(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}

Device::~Device() {
  Impl& d = *impl_;
  Core& core = d.core;
  Living::all().remove(core);
  const bool works = core.works() && core.settle();
  d.textures.end(works);
  if (!works) return;
  d.recording.end();
  d.rooms.end();
  d.pipelines.end();
  d.queries.end();
  core.end();
}

bool Device::owns(const Texture& texture) const { return impl_->owns(texture); }

TextureRef Device::texture(const TextureInfo& info) {
  Impl& d = *impl_;
  d.core.failure = 0;
  if (d.core.lost() || !canBe(info, d.core.limits) || d.core.provoked.fails(Call::Texture)) return nullptr;
  TextureRef made = d.textures.make(info);
  if (made && d.core.provoked.patternedMemory && d.recording.open()) d.recording.fill(*made);
  return made;
}

Slice Device::room(size_t bytes, Until until) {
  Impl& d = *impl_;
  if (d.core.lost()) return {};
  const Slice lent = d.core.provoked.fails(Call::Memory) ? Slice() : d.rooms.lend(bytes, until);
  d.totals.refusals += !lent.data;
  return lent;
}

bool Device::write(Texture& to, const Area& area, const void* pixels, size_t pitch, Part part) {
  Impl& d = *impl_;
  if (!d.owns(to) || to.isDepth() || !holds(to, area, part) || !d.recording.open()) return false;
  d.clearNow(&to);
  return d.recording.write(to, area, part, pixels, pitch);
}

bool Device::read(Texture& from, const Area& area, void* pixels, size_t pitch, Part part) {
  Impl& d = *impl_;
  if (!d.owns(from) || !holds(from, area, part) || d.core.lost() || d.core.provoked.fails(Call::Read)) return false;
  if (from.clearing && !from.isDepth()) {  // a picture without anything, such as most tiles of a large page
    for (int32_t y = 0; y < area.height; ++y)
      std::fill_n(reinterpret_cast<uint32_t*>(static_cast<std::byte*>(pixels) + size_t(y) * pitch), area.width,
                  texelOf(from.clearing->colour));
    return true;
  }
  if (!d.recording.open()) return false;
  d.clearNow(&from);
  if (!d.recording.read(from, area, part) || !d.submit() || !d.recording.fetch(pixels, pitch)) return false;
  if (d.hasDrawn) Living::waitAtExit();
  return true;
}

bool Device::copy(Texture& to, int32_t x, int32_t y, Texture& from, const Area& area, Part toPart, Part fromPart) {
  Impl& d = *impl_;
  if (&to == &from || !d.owns(to) || !d.owns(from) || to.info.format != from.info.format ||
      !holds(from, area, fromPart) || !holds(to, {x, y, area.width, area.height}, toPart) || !d.recording.open())
    return false;
  d.clearNow(&from), d.clearNow(&to);
  d.recording.copy(to, x, y, toPart, from, area, fromPart);
  return true;
}

bool Device::present(Texture& texture, const Area& picture, uintptr_t window, bool waits) {
  Impl& d = *impl_;
  if (!d.owns(texture) || !holds(texture, picture, {}) || !d.recording.open()) return false;
  d.clearNow(&texture);
  return d.recording.present(texture, picture, window, waits) && d.submit();
}

void Device::forget(uintptr_t window) { impl_->recording.forget(window); }

// Whether the device can draw to them.
bool Device::Impl::fits(const Targets& targets) const {
  const Texture* one = targets.depth;
  const auto good = [&](const Target& target, bool depth) {
    const Texture* const t = target.texture;
    if (!t) return true;
    if (!one) one = t;
    return owns(*t) && t->info.target && t->isDepth() == depth && target.slice >= 0 &&
           size_t(target.slice) < t->slices.size() && allOf(*t) == allOf(*one);
  };
  size_t count = targets.depth != nullptr;
  for (size_t i = 0; i < targets.colours.size(); ++i) {
    if (!good(targets.colours[i], false) || (targets.colours[i].texture && i >= core.targetCount)) return false;
    count += targets.colours[i].texture != nullptr;
  }
  return count && good({targets.depth, 0}, true);
}

bool Device::clear(const Targets& targets, const Area& area, std::span<const std::array<uint32_t, 4>> colours,
                   std::optional<float> depth, std::optional<uint8_t> stencil) {
  Impl& d = *impl_;
  if (!d.fits(targets) || (targets.depth && !holds(*targets.depth, area, {})) ||
      (depth && !(*depth >= 0 && *depth <= 1)))
    return false;
  for (const Target& target : targets.colours)
    if (target.texture && !holds(*target.texture, area, {})) return false;
  if (d.core.lost()) return false;
  // All of a picture, and of depths, waits for the GPU's next work with it. Nobody asks the depths behind an empty
  // view.
  Texture* const picture = colours.size() == 1 ? targets.colours[0].texture : nullptr;
  if (picture && isPicture(picture->info) && area == allOf(*picture))
    picture->clearing = {.colour = colours[0]}, colours = {};
  if (targets.depth && depth && stencil && area == allOf(*targets.depth))
    targets.depth->clearing = {.depth = *depth, .stencil = *stencil}, depth.reset(), stencil.reset();
  if (colours.empty() && !depth && !stencil) return true;
  if (!d.recording.open()) return false;
  d.clearNow(targets);
  return d.recording.clear(targets, area, colours, depth, stencil);
}

// What waits. With `among`, the targets of a draw, the driver need not change them.
void Device::Impl::clearNow(const Texture* texture, const Targets& among) {
  if (!texture || !texture->clearing || !owns(*texture)) return;
  Texture* const to = const_cast<Texture*>(texture);
  const Clearing now = *std::exchange(to->clearing, std::nullopt);
  const Area all = allOf(*to);
  if (to->isDepth())
    recording.clear(among.depth == to ? among : Targets{{}, to}, all, {}, now.depth, now.stencil);
  else
    recording.clear(among.colours[0].texture == to ? among : Targets{{{{to}}}}, all, {&now.colour, 1}, {}, {});
}
void Device::Impl::clearNow(const Targets& targets) {
  for (const Target& target : targets.colours) clearNow(target.texture, targets);
  clearNow(targets.depth, targets);
}

// Whether all that the draw names is there.
bool Device::Impl::isReady(const Draw& draw, const Pipeline& pipeline) const {
  const Area& v = draw.viewport;
  const Limits& limits = core.limits;
  const auto inBounds = [&](int32_t from, int32_t length, uint32_t most) {
    return length > 0 && uint32_t(length) <= most && float(from) >= limits.viewportFrom &&
           float(from) + float(length) <= limits.viewportTo;
  };
  if (!inBounds(v.x, v.width, limits.viewportWidth) || !inBounds(v.y, v.height, limits.viewportHeight)) return false;
  if (!isBound(draw.vertices) || !isBound(draw.indices) || !isBound(draw.records, limits.records) ||
      !std::ranges::all_of(draw.constants, [&](const Slice& s) { return isBound(s, limits.constants); }))
    return false;
  if (draw.indices.size && uint64_t(draw.count) * sizeof(uint16_t) > draw.indices.size) return false;
  if (pipeline.readsVertices &&
      (!draw.vertices.size || (!draw.indices.size && uint64_t(draw.count) * draw.layout->stride > draw.vertices.size)))
    return false;
  return texturesFit(draw, pipeline);
}

bool Device::Impl::texturesFit(const Draw& draw, const Pipeline& pipeline) const {
  for (uint32_t i = 0; i < textureCount; ++i) {
    const Texture* const texture = draw.textures[i].texture;
    const uint32_t binding = textureBinding + i;
    if (!texture || !(pipeline.bindings >> binding & 1)) continue;
    if (!owns(*texture) || isTarget(texture, draw.targets) ||
        row(texture->info.format).whole != bool(pipeline.wholeTextures >> binding & 1) ||
        (texture->info.slices > 0) != bool(pipeline.arrayTextures >> binding & 1))
      return false;
  }
  return true;
}

bool Device::draw(const Draw& draw) {
  Impl& d = *impl_;
  if (d.core.lost() || !draw.vertex || !d.fits(draw.targets)) return false;
  if (!draw.count) return true;
  const Pipeline* const pipeline = d.pipelines.find(draw);
  const auto paint = [&] {
    for (const Bound& bound : draw.textures) d.clearNow(bound.texture);
    d.clearNow(draw.targets);
    return d.recording.draw(draw, *pipeline);
  };
  if (!pipeline || !d.isReady(draw, *pipeline) || !d.recording.open() || !paint()) {
    d.totals.refusals += draw.viewport.width > 0 && draw.viewport.height > 0;
    return false;
  }
  d.count(draw);
  d.hasDrawn = true;
  return true;
}

void Device::Impl::count(const Draw& draw) {
  for (Drawn* drawn : {&totals.all, draw.samples ? &totals.sampled : nullptr}) {
    if (!drawn) continue;
    ++drawn->draws;
    drawn->primitives += draw.count / 3;
    // Lines have their corners in records.
    drawn->vertexBytes += draw.layout ? draw.vertices.size : draw.indices.size ? draw.records.size : 0;
    drawn->indexBytes += draw.indices.size;
  }
  totals.screens += !draw.layout && draw.count == 3;
  waitingPixels += draw.pixels;
}

Totals Device::totals() const {
  Totals now = impl_->totals;
  now.flushes = impl_->core.submitted;
  return now;
}

bool Device::prepare(const Shader& shader) {
  impl_->core.failure = 0;
  return !impl_->core.lost() && impl_->pipelines.prepare(shader);
}

// Drivers make some of it only when they draw: so the draw is made, with a corner of zeros and nothing to be seen.
bool Device::prepare(const Draw& draw) {
  Impl& d = *impl_;
  if (d.core.lost() || !draw.vertex || !d.fits(draw.targets)) return false;
  Draw unseen = draw;
  unseen.vertices = unseen.indices = unseen.records = {};
  unseen.constants = {};
  unseen.count = 3;
  unseen.viewport = {0, 0, 1, 1};
  unseen.scissor = Area();
  unseen.samples = nullptr;
  const Pipeline* const pipeline = d.pipelines.find(draw);
  if (!pipeline || !d.texturesFit(unseen, *pipeline) || !d.recording.open() || !d.recording.draw(unseen, *pipeline))
    return false;
  // The others may wait. With the first one the driver loads what has to stay until it has done all of them.
  return std::exchange(d.hasDrawn, true) || finish();
}

void prepareLater(Device& device, std::vector<DrawFamily> families) {
  Device::Impl& d = Device::Impl::of(device);
  if (d.core.lost()) return;
  Living::waitAtExit();  // for the driver
  d.pipelines.prepareLater(std::move(families));
}

uint64_t unforeseenFamilies(const Device& device) { return Device::Impl::of(device).pipelines.unforeseen(); }

bool Device::Impl::submit() {
  handedOver = totals.all.primitives, waitingPixels = 0;
  if (recording.submit()) return true;
  totals.refusals += !core.lost();
  return false;
}

void Device::flush() { impl_->submit(); }
void Device::flushPortion() {
  const uint64_t triangles = impl_->totals.all.primitives - impl_->handedOver;
  if (triangles >= impl_->portion || impl_->waitingPixels >= portionPixels()) flush();
}
void Device::setPortion(uint32_t triangles) { impl_->portion = triangles; }
uint32_t Device::portion() const { return impl_->portion; }
// A weak GPU fills a thousand pixels in the time of a triangle.
uint64_t Device::portionPixels() const { return 1000 * uint64_t(impl_->portion); }

void Device::endFrame() {
  flush();
  if (!impl_->core.lost()) impl_->rooms.frameEnded();
}

bool Device::finish() {
  if (!impl_->submit() || !impl_->core.wait(impl_->core.submitted)) return false;
  if (impl_->hasDrawn) Living::waitAtExit();
  return true;
}

std::shared_ptr<Samples> Device::samples() { return impl_->queries.samples(); }
std::optional<uint64_t> Device::count(const Samples& samples) { return impl_->queries.count(samples); }
uint32_t Device::mark() { return impl_->recording.open() ? impl_->recording.mark() : 0; }
std::optional<double> Device::milliseconds(uint32_t from, uint32_t to, Told* told) {
  Told now;
  const std::optional<double> time = impl_->queries.milliseconds(from, to, now);
  if (told) *told = now;
  return time;
}
bool Device::startWork() { return impl_->recording.open() && impl_->recording.countWork(true); }
void Device::endWork() {
  if (impl_->recording.open()) impl_->recording.countWork(false);
}
std::optional<Work> Device::work() { return impl_->queries.work(); }

Loss Device::loss() const {
  impl_->core.lost();
  return impl_->core.loss;
}

int32_t Device::failure() const { return impl_->core.failure; }

void Device::lose(Loss reason) { impl_->core.loss = reason; }
void Device::fail(Call call, int32_t after, std::string_view shader) {
  impl_->core.provoked.failures[size_t(call)] = {after, std::string(shader)};
}
void Device::limitMemory(uint64_t bytes) { impl_->core.provoked.memoryLimit = bytes; }
void Device::stallQueries(bool on) { impl_->core.provoked.stalledQueries = on; }
void Device::patternMemory(bool on) { impl_->core.provoked.patternedMemory = on; }

}  // namespace gpu
