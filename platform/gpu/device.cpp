// The layer's device: checks what callers ask for, so that the driver sees only what it can do.

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>
#include <unordered_set>
#include <utility>

#include "base/signals_blocked.h"
#include "platform/gpu/adapters.h"
#include "platform/gpu/recording.h"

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

bool isTarget(const Texture* texture, const Targets& targets) {
  return texture == targets.depth ||
         std::ranges::find(targets.colours, texture, &Target::texture) != targets.colours.end();
}

void copyRows(std::byte* to, size_t toPitch, const std::byte* from, size_t fromPitch, size_t bytes, size_t rows) {
  if (toPitch == bytes && fromPitch == bytes)
    std::memcpy(to, from, bytes * rows);
  else
    for (size_t y = 0; y < rows; ++y) std::memcpy(to + toPitch * y, from + fromPitch * y, bytes);
}

}  // namespace

struct Device::Impl {
  Core core{};
  Rooms rooms{core};
  Textures textures{core};
  Pipelines pipelines{core};
  Queries queries{core};
  Recording recording{core, rooms, textures, pipelines, queries};
  Room back{};  // for reading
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
  void count(const Draw& draw);
  bool submit();
};

bool Device::Impl::start(const Adapter& adapter) {
  const Instance* const vk = instance();
  core.physical = physicalDevice(adapter);
  const std::optional<uint32_t> family = core.physical ? graphicsQueue(core.physical) : std::nullopt;
  if (!family) return false;

  VkPhysicalDeviceFeatures2 offered{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2};
  vk->GetPhysicalDeviceFeatures2(core.physical, &offered);
  VkPhysicalDeviceProperties2 properties{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_PROPERTIES_2};
  vk->GetPhysicalDeviceProperties2(core.physical, &properties);
  vk->GetPhysicalDeviceMemoryProperties(core.physical, &core.memory);
  core.limits = properties.properties.limits;
  core.targetCount = adapter.level >= 11 ? 4 : 1;
  core.depthFormat = adapter.depthBits >= 32 ? VK_FORMAT_D32_SFLOAT_S8_UINT : VK_FORMAT_D24_UNORM_S8_UINT;
  core.mostAnisotropy = offered.features.samplerAnisotropy ? core.limits.maxSamplerAnisotropy : 1;
  core.countsExactly = offered.features.occlusionQueryPrecise;
  core.compilesAhead = !adapter.software;

  VkPhysicalDeviceVulkan13Features v13{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_3_FEATURES,
                                       .robustImageAccess = VK_TRUE,
                                       .synchronization2 = VK_TRUE,
                                       .dynamicRendering = VK_TRUE};
  VkPhysicalDeviceVulkan12Features v12{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_2_FEATURES,
                                       .pNext = &v13,
                                       .hostQueryReset = VK_TRUE,
                                       .timelineSemaphore = VK_TRUE};
  const VkPhysicalDeviceFeatures2 features{
      .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2,
      .pNext = &v12,
      .features = {.robustBufferAccess = VK_TRUE,
                   .independentBlend = core.targetCount > 1,
                   .samplerAnisotropy = offered.features.samplerAnisotropy,
                   .occlusionQueryPrecise = offered.features.occlusionQueryPrecise,
                   .pipelineStatisticsQuery = offered.features.pipelineStatisticsQuery}};
  const float priority = 1;
  const VkDeviceQueueCreateInfo queue{.sType = VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO,
                                      .queueFamilyIndex = *family,
                                      .queueCount = 1,
                                      .pQueuePriorities = &priority};
  const VkDeviceCreateInfo info{.sType = VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO,
                                .pNext = &features,
                                .queueCreateInfoCount = 1,
                                .pQueueCreateInfos = &queue,
                                .enabledExtensionCount = 1,
                                .ppEnabledExtensionNames = &pushDescriptors};
  if (!core.good(vk->CreateDevice(core.physical, &info, nullptr, &core.device)) || !core.vk.load(core.device))
    return false;

  const VkSemaphoreTypeCreateInfo counting{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_TYPE_CREATE_INFO,
                                           .semaphoreType = VK_SEMAPHORE_TYPE_TIMELINE};
  const VkSemaphoreCreateInfo semaphore{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO, .pNext = &counting};
  if (!core.good(core.vk.CreateSemaphore(core.device, &semaphore, nullptr, &core.timeline))) return false;
  rooms.all.push_back(rooms.make(zeroBytes, 0));
  if (!rooms.all[0].data) return false;
  std::memset(rooms.all[0].data, 0, zeroBytes);
  return pipelines.start() &&
         queries.start(timeBits(core.physical, *family), offered.features.pipelineStatisticsQuery) &&
         recording.start(*family);
}

std::unique_ptr<Device> Device::create(const Adapter& adapter) {
  const SignalsBlocked here;  // drivers start threads
  if (!instance()) return nullptr;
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
  const bool works = core.device && core.vk.CmdWriteTimestamp2 && (!core.timeline || core.settle());
  d.textures.end(works);
  if (!works) return;
  for (Room& room : d.rooms.all) d.rooms.drop(room);
  d.rooms.drop(d.back);
  d.pipelines.end();
  d.queries.end();
  d.recording.end();
  core.vk.DestroySemaphore(core.device, core.timeline, nullptr);
  core.vk.DestroyDevice(core.device, nullptr);
}

bool Device::owns(const Texture& texture) const { return impl_->owns(texture); }

TextureRef Device::texture(const TextureInfo& info) {
  Impl& d = *impl_;
  if (d.core.lost() || d.core.provoked.fails(Call::Texture)) return nullptr;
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
  if (!d.owns(to) || to.isDepth() || !to.holds(area, part) || !d.recording.open()) return false;
  const size_t bytes = size_t(area.width) * row(to.info.format).bytes, rows = size_t(area.height);
  const Slice texels = d.rooms.lend(bytes * rows, Until::Flush);
  if (!texels.data) return false;
  copyRows(texels.data, bytes, static_cast<const std::byte*>(pixels), pitch, bytes, rows);
  d.recording.write(to, area, part, texels);
  return true;
}

bool Device::read(Texture& from, const Area& area, void* pixels, size_t pitch, Part part) {
  Impl& d = *impl_;
  if (!d.owns(from) || !from.holds(area, part) || d.core.provoked.fails(Call::Read) || !d.recording.open())
    return false;
  const size_t bytes = size_t(area.width) * row(from.info.format).bytes, rows = size_t(area.height);
  if (d.back.size < bytes * rows) {
    d.rooms.drop(d.back);  // no draw uses it
    if (bytes * rows > UINT32_MAX) return false;
    d.back = d.rooms.make(uint32_t(bytes * rows), VK_MEMORY_PROPERTY_HOST_CACHED_BIT);
    if (!d.back.data) return false;
  }
  d.recording.read(from, area, part, d.back.buffer);
  if (!finish()) return false;
  if (from.isDepth() && d.core.depthFormat == VK_FORMAT_D24_UNORM_S8_UINT) {
    uint32_t* const depths = reinterpret_cast<uint32_t*>(d.back.data);
    for (size_t i = 0; i < bytes * rows / 4; ++i)
      depths[i] = std::bit_cast<uint32_t>(float(double(depths[i] & 0xFFFFFF) / 0xFFFFFF));
  }
  copyRows(static_cast<std::byte*>(pixels), pitch, d.back.data, bytes, bytes, rows);
  return true;
}

bool Device::copy(Texture& to, int32_t x, int32_t y, Texture& from, const Area& area, Part toPart, Part fromPart) {
  Impl& d = *impl_;
  if (&to == &from || !d.owns(to) || !d.owns(from) || to.info.format != from.info.format ||
      !from.holds(area, fromPart) || !to.holds({x, y, area.width, area.height}, toPart) || !d.recording.open())
    return false;
  d.recording.copy(to, x, y, toPart, from, area, fromPart);
  return true;
}

// Whether the device can draw to them.
bool Device::Impl::fits(const Targets& targets) const {
  const auto good = [&](const Target& target, bool depth) {
    const Texture* const t = target.texture;
    return !t || (owns(*t) && t->info.target && t->isDepth() == depth && target.slice >= 0 &&
                  size_t(target.slice) < t->slices.size());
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
  if (!d.fits(targets) || (targets.depth && !targets.depth->holds(area, {})) ||
      (depth && !(*depth >= 0 && *depth <= 1)))
    return false;
  std::array<VkClearAttachment, 5> clears;
  uint32_t count = 0;
  for (uint32_t i = 0; i < targets.colours.size(); ++i) {
    const Texture* const target = targets.colours[i].texture;
    if (!target) continue;
    if (!target->holds(area, {})) return false;
    if (i >= colours.size()) continue;
    clears[count] = {VK_IMAGE_ASPECT_COLOR_BIT, i, {}};
    std::ranges::copy(colours[i], clears[count++].clearValue.color.uint32);
  }
  if (targets.depth && (depth || stencil))
    clears[count++] = {VkImageAspectFlags(depth ? VK_IMAGE_ASPECT_DEPTH_BIT : 0) |
                           VkImageAspectFlags(stencil ? VK_IMAGE_ASPECT_STENCIL_BIT : 0),
                       0,
                       {.depthStencil = {depth.value_or(0), stencil.value_or(uint8_t(0))}}};
  if (!d.recording.open()) return false;
  if (count) d.recording.clear(targets, area, {clears.data(), count});
  return true;
}

// Whether all that the draw names is there.
bool Device::Impl::isReady(const Draw& draw, const Pipeline& pipeline) const {
  const Area& v = draw.viewport;
  const auto inBounds = [&](int32_t from, int32_t length, uint32_t most) {
    return length > 0 && uint32_t(length) <= most && float(from) >= core.limits.viewportBoundsRange[0] &&
           float(from) + float(length) <= core.limits.viewportBoundsRange[1];
  };
  if (!inBounds(v.x, v.width, core.limits.maxViewportDimensions[0]) ||
      !inBounds(v.y, v.height, core.limits.maxViewportDimensions[1]))
    return false;
  if (!isBound(draw.vertices) || !isBound(draw.indices) || !isBound(draw.records, core.limits.maxStorageBufferRange) ||
      !std::ranges::all_of(draw.constants,
                           [&](const Slice& s) { return isBound(s, core.limits.maxUniformBufferRange); }))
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
  if (!pipeline || !d.isReady(draw, *pipeline) || !d.recording.open() || !d.recording.draw(draw, *pipeline)) {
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

bool Device::prepare(const Shader& shader) { return !impl_->core.lost() && impl_->pipelines.prepare(shader); }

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
std::optional<double> Device::milliseconds(uint32_t from, uint32_t to) { return impl_->queries.milliseconds(from, to); }
bool Device::startWork() { return impl_->recording.open() && impl_->recording.countWork(true); }
void Device::endWork() {
  if (impl_->recording.open()) impl_->recording.countWork(false);
}
std::optional<Work> Device::work() { return impl_->queries.work(); }

Loss Device::loss() const {
  impl_->core.lost();
  return impl_->core.loss;
}

void Device::lose(Loss reason) { impl_->core.loss = reason; }
void Device::fail(Call call, int32_t after, std::string_view shader) {
  impl_->core.provoked.failures[size_t(call)] = {after, std::string(shader)};
}
void Device::limitMemory(uint64_t bytes) { impl_->core.provoked.memoryLimit = bytes; }
void Device::stallQueries(bool on) { impl_->core.provoked.stalledQueries = on; }
void Device::patternMemory(bool on) { impl_->core.provoked.patternedMemory = on; }

}  // namespace gpu
