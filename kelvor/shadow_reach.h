// How far what is seen in each tile of a picture reaches along the rays of a light, and so which tiles the shadow of
// something can fall on.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "kelvor/project.h"
#include "kelvor/raster/shaded.h"

namespace kelvor {

struct ShadowRays {
  // All that lies in a shadow reaches as far in each of them as the nearest part of what casts it.
  std::array<Vec3f, Reach::directions> directions;
  Vec3f source;         // from which they are counted
  bool spread = false;  // rays do: then only what lies ahead in a direction tells something
  float margin = 0;     // what rounding may add to a distance
};

class ShadowReach {
 public:
  // For these tiles of the raster; nothing is seen yet.
  void begin(const ShadowRays& rays, const Projection& projection, const ClipRect& tiles);
  void end() { known_ = false; }
  bool known() const { return known_; }
  // Not at the same time in rows of the same eight.
  void set(int column, int row, const TileDepths& seen);

  // Finds tiles where something with these corners can darken what is seen, up to so many, counted from the first.
  FoundTiles find(std::span<const Vec3f> corners, size_t most, uint32_t* tiles) const;

 private:
  static constexpr int side = 8;  // tiles along a block
  // Before something is seen there.
  void clearBlock(int left, int top);

  ShadowRays rays_;
  bool known_ = false, perspective_ = false;
  float depthScale_ = 0;
  Reach axes_[3];  // the directions' x, y and z
  // Of places on the raster at a depth: in perspective, of one at the distance 1.
  Reach corner_, right_, down_, deeper_, beside_, source_;
  ClipRect picture_;
  int blockColumns_ = 0;
  size_t room_ = 0;
  std::unique_ptr<Reach[]> tiles_;  // written for blocks in which something is seen
  std::vector<Reach> blocks_;
};

}  // namespace kelvor
