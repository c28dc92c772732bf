// Where calls of the host enter the library. Inside it the exported functions have the names of C++; the build writes
// for each one the function that the host calls (script/interface.cmake).
#pragma once

#include <cstdint>
#include <exception>
#include <type_traits>

#include "displaylist/builder.h"

#define RD_HOST extern "C" __attribute__((visibility("default")))

// Logs that memory, or what else the system gives, ran out in a call, and takes out what it left unfinished. Returns
// the answer of a call that gives a status or a number.
int32_t leaveOutRest(const char* call, const std::exception& why) noexcept;

template <class Call>
auto callFromHost(const char* name, Call call) -> decltype(call()) {
  newestGeometry = {};
  try {
    return call();
  } catch (const std::exception& why) {
    [[maybe_unused]] const int32_t answer = leaveOutRest(name, why);
    using Answer = decltype(call());
    if constexpr (std::is_same_v<Answer, int32_t> || std::is_same_v<Answer, uint32_t>)
      return Answer(answer);
    else
      return Answer();
  }
}
