// Shadow volumes: how many of their faces lie before each pixel, counted in a stencil of their own beside a copy of the
// picture's depth. Each volume around a pixel takes 1 off, so those in the shadow have a byte above 2.
#pragma once

#include <vector>

#include "device/turns.h"
#include "device/view.h"
#include "draw/rdfx.h"
#include "platform/gpu/families.h"

struct DeviceFrame;

namespace device {

class Volumes {
 public:
  explicit Volumes(const Turn& device) : device_(device) {}

  // Faces in view coordinates; they are counted when the light's shadow is asked for.
  void add(const FaceSet& set);
  void end();  // of those of one volume
  void clear() { corners_.clear(), ends_.clear(), volumes_ = 0; }
  // Before the first light: copies the depth of the picture, with that of draws that it will get.
  bool copyDepths(const DeviceFrame& frame, std::span<const gpu::Draw> missing);
  // Counts the faces of one light with a draw into the view. The depth of the picture has not
  // changed since the first light after `forget`. False when there are none, or no memory for them.
  bool count(const DeviceFrame& frame, gpu::Draw draw, const View& view);
  // Makes a draw over the whole viewport one over the shadow, or over all else. The counts go back to 0.
  void limitToShadow(const DeviceFrame& frame, gpu::Draw& draw) const;
  void limitToLight(const DeviceFrame& frame, gpu::Draw& draw) const;
  // The depth, or the texture with the counts, is another one from now on.
  void forget() { copied_ = false; }
  static void addFamilies(std::vector<gpu::DrawFamily>& all);

 private:
  // Brings pixels in the shadow back to a small count: a byte runs over after 256 volumes.
  void keepCountsLow(gpu::Draw draw) const;
  void limit(const DeviceFrame& frame, gpu::Draw& draw, gpu::Compare compare) const;

  const Turn device_;
  bool copied_ = false;
  std::vector<Vec3f> corners_;  // of triangles
  std::vector<size_t> ends_;    // of so many volumes that the counts may get near the end of a byte
  size_t volumes_ = 0;
};

}  // namespace device
