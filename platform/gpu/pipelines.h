// The pipelines that draws need, found by what distinguishes them.
#pragma once

#include <atomic>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "platform/gpu/parts.h"  // of Vulkan or Direct3D, as the build chooses

namespace gpu {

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

class Pipelines {
 public:
  explicit Pipelines(Core& of) : core_(of) {}
  bool start() { return maker_.start(); }
  void end();

  bool prepare(const Shader& shader) { return !isRefused(shader) && maker_.prepare(shader); }
  const Pipeline* find(const Draw& draw);  // made when it is new; null when it cannot be
  void prepareLater(std::vector<DrawFamily> families);
  uint64_t unforeseen() const { return unforeseen_; }
  Maker& maker() { return maker_; }

 private:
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
  Maker maker_{core_};
  std::mutex lock_;  // of these; what the first holds stays where it is
  std::unordered_map<PipelineKey, Made, Hash> made_;
  std::vector<Later> later_;
  size_t next_ = 0, soon_ = 0, soonEnd_ = 0;  // of those
  unsigned threads_ = 0;
  uint64_t unforeseen_ = 0;
  PipelineKey lastKey_{};
  const Pipeline* last_ = nullptr;

  bool isRefused(const Shader& shader);                    // by a test
  std::pair<Made&, bool> placeOf(const PipelineKey& key);  // and whether it is new
  // False when somebody else makes it, or has made it.
  bool make(Made& made, const DrawFamily& family);
  bool makeNext(size_t& next, const size_t& end);  // of `later_`
  // More threads make the next ones from there on, which somebody may be waiting for: what is named right after one is
  // mostly drawn with it.
  void hurry(size_t from);
};

}  // namespace gpu
