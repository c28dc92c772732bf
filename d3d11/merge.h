// Layers: what is drawn in one is lit when it ends, pixel by pixel, and becomes part of the picture. What blends
// without light waits until then, so that it comes on the lit picture.
#pragma once

#include <memory>
#include <vector>

#include "d3d11/antialias.h"
#include "device/draw_kind.h"
#include "device/scratch.h"
#include "device/table.h"
#include "device/volumes.h"
#include "draw/project.h"

struct DeviceFrame;

namespace d3d11 {

// Glass is laid on the picture at once: its layer has the shadows on it, and what antialiasing looks at.
enum class Layer : uint8_t { None, Faces, Glass };

// Where faces lie: in the picture, and in a box in the view.
struct Cover {
  gpu::Area pixels;
  uint32_t projection = 0;
  FloatBox box;
};

class Merge {
 public:
  Merge(const device::Turn& device, device::Table& table, Antialias& antialias, device::AreaMarker& marker)
      : device_(device), table_(table), antialias_(antialias), marker_(marker) {}

  // The picture that layers go to from now on. False without the memory for its size.
  bool bind(DeviceFrame& frame);

  Layer open() const { return open_; }
  // Begins a layer for faces that look so, in their viewport, scissor and lights, unless it is open already. False
  // without the memory.
  bool begin(Layer layer, const device::DrawKind& kind);
  // Where faces are drawn, and glass.
  gpu::Targets faceTargets(const Cover& faces);
  gpu::Targets glassTargets(const Cover& faces);
  // Shadows are wanted there, too.
  void cover(const Cover& faces);
  // The box around its faces, none when some have another projection.
  std::optional<FloatBox> boxOf(uint32_t projection) const;

  // For so many lights, or as many as the memory allows.
  void makeRoomForShadows(size_t lights);
  bool hasShadows() const { return shadowedSlices_ != 0; }
  // The layer lies in the shadow of a light where the volumes say so, which are given up. Lights are numbered.
  void addShadow(size_t light, device::Volumes& volumes, const gpu::Draw& inView, const device::View& view);

  // Has a draw show the shadows that were added, if any, by this shader; null for what none falls on.
  void shade(gpu::Draw& draw, const gpu::Shader* inShadows) const;

  // Draws in an area when the layer ends, with this texture. Its memory is lent until the frame ends.
  void drawLater(const gpu::Draw& draw, const Cover& faces, std::shared_ptr<const gpu::Texture> texture,
                 const device::ClipAreas::Area& area, const gpu::Shader* inShadows);
  // Whether some of that may lie in a plane with these faces.
  bool holdsBack(const Cover& faces) const;
  // The marks in the stencil that draws wait for.
  uint8_t awaitedMarks() const { return awaitedMarks_; }

  void finish();

 private:
  void merge();
  // Antialiasing looks at the surfaces of the layer, which are given up then.
  void forgetSurfaces(bool glass);
  void clearShadows();
  // Of the picture: where the layer may draw, and where it was drawn on.
  gpu::Area limits() const;
  gpu::Area part() const;
  gpu::Texture* texture(DeviceScratch::Use use) const;

  const device::Turn device_;
  device::Table& table_;
  Antialias& antialias_;
  device::AreaMarker& marker_;
  DeviceFrame* frame_ = nullptr;
  Layer open_ = Layer::None;
  gpu::Area viewport_, drawn_;
  FloatBox box_;
  std::optional<uint32_t> projection_;  // of all that was drawn
  std::optional<gpu::Area> scissor_;
  device::Lights lights_;
  gpu::Slice view_;            // for the shader that ends the layer, so that it has all it needs
  size_t shadowedSlices_ = 0;  // with bits in them
  struct Later {
    gpu::Draw draw;
    FloatBox box;
    std::shared_ptr<const gpu::Texture> texture;  // that it reads
    device::ClipAreas::Area area;
    const gpu::Shader* inShadows;
  };
  std::vector<Later> waiting_;
  uint8_t awaitedMarks_ = 0;
};

}  // namespace d3d11
