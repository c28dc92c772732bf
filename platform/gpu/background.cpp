#include "platform/gpu/background.h"

#include <unistd.h>

#include <atomic>
#include <exception>
#include <thread>
#include <utility>

#include "base/signals_blocked.h"

namespace gpu {

struct Background::Worker {
  const pid_t process = getpid();  // a forked child has no such thread
  std::atomic<bool> ends = false;
  std::thread thread;
};

Background::Background() = default;
Background::~Background() { stop(); }

void Background::start(std::function<bool()> step) {
  stop();
  const SignalsBlocked here;
  try {
    auto made = std::make_unique<Worker>();
    made->thread = std::thread([step = std::move(step), &ends = made->ends] {
      try {
        while (!ends && step()) {}
      } catch (const std::exception&) {}  // without memory: who needs it makes it
    });
    worker_ = std::move(made);
  } catch (const std::exception&) {}
}

void Background::stop() {
  if (!worker_) return;
  if (worker_->process != getpid()) return void(worker_.release());  // nobody can end it
  worker_->ends = true;
  worker_->thread.join();
  worker_.reset();
}

}  // namespace gpu
