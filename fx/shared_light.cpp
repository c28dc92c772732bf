/*
 * Cuts textured faces into small triangles, so that light which varies over a face can be told
 * corner by corner. Each triangle goes through a recursive division, whose pieces gather in member
 * arrays and reach the sink in batches. For looks that show shadows alone, a batch gets its
 * colours just before it is sent.
 */
#include "fx/shared_light.h"

#include <algorithm>

#include "base/batch_limits.h"
#include "draw/draw_context.h"
#include "draw/light_shares.h"
#include "fx/sink.h"

// A light with a place counts at once; others count when their share is below 1. Lights without
// shadows never do.
bool SharedLight::isUneven(const RDDrawContext& context) {
  const float brightest = brightestOf(context.lights.head());
  for (const LightRecord* light = context.lights.head(); light; light = light->next)
    if (light->castsShadows && (light->hasPlace() || shareAt(*light, brightest, {}) < 1)) return true;
  return false;
}

void SharedLight::draw(const RDDrawContext& context, const FaceSet& set, const LightRecord* light,
                       FunctionRef<void(const FaceSet&)> sink) {
  // Read by vertex index, so there must be one for each position.
  const auto* const texCoords = static_cast<const Vec2f*>(set.texData);
  const auto send = [&] {
    // Also reached at the end, when nothing may be left.
    if (positions_.empty()) return;
    while (indices_.size() < positions_.size()) indices_.push_back(uint16_t(indices_.size()));
    // The sink gets pointers into arrays that the next batch fills again, so it must be done with
    // them when it returns.
    FaceSet divided = set;
    divided.kind = FaceKind::Triangles, divided.indexCount = positions_.size(), divided.indices = indices_.data();
    divided.vertexCount = positions_.size(), divided.positions = positions_.data(), divided.texData = texCoords_.data();
    if (context.look.light == Look::Light::ShadowsAlone) colour(context, light), divided.colours = colours_.data();
    sink(divided);
    positions_.clear(), texCoords_.clear();
  };
  const auto add = [&](const Corner& a, const Corner& b, const Corner& c) {
    // Sent before the three corners are added, so no triangle is split between batches.
    if (positions_.size() + 3 > batchLimits::faceVertices) send();
    for (const Corner& corner : {a, b, c}) positions_.push_back(corner.place), texCoords_.push_back(corner.texel);
  };
  const auto addFace = [&](size_t a, size_t b, size_t c) {
    const auto at = [&](size_t i) { return Corner{set.positions[i], texCoords[i]}; };
    divide(*context.renderState, {at(a), at(b), at(c)}, 0, add);
  };
  forEachFace(set.kind, set.indexCount, set.indices, set.vertexCount, [&](const uint16_t* i, size_t corners) {
    addFace(i[0], i[1], i[2]);
    if (corners == 4) addFace(i[2], i[3], i[0]);
  });
  send();
}

// Halves the sides that are long on the screen. Faces that meet at a side do so in the same places.
void SharedLight::divide(const RDRenderState& view, const std::array<Corner, 3>& face, int level, AddFace add) {
  constexpr float longest = 12;  // pixels
  constexpr int deepest = 6;
  const auto isLong = [&](const Vec3f& p, const Vec3f& q) {
    // The nearer end decides, in whichever order the ends come. With 10 pixels per unit, distance
    // 4 and that end at z = -8, depth is 2 and sides over 2.4 units are long.
    const float depth = view.def.perspective ? std::max(-std::max(p.z, q.z), view.def.near) / view.def.distance : 1;
    return length(p - q) * view.pixelsPerUnit[0] > longest * depth;
  };
  const auto middle = [](const Corner& p, const Corner& q) {
    return Corner{(p.place + q.place) * 0.5f, (p.texel + q.texel) * 0.5f};
  };
  bool halved[3];  // the side that begins at a corner
  // The level bounds the recursion: one triangle gives at most 4^6 = 4096.
  for (size_t i = 0; i < 3; ++i) halved[i] = level < deepest && isLong(face[i].place, face[(i + 1) % 3].place);
  const int count = halved[0] + halved[1] + halved[2];
  if (!count) return add(face[0], face[1], face[2]);
  // Begins with a side that is halved, of two with the first one.
  size_t first = 0;
  while (!halved[first] || (count == 2 && !halved[(first + 1) % 3])) ++first;
  const Corner &a = face[first], &b = face[(first + 1) % 3], &c = face[(first + 2) % 3], ab = middle(a, b);
  const auto go = [&](const Corner& p, const Corner& q, const Corner& r) { divide(view, {p, q, r}, level + 1, add); };
  if (count == 1) return go(a, ab, c), go(ab, b, c);
  const Corner bc = middle(b, c);
  // With two sides halved, this cuts off the corner between them; the four-sided rest is split
  // from a to bc. All pieces keep the winding.
  go(ab, b, bc);
  if (count == 2) return go(a, ab, bc), go(a, bc, c);
  const Corner ca = middle(c, a);
  go(a, ab, ca), go(ab, bc, ca), go(ca, bc, c);
}

void SharedLight::colour(const RDDrawContext& context, const LightRecord* light) {
  const LightRecord* const lights = context.lights.head();
  const float brightest = brightestOf(lights);
  const Vec3f part{context.look.colour[0], context.look.colour[1], context.look.colour[2]};
  colours_.clear();
  for (const Vec3f& place : positions_) {
    // The first pass gets what the shadow lights leave: with lightShare 0.8 and shares of 0.5 and
    // 0.25, 1.25 - 0.75 = 0.5.
    float share = light ? shareAt(*light, brightest, place) : 1 / context.renderState->lightShare;
    for (const LightRecord* l = lights; l && !light; l = l->next)
      if (l->castsShadows) share -= shareAt(*l, brightest, place);
    colours_.push_back(part * share);
  }
}
