// Triangles on their way into a mesh: corners that refer to arrays, and the memory for building.
#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <vector>

#include "base/vec.h"
#include "platform/os.h"

// Terrains have holes where no height is known: no triangle reaches into them. Grids of heights say so with no number,
// or with one from 1e20 up, near which all other points would be one.
inline bool hasPlace(const Vec3d& p) { return std::isfinite(dot(to<float>(p), to<float>(p))); }

// A vertex by its places in the arrays; an absent array has place 0.
struct MeshVertex {
  uint32_t position = 0, normal = 0, texture = 0, colour = 0;
  bool operator==(const MeshVertex&) const = default;
};

// The edge from a corner to the next one of its triangle.
enum class MeshEdgeKind : uint8_t { Hidden, Visible, Smooth };  // smooth: visible, between faces that meet smoothly

struct MeshCorner : MeshVertex {
  MeshEdgeKind edge = MeshEdgeKind::Hidden;
};

using MeshTriangles = std::pmr::vector<MeshCorner>;  // three corners each

// The next and the previous corner of the same triangle.
constexpr uint32_t nextCorner(uint32_t c) { return c % 3 == 2 ? c - 2 : c + 1; }

// The arrays that vertices refer to; all but the positions may be null.
struct MeshArrays {
  const Vec3d *positions = nullptr, *normals = nullptr;
  const Vec2d* texCoords = nullptr;
  const Vec3f* colours = nullptr;
};

// For the lists of one call: small ones lie on the stack, and all are released at once.
struct FirstBlock {
  alignas(16) std::byte bytes[12288];
};
class BuildMemory : FirstBlock, public std::pmr::monotonic_buffer_resource {
 public:
  BuildMemory() : monotonic_buffer_resource(bytes, sizeof bytes, largePages()) {}
};
