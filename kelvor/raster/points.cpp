// Routines for points.
#include "kelvor/raster/point.h"

namespace kelvor {
namespace {

template <bool soft>
constexpr auto points = given([](uint32_t w, auto add) {
  add(lineFeatures(w, false, soft)), add(lineFeatures(w, true, soft));
});

void nothing(const KelvorDrawState&, const Corner&, const Disc&) {}

}  // namespace

constinit const Routines<DrawPoint> pixelPoints =
    routines<points<false>, DrawPoint(nothing)>([]<Features F>() { return &pixel<F>; });
constinit const Routines<DrawPoint> discPoints =
    routines<points<true>, DrawPoint(nothing)>([]<Features F>() { return &disc<F>; });

}  // namespace kelvor
