// Which routine paints: by its features, by where corners lie, and by what the processor can do.
#pragma once

#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/features.h"
#include "kelvor/raster/line_pieces.h"
#include "kelvor/raster/little.h"
#include "kelvor/raster/patch.h"

namespace kelvor {

// What the processor can do at once, as far as the routines for that are built.
#ifdef KELVOR_WIDE
bool hasEightLanes();
#else
constexpr bool hasEightLanes() { return false; }
#endif
#if defined KELVOR_WIDE && KELVOR_WIDE == 16
bool hasSixteenLanes();
#else
constexpr bool hasSixteenLanes() { return false; }
#endif

enum class Road { Screen, Perspective, Clipped };
// How many pixels at once: the most that the processor can take, suited to faces of many columns or of few, or eight.
enum class Lanes { Most, Narrow, Eight };
Fill faceFill(Road road, const Features& features, const RasterTarget& target, Lanes lanes);
// Null when each face is painted by itself.
const LittleRoutines* littleRoutines(const Features& features);
DrawPieces linePieces(const Features& features, const RasterTarget& target);
// Null where pixels blend or take colours of their own.
DrawPatch patchOf(const Features& features, const RasterTarget& target);
DrawLine lineStep(const Features& features);   // of sharp lines
DrawLine linePairs(const Features& features);  // of smoothed ones
DrawStrip lineStrip(const Features& features,
                    const RasterTarget& target);  // of whole strips without a pattern; null for most features
// What a pixel of a face takes, in ns, to tell small work from large.
float pixelCost(const Features& features, const RasterTarget& target);

}  // namespace kelvor
