// A picture read back from a window, for tests: pixels, comparison and PNG files.
#pragma once

#include <gtest/gtest.h>
#include <png.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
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
  // Whether a channel of this pixel differs by more than a tolerance, in a picture of the same size.
  bool differsAt(size_t i, const Picture& other, int tolerance) const {
    for (int shift = 0; shift < 24; shift += 8)
      if (std::abs(int(pixels[i] >> shift & 255) - int(other.pixels[i] >> shift & 255)) > tolerance) return true;
    return false;
  }
  // How many pixels do; all when the sizes differ.
  size_t differences(const Picture& other, int tolerance = 0) const {
    if (width != other.width || height != other.height) return std::max(pixels.size(), other.pixels.size());
    size_t n = 0;
    for (size_t i = 0; i < pixels.size(); ++i) n += differsAt(i, other, tolerance);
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

// Whether no pixel differs in a channel by more than a tolerance. If one does, it says where, and saves both pictures
// in the working directory.
inline testing::AssertionResult samePicture(const Picture& a, const Picture& b, int tolerance = 0) {
  const size_t n = a.differences(b, tolerance);
  if (!n) return testing::AssertionSuccess();
  testing::AssertionResult failure = testing::AssertionFailure();
  if (a.width != b.width || a.height != b.height) {
    failure << a.width << " x " << a.height << " pixels, not " << b.width << " x " << b.height;
  } else {
    int left = a.width, top = -1, right = 0, bottom = 0, first = 0;
    for (size_t i = 0; i < a.pixels.size(); ++i) {
      if (!a.differsAt(i, b, tolerance)) continue;
      const int x = int(i) % a.width, y = int(i) / a.width;
      if (top < 0) top = y, first = x;
      left = std::min(left, x), right = std::max(right, x), bottom = y;
    }
    char colours[40];
    snprintf(colours, sizeof colours, "%06X, not %06X", a.at(first, top), b.at(first, top));
    failure << n << " pixels differ, the first at " << first << ", " << top << ": " << colours << "; all from " << left
            << ", " << top << " to " << right << ", " << bottom;
  }
  const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
  std::string name = std::string(test.test_suite_name()) + "." + test.name();
  std::replace(name.begin(), name.end(), '/', '_');
  const bool saved = a.writePng(name + ".is.png") && b.writePng(name + ".expected.png");
  return saved ? failure << "; see " << name << ".is.png and .expected.png" : failure;
}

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
