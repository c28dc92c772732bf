// The on/off pattern of thin lines, walked pixel by pixel.
#pragma once

#include <cstdint>

#include "base/vec.h"
#include "kelvor/raster/line_joint.h"

namespace kelvor {

class LinePattern {
 public:
  static constexpr int pixel = 256;  // the length of one
  // Bits from the most significant one down, each for `scale` pixels; a mask of 0 is a solid line.
  void init(uint32_t mask, float scale = 1);
  void restart() { bit_ = 1, into_ = 0, rest_ = 0, joint_ = {}; }
  float scale() const { return float(bitLength_) / pixel; }
  int bitLength() const { return bitLength_; }
  uint32_t mask() const { return mask_; }
  int length() const { return length_; }
  int position() const { return (bit_ - 1) * bitLength_ + into_; }  // where the pixel that is due begins
  // Goes to pixel p of the pattern repeated endlessly.
  void setPositionModulo(int p);
  // A line goes on in the pixel in which another one has ended: both have it.
  void goOn() {
    if (!joint_.begins()) move(int64_t(length_) * bitLength_ - pixel);
    joint_ = {};
  }
  // Where the next segment begins.
  const LineJoint& joint() const { return joint_; }
  void setJoint(const LineJoint& joint) { joint_ = joint; }
  // Leaves out the next pixels.
  void skip(int64_t pixels) { move(pixels * pixel); }
  // Leaves out the pixels of a segment from a to b.
  void pass(Vec2f a, Vec2f b, bool smoothed);
  // Goes on to a place of a segment from a to b that is drawn only from there on.
  void passTo(Vec2f place, Vec2f a, Vec2f b, bool smoothed);
  // Whether the pixel that is due is drawn.
  bool nextPixel() {
    const bool on = mask_ >> (length_ - bit_) & 1;
    if ((into_ += pixel) < bitLength_) return on;
    bit_ = bit_ < length_ ? bit_ + 1 : 1, into_ -= bitLength_;
    return on;
  }
  // Shortens a standard pattern for a slanted line with these differences, so that its dashes keep their length; not
  // twice.
  void foreshorten(bool xMajor, float a, float b);
  void restoreMaskRescaled();

 private:
  void move(int64_t way);
  void rescale(float factor, float half);

  uint32_t mask_ = ~0u, savedMask_ = 0;
  int length_ = 32, bit_ = 1;  // of the pattern, and the current bit, from 1
  int bitLength_ = pixel, into_ = 0;
  int standard_ = -1;  // among the standard masks; -1 when it is none of them
  float rest_ = 0;     // what the place in a shortened pattern is beyond `bit_`, or short of it
  LineJoint joint_;
};

// The bolder form that a standard mask takes on wide lines; other masks stay.
uint32_t substituteVariant(uint32_t mask);

// What a wide line covers on the way from one bit of its pattern to the next, in eighths: between two that are off,
// from off to on, from on to off, and between two that are on. Without the ramp of smoothed lines the first bit counts.
constexpr int patternSteps = 32;
void setPatternSteps(const float* ramp, float* steps);

}  // namespace kelvor
