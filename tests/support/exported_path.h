// Paths as a host gets them from an export, with their cubics as lines.
#pragma once

#include <cstdint>
#include <vector>

#include "base/vec.h"

inline std::vector<std::vector<Vec2f>> linesOfPath(int32_t count, const uint8_t* ops, const float* p) {
  constexpr int steps = 32;
  std::vector<std::vector<Vec2f>> loops;
  const auto next = [&] { return p += 2, Vec2f{p[-2], p[-1]}; };
  for (int32_t i = 0; i < count; ++i) {
    if (ops[i] == 'm') loops.push_back({next()});
    if (ops[i] == 'l') loops.back().push_back(next());
    if (ops[i] != 'c') continue;
    const Vec2f a = loops.back().back(), b = next(), c = next(), d = next();
    for (int k = 1; k <= steps; ++k) {
      const float t = float(k) / steps, u = 1 - t;
      loops.back().push_back(a * (u * u * u) + b * (3 * u * u * t) + c * (3 * u * t * t) + d * (t * t * t));
    }
  }
  return loops;
}
