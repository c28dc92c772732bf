// Room for records that hold nothing yet: where few of many are used, clearing all would take longer than the work.
#pragma once

#include <cstddef>
#include <type_traits>

template <class T, size_t n>
class Room {
  static_assert(std::is_trivially_copyable_v<T>, "records are written without a constructor");

 public:
  static constexpr size_t size() { return n; }
  T* data() { return reinterpret_cast<T*>(bytes_); }
  T& operator[](size_t i) { return data()[i]; }

 private:
  alignas(T) std::byte bytes_[n * sizeof(T)];
};
