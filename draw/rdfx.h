// The effects layer: the one sink through which every element draws, to be painted, located or exported.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "base/function_ref.h"
#include "base/point_array.h"
#include "base/rings.h"
#include "base/vec.h"
#include "draw/covered_picture.h"
#include "draw/look.h"

struct GlyphRun;
struct LightRecord;
struct RDDrawContext;
struct TessLists;
struct TextureRecord;
struct TriFaceAdjacency;

// What becomes of the primitives between attach and detach.
namespace FxMode {
enum : int32_t { Paint = 1, Vectors = 3, Locate = 4, Area = 5 };
}

// A line string: a strip, separate segments (LineFlag::Segments) or index pairs over the points.
struct LineSet {
  uint32_t flags = 0;  // of LineFlag
  PointArray points;
  const Vec3f* colours = nullptr;  // one a point, or none
  size_t indexCount = 0;
  const uint16_t* indices = nullptr;
  const uint16_t* wholes = nullptr;  // as in a TriFaceGroup
};

// The number of corners, and the kind of a mesh group.
enum class FaceKind : int32_t { Triangles = 3, Quads = 4 };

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
  const void* texData = nullptr;  // Vec2f a vertex, Vec3f a vertex of wide-line pieces, or a TexturePlaneRecord
  TexKind texKind = TexKind::None;
  const Vec2f* positions2d = nullptr;  // in place of `positions`, with z = 0
  bool areStored = false;              // positions, normals and indices: they stay until all that waits was painted
  bool isCurved = false;               // with others of its mesh: none of its faces has a texture plane of its own
};

// Triangles, quads or edges of a mesh, with 16-bit indices.
struct TriFaceGroup {
  enum : uint16_t {
    Pairs = 2,  // line segments: the mesh's edges
    Triangles = 3,
    Quads = 4,  // a, b, c, d: drawn as a-b-c and c-d-a
    KindMask = 0xFF,
    OnSilhouette = 0x8000,  // pairs between faces that meet smoothly; drawn like the others
    Disabled = 0x4000,      // pairs drawn only with faces; in a mesh that has such, the others are drawn without
  };
  uint16_t kind = Triangles;
  uint16_t count = 0;
  uint16_t* indices = nullptr;  // counted from firstVertex
  uint32_t firstVertex = 0, lastVertex = 0;
  // Where patterns run on over what a clip took away: by pair the whole edge. One of which nothing is left has a pair
  // without length.
  const uint16_t* wholes = nullptr;

  bool isPairs() const { return (kind & KindMask) == Pairs; }
  bool isFaces() const { return kind == Triangles || kind == Quads; }
  size_t vertexCount() const { return size_t(lastVertex) - firstVertex + 1; }
  // Of an array with one value a vertex of the mesh, those of the group; null stays null.
  template <class T>
  const T* part(const T* values) const {
    return values ? values + firstVertex : nullptr;
  }
};

// A mesh: groups of triangles, quads and line pairs over shared vertices, with its edges.
struct MeshView {
  enum Flag : uint32_t {
    Flat = 1,         // no silhouettes are found between its faces
    MarkedPairs = 2,  // pair groups may be TriFaceGroup::Disabled
    Smooth = 4,       // fine faces with the normals of a smooth surface, through which its contour runs
    Stored = 8,       // positions, normals and indices stay until all that waits was painted
    Severed = 16,     // a clip has cut it: its contours are drawn with drawCutLines
    Curved = 32,      // none of its faces has a texture plane of its own
  };

  bool edges = true, faces = true;  // what to draw
  size_t groupCount = 0;
  const TriFaceGroup* groups = nullptr;
  const Vec3f* positions = nullptr;
  const Vec3f* normals = nullptr;
  const Vec3f* colours = nullptr;
  const Vec2f* texCoords = nullptr;
  uint32_t flags = 0;
  const TriFaceAdjacency* adjacency = nullptr;  // of its faces and edges, or null
};

// What the texture coordinates of a surface stand for.
struct TextureSpan {
  Vec2f length{1, 1};  // of their units in the view, for textures in world size
  Vec2d start;         // where they begin: whole units, beside which floats could not tell parts of them
};

// An ellipse or elliptic arc in view coordinates.
struct EllipseSet {
  Ring ring;
  bool closed = false;  // of an outline
  // Of a filled ellipse, or null: its normal, and the ring on which its texture coordinates lie as x and y.
  const Vec3f* normal = nullptr;
  const Ring* texCoords = nullptr;
};

// Bezier segments, each divided into equal steps.
struct CurveSegment {
  static constexpr uint32_t Unweighted = ~0u;

  uint32_t firstPoint = 0;  // of three control points, or of four
  uint32_t firstWeight = Unweighted;
  uint32_t steps = 1;
  bool cubic = false;  // four control points, which have no weights
  bool apex = false;   // the point after them is a further corner of the area, before the curve

  size_t controlPoints() const { return cubic ? 4 : 3; }
};
struct CurveBatch {
  std::span<const CurveSegment> segments;
  PointArray points;  // floats, in element coordinates
  const float* weights = nullptr;
  // Of filled segments, as in a FaceSet of TexKind::Mapping.
  const Vec3f* normal = nullptr;
  const void* texData = nullptr;
};

// What surfaces between rings have in common. All is in view coordinates.
struct RingSurface {
  bool edges = false;        // the rims and silhouettes are drawn
  bool caps[2] = {};         // at the first and at the last ring
  bool unitNormals = false;  // the normals have length 1 as they are given
  bool texCoords = false;    // u goes from 0 to 1 around each ring
};
// The side of a cone between two rings; one without segments is the apex.
struct ConeSet : RingSurface {
  Ring rings[2];
  const Ring* normals = nullptr;  // their ends for both rings: around the part along the axis
  float v[2] = {0, 1};
};
// A surface through many rings, such as a sphere or a pipe.
struct RingStack : RingSurface {
  std::span<const Ring> rings;
  const Ring* normals = nullptr;  // one for each ring
  bool closed = false;            // the last ring lies on the first one: there are neither caps nor rims
  const float* v = nullptr;       // one for each ring, with texture coordinates
};

// What the one who asks for a drawing wants of its geometry beside what the view shows. Without all of them he wants
// the picture: what is too small for a pixel or lies beside the view may be drawn simpler, or not at all.
struct Wanted {
  bool paths = false;      // lines and outlines whole and as curves, for a page of any size
  bool places = false;     // those near the cursor, also of fills that are not painted
  bool triangles = false;  // areas and surfaces as nothing else: without outlines and textures
  bool normals = false;    // of surfaces, though they are triangles

  bool picture() const { return !paths && !places && !triangles; }
};

class RDFX {
 public:
  virtual ~RDFX() = default;

  const Wanted& wanted() const { return wanted_; }

  // Binds the object to a context for one paint, locate or export; all options go back to their defaults.
  virtual void attach(RDDrawContext* context, int32_t mode) = 0;
  virtual void detach() = 0;

  // Follows a change of the view definition or the viewport.
  virtual void updateViewTolerances() = 0;

  // Whether points come in element coordinates, else in those of the view. In doubles they always do.
  virtual void setTransformPoints(bool on) = 0;
  virtual void setTexture(TextureRecord* texture, Role role = Role::Area) = 0;  // of faces
  virtual void setLineState(bool on) = 0;  // everything is drawn in the stroke state
  virtual void setSoftRims(bool on) = 0;   // lines are the soft rims of areas
  virtual void setMeshFlag(bool on) = 0;
  virtual void setShadingParams(bool extractEdges, bool fillFaces) = 0;
  virtual void setOutlineMode(bool on) = 0;  // lines are the edges of faces
  virtual void setSideFlag(bool on) = 0;     // faces turn the other way
  // Normals look outwards and faces turn with them also where the geometry is mirrored; else both turn over there.
  virtual void setNormalsOut(bool /*on*/) {}
  // What follows are parts of one solid, which face outwards: vector output leaves out the edges behind it.
  virtual void setSolid(bool /*on*/) {}
  // Vector output of views with edges keeps their lines until the faces are there that may hide them.
  virtual bool keepsLines() const { return false; }
  // A path of steps "m", "l" and "c" on the page, with the seenDepth of its points. Its lines begin so many pixels
  // after their pattern.
  virtual void keepPath(std::span<const uint8_t> /*ops*/, const Vec3f* /*points*/, double /*passed*/) {}
  virtual void sendLines() {}
  // How many such paths wait, and some of them by themselves.
  virtual size_t linesKept() const { return 0; }
  virtual void sendLines(size_t /*first*/, size_t /*end*/) {}
  // A picture that one sees through follows: its faces come alone, then sendCoveredFills sends the lines behind it.
  virtual void beginPicture() {}
  // Vector output of views with colours keeps in mind where fills lie, in their depth. Of those in one plane the last
  // in the list lies on top, whichever is sent first.
  virtual bool keepsFills() const { return false; }
  virtual void setTurn(uint32_t /*inList*/) {}
  // Of fills that others have covered, although they are in front, what is seen is sent once more. Pictures are left to
  // the caller, who calls again after them, until there are none.
  virtual std::vector<CoveredPicture> sendCoveredFills() { return {}; }
  // What `draw` draws goes nowhere else: the corners of its faces are added, as triangles in view coordinates.
  virtual void collectFaces(std::vector<Vec3f>& /*triangles*/, FunctionRef<void()> /*draw*/) {}
  // Of what `draw` draws only the lines are seen, and of each segment the shares of its length that `left` tells, in
  // order. Patterns run on over the rest.
  using SharesLeft = FunctionRef<std::span<const std::pair<double, double>>(const Vec3f& a, const Vec3f& b)>;
  virtual void drawCutLines(SharesLeft /*left*/, FunctionRef<void()> /*draw*/) {}
  // Collects open line strings while on, and draws them joined when turned off. Returns whether it was on.
  virtual bool setDeferPolygons(bool on) = 0;

  // Of the texture coordinates that come with faces.
  virtual void setTextureSpan(const TextureSpan&) {}

  // Passes in which faces cast shadows instead of being drawn, and the pass that paints what the light reaches.
  virtual void setShadowOption(bool /*on*/) {}  // faces close their shadow volumes
  virtual void beginShadowPass() {}
  virtual void shadowVolumePass(LightRecord*) {}
  virtual void endShadowVolumes() {}  // all casters were drawn
  virtual void shadowFinalPass(LightRecord*) {}
  virtual void endShadows() {}
  // Whether something inside 8 corners in view coordinates can cast a shadow into the view.
  virtual bool testCasterBox(const Vec3f* /*corners*/) const { return true; }

  virtual void points(const PointArray& points, const uint8_t* colours = nullptr) = 0;  // colours: r, g, b a point
  virtual void lines(const LineSet& set) = 0;
  virtual void faces(const FaceSet& set) = 0;
  virtual void mesh(const MeshView& mesh) = 0;
  // Characters and the areas of wide lines in the stroke state, where a back end fills them with soft sides; else they
  // are drawn as faces.
  virtual bool fillsGlyphs() const { return false; }
  virtual void glyphs(const GlyphRun&) {}
  virtual void ellipse(const EllipseSet& set) = 0;
  virtual void filledEllipse(const EllipseSet& set) = 0;
  virtual void filledCurves(const CurveBatch&) {}  // each segment's area between curve and chord
  virtual void cone(const ConeSet&) {}
  virtual void ringStack(const RingStack&) {}
  virtual void surface(const TessLists&) {}  // segments are its edges; vertices get their numbers where they have none

 protected:
  Wanted wanted_;  // follows from what it is attached for
};

// Line strings drawn in its time are pieces of one line: they are joined at its end, those of pieces with the others.
class JoinedLines {
 public:
  JoinedLines(RDFX& fx, bool on) : fx_(on && !fx.setDeferPolygons(true) ? &fx : nullptr) {}
  ~JoinedLines() {
    if (fx_) fx_->setDeferPolygons(false);
  }
  JoinedLines(const JoinedLines&) = delete;
  JoinedLines& operator=(const JoinedLines&) = delete;

 private:
  RDFX* fx_;
};

// Tells the span of a surface for what is drawn until it goes: the next one has its own.
class TextureLengths {
 public:
  explicit TextureLengths(RDFX& fx) : fx_(fx) {}
  ~TextureLengths() {
    if (isSet_) fx_.setTextureSpan({});
  }
  TextureLengths(const TextureLengths&) = delete;
  TextureLengths& operator=(const TextureLengths&) = delete;

  void set(Vec2f length, Vec2d start = {}) { fx_.setTextureSpan({length, start}), isSet_ = true; }

 private:
  RDFX& fx_;
  bool isSet_ = false;
};
