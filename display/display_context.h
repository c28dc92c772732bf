// Cuts the element being drawn at its clip: it takes the element's points, then lines, faces or points between them,
// and hands what is visible to the effects layer.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "base/point_array.h"
#include "base/vec.h"

struct PlaneSet;
struct RDDrawContext;
struct TriFaceGroup;

class DisplayContext {
 public:
  // How the element being drawn lies to its clip: 0 wholly inside, 0x10000000 across its boundary.
  uint32_t clipMode = 1;
  // Edges of the filled element being drawn: 0x1 they are drawn before the fill, 0x2 after it.
  uint32_t edgePass = 0;

  explicit DisplayContext(RDDrawContext& context);
  ~DisplayContext();
  DisplayContext(const DisplayContext&) = delete;
  DisplayContext& operator=(const DisplayContext&) = delete;

  // Not 0: the element is cut, so load its points and draw here instead of calling the effects layer.
  uint32_t clipPathMode() const { return clipped_ ? clipMode : 0; }
  // Whether there is a clip at all, which bounding ranges have to be tested against.
  bool rangeMode() const { return clipped_; }

  // Forgets the clip and all that was loaded.
  void reset();
  // Takes the planes of a clip set, null for none. `frameMode` is that of the clip set. Returns the clip's complexity:
  // the number of its planes, or 0 when one of them is tilted against the line of sight.
  uint32_t buildPaintClip(const PlaneSet* chain, uint32_t frameMode);
  // Finds the region that is visible inside a range of 8 corners in view coordinates, without one inside the view.
  // Returns a code of Visibility.
  uint32_t setupViewVolume(const Vec3f* corners = nullptr);
  // Forgets the visible region; it is found again when something is drawn.
  void releaseRangeRecords();

  // Points of the element, each load in place of the last. Point colours are three bytes each, for drawPoints.
  void load(const PointArray& points, const uint8_t* pointColours = nullptr);
  // Of a line string: points that fall together on the screen are left out.
  void loadThinned(const PointArray& points);
  // With normals, colours and texture coordinates, each of which may be null.
  void loadMeshVertices(size_t n, const Vec3f* positions, const Vec3f* normals, const Vec3f* colours,
                        const Vec2f* texCoords);
  // Points that are in view coordinates already; the arrays are used in place until the next load.
  void setPointArrays(size_t n, const Vec3f* positions, const Vec3f* normals, const Vec3f* colours,
                      const Vec2f* texCoords);
  // With projective texture coordinates.
  void setPoints(size_t n, const Vec3f* positions, const Vec3f* texTriples);
  // After a load: normal and texture frame (origin, u and v axis) of a planar element, in element coordinates or null.
  void setFacePlane(const Vec3f* normal, const Vec3f* frame);

  // What of the loaded points is drawn. A line string takes LineFlag bits.
  void drawPolyline(uint32_t flags);
  // Triangles, or quads when the kind is 4. `edges` also draws the edges that the clip cuts into them.
  void drawIndexedFaces(bool edges, bool fill, int32_t kind, size_t n, const uint16_t* indices);
  void drawPolygons(bool edges, bool fill, size_t groups, const TriFaceGroup* group);
  void drawPoints();

 private:
  struct Work;

  bool prepare();
  void addFaces(bool quads, size_t n, const uint16_t* indices, size_t firstVertex, bool edges);
  void flush(bool edges, bool fill);

  RDDrawContext& context_;
  bool clipped_ = false;
  std::unique_ptr<Work> work_;
};
