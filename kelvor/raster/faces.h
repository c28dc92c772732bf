// Which routine paints a face: by its features, by where its corners lie, and by what the processor can do.
#pragma once

#include "kelvor/raster/fill.h"

namespace kelvor {

enum class Road { Screen, Perspective, Clipped };
Fill faceFill(Road road, const Features& features, const RasterTarget& target);
// What a pixel takes, in ns, to tell small work from large.
float pixelCost(const Features& features, const RasterTarget& target);

}  // namespace kelvor
