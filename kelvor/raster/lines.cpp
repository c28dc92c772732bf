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

constinit const Routines<DrawLine> steppedLines =
    routines<lines<false>, DrawLine(nothing)>([]<Features F>() { return &stepped<F>; });
constinit const Routines<DrawLine> smoothedLines =
    routines<lines<true>, DrawLine(nothing)>([]<Features F>() { return &pairs<F>; });

}  // namespace kelvor
