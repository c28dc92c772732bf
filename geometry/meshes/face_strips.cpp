#include "geometry/meshes/face_strips.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/batch_limits.h"
#include "geometry/meshes/adjacency.h"
#include "geometry/meshes/flatness.h"
#include "geometry/meshes/shared_edges.h"
#include "geometry/meshes/tri_face_builder.h"

namespace {

constexpr uint32_t None = ~0u;

// A run of records.
struct Face {
  uint32_t id, first, count;
};

// The faces by their ids, and the place of each corner in them.
struct Faces {
  const FaceStrips& input;
  std::pmr::vector<Face> faces;
  std::pmr::vector<uint32_t> faceOf, recordOf;  // by corner; None for those of no face

  Faces(const FaceStrips& strips, std::pmr::memory_resource* memory)
      : input(strips),
        faces(memory),
        faceOf(strips.cornerCount, None, memory),
        recordOf(strips.cornerCount, None, memory) {
    const auto records = input.records;
    for (uint32_t i = 0; i < records.size(); ++i) {
      if (i == 0 || records[i].face != records[i - 1].face) faces.push_back({input.faceIds[records[i].face], i, 0});
      ++faces.back().count;
    }
    std::ranges::sort(faces, {}, [](const Face& f) { return std::pair(f.id, f.first); });
    for (uint32_t f = 0; f < faces.size(); ++f)
      for (uint32_t i = faces[f].first; i < faces[f].first + faces[f].count; ++i)
        faceOf[records[i].corner] = f, recordOf[records[i].corner] = i;
  }

  uint32_t cornerBefore(uint32_t corner) const {
    const Face& face = faces[faceOf[corner]];
    const uint32_t record = recordOf[corner];
    return input.records[record == face.first ? record + face.count - 1 : record - 1].corner;
  }
};

// The mesh of one id.
class StripMesh {
 public:
  StripMesh(const Faces& faces, size_t triangleCount, std::pmr::memory_resource* memory)
      : faces_(faces), input_(faces.input), textures_(memory), builder_(memory, triangleCount), texCoords_(memory) {}

  void add(const Face& face) {
    if (face.count < 3) return;
    makeRoom(face.count);
    const auto corner = [&](size_t i) { return input_.records[face.first + i].corner; };
    uint32_t seam = None;  // the corner of a triangle at which neighbours have other normals, when it is the only one
    bool hasSeams = false;
    for (size_t i = 0; i < face.count; ++i) {
      const uint32_t c = corner(i), before = corner(i ? i - 1 : face.count - 1);
      const int32_t twin = input_.twins[c];
      leavesEdgesOut |= twin == FaceStrips::NoEdge;
      if (twin == FaceStrips::NoEdge) continue;
      if (twin < 0 || size_t(twin) >= input_.cornerCount || faces_.faceOf[twin] == None ||
          faces_.faces[faces_.faceOf[twin]].id != face.id) {
        makeRoom(2);
        builder_.edge(vertex(c), vertex(before));
        continue;
      }
      for (const auto& [own, other] : {std::pair(c, faces_.cornerBefore(uint32_t(twin))), {before, uint32_t(twin)}}) {
        if (normal(own) == normal(other)) continue;
        seam = hasSeams && seam != own ? None : own;
        hasSeams = true;
      }
    }

    // A strip from both ends of the outline to its middle.
    const auto add = [&](uint32_t a, uint32_t b, uint32_t c) {
      makeRoom(3);
      if (input_.flips) std::swap(b, c);
      if (face.count > 3 || seam == None) return builder_.triangle(vertex(a), vertex(b), vertex(c));
      while (a != seam) a = std::exchange(b, std::exchange(c, a));
      builder_.quad(vertex(a, b), vertex(b), vertex(c), vertex(a, c));
    };
    uint32_t a = corner(0), b = corner(1);
    for (size_t front = 2, back = face.count - 1; front <= back;) {
      const uint32_t next = corner(back--);
      add(a, b, next);
      a = next;
      if (front > back) break;
      const uint32_t other = corner(front++);
      add(b, other, a);
      b = other;
    }
  }

  TriFace* finish(OpenElementState& element) {
    placeTextures();
    return builder_.finish(element, {input_.positions, input_.normals, input_.texCoords ? texCoords_.data() : nullptr},
                           TriFace::FaceStrips | TriFace::Areas);
  }

  bool leavesEdgesOut = false;

 private:
  const Vec3d& normal(uint32_t corner) const { return input_.normals[input_.normalIndices[input_.vertices[corner]]]; }

  // For a face of so many corners. One that no batch holds is cut between its triangles.
  void makeRoom(size_t corners) {
    constexpr size_t longestList = 0x8FFF;
    if (builder_.vertexCount() + corners + 2 > batchLimits::vertices ||
        builder_.largestList() + 3 * corners > longestList)
      builder_.closeBatch();
  }

  uint16_t vertex(uint32_t corner) { return vertex(corner, corner); }
  // At the place of one corner, with the normal of another.
  uint16_t vertex(uint32_t at, uint32_t lit) {
    const auto v = uint32_t(input_.vertices[at]), w = uint32_t(input_.vertices[lit]);
    MeshVertex result{uint32_t(input_.positionIndices[v]), uint32_t(input_.normalIndices[w])};
    if (input_.texCoords)
      result.texture = textures_({uint32_t(input_.textureIndices[v]), uint32_t(input_.textureIndices[w])});
    return builder_.vertex(result);
  }

  // Over the whole mesh texture coordinates run from 0 to 1.
  void placeTextures() {
    if (textures_.values.empty()) return;
    const Vec2d* given = input_.texCoords;
    Vec2d low = given[textures_.values[0].x], high = low;
    for (const auto& [at, lit] : textures_.values)
      for (size_t k = 0; k < 2; ++k) low[k] = std::min(low[k], given[at][k]), high[k] = std::max(high[k], given[at][k]);
    Vec2d scale;
    for (size_t k = 0; k < 2; ++k) {
      if (high[k] > 6.2 && high[k] < 6.8) low[k] = 0, high[k] = 6.2831855;  // an angle
      scale[k] = high[k] > low[k] ? 1 / (high[k] - low[k]) : 0;
    }
    const auto place = [&](uint32_t i) {
      return Vec2d{(given[i].x - low.x) * scale.x, (given[i].y - low.y) * scale.y};
    };
    for (const auto& [at, lit] : textures_.values) {
      const Vec2d a = place(at), b = place(lit);
      const bool along = std::abs(a.x - b.x) <= std::abs(a.y - b.y);
      texCoords_.push_back(along ? Vec2d{b.x, a.y} : Vec2d{a.x, b.y});
    }
  }

  const Faces& faces_;
  const FaceStrips& input_;
  Numbering<Vec2<uint32_t>> textures_;  // pairs of indices: where the vertex is, and where its normal comes from
  TriFaceBuilder builder_;
  std::pmr::vector<Vec2d> texCoords_;  // of the pairs
};

// Puts the symbology of the id in front, which it has already or takes over from the element.
void selectId(ElementRecord* head, uint32_t id) {
  const ElementRecord* record = recordOf(head, id);
  setElementSymbology(head, id, (record ? record : head)->matSymb, false);
}

TriFace* stripMeshOf(ElementRecord* record) {
  for (RDGeom* g = record->geometry; g; g = g->next)
    if (TriFace* mesh = faceStripMesh(g)) return mesh;
  return nullptr;
}

// The object stays in its place in the element's list.
void replace(ElementRecord* record, TriFace& old, TriFace* mesh, GenericPool& pool) {
  record->geometry = mesh->next;
  old.releaseArrays(pool);
  mesh->next = old.next;
  old = *mesh;
  pool.free(mesh);
}

bool isSound(const FaceStrips& input) {
  return std::ranges::all_of(input.records, [&](const StripCorner& record) {
    if (record.corner >= input.cornerCount) return false;
    const int32_t v = input.vertices[record.corner];
    return v >= 0 && input.positionIndices[v] >= 0 && input.normalIndices[v] >= 0 &&
           (!input.texCoords || input.textureIndices[v] >= 0);
  });
}

// The corners that have a place. A face that keeps no triangle goes whole, so that its neighbours end there.
std::pmr::vector<StripCorner> placedCorners(const FaceStrips& input, std::pmr::memory_resource* memory) {
  std::pmr::vector<StripCorner> placed(memory);
  placed.reserve(input.records.size());
  for (auto first = input.records.begin(), last = first; first != input.records.end(); first = last) {
    last = std::find_if(first, input.records.end(), [&](const StripCorner& c) { return c.face != first->face; });
    const size_t before = placed.size();
    std::copy_if(first, last, std::back_inserter(placed), [&](const StripCorner& c) {
      return hasPlace(input.positions[input.positionIndices[input.vertices[c.corner]]]);
    });
    const size_t left = placed.size() - before;
    if (left < 3 && left < size_t(last - first)) placed.resize(before);
  }
  return placed;
}

}  // namespace

void addFaceStrips(OpenElementState& element, const FaceStrips& given) {
  if (!isSound(given)) return;
  BuildMemory memory;
  const std::pmr::vector<StripCorner> placed = placedCorners(given, &memory);
  FaceStrips input = given;
  input.records = placed;
  const Faces faces(input, &memory);
  for (auto first = faces.faces.begin(), last = first; first != faces.faces.end(); first = last) {
    size_t corners = 0;
    for (; last != faces.faces.end() && last->id == first->id; ++last) corners += last->count;
    BuildMemory own;
    StripMesh strip(faces, corners / 2, &own);
    std::for_each(first, last, [&](const Face& face) { strip.add(face); });

    selectId(element.head, first->id);
    TriFace* old = stripMeshOf(element.head);
    TriFace* mesh = strip.finish(element);
    if (!mesh) continue;
    GenericPool& pool = element.cache->geometryPool;
    const std::span<const Vec3f> positions(mesh->positions, mesh->vertexCount),
        normals(mesh->normals, mesh->vertexCount);
    Vec3f plane;
    forEachTriangle(*mesh, [&](uint32_t a, uint32_t b, uint32_t c) {
      if (plane == Vec3f()) plane = normalized(cross(positions[b] - positions[a], positions[c] - positions[a]));
    });
    if (isFlat(positions, normals, plane)) mesh->flags |= TriFace::Flat;
    buildAdjacency(*mesh, pool, &own, {.openEdges = true, .boundaries = strip.leavesEdgesOut});
    if (old) replace(element.head, *old, mesh, pool);
    element.head->facesChanged = true;
  }
}
