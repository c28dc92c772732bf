// The lights of a view as the shaders have them.
#pragma once

#include <cstddef>
#include <vector>

#include "device/draw_kind.h"
#include "device/table.h"
#include "device/turns.h"
#include "kelvor/lighting.h"

struct LightRecord;
struct RDDrawContext;

namespace device {

constexpr size_t mostLights = 1025;  // further ones are left out; as in light.glsl

// The first entry tells what holds for all, then each light has one; without any there is a dark one:
//   ambient colour; whether tones are mapped, their scale, white term, 1 / gamma; whether the eye is near, how
//   bright the brightest is that casts shadows, 0, and the LightPass; how many cast shadows
//   colour, falloff; place, cone; direction, outer cone; number among those that cast shadows, or -1, and 1 unless it
//   is the last one
// Cones are cosines: -2 for the outer one without a cone, and for the other one from afar.
void readLights(const RDDrawContext& context, const LightRecord* list, std::vector<Entry>& out);

// A back end without a merge paints shadows in passes. Each has the light that the ones before it left out.
struct LightPass {
  enum : uint32_t { All, CastingNone, Single };  // from Single on, the one of that number among those that cast shadows
};
// The number of a light among those that cast shadows, or of all when none is given.
size_t numberOf(const LightRecord* first, const LightRecord* light);

// The lights that fall on what is drawn now.
class ViewLights {
 public:
  // A frame begins, without light.
  void begin();
  // Reads a list. When the answer is that its lights are others, what waits is to be painted in those that were there,
  // and then `change` called.
  bool read(const RDDrawContext& context, const LightRecord* list);
  void change() { lights_.swap(next_), placed_ = {}; }
  void setPass(uint32_t pass);  // of LightPass
  uint32_t pass() const { return pass_; }
  bool empty() const { return lights_.empty(); }

  // Brings them to where the shaders read them, until the device's frame ends.
  const Lights& place(const Turn& device) {
    if (!placed_.block.data && !lights_.empty()) bring(device);
    return placed_;
  }
  void forgetPlace() { placed_ = {}; }

  // Whether light falls alike on a flat face, wherever it lies. In drawings such faces need none from the device, and
  // share draws with lines.
  bool areEven() const { return areEven_; }
  uint32_t colourOf(const RDDrawContext& context, const LitMaterial& material, Vec3f normal, float alpha);

 private:
  void bring(const Turn& device);

  std::vector<Entry> lights_, next_;  // the first one for all of them
  Lights placed_;
  uint32_t pass_ = LightPass::All;
  kelvor::Lighting lighting_;
  bool areEven_ = false;
};

}  // namespace device
