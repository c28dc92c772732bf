// The deferred back end: faces leave what their light depends on, and pixels are lit when all is drawn.
#pragma once

#include <memory>

#include "d3d11/merge.h"
#include "d3d11/statistics.h"
#include "device/device_glib.h"

class D3D11Glib final : public DeviceGlib {
 public:
  explicit D3D11Glib(device::Turns& turns)
      : DeviceGlib(turns), antialias_(device_), merge_(device_, table_, antialias_, *this), statistics_(device_) {}
  ~D3D11Glib() override { finish(); }

  bool bind(DeviceFrame& frame) override;
  void beginUpdate(const UpdateRecord& update) override;
  void beginShadows() override { paintSteps(), statistics_.paintShadows(), inShadows_ = true; }
  void endShadows() override;
  int presentWithStats(int shown) override;
  void resetDrawCounters() override { statistics_.forgetTimeouts(); }
  void prepare() override;
  static std::vector<gpu::DrawFamily> families();  // all that it draws
  std::span<const UpdateRecord> updates() const override { return statistics_.records(); }
  DrawSpeed measureSpeed(int32_t width, int32_t height) override;

  int setSceneAntialias(int on) override { return antialias_.set(on), 0; }
  // What was softened is not softened again.
  std::unique_ptr<PausedLines> pauseLines() override { return antialias_.isOn() ? nullptr : DeviceGlib::pauseLines(); }
  void endFrame() override;
  void endNoColorPass(Colourless why) override;
  bool castsShadows() override;
  bool lightsInMerge() const override { return true; }
  std::optional<FloatBox> shadowGround() override;
  void markLit(const LightRecord& light) override;

 private:
  void paint(const device::DrawKind& kind, const device::FaceBatch& faces, const Corners& corners) override;
  void finishLayers() override { merge_.finish(); }
  uint8_t awaitedMarks() const override { return merge_.awaitedMarks() | DeviceGlib::awaitedMarks(); }

  d3d11::Antialias antialias_;
  d3d11::Merge merge_;
  d3d11::Statistics statistics_;
};

// Null when a shader cannot be made.
std::unique_ptr<D3D11Glib> createD3D11Glib(device::Turns& turns);
