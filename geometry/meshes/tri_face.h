// A triangle mesh of an element: vertex arrays, and groups of faces and edges over them.
#pragma once

#include <cstdint>
#include <span>

#include "base/vec.h"
#include "displaylist/geom.h"
#include "draw/rdfx.h"

struct TriFace;

// Texture coordinates of a mesh.
struct MeshTexCoords {
  Vec2f* at = nullptr;     // one for each vertex, in the block of these
  Vec2d start;             // that they are measured from: whole repeats, where floats could not tell parts of them
  Vec2f offset, scale;     // (uv - offset) * scale runs from 0 to 1
  Vec2f* whole = nullptr;  // these, from the first use by a world-size mapping on
  const TriFace* next = nullptr;  // in the ring of pieces that one texture runs over, or null
  // How long a unit of it is over all of them, as they are and as a view stretched them last.
  struct Measured {
    Mat3f stretch{{}};  // the products of the axes: views turn and zoom
    Vec2f unit{1, 1};
  } measured[2];
};

struct Placement;
struct StretchedMesh;

struct TriFace : RDGeom {
  enum Flag : uint32_t {
    NoHiddenEdgePass = 0x1,
    FillsInWireframe = 0x4,
    TextureRange = 0x10,  // `offset` and `scale` of the texture coordinates are known
    Flat = 0x40,
    WireMode = 0x80,       // in wireframe display the element's wire mode decides
    NotCurved = 0x100,     // no smooth edge lies between faces at an angle
    FaceStrips = 0x200,    // shares edges with other such meshes of the element
    SomeDisabled = 0x400,  // edge groups are TriFaceGroup::Disabled
    Mirrored = 0x1000,     // a host would name the corners of its faces the other way round
    EdgesLater = 0x800,    // `adjacency` is gathered when edges or shadows are first drawn: most views need none
    Areas = 0x2000,        // of any number of corners: a texture lies on each as on a shape
    NoTexPlanes = 0x4000,  // a piece of a mesh of which faces have no texture plane of their own
  };
  uint32_t flags = 0;
  uint32_t groupCount = 0, vertexCount = 0;
  uint32_t ownedGroupCount = 0;           // those behind are copies with a part of another group's indices
  TriFaceGroup* groups = nullptr;         // the indices of all are one block
  TriFaceAdjacency* adjacency = nullptr;  // or null
  // One block; all but the positions may be null. Parallel boxes have the same normals: small meshes share them.
  Vec3f *positions = nullptr, *colours = nullptr;
  const Vec3f* normals = nullptr;
  const Vec3f* box = nullptr;          // two corners, around the positions of a large mesh
  MeshTexCoords* texCoords = nullptr;  // or null
  TextureRecord* texture = nullptr;    // lies on the faces instead of the element's own, or null
  Cache* home = nullptr;               // for what is made later
  float smoothCosine = 2;              // of the largest angle that it smooths across; above 1 with the host's normals
  StretchedMesh* stretched = nullptr;  // what it looked like last where views stretch it

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.triFace = this, GeomCode::TriFace; }
  PointArray path() const override { return {vertexCount, positions}; }
  void visitTextures(FunctionRef<void(const TextureRecord*)> visit) const override { visit(texture); }
  bool isFilled() const override { return flags & FillsInWireframe; }
  void releaseStorage(GenericPool& pool) override;
  // All but the object itself.
  void releaseArrays(GenericPool& pool);

  static constexpr size_t smallMesh = 64;  // vertices
  // Does so for EdgesLater.
  void gatherEdges();
  // Has a texture lie on the pieces of a mesh as on the whole.
  static void shareTexture(std::span<TriFace* const> pieces);

 private:
  const Vec2f* texCoordsFor(const RDDrawContext& context);
  // How long a texture unit is in the view.
  Vec2f lengthInView(const Placement& placement) const;
  template <class Visit>
  void forEachPiece(Visit visit) const;
};

// Calls visit(a, b, c) for each triangle; a quad a, b, c, d is a-b-c and c-d-a.
template <class Visit>
void forEachTriangle(const TriFace& mesh, Visit visit) {
  for (uint32_t i = 0; i < mesh.groupCount; ++i) {
    const TriFaceGroup& group = mesh.groups[i];
    const auto take = [&](size_t a, size_t b, size_t c) {
      visit(group.firstVertex + group.indices[a], group.firstVertex + group.indices[b],
            group.firstVertex + group.indices[c]);
    };
    if (group.kind == TriFaceGroup::Triangles)
      for (size_t k = 0; k + 2 < group.count; k += 3) take(k, k + 1, k + 2);
    if (group.kind == TriFaceGroup::Quads)
      for (size_t k = 0; k + 3 < group.count; k += 4) take(k, k + 1, k + 2), take(k + 2, k + 3, k);
  }
}
