// How deep the shadows of lights are on pictures, which have their own colours: each light brings an equal part of
// these where it shines as strongly as the brightest one.
#pragma once

#include "base/vec.h"

struct LightRecord;

// Of the lights in a list that cast shadows.
float brightestOf(const LightRecord* lights);
// How much of its part a light brings to a place in the view.
float shareAt(const LightRecord& light, float brightest, const Vec3f& place);
