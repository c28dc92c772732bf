// Work that nobody waits for, on threads of its own.
#pragma once

#include <functional>
#include <memory>

namespace gpu {

class Background {
 public:
  Background();
  ~Background();

  // So many threads call `step` until it returns false. What was begun before goes no further. Without memory for
  // threads fewer do it, or none.
  void start(unsigned threads, std::function<bool()> step);
  // So many more do this meanwhile.
  void add(unsigned threads, std::function<bool()> step);
  // Waits for the steps that are under way.
  void stop();

 private:
  struct Worker;
  std::unique_ptr<Worker> worker_;
};

}  // namespace gpu
