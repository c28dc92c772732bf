// A triangle mesh of an element: vertex arrays, and groups of triangles and edges with 16-bit indices.
#pragma once

#include <cstdint>

#include "base/vec.h"
#include "displaylist/geom.h"

struct MeshEdgeRecord;
struct TextureRecord;

struct TriFaceGroup {
  enum : uint16_t {
    Pairs = 2,  // line segments: the mesh's edges
    Triangles = 3,
    Quads = 4,  // a, b, c, d: drawn as a-b-c and c-d-a
    KindMask = 0xFF,
    OnSilhouette = 0x8000,  // pairs that are drawn only where they lie on the silhouette
    Disabled = 0x4000,      // the indices belong to another group
  };
  uint16_t kind = Triangles;
  uint16_t count = 0;
  uint16_t* indices = nullptr;  // counted from firstVertex
  uint32_t firstVertex = 0, lastVertex = 0;
};

struct TriFace : RDGeom {
  enum Flag : uint32_t {
    NoHiddenEdgePass = 0x1,
    FillsInWireframe = 0x4,
    WireMode = 0x80,  // in wireframe display the element's wire mode decides
    Flat = 0x40,
    SomeDisabled = 0x400,
  };
  uint32_t flags = 0;
  uint32_t groupCount = 0, vertexCount = 0;
  TriFaceGroup* groups = nullptr;
  const MeshEdgeRecord* adjacency = nullptr;
  // One block, in this order; all but the positions may be null.
  Vec3f *positions = nullptr, *normals = nullptr, *colours = nullptr;
  Vec2f* texCoords = nullptr;
  TextureRecord* texture = nullptr;

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.triFace = this, GeomCode::TriFace; }
  void releaseStorage(GenericPool& pool) override;
};
