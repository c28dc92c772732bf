// Small triangles, many at once: first how they lie on the screen, then, with colours, their pixels.
#pragma once

#include <cstdint>

#include "base/vec.h"
#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/features.h"

namespace kelvor {

struct LitColour {
  float diffuse[3], specular[3];
};

// A triangle on the screen, its corners from the top down.
struct Outline {
  static constexpr int Right = 1,  // the middle corner lies on the right
      Clockwise = 2,               // as the corners came
      Alone = 4;                   // it is not a small one: the other members say nothing
  float place[3][3];               // column, row, depth
  int32_t top, turn, end;  // rows, of which those from `turn` on lie between the lower corners; none: nothing to paint
  int32_t flags;
};
struct FoundOutline {
  Outline outline;
  int32_t vertex[3];
};
struct LittleFace {
  Outline outline;
  LitColour colour[3];
  float behind;  // as of a Shape
};

// Triangles whose outlines are asked for.
struct LittleVertices {
  static constexpr int most = 16;
  const Vec3f* places;  // of vertices on the screen, or x, y and w, which are to be divided
  bool divide;
  int count = 0;
  int32_t vertex[3][most] = {}, alone[most] = {};  // of each triangle; -1 for those that are painted alone
};

struct LittleRoutines {
  // There is room for `most` of them.
  void (*outlines)(const KelvorDrawState&, const LittleVertices&, FoundOutline*);
  void (*paint)(const KelvorDrawState&, const LittleFace* const* faces, int count);
};
// Of opaque faces in colours of their vertices.
constexpr Features littleFeatures{.target = Target::Word, .colour = Colour::Vertex, .depthWrite = true};

namespace lanes {
extern const LittleRoutines littleFaces;
}
namespace lanes16 {
extern const LittleRoutines littleFaces;
}

}  // namespace kelvor
