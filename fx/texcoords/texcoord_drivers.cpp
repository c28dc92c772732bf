#include "fx/texcoords/texcoord_drivers.h"

#include "base/batch_limits.h"
#include "draw/draw_context.h"
#include "resources/material.h"

namespace {

constexpr Vec3f upward{0, 0, 1};

bool hasJumps(const TextureMappingState& state, bool hasNormals) {
  return state.kind & MappingKind::SeamMask || (state.kind & MappingKind::Box && hasNormals);
}

// Calls visit(corners) for each whole face whose vertices exist.
template <size_t N, class Visit>
void forEachFaceOf(const FaceSet& set, Visit visit) {
  for (size_t k = 0; k + N <= set.indexCount; k += N) {
    uint32_t corners[N];
    std::copy_n(set.indices + k, N, corners);
    if (std::all_of(corners, corners + N, [&](uint32_t i) { return i < set.vertexCount; })) visit(corners);
  }
}

// Whether the normals of each face agree.
template <size_t N>
bool isFaceted(const FaceSet& set) {
  bool faceted = true;
  forEachFaceOf<N>(set, [&](const uint32_t(&i)[N]) {
    for (size_t k = 1; k < N; ++k) faceted &= dot(set.normals[i[0]], set.normals[i[k]]) >= 0.99996f;
  });
  return faceted;
}

bool isCurved(const FaceSet& set) {
  return set.normals && !(set.kind == FaceKind::Quads ? isFaceted<4>(set) : isFaceted<3>(set));
}

bool wantsFacePlanes(const RDDrawContext& context) {
  return context.textureMapping && context.textureMapping->kind & MappingKind::FacePlane;
}

SplitCorner cornerOf(const FaceSet& set, uint32_t i) {
  return {set.positions[i], set.normals ? set.normals[i] : Vec3f{}, set.colours ? set.colours[i] : Vec3f{}};
}

// A quad is drawn as two triangles, and cut as them.
template <size_t N, class Visit>
void forEachTriangle(const SplitCorner (&corners)[N], Visit visit) {
  for (size_t k = 2; k < N; ++k) {
    SplitCorner triangle[] = {corners[0], corners[k - 1], corners[k]};
    visit(triangle);
  }
}

}  // namespace

bool areCurved(std::span<const TriFaceGroup> groups, const Vec3f* normals) {
  return std::ranges::any_of(groups, [&](const TriFaceGroup& group) {
    return group.isFaces() && isCurved({.kind = FaceKind(group.kind),
                                        .indexCount = group.count,
                                        .indices = group.indices,
                                        .vertexCount = group.vertexCount(),
                                        .normals = group.part(normals)});
  });
}

bool curvesTexture(const RDDrawContext& context, std::span<const TriFaceGroup> groups, const Vec3f* normals) {
  return wantsFacePlanes(context) && areCurved(groups, normals);
}

void TexCoordDrivers::makeRoom(size_t corners, const Pieces& pieces) {
  const size_t count = out_.positions.size();
  if (count == 0 || count + corners <= batchLimits::vertices) return;
  for (; order_.size() < count;) order_.push_back(uint16_t(order_.size()));
  FaceSet set = pieces.looks;
  set.kind = FaceKind::Triangles;
  set.indexCount = set.vertexCount = count;
  set.indices = order_.data();
  set.positions = out_.positions.data();
  if (set.normals) set.normals = out_.normals.data();
  if (set.colours) set.colours = out_.colours.data();
  set.texData = out_.texCoords.data();
  pieces.draw(set);
  out_.clear();
}

template <size_t N>
void TexCoordDrivers::mapFlatFaces(const TextureMappingState& state, const FaceSet& set, const Pieces& pieces) {
  forEachFaceOf<N>(set, [&](const uint32_t(&vertices)[N]) {
    SplitCorner corners[N];
    for (size_t k = 0; k < N; ++k) corners[k] = cornerOf(set, vertices[k]);
    const Vec3f from = corners[0].position,
                normal = normalized(cross(corners[1].position - from, corners[N - 1].position - from));
    for (SplitCorner& corner : corners) {
      corner.normal = normal;
      if (state.kind >= MappingKind::Planar)
        corner.solid = solidVertex(state, corner.position, normal);
      else
        corner.texCoord = mapOnFace(state, corner.position, normal);
    }
    makeRoom((N - 2) * mostSplitCorners, pieces);
    forEachTriangle(corners, [&](const SplitCorner(&triangle)[3]) {
      if (state.kind >= MappingKind::Planar) return mapTriangleTexCoords(out_, state, triangle);
      for (const SplitCorner& corner : triangle) out_.add(corner);
    });
  });
}

template <size_t N, class CornerAt>
bool TexCoordDrivers::split(const TextureMappingState& state, const uint32_t (&vertices)[N], CornerAt cornerAt,
                            const Pieces& pieces) {
  const SolidVertex* solid[N];
  for (size_t k = 0; k < N; ++k) solid[k] = &solid_[vertices[k]];
  if (isWhole(state, solid, N)) return false;
  SplitCorner corners[N];
  for (size_t k = 0; k < N; ++k) {
    corners[k] = cornerAt(vertices[k]);
    corners[k].solid = *solid[k];
  }
  makeRoom((N - 2) * mostSplitCorners, pieces);
  forEachTriangle(corners, [&](const SplitCorner(&triangle)[3]) { mapTriangleTexCoords(out_, state, triangle); });
  return true;
}

template <size_t N>
void TexCoordDrivers::splitFaces(const TextureMappingState& state, const FaceSet& set, const Pieces& pieces) {
  wholeFaces_.clear();
  forEachFaceOf<N>(set, [&](const uint32_t(&vertices)[N]) {
    if (!split(
            state, vertices, [&](uint32_t i) { return cornerOf(set, i); }, pieces))
      wholeFaces_.insert(wholeFaces_.end(), vertices, vertices + N);
  });
  makeRoom(batchLimits::vertices, pieces);
  FaceSet whole = set;
  whole.indices = wholeFaces_.data();
  whole.indexCount = wholeFaces_.size();
  if (!wholeFaces_.empty()) pieces.draw(whole);
}

void TexCoordDrivers::prepareMeshTexCoords(const MappedDraw& draw, const FaceSet& set, DrawFaces drawFaces) {
  if (!set.positions || !set.indices) return;
  const bool quads = set.kind == FaceKind::Quads;
  const auto* own = set.texKind == TexKind::Coordinates ? static_cast<const Vec2f*>(set.texData) : nullptr;
  MappingInput input{draw.objectTransform, draw.span, false, own != nullptr};
  if (set.texKind == TexKind::Mapping) input.plane = static_cast<const TexturePlaneRecord*>(set.texData);
  input.smooth = set.isCurved || (wantsFacePlanes(draw.context) && isCurved(set));
  if (!set.normals) input.normal = set.constantNormal;
  input.normalsOut = draw.normalsOut;
  TextureMappingState state;
  setupTextureMapping(state, draw.context, input);

  out_.clear();
  FaceSet mapped = set;
  mapped.texKind = TexKind::Coordinates;
  const Pieces pieces{mapped, drawFaces};
  // Where the mapping follows the faces, those without normals have the ones of their planes.
  if (!set.normals && !set.constantNormal &&
      state.kind & (MappingKind::FacePlane | MappingKind::Box | MappingKind::CappedCylindrical)) {
    quads ? mapFlatFaces<4>(state, set, pieces) : mapFlatFaces<3>(state, set, pieces);
    return makeRoom(batchLimits::vertices, pieces);
  }

  const Vec3f& constantNormal = set.constantNormal ? *set.constantNormal : upward;
  const auto normalOf = [&](size_t i) -> const Vec3f& { return set.normals ? set.normals[i] : constantNormal; };
  texCoords_.resize(set.vertexCount);
  mapped.texData = texCoords_.data();
  if (!hasJumps(state, set.normals)) {
    for (size_t i = 0; i < set.vertexCount; ++i)
      texCoords_[i] = mapVertexTexCoord(state, set.positions[i], normalOf(i), own ? own + i : nullptr);
    return drawFaces(mapped);
  }
  solid_.resize(set.vertexCount);
  for (size_t i = 0; i < set.vertexCount; ++i) {
    solid_[i] = solidVertex(state, set.positions[i], normalOf(i));
    texCoords_[i] = mapSolidTexCoord(state, solid_[i]);
  }
  quads ? splitFaces<4>(state, mapped, pieces) : splitFaces<3>(state, mapped, pieces);
}

template <size_t N>
const TessNode<N>* TexCoordDrivers::keepWhole(const TextureMappingState& state, const TessNode<N>* list, size_t& count,
                                              std::vector<TessNode<N>>& whole, const Pieces& pieces) {
  whole.clear();
  const bool jumps = hasJumps(state, true);
  const auto cornerAt = [&](uint32_t i) { return SplitCorner{vertices_[i].position, vertices_[i].normal}; };
  forEachNode(list, count, [&](const TessNode<N>& face) {
    uint32_t vertices[N];
    for (size_t k = 0; k < N; ++k) vertices[k] = face.vertex[k]->sequence;
    if (std::any_of(vertices, vertices + N, [&](uint32_t i) { return i >= vertices_.size(); })) return;
    if (jumps && split(state, vertices, cornerAt, pieces)) return;
    TessNode<N>& kept = whole.emplace_back();
    for (size_t k = 0; k < N; ++k) kept.vertex[k] = &vertices_[vertices[k]];
  });
  count = whole.size();
  for (size_t i = 1; i < count; ++i) whole[i - 1].next = &whole[i];
  return count ? whole.data() : nullptr;
}

void TexCoordDrivers::prepareTessellationTexCoords(const MappedDraw& draw, const TessLists& lists, DrawFaces drawFaces,
                                                   DrawLists drawLists) {
  TextureMappingState state;
  MappingInput input{draw.objectTransform, draw.span, true, true};
  input.normalsOut = draw.normalsOut;
  setupTextureMapping(state, draw.context, input);
  TessLists mapped = lists;
  mapped.segments = nullptr;
  mapped.segmentCount = 0;

  // A vertex is mapped once, in a copy: the next draw may map it another way.
  vertices_.assign(lists.vertexCount, {});
  solid_.assign(lists.vertexCount, {});
  isMapped_.assign(lists.vertexCount, false);
  forEachVertex(mapped, [&](const TessVertex& given) {
    if (given.sequence >= lists.vertexCount || isMapped_[given.sequence]) return;
    isMapped_[given.sequence] = true;
    TessVertex& vertex = vertices_[given.sequence] = given;
    Vec2f uv{given.u, given.v};
    if (state.kind >= MappingKind::Planar) {
      SolidVertex& solid = solid_[given.sequence] = solidVertex(state, given.position, given.normal);
      uv = mapSolidTexCoord(state, solid);
    } else {
      uv = mapVertexTexCoord(state, given.position, given.normal, &uv);
    }
    vertex.u = uv.x, vertex.v = uv.y;
  });

  out_.clear();
  FaceSet looks;
  looks.normals = &upward;  // the pieces bring theirs
  looks.texKind = TexKind::Coordinates;
  const Pieces pieces{looks, drawFaces};
  mapped.triangles = keepWhole(state, lists.triangles, mapped.triangleCount, triangles_, pieces);
  mapped.quads = keepWhole(state, lists.quads, mapped.quadCount, quads_, pieces);
  makeRoom(batchLimits::vertices, pieces);
  if (mapped.triangles || mapped.quads) drawLists(mapped);
}
