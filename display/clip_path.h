// Cuts segments and triangles at the visible region and collects what is left, ready for the effects layer.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "base/vec.h"
#include "display/point_set.h"
#include "display/visible_region.h"
#include "draw/rdfx.h"

struct RDDrawContext;

class ClipPath {
 public:
  ClipPath(const RDDrawContext& context, const PointSet& points, const VisibleRegion& region)
      : context_(context), points_(points), region_(region) {}

  // Empties the collection.
  void begin();
  // What is visible of a segment or a triangle between loaded points goes to groups of 16-bit indices.
  void addSegment(size_t a, size_t b, uint16_t kind);
  void addTriangle(size_t a, size_t b, size_t c, bool cutEdges);
  // One that is left whole stays a quad: in two triangles it would be lit otherwise than without a clip.
  void addQuad(const std::array<size_t, 4>& corners, bool cutEdges);
  // Marked pairs are drawn with the faces, others without them: an edge of the cut has to be both. Until `begin`.
  bool marksEdges = false;
  // The groups know the whole edges, also those that are cut off. Until `begin`.
  bool keepsWholes = false;
  // The loaded points as one string go to runs of consecutive vertices instead, also what is cut off when `unseen`.
  void addPolyline(bool unseen);
  // The shares of a segment that lie in the clip, in order. Until the next call.
  std::span<const std::pair<double, double>> sharesInClip(const Vec3f& a, const Vec3f& b);

  struct Run {
    size_t first, count;
    bool fromStart, toEnd;  // whether it reaches the first and the last loaded point
    bool unseen;            // was cut off
  };
  const std::vector<Run>& runs() const { return runs_; }
  // The groups refer to the vertices from their first one on.
  const std::vector<TriFaceGroup>& groups();

  bool empty() const { return positions_.empty(); }
  size_t vertexCount() const { return positions_.size(); }
  // An attribute that the loaded points lack is null.
  const Vec3f* positions() const { return positions_.data(); }
  const Vec3f* normals() const { return points_.normals ? normals_.data() : nullptr; }
  const Vec3f* colours() const { return points_.colours ? colours_.data() : nullptr; }
  const Vec2f* texCoords() const { return points_.texCoords ? texCoords_.data() : nullptr; }
  const Vec3f* texTriples() const { return points_.texTriples ? texTriples_.data() : nullptr; }

 private:
  // Up to three loaded points in the order of comesFirst, and what each adds to a vertex.
  struct Blend {
    std::array<size_t, 3> points;
    std::array<double, 3> weights;
  };
  // A corner of the triangle that is being cut.
  struct Corner {
    Vec3f position;
    std::array<double, 3> weights;  // of the points of triangle_
    int32_t plane;                  // that cut the edge which begins here, or in which it lies: with `within`
    double distance;
    bool dividesEdge = false;  // lies between its neighbours
  };
  static constexpr int32_t within = 1 << 30;
  struct Sides {
    bool inside = false, outside = false;
  };
  // What a piece leaves of a triangle that lies in one of its planes, where another piece begins.
  struct Between {
    const VisibleRegion::Piece* piece;
    int32_t plane;
    double area;
    std::vector<Corner> corners;
  };
  // What a piece leaves of an edge in one of its planes.
  struct Covered {
    Corner from, to;
    float begin, end;  // their shares of the way along the edge
  };
  // An edge that lies in a plane of the clip. Between two triangles that are both left it is no edge of the cut.
  struct Rim {
    Vec3f a, b;  // in the order of their coordinates
    uint16_t i, j;
    size_t block;
  };
  enum Slot : size_t { Pairs, DisabledPairs, SilhouettePairs, Triangles, Quads, Slots };
  struct Group {
    Slot slot;
    size_t block, firstIndex, count;
  };

  // Whether a segment between loaded points is to be cut from this end on. Copies of a point count as one, so that
  // faces which meet there are cut at the very same place.
  bool comesFirst(size_t a, size_t b) const;
  // Calls f for the pieces of the region that may leave something of a face or line in a box to be seen, or to be found
  // by the cursor.
  template <class F>
  void visitPieces(bool face, FloatBox box, F f) const;
  // Parts that touch become one when `joined`.
  void findVisible(size_t a, size_t b, bool joined);
  bool leavesWhole(const std::array<size_t, 4>& quad) const;
  // Corners this near to a plane lie on it.
  double toleranceAt(const ClipPlane& plane) const;
  // On which sides of a plane the corners lie, whose distances from it are taken.
  Sides measure(const ClipPlane& plane);
  void cutOff(int32_t number, const ClipPlane& plane);
  bool cut(int32_t number, const ClipPlane& plane);
  bool cutsElement(int32_t number, const ClipPlane& plane);
  Corner crossing(const Corner& a, const Corner& b, int32_t number, const ClipPlane& plane) const;
  void emit(bool cutEdges);
  void emitBetween(bool cutEdges);
  bool areApart(const Between& a, const Between& b) const;
  void takeOut(const Between& drawn, const std::vector<Corner>& part, std::vector<std::vector<Corner>>& outside);
  void addCutEdge(const Corner& a, const Corner& b, uint16_t i, uint16_t j);
  void addRims();
  uint16_t copied(size_t vertex);
  const ClipPlane& planeAt(const Corner& corner) const { return region_.clip.planes[size_t(corner.plane & ~within)]; }
  void meetNeighbours(bool cutEdges);
  void divideEdge(const Corner& a, const Corner& b);
  bool keepInside(const ClipPlane& plane, Corner& a, Corner& b) const;

  // Vertices.
  void append(size_t point);
  void append(const Blend& blend);
  void appendOn(size_t a, size_t b, double t);
  uint16_t indexOf(size_t point);
  uint16_t indexOf(const Corner& corner);
  uint16_t indexOn(size_t a, size_t b, double t);
  uint16_t lastIndex() const { return uint16_t(positions_.size() - 1 - blocks_.back()); }
  // Starts another block, or another group, where the next primitive would not fit in.
  void makeRoom(size_t vertices);
  std::vector<uint16_t>& indices(Slot slot, size_t more);
  using Pair = std::array<uint16_t, 2>;
  void addPair(Slot slot, Pair pair, Pair whole);
  void addCutEdge(uint16_t i, uint16_t j);

  const RDDrawContext& context_;
  const PointSet& points_;
  const VisibleRegion& region_;

  std::vector<Vec3f> positions_, normals_, colours_, texTriples_;
  std::vector<Vec2f> texCoords_;
  std::vector<size_t> copies_;  // one past the newest vertex of each loaded point
  std::vector<size_t> blocks_;  // first vertices of the runs that indices can span
  std::array<std::vector<uint16_t>, Slots> indices_, wholes_;
  std::array<size_t, Slots> open_;  // one past the group that takes more
  std::vector<Group> collected_;
  std::vector<TriFaceGroup> groups_;
  std::vector<Run> runs_;
  std::vector<Rim> rims_;

  std::vector<std::pair<double, double>> visible_, inGroup_;  // parts of a segment, in order
  double tolerance_ = 0;                                      // at any plane, at least
  Vec3d grid_;                                                // of the positions
  std::pair<int32_t, bool> lastCut_;                          // what cutsElement said of which plane
  std::array<size_t, 3> triangle_;
  std::vector<Corner> corners_, kept_;
  int32_t liesIn_ = noPlane;  // the shared plane that has all corners
  std::vector<Between> between_;
  std::vector<Covered> covered_;
};
