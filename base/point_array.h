// Points as callers have them, two or three floats or doubles each, and the flags that travel with a line string.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/vec.h"

// A view of the caller's points: a count and one of four layouts. Points of two coordinates have z = 0.
class PointArray {
 public:
  enum class Kind : uint8_t { Float3, Float2, Double3, Double2 };

  PointArray() = default;
  PointArray(size_t count, const Vec3f* points) : count_(count), data_(points), kind_(Kind::Float3) {}
  PointArray(size_t count, const Vec2f* points) : count_(count), data_(points), kind_(Kind::Float2) {}
  PointArray(size_t count, const Vec3d* points) : count_(count), data_(points), kind_(Kind::Double3) {}
  PointArray(size_t count, const Vec2d* points) : count_(count), data_(points), kind_(Kind::Double2) {}

  size_t size() const { return data_ ? count_ : 0; }
  bool empty() const { return size() == 0; }
  Kind kind() const { return kind_; }
  bool isFloat() const { return kind_ == Kind::Float3 || kind_ == Kind::Float2; }
  bool is3d() const { return kind_ == Kind::Float3 || kind_ == Kind::Double3; }

  // The points themselves; null when they have another layout.
  const Vec3f* float3() const { return as<Vec3f>(Kind::Float3); }
  const Vec2f* float2() const { return as<Vec2f>(Kind::Float2); }
  const Vec3d* double3() const { return as<Vec3d>(Kind::Double3); }
  const Vec2d* double2() const { return as<Vec2d>(Kind::Double2); }

  // Calls f with a pointer of the right type, so that a loop over the points asks for the layout once.
  template <class F>
  decltype(auto) visit(F&& f) const {
    switch (kind_) {
      case Kind::Float2:
        return f(static_cast<const Vec2f*>(data_));
      case Kind::Double3:
        return f(static_cast<const Vec3d*>(data_));
      case Kind::Double2:
        return f(static_cast<const Vec2d*>(data_));
      default:
        return f(static_cast<const Vec3f*>(data_));
    }
  }

  // One point of any layout.
  Vec3d operator[](size_t i) const {
    return visit([i](const auto* points) { return to<double>(widened(points[i])); });
  }

  // Points from `first` on.
  PointArray part(size_t first, size_t count) const {
    return visit([&](const auto* points) { return PointArray(count, points + first); });
  }

  template <class T>
  static constexpr Vec3<T> widened(Vec3<T> p) {
    return p;
  }
  template <class T>
  static constexpr Vec3<T> widened(Vec2<T> p) {
    return {p.x, p.y, 0};
  }

 private:
  template <class P>
  const P* as(Kind kind) const {
    return kind_ == kind ? static_cast<const P*>(data_) : nullptr;
  }

  size_t count_ = 0;
  const void* data_ = nullptr;
  Kind kind_ = Kind::Float3;
};

// Flags of a line string, from the element that draws it down to the back end. Of lines that are cut, or come in parts,
// JoinedLines finds out which ends meet.
namespace LineFlag {
enum : uint32_t {
  Closed = 0x1,                            // a piece of a line: the pattern may run on in the next one
  JoinStart = 0x2,                         // the start joins the end of the line: the piece begins a closed outline
  JoinEnd = 0x4,                           // the end joins the start of the line: the piece ends a closed outline
  Smooth = 0x20,                           // the line is a smooth curve
  LoneSegment = 0x40,                      // the segment is one of a longer string, and looks as in it
  Segments = 0x100,                        // the points are separate segments, two each
  ScaledPattern = 0x200,                   // the pattern follows the screen, not the string
  Apart = 0x400,                           // the segments are lines of their own, also where they meet
  GoesOn = 0x10000,                        // the pattern runs on from the string that was drawn before
  Unseen = 0x20000,                        // nothing is drawn, but the pattern runs on over it
  Outline = Closed | JoinStart | JoinEnd,  // a whole closed outline whose last point repeats the first
  SmoothOutline = Outline | Smooth,
};
}
