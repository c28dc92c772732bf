// Random tests: `run` is called with one seed after the other, the same ones each time. ROUNDS=n takes n new ones,
// SEED=n begins with a given one.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>

void forEachSeed(int usualRounds, auto run, uint32_t usualSeed = 1) {
  const char *const rounds = std::getenv("ROUNDS"), *const given = std::getenv("SEED");
  uint32_t seed = given ? uint32_t(std::strtoul(given, nullptr, 10)) : rounds ? std::random_device()() : usualSeed;
  for (int left = rounds ? std::atoi(rounds) : usualRounds; left > 0; --left, ++seed) {
    std::fprintf(stderr, "SEED=%u\n", seed);  // also known after a crash
    SCOPED_TRACE("SEED=" + std::to_string(seed));
    run(seed);
    if (testing::Test::HasFatalFailure()) return;
  }
}
