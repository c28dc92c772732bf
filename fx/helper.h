// Edge passes of hidden-line display, and the edges that are collected between them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "draw/rdfx.h"
#include "fx/edge_list.h"
#include "fx/silhouette.h"

class RDFXImp;

// Tolerances of the view for edges. In perspective views sizes are per unit of depth and negative: multiplied by a view
// z they are sizes there.
struct EdgeTolerances {
  float nearDepth = 0;              // view z just beyond the near plane
  float halfPixel = 0;              // the larger half side of a pixel
  float orthoDepthStep = 0;         // parallel views: the smallest step of depth
  double perspectiveDepthTerm = 0;  // perspective views: near * far / (far - near)
};

class RDFXImpHelper {
 public:
  explicit RDFXImpHelper(RDFXImp& owner) : fx_(owner) {}

  void reset();    // no pass, nothing collected
  void release();  // the memory too
  void updateTolerances();

  // 0 normal, 1 before the fills, 2 after them: edges drawn in pass 2 show over the fills of their own element alone.
  void setPass(int32_t pass);
  int32_t pass() const { return pass_; }
  float nearDepth() const { return tolerances_.nearDepth; }
  // Called before each fill and each line string of a pass: the first of its kind changes the stencil.
  void beforeFill();
  void beforeLines();
  // Whether hidden edges of a line string are still to be collected in this pass.
  bool collectsHidden() const;

  // Where the ends of an edge are drawn so that its faces do not hide it: nearer to the eye, further the steeper the
  // faces are.
  std::pair<Vec3f, Vec3f> movedOut(const Vec3f& a, const Vec3f& b, const EdgePushInfo& info) const;
  void addSilhouetteEdge(const Vec3f& a, const Vec3f& b, EndColours colours, const EdgePushInfo& info);
  void addHiddenEdge(const Vec3f& a, const Vec3f& b, EndColours colours, bool forceClip);
  // Collects the silhouettes of the faces that `feed` gives to a finder.
  void findSilhouettes(size_t kept, FunctionRef<void(SilhouetteFinder&)> feed);
  void dropSilhouetteEdges() { silhouettes_.clear(); }
  // The width of edges, as a length in the view or as one for each unit of depth.
  float edgeWidth() const;
  // Keeps segments, in view coordinates, until the second pass makes silhouettes of them.
  void saveEdges(const LineSet& set, const Vec3f* points);
  // Makes silhouettes of the saved edges that the faces of a flat set contain.
  void promoteSavedEdges(const FaceSet& set, const Vec3f* points, const Vec3f& normal);
  bool hasSavedEdges() const { return !saved_.empty(); }

  // Draw what was collected, and empty the list unless it is to be kept.
  void flushSilhouetteEdges(bool keep = false);
  void flushHiddenEdges(bool inOwnColour = false);

  // What changes the stencil: the three passes, and the first fill or line of its kind.
  enum class Event : uint8_t { ToNormal, ToFirst, ToSecond, Fill, Lines };
  enum class Stage : uint8_t { None, First, FirstFilled, Second };

 private:
  void changeStencil(Event event);
  void replaySavedEdges();
  void draw(const EdgeList& list, uint32_t flags);
  Vec3f elementColour() const;

  RDFXImp& fx_;
  EdgeTolerances tolerances_;
  int32_t pass_ = 0;
  Stage stage_ = Stage::None;
  EdgeHash<HalfEdge> halfEdges_;
  EdgeList silhouettes_{"silhouette"}, saved_{"saved"}, hidden_{"hidden"};
  bool hasSavedNormal_ = false;
  Vec3f savedNormal_;  // of the flat faces that followed the saved edges
};
