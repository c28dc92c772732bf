// The part of the view, or of a range in it, that a clip leaves visible: convex pieces in a tree.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "display/clip_compile.h"
#include "display/convex.h"
#include "display/overlaps.h"
#include "draw/project.h"

struct RDRenderState;

class VisibleRegion {
 public:
  CompiledClip clip;

  // Only those planes bound a piece that cut into the view or the range.
  struct Piece {
    FloatBox box;
    size_t firstPlane, planeCount, firstCorner, cornerCount;
  };

  // Inside 8 corners of a range; without them, or when the range is larger than the view, inside the view. Returns a
  // code of Visibility.
  uint32_t set(const RDRenderState& view, const Vec3f* corners);
  void release();
  bool isSet() const { return state_ != State::Unset; }
  // A millionth of the diagonal of the view or the range.
  double tolerance() const { return work_.epsilon * 100; }
  const FloatBox& bounds() const { return bounds_; }

  // Whether a box, or a point, reaches out of the range that the region was made for.
  bool mayExceedRange(const FloatBox& box) const;
  bool isBeyondRange(const Vec3f& p) const;

  // Calls f for the pieces whose boxes meet a box, until it returns false.
  template <class F>
  void visit(const FloatBox& box, F&& f) const {
    if (nodes_.empty()) return;
    visitNode(nodes_[0], deepened(box), f);
  }
  // Calls f for those that have a boundary right behind a plane, seen from its inside.
  template <class F>
  void visitBehind(const ClipPlane& plane, FloatBox box, F&& f) const {
    box = deepened(box);
    const double distance = std::abs(plane.d);
    for (auto i = std::ranges::lower_bound(boundaries_, distance - tolerance(), {}, &Boundary::distance);
         i != boundaries_.end() && i->distance <= distance + tolerance(); ++i) {
      const ClipPlane& other = clip.planes[size_t(i->plane)];
      const Vec3d turn = plane.normal + other.normal;
      if (dot(turn, turn) <= 1e-12 && std::abs(plane.d + other.d) <= tolerance() && pieces_[i->piece].box.overlaps(box))
        f(pieces_[i->piece]);
    }
  }
  // Calls f with the number and the plane of each boundary of a piece, until it returns false; then it does as well.
  template <class F>
  bool forEachPlane(const Piece& piece, F&& f) const {
    for (size_t i = 0; i < piece.planeCount; ++i) {
      const int32_t number = numbers_[piece.firstPlane + i];
      if (!f(number, clip.planes[size_t(number)])) return false;
    }
    return true;
  }

  // As seen in a parallel view.
  std::span<const Vec2f> cornersOf(const Piece& piece) const {
    return std::span(corners_).subspan(piece.firstCorner, piece.cornerCount);
  }

  // Whether none of the planes has all of a box outside.
  bool reachesInto(const Piece& piece, const FloatBox& box) const {
    return forEachPlane(piece, [&](int32_t, const ClipPlane& plane) {
      Vec3d corner;
      for (size_t k = 0; k < 3; ++k) corner[k] = plane.normal[k] < 0 ? box.min[k] : box.max[k];
      return plane.distance(corner) >= -tolerance();
    });
  }

 private:
  enum class State { Unset, Nothing, Ready };

  struct Node {
    size_t axis = 0;  // 0: a leaf, else 1 to 3
    float split = 0;
    size_t below = 0, above = 0;
    size_t first = 0, count = 0;  // pieces that cross the split
  };

  // Shapes that keep their memory from one set to the next.
  template <class Shape>
  struct Shapes {
    struct Item {
      Shape shape;
      FloatBox box;
      double measure;
    };
    std::vector<Item> items;
    size_t count = 0;

    // Adds what cut(shape) leaves of a shape: it returns false when that is nothing.
    template <class Cut>
    void add(const Shape& from, Cut cut) {
      if (count == items.size()) items.emplace_back();
      Item& item = items[count];
      item.shape = from;
      if (!cut(item.shape)) return;
      item.box = item.shape.bounds();
      item.measure = item.shape.measure();
      ++count;
    }
  };
  template <class Shape>
  struct Stages {
    Shape start;
    Shapes<Shape> current, next, joined;
  };

  // Of a piece, by its plane's distance from the origin.
  struct Boundary {
    double distance;
    int32_t plane;
    size_t piece;
  };

  template <class Shape>
  uint32_t build(Stages<Shape>& stages);
  // Cuts the pieces of a group that overlap until none do: nothing is to be drawn twice.
  template <class Shape>
  void separate(Shapes<Shape>& pieces, Shapes<Shape>& parted);
  template <class Shape>
  void takeOut(const Shape& piece, Shape& part, std::vector<Shape>& outside);
  template <class Shape>
  bool areApart(const Shape& a, const Shape& b) const;
  template <class Shape>
  double keep(const Shapes<Shape>& shapes);
  void listBoundaries();
  FloatBox deepened(FloatBox box) const {
    if (flat_) box.min.z = bounds_.min.z, box.max.z = bounds_.max.z;
    return box;
  }
  size_t buildTree(size_t first, size_t count, FloatBox box, int depth);

  template <class F>
  bool visitNode(const Node& node, const FloatBox& box, F& f) const {
    for (size_t i = 0; i < node.count; ++i) {
      const Piece& piece = pieces_[node.first + i];
      if (piece.box.overlaps(box) && !f(piece)) return false;
    }
    if (!node.axis) return true;
    const float low = box.min[node.axis - 1], high = box.max[node.axis - 1];
    return (!(low < node.split) || visitNode(nodes_[node.below], box, f)) &&
           (!(high > node.split) || visitNode(nodes_[node.above], box, f));
  }

  State state_ = State::Unset;
  bool flat_ = false;  // depth plays no part
  FloatBox bounds_;
  std::vector<ClipPlane> range_;
  std::vector<Piece> pieces_;
  std::vector<int32_t> numbers_;
  std::vector<Vec2f> corners_;
  std::vector<Node> nodes_;
  std::vector<Boundary> boundaries_;  // when neighbours share any
  Stages<ConvexPolygon> polygons_;
  Stages<ConvexPolyhedron> polyhedra_;
  CutWork work_;
  OverlapFinder finder_;
  std::vector<std::pair<size_t, size_t>> overlaps_;  // pieces, each with an earlier one
};
