#include "fx/texcoords/vertex_mapping.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "draw/draw_context.h"
#include "draw/placed_faces.h"

namespace {

using std::numbers::pi;
constexpr auto perTurn = float(0.5 / pi), perHalfTurn = float(1 / pi);

// On a side of the frame. Of the way from the mapping's origin only the fraction of a repeat counts.
Vec2f mapFlat(const TextureMappingState& state, const Vec3f& place, int side) {
  const Vec3d& scale = state.axisScale;
  const double mirror = side % 2 ? -1 : 1;
  const auto onSide = [&](const auto& p) -> Vec2d {
    if (side < 2) return {mirror * p.y * scale.y, p.z * scale.z};
    if (side < 4) return {-mirror * p.x * scale.x, p.z * scale.z};
    return {mirror * p.x * scale.x, p.y * scale.y};
  };
  const Vec2d p = onSide(place) + state.centreOffset, away = onSide(state.away);
  const auto row = [&](bool ofV) {
    const double* m = state.uvTransform + (ofV ? 3 : 0);
    return float(m[0] * p.x + m[1] * p.y + m[2] + state.offset(ofV, m[0] * away.x + m[1] * away.y));
  };
  return {row(false), row(true)};
}

float latitude(const Vec3f& q) {
  const double r = length(to<double>(q));
  const float z = r > 0 ? float(q.z / r) : q.z;
  return 1 - std::acos(std::clamp(z, -1.0f, 1.0f)) * perHalfTurn;
}

}  // namespace

Vec2f inElement(const TextureMappingState& state, const Vec3f& position) {
  if (state.objectTransform) return {position.x, position.y};
  const Vec3d d = to<double>(position) - state.drawContext->placement.originView;
  return {float(dot(state.toElement[0], d)), float(dot(state.toElement[1], d))};
}

Vec2f mapOnFace(const TextureMappingState& state, Vec3f p, Vec3f n) {
  if (state.objectTransform) {
    const Placement& placement = state.drawContext->placement;
    n = normalInView(placement, n);
    p = placement.rotation * p;
  }
  // A level line of the face, and the way up it.
  Vec3f level = cross(state.upAxis, n);
  if (dot(level, level) < 1e-12f) {
    level = state.fallbackAxis;
    n = state.upAxis;
  } else {
    level = normalized(level);
  }
  const Vec3f up = normalized(cross(n, level));
  const double u = dot(to<double>(level), state.anchor), v = dot(to<double>(up), state.anchor);
  const double a = dot(level, p), b = dot(up, p);
  const auto row = [&](bool ofV) {
    const double* m = state.uvTransform + (ofV ? 3 : 0);
    return float(m[0] * a + m[1] * b + state.offset(ofV, m[0] * u + m[1] * v + m[2]));
  };
  return {row(false), row(true)};
}

Vec3f normalInFrame(const TextureMappingState& state, const Vec3f& normal) {
  return to<float>(state.frameNormals * to<double>(normal));
}

SolidVertex solidVertex(const TextureMappingState& state, const Vec3f& position, const Vec3f& normal) {
  SolidVertex vertex{to<float>(state.frameAxes * (to<double>(position) - state.frameOrigin))};
  if (state.kind & (MappingKind::Box | MappingKind::CappedCylindrical)) {
    const Vec3f n = normalInFrame(state, normal);
    for (int side = 1; side < boxSides; ++side)
      if (towardSide(n, side) > towardSide(n, vertex.side)) vertex.side = side;
  }
  return vertex;
}

Vec2f mapSolidTexCoord(const TextureMappingState& state, const SolidVertex& vertex) {
  const Vec3f& q = vertex.place;
  switch (state.kind & ~MappingKind::WorldSize) {
    case MappingKind::Planar:
      return mapFlat(state, q, 4);
    case MappingKind::Box:
      return mapFlat(state, q, vertex.side);
    case MappingKind::CappedCylindrical:
      if (vertex.side < firstCap) break;
      const double size = state.kind & MappingKind::WorldSize ? state.axisScale.y : state.axisScale.x;
      return transformUv(state, q.x * size + state.centreOffset.x, q.y * size + state.centreOffset.y);
  }
  return mapRound(state, q, longitude(q));
}

float longitude(const Vec3f& q) {
  const float turns = std::atan2(q.y, q.x) * perTurn;
  return turns < 0 ? 1 - std::abs(turns) : turns;
}

Vec2f mapRound(const TextureMappingState& state, const Vec3f& q, float turns) {
  const bool worldSize = state.kind & MappingKind::WorldSize;
  const Vec3d& scale = state.axisScale;
  const double round = worldSize ? pi / scale.x : 1;  // from turns to the way round
  if (!(state.kind & MappingKind::Spherical))
    return transformUv(state, turns * round, q.z * (worldSize ? scale.y : scale.z) + state.centreOffset.y);
  return transformUv(state, turns * round, latitude(q) * (worldSize ? round / 2 : 1));
}
