// Signals are the host's: threads that start while this lives leave them to its own, but for those of their own faults.
#pragma once

#include <cstddef>

class SignalsBlocked {
 public:
  SignalsBlocked();
  ~SignalsBlocked();
  SignalsBlocked(const SignalsBlocked&) = delete;

 private:
  alignas(8) std::byte before_[128];  // of the system
};
