// What a host's compiler throws may be nothing that this one's handlers know, nor its destructors.
#pragma once

#include <type_traits>

// Such an exception becomes one of the standard library; all others go on as they are.
void runCatching(void (*call)(void*), void* context);

template <class Call>
auto catching(Call call) -> decltype(call()) {
  if constexpr (std::is_void_v<decltype(call())>) {
    runCatching([](void* context) { (*static_cast<Call*>(context))(); }, &call);
  } else {
    decltype(call()) answer{};
    auto keep = [&] { answer = call(); };
    runCatching([](void* context) { (*static_cast<decltype(keep)*>(context))(); }, &keep);
    return answer;
  }
}
