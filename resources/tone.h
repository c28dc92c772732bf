// Luminance of float images and of the lit scene, the tone terms that follow from it, and the mapping of float images
// to pixels. Colours are linear, three floats a pixel; rows run from the top.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/function_ref.h"

// Of a pixel that nothing was drawn on.
inline constexpr float emptyDepth = -257.0f;

struct LuminanceStats {
  float logAverage = 0, white = 0;  // geometric mean and maximum of the positive luminances; both 0 when there are none
};

// What a view keeps for tone mapping.
struct ToneTerms {
  float gamma = 1.0f, key = 0.18f;
  float logAverage = 0, white = 0;
  float scale = 0, whiteTerm = 0;  // derived from the four above
  uint16_t current = 0;            // scale and whiteTerm are up to date
  uint16_t known = 0;              // logAverage and white were given or measured
  uint16_t apply = 0, clamp = 0;   // whether the back end maps and clamps colours
  bool kept = false;               // scale and whiteTerm stay: a picture is painted on

  void set(LuminanceStats stats) {
    logAverage = stats.logAverage;
    white = stats.white;
  }
  // Derives scale and whiteTerm.
  void derive();
  // Turns a colour of a finished picture into one that is mapped to it.
  void unmap(float* rgb) const;
  // The scene has changed: measure again, derive again.
  void invalidate() { current = known = 0; }
};

void calcToneScale(float key, float logAverage, float white, float& scale, float& whiteTerm);

// Row strides are in pixels. With an alpha image, which colours were multiplied by, pixels count by it.
LuminanceStats calcLuminanceStats(int32_t width, int32_t height, size_t rowStride, const float* rgb,
                                  const float* alpha = nullptr);
// Estimates the lit scene of the view that the back end is bound to, from random points of its volume.
LuminanceStats calcSceneLuminance(FunctionRef<void(size_t count, float* colours)> sample);

// Maps a float image to pixels 0xAARRGGBB. Mode 0 only converts; 1 measures the image into the terms, derives and maps;
// 2 derives and maps; 3 maps. Without terms, modes from 1 on measure the image with the default key and gamma.
// `region` (x0, y0, x1, y1; the ends excluded) limits the work; `out` then has rows of `outStride` pixels (0: `width`)
// and is addressed like the input. With `alpha` and `composite` the result is blended over `background`, or over `out`
// when that is null; with `alpha` alone it becomes the alpha byte; with `coverage` (the rasterizer's depth image) drawn
// pixels get alpha 255.
void toneMapBuffer(int32_t mode, ToneTerms* terms, const int32_t* region, int32_t width, int32_t height,
                   const float* rgb, const float* alpha, bool composite, const float* background, const float* coverage,
                   int32_t outStride, uint32_t* out);

// The byte nearest to 255 * v, exact halves up; defined for every float: NaN and what lies below 0 give 0.
uint8_t channelToByte(float v);
