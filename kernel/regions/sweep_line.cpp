#include "kernel/regions/sweep_line.h"

void EdgeStack::replace(Place at, size_t removed, std::span<const uint32_t> added) {
  if (blocks_.empty()) {
    if (!added.empty()) blocks_.emplace_back(added.begin(), added.end());
    return;
  }
  std::vector<uint32_t>* edges = &blocks_[at.block];
  const size_t kept = std::min({removed, added.size(), edges->size() - at.offset});
  const auto from = std::copy_n(added.begin(), kept, edges->begin() + ptrdiff_t(at.offset));
  added = added.subspan(kept), removed -= kept;
  if (removed) {
    const size_t here = std::min(removed, size_t(edges->end() - from));
    edges->erase(from, from + ptrdiff_t(here));
    removed -= here;
    // The rest stands at the start of the next blocks.
    size_t last = at.block + 1;
    while (removed && removed >= blocks_[last].size()) removed -= blocks_[last++].size();
    if (removed) blocks_[last].erase(blocks_[last].begin(), blocks_[last].begin() + ptrdiff_t(removed));
    const size_t first = at.block + (edges->empty() && added.empty() ? 0 : 1);
    blocks_.erase(blocks_.begin() + ptrdiff_t(first), blocks_.begin() + ptrdiff_t(last));
  }
  if (added.empty()) return;
  edges = &blocks_[at.block];
  edges->insert(edges->begin() + ptrdiff_t(at.offset + kept), added.begin(), added.end());
  if (edges->size() > blockSize) {
    std::vector<uint32_t> upper(edges->begin() + ptrdiff_t(edges->size() / 2), edges->end());
    edges->resize(edges->size() / 2);
    blocks_.insert(blocks_.begin() + ptrdiff_t(at.block) + 1, std::move(upper));
  }
}
