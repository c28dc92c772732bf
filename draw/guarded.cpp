#include "draw/guarded.h"

#include <new>
#include <utility>

#include "base/left_out.h"
#include "system/log.h"

bool guarded(const FunctionRef<void()>& work) {
  try {
    work();
    return true;
  } catch (const std::bad_alloc&) {
    leftSomethingOut = true;
    static bool warned = false;
    if (std::exchange(warned, true)) return false;
    try {
      rd_log("Rendara Warning: no memory to draw with\n");
    } catch (const std::bad_alloc&) { warned = false; }  // the log needs some too
    return false;
  }
}
