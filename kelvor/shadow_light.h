// The light of a picture with shadows: in each light it is painted once more, into planes of its own, and added.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/function_ref.h"
#include "kelvor/items.h"
#include "kelvor/scratch_plane.h"

struct LightRecord;
struct RDDrawContext;

namespace kelvor {

class ShadowLight {
 public:
  using Settle = FunctionRef<void()>;

  // Lights follow, one after the other.
  void begin() { added_ = 0, hasRests_ = showsThrough_ = false; }
  // Makes room for a picture; false without the memory for it.
  bool reserve(const RasterTarget& target, Settle settle);
  // Begins a light, for which there is room. The target that is painted has other planes then, which get this ground.
  Clearing open(const RasterTarget& target, const LightRecord* light, const RDDrawContext* context, Settle settle);
  // Its picture is added to the target with this.
  Clearing close(const RasterTarget& target);

  bool isOpen() const { return planes_.depth; }
  const RasterTarget& planes() const { return planes_; }
  int doublings() const { return doublings_; }  // of a weak light, whose sum has rests that bytes do not hold
  size_t added() const { return added_; }       // of those before, as far as they count
  // Something is seen behind pictures that are lit: with the depths of the whole picture it would get no light.
  void showThrough() { showsThrough_ = true; }

 private:
  uint32_t* restsOf(const RasterTarget& target, Settle settle);

  RasterTarget planes_;  // no planes between lights
  int doublings_ = 0;
  size_t added_ = 0;
  uint32_t* rests_ = nullptr;
  bool hasRests_ = false, showsThrough_ = false;
  ScratchPlane<uint32_t> words_, restWords_;
  ScratchPlane<float> colours_, depths_;
};

}  // namespace kelvor
