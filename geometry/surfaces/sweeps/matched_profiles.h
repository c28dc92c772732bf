// Whether two profiles are the same one in two places.
#pragma once

#include <optional>

#include "geometry/surfaces/sweeps/affine_map.h"

class ContourList;

// The mean of its points.
Vec3d centreOf(const ContourList& profile);

// What takes a planar profile, piece by piece, to another one that may be turned, scaled and sheared.
std::optional<AffineMap> matchProfiles(const ContourList& from, const ContourList& to);

// Where all lines from a profile to another one meet between the two.
std::optional<Vec3f> waistBetween(const ContourList& from, const ContourList& to);
