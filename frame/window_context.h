// What a view draws into: a window, a memory device context or a plot, with the buffers of its frame.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <type_traits>
#include <utility>

#include "base/area_list.h"
#include "base/function_ref.h"
#include "base/handles.h"
#include "base/settle.h"
#include "base/vec.h"
#include "draw/paint_mode.h"
#include "frame/device_state.h"
#include "frame/shown_picture.h"
#include "kelvor/raster/flat_rows.h"
#include "kelvor/tiles.h"
#include "platform/window.h"
#include "platform/zeroed_array.h"
#include "resources/tone.h"

struct RDSoftwareSurface;

// Values for each pixel. Whoever looks at them finds them painted; after one who may change them all tiles count as
// painted.
template <class T>
class PixelPlane {
 public:
  // Without a surface that has tiles of it, the plane is always complete.
  explicit PixelPlane(RDSoftwareSurface* surface = nullptr) : surface_(surface) {}
  PixelPlane& operator=(ZeroedArray<T> values) {
    settle();
    values_ = std::move(values);
    return *this;
  }
  const T* get() const { return complete(); }
  const T& operator[](size_t i) const { return get()[i]; }
  T* get();
  T& operator[](size_t i) { return get()[i]; }
  // For one who notes in the tiles what changes.
  T* noted() { return complete(); }
  // For one who knows what is not written yet.
  T* unwritten() const { return settle(), values_.get(); }
  explicit operator bool() const { return values_ != nullptr; }

 private:
  T* complete() const;

  RDSoftwareSurface* surface_;
  ZeroedArray<T> values_;
};

class DevicePicture;
class LightMeter;
class PaintingDevice;

// The planes that the software rasterizer paints into: a 32-bit picture, rows from the top, and beside it floats and
// bytes for each pixel. A graphics device may have a newer picture: then whoever looks at the words gets that.
struct RDSoftwareSurface {
  static constexpr float emptyDepth = ::emptyDepth;  // nothing was drawn on the pixel

  int32_t width = 0, height = 0;
  bool hasAlpha = false;  // the alpha plane is in use
  MemoryDC memoryDC;
  mutable kelvor::Tiles tiles;   // of the 32-bit picture, the depth and the stencil; who looks may find some to clear
  PixelPlane<float> floatColor;  // three a pixel, made on demand
  PixelPlane<float> alpha;       // made on demand
  mutable kelvor::FlatRows flatRows;  // of the depth
  PixelPlane<float> depth{this};
  PixelPlane<uint8_t> stencil{this};  // none in a saved frame
  HDC shownIn = 0;                    // where the tiles were shown,
  uint64_t shownChanges = 0;          // and how often its pixels had changed by then

  std::unique_ptr<DevicePicture> onDevice;  // while a device paints it

  RDSoftwareSurface(int32_t w, int32_t h);
  ~RDSoftwareSurface();
  // Whole, or null.
  static std::unique_ptr<RDSoftwareSurface> make(int32_t width, int32_t height, bool withStencil);
  bool allocFloatColor();
  bool allocAlpha();

  size_t pixelCount() const { return size_t(width) * size_t(height); }
  // Calls work(top, end) for all rows, on all threads where that pays.
  void shareRows(FunctionRef<void(int32_t top, int32_t end)> work) const;
  // Maps the float image to the words, as toneMapBuffer does.
  void mapFloats(int32_t mode, ToneTerms* terms, bool composite, const float* background, const float* coverage);
  // Whether the machine can hold its planes together with another one of so many bytes a pixel.
  bool hasRoomFor(size_t bytes) const;
  // Brings an area of the picture here when a device has it. False when that was lost.
  bool fetch(const Rect& area) const;
  // Clears what waits for it in an area: the words, or all planes.
  void complete(const Rect& area, bool allPlanes = false) const;
  void complete(bool allPlanes = false) const { complete(all(), allPlanes); }
  // For one who looks at the depths of an area.
  const float* depthsOf(const Rect& area) const;
  // For one who paints in an area without a note in the tiles.
  void paint(const Rect& area);
  // The picture as others copy it.
  HDC dc() const { return fetch(all()), complete(), memoryDC.dc(); }
  const uint32_t* bits() const { return fetch(all()), complete(), words(); }
  uint32_t* bits() { return tiles.paint(), complete(), notedBits(); }
  // For one who notes in the tiles what changes, and clears what waits.
  uint32_t* notedBits() { return fetch(all()), wordsToFill(all()); }
  // For one who writes every pixel of an area.
  uint32_t* bitsToFill(const Rect& area) { return complete(area), wordsToFill(area); }
  // As they are; for an area that was fetched.
  uint32_t* words() const { return settle(), reinterpret_cast<uint32_t*>(memoryDC.bits()); }

  // Starts to be painted by a device. False without the memory for it there.
  bool moveToDevice(const std::shared_ptr<PaintingDevice>& device, bool hasPicture);
  // The software rasterizer goes on with the picture, without the depths.
  void leaveDevice();

 private:
  Rect all() const { return {0, 0, width, height}; }
  uint32_t* wordsToFill(const Rect& area);
  template <class T>
  bool alloc(PixelPlane<T>& plane, size_t channels);
};

template <class T>
T* PixelPlane<T>::get() {
  if (surface_) surface_->tiles.paint();
  return complete();
}
template <class T>
T* PixelPlane<T>::complete() const {
  settle();
  if (surface_) surface_->complete(true);
  if constexpr (std::is_same_v<T, float>)
    if (surface_) surface_->flatRows.writeAll(values_.get());
  return values_.get();
}

// The frame of a window, or its saved copy.
struct RDFrameBuffers {
  // Bits of `state`; 0: nothing that can be read.
  enum : uint16_t {
    ColorCurrent = 0x1,  // the 32-bit picture holds the frame
    FloatImage = 0x4,    // the frame's picture is the float image
    ToneMap = 0x10,      // the float image came from the host and is mapped by the view's tone terms
  };

  uint16_t state = 0;
  int32_t width = 0, height = 0;
  std::unique_ptr<RDSoftwareSurface> software;

  RDFrameBuffers(int32_t w, int32_t h) : width(w), height(h) {}
  // It went with its device.
  bool isLost() const;
  // Makes the surface when it is missing. False without the memory for it.
  bool makeSurface(bool withStencil);
};

// The region where the picture has changed, in pixels; the last column and row belong to it.
struct DamageRecord {
  bool accumulate = false, active = false, frozen = false, valid = false;
  float x0 = 0, y0 = 0, x1 = 0, y1 = 0;

  void grow(float left, float top, float right, float bottom) {
    const bool first = !std::exchange(valid, true);
    x0 = first ? left : std::min(x0, left);
    y0 = first ? top : std::min(y0, top);
    x1 = first ? right : std::max(x1, right);
    y1 = first ? bottom : std::max(y1, bottom);
  }
  void grow(const Rect& pixels) {
    grow(float(pixels.x), float(pixels.y), float(pixels.x + pixels.w - 1), float(pixels.y + pixels.h - 1));
  }
  // Pixels were written there, not drawn.
  void note(const Rect& pixels) {
    if (accumulate && !frozen && !isEmpty(pixels)) grow(pixels);
  }
};

struct RDWindowContext {
  // What createBuffers needs.
  HWND window = 0;
  HDC dc = 0;
  int32_t width = 0, height = 0;
  int32_t pageWidth = 0, pageHeight = 0;  // of a plot
  int32_t deviceHeight = 0;               // which a tile has unless told otherwise; the buffers end with the page
  bool isPlot = false;

  std::unique_ptr<RDFrameBuffers> frame, savedFrame;
  uint16_t rasterizer = 0;  // 0 not chosen, 1 Kelvor, 9 and 11 a graphics device
  DeviceLosses losses;
  ShownPicture shown;
  std::shared_ptr<const void> openPicture;  // while its frame is open on a device
  std::shared_ptr<LightMeter> meter;        // of a metered frame there

  int32_t shareAlpha = 0;        // 0 not asked for, -1 the window shows alpha, 1 it does not
  RDView* shareDepth = nullptr;  // paints into the same depth
  int16_t metering = 0;          // of the open or next frame: not 0 paints a float image; below 0 maps it at once

  // Words of the paint driver.
  bool stop = false;
  bool depthTest = true, depthWrite = true;
  bool painting = false;
  DamageRecord damage;
  uint32_t frameKind = 0;  // 0 closed, else picture::Full or picture::Dynamic
  uint32_t presentTo = 0;  // pictures that it goes to when it ends
  bool fullView = false;   // the frame starts anew and chooses its back end
  Rect paintRect;          // what the open frame repaints
  Rect clipRect;           // the same, or a viewlet's part of it while that is filled or cleared
  Rect tile;               // what the buffers show of a page; without a width they show a window

  RDWindowContext() = default;
  ~RDWindowContext();
  RDWindowContext(const RDWindowContext&) = delete;
  RDWindowContext& operator=(const RDWindowContext&) = delete;

  // 52 before rd_init, else 0.
  int32_t createBuffers();
  // Also forgets window, device context and what was shared.
  void releaseBuffers();
  // The device that has its picture; null when that is in memory.
  PaintingDevice* device() const;
  // It is softened at the end of each frame: nothing can be painted on top of it.
  bool isSoftened() const;
  // Whether its picture is as large as the window is now: else a paint has to begin anew, and whole.
  bool pictureFits() const;
  // Whether more can be painted on what it shows: not when that went with its device, or its depths did.
  bool canGoOn() const;
  // 12 when the device is lost, else 0. `operation` names what was tried.
  int32_t checkDevice(const char* operation);
  // 12 when the device refused some of what this frame drew, else 0. The next frame paints all anew.
  int32_t checkDraws();
  void endFrame();
  // What the buffers have of an area of the window, or of the page whose tile they show, in their own pixels.
  Rect inBuffers(const Rect& area) const;
  // Whether frames are painted into the float image.
  bool paintsFloats() const { return metering != 0 || shareAlpha != 0; }

 private:
  bool counted_ = false;  // by the graphics context
};
