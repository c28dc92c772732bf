#include "kelvor/raster/line_pattern.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace kelvor {
namespace {

struct StandardMask {
  uint32_t mask, substitute;
  uint16_t shortened[5];  // 15 to 11 bits long
};
constexpr StandardMask standardMasks[] = {
    {0x80808080, 0xC0C0C0C0, {0x4080, 0x2040, 0x1040, 0x0820, 0x0420}},
    {0xF8F8F8F8, 0xFCFCFCFC, {0x78F0, 0x3C78, 0x1E78, 0x0F3C, 0x0738}},
    {0xFFE0FFE0, 0xFFF0FFF0, {0x7FE0, 0x3FF0, 0x1FF0, 0x0FF0, 0x07F8}},
    {0xFE10FE10, 0xFF18FF18, {0x7E10, 0x3F10, 0x1F10, 0x0F88, 0x0788}},
    {0xE0E0E0E0, 0xF0F0F0F0, {0x70E0, 0x3870, 0x1860, 0x0C30, 0x0630}},
    {0xF888F888, 0xFCCCFCCC, {0x7888, 0x3C48, 0x1E48, 0x0F24, 0x0724}},
    {0xFF18FF18, 0xFF9CFF9C, {0x7F18, 0x3F98, 0x1F98, 0x0FCC, 0x07CC}},
};

int standardIndex(uint32_t mask) {
  const auto* found = std::find_if(std::begin(standardMasks), std::end(standardMasks),
                                   [mask](const StandardMask& s) { return s.mask == mask; });
  return found == std::end(standardMasks) ? -1 : int(found - standardMasks);
}

}  // namespace

void LinePattern::init(uint32_t mask, float scale) {
  constexpr float longest = 0x1p16f;
  mask_ = mask ? mask : ~0u;
  length_ = 32, savedMask_ = 0;
  bitLength_ = scale > 1 ? int(std::min(scale, longest) * pixel + 0.5f) : pixel;
  standard_ = standardIndex(mask_);
  restart();
}

void LinePattern::setPositionModulo(int p) {
  bit_ = 1, into_ = 0, rest_ = 0;
  skip(p);
}

void LinePattern::move(int64_t way) {
  if (mask_ == ~0u) return;  // every place is alike
  const int64_t at = (position() + way) % (int64_t(length_) * bitLength_);
  bit_ = int(at / bitLength_) + 1, into_ = int(at % bitLength_);
}

void LinePattern::pass(Vec2f a, Vec2f b, bool smoothed) {
  const float ax = std::abs(b.x - a.x), ay = std::abs(b.y - a.y);
  if (!(ax < 0x1p29f && ay < 0x1p29f)) return;  // also NaN
  const LineJoint::Share share = joint_.pass(a, b, smoothed);
  if (mask_ == ~0u || share.empty() || joint_.begins()) return;
  foreshorten(ay - ax <= 0x1p-23f, ax, ay), skip(int64_t(share.pixels) - share.covered), restoreMaskRescaled();
}

void LinePattern::passTo(Vec2f place, Vec2f a, Vec2f b, bool smoothed) {
  const float ax = std::abs(b.x - a.x), ay = std::abs(b.y - a.y);
  const bool flat = ay - ax <= 0x1p-23f;
  const auto cell = [](float v) { return std::floor(double(v) + 0.5); };
  const double pixels = std::abs(flat ? cell(place.x) - cell(a.x) : cell(place.y) - cell(a.y));
  const int covered = joint_.pass(a, b, smoothed).covered;
  joint_ = {};
  foreshorten(flat, ax, ay);
  skip(int64_t(std::clamp(pixels - covered, 0.0, 0x1p40)));
}

void LinePattern::foreshorten(bool xMajor, float a, float b) {
  if (savedMask_ || standard_ < 0 || (xMajor && !(a > 0x1p-23f))) return;
  const float slope = xMajor ? b / a : a / b;
  constexpr float limits[] = {0.2603416442871094f, 0.46957308053970337f, 0.6391600370407104f, 0.8022814393043518f,
                              0.9711163640022278f};
  if (!(slope > limits[0])) return;
  int n = 1;
  while (n < 5 && slope >= limits[n]) ++n;
  savedMask_ = mask_, mask_ = standardMasks[standard_].shortened[n - 1];
  length_ = 16 - n;
  // The standard patterns repeat after 16 pixels.
  if (bit_ > 16) bit_ -= 16;
  rescale(float(length_) / 16, 0);
}

// What rounding leaves out counts for the next segment: else dashes of short ones would never end.
void LinePattern::rescale(float factor, float half) {
  if (bit_ == 1 && rest_ == 0) return;
  const float place = (float(bit_) + rest_) * factor;
  bit_ = std::max(int(place + half), 1), rest_ = place - float(bit_);
}

void LinePattern::restoreMaskRescaled() {
  if (!savedMask_) return;
  rescale(16 / float(length_), 0.5f);
  mask_ = savedMask_, savedMask_ = 0, length_ = 32;
}

uint32_t substituteVariant(uint32_t mask) {
  const int i = standardIndex(mask);
  return i < 0 ? mask : standardMasks[i].substitute;
}

void setPatternSteps(const float* ramp, float* steps) {
  const auto rise = [ramp](int k) { return k == 8 ? 1 : k ? ramp[255 * k / 8] : 0; };
  for (int k = 0; k < 8; ++k) {
    steps[k] = 0, steps[8 + k] = ramp ? rise(k) : 0;
    steps[16 + k] = ramp ? rise(8 - k) : 1, steps[24 + k] = 1;
  }
}

}  // namespace kelvor
