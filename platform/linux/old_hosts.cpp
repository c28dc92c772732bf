// Hosts built before the interface had its header call this function.

#include <cstdint>

extern "C" __attribute__((visibility("default"), symver("initialize@RENDARA_0"))) int32_t initializeOldHost() {
  return 0;
}
