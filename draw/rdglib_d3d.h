// A back end that paints on a graphics device: what it draws beside the state that all back ends have, and what a
// window's frame asks of it.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "base/vec.h"
#include "draw/pass_state.h"
#include "draw/project.h"
#include "draw/rdfx.h"
#include "platform/gpu/gpu.h"
#include "system/system_info.h"

struct GlyphRun;
class DeviceScratch;

// A finished picture with its depth, on the device. The frame of a window makes both textures as targets and copies
// them. What a back end needs beside them lies in textures that all windows of the device share.
struct DeviceFrame {
  int32_t width = 0, height = 0;
  gpu::TextureRef colour;  // BGRA8, as the host reads it
  gpu::TextureRef depth;   // DepthStencil, with 0 at the far end
  std::shared_ptr<DeviceScratch> scratch;
  // Where it lies on a page that is painted in tiles, and the size of that. Who draws gives pixels of the page.
  int32_t x = 0, y = 0, pageWidth = 0, pageHeight = 0;

  // Of the back end, made when it needs them.
  gpu::TextureRef keptDepth{};  // while what is drawn has depths of its own
  gpu::TextureRef borders{};    // how much a pixel differs from those around it, until the picture is softened there
};

// What the device did for one update of a window. Times in ms; 0 where they were not measured.
struct UpdateRecord {
  enum Type : int32_t { Unknown, Normal, Partial, Shadow, Dynamic, Tiled, BufCopy, TiledBufCopy };

  double cpuTime = 0, timeFromCpu = 0, timeFromQuery = 0;
  int32_t targetWidth = 0, targetHeight = 0, viewWidth = 0, viewHeight = 0;
  Rect viewport;
  Type type = Unknown;
  uint32_t paintPrimitives = 0, flushedPrimitives = 0, operationPrimitives = 0;
  uint32_t flushes = 0;
  struct Draws {
    uint32_t draws = 0, indexBytes = 0, vertexBytes = 0, primitives = 0;
  } total, occlusion;
  std::optional<gpu::Work> work;
};

inline constexpr const char* updateTypeNames[] = {"Unknown", "Normal", "Partial", "Shadow",
                                                  "Dynamic", "Tiled",  "BufCopy", "TiledBufCopy"};

class RDGlibD3D : public PassState {
 public:
  // Makes the shaders of most pictures ahead: the first one would wait long for them.
  virtual void prepare() = 0;
  // What is drawn from now on goes into the frame, over what it holds. The frame that was bound before is finished
  // first. False when the device has no room for targets of its size.
  virtual bool bind(DeviceFrame& frame) = 0;
  // All that was drawn is in the textures of the frame, as soon as the device has worked it off. Drawing may go on.
  virtual void finish() = 0;
  // Whether the device refused some of what was drawn since `bind`, for want of memory or otherwise.
  virtual bool lacksDraws() = 0;
  // Counts the pixels that triangles and thin lines would have over what was drawn so far, and changes none. Three and
  // two points each, in view coordinates. Null when the device refuses.
  virtual std::shared_ptr<gpu::Samples> countSeen(std::span<const Vec3f> faces, std::span<const Vec3f> edges) = 0;
  // The box in view coordinates around all that the next shadows can fall on, or none where that is not known.
  virtual std::optional<FloatBox> shadowGround() { return {}; }
  // The device, on which it is this one's turn from then on.
  virtual gpu::Device& device() = 0;
  // Paints areas of that size, or smaller ones where there is no room for them, and takes the time.
  virtual DrawSpeed measureSpeed(int32_t /*width*/, int32_t /*height*/) { return {}; }
  // An update of a window begins, until presentWithStats. Its type and the sizes of the view are known.
  virtual void beginUpdate(const UpdateRecord& /*update*/) {}
  // The last ones, at most six, the newest first.
  virtual std::span<const UpdateRecord> updates() const = 0;

  // Primitives in view coordinates; with `transform` in those of the element, which the back end brings into the view.
  virtual void points(const PointArray& points, const uint8_t* colours,
                      bool transform) = 0;  // r, g, b a point, or null
  virtual void lines(const LineSet& set, bool transform) = 0;
  virtual void faces(const FaceSet& set, bool transform) = 0;
  virtual void lists(const TessLists& lists) = 0;
  virtual void glyphs(const GlyphRun& run) = 0;
  // While shadow volumes are drawn: all faces of one are there.
  virtual void endVolume() = 0;
};
