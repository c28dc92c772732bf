#include "display/point_set.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <type_traits>

#include "display/element_reach.h"
#include "displaylist/element.h"
#include "draw/draw_context.h"
#include "draw/placed_faces.h"
#include "draw/tess_lists.h"
#include "draw/thinning.h"

float halfPixel(const RDDrawContext& context, float z) {
  const RDRenderState& view = *context.renderState;
  const float half = 0.5f / view.pixelsPerUnit[0];
  return view.def.perspective ? -(std::min(z, -view.def.near) / view.def.distance) * half : half;
}

float roundingIn(const RDDrawContext& context, const FloatBox& box) {
  double moved = std::max(length(to<double>(box.min)), length(to<double>(box.max))) * 0x1p-23;
  // The range of an element holds its origin, too, which lies on a coarser grid than its points.
  if (const ElementRecord* const element = context.element)
    moved += length(to<double>(element->rangeMax - element->rangeMin)) * 0x1p-14 * elementPlacement(context).maxScale;
  return float(std::min(double(halfPixel(context, box.min.z)), moved));
}

bool PointSet::isDrawable(const Vec3f& p) {
  return std::abs(p.x) < FLT_MAX && std::abs(p.y) < FLT_MAX && std::abs(p.z) < FLT_MAX;
}

void PointSet::clear() {
  count = 0;
  positions = normals = colours = texTriples = faceNormal = nullptr;
  facePlane = nullptr;
  texCoords = nullptr;
  pointColours = nullptr;
  drawable = ofStroke = false;
}

Vec3f* PointSet::room(size_t n) {
  clear();
  if (positions_.size() < n) positions_.resize(n);
  positions = positions_.data();
  count = n;
  return positions_.data();
}

void PointSet::load(const RDDrawContext& context, const PointArray& points, const uint8_t* pointColoursIn) {
  Vec3f* out = room(points.size());
  pointColours = pointColoursIn;
  points.visit([&](const auto* p) {
    const thinning::ToView<std::remove_cvref_t<decltype(*p)>> toView(context.placement);
    for (size_t i = 0; i < count; ++i) out[i] = toView(p[i]);
  });
  measure(context);
}

void PointSet::loadThinned(const RDDrawContext& context, const PointArray& points) {
  if (points.size() < 2) return load(context, points, nullptr);
  Vec3f* out = room(points.size());
  count = points.visit([&](const auto* p) { return thinning::thin(context, points.size(), p, out); });
  measure(context);
}

void PointSet::loadMesh(const RDDrawContext& context, size_t n, const Vec3f* from, const Vec3f* fromNormals) {
  load(context, {n, from}, nullptr);
  if (!fromNormals) return;
  if (normals_.size() < n) normals_.resize(n);
  for (size_t i = 0; i < n; ++i) normals_[i] = normalInView(context.placement, fromNormals[i]);
  normals = normals_.data();
}

void PointSet::loadLists(const RDDrawContext& context, const TessLists& lists) {
  const size_t n = lists.vertexCount;
  Vec3f* out = room(n);
  const bool faces = lists.triangles || lists.quads;
  if (faces) {
    if (normals_.size() < n) normals_.resize(n);
    if (texCoords_.size() < n) texCoords_.resize(n);
    normals = normals_.data(), texCoords = texCoords_.data();
  }
  forEachVertex(lists, [&](const TessVertex& v) {
    if (v.sequence >= n) return;
    out[v.sequence] = v.position;
    if (faces) normals_[v.sequence] = v.normal, texCoords_[v.sequence] = {v.u, v.v};
  });
  measure(context);
}

void PointSet::measure(const RDDrawContext& context) {
  allDrawable_ = true;
  drawable = false;
  for (size_t i = 0; i < count; ++i) {
    const Vec3f& p = positions[i];
    if (!isDrawable(p))
      allDrawable_ = false;
    else if (drawable)
      box.add(p);
    else
      box = {p, p}, drawable = true;
  }
  if (!drawable) return;
  pixelTolerance = halfPixel(context, box.min.z);
  modelTolerance = length(box.max - box.min) * 1e-6f;
  rounding = roundingIn(context, box);
}

void PointSet::setFacePlane(const RDDrawContext& context, const Vec3f* normal, const TexturePlaneRecord* plane) {
  faceNormal = nullptr, facePlane = nullptr;
  if (normal) faceNormal_ = normalInView(context.placement, *normal), faceNormal = &faceNormal_;
  if (plane) facePlane_ = planeInView(context.placement, *plane), facePlane = &facePlane_;
}
