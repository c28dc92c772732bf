// What rd_init sets for the life of the process.
#pragma once

#include <atomic>
#include <cstdint>

struct StartUp {
  std::atomic<bool> hostIntegration = false;  // log and configuration go through functions of the host
  uint32_t softwareOnly = 0;                  // bits 16 to 31 are those of the last rd_init
  bool immediate = false;                     // no picture waits for the screen
  bool reportPending = false;                 // the system report is still to be logged
  int64_t started = 0;                        // counter at the end of rd_init
  double nearScale = 0x1p-20;                 // how near things may come, as a part of the farthest distance
};
StartUp& startUp();

// Writes the pending system report as soon as the information is complete, or late.
void logPendingReport();
