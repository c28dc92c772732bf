// Faces that cast shadows: instead of being painted they give the back end their shadow volumes.
#pragma once

#include <memory>
#include <vector>

#include "fx/mesh_sets.h"
#include "fx/shadow_volume.h"
#include "fx/sink.h"

class RDGlibD3D;

class ShadowSink : public Sink {
 public:
  ShadowSink();
  ~ShadowSink();

  ShadowLightState light;
  bool withCasters = false;  // they are not seen wherever they cover something
  float nearDepth = 0;       // just beyond the near plane

  void points(const PointArray&, const uint8_t*) override {}
  void lines(const LineSet&) override {}
  void faces(const FaceSet& set) override;
  void lists(const TessLists& lists) override;
  void mesh(const MeshSet& set);
  void finish();  // the volumes of all that was given

 private:
  class Batch;
  // What casts the shadow.
  bool comesLater() const;
  bool hasHoles() const;
  Batch& begin();
  void end();
  void handOver();
  void drawOn(RDGlibD3D& device);
  void addSurface(ShadowVolume::Face& face, const Vec3f* const (&normals)[4]) const;

  std::vector<Vec3f> view_;
  // Casters that wait for the other threads, and those that these have.
  std::unique_ptr<Batch> current_, other_;
};
