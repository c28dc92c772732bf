// The edges and silhouettes of what is drawn, collected to be drawn together.
#pragma once

#include <cstddef>
#include <cstdint>

#include "fx/edge_list.h"
#include "fx/silhouette.h"

class RDFXImp;

class RDFXImpHelper {
 public:
  explicit RDFXImpHelper(RDFXImp& owner) : fx_(owner) {}

  void updateTolerances();
  // View z just beyond the near plane.
  float nearDepth() const { return nearDepth_; }

  void addEdge(const Vec3f& a, const Vec3f& b, EndColours colours = {}, WholeEdge whole = {});
  // Collects the silhouettes of the faces that `feed` gives to a finder, but for those on edges that are there.
  void findSilhouettes(FunctionRef<void(SilhouetteFinder&)> feed);
  // The edges so far are drawn elsewhere.
  void markDrawn() { edges_.markDrawn(); }
  void dropEdges() { edges_.clear(); }
  // Draws what was collected, and forgets it.
  void flushEdges();

 private:
  bool hasEdge(const Vec3f& a, const Vec3f& b) const;

  RDFXImp& fx_;
  float nearDepth_ = 0;
  EdgeHash<HalfEdge> halfEdges_;
  EdgeList edges_;
  std::vector<Vec3f> cutPoints_;
  std::vector<uint16_t> cutIndices_;
};
