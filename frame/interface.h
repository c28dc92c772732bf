// Where calls of the host enter the library. Inside it the exported functions have the names of C++; the build writes
// for each one the function that the host calls (script/interface.cmake).
#pragma once

#include <cxxabi.h>

#include <cstdint>
#include <type_traits>

#include "base/left_out.h"
#include "base/restore.h"
#include "displaylist/builder.h"
#include "platform/floats.h"
#include "rendara/base.h"

#define RD_HOST extern "C" RD_VISIBLE

// Logs what ended a call early: memory, or what else the system gives, ran out, or a callback of the host threw
// something. Takes out what the call left unfinished, and returns the answer of one that gives a status or a number.
int32_t leaveOutRest(const char* call) noexcept;
// The same for one that went on without what it had no memory for.
int32_t tellWhatWasLeftOut(const char* call) noexcept;

template <class Call>
auto callFromHost(const char* name, Call call) -> decltype(call()) {
  newestGeometry = {};
  const UsualFloats usual;
  // A callback of the host may call, too.
  const AtExit outer([left = leftSomethingOut.exchange(false)] { leftSomethingOut = left; });
  try {
    if constexpr (std::is_void_v<decltype(call())>) {
      call();
      if (leftSomethingOut) tellWhatWasLeftOut(name);
    } else {
      const auto answer = call();
      const int32_t status = leftSomethingOut ? tellWhatWasLeftOut(name) : 0;
      if constexpr (std::is_same_v<decltype(call()), int32_t> || std::is_same_v<decltype(call()), uint32_t>)
        if (status && !answer) return decltype(call())(status);
      return answer;
    }
  } catch (const abi::__forced_unwind&) {
    throw;  // the host ends this thread
  } catch (...) {
    [[maybe_unused]] const int32_t answer = leaveOutRest(name);
    using Answer = decltype(call());
    if constexpr (std::is_same_v<Answer, int32_t> || std::is_same_v<Answer, uint32_t>)
      return Answer(answer);
    else
      return Answer();
  }
}
