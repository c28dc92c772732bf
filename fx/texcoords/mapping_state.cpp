#include "fx/texcoords/mapping_state.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "draw/draw_context.h"
#include "draw/placed_faces.h"
#include "draw/project.h"
#include "resources/material.h"
#include "resources/texture.h"

namespace {

Vec3f column(const Mat3f& m, size_t i) { return {m[0][i], m[1][i], m[2][i]}; }

// Of several bits the first solid one counts, else the last; a solid kind without a known bit is planar.
uint32_t oneKind(uint32_t kind) {
  const uint32_t worldSize = kind & MappingKind::WorldSize;
  if (kind >= MappingKind::Planar) {
    const uint32_t solid = kind & (MappingKind::Planar | MappingKind::Box | MappingKind::SeamMask);
    return worldSize | (solid ? solid & (~solid + 1) : uint32_t(MappingKind::Planar));
  }
  return kind & MappingKind::FacePlane ? worldSize | MappingKind::FacePlane : kind;
}

// The axis of a plane whose unit is one of the view, also where a transform stretches the element along it.
Vec3f inWorldSize(const TextureMappingState& state, const Mat3d& toView, const Vec3f& axis) {
  const Vec3d own = state.objectTransform ? to<double>(axis) : transposed(toView) * to<double>(axis);
  const double size2 = dot(own, own);
  return size2 > 0 ? axis * float(length(toView * own) / size2) : axis;
}

void scaleUv(TextureMappingState& state, double alongU, double alongV) {
  for (size_t row : {0, 3}) state.uvTransform[row] *= alongU, state.uvTransform[row + 1] *= alongV;
}

// What is mapped begins that far from the origin of the texture.
void beginAt(TextureMappingState& state, double u, double v) {
  for (const bool ofV : {false, true}) {
    double* m = state.uvTransform + (ofV ? 3 : 0);
    m[2] = state.offset(ofV, m[0] * u + m[1] * v + m[2]);
  }
}

// The texture lies in the design: elements side by side share it.
void setUpElementPlane(TextureMappingState& state, const Vec3f& u, const Vec3f& v, const Vec3d& origin) {
  beginAt(state, dot(to<double>(u), origin), dot(to<double>(v), origin));
}

// The element's origin, measured from a place near it that its neighbours share, whole repeats away along each axis. Of
// the direction of a face only floats are known, which tell no part of a repeat after thousands of them. The lengths
// are those of a unit of the element along level lines and upwards.
Vec3d nearbyOrigin(const TextureMappingState& state, Vec3d origin, double level, double up) {
  if (!state.repeats[0] || !state.repeats[1]) return origin;
  const double* m = state.uvTransform;
  const double across = level * std::hypot(m[0], m[3]), upwards = up * std::hypot(m[1], m[4]);
  constexpr double most = 4096;  // repeats
  if (across > 0)
    origin.x = std::remainder(origin.x, most / across), origin.y = std::remainder(origin.y, most / across);
  if (upwards > 0) origin.z = std::remainder(origin.z, most / upwards);
  return origin;
}

// On an area that the element's xy plane meets so steeply that it would draw the texture out more than tenfold: along a
// level line and up. Returns whether it is one.
bool standUp(TextureMappingState& state, const Placement& placement, const Vec3f& normal) {
  const Mat3f columns = transposed(placement.rotation);
  const Vec3f n = normalized(state.objectTransform ? normal : columns * normal);
  if (!(dot(n, n) > 0) || std::abs(n.z) > 0.1f) return false;
  Vec3f level = normalized(Vec3f{-n.y, n.x, 0});
  // The order of the corners does not count. Where the direction turns around, few walls stand.
  if (level.x + 0.4f * level.y < 0) level = -level;
  const Vec3f up = normalized(Vec3f{0, 0, 1} - n * n.z);
  setUpElementPlane(state, level, up, nearbyOrigin(state, placement.origin, 1, 1));
  state.hasPlane = true;
  state.plane = {{}, level, up};
  if (state.objectTransform) return true;
  state.plane = planeInView(placement, state.plane);
  return true;
}

void setUpSolid(TextureMappingState& state, const Placement& placement, const MappingRecord& record, double scale,
                const TextureRecord* texture, bool normalsOut) {
  if (state.objectTransform) {
    state.frameOrigin = record.frameOrigin - placement.origin;
  } else {
    state.frameOrigin = placement.rotationD * record.frameOrigin + placement.translation;
    state.frameAxes = state.frameAxes * state.toElement;
    state.frameNormals = state.frameNormals * transposed(placement.rotationD);
    if (!normalsOut && isMirrored(*state.drawContext))
      for (Vec3d& row : state.frameNormals.row) row = -row;
  }
  // Where the texture repeats, its places are measured near the points: floats cannot tell those of a real-world
  // design.
  const bool flat = state.kind & (MappingKind::Planar | MappingKind::Box);
  if (flat && texture && state.repeats[0] && state.repeats[1])
    state.away = state.frameAxes * -state.frameOrigin, state.frameOrigin = {};
  for (size_t i = 0; i < 3; ++i) state.axisScale[i] = record.size[i] != 0 ? 1 / record.size[i] : 1;
  state.centreOffset = {0.5, 0.5};
  if (!(state.kind & MappingKind::WorldSize)) return;
  scaleUv(state, scale, scale);
  const double* m = state.uvTransform;
  const double u = std::hypot(m[0], m[1]), v = std::hypot(m[3], m[4]);
  state.centreOffset = {u > 0 ? 0.5 / u : 0.5, v > 0 ? 0.5 / v : 0.5};
}

void setUpFacePlane(TextureMappingState& state, const Placement& placement) {
  const Mat3d axes = transposed(placement.rotationD);
  const auto level = float(length(axes[0])), up = float(length(axes[2]));  // the same from wherever one looks
  state.anchor = placement.rotationD * nearbyOrigin(state, placement.origin, level, up);
  if (!state.objectTransform) state.anchor -= placement.originView;
  state.fallbackAxis = normalized(column(placement.rotation, 0));
  state.upAxis = column(placement.rotation, 2);
}

void setUp(TextureMappingState& state, const RDDrawContext& context, const MappingInput& input) {
  state = {};
  state.objectTransform = input.objectTransform;
  if (const TextureRecord* texture = context.fillTexture) {
    const TextureSampling sampling = texture->sampling();
    state.repeats[0] = sampling.repeatU, state.repeats[1] = sampling.repeatV;
  }
  state.drawContext = &context;
  if (!input.objectTransform) state.toElement = offsetsToElement(context.placement);
  static const MappingRecord plain;
  const MappingRecord& record = context.textureMapping ? *context.textureMapping : plain;
  state.kind = oneKind(input.smooth ? record.kind & ~MappingKind::FacePlane : record.kind);
  std::copy(std::begin(record.uvTransform), std::end(record.uvTransform), state.uvTransform);
  std::copy(std::begin(record.frameAxes), std::end(record.frameAxes), state.frameAxes.row);
  state.frameNormals = state.frameAxes;
  state.frameOrigin = record.frameOrigin;

  const Placement& placement = context.placement;
  const double scale = context.unitScale() > 0 ? context.unitScale() : 1;
  if (state.kind >= MappingKind::Planar)
    return setUpSolid(state, placement, record, scale, context.fillTexture, input.normalsOut);
  if (state.kind & MappingKind::FacePlane) return setUpFacePlane(state, placement);
  if (state.kind & MappingKind::ElementPlane) {
    if (record.standsUp && input.normal && standUp(state, placement, *input.normal)) return;
    return setUpElementPlane(state, {1, 0, 0}, {0, 1, 0}, placement.origin);
  }

  const bool worldSize = state.kind & MappingKind::WorldSize;
  const Mat3d& toView = placement.rotationD;
  if (input.plane) {
    state.plane = *input.plane;
    state.hasPlane = true;
    if (worldSize)
      for (Vec3f* axis : {&state.plane.uAxis, &state.plane.vAxis}) *axis = inWorldSize(state, toView, *axis);
  } else if (input.hasTexCoords) {
    if (worldSize) scaleUv(state, input.span.length.x, input.span.length.y);
    if (input.span.start != Vec2d()) beginAt(state, input.span.start.x, input.span.start.y);
  } else if (worldSize) {
    const Mat3d axes = transposed(toView);
    scaleUv(state, length(axes[0]), length(axes[1]));
  }
}

}  // namespace

void setupTextureMapping(TextureMappingState& state, const RDDrawContext& context, const MappingInput& input) {
  setUp(state, context, input);
  // Tiles and icons fill only a part of their storage.
  const TextureRecord* const texture = context.look.texture;
  if (!texture || !texture->hasSize()) return;
  const double content[] = {double(texture->width) / texture->storageWidth,
                            double(texture->height) / texture->storageHeight};
  for (size_t i = 0; i < 6; ++i) state.uvTransform[i] *= content[i / 3];
}
