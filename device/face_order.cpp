#include "device/face_order.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <span>

namespace device {

constexpr size_t together = 32;

constexpr float rounding = 0x1p-20f;

static float nearIn(const View& view, float pixel) {
  const float steps = view.isParallel() && view.depth[0] != 0 ? 0x1p-22f / std::fabs(view.depth[0]) : 0;  // of depths
  return std::max(pixel / 64, steps);
}

static bool holds(const Plane& plane, std::span<const Vec3f> places) {
  const auto& [a, b, c] = plane.corners;
  const Vec3f normal = cross(b - a, c - a);
  const float near = plane.near * std::sqrt(dot(normal, normal));
  return std::ranges::all_of(places, [&](const Vec3f& p) { return std::fabs(dot(normal, p - a)) <= near; });
}

bool areOne(const Plane& a, const Plane& b) { return holds(a, b.corners) || holds(b, a.corners); }

std::optional<Plane> planeOf(const FaceBatch& faces, const View& view, float pixel) {
  const auto at = [&](size_t i) { return faces.vertices()[faces.indices()[i]].position; };
  Plane plane{};
  float largest = 0, far = 0;
  std::vector<Vec3f> places;
  for (size_t i = 0; i < faces.indices().size(); i += 3) {
    const std::array corners{at(i), at(i + 1), at(i + 2)};
    const Vec3f normal = cross(corners[1] - corners[0], corners[2] - corners[0]);
    if (const float size = dot(normal, normal); size > largest) largest = size, plane.corners = corners;
    for (const Vec3f& p : corners) far = std::max({far, std::fabs(p.x), std::fabs(p.y), std::fabs(p.z)});
    places.insert(places.end(), corners.begin(), corners.end());
  }
  plane.near = std::max(nearIn(view, pixel), rounding * far);
  return largest > 0 && holds(plane, places) ? std::optional(plane) : std::nullopt;
}

void FaceOrder::begin(const View& view, const Mat3f& place, float pixel) {
  noted_.clear(), many_.clear(), gathered_ = 0;
  view_ = view, axes_ = transposed(place);
  for (Vec3f& axis : axes_.row) axis = normalized(axis);
  near_ = nearIn(view, pixel);
}

FaceOrder::Box FaceOrder::united(const Box& a, const Box& b) {
  return {_mm_min_ps(a.low, b.low), _mm_max_ps(a.high, b.high), std::max(a.near, b.near)};
}

// More than an edge.
bool FaceOrder::shareAnArea(const Box& a, const Box& b) {
  const Packed common = _mm_min_ps(a.high, b.high) - _mm_max_ps(a.low, b.low);
  const Packed near = _mm_set1_ps(std::max(a.near, b.near));
  const auto longer = uint32_t(_mm_movemask_ps(_mm_cmpgt_ps(common, near)) & 7);
  return (_mm_movemask_ps(_mm_cmpge_ps(common, -near)) & 7) == 7 && std::popcount(longer) > 1;
}

const FaceOrder::Box& FaceOrder::boxOf(Noted& noted) const {
  if (noted.box) return *noted.box;
  const PackedTurn turned(axes_);
  constexpr float most = std::numeric_limits<float>::max();
  Packed low = _mm_set1_ps(most), high = -low;
  const auto& [batch, faces, begin, end, hasHoles] = noted.group;
  for (size_t i = begin.vertices; i < end.vertices; ++i) {
    const Packed p = turned(faces->vertices()[i].position);
    low = _mm_min_ps(p, low), high = _mm_max_ps(p, high);
  }
  const Vec3f far = unpacked(_mm_max_ps(high, -low));
  return noted.box.emplace(Box{low, high, std::max(near_, rounding * std::max({far.x, far.y, far.z}))});
}

bool FaceOrder::meetsLater(const FaceGroup& group) {
  for (; gathered_ < noted_.size(); ++gathered_) {
    const Box& box = boxOf(noted_[gathered_]);
    if (gathered_ % together == 0) many_.push_back({box, 0});
    Many& many = many_.back();
    many = {united(many.box, box), std::max(many.batch, noted_[gathered_].group.batch)};
  }
  Noted asked{group};
  const Box& box = boxOf(asked);
  const auto isNear = [&](const Box& other, size_t batch) { return batch > group.batch && shareAnArea(box, other); };
  size_t near = 0;
  for (size_t i = 0; i < many_.size(); ++i) {
    if (!isNear(many_[i].box, many_[i].batch)) continue;
    for (size_t k = i * together; k < std::min((i + 1) * together, noted_.size()); ++k) {
      constexpr size_t most = 64;
      if (isNear(*noted_[k].box, noted_[k].group.batch) && (++near > most || meet(asked, noted_[k]))) return true;
    }
  }
  return false;
}

bool FaceOrder::meet(Noted& a, Noted& b) {
  constexpr size_t most = 1000;
  const auto count = [](const Noted& n) { return (n.group.end.indices - n.group.begin.indices) / 3; };
  if (count(a) + count(b) > most) return true;
  const Box part{_mm_max_ps(a.box->low, b.box->low), _mm_min_ps(a.box->high, b.box->high),
                 std::max(a.box->near, b.box->near)};
  collect(a, part, faces_[0]), collect(b, part, faces_[1]);
  if (faces_[0].size() * faces_[1].size() > most) return true;
  return std::ranges::any_of(faces_[0], [this](const Face& f) {
    return std::ranges::any_of(faces_[1],
                               [&](const Face& g) { return shareAnArea(f.box, g.box) && areOne(f.plane, g.plane); });
  });
}

template <class Visit>
static void forEachFace(const FaceGroup& group, Visit visit) {
  const auto& indices = group.faces->indices();
  const auto at = [&](size_t i) { return group.faces->vertices()[indices[i]].position; };
  for (size_t i = group.begin.indices; i < group.end.indices; i += 3) visit(at(i), at(i + 1), at(i + 2));
}

void FaceOrder::collect(Noted& noted, const Box& part, std::vector<Face>& faces) const {
  if (!noted.turn) noted.turn = turnOf(noted.group);
  faces.clear();
  const PackedTurn turned(axes_);
  forEachFace(noted.group, [&](const Vec3f& a, const Vec3f& b, const Vec3f& c) {
    const Packed p = turned(a), q = turned(b), r = turned(c);
    const Box box{_mm_min_ps(_mm_min_ps(p, q), r), _mm_max_ps(_mm_max_ps(p, q), r), part.near};
    const Vec3f normal = cross(b - a, c - a), toEye = view_.isParallel() ? Vec3f{0, 0, 1} : -a;
    const float towards = dot(normal, toEye), side = *noted.turn != 0 ? towards * *noted.turn : std::fabs(towards);
    // Seen along its plane a face covers no pixel.
    if (side > rounding * std::sqrt(dot(normal, normal) * dot(toEye, toEye)) && shareAnArea(box, part))
      faces.push_back({{{unpacked(p), unpacked(q), unpacked(r)}, part.near}, box});
  });
}

float FaceOrder::turnOf(const FaceGroup& group) const {
  if (group.hasHoles) return 0;
  const auto numberOf = [](const Vec3f& p) {
    uint64_t number = 0;
    for (const float v : {p.x, p.y, p.z}) number = (number ^ std::bit_cast<uint32_t>(v + 0.0f)) * 0x9E3779B97F4A7C15;
    return number ^ number >> 32;
  };
  uint64_t sides = 0;  // where two meet they run both ways, and cancel each other
  double volume = 0;
  float front = std::numeric_limits<float>::lowest();
  const Vec3f from = group.faces->vertices()[group.begin.vertices].position;
  forEachFace(group, [&](const Vec3f& a, const Vec3f& b, const Vec3f& c) {
    const uint64_t i = numberOf(a), j = numberOf(b), k = numberOf(c);
    sides += i * j * (j - i) + j * k * (k - j) + k * i * (i - k);
    volume += double(dot(a - from, cross(b - from, c - from)));
    front = std::max({front, a.z, b.z, c.z});
  });
  const bool isCut = !(view_.depthOf(front) < 1);  // where the view begins
  return sides || isCut || volume == 0 ? 0 : volume > 0 ? 1 : -1;
}

}  // namespace device
