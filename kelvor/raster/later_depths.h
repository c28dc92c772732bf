// Depths of pixels of which thin lines cover less than half. They come when all lines there are painted: until then
// what lies between a line and the faces behind it goes on under its soft sides.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <new>
#include <utility>

#include "base/left_out.h"

namespace kelvor {

class LaterDepths {
 public:
  // Comes before so many are left. False without memory: then the line is left out.
  bool hasRoom(int count) { return end_ - next_ >= count || makeRoom(size_t(count)); }
  // Leaves the depth of a line that covers so much of the pixel. Which it is would often be foretold wrongly.
  void leave(float& at, float depth, float weight) {
    const bool waits = weight < 0.5f;
    next_->at = &at;
    *(waits ? &next_->depth : &at) = depth;
    next_ += waits;
  }
  void write() {
    write([](float* at) -> float& { return *at; });
  }
  // Writes them to other places, which `placeOf` tells.
  template <class F>
  void write(F placeOf) {
    for (const Pixel* p = pixels_.get(); p != next_; ++p) {
      float& at = placeOf(p->at);
      at = std::max(at, p->depth);
    }
    forget();
  }
  void forget() { next_ = pixels_.get(); }

 private:
  struct Pixel {
    float *at, depth;
  };
  [[gnu::noinline]] bool makeRoom(size_t count) try {
    constexpr ptrdiff_t most = 1 << 20;  // nobody sees single ones of so many
    if (next_ - pixels_.get() > most) write();
    const size_t used = size_t(next_ - pixels_.get()), size = 2 * (used + count) + 1000;
    if (used + count <= size_t(end_ - pixels_.get())) return true;
    auto pixels = std::make_unique_for_overwrite<Pixel[]>(size);
    next_ = std::copy(pixels_.get(), next_, pixels.get()), end_ = pixels.get() + size - 1;
    pixels_ = std::move(pixels);
    return true;
  } catch (const std::bad_alloc&) { return !(leftSomethingOut = true); }

  std::unique_ptr<Pixel[]> pixels_;
  Pixel *next_ = nullptr, *end_ = nullptr;
};

}  // namespace kelvor
