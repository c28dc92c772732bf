// Short-lived arrays of vertices and other plain records, dropped all at once.
#pragma once

#include <cstddef>
#include <memory>
#include <memory_resource>
#include <new>
#include <type_traits>

class VertexArena {
 public:
  VertexArena() = default;
  VertexArena(const VertexArena&) = delete;
  VertexArena& operator=(const VertexArena&) = delete;

  // Room for n records, which hold nothing yet; valid until `clear`.
  template <class T>
  T* array(size_t n) {
    static_assert(std::is_trivially_destructible_v<T>, "records are dropped without a call");
    if (n > size_t(-1) / 2 / sizeof(T)) throw std::bad_array_new_length();
    T* records = static_cast<T*>(memory_.allocate(n * sizeof(T), alignof(T)));
    std::uninitialized_default_construct_n(records, n);
    return records;
  }
  void clear() { memory_.release(); }

 private:
  alignas(std::max_align_t) std::byte first_[3600];
  // Keeps what is released, so that the next draw finds it.
  std::pmr::unsynchronized_pool_resource blocks_{{.largest_required_pool_block = 1 << 20}};
  std::pmr::monotonic_buffer_resource memory_{first_, sizeof first_, &blocks_};
};
