#include "platform/crew.h"

#include <unistd.h>

#include <algorithm>
#include <cstddef>
#include <exception>
#include <new>
#include <utility>

#include "base/signals_blocked.h"
#include "base/wait.h"
#include "platform/os.h"

static thread_local int threadNumber = 0;
int Crew::thread() { return threadNumber; }

// No thread waits for a lock: on a busy machine one that sleeps comes back late, and the caller with it.
struct Crew::Threads {
  static constexpr int closed = 1 << 30;

  const pid_t process = getpid();  // a forked child has none of them
  int count = 0;                   // without the caller
  std::atomic<int> next = 0;
  std::atomic<int> round = 0;        // rises with each job
  std::atomic<int> inside = closed;  // the threads that came to help; while it is closed, they go again
  Job* job = nullptr;                // changes while it is closed and nobody is inside

  Threads() {
    const int cores = int(std::min(usableCores(), unsigned(most)));
    const SignalsBlocked here;
    try {
      for (; count + 1 < cores; ++count) startThread([this, number = count + 1] { help(number); });
    } catch (const std::exception&) {  // those that did start are enough
    }
  }
  void takeTasks() {
    for (int i; (i = next++) < job->count;) job->run(i);
  }
  void help(int number) {
    threadNumber = number;
    for (int seen = 0;;) {
      waitWhile(round, seen);
      seen = round;
      if (!(++inside & closed)) takeTasks();
      if (--inside == closed) wakeAll(inside);
    }
  }
};

Crew& Crew::ofProcess() {
  alignas(Crew) static std::byte place[sizeof(Crew)];  // there is one, whatever memory is left
  static Crew& crew = *new (place) Crew;
  return crew;
}

// Those of a parent process are left where they are, with what they had begun: nobody can end them.
bool Crew::present() {
  if (!job_ && usableCores() == 1) return false;  // who is at work stays until that is done
  if (!threads_ || threads_->process != getpid()) job_ = nullptr, threads_ = new (std::nothrow) Threads;
  return threads_ && threads_->count > 0;
}

void Crew::start(Job& job) {
  finish();
  job_ = &job;
  Threads& t = *threads_;
  t.next = 0, t.job = &job;
  t.inside -= Threads::closed;
  ++t.round;
  wakeAll(t.round);
}

bool Crew::isFree() const { return !job_ || (threads_->next >= job_->count && threads_->inside == 0); }

void Crew::finish() {
  if (!std::exchange(job_, nullptr)) return;
  Threads& t = *threads_;
  if (t.process != getpid()) return;  // what its parent had begun is lost to a forked child
  t.takeTasks();
  t.inside += Threads::closed;
  for (int now; (now = t.inside) != Threads::closed;) waitWhile(t.inside, now);
}
