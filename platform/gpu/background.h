// Work that nobody waits for, on a thread of its own.
#pragma once

#include <functional>
#include <memory>

namespace gpu {

class Background {
 public:
  Background();
  ~Background();

  // Calls `step` until it returns false. What was begun before goes no further. Without memory for a thread nothing is
  // done.
  void start(std::function<bool()> step);
  // Waits for the step that is under way.
  void stop();

 private:
  struct Worker;
  std::unique_ptr<Worker> worker_;
};

}  // namespace gpu
