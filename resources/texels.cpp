#include "resources/texels.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

namespace {

constexpr TexelFormat formats[] = {
    {4, 4, true, 0, 2},  {4, 4, false, 0, 2}, {3, 4, true, 0, 0}, {3, 4, false, 0, 0},
    {1, 1, false, 0, 0}, {1, 1, false, 2, 2}, {4, 4, true, 0, 1}, {4, 4, false, 0, 1},
};

// What a texel of the storage covers of one side of the image: texels from `first` on, with these weights.
struct Span {
  int32_t first;
  std::vector<float> weights;
};

std::vector<Span> coverage(int32_t source, int32_t content) {
  std::vector<Span> spans(static_cast<size_t>(content));
  const double scale = double(source) / content;
  for (int32_t i = 0; i < content; ++i) {
    const double begin = i * scale, end = std::min((i + 1) * scale, double(source));
    Span& span = spans[size_t(i)];
    span.first = std::min(int32_t(begin), source - 1);
    for (int32_t k = span.first; k == span.first || k < end; ++k)
      span.weights.push_back(float(std::min(end, k + 1.0) - std::max(begin, double(k))));
  }
  return spans;
}

uint8_t toByte(float v) { return uint8_t(std::clamp(v + 0.5f, 0.0f, 255.0f)); }

// One row of 4-byte texels.
void convertRow(const TexelFormat& format, const uint8_t* from, uint8_t* to, int32_t width) {
  const int red = format.redFirst ? 0 : 2;
  if (format.sourceBytes == 4) {
    for (int32_t x = 0; x < width; ++x, from += 4, to += 4) {
      const uint8_t texel[] = {from[2 - red], from[1], from[red], from[3]};
      std::memcpy(to, texel, 4);
    }
  } else {
    for (int32_t x = 0; x < width; ++x, from += 3, to += 4) {
      const uint8_t texel[] = {from[2 - red], from[1], from[red], 255};
      std::memcpy(to, texel, 4);
    }
  }
}

template <TexelJoin join>
constexpr size_t bytes = join == TexelJoin::Grey || join == TexelJoin::SeenGrey ? 1 : 4;

// The texel that N others become.
template <TexelJoin join, size_t N>
void joined(const std::array<const uint8_t*, N>& texels, uint8_t* to, const uint8_t* key) {
  constexpr uint32_t shift = N == 4 ? 2 : 1;
  if constexpr (join == TexelJoin::KeyColour) {
    const bool found = std::any_of(texels.begin(), texels.end(), [&](auto t) { return std::memcmp(t, key, 4) == 0; });
    std::memcpy(to, found ? key : texels[N == 4 ? 2 : 0], 4);
  } else if constexpr (join == TexelJoin::AlphaWeighted) {
    uint32_t alpha = 0;
    for (const uint8_t* t : texels) alpha += t[3];
    for (size_t c = 0; c < 3; ++c) {
      uint32_t sum = 0;
      for (const uint8_t* t : texels) sum += uint32_t(t[c]) * t[3];
      to[c] = alpha ? uint8_t(sum / alpha) : 0;
    }
    to[3] = uint8_t(alpha >> shift);
  } else if constexpr (join == TexelJoin::Seen || join == TexelJoin::SeenGrey) {
    constexpr size_t last = bytes<join> - 1;
    const auto most = std::max_element(texels.begin(), texels.end(), [](auto a, auto b) { return a[last] < b[last]; });
    std::memcpy(to, *most, bytes<join>);
  } else if constexpr (join == TexelJoin::Plain) {  // two channels at once
    constexpr uint32_t two = 0xFF00FF;
    uint32_t texel, even = 0, odd = 0;
#pragma GCC unroll 4
    for (size_t i = 0; i < N; ++i) std::memcpy(&texel, texels[i], 4), even += texel & two, odd += texel >> 8 & two;
    texel = (even >> shift & two) | (odd >> shift & two) << 8;
    std::memcpy(to, &texel, 4);
  } else {
    uint32_t sum = 0;
    for (const uint8_t* t : texels) sum += *t;
    *to = uint8_t(sum >> shift);
  }
}

template <TexelJoin join>
void joinLevel(const uint8_t* from, size_t width, size_t height, uint8_t* to, const uint8_t* key) {
  constexpr size_t b = bytes<join>;
  if (width == 1 || height == 1) {
    for (size_t n = std::max(width, height) / 2; n > 0; --n, from += 2 * b, to += b)
      joined<join, 2>({from, from + b}, to, key);
    return;
  }
  const size_t row = width * b;
  for (size_t y = 0; y < height / 2; ++y, from += row)
    for (size_t x = 0; x < width / 2; ++x, from += 2 * b, to += b)
      joined<join, 4>({from, from + b, from + row, from + row + b}, to, key);
}

}  // namespace

const TexelFormat* findTexelFormat(uint32_t number) { return number < std::size(formats) ? &formats[number] : nullptr; }

void copyTexels(const TexelFormat& format, const TexelImage& image, uint8_t* to, int32_t storageWidth) {
  const size_t row = size_t(storageWidth) * format.storedBytes;
  for (int32_t y = 0; y < image.height; ++y, to += row) {
    const uint8_t* from = image.texels + y * image.rowBytes;
    if (format.storedBytes == 4 && (format.redFirst || format.sourceBytes == 3)) {
      convertRow(format, from, to, image.width);
    } else {
      std::memcpy(to, from, size_t(image.width) * format.storedBytes);
    }
  }
}

void resampleTexels(const TexelFormat& format, const TexelImage& image, bool weighted, uint8_t* to, int32_t width,
                    int32_t height, int32_t storageWidth) {
  const std::vector<Span> columns = coverage(image.width, width), rows = coverage(image.height, height);
  const size_t step = format.sourceBytes;
  const size_t red = format.redFirst ? 0 : 2;
  for (const Span& row : rows) {
    uint8_t* texel = to;
    for (const Span& column : columns) {
      float sum[4] = {}, total = 0, alphaTotal = 0;
      const uint8_t* line = image.texels + row.first * image.rowBytes + ptrdiff_t(step) * column.first;
      for (const float wy : row.weights) {
        const uint8_t* from = line;
        for (const float wx : column.weights) {
          const float w = wx * wy;
          total += w;
          if (step == 1) {
            sum[0] += w * from[0];
          } else {
            const float alpha = step == 4 ? from[3] : 255;
            const float wc = weighted ? w * alpha : w;
            sum[0] += wc * from[2 - red];
            sum[1] += wc * from[1];
            sum[2] += wc * from[red];
            alphaTotal += w * alpha;
          }
          from += step;
        }
        line += image.rowBytes;
      }
      if (step == 1) {
        *texel++ = toByte(sum[0] / total);
        continue;
      }
      const float colourTotal = weighted ? alphaTotal : total;
      for (size_t c = 0; c < 3; ++c) *texel++ = colourTotal < 1e-6f ? 0 : toByte(sum[c] / colourTotal);
      *texel++ = toByte(alphaTotal / total);
    }
    to += size_t(storageWidth) * format.storedBytes;
  }
}

void padTexels(uint8_t* texels, size_t bytesPerTexel, int32_t width, int32_t height, int32_t storageWidth,
               int32_t storageHeight) {
  const size_t row = size_t(storageWidth) * bytesPerTexel, used = size_t(width) * bytesPerTexel;
  for (int32_t y = 0; y < height; ++y) {
    uint8_t* line = texels + size_t(y) * row;
    for (size_t i = used; i < row; ++i) line[i] = line[i - bytesPerTexel];
  }
  const uint8_t* last = texels + size_t(height - 1) * row;
  for (int32_t y = height; y < storageHeight; ++y) std::memcpy(texels + size_t(y) * row, last, row);
}

const uint8_t* expandRuns(const uint8_t* runs, const uint32_t (&colours)[2], uint32_t* to, int32_t width) {
  // Every other run may be empty; a row with more runs than that is no row.
  const size_t most = 2 * size_t(width) + 2;
  uint32_t *const end = to + width, *texel = to;
  size_t count = 0;
  for (; texel != end; ++count, runs += 2) {
    if (count == most) return nullptr;
    uint16_t run;
    std::memcpy(&run, runs, 2);
    texel = std::fill_n(texel, std::min(ptrdiff_t(run), end - texel), colours[count % 2]);
  }
  // Rows have an odd number of runs.
  return count % 2 == 0 ? runs + 2 : runs;
}

void joinTexels(TexelJoin join, const uint8_t* from, int32_t width, int32_t height, uint8_t* to, uint32_t keyColour) {
  uint8_t key[4];
  std::memcpy(key, &keyColour, 4);
  const auto level = join == TexelJoin::Grey            ? joinLevel<TexelJoin::Grey>
                     : join == TexelJoin::Plain         ? joinLevel<TexelJoin::Plain>
                     : join == TexelJoin::AlphaWeighted ? joinLevel<TexelJoin::AlphaWeighted>
                     : join == TexelJoin::Seen          ? joinLevel<TexelJoin::Seen>
                     : join == TexelJoin::SeenGrey      ? joinLevel<TexelJoin::SeenGrey>
                                                        : joinLevel<TexelJoin::KeyColour>;
  level(from, size_t(width), size_t(height), to, key);
}

void colourNothing(uint8_t* texels, int32_t width, int32_t height, const uint8_t* next) {
  const int32_t nextWidth = std::max(width / 2, 1), lastRow = std::max(height / 2, 1) - 1;
  for (int32_t y = 0; y < height; ++y) {
    const uint8_t* const row = next + 4 * ptrdiff_t(nextWidth) * std::min(y / 2, lastRow);
    for (int32_t x = 0; x < width; ++x, texels += 4)
      if (!texels[3]) std::copy_n(row + 4 * std::min(x / 2, nextWidth - 1), 3, texels);
  }
}
