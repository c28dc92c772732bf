// The effects layer: the one sink through which every element draws, to be painted, located or exported.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <vector>

#include "base/point_array.h"
#include "base/vec.h"

struct MeshEdgeRecord;
struct RDDrawContext;
struct TextureRecord;
struct TriFaceGroup;

// What becomes of the primitives between attach and detach.
namespace FxMode {
enum : int32_t { Paint = 1, Vectors = 3, Locate = 4 };
}

// A line string: a strip, separate segments (LineFlag::Segments) or index pairs over the points.
struct LineSet {
  uint32_t flags = 0;  // of LineFlag
  PointArray points;
  const Vec3f* colours = nullptr;  // one a point, or none
  size_t indexCount = 0;
  const uint16_t* indices = nullptr;
};

enum class FaceKind : int32_t { Triangles = 1, Quads = 2 };

// What `texData` of a face set holds.
enum class TexKind : int32_t { None = 0, Coordinates = 1, WideLine = 2, Mapping = 3 };

// Filled triangles or quads: three or four indices a face over shared vertices. Everything optional is null.
struct FaceSet {
  FaceKind kind = FaceKind::Triangles;
  size_t indexCount = 0;
  const uint16_t* indices = nullptr;
  size_t vertexCount = 0;
  const Vec3f* positions = nullptr;
  const Vec3f* normals = nullptr;         // one a vertex
  const Vec3f* constantNormal = nullptr;  // for all vertices
  const Vec3f* colours = nullptr;
  const void* texData = nullptr;  // Vec2f a vertex, Vec3f a vertex of wide-line pieces, or a MappingRecord
  TexKind texKind = TexKind::None;
};

// A mesh: groups of triangles, quads and line pairs over shared vertices, with its edges.
struct MeshView {
  enum Flag : uint32_t { Flagged = 1, MarkedPairs = 2 };  // MarkedPairs: pair groups may carry the outline mark 0x4000

  bool edges = true, faces = true;  // what to draw
  size_t groupCount = 0;
  const TriFaceGroup* groups = nullptr;
  const Vec3f* positions = nullptr;
  const Vec3f* normals = nullptr;
  const Vec3f* colours = nullptr;
  const Vec2f* texCoords = nullptr;
  uint32_t flags = 0;
  const MeshEdgeRecord* edgeRecord = nullptr;
};

// An ellipse or elliptic arc in view coordinates. Point 0 is `first`, point 1 `second`, both relative to the centre,
// and each further one k times the last point minus the one before.
struct EllipseSet {
  int32_t segments = 0;
  Vec3f centre, first, second;
  float k = 0;
  bool closed = false;  // of an outline
  // Of a filled ellipse: its normal and texture coordinates by the same recurrence, or null.
  const Vec3f* normal = nullptr;
  const Vec2f *uvCentre = nullptr, *uvFirst = nullptr, *uvSecond = nullptr;
};

class RDFX {
 public:
  virtual ~RDFX() = default;

  // Binds the object to a context for one paint, locate or export; all options go back to their defaults.
  virtual void attach(RDDrawContext* context, int32_t mode) = 0;
  virtual void detach() = 0;
  virtual void releaseBuffers() = 0;

  // Follows a change of the view definition or the viewport.
  virtual void updateViewTolerances() = 0;

  // 0: points come in view coordinates; 1: in element coordinates; 2: in those of a large mesh, which the back end
  // transforms. Points in doubles always come in element coordinates.
  virtual void setTransformPoints(int32_t mode) = 0;
  virtual void setTexture(TextureRecord* texture) = 0;
  virtual void setLineState(int32_t on) = 0;         // everything is drawn in the stroke state
  virtual void setLineStateBlocked(int32_t on) = 0;  // lines and points are drawn in the fill state
  virtual void setLineStateArg(int32_t on) = 0;      // whether lines take their texture
  virtual void setMeshFlag(int32_t on) = 0;
  virtual void setShadingParams(int32_t extractEdges, int32_t fillFaces) = 0;
  virtual void setEdgePass(int32_t pass) = 0;  // 0 normal, 1 under a fill, 2 over it
  virtual void setOutlineMode(int32_t on) = 0;
  virtual void setSideFlag(int32_t on) = 0;  // faces turn the other way
  // Collects open line strings while on, and draws them joined when turned off.
  virtual void setDeferPolygons(int32_t on) = 0;

  // For back ends that place textures or measure elements themselves; others need not know.
  virtual void setFloatPair(float /*a*/, float /*b*/) {}  // texture scales of caps and ellipses
  virtual void setElementOption(int32_t /*on*/) {}
  virtual void setMatrix(const double* /*rows*/) {}  // twelve doubles, or null

  // Called before each element of a paint.
  virtual void nextPass() = 0;
  virtual int32_t getPassCounter() const = 0;
  virtual float getPassValue() const { return 0; }  // projected area of the element, where a back end measures it

  virtual void points(const PointArray& points, const uint8_t* colours = nullptr) = 0;  // colours: r, g, b a point
  virtual void lines(const LineSet& set) = 0;
  virtual void faces(const FaceSet& set) = 0;
  virtual void mesh(const MeshView& mesh) = 0;
  virtual void ellipse(const EllipseSet& set) = 0;
  virtual void filledEllipse(const EllipseSet& set) = 0;

  // The same with arguments one by one.
  void drawPoints2d(size_t count, const Vec2d* p, const uint8_t* colours = nullptr) { points({count, p}, colours); }
  void drawPoints3d(size_t count, const Vec3d* p, const uint8_t* colours = nullptr) { points({count, p}, colours); }
  void drawPoints(size_t count, const Vec2f* p, const uint8_t* colours = nullptr) { points({count, p}, colours); }
  void drawPointsFloat(size_t count, const Vec3f* p, const uint8_t* colours = nullptr) { points({count, p}, colours); }

  void drawLineString(uint32_t flags, size_t indexCount, const uint16_t* indices, size_t count, const Vec3f* p,
                      const Vec3f* colours = nullptr) {
    lines({flags, {count, p}, colours, indexCount, indices});
  }
  void drawLineString2d(uint32_t flags, size_t count, const Vec2d* p, const Vec3f* colours = nullptr) {
    lines({flags, {count, p}, colours, 0, nullptr});
  }
  void drawLineString3d(uint32_t flags, size_t count, const Vec3d* p, const Vec3f* colours = nullptr) {
    lines({flags, {count, p}, colours, 0, nullptr});
  }
  void drawLineStringFloat(uint32_t flags, size_t count, const Vec2f* p, const Vec3f* colours = nullptr) {
    lines({flags, {count, p}, colours, 0, nullptr});
  }

  void drawIndexedTriangles(FaceKind kind, size_t indexCount, const uint16_t* indices, size_t vertexCount,
                            const Vec3f* positions, const Vec3f* normals = nullptr,
                            const Vec3f* constantNormal = nullptr, const Vec3f* colours = nullptr,
                            const void* texData = nullptr, TexKind texKind = TexKind::None) {
    faces({kind, indexCount, indices, vertexCount, positions, normals, constantNormal, colours, texData, texKind});
  }
  // Positions without z; it is 0.
  void drawIndexedTriangles2d(FaceKind kind, size_t indexCount, const uint16_t* indices, size_t vertexCount,
                              const Vec2f* positions, const Vec3f* normals = nullptr,
                              const Vec3f* constantNormal = nullptr, const Vec3f* colours = nullptr,
                              const void* texData = nullptr, TexKind texKind = TexKind::None) {
    try {
      widened_.resize(vertexCount);
    } catch (const std::bad_alloc&) { return; }
    for (size_t i = 0; i < vertexCount; ++i) widened_[i] = {positions[i].x, positions[i].y, 0};
    faces(
        {kind, indexCount, indices, vertexCount, widened_.data(), normals, constantNormal, colours, texData, texKind});
  }

  void drawTriMesh(bool edges, bool faces, size_t groupCount, const TriFaceGroup* groups, const Vec3f* positions,
                   const Vec3f* normals, const Vec3f* colours, const Vec2f* texCoords, uint32_t flags,
                   const MeshEdgeRecord* edgeRecord) {
    mesh({edges, faces, groupCount, groups, positions, normals, colours, texCoords, flags, edgeRecord});
  }

  void drawEllipse(int32_t segments, const Vec3f& centre, const Vec3f& first, const Vec3f& second, float k,
                   bool closed) {
    ellipse({segments, centre, first, second, k, closed});
  }
  void fillEllipse(int32_t segments, const Vec3f& centre, const Vec3f& first, const Vec3f& second, float k,
                   const Vec3f* normal, const Vec2f* uvCentre = nullptr, const Vec2f* uvFirst = nullptr,
                   const Vec2f* uvSecond = nullptr) {
    filledEllipse({segments, centre, first, second, k, true, normal, uvCentre, uvFirst, uvSecond});
  }

 private:
  std::vector<Vec3f> widened_;
};

// The object to attach for a context: the one bound to it, else the first that is free. All views share one as long as
// no two frames are open at once.
RDFX* effects(const RDDrawContext* context = nullptr);

// Whether a triangle in element coordinates is so thin on screen that only its outline would show: one of its heights
// is below a pixel, or below the edge width where edges are displayed. The points are given in one of the two arrays.
bool isThinTriangleOnScreen(const RDDrawContext& context, const Vec3f* triangle, const Vec2f* triangle2d = nullptr);
