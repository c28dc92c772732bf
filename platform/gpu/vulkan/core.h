// What all files of a device share: Vulkan's calls, its limits, how far the GPU is, and why the device is lost.
#pragma once

#include <atomic>

#include "platform/gpu/background.h"
#include "platform/gpu/limits.h"
#include "platform/gpu/provoked.h"
#include "platform/gpu/vulkan/vulkan.h"

namespace gpu {

struct Core {
  Calls vk;
  VkPhysicalDevice physical = nullptr;
  VkDevice device = nullptr;
  VkPhysicalDeviceLimits offers{};
  Limits limits;
  VkPhysicalDeviceMemoryProperties memory{};
  VkFormat depthFormat = VK_FORMAT_D32_SFLOAT_S8_UINT;
  uint32_t targetCount = 4;
  float mostAnisotropy = 1;
  uint32_t queueFamily = 0, timeBits = 0;  // 0 bits: it tells no times
  bool countsExactly = false;              // the pixels that passed
  bool countsWork = false;
  bool compilesAhead = true;  // a driver that is a program waits for the first draw, and keeps megabytes for each kind

  VkSemaphore timeline = nullptr;  // counts the submissions that are through
  uint64_t submitted = 0, through = 0;
  bool recording = false;  // the next submission has begun

  Loss loss = Loss::None;
  std::atomic<int32_t> failure = 0;  // what Vulkan said of the last call that failed
  bool stuck = false;                // the GPU answers no more: waiting for it could last for ever
  const uint32_t born = forks();
  Provoked provoked;
  uint64_t memoryUsed = 0;  // by textures and lent memory
  Background background;    // makes what will be drawn with

  bool start(const Adapter& adapter);
  void end();
  // Whether the driver has given all calls.
  bool works() const { return device && vk.CmdWriteTimestamp2; }

  // Whether so much more may be used.
  bool allows(uint64_t bytes) const { return memoryUsed + bytes <= provoked.memoryLimit; }

  bool inherited() const { return born != forks(); }  // by a child process, where its driver does not work
  bool lost();
  // Notes a loss. Too little memory is none.
  bool good(VkResult result);
  // The last one that may use what is used now.
  uint64_t current() const { return submitted + recording; }
  bool isThrough(uint64_t submission);
  // False when the device is lost by then.
  bool wait(uint64_t submission);
  // Waits for all, also on a lost device. False when nothing may be destroyed any more.
  bool settle();

  struct Memory {
    VkDeviceMemory handle = nullptr;  // null when there is none left
    uint32_t type = 0;
  };
  // Of a type with all flags where there is one, else with those needed.
  Memory allocate(VkDeviceSize size, uint32_t types, VkMemoryPropertyFlags needed, VkMemoryPropertyFlags wanted);
};

}  // namespace gpu
