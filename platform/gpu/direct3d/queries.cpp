#include "platform/gpu/direct3d/queries.h"

namespace gpu {

constexpr uint32_t markCount = 1024;

bool Queries::start() {
  marks_.resize(markCount);
  return true;
}

void Queries::end() { samples_ = rate_ = work_ = {}, marks_.clear(); }

Ref<ID3D11Query> Queries::make(D3D11_QUERY kind) {
  const D3D11_QUERY_DESC info{kind, 0};
  Ref<ID3D11Query> made;
  core_.good(core_.device->CreateQuery(&info, made.out()));
  return made;
}

// Where the GPU is through, what it has counted may still be on its way for a moment.
template <class T>
bool Queries::read(const Ref<ID3D11Query>& query, uint64_t until, T& result) {
  if (!query || core_.lost() || core_.provoked.stalledQueries || !core_.isThrough(until)) return false;
  constexpr uint64_t longest = 100;  // ms
  for (const uint64_t start = GetTickCount64();; SwitchToThread()) {
    const HRESULT got = core_.context->GetData(query.get(), &result, sizeof result, D3D11_ASYNC_GETDATA_DONOTFLUSH);
    if (got != S_FALSE || GetTickCount64() - start > longest) return got == S_OK;
  }
}

bool Queries::begin(Samples& counted) {
  if (samples_ && !counted.parts.empty() && counted.parts.back().get() == samples_.get()) return true;
  endSamples();
  samples_ = make(D3D11_QUERY_OCCLUSION);
  if (!samples_) return false;
  core_.context->Begin(samples_.get());
  counted.parts.push_back(samples_);
  counted.until = core_.current();
  return true;
}

void Queries::endSamples() {
  if (samples_) core_.context->End(samples_.get());
  samples_ = {};
}

std::optional<uint64_t> Queries::count(const Samples& counted) {
  uint64_t sum = 0, value = 0;
  for (const Ref<ID3D11Query>& part : counted.parts) {
    if (!read(part, counted.until, value)) return std::nullopt;
    sum += value;
  }
  return sum;
}

uint32_t Queries::mark() {
  const uint32_t number = nextMark_++ % markCount;
  Mark& mark = marks_[number];
  if (!mark.time) mark.time = make(D3D11_QUERY_TIMESTAMP);
  if (!rate_ && (rate_ = make(D3D11_QUERY_TIMESTAMP_DISJOINT))) core_.context->Begin(rate_.get());
  mark.rate = rate_, mark.until = core_.current();
  if (mark.time) core_.context->End(mark.time.get());
  return number;
}

void Queries::submitted() {
  if (rate_) core_.context->End(rate_.get());
  rate_ = {};
}

std::optional<double> Queries::milliseconds(uint32_t from, uint32_t to, Device::Told& told) {
  if (from >= markCount || to >= markCount) return std::nullopt;
  uint64_t start = 0, end = 0;
  D3D11_QUERY_DATA_TIMESTAMP_DISJOINT rate{};
  const Mark &first = marks_[from], &last = marks_[to];
  told = {read(first.time, first.until, start), read(last.time, last.until, end), read(last.rate, last.until, rate)};
  if (!told.from || !told.to || !told.rate || rate.Disjoint || !rate.Frequency) return std::nullopt;
  return double(end - start) * 1e3 / double(rate.Frequency);
}

bool Queries::startWork() {
  endWork();
  work_ = make(D3D11_QUERY_PIPELINE_STATISTICS);
  if (!work_) return false;
  core_.context->Begin(work_.get());
  return counting_ = true;
}

void Queries::endWork() {
  if (!std::exchange(counting_, false)) return;
  core_.context->End(work_.get());
  workUntil_ = core_.current();
}

std::optional<Work> Queries::work() {
  D3D11_QUERY_DATA_PIPELINE_STATISTICS all{};
  if (counting_ || !read(work_, workUntil_, all)) return std::nullopt;
  return Work{all.IAVertices,    all.IAPrimitives,  all.VSInvocations, all.GSInvocations,
              all.GSPrimitives,  all.CInvocations,  all.CPrimitives,   all.PSInvocations,
              all.HSInvocations, all.DSInvocations, all.CSInvocations};
}

}  // namespace gpu
