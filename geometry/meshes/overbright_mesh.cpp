#include "geometry/meshes/overbright_mesh.h"

#include <algorithm>

#include "base/batch_limits.h"
#include "geometry/meshes/tri_face_builder.h"

namespace {

float brightest(const Vec3f& c) { return std::max({c.x, c.y, c.z}); }

// How far from b toward a the colour passes 1.
double crossing(const Vec3f& a, const Vec3f& b) {
  double nearest = 1, farthest = 0;
  size_t aboveA = 0, aboveB = 0;
  for (size_t i = 0; i < 3; ++i) {
    aboveA += a[i] > 1, aboveB += b[i] > 1;
    if ((a[i] > 1) == (b[i] > 1)) continue;
    const double t = (double(b[i]) - 1) / (double(b[i]) - a[i]);
    if (a[i] > 1)
      nearest = std::min(nearest, t);
    else
      farthest = std::max(farthest, t);
  }
  if (aboveA && aboveB) return 0.5;
  return aboveB ? farthest : nearest;
}

class OverbrightBuilder {
 public:
  OverbrightBuilder(const MeshInput& input, size_t triangleCount, std::pmr::memory_resource* memory)
      : input_(input),
        corners_(memory),
        edges_(memory),
        points_(memory),
        cuts_(memory),
        positions_(memory),
        texCoords_(memory),
        colours_(memory),
        builder_(memory, triangleCount) {}

  void triangle(uint32_t first) {
    // In order around the triangle, with the cuts between its corners.
    uint32_t points[6], corners[3];
    size_t n = 0;
    bool cutsLast = false;
    for (size_t k = 0; k < 3; ++k) corners[k] = corner(input_(first + uint32_t(k), false));
    if (builder_.vertexCount() + 6 > batchLimits::vertices || builder_.largestList() + 9 > 3 * batchLimits::triangles)
      builder_.closeBatch();
    for (size_t k = 0; k < 3; ++k) {
      const uint32_t a = corners[k], b = corners[(k + 1) % 3];
      points[n++] = a;
      const uint32_t edge = edges_({std::min(a, b), std::max(a, b)});
      if (edge == cuts_.size()) {
        cuts_.push_back(isBright(a) == isBright(b) ? None : cut(std::min(a, b), std::max(a, b)));
        const uint16_t from = vertex(a), to = vertex(b);  // the first corner is the first vertex: the element's origin
        builder_.edge(from, to);
      }
      if (cuts_[edge] != None) points[n++] = cuts_[edge];
      cutsLast = cuts_[edge] != None;
    }
    constexpr uint8_t whole[] = {0, 1, 2}, lastCut[] = {0, 1, 4, 1, 2, 4, 2, 3, 4},
                      firstCuts[] = {0, 1, 4, 1, 3, 4, 1, 2, 3};
    const std::span<const uint8_t> pieces = n == 3 ? std::span<const uint8_t>(whole) : cutsLast ? lastCut : firstCuts;
    for (size_t i = 0; i < pieces.size(); i += 3)
      builder_.triangle(vertex(points[pieces[i]]), vertex(points[pieces[i + 1]]), vertex(points[pieces[i + 2]]));
  }

  TriFace* finish(OpenElementState& element, uint32_t flags) {
    for (Vec3f& colour : colours_)
      if (const float most = brightest(colour); most > 1) colour = colour * (1 / most);
    return builder_.finish(
        element, {positions_.data(), nullptr, input_.texCoords ? texCoords_.data() : nullptr, colours_.data()}, flags);
  }

 private:
  static constexpr uint32_t None = ~0u;

  uint16_t vertex(uint32_t point) { return builder_.vertex({point, 0, point, point}); }
  bool isBright(uint32_t point) const { return brightest(colours_[point]) > 1; }

  uint32_t point(const Vec3d& position, const Vec2d& texCoord, const Vec3f& colour) {
    positions_.push_back(position), texCoords_.push_back(texCoord), colours_.push_back(colour);
    return uint32_t(positions_.size() - 1);
  }
  uint32_t corner(const MeshVertex& v) {
    const uint32_t i = corners_(v);
    if (i == points_.size())
      points_.push_back(point(input_.positions[v.position], input_.texCoords ? input_.texCoords[v.texture] : Vec2d(),
                              input_.colours[v.colour]));
    return points_[i];
  }
  // Where the edge passes 1.
  uint32_t cut(uint32_t a, uint32_t b) {
    const double t = crossing(colours_[a], colours_[b]), s = 1 - t;
    return point(positions_[a] * t + positions_[b] * s, texCoords_[a] * t + texCoords_[b] * s,
                 colours_[a] * float(t) + colours_[b] * float(s));
  }

  const MeshInput& input_;
  Numbering<MeshVertex> corners_;
  Numbering<Vec2<uint32_t>> edges_;
  std::pmr::vector<uint32_t> points_;  // of the corners
  std::pmr::vector<uint32_t> cuts_;    // of the edges, or None
  // Of all corners and cuts.
  std::pmr::vector<Vec3d> positions_;
  std::pmr::vector<Vec2d> texCoords_;
  std::pmr::vector<Vec3f> colours_;
  TriFaceBuilder builder_;
};

}  // namespace

TriFace* buildOverbrightMesh(const MeshInput& input, size_t cornerCount, TextureRecord* texture, uint32_t flags,
                             OpenElementState& element) {
  BuildMemory memory;
  OverbrightBuilder builder(input, cornerCount / 3, &memory);
  const auto isMissing = [&](const int32_t* list, size_t first) {
    return list && std::any_of(list + first, list + first + 3, [](int32_t index) { return index < 1; });
  };
  const auto isEndless = [&](size_t first) {
    for (size_t i = first; i < first + 3; ++i)
      if (!hasPlace(input.positions[input.position(uint32_t(i))])) return true;
    return false;
  };
  for (size_t first = 0; first + 2 < cornerCount; first += 3)
    if (!isMissing(input.positionIndices, first) && !isMissing(input.colourIndices, first) &&
        !isMissing(input.textureIndices, first) && !isEndless(first))
      builder.triangle(uint32_t(first));
  TriFace* mesh = builder.finish(element, flags);
  if (!mesh) return nullptr;
  mesh->texture = texture;
  return mesh;
}
