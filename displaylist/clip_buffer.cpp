#include "displaylist/clip_buffer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <utility>
#include <vector>

namespace {

constexpr size_t headerSize = offsetof(ClipDefinitionPiece, planes);

// Hosts give normals of any length; a plane without a direction or a place is none.
bool toUnitLength(const ClipDefinitionPlane& plane, Vec3d& normal, double& d) {
  const double length = std::hypot(plane.normal[0], plane.normal[1], plane.normal[2]);
  if (!(length > 0) || !std::isfinite(length)) return false;
  normal = {plane.normal[0] / length, plane.normal[1] / length, plane.normal[2] / length};
  d = plane.distance / length;
  if (!isFinite(normal) || !std::isfinite(d)) return false;
  d = std::clamp(d, -1e100, 1e100);  // as far as one can tell, and its square is still a number
  return true;
}

struct Piece {
  const PlaneSet* first;
  size_t planes;
};
using Group = std::vector<Piece>;

std::vector<Group> groupsOf(const PlaneSet* plane) {
  std::vector<Group> groups;
  for (const PlaneSet* last = nullptr; plane; last = plane, plane = plane->next) {
    if (!last || last->groupId != plane->groupId) groups.emplace_back();
    if (groups.back().empty() || last->pieceId != plane->pieceId) groups.back().push_back({plane, 0});
    ++groups.back().back().planes;
  }
  return groups;
}

}  // namespace

uint32_t clipBufferSize(const PlaneSet* chain) {
  constexpr uint64_t most = std::numeric_limits<uint32_t>::max();
  uint64_t blocks = chain ? 1 : 0, planes = 0;
  for (const Group& group : groupsOf(chain)) {
    uint64_t own = 0;
    for (const Piece& piece : group) own += piece.planes;
    planes = std::min(most, planes * group.size() + blocks * own);
    blocks = std::min(most, blocks * group.size());
  }
  return static_cast<uint32_t>(std::min(most, blocks * headerSize + planes * sizeof(ClipDefinitionPlane)));
}

// One block for each way to choose a piece from every group. The choice of the last group changes fastest; the others
// run to and fro.
ClipDefinitionPiece* writeClipBuffer(const ViewDefinition& view, const PlaneSet* chain, size_t size, void* buffer) {
  const std::vector<Group> groups = groupsOf(chain);
  if (groups.empty()) return nullptr;
  std::vector<size_t> turn(groups.size(), 0);
  const auto chosen = [&](size_t level) -> const Piece& {
    const bool forward = ((groups.size() - 1 - level) % 2 == 0) != (level == 0);
    return groups[level][forward ? turn[level] : groups[level].size() - 1 - turn[level]];
  };

  auto* place = static_cast<std::byte*>(buffer);
  std::byte* last = nullptr;
  for (;;) {
    size_t planes = 0;
    for (size_t level = 0; level < groups.size(); ++level) planes += chosen(level).planes;
    const size_t bytes = headerSize + planes * sizeof(ClipDefinitionPlane);
    if (bytes > size) break;
    size -= bytes;

    const ClipDefinitionPiece header = {static_cast<int32_t>(planes), reinterpret_cast<ClipDefinitionPiece*>(last)};
    std::memcpy(place, &header, headerSize);
    std::byte* out = place + headerSize;
    for (size_t level = groups.size(); level-- > 0;) {
      const PlaneSet* plane = chosen(level).first;
      for (size_t i = chosen(level).planes; i > 0; --i, plane = plane->next, out += sizeof(ClipDefinitionPlane)) {
        const auto [point, n] = inWorld(view, *plane);
        const ClipDefinitionPlane copy = {{n.x, n.y, n.z}, dot(point, n), plane->attribute};
        std::memcpy(out, &copy, sizeof copy);
      }
    }
    last = std::exchange(place, out);

    size_t level = groups.size();
    while (level > 0 && ++turn[level - 1] == groups[level - 1].size()) turn[--level] = 0;
    if (level == 0) break;
  }
  return reinterpret_cast<ClipDefinitionPiece*>(last);
}

PlaneSet* compileClip(const ClipDefinitionPiece* definition, PlaneSetPool& pool) {
  PlaneSet* head = nullptr;
  PlaneSet** end = &head;
  uint32_t pieceId = 0;
  for (; definition; definition = definition->next) {
    bool any = false;
    for (int32_t i = 0; i < definition->count; ++i) {
      Vec3d normal;
      double d;
      if (!toUnitLength(definition->planes[i], normal, d)) continue;
      PlaneSet* plane = pool.take();
      plane->normal = normal;
      plane->point = normal * d;
      plane->pieceId = pieceId;
      plane->attribute = definition->planes[i].shared != 0;
      *end = plane;
      end = &plane->next;
      any = true;
    }
    pieceId += any;
  }
  return head;
}
