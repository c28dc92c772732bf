// What every kind of element geometry can do.
#pragma once

#include <cstdint>

#include "base/function_ref.h"
#include "base/handles.h"
#include "base/point_array.h"
#include "base/vec.h"

class GenericPool;
class GlyphStore;
struct RDDrawContext;
struct TextureRecord;

struct ArcEllipse;
struct ComplexShape;
struct Cone;
struct FullEllipse;
struct Icon;
struct ImageTile;
struct Mosaic;
struct Points;
struct Shape;
struct Sphere;
struct Spline;
struct SplineSurf;
struct SweptSurf;
struct Text;
struct Torus;
struct TriFace;
struct Wire;

enum class GeomCode : uint32_t {
  Wire = 0,
  Points = 1,
  Spline = 2,
  FullEllipse = 3,
  ArcEllipse = 4,
  Cone = 5,
  Mosaic = 6,
  Icon = 7,
  ImageTile = 8,
  Shape = 9,
  Text = 10,
  Torus = 11,
  TriFace = 12,
  Sphere = 15,
  SweptSurf = 16,
  SplineSurf = 17,
  ComplexShape = 18,
};

// A geometry by its own type: `classify` sets the one that fits.
struct GeomByType {
  Wire* wire = nullptr;
  Points* points = nullptr;
  Spline* spline = nullptr;
  FullEllipse* fullEllipse = nullptr;
  ArcEllipse* arcEllipse = nullptr;
  Cone* cone = nullptr;
  Shape* shape = nullptr;
  ImageTile* imageTile = nullptr;
  Mosaic* mosaic = nullptr;
  Icon* icon = nullptr;
  Text* text = nullptr;
  Torus* torus = nullptr;
  Sphere* sphere = nullptr;
  TriFace* triFace = nullptr;
  SweptSurf* sweptSurf = nullptr;
  SplineSurf* splineSurf = nullptr;
  ComplexShape* complexShape = nullptr;

  // Of a tile or a mosaic: its corners, the first row first, and the first texture. A tile without one stands for its
  // whole image.
  Vec3f corners[4];
  TextureRecord* texture = nullptr;
  MultiResImage* image = nullptr;  // null when it was deleted
};

// Lives in its cache's GenericPool, which is cleared without a call: classes must be trivially destructible and are
// made with `pool.make<Kind>(...)`.
struct RDGeom {
  RDGeom* next = nullptr;  // of the same record, newest first, but solids of 3-D elements before the rest

  virtual void draw(RDDrawContext& context) = 0;
  // Draws it, perhaps together with some that follow it; returns the last one.
  virtual RDGeom* drawRun(RDDrawContext& context) { return draw(context), this; }
  virtual GeomCode classify(GeomByType& out) = 0;
  virtual bool isFilled() const { return false; }
  // The points that it is made of, one after the other; none for what lies around the element's origin.
  virtual PointArray path() const { return {}; }
  // Grows a range, in element coordinates, by what the geometry shows beyond its own in the view; for icons.
  virtual void extendRange(const RDDrawContext&, Vec3f& /*low*/, Vec3f& /*high*/) const {}
  // How many pixels it can show beyond its own range; for icons.
  virtual float reach() const { return 0; }
  // Calls it with each texture of the host that the geometry wears, or null.
  virtual void visitTextures(FunctionRef<void(const TextureRecord*)>) const {}
  // The fonts that its glyphs lie in, or null.
  virtual const GlyphStore* fonts() const { return nullptr; }
  // A copy in another cache's pool; null when this kind is not copied.
  virtual RDGeom* clone(GenericPool&) const { return nullptr; }
  // Frees the arrays and the object itself.
  virtual void releaseStorage(GenericPool& pool) = 0;
};

// Round solids, surfaces and meshes.
inline bool isSolid(RDGeom& geometry) {
  GeomByType kind;
  switch (geometry.classify(kind)) {
    case GeomCode::Cone:
    case GeomCode::Torus:
    case GeomCode::TriFace:
    case GeomCode::Sphere:
    case GeomCode::SweptSurf:
    case GeomCode::SplineSurf:
      return true;
    default:
      return false;
  }
}

// Whether it may hide what lies behind it.
inline bool hasAreas(RDGeom& geometry) {
  GeomByType kind;
  switch (geometry.classify(kind)) {
    case GeomCode::Wire:
    case GeomCode::Points:
    case GeomCode::Spline:
    case GeomCode::FullEllipse:
    case GeomCode::ArcEllipse:
      return geometry.isFilled();
    default:
      return true;
  }
}

// Those, and areas: without their edges all they show is faces.
inline bool isFaces(RDGeom& geometry) {
  GeomByType kind;
  return isSolid(geometry) || geometry.classify(kind) == GeomCode::Shape;
}
