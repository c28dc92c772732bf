// What surfaces became in one pass of a paint, for its next passes, which draw them again.
#pragma once

#include <cstddef>
#include <optional>
#include <unordered_map>
#include <vector>

#include "base/vec.h"
#include "base/vertex_arena.h"
#include "draw/tess_lists.h"
#include "geometry/surfaces/surface_net.h"
#include "geometry/surfaces/surface_pass.h"

struct RDDrawContext;

struct KeptSurface {
  std::vector<TessLists> lists;       // as they were sent
  std::optional<SurfaceBudget> left;  // for the parts that follow; none until the surface was drawn
};

class KeptSurfaces {
 public:
  // Where a net is kept that the context draws now, with the parts that other passes need; null when it is not, as it
  // can change or too much is kept already.
  static KeptSurface* placeFor(RDDrawContext& context, const SurfaceNet& net, SurfaceParts& parts);
  void finish(KeptSurface& surface, const SurfaceBudget& left);

  VertexArena memory;  // of the lists

 private:
  struct Key {
    const Vec3f* points;
    Vec3d origin;  // in the view
    Mat3f rotation;
    SurfaceParts parts;
    bool textured;
    bool onlyCasts;  // shadows, and turns all its faces alike
    bool operator==(const Key&) const = default;
  };
  struct Hash {
    size_t operator()(const Key& key) const;
  };

  std::unordered_map<Key, KeptSurface, Hash> surfaces_;
  size_t vertices_ = 0;
};
