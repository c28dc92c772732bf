// Makes closed loops within a surface of the trims that a host gave for it.
#pragma once

#include <array>

class RegionTessellator;

// The contours lie in (u, v, 0), from 0 to 1 over the surface. A loop is closed where its pieces are apart. On a
// surface that meets itself trims go on across its seam, and around it: between two loops around it lies a band, one
// leaves what is on its left.
void closeTrims(RegionTessellator& trims, std::array<bool, 2> closed);
