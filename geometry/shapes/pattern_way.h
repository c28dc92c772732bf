// Where in the pattern of a dashed line the parts begin that a page shows of it.
#pragma once

#include <cstddef>
#include <set>
#include <utility>
#include <vector>

#include "base/vec.h"
#include "kernel/regions/region_tessellator.h"

struct RDDrawContext;

class PatternWay {
 public:
  // Of whole lines in view coordinates.
  PatternWay(const RDDrawContext& context, const ContourList& lines);
  // Whether a line begins in this place of the page, and its pattern with it.
  bool begins(Vec2f place) const { return starts_.contains({place.x, place.y}); }
  // How many pixels of the pattern lie before a part that begins there.
  double before(Vec2f place);

 private:
  struct Chord {
    Vec2f a, b;
    double passed;
  };
  std::vector<Chord> chords_;
  std::set<std::pair<float, float>> starts_;
  size_t last_ = 0;  // chord that was found
};
