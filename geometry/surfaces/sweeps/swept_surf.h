// A surface that runs from profile to profile, kept as nets between their pieces. The area at its start closes both
// ends.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "displaylist/geom.h"
#include "geometry/surfaces/surface_net.h"
#include "geometry/surfaces/sweeps/affine_map.h"

class ContourList;
struct OpenElementState;
struct Region;
class VertexArena;

struct SweptSurf : RDGeom {
  struct Piece {
    SurfaceNet net;
    TextureRows textureRows;
    uint32_t ring = 0, place = 0;  // along the sweep, and along the profile
  };
  std::span<Piece> pieces;
  Vec3f* points = nullptr;  // the arrays of all pieces
  float *weights = nullptr, *textures = nullptr;
  size_t pointCount = 0;

  // The area that closes the start, or null, and what takes it to the end.
  ComplexShape* cap = nullptr;
  AffineMap toEnd;
  bool capFacesPath = false;  // its normal points to where the sweep leaves it
  bool outlined[2] = {};      // areas draw the lines of its ends: the cap, or others beside it
  bool closed = false;        // it encloses a solid without them

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.sweptSurf = this, GeomCode::SweptSurf; }
  PointArray path() const override { return {pointCount, points}; }
  void releaseStorage(GenericPool& pool) override;

 private:
  void spreadTexture(const RDDrawContext& context);
  Region capArea(bool last, VertexArena& memory) const;
};

// Adds straight lines from each profile to the next, piece by piece: pieces with different numbers of points have none
// between them. Their points lie in the element's tessellator. Null when nothing is left to add.
SweptSurf* addRuledSurface(OpenElementState& builder, std::vector<ContourList> profiles);
