// Threads that help the calling one with a loop. They start with the first loop and wait for the next.
#pragma once

#include <atomic>
#include <cfenv>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "base/function_ref.h"

namespace kelvor {

class Workers {
 public:
  Workers() = default;
  Workers(const Workers&) = delete;
  Workers& operator=(const Workers&) = delete;
  ~Workers();

  // False when the caller has but one core.
  bool present();
  // Calls job(0) .. job(count - 1) on any thread and in any order, and returns when all are done. Jobs do not throw.
  void run(int count, FunctionRef<void(int)> job);

 private:
  void start();
  void help();
  void takeJobs(FunctionRef<void(int)> job, int count);

  std::vector<std::thread> threads_;
  bool started_ = false;
  std::atomic<int> next_ = 0;
  std::mutex mutex_;  // guards what follows
  std::condition_variable wake_, idle_;
  const FunctionRef<void(int)>* job_ = nullptr;
  int count_ = 0, busy_ = 0;
  std::fenv_t rounding_;  // of the caller: every thread computes the same bits
  bool ends_ = false;
};

}  // namespace kelvor
