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
  // Where more than two segments meet all lines end, or those that run on do so.
  enum class Crossings { End, RunOn };
  // Lines begin with a segment as it came, or on the left, whatever came first: two elements that share a line draw the
  // same dashes, and round what turns they stay.
  enum class Start { Given, Left };
  // A closed line ends with its first point.
  using Draw = FunctionRef<void(size_t count, const Vec3f* points, bool closed)>;

  // Points of separate segments, two each.
  void draw(size_t count, const Vec3f* points, Crossings crossings, Start start, Draw draw);
  // Of the line that is being drawn, the point at which each segment begins.
  const std::vector<size_t>& starts() const { return starts_; }

 private:
  static constexpr uint32_t none = ~0u;

  uint32_t firstAt(const Vec3f* points, size_t i);
  void join(uint32_t a, uint32_t b) { partners_[a] = b, partners_[b] = a; }
  void joinStraight(const Vec3f* points, uint32_t first);
  void follow(const Vec3f* points, size_t from);
  void beginLeft(bool closed);

  std::vector<uint32_t> places_;    // by the hash of a point: the first one there, counted from 1
  std::vector<uint32_t> next_;      // by point: another one in its place
  std::vector<uint32_t> meetings_;  // the first points of places that have several
  std::vector<uint32_t> partners_;  // by point: the one at which its line goes on
  std::vector<bool> drawn_;         // segments
  std::vector<Vec3f> line_;
  std::vector<size_t> starts_;
};
