#include "geometry/meshes/tri_face.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <optional>
#include <ranges>
#include <span>
#include <utility>
#include <vector>

#include "base/restore.h"
#include "base/settle.h"
#include "display/display_context.h"
#include "displaylist/cache.h"
#include "displaylist/generic_pool.h"
#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"
#include "fx/texcoords/texcoord_drivers.h"
#include "geometry/meshes/adjacency.h"
#include "geometry/meshes/face_textures.h"
#include "geometry/meshes/mesh_triangles.h"
#include "geometry/meshes/shared_edges.h"
#include "geometry/meshes/stretched_mesh.h"
#include "geometry/surfaces/surface_pass.h"
#include "paint/ranges.h"
#include "resources/texture.h"

namespace {

SurfaceParts decide(RDDrawContext& context, uint32_t flags) {
  const PassSwitches pass = context.pass;
  const bool wireframe = context.renderState->wireframeDisplay;
  if (wireframe && flags & TriFace::WireMode) {
    SurfaceParts p;
    const bool fillsHidden = context.element && context.element->flags & ElementFlag::NoHiddenEdges;
    if (pass.visibleEdges || fillsHidden) p.edges = context.passNow(pass.outline);
    p.faces = !fillsHidden && !(context.fx->wanted().places && context.fillHidden) && context.passNow(pass.fill);
    if (context.solidOnly())
      p = {.faces = true};
    else if (p.edges && p.faces)
      p.edges = context.passNow(pass.filledOutline);
    return p;
  }
  if (wireframe && flags & TriFace::FillsInWireframe) return {.faces = context.passNow(pass.fill) != 0};
  SurfaceParts p = surfacePass(context);
  if (flags & (TriFace::FillsInWireframe | TriFace::NoHiddenEdgePass)) p.hiddenEdges = false;
  return p;
}

// What triangles tell of the length of a texture unit: its mean and deviation count.
struct TexelLengths {
  double sum[2] = {}, squares[2] = {};
  size_t n = 0;

  void add(const TriFace& mesh, const Mat3f& placed) {
    const Vec3f* const at = mesh.positions;
    const Vec2f* const uvs = mesh.texCoords->at;
    const Vec2f unit = mesh.flags & TriFace::TextureRange ? mesh.texCoords->scale : Vec2f{1, 1};
    const auto side = [&](uint32_t a, uint32_t b) {
      const Vec2f d = uvs[a] - uvs[b];
      return Vec2f{d.x * unit.x, d.y * unit.y};
    };
    forEachTriangle(mesh, [&](uint32_t a, uint32_t b, uint32_t c) {
      const Vec2f ab = side(a, b), bc = side(b, c);
      const float det = cross(ab, bc);
      if (!(std::abs(det) > 1e-12f)) return;
      const Vec3f p = at[a] - at[b], q = at[b] - at[c];
      const Vec3f along[] = {placed * (p * bc.y - q * ab.y), placed * (q * ab.x - p * bc.x)};
      for (size_t k = 0; k < 2; ++k) {
        const float scale = length(along[k]) / std::abs(det);
        sum[k] += scale, squares[k] += double(scale) * scale;
      }
      ++n;
    });
  }
  Vec2f typical() const {
    Vec2f result{1, 1};
    for (size_t k = 0; k < 2 && n; ++k) {
      const double mean = sum[k] / double(n);
      result[k] = float(mean + std::sqrt(std::abs(squares[k] / double(n) - mean * mean)));
    }
    return result;
  }
};

// By more than rounding.
bool differ(const Mat3f& a, const Mat3f& b) {
  float most = 0;
  for (size_t i = 0; i < 3; ++i)
    for (size_t k = 0; k < 3; ++k) most = std::max(most, std::abs(a[i][k] - b[i][k]));
  return most > 1e-5f;
}

}  // namespace

void TriFace::draw(RDDrawContext& context) {
  if (flags & FaceStrips && context.element) shareEdges(*context.element->handle());
  if (groupCount == 0 || (box && isPartBeside(box[0], box[1], context))) return;
  RDFX& fx = *context.fx;
  DisplayContext& display = *context.displayContext;
  const bool clipped = display.clipPathMode(), wireframe = context.renderState->wireframeDisplay;
  std::vector<TriFaceGroup> own;  // with the edges that its neighbours draw otherwise
  if (context.partAlone && flags & SomeDisabled) {
    own.assign(groups, groups + ownedGroupCount);
    for (TriFaceGroup& group : own) group.kind &= uint16_t(~TriFaceGroup::Disabled);
  }
  const std::span<const TriFaceGroup> shown = own.empty() ? std::span(groups, groupCount) : std::span(own);
  const uint32_t meshFlags = MeshView::Stored | (flags & Flat ? uint32_t(MeshView::Flat) : 0) |
                             (flags & SomeDisabled && own.empty() ? uint32_t(MeshView::MarkedPairs) : 0) |
                             (flags & NoTexPlanes ? uint32_t(MeshView::Curved) : 0);

  TextureLengths lengths(fx);
  const auto draw = [&](bool edges, bool faces, const Vec3f* meshNormals, const Vec3f* meshColours,
                        const Vec2f* uvs = nullptr) {
    MeshView mesh{edges,       faces,       shown.size(), shown.data(), positions,
                  meshNormals, meshColours, uvs,          meshFlags,    adjacency};
    std::optional<DrawMemory> memory;
    size_t count = vertexCount;
    // Over meshes in colours of their own a texture runs on, by the x and y of the element. A gradient has an end.
    const auto runsOn = [&] { return !meshNormals && context.fillTexture->kind != TextureKind::Gradient; };
    if (faces && !uvs && !texture && asksForTexCoords(context) && !runsOn())
      mesh = withTexCoords(context, *this, mesh, count, *memory.emplace(context.drawMemory));
    if (!clipped) return fx.mesh(mesh);
    display.loadMeshVertices(count, mesh.positions, mesh.normals, mesh.colours, mesh.texCoords);
    display.drawPolygons(edges, faces, mesh.groupCount, mesh.groups, meshFlags & MeshView::Curved);
  };

  if (fx.wanted().triangles) {
    fx.setTransformPoints(true);
    return draw(true, true, nullptr, nullptr);
  }
  if (context.shadowPass != ShadowPass::Volume)  // shadows need no normals
    if (TriFace& seen = asPlaced(*this, context.placement); &seen != this) return seen.draw(context);
  const Role role = colours && !normals ? Role::ColouredMesh : Role::Area;  // lit ones have that of surfaces
  const Restore fill(context.pass.fill, passOfFill(context, role, texture));
  const SurfaceParts p = decide(context, flags);
  if (!p.edges && !p.faces && !(p.hiddenEdges && !(wireframe && flags & Flat))) return;

  if (p.edges || p.hiddenEdges || p.cutEdges || context.shadowPass == ShadowPass::Volume) gatherEdges();

  const auto switchEdges = [&](bool on) {
    if (wireframe)
      fx.setMeshFlag(on);
    else if (p.edges)
      fx.setOutlineMode(on);
  };
  const AtExit edgesOff([&] { switchEdges(false); });
  switchEdges(true);
  fx.setTransformPoints(true);
  if (!p.needsFaces()) return draw(true, false, nullptr, colours);

  const bool unusual = p.hiddenEdges || p.cutEdges;
  const AtExit shadingOff([&] {
    if (unusual) fx.setShadingParams(false, true);
  });
  if (unusual) fx.setShadingParams(p.hiddenEdges, p.faces);
  const AtExit textureOff([&] {
    if (texture || colours) fx.setTexture(nullptr);
  });
  const Vec2f* uvs = texCoordsFor(context);
  if (texture || colours) fx.setTexture(texture, role);
  if (!texture && uvs) {
    const Vec2f length = context.hasWorldSizeTexture() ? lengthInView(context.placement) : Vec2f{1, 1};
    lengths.set(length, uvs == texCoords->at ? texCoords->start : Vec2d());
  }
  draw(p.edges, true, normals, colours, uvs);
}

// Without memory it is tried again the next time.
void TriFace::gatherEdges() {
  if (!(flags & EdgesLater)) return;
  try {
    BuildMemory memory;
    buildAdjacency(*this, home->geometryPool, &memory, {.openEdges = !(flags & NoHiddenEdgePass)});
    flags &= ~uint32_t(EdgesLater);
  } catch (const std::bad_alloc&) {}
}

void TriFace::releaseStorage(GenericPool& pool) {
  releaseArrays(pool);
  pool.free(this);
}

void TriFace::releaseArrays(GenericPool& pool) {
  settleVertices();  // draws may wait for them
  releaseStretched(*this);
  pool.free(positions);
  if (vertexCount <= smallMesh) pool.freeAlike(normals);
  if (groupCount) pool.free(groups[0].indices);
  pool.free(groups);
  pool.free(adjacency);
  if (texCoords) pool.free(texCoords->whole);
  pool.free(texCoords);
}

const Vec2f* TriFace::texCoordsFor(const RDDrawContext& context) {
  if (!texCoords) return nullptr;
  MeshTexCoords& own = *texCoords;
  if (!context.hasWorldSizeTexture() || !(flags & TextureRange)) return own.at;
  if (!own.whole) {
    own.whole = home->geometryPool.array<Vec2f>(vertexCount);
    for (uint32_t i = 0; i < vertexCount; ++i) {
      const Vec2f d = own.at[i] - own.offset;
      own.whole[i] = {d.x * own.scale.x, d.y * own.scale.y};
    }
  }
  return own.whole;
}

Vec2f TriFace::lengthInView(const Placement& placement) const {
  const bool stretches = !placement.orthonormal;
  const float size = stretches ? std::sqrt(placement.meanScale2) : placement.maxScale;
  Mat3f placed;
  for (size_t i = 0; stretches && i < 3; ++i) placed[i] = placement.rotation[i] * (1 / size);
  const Mat3f stretch = transposed(placed) * placed;
  const MeshTexCoords::Measured& known = texCoords->measured[stretches];
  if (differ(known.stretch, stretch)) {
    TexelLengths lengths;
    forEachPiece([&](const TriFace& piece) { lengths.add(piece, placed); });
    forEachPiece([&](const TriFace& piece) { piece.texCoords->measured[stretches] = {stretch, lengths.typical()}; });
  }
  return known.unit * size;
}

template <class Visit>
void TriFace::forEachPiece(Visit visit) const {
  const TriFace* piece = this;
  do visit(*piece);
  while ((piece = piece->texCoords->next) && piece != this);
}

void TriFace::shareTexture(std::span<TriFace* const> pieces) {
  if (pieces.size() < 2) return;
  if (std::ranges::any_of(pieces, [](const TriFace* piece) {
        return areCurved({piece->groups, piece->groupCount}, piece->normals);
      }))
    for (TriFace* const piece : pieces) piece->flags |= NoTexPlanes;
  if (!pieces.front()->texCoords) return;
  Vec2d low{HUGE_VAL, HUGE_VAL}, high = -low;
  for (const TriFace* const piece : pieces) {
    const MeshTexCoords& own = *piece->texCoords;
    for (size_t k = 0; k < 2; ++k) {
      const double from = own.start[k] + own.offset[k];
      low[k] = std::min(low[k], from);
      high[k] = std::max(high[k], own.scale[k] > 0 ? from + 1 / double(own.scale[k]) : from);
    }
  }
  const TriFace* next = pieces.front();
  for (TriFace* const piece : std::views::reverse(pieces)) {
    MeshTexCoords& own = *piece->texCoords;
    own.next = std::exchange(next, piece);
    for (size_t k = 0; k < 2; ++k) {
      const double size = high[k] - low[k];
      own.offset[k] = float(low[k] - own.start[k]), own.scale[k] = size > 0 ? float(1 / size) : 0;
    }
  }
}
