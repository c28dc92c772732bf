#include "kelvor/crew.h"

#include <unistd.h>

#include <algorithm>
#include <cfenv>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <new>
#include <thread>
#include <utility>
#include <vector>

#include "platform/os.h"

namespace kelvor {

struct Crew::Threads {
  const pid_t process = getpid();  // a forked child has none of them
  std::vector<std::thread> all;
  std::atomic<int> next = 0;
  std::mutex mutex;  // guards what follows
  std::condition_variable wake, idle;
  Job* job = nullptr;
  int busy = 0;
  std::fenv_t rounding;  // of the caller: every thread computes the same bits
  bool end = false;

  Threads() {
    const unsigned cores = std::min(usableCores(), 16u);
    try {
      all.reserve(cores - 1);
      while (all.size() + 1 < cores) all.emplace_back([this] { help(); });
    } catch (const std::exception&) {  // those that did start are enough
    }
  }
  ~Threads() {
    {
      const std::lock_guard lock(mutex);
      end = true;
    }
    wake.notify_all();
    for (std::thread& t : all) t.join();
  }

  void takeTasks(Job& from) {
    for (int i; (i = next++) < from.count;) from.run(i);
  }
  void help() {
    std::unique_lock lock(mutex);
    for (;;) {
      wake.wait(lock, [this] { return end || job; });
      if (end) return;
      Job& mine = *job;
      std::fesetenv(&rounding);
      ++busy;
      lock.unlock();
      takeTasks(mine);
      lock.lock();
      job = nullptr;  // all are taken
      if (--busy == 0) idle.notify_one();
    }
  }
};

// Threads end before the library's code goes.
struct Crew::AtExit {
  ~AtExit() { ofProcess().stop(); }
};

Crew& Crew::ofProcess() {
  static Crew& crew = *new Crew;
  static AtExit atExit;
  return crew;
}

void Crew::stop() {
  finish();
  stopped_ = true;
  if (threads_ && threads_->process == getpid()) delete threads_;
  threads_ = nullptr;
}

// Those of a parent process are left where they are, with what they had begun: nobody can end them.
bool Crew::present() {
  if (stopped_) return false;
  if (!threads_ || threads_->process != getpid()) job_ = nullptr, threads_ = new (std::nothrow) Threads;
  return threads_ && !threads_->all.empty();
}

void Crew::start(Job& job) {
  finish();
  job_ = &job;
  Threads& t = *threads_;
  {
    const std::lock_guard lock(t.mutex);
    t.next = 0, t.job = &job;
    std::fegetenv(&t.rounding);
  }
  t.wake.notify_all();
}

void Crew::finish() {
  if (!job_) return;
  Job& job = *std::exchange(job_, nullptr);
  Threads& t = *threads_;
  if (t.process != getpid()) return;  // what its parent had begun is lost to a forked child
  t.takeTasks(job);
  std::unique_lock lock(t.mutex);
  t.job = nullptr;
  t.idle.wait(lock, [&t] { return t.busy == 0; });
}

void Crew::run(int count, FunctionRef<void(int)> task) {
  struct Call : Job {
    FunctionRef<void(int)> task;
    explicit Call(FunctionRef<void(int)> f) : task(f) {}
    void run(int i) override { task(i); }
  } call(task);
  call.count = count;
  if (!present()) {
    for (int i = 0; i < count; ++i) task(i);
    return;
  }
  start(call);
  finish();
}

}  // namespace kelvor
