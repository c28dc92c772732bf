// Meshes, solids and surfaces as their edges see them.
#pragma once

#include <cstddef>
#include <span>

#include "base/function_ref.h"
#include "base/vec.h"
#include "draw/rdfx.h"
#include "draw/tri_face_adjacency.h"

// Numbered vertices in view coordinates with the faces and edges between them, wherever these are kept. Normals and
// colours may be null.
struct MeshSet {
  using VisitFace = FunctionRef<void(const size_t* vertices, size_t corners)>;
  struct Edge {
    size_t a, b;
    size_t wholeA = a, wholeB = b;  // that of which a clip left it
  };
  using VisitEdge = FunctionRef<void(const Edge&)>;

  size_t vertexCount = 0;
  const Vec3f *points = nullptr, *normals = nullptr, *colours = nullptr;
  bool severed = false;  // by a clip: its contours are drawn apart
  bool closed = false;   // its faces have an inside
  bool smooth = false;   // fine faces with the normals of a smooth surface, through which its contour runs

  // Of a mesh that knows its edges: these stand for those of forEachEdge. Seams may be left out.
  const TriFaceAdjacency* adjacency = nullptr;
  bool skipsSeams = false;
  std::span<const TriFaceGroup>* groups = nullptr;  // whose faces drawFaces draws; some can be taken out

  FunctionRef<void(VisitFace)> forEachFace;
  FunctionRef<void(VisitEdge)> forEachEdge;
  FunctionRef<void()> drawFaces, drawEdges;
};
