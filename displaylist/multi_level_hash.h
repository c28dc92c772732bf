// Finds records by a number that they carry. The table grows by opening a larger level; entries follow as they are
// looked up, so no single insert moves them all.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <new>
#include <type_traits>
#include <utility>

#include "displaylist/record_pool.h"

// `Key` and `Next` are the members of T that hold the number and the chain; `First` is the size of the first level.
// Entries of one key that were put in one after the other form a run, which stays together.
template <class T, auto Key, auto Next, size_t First = 29, size_t Levels = 5, class Lock = NoLock>
class MultiLevelHash {
 public:
  using KeyType = std::remove_cvref_t<decltype(std::declval<T&>().*Key)>;

  MultiLevelHash() = default;
  MultiLevelHash(const MultiLevelHash&) = delete;
  MultiLevelHash& operator=(const MultiLevelHash&) = delete;

  void insert(T* entry) { insert(entry, entry); }
  // A chain of entries that all have the key of the first.
  void insert(T* first, T* last) {
    std::lock_guard guard(lock_);
    if (levelCount_ == 0) grow();
    count_ += length(first, last);
    push(first, last);
    if (count_ > threshold_) grow();
  }

  // A chain that follows an entry of its key which is in the table.
  void insertBehind(T* before, T* first, T* last) {
    std::lock_guard guard(lock_);
    look(before->*Key);  // from now on it is in the newest level
    count_ += length(first, last);
    last->*Next = std::exchange(before->*Next, first);
    if (count_ > threshold_) grow();
  }

  // The first entry of the key's run, or null.
  T* find(KeyType key) {
    std::lock_guard guard(lock_);
    return look(key);
  }

  // Removes the chosen ones of the key's run and returns them as a chain, from the last to the first.
  template <class Choose>
  T* take(KeyType key, Choose chosen) {
    std::lock_guard guard(lock_);
    T* taken = nullptr;
    if (!look(key)) return taken;
    for (T** link = &bucket(levelCount_ - 1, key); *link && (*link)->*Key == key;) {
      T* const entry = *link;
      if (!chosen(*entry)) {
        link = &(entry->*Next);
        continue;
      }
      *link = std::exchange(entry->*Next, taken);
      taken = entry;
      --count_;
    }
    return taken;
  }

  // Removes a part of its key's run: what lies from `first` to `last`, behind `before` or, for null, at its beginning.
  void removePart(T* before, T* first, T* last) {
    std::lock_guard guard(lock_);
    look(first->*Key);  // from now on it is at the head of its bucket
    (before ? before->*Next : bucket(levelCount_ - 1, first->*Key)) = last->*Next;
    last->*Next = nullptr;
    count_ -= length(first, last);
  }

  // Removes this very entry; false when it is not in the table.
  bool remove(T* entry) {
    std::lock_guard guard(lock_);
    for (size_t level = levelCount_; level-- > 0;)
      for (T** link = &bucket(level, entry->*Key); *link; link = &((*link)->*Next))
        if (*link == entry) {
          *link = entry->*Next;
          entry->*Next = nullptr;
          --count_;
          if (level + 1 < levelCount_) --older_;
          return true;
        }
    return false;
  }

  // Forgets all entries without a look at them.
  void clear() {
    std::lock_guard guard(lock_);
    if (levelCount_ == 0) return;
    if (count_ != 0) std::fill_n(levels_[0].get(), size(0), nullptr);
    for (size_t level = 1; level < levelCount_; ++level) levels_[level].reset();
    levelCount_ = 1;
    count_ = older_ = 0;
    threshold_ = 10 * size(0);
  }

  size_t count() const { return count_; }
  // Entries that still wait in smaller levels.
  size_t olderCount() const { return older_; }
  size_t bucketCount() const { return levelCount_ ? size(levelCount_ - 1) : 0; }

 private:
  static constexpr std::array<size_t, 5> primes = {29, 293, 2953, 29573, 295703};
  static constexpr size_t firstPrime() {
    size_t i = 0;
    while (i < primes.size() && primes[i] != First) ++i;
    return i;
  }
  static_assert(Levels > 0 && firstPrime() + Levels <= primes.size());
  static constexpr size_t size(size_t level) { return primes[firstPrime() + level]; }

  T*& bucket(size_t level, KeyType key) { return levels_[level].get()[static_cast<size_t>(key) % size(level)]; }
  static T* runEnd(T* entry) {
    while (entry->*Next && (entry->*Next)->*Key == entry->*Key) entry = entry->*Next;
    return entry;
  }
  static size_t length(const T* first, const T* last) {
    size_t n = 1;
    for (; first != last; first = first->*Next) ++n;
    return n;
  }
  void push(T* first, T* last) {
    T*& head = bucket(levelCount_ - 1, first->*Key);
    last->*Next = head;
    head = first;
  }

  void grow() {
    if (levelCount_ < Levels) {
      const size_t n = size(levelCount_);
      // Fresh zero pages: a large level costs nothing before it is used.
      levels_[levelCount_].reset(static_cast<T**>(std::calloc(n, sizeof(T*))));
      if (!levels_[levelCount_]) throw std::bad_alloc();
      ++levelCount_;
      older_ = count_;
      sweepBelow_ = count_ / 10;
      threshold_ = n;
    }
    threshold_ *= 10;
  }

  T* look(KeyType key) {
    if (count_ == 0) return nullptr;
    T** head = &bucket(levelCount_ - 1, key);
    T** link = head;
    while (*link && (*link)->*Key != key) link = &((*link)->*Next);
    if (T* first = *link) {
      if (link != head) {  // what is used often stays in front
        T* last = runEnd(first);
        *link = last->*Next;
        push(first, last);
      }
      return first;
    }
    return older_ ? lookInOlder(key) : nullptr;
  }

  T* lookInOlder(KeyType key) {
    for (size_t level = levelCount_ - 1; level-- > 0;) {
      T *found = nullptr, *foundEnd = nullptr;
      forEachRun(bucket(level, key), [&](T* first, T* last) {
        if (!found && first->*Key == key)
          found = first, foundEnd = last;
        else
          push(first, last);
      });
      if (!found) continue;
      if (older_ < sweepBelow_) sweep();
      push(found, foundEnd);
      return found;
    }
    return nullptr;
  }

  // Empties a bucket of an older level.
  template <class F>
  void forEachRun(T*& head, F f) {
    for (T* first = std::exchange(head, nullptr); first;) {
      T* last = runEnd(first);
      T* rest = last->*Next;
      older_ -= length(first, last);
      f(first, last);
      first = rest;
    }
  }
  void sweep() {
    for (size_t level = levelCount_ - 1; level-- > 0;)
      for (size_t i = 0; i < size(level); ++i)
        forEachRun(levels_[level].get()[i], [&](T* first, T* last) { push(first, last); });
  }

  struct Free {
    void operator()(T** p) const { std::free(p); }
  };
  [[no_unique_address]] Lock lock_;
  size_t count_ = 0, older_ = 0, sweepBelow_ = 0, threshold_ = 0;
  size_t levelCount_ = 0;
  std::unique_ptr<T*, Free> levels_[Levels];
};
