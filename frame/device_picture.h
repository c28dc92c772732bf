// The picture of a window on a graphics device, beside the words in memory that hosts read. It knows which of them is
// newer, and copies no more than it has to.
#pragma once

#include <cstdint>
#include <memory>

#include "base/vec.h"
#include "draw/rdglib_d3d.h"

class PaintingDevice;

class DevicePicture {
 public:
  DevicePicture(uint32_t* words, int32_t width, int32_t height);
  DevicePicture(const DevicePicture&) = delete;
  DevicePicture& operator=(const DevicePicture&) = delete;
  ~DevicePicture();

  // Has textures on the device, which look like the words when these hold a picture. False without the memory.
  bool moveTo(std::shared_ptr<PaintingDevice> device, bool hasPicture);
  const std::shared_ptr<PaintingDevice>& device() const { return device_; }
  // It shows a tile of a page, of which more is painted for the sake of lines. False without the memory for that.
  bool showTile(const Rect& tile, const Rect& painted, int32_t pageWidth, int32_t pageHeight);

  // The back end paints on it as long as somebody keeps the answer: the words are old until then, whoever looks at them
  // meanwhile. All that was written has gone up. Null when it can't.
  std::shared_ptr<const void> beginPaint(RDGlibD3D& painter);
  // The part of an area where the device has newer pixels.
  Rect newer(const Rect& area) const { return intersection(area, painted_); }
  // Somebody writes the words of an area, all of them.
  void write(const Rect& area);
  // The words of the area are those of the picture. False when the device was lost before.
  bool fetch(const Rect& area);
  // The device refused some of what was painted on it last, or to hand it over.
  bool lacksDraws() const { return isKept_ || (painter_ && painter_->lacksDraws()); }
  // Some of it went with its device before it was fetched.
  bool isLost() const;
  // Shows all of it in a window of its size, without a way through memory. False when the device can't.
  bool present(HWND window, bool waits);
  // A part of another picture of the same device, perhaps with its depth.
  bool copy(DevicePicture& from, int32_t x, int32_t y, const Rect& place, bool depth);

 private:
  Rect all() const { return {0, 0, width_, height_}; }
  gpu::Area inFrame(const Rect& area) const { return {area.x + x_, area.y + y_, area.w, area.h}; }
  // Takes textures with so many more pixels on each side. False, and no change, without the memory for them.
  bool makeTextures(const std::shared_ptr<PaintingDevice>& device, int32_t margin);
  bool upload();
  void finish();

  uint32_t* const words_;
  const int32_t width_, height_;
  int32_t x_ = 0, y_ = 0, margin_ = 0;  // where the words begin in the frame, and what that has beside them
  DeviceFrame frame_;
  std::shared_ptr<PaintingDevice> device_;
  RDGlibD3D* painter_ = nullptr;
  std::weak_ptr<const void> open_;  // while it is painted on
  bool isKept_ = false;             // the device has not handed over what was to be fetched
  Rect painted_;                    // where the device has newer pixels,
  Rect written_;                    // but for these, which are newer in memory
};
