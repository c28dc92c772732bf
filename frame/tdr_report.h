// The file that tells of lost devices, and what the host answers about itself for it.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "draw/rdglib_d3d.h"

struct RDWindowContext;

// Looks the host's functions up; `start` is when rd_init was called.
void probeHostEntryPoints(int64_t start);

struct TdrFailure {
  const char* operation;
  uint32_t error, reason;  // result codes of Direct3D
  int32_t total;           // of the process
};
std::string nameOfError(uint32_t code);
// Appends a report, with what the device did last.
void writeTdrReport(const RDWindowContext& window, const TdrFailure& failure, std::span<const UpdateRecord> updates);
// Appends a line.
void logTdrEvent(const char* text);
