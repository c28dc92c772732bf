// Routines for faces of parallel views, and for wide lines of all views.
#include "kelvor/raster/fill.h"

namespace kelvor {
namespace {

constexpr auto facesAndWideLines = given([](uint32_t w, auto add) {
  for (const Texel t : {Texel::None, Texel::Rgba, Texel::Byte})
    for (const bool multiply : {false, true}) {
      add(faceFeatures(w, t, multiply));
      for (const bool colours : {false, true}) add(wideLineFeatures(w | 0x8000, t, true, colours, multiply));
    }
});

}  // namespace

const std::array<Fill, kinds> screenFaces = fills<Screen, facesAndWideLines>();

}  // namespace kelvor
