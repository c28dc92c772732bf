// Gives the vertices of a draw the texture coordinates of its material's mapping. Faces within which the mapping jumps
// are cut there into pieces.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/function_ref.h"
#include "base/vec.h"
#include "draw/rdfx.h"
#include "draw/tess_lists.h"
#include "fx/texcoords/face_split.h"

// Where the points of a draw are, and what their texture coordinates stand for.
struct MappedDraw {
  const RDDrawContext& context;
  bool objectTransform = false;  // the points come in element coordinates
  TextureSpan span{};
  bool normalsOut = false;  // also where the element is mirrored
};

// Whether a face of a mesh has no plane in which its texture could lie.
bool areCurved(std::span<const TriFaceGroup> groups, const Vec3f* normals);
// And it should.
bool curvesTexture(const RDDrawContext& context, std::span<const TriFaceGroup> groups, const Vec3f* normals);

// Keeps its memory from draw to draw; nothing else.
class TexCoordDrivers {
 public:
  using DrawFaces = FunctionRef<void(const FaceSet&)>;  // gets coordinates of TexKind::Coordinates
  using DrawLists = FunctionRef<void(const TessLists&)>;

  // Triangles or quads, with coordinates of their own, a plane or neither.
  void prepareMeshTexCoords(const MappedDraw& draw, const FaceSet& set, DrawFaces drawFaces);
  // The triangles and quads of a numbered surface. What needs no cut stays a list. The lists given are left alone.
  void prepareTessellationTexCoords(const MappedDraw& draw, const TessLists& lists, DrawFaces drawFaces,
                                    DrawLists drawLists);

 private:
  // The looks that pieces share with the faces they are cut from, and where they go.
  struct Pieces {
    const FaceSet& looks;
    DrawFaces draw;
  };

  template <size_t N>
  void mapFlatFaces(const TextureMappingState& state, const FaceSet& set, const Pieces& pieces);
  template <size_t N>
  void splitFaces(const TextureMappingState& state, const FaceSet& set, const Pieces& pieces);
  template <size_t N>
  const TessNode<N>* keepWhole(const TextureMappingState& state, const TessNode<N>* list, size_t& count,
                               std::vector<TessNode<N>>& whole, const Pieces& pieces);
  template <size_t N, class CornerAt>
  bool split(const TextureMappingState& state, const uint32_t (&vertices)[N], CornerAt cornerAt, const Pieces& pieces);
  // Draws the pieces when there is no room for more.
  void makeRoom(size_t corners, const Pieces& pieces);

  std::vector<Vec2f> texCoords_;
  std::vector<SolidVertex> solid_;
  std::vector<uint16_t> wholeFaces_, order_;
  SplitOutput out_;
  std::vector<TessVertex> vertices_;
  std::vector<bool> isMapped_;
  std::vector<TessTriangle> triangles_;
  std::vector<TessQuad> quads_;
};
