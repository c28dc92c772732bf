#include "device/face_batch.h"

#include <algorithm>
#include <limits>

#include "base/packed.h"
#include "device/cover.h"
#include "draw/look.h"
#include "draw/rdglib.h"

namespace device {

namespace {

using gpu::Format;
using Vertex = FaceBatch::Vertex;
constexpr gpu::Element elements[] = {{0, offsetof(Vertex, position), Format::RGB32F},
                                     {1, offsetof(Vertex, normal), Format::RGB32F},
                                     {2, offsetof(Vertex, colour), Format::BGRA8},
                                     {3, offsetof(Vertex, texel), Format::RGB32F},
                                     {5, offsetof(Vertex, material), Format::R32U}};

// The normal of the side that is seen.
Vec3f towardsEye(const Vec3f& normal, const Vec3f& place, bool perspective) {
  const Vec3f n = normalized(normal);
  return (perspective ? dot(place, n) : -n.z) > 0 ? -n : n;
}

}  // namespace

const gpu::Layout FaceBatch::layout{sizeof(Vertex), elements};

bool FaceBatch::reach(size_t first) {
  if (first == vertices_.size()) return true;
  const auto at = [this](size_t i) { return _mm_loadu_ps(&vertices_[i].position.x); };
  constexpr float most = std::numeric_limits<float>::max();
  Packed low = _mm_set1_ps(most), high = -low;
  if (first) low = _mm_loadu_ps(&low_.x), high = _mm_loadu_ps(&high_.x);
  Packed odd{};
  // Places that are not numbers change nothing.
  for (size_t i = first; i < vertices_.size(); ++i) {
    const Packed p = at(i);
    low = _mm_min_ps(p, low), high = _mm_max_ps(p, high), odd = _mm_or_ps(odd, _mm_cmpneq_ps(p - p, Packed{}));
  }
  store(low_, low), store(high_, high);
  return !(_mm_movemask_ps(odd) & 7);
}

void FaceBatch::append(const FaceBatch& later) {
  const size_t first = vertices_.size();
  vertices_.insert(vertices_.end(), later.vertices_.begin(), later.vertices_.end());
  for (const uint16_t corner : later.indices_) indices_.push_back(uint16_t(first + corner));
  lit_ |= later.lit_;
  reach(first);
}

uint64_t FaceBatch::cover(const View& view) const {
  return coverOf(view, indices_.size() / 3, [this](size_t i) {
    const auto at = [&](size_t c) { return vertices_[indices_[3 * i + c]].position; };
    return std::array{at(0), at(1), at(2)};
  });
}

void FaceBatch::add(const FaceSet& set, const FaceStyle& style, const PointPlacement* toView, const Mat3f* normals) {
  if (!set.vertexCount || (!set.positions && !set.positions2d)) return;
  const size_t first = vertices_.size(), corners = size_t(set.kind), count = std::min(set.vertexCount, mostVertices);
  vertices_.resize(first + count, {{}, {}, style.colour, style.material, {0, 0, 1}});
  Vertex* const out = &vertices_[first];
  for (size_t i = 0; i < count; ++i) {
    const Vec3f p = set.positions ? set.positions[i] : Vec3f{set.positions2d[i].x, set.positions2d[i].y, 0};
    out[i].position = toView ? (*toView)(p) : p;
  }
  const bool areFinite = reach(first);
  for (size_t k = 0; k + corners <= set.indexCount; k += corners) {
    uint16_t face[4];
    size_t sound = 0;
    for (size_t c = 0; c < corners; ++c) {
      const size_t i = set.indices[k + c];
      sound += i < count && (areFinite || isFinite(out[i].position));
      face[c] = uint16_t(first + i);
    }
    if (sound == corners) addCorners(face, corners);
  }
  if (style.colours)
    for (size_t i = 0; i < count; ++i) {
      const Vec3f c = style.darkens > 0 ? filterOf(style.colours[i], style.darkens) : style.colours[i];
      const float rgba[4] = {c.x, c.y, c.z, 1};
      out[i].colour = (packColor(rgba) & 0xFFFFFF) | (style.colour & 0xFF000000);
    }
  if (set.texData && set.texKind == TexKind::Coordinates)
    for (size_t i = 0; i < count; ++i) {
      const Vec2f& t = static_cast<const Vec2f*>(set.texData)[i];
      out[i].texel = {t.x, t.y, 1};
    }
  if (set.texData && set.texKind == TexKind::WideLine)
    for (size_t i = 0; i < count; ++i) out[i].texel = static_cast<const Vec3f*>(set.texData)[i];
  if (!style.material) return;
  lit_ = true;
  const auto turned = [&](const Vec3f& n) { return normals ? *normals * n : n; };
  if (set.normals) {
    for (size_t i = 0; i < count; ++i) out[i].normal = turned(set.normals[i]);
  } else if (set.constantNormal) {
    const Vec3f n = towardsEye(turned(*set.constantNormal), out[0].position, style.perspective);
    for (size_t i = 0; i < count; ++i) out[i].normal = n, out[i].material |= FaceStyle::FlatNormal;
  }
}

}  // namespace device
