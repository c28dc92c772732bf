#include "platform/gpu/background.h"

#include <unistd.h>

#include <atomic>
#include <exception>
#include <thread>
#include <utility>
#include <vector>

#include "base/signals_blocked.h"

namespace gpu {

struct Background::Worker {
  const pid_t process = getpid();  // a forked child has no such thread
  std::atomic<bool> ends = false;
  std::function<bool()> step;
  std::vector<std::thread> threads;
};

Background::Background() = default;
Background::~Background() { stop(); }

void Background::start(unsigned threads, std::function<bool()> step) {
  stop();
  const SignalsBlocked here;
  try {
    worker_ = std::make_unique<Worker>();
    worker_->step = std::move(step), worker_->threads.reserve(threads);
    while (worker_->threads.size() < threads)
      worker_->threads.emplace_back([&worker = *worker_] {
        try {
          while (!worker.ends && worker.step()) {}
        } catch (const std::exception&) {}  // without memory: who needs it makes it
      });
  } catch (const std::exception&) {}
}

void Background::stop() {
  if (!worker_) return;
  if (worker_->process != getpid()) return void(worker_.release());  // nobody can end it
  worker_->ends = true;
  for (std::thread& thread : worker_->threads) thread.join();
  worker_.reset();
}

}  // namespace gpu
