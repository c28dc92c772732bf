// What is drawn in filled clips shows only there, also what waits: see draw/clip_areas.h.
#pragma once

#include "draw/clip_areas.h"
#include "platform/gpu/gpu.h"

namespace device {

struct ClipFaces;  // device/device_glib.h
using ClipAreas = ::ClipAreas<ClipFaces>;

struct AreaMarker {
  // Limits a draw to an area, if any. What was loaded for a single draw is gone afterwards.
  virtual void limitTo(const ClipAreas::Area& area, gpu::DepthStencil& draw) = 0;

 protected:
  ~AreaMarker() = default;
};

}  // namespace device
