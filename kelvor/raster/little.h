// Small triangles, many at once: first how they lie on the screen, then, with colours, their pixels.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <iterator>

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
  float colour[3][3];  // not there in a face of one colour
  float rest[2] = {};  // what is read are blocks of 8 numbers
  // Its bytes, with colours or without.
  static constexpr size_t size(bool coloured) { return coloured ? sizeof(LittleFace) : sizeof(FoundOutline); }
};

// Triangles whose outlines are asked for.
struct LittleVertices {
  static constexpr int most = 16;
  const Vec3f* places;  // of vertices on the screen, or x, y and w, which are to be divided
  bool divide;
  int count = 0;
  int32_t vertex[3][most] = {};  // of each triangle
};

struct LittleRoutines {
  // There is room for `most` of them.
  void (*outlines)(const KelvorDrawState&, const LittleVertices&, FoundOutline*);
  void (*paint)(const KelvorDrawState&, const LittleFace* const* faces, int count);
};
// The features that have such routines: faces in colours of their vertices or in one, and those in depth alone.
constexpr Features littleFeatures[] = {
    {.target = Target::Word, .colour = Colour::Vertex, .depthWrite = true},
    {.target = Target::Word, .colour = Colour::Vertex, .blend = true, .depthWrite = true},
    {.target = Target::Word, .colour = Colour::Vertex, .blend = true},
    {.target = Target::Word, .depthWrite = true},
    {.target = Target::Word, .blend = true, .depthWrite = true},
    {.target = Target::Word, .blend = true},
    {.depthWrite = true}};
using LittleTable = std::array<LittleRoutines, std::size(littleFeatures)>;
namespace lanes {
extern const LittleTable littleFaces;
}
namespace lanes16 {
extern const LittleTable littleFaces;
}

}  // namespace kelvor
