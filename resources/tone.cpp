#include "resources/tone.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include "base/sse.h"

namespace {

constexpr float redWeight = 0.212671f, greenWeight = 0.71516f, blueWeight = 0.072169f;

float luminance(const float* c) { return redWeight * c[0] + greenWeight * c[1] + blueWeight * c[2]; }

// Sums logarithms by multiplying: a logarithm for each number would take most of the time.
class LogSum {
 public:
  void add(float v) {
    const uint64_t bits = std::bit_cast<uint64_t>(double(v));
    exponents_ += int64_t(bits >> 52) - 1023;
    product_ *= std::bit_cast<double>((bits & 0xFFFFFFFFFFFFF) | uint64_t(1023) << 52);
    if (++factors_ == 1000) {  // each is below 2
      logs_ += std::log(product_);
      product_ = 1;
      factors_ = 0;
    }
  }
  double value() const { return logs_ + std::log(product_) + double(exponents_) * 0.69314718055994530942; }

 private:
  double product_ = 1, logs_ = 0;
  int64_t exponents_ = 0;
  int factors_ = 0;
};

// Luminances that are infinite or no number would make the whole image black: they are left out.
template <bool weighted>
LuminanceStats measure(int32_t width, int32_t height, size_t rowStride, const float* image, const float* alpha) {
  LogSum logs;  // of what counts as a whole pixel
  double faded = 0, weight = 0;
  float white = 0;
  for (int32_t y = 0; y < height && width > 0; ++y) {
    const float* pixel = image + size_t(y) * rowStride * 3;
    const float* a = weighted ? alpha + size_t(y) * rowStride : nullptr;
    for (int32_t x = 0; x < width; ++x, pixel += 3) {
      float l = luminance(pixel);
      if constexpr (weighted) {
        if (!(a[x] > 0)) continue;
        l /= a[x];
      }
      if (!(l > 0 && l <= std::numeric_limits<float>::max())) continue;
      white = std::max(white, l);
      weight += weighted ? a[x] : 1;
      if (weighted && a[x] != 1)
        faded += double(a[x]) * std::log(l);
      else
        logs.add(l);
    }
  }
  if (!(weight > 0)) return {};
  return {float(std::exp((logs.value() + faded) / weight)), white};
}

// Four floats, one of each of four pixels.
struct F4 {
  __m128 v;
  F4() = default;
  F4(__m128 m) : v(m) {}
  F4(float f) : v(_mm_set1_ps(f)) {}
  friend F4 operator+(F4 a, F4 b) { return _mm_add_ps(a.v, b.v); }
  friend F4 operator-(F4 a, F4 b) { return _mm_sub_ps(a.v, b.v); }
  friend F4 operator*(F4 a, F4 b) { return _mm_mul_ps(a.v, b.v); }
  friend F4 operator/(F4 a, F4 b) { return _mm_div_ps(a.v, b.v); }
  friend F4 operator>(F4 a, F4 b) { return _mm_cmpgt_ps(a.v, b.v); }
  friend F4 operator!=(F4 a, F4 b) { return _mm_cmpneq_ps(a.v, b.v); }
};
F4 max(F4 a, F4 b) { return _mm_max_ps(a.v, b.v); }
F4 min(F4 a, F4 b) { return _mm_min_ps(a.v, b.v); }
F4 select(F4 mask, F4 a, F4 b) { return _mm_or_ps(_mm_and_ps(mask.v, a.v), _mm_andnot_ps(mask.v, b.v)); }

struct Rgb4 {
  F4 r, g, b;
};

Rgb4 load(const float* rgb) {
  const __m128 a = _mm_loadu_ps(rgb), b = _mm_loadu_ps(rgb + 4), c = _mm_loadu_ps(rgb + 8);
  const __m128 rg23 = _mm_shuffle_ps(b, c, _MM_SHUFFLE(2, 1, 3, 2));
  const __m128 gb01 = _mm_shuffle_ps(a, b, _MM_SHUFFLE(1, 0, 2, 1));
  return {_mm_shuffle_ps(a, rg23, _MM_SHUFFLE(2, 0, 3, 0)), _mm_shuffle_ps(gb01, rg23, _MM_SHUFFLE(3, 1, 2, 0)),
          _mm_shuffle_ps(gb01, c, _MM_SHUFFLE(3, 0, 3, 1))};
}

// channelToByte for four.
__m128i toBytes(F4 v) {
  const __m128 scaled = _mm_min_ps(_mm_max_ps(_mm_mul_ps(v.v, _mm_set1_ps(255)), _mm_setzero_ps()), _mm_set1_ps(255));
  const __m128i whole = _mm_cvttps_epi32(scaled);
  const __m128 rest = _mm_sub_ps(scaled, _mm_cvtepi32_ps(whole));
  return _mm_sub_epi32(whole, _mm_castps_si128(_mm_cmpge_ps(rest, _mm_set1_ps(0.5f))));
}

F4 power(F4 v, float exponent) {
  alignas(16) float c[4];
  _mm_store_ps(c, v.v);
  for (float& f : c) f = std::pow(f, exponent);
  return _mm_load_ps(c);
}

struct Mapping {
  bool convertOnly = false;
  float scale = 1, whiteTerm = 1, exponent = 1;
  bool composite = false;
  const float* background = nullptr;

  // Compresses the luminance. The colour was multiplied by alpha, and is after.
  Rgb4 mapped(Rgb4 c, F4 alpha) const {
    const F4 l = c.r * redWeight + c.g * greenWeight + c.b * blueWeight;
    const F4 scaled = l / alpha * scale;
    const F4 f = select(l > 0.0f, F4(scale) * (F4(1.0f) + scaled * whiteTerm) / (F4(1.0f) + scaled), 1.0f);
    return dimmed({c.r * f, c.g * f, c.b * f}, alpha);
  }
  // What is too bright keeps its hue.
  static Rgb4 dimmed(Rgb4 c, F4 limit) {
    const F4 brightest = min(max(max(c.r, c.g), c.b), std::numeric_limits<float>::max());
    const F4 dim = select(brightest > limit, limit / brightest, 1.0f);
    return {c.r * dim, c.g * dim, c.b * dim};
  }
  Rgb4 corrected(Rgb4 c) const {
    if (exponent == 1 || convertOnly) return c;
    return {power(c.r, exponent), power(c.g, exponent), power(c.b, exponent)};
  }
  static __m128i pack(Rgb4 c, __m128i alpha) {
    return _mm_or_si128(_mm_or_si128(_mm_slli_epi32(alpha, 24), _mm_slli_epi32(toBytes(c.r), 16)),
                        _mm_or_si128(_mm_slli_epi32(toBytes(c.g), 8), toBytes(c.b)));
  }

  // Four pixels; those of `alpha` and `coverage` may be null.
  void apply(const float* rgb, const float* alpha, const float* coverage, uint32_t* out) const {
    const Rgb4 source = load(rgb);
    auto* const target = reinterpret_cast<__m128i*>(out);
    if (composite) {
      _mm_storeu_si128(target, blended(source, _mm_loadu_ps(alpha), _mm_loadu_si128(target)));
      return;
    }
    __m128i opacity = _mm_setzero_si128();
    if (alpha) {
      opacity = toBytes(_mm_loadu_ps(alpha));
    } else if (coverage) {
      opacity = _mm_castps_si128((F4(_mm_loadu_ps(coverage)) != emptyDepth).v);
    }
    _mm_storeu_si128(target, pack(convertOnly ? dimmed(source, 1.0f) : corrected(mapped(source, 1.0f)), opacity));
  }

  __m128i blended(Rgb4 c, F4 alpha, __m128i under) const {
    Rgb4 below;
    __m128i untouched = under;
    if (background) {
      below = {background[0], background[1], background[2]};
      untouched = pack(corrected(below), _mm_setzero_si128());
    } else {
      const __m128i byte = _mm_set1_epi32(255);
      const auto channel = [&](int shift) {
        return F4(_mm_cvtepi32_ps(_mm_and_si128(_mm_srli_epi32(under, shift), byte))) * 0.003921569f;
      };
      below = {channel(16), channel(8), channel(0)};
    }
    if (!convertOnly) c = mapped(c, alpha);
    const F4 rest = F4(1.0f) - alpha;
    // What is opaque ignores the rest, whatever it holds.
    const auto blend = [&](F4 d, F4 s) { return select(rest != 0.0f, rest * d + s, s); };
    const __m128i over =
        pack(corrected({blend(below.r, c.r), blend(below.g, c.g), blend(below.b, c.b)}), toBytes(alpha));
    const __m128i drawn = _mm_castps_si128((alpha > 0.0f).v);
    return _mm_or_si128(_mm_and_si128(drawn, over), _mm_andnot_si128(drawn, untouched));
  }

  void applyRow(size_t count, const float* rgb, const float* alpha, const float* coverage, uint32_t* out) const {
    const size_t whole = count & ~size_t(3), rest = count & 3;
    for (size_t i = 0; i < whole; i += 4)
      apply(rgb + 3 * i, alpha ? alpha + i : nullptr, coverage ? coverage + i : nullptr, out + i);
    if (!rest) return;
    float lastRgb[12] = {}, lastAlpha[4] = {}, lastCoverage[4] = {};
    uint32_t last[4] = {};
    std::copy_n(rgb + 3 * whole, 3 * rest, lastRgb);
    if (alpha) std::copy_n(alpha + whole, rest, lastAlpha);
    if (coverage) std::copy_n(coverage + whole, rest, lastCoverage);
    std::copy_n(out + whole, rest, last);
    apply(lastRgb, alpha ? lastAlpha : nullptr, coverage ? lastCoverage : nullptr, last);
    std::copy_n(last, rest, out + whole);
  }
};

}  // namespace

uint8_t channelToByte(float v) {
  const float scaled = 255 * v;
  return scaled > 0 ? uint8_t(std::min(double(scaled) + 0.5, 255.0)) : 0;
}

void calcToneScale(float key, float logAverage, float white, float& scale, float& whiteTerm) {
  scale = logAverage > 0 ? key / logAverage : 1;
  const float t = scale * white;
  whiteTerm = t > 0 ? 1 / (t * t) : 1;
}

void ToneTerms::derive() { calcToneScale(key, logAverage, white, scale, whiteTerm); }

void ToneTerms::unmap(float* rgb) const {
  for (int i = 0; i < 3; ++i) rgb[i] = gamma == 1 ? rgb[i] : std::pow(rgb[i], gamma);
  const float seen = luminance(rgb), t = 1 - seen;
  if (!(seen > 0)) return;
  // A difference of both would lose what they differ by, where white is very bright; and no light is endless.
  const float perScaled = std::max((std::sqrt(t * t + 4 * whiteTerm * seen) + t) / 2, 1e-9f);
  for (int i = 0; i < 3; ++i) rgb[i] /= scale * perScaled;
}

LuminanceStats calcLuminanceStats(int32_t width, int32_t height, size_t rowStride, const float* rgb,
                                  const float* alpha) {
  return alpha ? measure<true>(width, height, rowStride, rgb, alpha)
               : measure<false>(width, height, rowStride, rgb, nullptr);
}

LuminanceStats calcSceneLuminance(FunctionRef<void(size_t count, float* colours)> sample) {
  constexpr size_t batches = 10, batchSize = 100;
  std::vector<float> samples;
  std::array<float, 3 * batchSize> colours;
  float darkest = std::numeric_limits<float>::max(), previous = 0;
  double logs = 0;
  for (size_t batch = 0; batch < batches; ++batch) {
    const size_t before = samples.size();
    sample(batchSize, colours.data());
    for (size_t i = 0; i < batchSize; ++i) {
      const float l = luminance(&colours[3 * i]);
      if (!(l > 0)) continue;
      logs += std::log(l);
      samples.push_back(l);
      darkest = std::min(darkest, l);
    }
    if (samples.empty()) return {};
    if (samples.size() == before) continue;
    const float average = float(std::exp(logs / double(samples.size())));
    if (std::abs(average - previous) < 0.01f * average) break;
    previous = average;
  }

  // What only the ambient light reaches is as dark as can be and says nothing of the scene.
  const float threshold = darkest * 0.001f + darkest;
  const auto lit = std::partition(samples.begin(), samples.end(), [&](float l) { return l > threshold; });
  if (lit != samples.begin()) samples.erase(lit, samples.end());
  logs = 0;
  for (const float l : samples) logs += std::log(l);
  return {float(std::exp(logs / double(samples.size()))), *std::max_element(samples.begin(), samples.end())};
}

void toneMapBuffer(int32_t mode, ToneTerms* terms, const int32_t* region, int32_t width, int32_t height,
                   const float* rgb, const float* alpha, bool composite, const float* background, const float* coverage,
                   int32_t outStride, uint32_t* out) {
  if (width < 1 || height < 1) return;
  Mapping mapping;
  mapping.convertOnly = mode <= 0;
  mapping.composite = composite && alpha;
  mapping.background = background;
  if (mode > 0) {
    ToneTerms own;
    if (!terms) {
      terms = &own;
      mode = 1;
    }
    if (mode == 1) terms->set(calcLuminanceStats(width, height, size_t(width), rgb, alpha));
    if (mode < 3) terms->derive();
    mapping.scale = terms->scale;
    mapping.whiteTerm = terms->whiteTerm;
    mapping.exponent = 1 / terms->gamma;
  }

  int32_t x0 = 0, y0 = 0, x1 = width, y1 = height;
  size_t stride = size_t(width);
  if (region && (region[0] > 0 || region[1] > 0 || region[2] < width || region[3] < height)) {
    x0 = std::max(region[0], 0);
    y0 = std::max(region[1], 0);
    x1 = std::min(region[2], width);
    y1 = std::min(region[3], height);
    if (outStride > 0) stride = size_t(outStride);
  }
  for (int32_t y = y0; y < y1 && x0 < x1; ++y) {
    const size_t from = size_t(y) * size_t(width) + size_t(x0);
    mapping.applyRow(size_t(x1 - x0), rgb + 3 * from, alpha ? alpha + from : nullptr,
                     coverage ? coverage + from : nullptr, out + size_t(y) * stride + size_t(x0));
  }
}
