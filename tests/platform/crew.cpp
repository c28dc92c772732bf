/*
 * Runs one job with changing counts and checks how often each index ran.
 */
#include "platform/crew.h"

#include <gtest/gtest.h>

TEST(Crew, DoesEachTaskOnce) {
  struct Count final : Crew::Job {
    std::atomic<int> done[100] = {};
    void run(int i) override { ++done[i]; }
  } job;
  Crew& crew = Crew::ofProcess();
  if (!crew.present()) GTEST_SKIP() << "one core";
  for (int round = 0; round < 500; ++round) {
    job.count = round % 100 + 1;
    crew.start(job), crew.finish();
  }
  // Every count from 1 to 100 comes five times, and index 99 runs only at count 100.
  for (int i = 0; i < 100; ++i) EXPECT_EQ(job.done[i], 5 * (100 - i));
}
