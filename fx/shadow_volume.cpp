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

// Wide faces lie steeply in their surface only where few stand for a strong bend: there their own side is right.
bool isNarrow(const Vec3f& a, const Vec3f& b, const Vec3f& c) {
  const float longest = std::max({dot(b - a, b - a), dot(c - b, c - b), dot(a - c, a - c)});
  return length(to<double>(cross(b - a, c - a))) < longest / 16;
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

void addTriangles(const Slice& slice, bool turned, std::vector<Vec3f>& out) {
  for (size_t i = 2; i < slice.count; ++i) {
    const Vec3f &p = slice.corners[i - 1], &q = slice.corners[i];
    out.insert(out.end(), {slice.corners[0], turned ? q : p, turned ? p : q});
  }
}

// What of a triangle lies beyond a depth: what reaches behind the eye has no place on the screen.
void addBeyond(float depth, const Vec3f& a, const Vec3f& b, const Vec3f& c, std::vector<Vec3f>& out) {
  if (std::max({a.z, b.z, c.z}) <= depth) return void(out.insert(out.end(), {a, b, c}));
  Slice slice{{a, b, c}, 3};
  slice.keep(depth, false);
  addTriangles(slice, false, out);
}

}  // namespace

void ShadowVolume::build(const ShadowLightState& light, float nearDepth, bool withCasters, size_t edges,
                         FunctionRef<void(VisitFace)> forEachFace) {
  light_ = light;
  nearDepth_ = nearDepth;
  withCasters_ = withCasters;
  quads_.clear(), triangles_.clear(), casters_.clear(), fading_.clear(), narrow_.clear();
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
  forEachFace([this](const Face& face) {
    const auto& [a, b, c, d] = face.corners;
    addTriangle(*a, *b, *c, face);
    if (face.count == 4) addTriangle(*c, *d, *a, face);
  });
  for (const Narrow& face : narrow_) addNarrow(face);
  outline_.clear();
  edges_.forEach([this](const Edge& edge) { outline_.push_back(edge); });
  const bool once = triangles_.empty() && casters_.empty() && joinDoubles();
  if (const size_t n = fading_.size(); !once) {
    fading_.resize(2 * n);
    std::copy_n(fading_.begin(), n, fading_.begin() + ptrdiff_t(n));
  }
  // Only rays that go towards the end get there; all or none, as neighbours share the rays between them.
  const float way = light.end - dot(light.endNormal, light.position);
  ends_ = light.endNormal != Vec3f() &&
          (!light.hasPosition || std::all_of(outline_.begin(), outline_.end(), [&](const Edge& edge) {
            return dot(light.endNormal, *edge.first - light.position) > way / 16;
          }));
  for (const Edge& edge : outline_) addSide(*edge.second, *edge.first);
}

bool ShadowVolume::joinDoubles() {
  if (outline_.size() % 2) return false;
  edges_.resize(outline_.size());
  halfOutline_.clear();
  for (const Edge& edge : outline_)
    edges_.find(*edge.second, *edge.first) ? halfOutline_.push_back(edge) : edges_.push(edge);
  if (edges_.size() != 0) return false;
  outline_.swap(halfOutline_);
  return true;
}

void ShadowVolume::addTriangle(const Vec3f& a, const Vec3f& b, const Vec3f& c, const Face& face) {
  if (a == b || b == c || c == a) return;
  const Vec3f normal = normalized(cross(b - a, c - a)),
              ray = light_.hasPosition ? a - light_.position : light_.direction;
  const float away = dot(normal, ray);
  if (const Vec3f& surface = face.surface; surface != Vec3f()) {
    if (face.ordered) {
      // By its own side a face that lies steeply would darken its neighbours where the light grazes them.
      const bool turned = dot(surface, ray) > 0;
      const Vec3f &first = turned ? c : a, &last = turned ? a : c;
      if (dot(face.fading, ray) > 0) addBeyond(nearDepth_, first, b, last, fading_);
      return add(first, b, last);
    }
    const float along = dot(normal, surface);
    const bool steep = !(along * along > 0.8f * dot(surface, surface));
    if (steep && isNarrow(a, b, c)) {
      narrow_.push_back({&a, &b, &c, dot(surface, ray) * along > 0});
      return;
    }
  }
  // Seen edge-on it has no shadow; nor has what is not a number.
  if (!(std::fabs(away) > 1e-5f * length(ray))) return;
  const Vec3f &first = away > 0 ? c : a, &last = away > 0 ? a : c;
  add(first, b, last);
  if (dot(normal, face.fading) * away > 0) addBeyond(nearDepth_, first, b, last, fading_);
}

// Narrow faces may lie steeply in their surface: turned to the light like their neighbours, they leave no outline in
// it.
void ShadowVolume::addNarrow(const Narrow& face) {
  const auto joined = [this](const Vec3f& a, const Vec3f& b, const Vec3f& c) {
    float sum = 0;
    for (const auto& [p, q] : {std::pair(&a, &b), {&b, &c}, {&c, &a}})
      if (edges_.peek(*p, *q)) sum += dot(*q - *p, *q - *p);
    return sum;
  };
  const auto& [a, b, c, away] = face;
  const float here = joined(*a, *b, *c), there = joined(*c, *b, *a);
  (here == there ? away : here < there) ? add(*c, *b, *a) : add(*a, *b, *c);
}

void ShadowVolume::add(const Vec3f& a, const Vec3f& b, const Vec3f& c) {
  const Vec3f* const corners[] = {&a, &b, &c};
  const uint64_t hashes[] = {hashOfPoint(a), hashOfPoint(b), hashOfPoint(c)};
  for (size_t i = 0; i < 3; ++i) {
    const size_t k = i == 2 ? 0 : i + 1;
    if (!edges_.find(*corners[i], *corners[k], edges_.hash(hashes[k], hashes[i])))
      edges_.push({corners[i], corners[k]}, edges_.hash(hashes[i], hashes[k]));
  }
  addCap(a, b, c);
  if (withCasters_) addBeyond(nearDepth_, a, b, c, casters_);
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
  addTriangles(slice, inView, triangles_);
}

void ShadowVolume::addSide(const Vec3f& a, const Vec3f& b) {
  if (crosses(a, b, nearDepth_)) {
    const Vec3f m = cut(a, b, nearDepth_);
    addSide(a, m), addSide(m, b);
    return;
  }
  const auto [low, high] = std::minmax(a.z, b.z);
  if (crosses(a, b, endDepth_)) {
    const Vec3f m = cut(a, b, endDepth_);
    addSide(a, m), addSide(m, b);
    if (low >= nearDepth_) return;
    // Both parts end on this ray, but at different places: without the sliver between them, pixels could be missed.
    const Vec3f end = endOf(to<double>(m)), other = onNearDepth(m);
    const bool rises = b.z > a.z;
    triangles_.insert(triangles_.end(), {m, rises ? other : end, rises ? end : other});
  } else if (low >= nearDepth_) {
    if (low < endDepth_) addLongSide(onNearDepth(a), onNearDepth(b));
  } else if (high > endDepth_) {
    quads_.insert(quads_.end(), {a, b, onNearDepth(b), onNearDepth(a)});
  } else {
    addLongSide(a, b);
  }
}

// From an edge to beyond what is seen.
void ShadowVolume::addLongSide(const Vec3f& a, const Vec3f& b) {
  const Vec3f endA = endOf(to<double>(a)), endB = endOf(to<double>(b));
  const Vec3d source = to<double>(light_.position), rayA = to<double>(a) - source, rayB = to<double>(b) - source;
  if (ends_ || !light_.hasPosition || dot(rayA, rayB) >= 0) {
    if (endA != a || endB != b) quads_.insert(quads_.end(), {a, b, endB, endA});
    return;
  }
  // At an obtuse angle, a straight far side would come too near: it gets a corner in the middle.
  const Vec3f middle = endOf(source + normalized(rayA) + normalized(rayB));
  quads_.insert(quads_.end(), {a, b, endB, middle});
  triangles_.insert(triangles_.end(), {a, middle, endA});
}

// Where the ray through a point has left all that is seen.
Vec3f ShadowVolume::endOf(const Vec3d& p) const {
  const Vec3d source = to<double>(light_.position), centre = to<double>(light_.centre),
              ray = light_.hasPosition ? p - source : to<double>(light_.direction);
  if (ends_) {
    const Vec3d normal = to<double>(light_.endNormal);
    return to<float>(p + ray * (std::max(light_.end - dot(normal, p), 0.0) / dot(normal, ray)));
  }
  if (!light_.hasPosition) return to<float>(p + ray * (length(p - centre) + light_.radius));
  const double reach = 1.5 * (length(source - centre) + light_.radius);
  return to<float>(source + ray * std::max(reach / length(ray), 1.0));
}

Vec3f ShadowVolume::onNearDepth(const Vec3f& p) const {
  const Vec3f ray = light_.hasPosition ? p - light_.position : light_.direction;
  Vec3f q = p + ray * ((nearDepth_ - p.z) / ray.z);
  q.z = nearDepth_;
  return q;
}
