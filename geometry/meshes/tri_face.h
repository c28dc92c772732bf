// A triangle mesh of an element: vertex arrays, and groups of triangles and edges over them.
#pragma once

#include <cstdint>

#include "base/vec.h"
#include "displaylist/geom.h"

struct TriFaceGroup;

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
  // One block, in this order; all but the positions may be null.
  Vec3f *positions = nullptr, *normals = nullptr, *colours = nullptr;
  Vec2f* texCoords = nullptr;

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.triFace = this, GeomCode::TriFace; }
  void releaseStorage(GenericPool& pool) override;
};
