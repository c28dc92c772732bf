#include "platform/gpu/background.h"

#include <unistd.h>

#include <atomic>
#include <exception>
#include <list>
#include <thread>
#include <utility>

#include "base/signals_blocked.h"

namespace gpu {

struct Background::Worker {
  struct Hand {
    std::atomic<bool> hasEnded = false;
    std::thread thread;
  };
  const pid_t process = getpid();  // a forked child has no such thread
  std::atomic<bool> ends = false;
  std::list<Hand> hands;
};

Background::Background() = default;
Background::~Background() { stop(); }

void Background::start(unsigned threads, std::function<bool()> step) {
  stop();
  add(threads, std::move(step));
}

void Background::add(unsigned threads, std::function<bool()> step) {
  const SignalsBlocked here;
  try {
    if (!worker_) worker_ = std::make_unique<Worker>();
    std::list<Worker::Hand>& hands = worker_->hands;
    for (auto hand = hands.begin(); hand != hands.end();)
      if (hand->hasEnded)
        hand->thread.join(), hand = hands.erase(hand);
      else
        ++hand;
    for (; threads > 0; --threads) {
      Worker::Hand& hand = hands.emplace_back();
      hand.thread = std::thread([&hand, &ends = worker_->ends, step] {
        try {
          while (!ends && step()) {}
        } catch (const std::exception&) {}  // without memory: who needs it makes it
        hand.hasEnded = true;
      });
    }
  } catch (const std::exception&) {}
}

void Background::stop() {
  if (!worker_) return;
  if (worker_->process != getpid()) return void(worker_.release());  // nobody can end it
  worker_->ends = true;
  for (Worker::Hand& hand : worker_->hands)
    if (hand.thread.joinable()) hand.thread.join();
  worker_.reset();
}

}  // namespace gpu
