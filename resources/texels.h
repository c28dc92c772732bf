// Turns a host's texels into stored ones: conversion, resampling, and levels.
#pragma once

#include <cstddef>
#include <cstdint>

// How a host's texels are read and stored.
struct TexelFormat {
  uint8_t sourceBytes, storedBytes;
  bool redFirst;        // the source has red, green, blue; what is stored has blue, green, red
  uint8_t alphaMode;    // without the host's alpha switch
  uint8_t alphaModeOn;  // with it; 2 becomes 1 for icons
};

// By the number that a host gives; null for any other.
const TexelFormat* findTexelFormat(uint32_t number);

struct TexelImage {
  const uint8_t* texels;
  ptrdiff_t rowBytes;
  int32_t width, height;
};

// The image in its own size, at most that of the storage.
void copyTexels(const TexelFormat& format, const TexelImage& image, uint8_t* to, int32_t storageWidth);
// The image in another size: each texel is the mean of what it covers. With `weighted`, colours count by their alpha.
void resampleTexels(const TexelFormat& format, const TexelImage& image, bool weighted, uint8_t* to, int32_t width,
                    int32_t height, int32_t storageWidth);
// Repeats the last column and the last row of the content up to the storage's end.
void padTexels(uint8_t* texels, size_t bytesPerTexel, int32_t width, int32_t height, int32_t storageWidth,
               int32_t storageHeight);

// Spreads a row of 16-bit run lengths, of the first colour and the second in turn, over its texels; runs beyond the
// row's end are cut. Gives where the next row starts, or null for a row that does not come to its end.
const uint8_t* expandRuns(const uint8_t* runs, const uint32_t (&colours)[2], uint32_t* to, int32_t width);

// Texels of four bytes that show nothing take the colours of the next level, which are those around them: along borders
// they are mixed with what is seen.
void colourNothing(uint8_t* texels, int32_t width, int32_t height, const uint8_t* next);

// How four texels of a level (two, when it is one texel wide or high) become one of the next.
enum class TexelJoin {
  Grey,           // mean of single bytes
  Plain,          // mean of each channel
  AlphaWeighted,  // colours count by their alpha
  KeyColour,      // the key colour when any of them has it, else one of them
  Seen,           // the one with the highest alpha
  SeenGrey        // the highest single byte
};
// The size is that of the level read; the next one has half of each side, at least 1.
void joinTexels(TexelJoin join, const uint8_t* from, int32_t width, int32_t height, uint8_t* to,
                uint32_t keyColour = 0);
