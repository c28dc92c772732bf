// Storage of element geometry: blocks of any size, carved from chunks and joined again when they are freed.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <new>
#include <span>
#include <type_traits>
#include <utility>

// A block freed twice, or one whose end was overwritten, throws a text. Payloads are aligned to 8 bytes.
class GenericPool {
 public:
  GenericPool() = default;
  ~GenericPool() { clear(); }
  GenericPool(const GenericPool&) = delete;
  GenericPool& operator=(const GenericPool&) = delete;

  void* alloc(size_t bytes);
  void free(void* payload);  // null does nothing
  void clear();

  // A copy of these records that nobody changes. Who keeps the same as the one before shares it.
  template <class T>
  const T* keepAlike(std::span<const T> records) {
    check<T>();
    return static_cast<const T*>(keepAlike(records.data(), records.size_bytes()));
  }
  void freeAlike(const void* kept);  // null does nothing

  template <class T, class... A>
  T* make(A&&... a) {
    check<T>();
    return ::new (alloc(sizeof(T))) T{std::forward<A>(a)...};
  }
  // n records, which hold nothing yet.
  template <class T>
  T* array(size_t n) {
    check<T>();
    if (n > size_t(-1) / 2 / sizeof(T)) throw std::bad_array_new_length();
    T* records = static_cast<T*>(alloc(n * sizeof(T)));
    std::uninitialized_default_construct_n(records, n);
    return records;
  }

 private:
  template <class T>
  static void check() {
    static_assert(std::is_trivially_destructible_v<T>, "the pool is cleared without a call");
    static_assert(alignof(T) <= 8);
  }

  // Sizes are counted in words. The tags of a block are its size, negative while it is allocated.
  struct Word {
    int16_t own, lower;  // the lower neighbour's tag, 0 above the part that is not carved yet
    int32_t unused;
  };
  struct FreeBlock {
    Word tags;
    FreeBlock *next, *previous;
  };
  static constexpr int32_t chunkWords = 1000;
  struct Chunk {
    Word words[chunkWords + 1];  // the last one closes the chunk
    Chunk *older, *newer;
  };
  struct LargeBlock {
    LargeBlock *next, *previous;
    uint64_t zero;  // no small block's tags are 0
  };

  // Before what is shared. The newest one counts as used until there is another.
  struct Alike {
    uint32_t users, bytes;
  };

  const void* keepAlike(const void* records, size_t bytes);
  void leave(Alike* block);
  Word* carve(int32_t words);
  void newChunk();
  void freeBlock(Word* block);
  void insertFree(Word* block);
  void unlinkFree(Word* block);

  std::mutex lock_;
  LargeBlock* large_ = nullptr;
  Chunk* current_ = nullptr;
  int32_t frontWords_ = 0;
  std::array<FreeBlock*, chunkWords> bins_{};  // free blocks by size
  std::mutex alikeLock_;                       // comes before the other
  Alike* newest_ = nullptr;
};
