// Threads that help the calling one. They start with the first job and wait for the next.
#pragma once

#include <atomic>

class Crew {
 public:
  static constexpr int most = 16;  // threads, with the caller
  // The number of the thread that runs a task; the caller's is 0. Tasks keep what takes room by it: some threads have
  // but 128 KB of stack.
  static int thread();

  // Tasks 0 .. count - 1, which threads take in this order. They do not throw.
  struct Job {
    int count = 0;
    virtual void run(int task) = 0;

   protected:
    ~Job() = default;
  };

  // The one of this process. Its threads never end: the process may do so at any time, also while one is painted.
  static Crew& ofProcess();

  // False when the caller has but one core, or no memory for threads.
  bool present();
  // The others, who are present, begin; a job before it is finished first. The job stays until `finish`.
  void start(Job& job);
  // Whether the others wait for a job: they have done the last one, or there was none.
  bool isFree() const;
  // Helps with what is left and returns when all is done.
  void finish();

 private:
  struct Threads;
  Crew() = default;

  Threads* threads_ = nullptr;
  Job* job_ = nullptr;
};

// Calls work(i) for 0 to count - 1, on all threads where that pays.
template <class Work>
void share(int count, Work work) {
  struct Job final : Crew::Job {
    const Work& work;
    explicit Job(const Work& w) : work(w) {}
    void run(int task) override { work(task); }
  } job(work);
  job.count = count;
  Crew& crew = Crew::ofProcess();
  if (count > 1 && crew.present())
    crew.start(job), crew.finish();
  else
    for (int i = 0; i < count; ++i) work(i);
}
