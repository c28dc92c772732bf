// Solids as bands of rings in view coordinates: how fine their rings are, and their way to the effects layer or through
// the clip of the element.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "base/function_ref.h"
#include "base/vec.h"
#include "draw/rdfx.h"
#include "geometry/surfaces/surface_pass.h"

struct RDDrawContext;
struct RDRenderState;

// The larger half axis of an ellipse that is spanned by any two vectors.
float reachOf(Vec3f a, Vec3f b);
float reachOf(Vec3f a, Vec3f b, Vec3f c);  // of an ellipsoid
// The sides of the view beyond which all of an ellipsoid lies with its outline, or of an ellipse, as bits.
uint32_t sidesBeyond(const RDDrawContext& context, Vec3f centre, Vec3f a, Vec3f b, Vec3f c = {});
// What a length measures in pixels at a depth.
float projectedSize(const RDDrawContext& context, float z, float size);
// The same of a ring's radius, where the ring is nearest to the eye.
float projectedSize(const RDDrawContext& context, const Ring& ring);
// Enough for an arc of this radius, and for a whole ring; a point has none.
size_t arcSegments(float pixels, double sweep);
size_t ringSegments(float pixels);
// Of a ring of any size: a multiple of 4, so that two rings meet when their axes differ by a quarter turn.
double cornersOfTurn(float pixels);
// The pixels that rings may measure. What is larger is drawn as patches, of which only those in sight count.
float largestRing(const RDRenderState& view);
// Of normals around a ring.
bool haveLengthOne(const Ring& normals);

// What a pass draws of a solid. While it lives, the effects layer finds silhouettes where they are wanted.
class SolidPass {
 public:
  explicit SolidPass(RDDrawContext& context);
  ~SolidPass();
  SolidPass(const SolidPass&) = delete;
  SolidPass& operator=(const SolidPass&) = delete;

  const SurfaceParts parts;
  const bool bare;    // triangles without edges, normals and textures
  const bool shaped;  // but with normals
  const bool textured;
  bool caps() const { return parts.faces || parts.cutEdges; }

  // `edges` and `texCoords` of the sets are left to the pass.
  void draw(ConeSet cone) const;
  void draw(RingStack stack) const;

 private:
  void prepare(RingSurface& surface) const;
  size_t rowsOf(const ConeSet& cone) const;
  void drawInRows(const ConeSet& cone, size_t rows) const;
  void drawWithBand(const ConeSet& cone) const;
  void drawRims(const Ring& first, const Ring& last) const;
  void drawClipped(const RingSurface& surface, std::span<const Ring> rings, bool closed,
                   FunctionRef<void()> drawWhole) const;

  RDDrawContext& context_;
};

// Where the texture of a cap lies, as seen from outside: upright along `a` of its ring, and along this.
Vec3f capAcross(const Ring& cap, Vec3f inward);
