// The lights of a frame, and what is painted for their shadows.
#pragma once

#include "paint/walk.h"

class LightList;

// Places a copy of them in the view, for all that is painted next.
void setUpLights(const Paint& paint);
// The lights of a view as the host has set them, the ambient one first.
const LightList& lightsFor(const RDView& view);

// Whether the view shows shadows of its lights. Then a picture comes out whole or not at all: what is added later may
// darken any part of it.
bool showsShadows(const RDView& view);
// The elements of a view that shows shadows.
int32_t paintWithShadows(const Paint& paint);
