// Room first: what is added then comes whole, also when memory is short.
#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

// Room for n more elements, growing by half, and by some at least, so that a steady frame allocates nothing.
template <class T>
void makeRoom(std::vector<T>& list, size_t n, size_t least = 0) {
  if (list.capacity() - list.size() < n) list.reserve(list.size() + std::max({list.size() / 2, n, least}));
}
