// What the device did for each update of a window, and how fast it paints.
#pragma once

#include <array>
#include <span>

#include "device/turns.h"
#include "draw/rdglib_d3d.h"
#include "system/log.h"
#include "system/system_info.h"

namespace d3d11 {

class Statistics {
 public:
  explicit Statistics(const device::Turn& device) : device_(device) {}

  // An update that has begun goes on.
  void begin(const UpdateRecord& update);
  bool isOpen() const { return open_; }
  void paintShadows() { now_.type = UpdateRecord::Shadow; }
  // The picture was shown, or read in place of that.
  void end(bool shown);
  // Queries that never came are tried again.
  void forgetTimeouts() { timesAreLate_ = workIsLate_ = false; }

  // The last ones, the newest first.
  std::span<const UpdateRecord> records() const { return {records_.data(), count_}; }

  // Fills areas of that size, or of a half to an eighth of it where there is no room.
  DrawSpeed measure(int32_t width, int32_t height);

 private:
  void awaitQueries(bool shown);

  const device::Turn device_;
  std::array<UpdateRecord, 6> records_;
  size_t count_ = 0;

  bool open_ = false, timing_ = false, counting_ = false;
  bool timesAreLate_ = false, workIsLate_ = false;
  Stopwatch watch_;
  UpdateRecord now_;
  gpu::Totals before_;
  uint32_t start_ = 0;  // a mark
};

}  // namespace d3d11
