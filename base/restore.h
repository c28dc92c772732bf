// Puts a value back at the end of the scope, on every way out.
#pragma once

#include <utility>

template <class T>
class Restore {
 public:
  explicit Restore(T& place) : place_(place), saved_(place) {}
  // Keeps the old value and sets a new one.
  template <class U>
  Restore(T& place, U&& value) : place_(place), saved_(place) {
    place = std::forward<U>(value);
  }
  ~Restore() { place_ = std::move(saved_); }
  Restore(const Restore&) = delete;
  Restore& operator=(const Restore&) = delete;
  const T& saved() const { return saved_; }

 private:
  T& place_;
  T saved_;
};

template <class T>
Restore(T&) -> Restore<T>;
template <class T, class U>
Restore(T&, U&&) -> Restore<T>;

// Runs a callable at the end of the scope, on every way out.
template <class F>
class AtExit {
 public:
  explicit AtExit(F f) : f_(std::move(f)) {}
  ~AtExit() { f_(); }
  AtExit(const AtExit&) = delete;
  AtExit& operator=(const AtExit&) = delete;

 private:
  F f_;
};
