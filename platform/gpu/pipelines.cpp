#include "platform/gpu/pipelines.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "base/restore.h"
#include "base/wait.h"

namespace gpu {
namespace {

DrawFamily familyOf(const Draw& draw) {
  DrawFamily family{.vertex = *draw.vertex,
                    .pixel = draw.pixel ? *draw.pixel : Shader(),
                    .layout = draw.layout,
                    .depth = draw.targets.depth != nullptr,
                    .blend = draw.blend};
  for (size_t i = 0; i < family.colours.size(); ++i)
    if (const Texture* target = draw.targets.colours[i].texture) family.colours[i] = target->info.format;
  return family;
}

PipelineKey keyOf(const DrawFamily& f) {
  return {.vertex = f.vertex.code.data(),
          .pixel = f.pixel.code.data(),
          .layout = f.layout,
          .vertexVariant = f.vertex.variant,
          .pixelVariant = f.pixel.variant,
          .colours = f.colours,
          .blend = f.blend,
          .hasDepth = f.depth,
          .zero = {}};
}

}  // namespace

void Pipelines::end() {
  for (auto& [key, made] : made_) maker_.destroy(made.pipeline);
  maker_.end();
}

bool Pipelines::isRefused(const Shader& shader) {
  return !shader.code.empty() && core_.provoked.fails(Call::Shader, shader.name);
}

std::pair<Pipelines::Made&, bool> Pipelines::placeOf(const PipelineKey& key) {
  const std::lock_guard hold(lock_);
  const auto [at, isNew] = made_.try_emplace(key);
  return {at->second, isNew};
}

bool Pipelines::make(Made& made, const DrawFamily& family) {
  int before = Made::Missing;
  if (!made.state.compare_exchange_strong(before, Made::UnderWay)) return false;
  const AtExit over([&] {
    made.state = made.pipeline ? Made::Ready : Made::Missing;
    wakeAll(made.state);
  });
  made.pipeline = maker_.make(family);
  return true;
}

void Pipelines::prepareLater(std::vector<DrawFamily> families) {
  core_.background.stop();
  later_.clear(), next_ = soon_ = soonEnd_ = 0;
  for (const DrawFamily& family : families) {
    Made& made = placeOf(keyOf(family)).first;
    later_.push_back({family, &made});
    if (!made.after) made.after = later_.size();
  }
  if (!core_.compilesAhead) return;
  constexpr unsigned most = 4;
  threads_ = std::clamp(std::thread::hardware_concurrency() / 2, 1u, most);
  core_.background.start(threads_, [this] { return makeNext(next_, later_.size()); });
  hurry(0);
}

bool Pipelines::makeNext(size_t& next, const size_t& end) {
  Later* now = nullptr;
  {
    const std::lock_guard hold(lock_);
    while (!now && next < end) {
      Later& later = later_[next++];
      if (!std::exchange(later.begun, true)) now = &later;
    }
  }
  if (now) make(*now->made, now->family);
  return now != nullptr;
}

void Pipelines::hurry(size_t from) {
  constexpr size_t many = 12;
  {
    const std::lock_guard hold(lock_);
    soon_ = from, soonEnd_ = std::min(soon_ + many, later_.size());
  }
  core_.background.add(threads_, [this] { return makeNext(soon_, soonEnd_); });
}

const Pipeline* Pipelines::find(const Draw& draw) {
  const DrawFamily family = familyOf(draw);
  const PipelineKey key = keyOf(family);
  if (last_ && key == lastKey_) return last_;
  const auto [found, isNew] = placeOf(key);
  unforeseen_ += isNew;
  if (found.state != Made::Ready) {
    const bool refused[] = {isRefused(family.vertex), isRefused(family.pixel)};
    if (refused[0] || refused[1]) return nullptr;
    if (found.after && core_.compilesAhead) hurry(found.after);
    while (!make(found, family) && found.state != Made::Ready) waitWhile(found.state, Made::UnderWay);
    if (found.state != Made::Ready) return nullptr;
  }
  lastKey_ = key;
  return last_ = &found.pipeline;
}

}  // namespace gpu
