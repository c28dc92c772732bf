#include "device/steps.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace device {

static size_t trianglesOf(const Steps::Step& part) {
  return part.faces.indices().size() / 3 + 2 * part.strokes.count();
}

// Without those beside them.
static gpu::Area pixelsAt(const View& view, const Vec3f& low, const Vec3f& high) {
  const gpu::Area a = device::pixelsOf(view, low, high);
  return {a.x + 1, a.y + 1, a.width - 2, a.height - 2};
}

gpu::Area Steps::pixelsOf(const Step& part) const {
  const View& view = views_.of(part.kind);
  return part.faces.empty() ? part.strokes.pixels(view) : pixelsAt(view, part.faces.low(), part.faces.high());
}

bool Steps::hasRoom(const Step& part) const {
  constexpr size_t most = 500'000;
  return triangles_ + trianglesOf(part) < most && steps_.size() < Overlaps::most &&
         planes_.size() < std::numeric_limits<uint16_t>::max();
}

void Steps::beginWith(Step first) {
  const View& view = views_.of(first.kind);
  const std::vector<uint16_t>& corners = first.faces.indices();
  for (size_t i = 0; i < corners.size(); i += 3) {
    const auto at = [&](size_t c) { return first.faces.vertices()[corners[i + c]].position; };
    const Vec3f a = at(0), b = at(1), c = at(2);
    const auto x = std::minmax({a.x, b.x, c.x}), y = std::minmax({a.y, b.y, c.y}), z = std::minmax({a.z, b.z, c.z});
    overlaps_.add(pixelsAt(view, {x.first, y.first, z.first}, {x.second, y.second, z.second}), 1);
  }
  triangles_ = corners.size() / 3;
  steps_.push_back(std::move(first));
}

void Steps::add(Step& part, const Place& place, size_t portion) {
  triangles_ += trianglesOf(part);
  const FaceBatch& faces = part.faces;
  const auto isLike = [&](const Step& s) {
    if (s.underLines != part.underLines || s.kind != part.kind || s.faces.empty() != faces.empty()) return false;
    return faces.empty() ? s.strokes.areLike(part.strokes)
                         : s.faces.lit() == faces.lit() && s.faces.hasRoom(faces.vertices().size()) &&
                               s.faces.indices().size() / 3 < portion;
  };
  const auto& [pixels, plane] = place;
  const auto isPlane = [&](uint16_t number) { return number && areOne(planes_[number - 1], *plane); };
  // Faces keep their order within a step, too, and so do areas in one plane.
  size_t i = overlaps_.last(pixels);
  const auto mayJoin = [&](const Step& s) {
    return isLike(s) && (!s.faces.empty() || (plane && overlaps_.holdsForLast(pixels, i, isPlane)));
  };
  if (i && mayJoin(steps_[i - 1])) --i;
  while (i < steps_.size() && !isLike(steps_[i])) ++i;
  if (plane && !isPlane(uint16_t(planes_.size()))) planes_.push_back(*plane);
  overlaps_.add(pixels, i + 1, plane ? uint16_t(planes_.size()) : uint16_t(0));

  if (i == steps_.size()) return std::swap(steps_.emplace_back(), part);
  faces.empty() ? steps_[i].strokes.append(part.strokes) : steps_[i].faces.append(faces);
}

std::vector<Steps::Step> Steps::take() {
  triangles_ = 0, planes_.clear();
  return std::exchange(steps_, {});
}

std::optional<Steps::Outlined> Steps::outlined(std::span<const Step> parts, float pixel) const {
  Outlined area;
  auto& [joined, place] = area;
  const DrawKind* kind = nullptr;  // of the outline
  for (const Step& part : parts) {
    const FaceBatch& faces = part.faces;
    if (!faces.empty() && !part.kind.colour) continue;  // their depths, which the strokes leave
    if (!faces.empty()) {
      if (kind || !joined.empty() || faces.lit() || part.kind.texture.texture || !faces.areFew()) return {};
      joined.strokes.add(faces, part.kind.blend == gpu::Blend::Off);
      place = {pixelsOf(part), planeOf(faces, views_.of(part.kind), pixel)};
      continue;
    }
    if (joined.empty() || part.strokes.hasCharacters() || (kind && *kind != part.kind)) return {};
    kind = &part.kind, joined.strokes.append(part.strokes), place.pixels = around(place.pixels, pixelsOf(part));
  }
  if (!kind || !kind->depth.write || (kind->depth.stencil && kind->depth.writeMask)) return {};
  joined.kind = *kind, joined.strokes.layAreas();
  return area;
}

}  // namespace device
