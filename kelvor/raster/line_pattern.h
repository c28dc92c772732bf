// The on/off pattern of thin lines, walked pixel by pixel.
#pragma once

#include <cstdint>

#include "base/vec.h"
#include "kelvor/raster/line_joint.h"

namespace kelvor {

class LinePattern {
 public:
  // Bits from the most significant one down, each for `scale` pixels; a mask of 0 is a solid line.
  void init(uint32_t mask, int scale = 1);
  void restart() { bit_ = repeat_ = 1, rest_ = 0, joint_ = {}; }
  int scale() const { return scale_; }
  uint32_t mask() const { return mask_; }
  int length() const { return length_; }
  int position() const { return (bit_ - 1) * scale_ + repeat_ - 1; }  // the pixel that is due
  // Goes to pixel p of the pattern repeated endlessly.
  void setPositionModulo(int p);
  // A line goes on in the pixel in which another one has ended: both have it.
  void goOn() {
    if (!joint_.begins()) skip(int64_t(length_) * scale_ - 1);
    joint_ = {};
  }
  // Where the next segment begins.
  const LineJoint& joint() const { return joint_; }
  void setJoint(const LineJoint& joint) { joint_ = joint; }
  // Leaves out the next pixels.
  void skip(int64_t pixels);
  // Leaves out the pixels of a segment from a to b.
  void pass(Vec2f a, Vec2f b, bool smoothed);
  // Goes on to a place of a segment from a to b that is drawn only from there on.
  void passTo(Vec2f place, Vec2f a, Vec2f b, bool smoothed);
  // Whether the pixel that is due is drawn.
  bool nextPixel() {
    const bool on = mask_ >> (length_ - bit_) & 1;
    if (repeat_ < scale_) return ++repeat_, on;
    bit_ = bit_ < length_ ? bit_ + 1 : 1, repeat_ = 1;
    return on;
  }
  // Shortens a standard pattern for a slanted line with these differences, so that its dashes keep their length; not
  // twice.
  void foreshorten(bool xMajor, float a, float b);
  void restoreMaskRescaled();

 private:
  void rescale(float factor, float half);

  uint32_t mask_ = ~0u, savedMask_ = 0;
  int length_ = 32, bit_ = 1;  // of the pattern, and the current bit, from 1
  int scale_ = 1, repeat_ = 1;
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
