// Shadow volumes: how many of their faces lie before each pixel, counted in a stencil of their own beside a copy of the
// picture's depth. A pixel whose count is above 2 lies in the shadow of the light.
#pragma once

#include <vector>

#include "draw/rdfx.h"
#include "platform/gpu/gpu.h"

namespace d3d {

class Volumes {
 public:
  explicit Volumes(gpu::Device& device) : device_(device) {}

  // Makes room for the counts of such a picture. False without the memory for it.
  bool grow(int32_t width, int32_t height);
  // Faces in view coordinates; they are counted when the light's shadow is asked for.
  void add(const FaceSet& set);
  void clear() { corners_.clear(); }
  // Counts the faces of one light over a part of the picture, whose depth has not changed since the first light after
  // `forget`. False when there are none.
  bool count(gpu::Texture& depth, const gpu::Slice& view, const gpu::Area& viewport, std::optional<gpu::Area> scissor);
  // Makes a draw over the whole viewport one over the shadow, whose counts go back to 0.
  void limitToShadow(gpu::Draw& draw) const;
  // The depth is another one from now on.
  void forget() { copied_ = false; }

 private:
  gpu::Device& device_;
  gpu::TextureRef counts_;
  int32_t width_ = 0, height_ = 0;
  bool copied_ = false;
  std::vector<Vec3f> corners_;  // of triangles
};

}  // namespace d3d
