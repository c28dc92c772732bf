// Joins segments that meet into lines, so that patterns run on along them and wide ones have no seams.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/function_ref.h"
#include "base/vec.h"

// Keeps its memory from call to call; nothing else.
class LineChains {
 public:
  // A closed line ends with its first point.
  using Draw = FunctionRef<void(size_t count, const Vec3f* points, bool closed)>;

  // Points of separate segments, two each. Lines end where one or more than two of these meet.
  void draw(size_t count, const Vec3f* points, Draw draw);

 private:
  struct End {
    uint32_t first = 0, last = 0;  // points that lie there, counted from 1
    uint32_t count = 0;
  };
  End& endAt(const Vec3f* points, size_t i);
  void follow(const Vec3f* points, size_t from);

  std::vector<uint32_t> places_;  // by the hash of a point: the first one there, counted from 1
  std::vector<End> ends_;         // by the first point there
  std::vector<bool> drawn_;       // segments
  std::vector<Vec3f> line_;
};
