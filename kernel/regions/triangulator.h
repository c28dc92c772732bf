// Cuts closed rings of 2-D points into triangles, in one sweep from left to right.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "kernel/regions/sweep_line.h"

class Triangulator {
 public:
  // Points of a ring that follow each other closer than the root of the tolerance count as one.
  explicit Triangulator(float tolerance2) : tolerance2_(tolerance2) {}

  // Adds a point to the ring; the index names it in the result.
  void point(double x, double y, uint32_t index);
  // Rings may touch, but not cross. What an odd number of them encloses is inside.
  void closeRing();
  // Appends three indices a triangle, counter-clockwise, and returns the number of triangles: 0 when rings cross or
  // have no area. Of points in the same place, any gives its index. The rings are gone then.
  size_t triangulate(std::vector<uint32_t>& indices);
  // Whether the last triangles are all that the rings enclose.
  bool covered() const { return covered_; }

 private:
  struct Vertex {
    Vec2d at;
    uint32_t index;
  };
  // The edge of the part without triangles, from its last point back: it runs along one side and bends inwards.
  struct Link {
    uint32_t point, before;
  };
  struct Chain {
    uint32_t last = SweepLine::none;
    bool upper = false;  // the side that it runs along
  };
  // What lies between an edge and the next one above it. Where two such parts have met, each keeps its chain until the
  // next point joins them.
  struct Gap {
    bool inside = false, split = false;
    Chain lower, upper;  // one chain alone stands in `lower`
  };

  void placePoints();
  void passPoint(uint32_t point, uint32_t below, std::span<const uint32_t> ended, std::span<const uint32_t> begun);
  Chain startChain(uint32_t point);
  void extend(Chain& chain, uint32_t point, bool upper);
  void finish(Chain chain, uint32_t point);
  void touch(Gap& gap, uint32_t point, bool upper);
  void divide(const Gap& gap, uint32_t point, Chain& lower, Chain& upper);
  void triangle(uint32_t a, uint32_t b, uint32_t c);

  float tolerance2_;
  bool covered_ = true;
  std::vector<Vertex> vertices_;
  std::vector<uint32_t> ringEnds_;
  // Of one triangulation.
  std::vector<GridPoint> points_;
  std::vector<uint32_t> names_;  // the index of each point
  std::vector<SweepEdge> edges_;
  std::vector<Gap> gaps_;  // above each edge
  std::vector<Link> links_;
  std::vector<uint32_t>* indices_ = nullptr;
};
