#include "kelvor/workers.h"

#include <algorithm>
#include <exception>

#include "platform/os.h"

namespace kelvor {

Workers::~Workers() {
  {
    const std::lock_guard lock(mutex_);
    ends_ = true;
  }
  wake_.notify_all();
  for (std::thread& t : threads_) t.join();
}

void Workers::start() {
  started_ = true;
  const unsigned cores = std::min(usableCores(), 16u);
  try {
    threads_.reserve(cores - 1);
    while (threads_.size() + 1 < cores) threads_.emplace_back([this] { help(); });
  } catch (const std::exception&) {  // those that did start are enough
  }
}

void Workers::takeJobs(FunctionRef<void(int)> job, int count) {
  for (int i; (i = next_++) < count;) job(i);
}

void Workers::help() {
  std::unique_lock lock(mutex_);
  for (;;) {
    wake_.wait(lock, [this] { return ends_ || job_; });
    if (ends_) return;
    const FunctionRef<void(int)> job = *job_;
    const int count = count_;
    std::fesetenv(&rounding_);
    ++busy_;
    lock.unlock();
    takeJobs(job, count);
    lock.lock();
    job_ = nullptr;  // all are taken
    if (--busy_ == 0) idle_.notify_one();
  }
}

bool Workers::present() {
  if (!started_) start();
  return !threads_.empty();
}

void Workers::run(int count, FunctionRef<void(int)> job) {
  if (!started_) start();
  {
    const std::lock_guard lock(mutex_);
    next_ = 0, count_ = count, job_ = &job;
    std::fegetenv(&rounding_);
  }
  wake_.notify_all();
  takeJobs(job, count);
  std::unique_lock lock(mutex_);
  job_ = nullptr;
  idle_.wait(lock, [this] { return busy_ == 0; });
}

}  // namespace kelvor
