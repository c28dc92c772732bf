// The pieces of a swept surface while it is made.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "geometry/surfaces/sweeps/swept_surf.h"
#include "kernel/regions/region_tessellator.h"

// A profile as it stands at one place of its path.
struct Station {
  ContourList profile;
  float weight = 1;
};

class SweepPieces {
 public:
  // A net for each piece of the profile, and for each gap in it: straight between two stations; with more of them each
  // three make a conic, the middle one being its control point.
  void addRing(std::span<const Station> stations, bool closed = false);
  // Null when there are none.
  SweptSurf* store(OpenElementState& builder) const;

 private:
  void addPiece(std::span<const Station> stations, std::span<const ContourRecord> rows, bool closed);

  std::vector<SweptSurf::Piece> pieces_;  // without their arrays, which follow each other
  std::vector<Vec3f> points_;
  std::vector<float> weights_;
  std::vector<bool> rational_;
  uint32_t ring_ = 0, place_ = 0;
};

// Takes a profile over: marks the gaps between its pieces, and makes lines of curves whose weights are not positive.
ContourList withGaps(RegionTessellator& contours, ContourList profile);
