// A chain of line points becomes a ribbon: bodies between cross-sections, a join at each inner point, caps at the ends.
#pragma once

#include "geometry/curves/stroke_output.h"

class StrokeChain {
 public:
  // `closes`: a chain whose end meets its start is joined there.
  StrokeChain(RDDrawContext& context, const StrokeStyle& style, bool closes);
  StrokeChain(const StrokeChain&) = delete;
  StrokeChain& operator=(const StrokeChain&) = delete;

  // The next point, its distance along the line, and whether the way there follows a curve: that has no corners. Points
  // that fall together count once.
  void add(Vec3f p, double distance, bool smooth);
  // Ends the chain where the line was cut: without a cap, and without one where it goes on.
  void cut();
  // What comes next is another chain.
  void end();

  StrokeOutput& output() { return output_; }

 private:
  // A point with the corners that it gives to both segments, of side 0 and side 1.
  struct Node : RibbonPlane {
    Vec3f direction;      // to the next point, as it is seen in the plane
    bool smooth = false;  // on the way there
    double distance = 0;
    Vec3f side;
    float halfWidth = 0, u = 0, q = 0;
    Vec3f in[2], out[2];  // where the incoming segment ends and the outgoing one starts
  };
  struct Section {
    StrokeVertex side[2];
  };
  // The corner between two segments: the incoming one ends in `end`, the outgoing one begins in `start`.
  struct Corner {
    Section end, start;
  };

  float slant(const Node& node) const;
  void place(Node& node, const Node* previous);
  StrokeVertex corner(const Node& node, const Vec3f* corners, size_t side) const;
  Section section(const Node& node, const Vec3f* corners) const;
  Corner join(const Node& a, const Node& b, const Node& c);
  // An edge of the ribbon on the side where a join is filled: its end at the join, and its other end.
  struct OuterEdge {
    StrokeVertex corner, from;
  };
  void joinMitred(const Node& b, const OuterEdge& in, const OuterEdge& out, const StrokeVertex& centreIn,
                  const StrokeVertex& centreOut);
  void joinRound(const Node& b, StrokeVertex from, StrokeVertex to, Vec3f bendIn, Vec3f bendOut,
                 const StrokeVertex& centreIn, const StrokeVertex& centreOut);
  void fan(const StrokeVertex (&arc)[4], const StrokeVertex& c0, const StrokeVertex& c1, float tolerance, int level);
  void advance();
  void endSegment(const Section& end);
  void body(const Section& from, const Section& to);
  void cap(const Node& at, const Node& neighbour, bool atStart);
  void finish(bool withCap);
  void close();

  RDDrawContext& context_;
  const StrokeStyle& style_;
  const StrokeSight sight_;
  StrokeOutput output_;
  bool closes_;

  bool startsCut_ = false;
  size_t pointCount_ = 0;  // of the chain
  Node nodes_[3];
  // Its last three; the newest still waits for its direction.
  Node *before_ = nodes_, *last_ = nodes_ + 1, *newest_ = nodes_ + 2;
  Section start_;  // of the segment being built
  bool buildsSeam_ = false;
  struct {
    Node first, second;
    Section end;  // of the first segment
    bool held = false;
  } seam_;
  double periods_ = 0;  // of the pattern that lie before the chain, left out so that floats stay exact
};
