// Lines that crowd in few pixels. Those that nobody will see are forgotten, so that what waits takes the room of the
// picture and not of the model.
#pragma once

#include <span>

#include "kelvor/late_lines.h"

namespace kelvor {

// `found` has the parts of all lines in the picture so far. Thin opaque ones stay where a pixel shows them, and where
// they are the nearest: those are left when faces come before the others.
void thinOut(LateLines& all, std::span<const LineParts> found);

}  // namespace kelvor
