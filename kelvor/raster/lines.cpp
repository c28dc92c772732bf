// Routines for thin lines.
#include "kelvor/raster/line.h"

namespace kelvor {
namespace {

template <bool soft>
constexpr auto lines = given([](uint32_t w, auto add) {
  add(lineFeatures(w, false, soft)), add(lineFeatures(w, true, soft));
});

void nothing(const KelvorDrawState&, const Corner&, const Corner&, const Steps&) {}

}  // namespace

const std::array<DrawLine, kinds> steppedLines =
    routines<lines<false>, DrawLine>(nothing, []<Features F>() { return &stepped<F>; });
const std::array<DrawLine, kinds> smoothedLines =
    routines<lines<true>, DrawLine>(nothing, []<Features F>() { return &pairs<F>; });

}  // namespace kelvor
