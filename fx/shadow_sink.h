// Faces that cast shadows: instead of being painted they give the back end their shadow volumes.
#pragma once

#include <vector>

#include "fx/mesh_sets.h"
#include "fx/shadow_volume.h"
#include "fx/sink.h"

class ShadowSink : public Sink {
 public:
  ShadowLightState light;
  bool withCasters = false;  // they are not in the depth buffer yet
  float nearDepth = 0;       // just beyond the near plane

  void points(const PointArray&, const uint8_t*) override {}
  void lines(const LineSet&) override {}
  void faces(const FaceSet& set) override;
  void lists(const TessLists& lists) override;
  void mesh(const MeshSet& set);
  void release();

 private:
  void draw(size_t edges, FunctionRef<void(ShadowVolume::VisitFace)> forEachFace);
  void addSurface(ShadowVolume::Face& face, const Vec3f* const* normals) const;

  ShadowVolume volume_;
  std::vector<Vec3f> view_;
};
