// Two vectors that take each step together: one goes on while the other waits for its numbers. Left to themselves,
// processors look less far ahead than long sums take.
#pragma once

#include "kelvor/raster/lanes.h"

namespace kelvor::kelvor_lanes {

// Does arithmetic on two vectors at a time: a Pair holds both, and each operator and function here
// treats the first halves and then the second ones alike, with no value passing from one half to
// the other. Sums written with these operators and named functions can so take PairOfFloats and
// PairOfInts where they took Floats and Ints, and each half gets the numbers that it would get
// alone.
KELVOR_VECTORS

template <class V>
struct Pair {
  V first, second;

  Pair(const V& a, const V& b) : first(a), second(b) {}
  // Not explicit, so that a single vector may stand beside a pair: in pair * v both halves are
  // multiplied by v.
  Pair(const V& both) : first(both), second(both) {}

  friend Pair operator+(const Pair& a, const Pair& b) { return {a.first + b.first, a.second + b.second}; }
  friend Pair operator-(const Pair& a, const Pair& b) { return {a.first - b.first, a.second - b.second}; }
  friend Pair operator*(const Pair& a, const Pair& b) { return {a.first * b.first, a.second * b.second}; }
  // The bit operators are for pairs of integers. In Pair<Floats> their bodies are not compiled
  // until someone calls them, so they do no harm there.
  friend Pair operator&(const Pair& a, const Pair& b) { return {a.first & b.first, a.second & b.second}; }
  friend Pair operator|(const Pair& a, const Pair& b) { return {a.first | b.first, a.second | b.second}; }
  friend Pair operator<<(const Pair& a, const Pair& b) { return {a.first << b.first, a.second << b.second}; }
  friend Pair operator<<(const Pair& a, int by) { return {a.first << by, a.second << by}; }
  friend Pair operator>>(const Pair& a, int by) { return {a.first >> by, a.second >> by}; }
};
using PairOfFloats = Pair<Floats>;
using PairOfInts = Pair<Ints>;

inline PairOfFloats floats(const PairOfInts& v) { return {floats(v.first), floats(v.second)}; }
inline PairOfInts ints(const PairOfFloats& v) { return {ints(v.first), ints(v.second)}; }
inline PairOfFloats floor(const PairOfFloats& v) { return {floor(v.first), floor(v.second)}; }
inline PairOfFloats truncated(const PairOfFloats& v) { return {truncated(v.first), truncated(v.second)}; }
inline PairOfFloats root(const PairOfFloats& v) { return {root(v.first), root(v.second)}; }
inline PairOfFloats larger(const PairOfFloats& a, const PairOfFloats& b) {
  return {larger(a.first, b.first), larger(a.second, b.second)};
}
inline PairOfFloats smaller(const PairOfFloats& a, const PairOfFloats& b) {
  return {smaller(a.first, b.first), smaller(a.second, b.second)};
}
// Takes the place of mask ? a : b, which works on plain vectors but cannot be overloaded for a
// struct.
inline PairOfFloats choose(const PairOfInts& mask, const PairOfFloats& a, const PairOfFloats& b) {
  return {choose(mask.first, a.first, b.first), choose(mask.second, a.second, b.second)};
}
inline PairOfFloats lookUp(const float* table, const PairOfInts& i) {
  return {lookUp(table, i.first), lookUp(table, i.second)};
}
inline PairOfFloats gather(const float* table, const PairOfInts& i) {
  return {gather(table, i.first), gather(table, i.second)};
}

KELVOR_VECTORS_END

}  // namespace kelvor::kelvor_lanes
