// A plane beside those of a picture, which all targets share; 0 where nobody has written.
#pragma once

#include <cstddef>

#include "base/function_ref.h"
#include "kelvor/raster/draw_state.h"
#include "platform/zeroed_array.h"

namespace kelvor {

template <class T>
class ScratchPlane {
 public:
  // Of as many channels as the pixels of a target have, counted from where its raster begins; null without memory for
  // it. Calls settle() before the old one goes.
  T* of(const RasterTarget& target, FunctionRef<void()> settle, size_t channels = 1) {
    const size_t needed = channels * size_t(target.width) * size_t(target.height);
    if (size_ < needed) {
      settle();
      values_ = makeZeroedArray<T>(needed);
      size_ = values_ ? needed : 0;
    }
    return values_ ? values_.get() - ptrdiff_t(channels) * target.first() : nullptr;
  }

 private:
  size_t size_ = 0;
  ZeroedArray<T> values_;
};

}  // namespace kelvor
