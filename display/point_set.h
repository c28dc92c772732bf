// The points of the element being cut, in view coordinates, with their attributes, box and tolerances.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/point_array.h"
#include "base/vec.h"
#include "draw/project.h"
#include "draw/texture_plane.h"

struct RDDrawContext;
struct TessLists;

class PointSet {
 public:
  // Everything but the positions may be null.
  size_t count = 0;
  const Vec3f* positions = nullptr;
  const Vec3f* normals = nullptr;
  const Vec3f* colours = nullptr;
  const Vec2f* texCoords = nullptr;
  const Vec3f* texTriples = nullptr;
  const uint8_t* pointColours = nullptr;
  const Vec3f* faceNormal = nullptr;
  const TexturePlaneRecord* facePlane = nullptr;
  bool ofStroke = false;  // what a wide line covers, which its element's range does not hold

  FloatBox box;              // of the points that can be drawn; none when there are none
  bool drawable = false;     // whether there are any
  float pixelTolerance = 0;  // half a pixel at the depth of the farthest point
  float modelTolerance = 0;  // a millionth of the box's diagonal
  float rounding = 0;        // see roundingIn

  // Points that are not finite, or break a line string, are part of no primitive.
  static bool isDrawable(const Vec3f& p);
  bool isDrawable(size_t i) const { return i < count && (allDrawable_ || isDrawable(positions[i])); }

  void clear();
  void load(const RDDrawContext& context, const PointArray& points, const uint8_t* colours);
  void loadThinned(const RDDrawContext& context, const PointArray& points);
  void loadMesh(const RDDrawContext& context, size_t n, const Vec3f* from, const Vec3f* fromNormals);
  // Numbered lists, which are in view coordinates.
  void loadLists(const RDDrawContext& context, const TessLists& lists);
  void setFacePlane(const RDDrawContext& context, const Vec3f* normal, const TexturePlaneRecord* plane);
  // After the positions are there.
  void measure(const RDDrawContext& context);

 private:
  Vec3f* room(size_t n);

  bool allDrawable_ = false;
  std::vector<Vec3f> positions_, normals_;
  std::vector<Vec2f> texCoords_;
  Vec3f faceNormal_;
  TexturePlaneRecord facePlane_;
};

// Half a pixel in view units at a depth, but not nearer than the front of the view.
float halfPixel(const RDDrawContext& context, float z);
// How far rounding may have moved points of the element that is drawn, within a box in view coordinates. Half a pixel
// at most: one point far out must not make all others lie on the planes.
float roundingIn(const RDDrawContext& context, const FloatBox& box);
