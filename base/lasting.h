// A global that is never destroyed: threads of the host may use it until the process has ended.
#pragma once

template <class T>
union Lasting {
  T value;
  constexpr Lasting() : value() {}
  ~Lasting() {}
};
