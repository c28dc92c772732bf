#include "fx/shadow_light.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "resources/light.h"

namespace {

struct Basis {
  Vec3f u, v;
};
Basis across(const Vec3f& direction) {
  const Vec3f size = {std::fabs(direction.x), std::fabs(direction.y), std::fabs(direction.z)};
  const Vec3f axis = size.x <= size.y && size.x <= size.z ? Vec3f{1, 0, 0}
                     : size.y <= size.z                   ? Vec3f{0, 1, 0}
                                                          : Vec3f{0, 0, 1};
  const Vec3f u = normalized(cross(axis, direction));
  return {u, cross(direction, u)};
}

}  // namespace

void ShadowLightState::set(const LightRecord& light, const RDRenderState& view) {
  hasPosition = light.hasPosition;
  position = light.viewPosition, direction = light.viewDirection;
  planeCount = 0;

  const ViewDefinition& def = view.def;
  Vec3f corners[8];
  centre = {};
  for (unsigned i = 0; i < 8; ++i) {
    const float depth = i & 4 ? def.near : def.far, scale = def.perspective ? depth / def.distance : 1;
    corners[i] = {(i & 1 ? def.xMin : def.xMax) * scale, (i & 2 ? def.yMin : def.yMax) * scale, -depth};
    centre += corners[i] * 0.125f;
  }
  radius = 0;
  for (const Vec3f& corner : corners) radius = std::max(radius, length(corner - centre));

  // Beyond a side of the view, where the light does not lead inside.
  const auto leadsInside = [this](const Plane& side) {
    return dot(side.normal, hasPosition ? side.point - position : direction) > 0;
  };
  for (const Plane& side : view.planes)
    if (!leadsInside(side)) add(side.point, side.normal);

  if (!hasPosition)
    addPrism(corners);
  else if (light.hasDirection && light.cosHalfOuter >= 0)
    addCone(corners, light.cosHalfOuter);
  else if (const Plane* side = std::find_if(view.planes, view.planes + 6, leadsInside); side != view.planes + 6)
    add(position, side->normal);  // behind the light
}

// The view as the light sweeps it.
void ShadowLightState::addPrism(const Vec3f (&view)[8]) {
  const auto [u, v] = across(direction);
  for (const Vec3f& normal : {v, u, -v, -u})
    add(*std::min_element(view, view + 8,
                          [&](const Vec3f& a, const Vec3f& b) { return dot(normal, a) < dot(normal, b); }),
        normal);
}

// Planes around the cone and one behind its tip. Those that leave the whole view on the lit side are turned until they
// touch it.
void ShadowLightState::addCone(const Vec3f (&view)[8], float cosine) {
  const auto [u, v] = across(direction);
  const float sine = std::sqrt(std::max(1 - cosine * cosine, 0.0f));
  for (int i = 0; i < 8; ++i) {
    const float angle = float(i) * std::numbers::pi_v<float> / 4;
    const Vec3f aside = u * std::cos(angle) + v * std::sin(angle);
    const Vec3f ray = direction * cosine + aside * sine, normal = direction * sine - aside * cosine;
    float least = std::numbers::pi_v<float>;
    for (const Vec3f& corner : view) {
      const Vec3f q = corner - position;
      least = std::min(least, std::atan2(dot(q, normal), dot(q, ray)));
    }
    const float turn = std::max(least, 0.0f);
    add(position, normal * std::cos(turn) - ray * std::sin(turn));
  }
  add(position, direction);
}

bool ShadowLightState::reaches(const Vec3f* corners) const {
  return std::none_of(planes, planes + planeCount, [&](const Plane& plane) {
    return std::all_of(corners, corners + 8, [&](const Vec3f& corner) { return distance(plane, corner) < 0; });
  });
}
