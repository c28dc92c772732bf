// Cuts the element being drawn at its clip: it takes the element's points, then lines, faces or points between them,
// and hands what is visible to the effects layer.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/function_ref.h"
#include "base/point_array.h"
#include "base/rings.h"
#include "base/vec.h"

class ContourList;
class RegionTessellator;
class VisibleRegion;
struct ClipPlane;
struct FloatBox;
struct PlaneSet;
struct Placement;
struct RDDrawContext;
struct TessLists;
struct TexturePlaneRecord;
struct TriFaceGroup;

class DisplayContext {
 public:
  // How the element being drawn lies to its clip: 0 wholly inside, 0x10000000 across its boundary.
  uint32_t clipMode = 1;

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
  // Takes the planes of a clip set, null for none.
  void buildPaintClip(const PlaneSet* chain);
  // The number of its planes, or 0 when one of them is tilted against a line of sight, as always in perspective.
  uint32_t complexity() const;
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
  // Of the triangles of a wide line, with projective texture coordinates.
  void setStroke(size_t n, const Vec3f* positions, const Vec3f* texTriples);
  // After a load: the normal of a planar element and the plane of its texture, in element coordinates or null.
  void setFacePlane(const Vec3f* normal, const TexturePlaneRecord* texture);

  // Rings in view coordinates. The first one replaces what was loaded, the others follow it. All or none have normals,
  // and texture coordinates: u goes from 0 to 1 around the ring, v is given.
  void generateRing(bool first, const Ring& ring, const Ring* normals = nullptr, std::optional<float> v = {});
  // The far ring of a cone, on as many points as the first one has, with the normals and u of those. `blendedNormals`
  // are the same once more, when those between corners count and no edges are found by them.
  void generateMatchedRing(const Ring& ring, float v = 0, const Ring* blendedNormals = nullptr);

  // What of the loaded points is drawn. A line string takes LineFlag bits.
  void drawPolyline(uint32_t flags);
  // Triangles, or quads when the kind is 4. `edges` also draws the edges that the clip cuts into them.
  void drawIndexedFaces(bool edges, bool fill, int32_t kind, size_t n, const uint16_t* indices);
  // `curved`: whatever these faces are, others of their mesh have no texture plane of their own.
  void drawPolygons(bool edges, bool fill, size_t groups, const TriFaceGroup* group, bool curved = false);
  void drawPoints();
  // Lists of their own points. `edges` draws their segments and the edges that the clip cuts into the faces; `contours`
  // tells that the effects layer looks for edges between the faces.
  void drawTessellation(bool edges, bool fill, bool contours, const TessLists& lists);

  // Of the generated rings: the surface through all of them, and the flat cap in one, whose texture runs along both
  // axes (u along the second). `rims` are the outlines of the first and the last ring, edges those that the clip cuts.
  void drawRingRows(bool edges, bool fill, bool rims = false);
  void drawDisc(bool edges, bool fill, size_t ring, const Vec3f& axis1, const Vec3f& axis2);

  // After rows or a tessellation: `draw` hands the effects layer the whole solid or surface. Where its edges have
  // patterns they are drawn here, so that these stay in their place when the clip cuts them.
  void drawWholeEdges(FunctionRef<void()> draw);

  // Calls visit(planes) for each part of what the clip leaves visible that a box in view coordinates meets: it lies
  // inside all of them. The parts do not overlap.
  void forEachVisible(const FloatBox& box, FunctionRef<void(std::span<const ClipPlane* const>)> visit);
  // What the clip leaves of a tessellator's contours, which stay as they are: open pieces, or closed loops.
  ContourList clipRegionContours(bool closed, RegionTessellator& tessellator);

  const Placement* elementPlacement = nullptr;  // while that of the context is the one of a character

 private:
  struct Work;

  // The visible region, found again when a box leaves the range that it was made for.
  const VisibleRegion& regionFor(const FloatBox& box);
  bool prepare();
  void addFaces(bool quads, size_t n, const uint16_t* indices, size_t firstVertex, bool edges, bool fill);
  void locateSome(bool edges, bool fill);
  void flush(bool edges, bool fill, uint32_t meshFlags = 0);
  bool runsPatternsOn() const;
  bool joinsEdges() const;
  bool hasPatternedEdges() const;
  bool drawsEdgesWhole() const;
  bool drawsCutEdges(bool edges) const;

  RDDrawContext& context_;
  bool clipped_ = false;
  std::unique_ptr<Work> work_;
  std::vector<const ClipPlane*> planes_;  // of one visible part
};
