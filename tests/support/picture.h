// A picture read back from a window, for tests: pixels, comparison and PNG files.
#pragma once

#include <png.h>

#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

#include "rendara/window.h"

struct Picture {
  int width = 0, height = 0;
  std::vector<uint32_t> pixels;  // 0xAARRGGBB, top row first

  // Colour without alpha, 0xRRGGBB; outside the picture ~0.
  uint32_t at(int x, int y) const {
    return x < 0 || y < 0 || x >= width || y >= height ? ~0u : pixels[size_t(y) * width + x] & 0xFFFFFF;
  }
  // How many pixels have this colour.
  size_t count(uint32_t colour) const {
    size_t n = 0;
    for (const uint32_t p : pixels) n += (p & 0xFFFFFF) == colour;
    return n;
  }
  // How many pixels differ in a channel by more than a tolerance; all when the sizes differ.
  size_t differences(const Picture& other, int tolerance = 0) const {
    if (width != other.width || height != other.height) return std::max(pixels.size(), other.pixels.size());
    size_t n = 0;
    for (size_t i = 0; i < pixels.size(); ++i) {
      bool same = true;
      for (int shift = 0; shift < 24; shift += 8)
        same &= std::abs(int(pixels[i] >> shift & 255) - int(other.pixels[i] >> shift & 255)) <= tolerance;
      n += !same;
    }
    return n;
  }
  bool writePng(const std::string& path) const {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = uint32_t(width), image.height = uint32_t(height);
    image.format = PNG_FORMAT_BGR;
    std::vector<uint8_t> rows;
    rows.reserve(pixels.size() * 3);
    for (const uint32_t p : pixels)
      for (int shift = 0; shift < 24; shift += 8) rows.push_back(uint8_t(p >> shift));
    return png_image_write_to_file(&image, path.c_str(), 0, rows.data(), 0, nullptr) != 0;
  }
};

// By how many levels more textures may differ when a graphics device paints: it fills a face of four corners as two
// triangles, the software rasterizer from side to side.
inline int deviceTolerance() { return std::getenv("RD_SWDEVICE") ? 2 : 0; }

// What a 32-bit window or memory device context holds now.
inline Picture pictureOfDC(HDC dc) {
  Picture picture;
  int pitch = 0;
  const auto* rows = static_cast<const uint8_t*>(rdw_pixels(dc, &picture.width, &picture.height, &pitch));
  if (!rows) return picture = {};
  for (int y = 0; y < picture.height; ++y) {
    const auto* row = reinterpret_cast<const uint32_t*>(rows + ptrdiff_t(pitch) * y);
    picture.pixels.insert(picture.pixels.end(), row, row + picture.width);
  }
  return picture;
}
