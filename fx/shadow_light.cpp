#include "fx/shadow_light.h"

#include <algorithm>
#include <cmath>
#include <limits>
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

// Corners 4 to 7 are the near ones.
Vec3f cornerOf(const ViewDefinition& def, unsigned i) {
  const float depth = i & 4 ? def.near : def.far, scale = def.perspective ? depth / def.distance : 1;
  return {(i & 1 ? def.xMin : def.xMax) * scale, (i & 2 ? def.yMin : def.yMax) * scale, -depth};
}

}  // namespace

void ShadowLightState::set(const LightRecord& light, const RDRenderState& view) {
  hasPosition = light.hasPlace();
  position = light.viewPosition, direction = light.viewDirection;
  planeCount = 0;
  endNormal = {}, end = 0;

  Vec3f corners[8];
  centre = {};
  for (unsigned i = 0; i < 8; ++i) {
    corners[i] = cornerOf(view.def, i);
    centre += corners[i] * 0.125f;
  }
  radius = 0;
  for (const Vec3f& corner : corners) radius = std::max(radius, length(corner - centre));

  // Beyond a side of the view, where the light does not lead inside.
  for (const Plane& side : view.planes)
    if (!leadsInside(side)) add(side.point, side.normal);

  if (!hasPosition)
    addPrism(corners);
  else if (light.kind == LightKind::Spot && light.cosHalfOuter >= 0)
    addCone(corners, light.cosHalfOuter);
  else if (const Plane* side =
               std::find_if(view.planes, view.planes + 6, [this](const Plane& plane) { return leadsInside(plane); });
           side != view.planes + 6)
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

void ShadowLightState::setSeen(const Mat3f& axes, const Vec3f& low, const Vec3f& high, const ViewDefinition& def) {
  float least = std::numeric_limits<float>::infinity();
  for (size_t i = 0; i < 6; ++i) {
    const size_t axis = i / 2;
    const bool upper = i % 2;
    const float size = high[axis] - low[axis], margin = 1e-4f * radius;
    const Vec3f outwards = upper ? axes[axis] : -axes[axis];
    const float distance = (upper ? high[axis] : -low[axis]) + margin;
    const Plane side{outwards * distance, -outwards};
    if (!leadsInside(side)) add(side.point, side.normal);

    // Seen from outside, a volume without its end would be open.
    bool eyeInside = true;
    for (unsigned k = 4; k < 8; ++k) eyeInside &= dot(outwards, cornerOf(def, k)) < distance;
    // How much of the way through what is seen the light goes towards this side: the shortest way has the best end.
    const float share =
        hasPosition ? std::min((distance - dot(outwards, position)) / (size + margin), 1.0f) : dot(outwards, direction);
    if (!eyeInside || !(share > 0.01f) || !((size + margin) / share < least)) continue;
    least = (size + margin) / share;
    endNormal = outwards, end = distance;
  }
}

void ShadowLightState::setSeen(const FloatBox& box, const ViewDefinition& def) {
  FloatBox view{cornerOf(def, 0), cornerOf(def, 0)};
  for (unsigned i = 1; i < 8; ++i) view.add(cornerOf(def, i));
  if (!box.overlaps(view)) return;
  Vec3f low, high;
  for (size_t i = 0; i < 3; ++i)
    low[i] = std::max(box.min[i], view.min[i]), high[i] = std::min(box.max[i], view.max[i]);
  setSeen({}, low, high, def);
  for (const Vec3f& along : usefulDirections()) {
    float least = 0, most = 0;
    for (size_t i = 0; i < 3; ++i) {
      const auto [a, b] = std::minmax({along[i] * low[i], along[i] * high[i]});
      least += a, most += b;
    }
    setExtent(along, least, most);
  }
}

// Across the rays; or, around a light with a place, all over.
std::array<Vec3f, ShadowLightState::directions> ShadowLightState::usefulDirections() const {
  std::array<Vec3f, directions> all;
  if (hasPosition) {
    size_t n = 0;
    for (const float x : {0.0f, 1.0f})
      for (const float y : {-1.0f, 0.0f, 1.0f})
        for (const float z : {-1.0f, 0.0f, 1.0f})
          if ((x != 0) + (y != 0) + (z != 0) > 1 && (x != 0 || y > 0) && n < directions) all[n++] = {x, y, z};
    return all;
  }
  const auto [u, v] = across(direction);
  for (size_t i = 0; i < directions; ++i) {
    const float angle = float(i) * std::numbers::pi_v<float> / float(directions);
    all[i] = u * std::cos(angle) + v * std::sin(angle);
  }
  return all;
}

// What casts a shadow there lies between the light and it.
void ShadowLightState::setExtent(const Vec3f& d, float low, float high) {
  const float margin = 1e-4f * radius, square = dot(d, d);
  if (hasPosition) low = std::min(low, dot(d, position)), high = std::max(high, dot(d, position));
  add(d * ((low - margin) / square), d), add(d * ((high + margin) / square), -d);
}

kelvor::ShadowRays ShadowLightState::rays() const {
  kelvor::ShadowRays rays{{}, hasPosition ? position : Vec3f{}, hasPosition, 1e-4f * radius};
  const auto useful = usefulDirections();
  for (size_t i = 0; i < directions; ++i) rays.directions[i] = useful[i], rays.directions[directions + i] = -useful[i];
  if (!hasPosition) rays.directions.back() = direction;  // one side less, but nothing before the caster
  return rays;
}

bool ShadowLightState::reaches(const Vec3f* corners) const {
  return std::none_of(planes, planes + planeCount, [&](const Plane& plane) {
    return std::all_of(corners, corners + 8, [&](const Vec3f& corner) { return distance(plane, corner) < 0; });
  });
}
