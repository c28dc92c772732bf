// What all files of a device share: Direct3D's device, its limits, how far the GPU is, and why the device is lost.
#pragma once

#include <atomic>
#include <deque>

#include "platform/gpu/background.h"
#include "platform/gpu/direct3d/com.h"
#include "platform/gpu/limits.h"
#include "platform/gpu/provoked.h"

namespace gpu {

struct Core {
  Ref<ID3D11Device> device;
  Ref<ID3D11DeviceContext> context;
  Limits limits;
  uint32_t targetCount = 4;
  bool recordsGrow = false;   // what shaders read may be added to a buffer that draws are reading
  bool copiesDepth = true;    // cards of level 10.0 can only draw it
  bool copiesParts = false;   // of it, in four steps: only a driver that is a program draws for longer
  bool compilesAhead = true;  // a driver that is a program only takes memory for it

  uint64_t submitted = 0, through = 0;
  bool recording = false;  // the next submission has begun

  Loss loss = Loss::None;
  std::atomic<int32_t> failure = 0;  // what the system said of the last call that failed
  bool stuck = false;                // the GPU answers no more: waiting for it could last for ever
  Provoked provoked;
  uint64_t memoryUsed = 0;  // by textures and lent memory
  Background background;    // makes what will be drawn with

  bool start(const Adapter& adapter);
  void end() {}
  bool works() const { return bool(context); }

  // Whether so much more may be used.
  bool allows(uint64_t bytes) const { return memoryUsed + bytes <= provoked.memoryLimit; }

  bool lost();
  // Notes a failure, and a loss. Too little memory is none.
  bool good(HRESULT result);
  // The last one that may use what is used now.
  uint64_t current() const { return submitted + recording; }
  bool submit();
  bool isThrough(uint64_t submission);
  // False when the device is lost by then.
  bool wait(uint64_t submission);
  // Waits for all, also on a lost device. False when nothing may be asked of it any more.
  bool settle();

 private:
  struct Submission {
    uint64_t number;
    Ref<ID3D11Query> end;
  };
  std::deque<Submission> underWay_;  // that are watched
  std::vector<Ref<ID3D11Query>> spare_;

  bool watch();  // the last one
};

}  // namespace gpu
