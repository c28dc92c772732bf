#include "fx/shadow_volume.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

namespace {

// Rays that are so nearly level with a plane, for their way to it, cross it beyond all that is seen.
constexpr float nearlyLevel = 0x1p-17f;

bool crosses(const Vec3f& a, const Vec3f& b, float depth) {
  return (a.z < depth && b.z > depth) || (a.z > depth && b.z < depth);
}

// Edges are cut from the same end for both of their faces.
bool comesFirst(const Vec3f& a, const Vec3f& b) { return std::tie(a.x, a.y, a.z) < std::tie(b.x, b.y, b.z); }

Vec3f cut(const Vec3f& a, const Vec3f& b, float depth) {
  const bool inOrder = comesFirst(a, b);
  const Vec3f &p = inOrder ? a : b, &q = inOrder ? b : a;
  Vec3f m = p + (q - p) * ((depth - p.z) / (q.z - p.z));
  m.z = depth;
  return m;
}

// A triangle between two depths.
struct Slice {
  Vec3f corners[5];
  size_t count = 0;

  void keep(float depth, bool above) {
    const Slice whole = *this;
    count = 0;
    for (size_t i = 0; i < whole.count; ++i) {
      const Vec3f &p = whole.corners[i], &q = whole.corners[(i + 1) % whole.count];
      if (above ? p.z >= depth : p.z <= depth) corners[count++] = p;
      if (crosses(p, q, depth)) corners[count++] = cut(p, q, depth);
    }
  }
};

}  // namespace

void ShadowVolume::build(const ShadowLightState& light, float nearDepth, bool withCasters, size_t edges,
                         FunctionRef<void(VisitFace)> forEachFace) {
  light_ = light;
  nearDepth_ = nearDepth;
  withCasters_ = withCasters;
  quads_.clear(), triangles_.clear();
  // Rays hardly level with the near depth would cross it too far away to be told in numbers.
  if (light.hasPosition) {
    endDepth_ = light.position.z + (nearDepth - light.position.z) * nearlyLevel;
    if (endDepth_ == light.position.z) endDepth_ = std::nextafter(endDepth_, nearDepth);
  } else {
    float& z = light_.direction.z;
    z = std::copysign(std::max(std::fabs(z), 0x1p-16f), z);
    endDepth_ = std::copysign(std::numeric_limits<float>::infinity(), -z);
  }

  edges_.resize(edges);
  forEachFace([this](const Vec3f* const* corners, size_t count) {
    addTriangle(*corners[0], *corners[1], *corners[2]);
    if (count == 4) addTriangle(*corners[2], *corners[3], *corners[0]);
  });
  outline_.clear();
  edges_.forEach([this](const Edge& edge) { outline_.push_back(edge); });
  if (triangles_.empty()) joinDoubles();
  // Only rays that go towards the end get there; all or none, as neighbours share the rays between them.
  const float way = light.end - dot(light.endNormal, light.position);
  ends_ = light.endNormal != Vec3f() &&
          (!light.hasPosition || std::all_of(outline_.begin(), outline_.end(), [&](const Edge& edge) {
            return dot(light.endNormal, *edge.first - light.position) > way / 16;
          }));
  for (const Edge& edge : outline_) addSide(*edge.second, *edge.first);
}

void ShadowVolume::joinDoubles() {
  if (outline_.size() % 2) return;
  edges_.resize(outline_.size());
  halfOutline_.clear();
  for (const Edge& edge : outline_)
    edges_.find(*edge.second, *edge.first) ? halfOutline_.push_back(edge) : edges_.push(edge);
  if (edges_.size() == 0) outline_.swap(halfOutline_);
}

void ShadowVolume::addTriangle(const Vec3f& a, const Vec3f& b, const Vec3f& c) {
  const Vec3f normal = cross(b - a, c - a), ray = light_.hasPosition ? a - light_.position : light_.direction;
  const float away = dot(normal, ray);
  // Seen edge-on it has no shadow; nor has what is not a number.
  if (!(std::fabs(away) > 1e-5f * length(normal) * length(ray))) return;
  const Vec3f &first = away > 0 ? c : a, &last = away > 0 ? a : c;
  const Vec3f* const corners[] = {&first, &b, &last};
  const uint64_t hashes[] = {hashOfPoint(first), hashOfPoint(b), hashOfPoint(last)};
  for (size_t i = 0; i < 3; ++i) {
    const size_t k = i == 2 ? 0 : i + 1;
    if (!edges_.find(*corners[i], *corners[k], edges_.hash(hashes[k], hashes[i])))
      edges_.push({corners[i], corners[k]}, edges_.hash(hashes[i], hashes[k]));
  }
  addCap(first, b, last);
  if (withCasters_) triangles_.insert(triangles_.end(), {first, b, last});
}

// The shadow's own face where it crosses the near depth.
void ShadowVolume::addCap(const Vec3f& a, const Vec3f& b, const Vec3f& c) {
  const bool inView = endDepth_ < nearDepth_;
  const auto [low, high] = std::minmax({a.z, b.z, c.z});
  if (high <= std::min(nearDepth_, endDepth_) || low >= std::max(nearDepth_, endDepth_)) return;
  Slice slice{{a, b, c}, 3};
  slice.keep(nearDepth_, !inView);
  slice.keep(endDepth_, inView);
  for (size_t i = 0; i < slice.count; ++i) slice.corners[i] = onNearDepth(slice.corners[i]);
  for (size_t i = 2; i < slice.count; ++i) {
    const Vec3f &p = slice.corners[i - 1], &q = slice.corners[i];
    triangles_.insert(triangles_.end(), {slice.corners[0], inView ? q : p, inView ? p : q});
  }
}

void ShadowVolume::addSide(const Vec3f& a, const Vec3f& b) {
  for (const float depth : {nearDepth_, endDepth_})
    if (crosses(a, b, depth)) {
      const Vec3f m = cut(a, b, depth);
      addSide(a, m), addSide(m, b);
      return;
    }
  const auto [low, high] = std::minmax(a.z, b.z);
  if (low >= nearDepth_) {
    if (low < endDepth_) addLongSide(onNearDepth(a), onNearDepth(b));
  } else if (high > endDepth_) {
    quads_.insert(quads_.end(), {a, b, onNearDepth(b), onNearDepth(a)});
  } else {
    addLongSide(a, b);
  }
}

// From an edge to beyond what is seen.
void ShadowVolume::addLongSide(const Vec3f& a, const Vec3f& b) {
  if (!ends_) return addEndlessSide(a, b);
  const Vec3d normal = to<double>(light_.endNormal);
  const auto way = [&](const Vec3f& p) { return light_.end - dot(normal, to<double>(p)); };
  const double wayA = way(a), wayB = way(b);
  if (wayA <= 0 && wayB <= 0) return;
  const auto end = [&](const Vec3f& p, double left) {
    const Vec3d from = to<double>(p),
                ray = light_.hasPosition ? from - to<double>(light_.position) : to<double>(light_.direction);
    return left > 0 ? to<float>(from + ray * (left / dot(normal, ray))) : p;
  };
  quads_.insert(quads_.end(), {a, b, end(b, wayB), end(a, wayA)});
}

void ShadowVolume::addEndlessSide(const Vec3f& a, const Vec3f& b) {
  if (!light_.hasPosition) {
    const auto end = [this](const Vec3f& p) {
      return p + light_.direction * (length(p - light_.centre) + light_.radius);
    };
    quads_.insert(quads_.end(), {a, b, end(b), end(a)});
    return;
  }
  const Vec3d source = to<double>(light_.position), fromA = to<double>(a) - source, fromB = to<double>(b) - source;
  const Vec3d rayA = normalized(fromA), rayB = normalized(fromB);
  // The far side is a chord: with ends this far away it passes the view, unless they are at an obtuse angle.
  const double reach = 1.5 * (length(source - to<double>(light_.centre)) + light_.radius);
  const auto end = [&](const Vec3d& ray, double least) { return to<float>(source + ray * std::max(reach, least)); };
  const Vec3f endA = end(rayA, length(fromA)), endB = end(rayB, length(fromB));
  if (dot(rayA, rayB) >= 0) {
    quads_.insert(quads_.end(), {a, b, endB, endA});
    return;
  }
  const Vec3f middle = end(normalized(rayA + rayB), 0);
  quads_.insert(quads_.end(), {a, b, endB, middle});
  triangles_.insert(triangles_.end(), {a, middle, endA});
}

Vec3f ShadowVolume::onNearDepth(const Vec3f& p) const {
  const Vec3f ray = light_.hasPosition ? p - light_.position : light_.direction;
  Vec3f q = p + ray * ((nearDepth_ - p.z) / ray.z);
  q.z = nearDepth_;
  return q;
}
