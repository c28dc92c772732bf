// The forward back end, for weak GPUs: faces are lit at their corners, and go into the picture as they come.
#pragma once

#include <memory>

#include "device/device_glib.h"

class D3D9Glib final : public DeviceGlib {
 public:
  explicit D3D9Glib(device::Turns& turns) : DeviceGlib(turns) {}
  ~D3D9Glib() override { finish(); }

  void prepare() override;
  static std::vector<gpu::DrawFamily> families();  // all that it draws
  std::span<const UpdateRecord> updates() const override { return {}; }

  bool castsShadows() override;
  void beginShadows() override;
  void markLit(const LightRecord& light) override;
  void shadowFinalPass(LightRecord* light) override;
  void endShadowFinalPass() override;
  void endShadows() override;

 private:
  void paint(const device::DrawKind& kind, const device::FaceBatch& faces, const Corners& corners) override;

  // Where faces go: the picture in one light lies beside the frame.
  gpu::Texture* target() const;
  // The light of all that cast shadows, until it is added to the picture.
  gpu::Texture* sum() const;
  gpu::Draw addition(gpu::Texture* light, gpu::Texture* to) const;

  bool hasShadow_ = false;              // the light of the next pass
  bool hasSum_ = false;                 // of some lights
  bool showsThrough_ = false;           // something is seen behind pictures that are lit
  gpu::Texture* wholeDepth_ = nullptr;  // of the picture, while a light has its own
};

// Null when a shader cannot be made.
std::unique_ptr<D3D9Glib> createD3D9Glib(device::Turns& turns);
