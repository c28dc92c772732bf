#include "platform/gpu/vulkan/queries.h"

#include <bit>
#include <numeric>

namespace gpu {
namespace {

constexpr uint32_t sampleCount = 1 << 16, timeCount = 1024, workCount = 1024;
constexpr uint32_t workBits = (1 << 11) - 1;  // in the order of Work

}  // namespace

bool Queries::start() {
  const auto make = [&](VkQueryType type, uint32_t count, VkQueryPool& pool, uint32_t statistics = 0) {
    const VkQueryPoolCreateInfo info{.sType = VK_STRUCTURE_TYPE_QUERY_POOL_CREATE_INFO,
                                     .queryType = type,
                                     .queryCount = count,
                                     .pipelineStatistics = statistics};
    return core_.good(core_.vk.CreateQueryPool(core_.device, &info, nullptr, &pool));
  };
  timeUntil_.resize(timeCount);
  slots_->free.resize(sampleCount), slots_->left.reserve(sampleCount);
  std::iota(slots_->free.rbegin(), slots_->free.rend(), 0u);
  return make(VK_QUERY_TYPE_OCCLUSION, sampleCount, samplePool_) &&
         (!core_.timeBits || make(VK_QUERY_TYPE_TIMESTAMP, timeCount, timePool_)) &&
         (!core_.countsWork || make(VK_QUERY_TYPE_PIPELINE_STATISTICS, workCount, workPool_, workBits));
}

void Queries::end() {
  for (VkQueryPool pool : {samplePool_, timePool_, workPool_}) core_.vk.DestroyQueryPool(core_.device, pool, nullptr);
}

template <class T>
bool Queries::read(VkQueryPool pool, uint32_t slot, uint64_t until, T& result) {
  return !core_.lost() && !core_.provoked.stalledQueries && core_.isThrough(until) &&
         core_.vk.GetQueryPoolResults(core_.device, pool, slot, 1, sizeof result, &result, sizeof result,
                                      VK_QUERY_RESULT_64_BIT) == VK_SUCCESS;
}

bool Queries::begin(VkCommandBuffer commands, Samples& counted) {
  if (openSlot_ && !counted.slots.empty() && counted.slots.back() == *openSlot_) return true;
  endSamples(commands);
  if (slots_->free.empty())
    std::erase_if(slots_->left, [&](auto& left) {
      if (!core_.isThrough(left.first)) return false;
      slots_->free.push_back(left.second);
      return true;
    });
  if (slots_->free.empty()) return false;
  const uint32_t slot = slots_->free.back();
  counted.slots.push_back(slot);
  slots_->free.pop_back();
  core_.vk.ResetQueryPool(core_.device, samplePool_, slot, 1);
  core_.vk.CmdBeginQuery(commands, samplePool_, slot, core_.countsExactly ? VK_QUERY_CONTROL_PRECISE_BIT : 0);
  counted.until = core_.current();
  openSlot_ = slot;
  return true;
}

void Queries::endSamples(VkCommandBuffer commands) {
  if (openSlot_) core_.vk.CmdEndQuery(commands, samplePool_, *openSlot_);
  openSlot_.reset();
}

std::optional<uint64_t> Queries::count(const Samples& counted) {
  uint64_t sum = 0, value = 0;
  for (uint32_t slot : counted.slots) {
    if (!read(samplePool_, slot, counted.until, value)) return std::nullopt;
    sum += value;
  }
  return sum;
}

uint32_t Queries::mark(VkCommandBuffer commands) {
  const uint32_t slot = nextTime_++ % timeCount;
  timeUntil_[slot] = core_.current();
  if (!timePool_) return slot;
  core_.vk.CmdResetQueryPool(commands, timePool_, slot, 1);
  core_.vk.CmdWriteTimestamp2(commands, VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT, timePool_, slot);
  return slot;
}

std::optional<double> Queries::milliseconds(uint32_t from, uint32_t to, Device::Told& told) {
  const auto time = [&](uint32_t mark, uint64_t& value) {
    return timePool_ && mark < timeCount && read(timePool_, mark, timeUntil_[mark], value);
  };
  uint64_t start = 0, end = 0;
  told = {time(from, start), time(to, end)};
  told.rate = told.to;  // it is always the same
  if (!told.from || !told.to) return std::nullopt;
  const uint64_t kept = core_.timeBits < 64 ? (uint64_t(1) << core_.timeBits) - 1 : ~uint64_t(0);
  return double((end - start) & kept) * double(core_.offers.timestampPeriod) / 1e6;
}

bool Queries::startWork() {
  workCount_ = 0;
  counting_ = workPool_ != nullptr;
  return counting_;
}

void Queries::beginWork(VkCommandBuffer commands) {
  if (!counting_ || workCount_ == workCount) return;
  core_.vk.CmdResetQueryPool(commands, workPool_, workCount_, 1);
  core_.vk.CmdBeginQuery(commands, workPool_, workCount_, 0);
  workOpen_ = true;
}

void Queries::finishWork(VkCommandBuffer commands) {
  if (!workOpen_) return;
  core_.vk.CmdEndQuery(commands, workPool_, workCount_++);
  workUntil_ = core_.current();
  workOpen_ = false;
}

std::optional<Work> Queries::work() {
  if (!workCount_ || workCount_ == workCount) return std::nullopt;
  std::array<uint64_t, sizeof(Work) / sizeof(uint64_t)> sum{}, one{};
  for (uint32_t slot = 0; slot < workCount_; ++slot) {
    if (!read(workPool_, slot, workUntil_, one)) return std::nullopt;
    for (size_t i = 0; i < sum.size(); ++i) sum[i] += one[i];
  }
  return std::bit_cast<Work>(sum);
}

}  // namespace gpu
