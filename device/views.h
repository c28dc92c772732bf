// The views in which a picture is drawn. Draws name theirs by number, for they may wait until the next one is there.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "device/draw_kind.h"
#include "device/view.h"

struct RDRenderState;

namespace device {

class Views {
 public:
  // Shaders find the way back from pixels into a view in the table.
  explicit Views(Table& table) : table_(table) {}

  // What is drawn from now on is seen as the state has it, until the setters differ.
  void begin(const RDRenderState& state);
  void setMatrix(const float* m);  // null for that of the state
  void setLayer(int layer);
  // `whole` may reach beyond a picture of this size.
  void setViewport(const gpu::Area& whole, std::optional<Vec2<int32_t>> picture);
  void setScissor(const std::optional<gpu::Area>& scissor) { scissor_ = scissor; }

  const gpu::Area& viewport() const { return viewport_; }  // what of the view the device is given
  const std::optional<gpu::Area>& scissor() const { return scissor_; }
  DepthOfLines depthOfLines() const;
  struct Known {
    View view;
    Entry inverse;
    uint32_t entry = 0;  // of the inverse
    gpu::Slice slice{};  // where shaders find the view, until the device's frame ends
  };
  const Known& operator[](uint32_t number) const { return known_[number]; }
  // The one that the setters make.
  uint32_t number() {
    if (!isKnown_) now_ = find(), isKnown_ = true;
    return now_;
  }
  const Known& now() { return known_[number()]; }
  const View& of(const DrawKind& kind) const { return known_[kind.projection].view; }
  uint32_t numberOf(const View& view, const Entry& inverse);
  // Brings it to where shaders find it.
  gpu::Slice show(gpu::Device& device, uint32_t number);
  // That frame has ended, but something still names views.
  void forgetSlices();
  // Nothing does.
  void clear() { known_.clear(), isKnown_ = false; }

 private:
  uint32_t find();

  Table& table_;
  const RDRenderState* state_ = nullptr;
  std::optional<std::array<float, 16>> matrix_;  // else that of the state
  int layer_ = 0;
  gpu::Area whole_, viewport_;
  std::optional<gpu::Area> scissor_;
  uint32_t now_ = 0;
  bool isKnown_ = false;  // the one that the state makes now
  std::vector<Known> known_;
};

}  // namespace device
