// Clips: from the host's pieces to planes, and from there to the coordinates of a view.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "displaylist/clips.h"
#include "rendara/displaylist.h"

struct ViewDefinition;

// A point is inside when its product with the unit normal is d or more.
struct ClipPlane {
  Vec3d normal;
  double d = 0;
  bool shared = false;  // a neighbouring piece lies right behind it
  bool bare = false;    // no edge is drawn where it cuts
  int32_t back = -1;    // the number of the plane that faces it in the same place, once it was asked for

  double distance(const Vec3d& p) const { return dot(normal, p) - d; }
  ClipPlane reversed() const { return {-normal, -d}; }
};

// A clip in view coordinates: what all its groups have in common. A group is the union of its pieces, which may
// overlap, and a piece lies inside all of its planes.
struct CompiledClip {
  struct Run {
    size_t first = 0, count = 0;
    size_t end() const { return first + count; }
  };
  std::vector<ClipPlane> planes;
  std::vector<Run> pieces;         // of planes
  std::vector<Run> groups;         // of pieces
  bool flat = true;                // all planes lie along the line of sight
  std::vector<ClipPlane*> marked;  // while compiling

  // The number of the plane that has inside what this one has outside.
  int32_t backOf(int32_t number);
  void clear() {
    planes.clear();
    pieces.clear();
    groups.clear();
    flat = true;
  }
};

// Of equal groups near each other in the chain one stays.
void compileClipForView(const PlaneSet* chain, const ViewDefinition& view, CompiledClip& clip);
