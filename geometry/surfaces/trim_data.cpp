#include "geometry/surfaces/trim_data.h"

#include "displaylist/generic_pool.h"

std::span<const PatchTrim> store(GenericPool& pool, const std::vector<PatchTrimDraft>& drafts) {
  if (drafts.empty()) return {};
  const auto forEachArray = [](const PatchTrimDraft& d, PatchTrim& trim, auto visit) {
    visit(d.vertices, trim.vertices), visit(d.edges, trim.edges), visit(d.triangles, trim.triangles);
    visit(d.curves, trim.curves), visit(d.points, trim.points), visit(d.weights, trim.weights);
  };
  // Each record of the arrays consists of words of four bytes.
  size_t words = 0;
  for (const PatchTrimDraft& d : drafts) {
    PatchTrim unused;
    forEachArray(d, unused, [&](const auto& from, auto&) { words += from.size() * sizeof(from[0]) / 4; });
  }
  const size_t records = (words * 4 + sizeof(PatchTrim) - 1) / sizeof(PatchTrim);
  PatchTrim* const trims = pool.array<PatchTrim>(drafts.size() + records);
  auto* place = reinterpret_cast<uint32_t*>(trims + drafts.size());
  for (size_t i = 0; i < drafts.size(); ++i) {
    trims[i].place = drafts[i].place;
    forEachArray(drafts[i], trims[i], [&](const auto& from, auto& to) {
      using T = std::remove_cvref_t<decltype(from[0])>;
      T* const first = reinterpret_cast<T*>(place);
      std::uninitialized_copy(from.begin(), from.end(), first);
      to = {first, from.size()};
      place += from.size() * sizeof(T) / 4;
    });
  }
  return {trims, drafts.size()};
}
