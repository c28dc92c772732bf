// Makes shaders, and the pipelines that draws need of them. Threads may do so at once.
#pragma once

#include <mutex>
#include <unordered_map>

#include "platform/gpu/bindings.h"
#include "platform/gpu/families.h"
#include "platform/gpu/vulkan/core.h"
#include "platform/gpu/vulkan/interface.h"

namespace gpu {

struct Pipeline {
  VkPipeline handle = nullptr;
  uint32_t bindings = 0, wholeTextures = 0, arrayTextures = 0;  // as in Interface, of both shaders
  bool readsVertices = false;                                   // of the draw's own buffer
  explicit operator bool() const { return handle != nullptr; }
};

class Maker {
 public:
  explicit Maker(Core& of) : core_(of) {}
  bool start();
  void end();

  bool prepare(const Shader& shader) { return module(shader) != nullptr; }
  Pipeline make(const DrawFamily& draw);  // without a handle when it cannot be
  void destroy(Pipeline& pipeline) { core_.vk.DestroyPipeline(core_.device, pipeline.handle, nullptr); }
  VkPipelineLayout layout() const { return layout_; }

 private:
  struct Module {
    VkShaderModule handle = nullptr;
    Interface interface;
  };
  Core& core_;
  VkDescriptorSetLayout bindings_ = nullptr;
  VkPipelineLayout layout_ = nullptr;
  std::mutex lock_;  // of these, which stay where they are
  std::unordered_map<const uint32_t*, Module> modules_;

  const Module* module(const Shader& shader);
};

}  // namespace gpu
