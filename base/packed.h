// Three floats in one register: what is done to x, y and z takes one instruction.
#pragma once

#include "base/sse.h"
#include "base/vec.h"

// The operators of C++ work on it; the fourth float counts for nothing.
using Packed = __m128;

inline void store(Vec3f& to, Packed from) {
  _mm_storel_pi(reinterpret_cast<__m64*>(&to), from);
  _mm_store_ss(&to.z, _mm_movehl_ps(from, from));
}

inline Vec3f unpacked(Packed p) { return {p[0], p[1], p[2]}; }

// Turns points and directions. All sums run as in products of a matrix.
struct PackedTurn {
  const Packed x, y, z;  // the axes, turned

  explicit PackedTurn(const Mat3f& m)
      : x{m[0].x, m[1].x, m[2].x, 0}, y{m[0].y, m[1].y, m[2].y, 0}, z{m[0].z, m[1].z, m[2].z, 0} {}
  Packed operator()(const Vec3f& p) const { return x * p.x + y * p.y + z * p.z; }
};
