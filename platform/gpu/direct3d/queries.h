// What the GPU counts: pixels, time, and its work.
#pragma once

#include "platform/gpu/direct3d/core.h"

namespace gpu {

class Samples {
 public:
  std::vector<Ref<ID3D11Query>> parts;
  uint64_t until = 0;  // the last submission that counts
};

class Queries {
 public:
  explicit Queries(Core& of) : core_(of) {}
  bool start();
  void end();

  std::shared_ptr<Samples> samples() const { return std::make_shared<Samples>(); }
  // While draws are made; false when there is no memory for it.
  bool begin(Samples& counted);
  void endSamples();
  std::optional<uint64_t> count(const Samples& counted);

  uint32_t mark();
  void submitted();
  std::optional<double> milliseconds(uint32_t from, uint32_t to, Device::Told& told);

  bool startWork();
  void endWork();
  std::optional<Work> work();

 private:
  struct Mark {
    Ref<ID3D11Query> time, rate;  // several have one rate
    uint64_t until = 0;
  };
  Core& core_;
  Ref<ID3D11Query> samples_;  // that are counted now
  std::vector<Mark> marks_;
  uint32_t nextMark_ = 0;
  Ref<ID3D11Query> rate_;
  Ref<ID3D11Query> work_;
  bool counting_ = false;
  uint64_t workUntil_ = 0;

  Ref<ID3D11Query> make(D3D11_QUERY kind);
  template <class T>
  bool read(const Ref<ID3D11Query>& query, uint64_t until, T& result);
};

}  // namespace gpu
