// Gives the vertices of a draw the texture coordinates of its material's mapping. A face that crosses a seam, a pole or
// an edge of the mapping's box is cut there into pieces.
#pragma once

#include <vector>

#include "base/function_ref.h"
#include "base/vec.h"
#include "draw/rdfx.h"
#include "draw/tess_lists.h"

// Where the points of a draw are, and the texture scales that the element has set.
struct MappedDraw {
  const RDDrawContext& context;  // with a mapping
  bool objectTransform = false;  // the points come in element coordinates
  float scaleU = 1, scaleV = 1;
};

// Keeps its memory from draw to draw; nothing else.
class TexCoordDrivers {
 public:
  using DrawFaces = FunctionRef<void(const FaceSet&)>;  // with coordinates of TexKind::Coordinates
  using DrawLists = FunctionRef<void(const TessLists&)>;

  // Triangles or quads; `texData` may hold their own coordinates or a plane.
  void prepareMeshTexCoords(const MappedDraw& draw, const FaceSet& set, DrawFaces drawFaces);
  // The triangles and quads of a numbered surface. What needs no cut stays a list; the lists given are left alone.
  void prepareTessellationTexCoords(const MappedDraw& draw, const TessLists& lists, DrawFaces drawFaces,
                                    DrawLists drawLists);
  void release();
};
