// What the GPU counts: pixels, time, and its work.
#pragma once

#include "platform/gpu/vulkan/core.h"

namespace gpu {

struct SampleSlots {
  std::vector<uint32_t> free;
  std::vector<std::pair<uint64_t, uint32_t>> left;  // with the last submission that uses them
};

class Samples {
 public:
  std::shared_ptr<SampleSlots> pool;
  std::vector<uint32_t> slots;
  uint64_t until = 0;  // the last submission that counts

  explicit Samples(std::shared_ptr<SampleSlots> of) : pool(std::move(of)) {}
  Samples(const Samples&) = delete;
  Samples& operator=(const Samples&) = delete;
  ~Samples() {
    for (uint32_t slot : slots) pool->left.emplace_back(until, slot);
  }
};

class Queries {
 public:
  explicit Queries(Core& of) : core_(of) {}
  bool start();
  void end();

  std::shared_ptr<Samples> samples() const { return std::make_shared<Samples>(slots_); }
  // While draws are recorded; false when too many are counted at once.
  bool begin(VkCommandBuffer commands, Samples& counted);
  void endSamples(VkCommandBuffer commands);
  std::optional<uint64_t> count(const Samples& counted);

  uint32_t mark(VkCommandBuffer commands);
  std::optional<double> milliseconds(uint32_t from, uint32_t to, Device::Told& told);

  bool startWork();
  void endWork() { counting_ = false; }
  // Of each command buffer, outside of rendering.
  void beginWork(VkCommandBuffer commands);
  void finishWork(VkCommandBuffer commands);
  std::optional<Work> work();

 private:
  Core& core_;
  VkQueryPool samplePool_ = nullptr, timePool_ = nullptr, workPool_ = nullptr;
  std::shared_ptr<SampleSlots> slots_ = std::make_shared<SampleSlots>();
  std::optional<uint32_t> openSlot_;

  std::vector<uint64_t> timeUntil_;
  uint32_t nextTime_ = 0;

  bool counting_ = false, workOpen_ = false;
  uint32_t workCount_ = 0;
  uint64_t workUntil_ = 0;

  template <class T>
  bool read(VkQueryPool pool, uint32_t slot, uint64_t until, T& result);
};

}  // namespace gpu
