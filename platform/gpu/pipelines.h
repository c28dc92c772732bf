// Shaders, and the pipelines that draws need of them.
#pragma once

#include <atomic>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "platform/gpu/core.h"
#include "platform/gpu/families.h"
#include "platform/gpu/interface.h"

namespace gpu {

inline constexpr uint32_t constantCount = 5, recordBinding = 5, textureBinding = 6, textureCount = 16,
                          bindingCount = textureBinding + textureCount;

// What distinguishes pipelines; all else of a draw is set with it.
struct PipelineKey {
  const uint32_t *vertex, *pixel;
  const Layout* layout;
  uint32_t vertexVariant, pixelVariant;
  std::array<Format, 4> colours;
  Blend blend;
  bool hasDepth;
  std::array<uint8_t, 2> zero;
  bool operator==(const PipelineKey&) const = default;
};
static_assert(std::has_unique_object_representations_v<PipelineKey>);

struct Pipeline {
  VkPipeline handle = nullptr;
  uint32_t bindings = 0, wholeTextures = 0, arrayTextures = 0;  // as in Interface, of both shaders
  bool readsVertices = false;                                   // of the draw's own buffer
};

class Pipelines {
 public:
  explicit Pipelines(Core& of) : core_(of) {}
  bool start();
  void end();

  bool prepare(const Shader& shader);
  const Pipeline* find(const Draw& draw);  // made when it is new; null when it cannot be
  void prepareLater(std::vector<DrawFamily> families);
  uint64_t unforeseen() const { return unforeseen_; }
  VkPipelineLayout layout() const { return layout_; }

 private:
  struct Module {
    VkShaderModule handle = nullptr;
    Interface interface;
  };
  struct Hash {
    size_t operator()(const PipelineKey& key) const {
      return std::hash<std::string_view>()({reinterpret_cast<const char*>(&key), sizeof key});
    }
  };
  // Made by the first who needs it, in the background or for a draw; others wait.
  struct Made {
    enum : int { Missing, UnderWay, Ready };
    std::atomic<int> state = Missing;
    Pipeline pipeline;
    size_t after = 0;  // where those begin that are named after it
  };
  struct Later {
    DrawFamily family;
    Made* made;
    bool begun = false;
  };
  Core& core_;
  VkDescriptorSetLayout bindings_ = nullptr;
  VkPipelineLayout layout_ = nullptr;
  std::mutex lock_;  // of these; what the first two hold stays where it is
  std::unordered_map<const uint32_t*, Module> modules_;
  std::unordered_map<PipelineKey, Made, Hash> made_;
  std::vector<Later> later_;
  size_t next_ = 0, soon_ = 0, soonEnd_ = 0;  // of those
  unsigned threads_ = 0;
  uint64_t unforeseen_ = 0;
  PipelineKey lastKey_{};
  const Pipeline* last_ = nullptr;

  bool isRefused(const Shader& shader);  // by a test
  const Module* module(const Shader& shader);
  std::pair<Made&, bool> placeOf(const PipelineKey& key);  // and whether it is new
  // False when somebody else makes it, or has made it.
  bool make(Made& made, const DrawFamily& family);
  Pipeline make(const DrawFamily& family);
  bool makeNext(size_t& next, const size_t& end);  // of `later_`
  // More threads make the next ones from there on, which somebody may be waiting for: what is named right after one is
  // mostly drawn with it.
  void hurry(size_t from);
};

}  // namespace gpu
