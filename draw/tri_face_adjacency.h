// The faces and edges of a mesh, gathered when it is built: silhouettes, hidden edges and shadows are found with them.
#pragma once

#include <cstdint>
#include <span>

// An edge between two faces: its ends, and the faces by number.
struct MeshEdge {
  static constexpr uint16_t None = 0xFFFF;

  uint16_t firstVertex = None, secondVertex = None;
  uint16_t firstFace = None, secondFace = None;
  bool seam = false;  // another mesh of the element continues here
};

// Faces are numbered over the triangle and quad groups in order, two for each quad: a-b-c and c-d-a.
struct TriFaceAdjacency {
  bool closed = false;                  // every edge has two faces
  std::span<MeshEdge> plainEdges;       // one for each pair of the groups without TriFaceGroup::OnSilhouette
  std::span<MeshEdge> silhouetteEdges;  // one for each pair of those with it
  std::span<MeshEdge> openEdges;        // in no group: drawn only where the eye sees one of their faces from behind
};
