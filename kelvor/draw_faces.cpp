// Draws triangles, quads, fans, strips between rings, and meshes.
#include <algorithm>
#include <cmath>
#include <span>

#include "base/point_placement.h"
#include "base/restore.h"
#include "draw/tess_lists.h"
#include "kelvor/raster/selection.h"
#include "kelvor/rdkelvor.h"

kelvor::FaceSource RDKelvor::prepareFaces() {
  const kelvor::Features f = kelvor::faceFeatures(featureWord_, texel_, multiplyPass_);
  if (f == faceFeatures_ && draw_.state.target == faceDraw_->state.target)
    draw_.setFills(*faceDraw_);
  else
    draw_.setFills(f), faceFeatures_ = f;
  faceDraw_.set(draw_);

  kelvor::FaceSource source;
  source.lighting = lit_ ? &lighting_ : nullptr;
  source.projection = seen_.projection;
  source.textured = f.texel != kelvor::Texel::None, source.vertexColours = f.colour == kelvor::Colour::Vertex;
  source.multiplyPass = multiplyPass_, source.alpha = look_.alpha;
  source.gain = float(1 << light_.doublings());
  source.halvesFlat =
      seen_.projection.perspective && lighting_.hasList() && (f.target != kelvor::Target::None || f.depthWrite);
  return source;
}

void RDKelvor::drawFaces(const kelvor::FaceList& faces) {
  kelvor::FaceSource source = prepareFaces();
  source.count = vertices_.count, source.positions = vertices_.positions, source.normals = vertices_.normals;
  source.colours = colours_, source.texCoords = vertices_.texCoords,
  source.projectiveTexCoords = vertices_.projectiveTexCoords;
  source.projected = vertices_.places().data(), source.clipCodes = vertices_.codes;
  source.constantNormal = seenNormal_;
  bands_.faces(faceDraw_, source, vertices_.number, faces);
}

void RDKelvor::drawIndexed(int corners, size_t indexCount, const uint16_t* indices) {
  guarded([&] {
    const int n = corners == 4 ? 4 : 3;
    if (countFaces_) return counts_.add(n, {vertices_.positions, vertices_.count}, {indices, indexCount});
    if (!prepareDraw()) return;
    drawFaces({n, indexCount / size_t(n), indices, nullptr});
  });
}

// Whether faces that are lit, and nothing more, can be left to other threads as they are.
bool RDKelvor::leavesFaces() {
  if (!context_ || countFaces_ || detail_ || !colourWrite_ || !isLit() || !bands_.takesWork()) return false;
  seen_.read(*context_);
  return true;
}

// Until then the corners of their box stand for their vertices. False without memory for them.
bool RDKelvor::leave(kelvor::FaceWork& work, FunctionRef<FloatBox()> boxOf) {
  const kelvor::KelvorPlacement place = kelvor::readPlacement(*context_);
  work.origin = place.origin, work.rotation = place.rotationD, work.normalMatrix = place.normals;
  work.tolerance2 = kelvor::readTolerance(*context_), work.insideView = seen_.view.insideView;
  Vec3f corners[8];
  const bool isNoted = tiles_ && (ground_ || !tiles_->allPainted());
  // Outside the scene they come after what waits where they lie.
  decideTurn(Drawn::Faces);
  const bool isPlaced = isNoted || (bands_.anyLate() && (look_.alphaMode || !turn_.isInScene()));
  if (isPlaced) {
    const FloatBox box = boxOf();
    const PointPlacement toView(place.rotationD, place.origin);
    for (size_t i = 0; i < 8; ++i) {
      corners[i] = {(i & 1 ? box.max : box.min).x, (i & 2 ? box.max : box.min).y, (i & 4 ? box.max : box.min).z};
      if (work.positions) corners[i] = toView(corners[i]);
    }
  }
  load({.count = isPlaced ? 8u : 1u, .positions = corners, .normals = corners});
  if (!prepareDraw(Solids)) return true;  // nothing of them is seen
  // Corners have colours of their own: elements that differ in nothing else are one draw.
  kelvor::KelvorDrawState& s = draw_.state;
  s.packedColour &= 0xFF000000, s.sourceTerms.r = s.sourceTerms.g = s.sourceTerms.b = 0;
  return bands_.leave(faceDraw_, work, prepareFaces());
}

void RDKelvor::drawElementFaces(const ElementFaces& f) {
  guarded([&] {
    const AtExit end([this] { unload(); });
    const int corners = f.corners == 4 ? 4 : 3;
    if (f.count && f.positions && (f.normals || f.normal) && leavesFaces() && !liesAmongLate(f.count, f.positions)) {
      kelvor::FaceWork work;
      work.faces = {corners, f.indexCount / size_t(corners), f.indices, nullptr};
      work.count = f.count, work.positions = f.positions, work.normals = f.normals, work.areStored = f.areStored;
      if (!f.normals) work.normal = kelvor::readPlacement(*context_).normals * *f.normal;
      if (leave(work, [&] { return floatBounds({f.count, f.positions}); })) return;
    }
    setConstantNormalTransformed(f.normals ? nullptr : f.normal);
    loadMeshVertices(f.count, f.positions, f.normals);
    drawIndexed(corners, f.indexCount, f.indices);
  });
}

// The box around some rings.
static FloatBox boundsOf(std::span<const Ring> rings) {
  FloatBox box{rings[0].centre, rings[0].centre};
  for (const Ring& r : rings)
    for (size_t k = 0; k < 3; ++k) {
      const float reach = std::hypot(r.a[k], r.b[k]) * 1.00001f;
      box.min[k] = std::min(box.min[k], r.centre[k] - reach), box.max[k] = std::max(box.max[k], r.centre[k] + reach);
    }
  return box;
}

template <class Solid>
void RDKelvor::makeSolid(const Solid& solid, std::span<const Ring> rings, const Solid* kelvor::FaceWork::*kind) {
  guarded([&] {
    if (!context_) return;
    const AtExit end([this] { unload(); });
    if (solid.normals && leavesFaces()) {
      kelvor::FaceWork work;
      work.*kind = &solid;
      if (leave(work, [&] { return boundsOf(rings); })) return;
    }
    solids_.make(solid, kelvor::readTolerance(*context_), [&](const kelvor::SolidFaces::Part& part) {
      setConstantNormal(part.normal);
      load({.count = part.count, .positions = part.positions, .normals = part.normals});
      if (prepareDraw(kelvor::Solids)) drawFaces(part.faces);
    });
  });
}

void RDKelvor::drawSolid(const ConeSet& cone) { makeSolid(cone, cone.rings, &kelvor::FaceWork::cone); }
void RDKelvor::drawSolid(const RingStack& stack) {
  if (!stack.rings.empty()) makeSolid(stack, stack.rings, &kelvor::FaceWork::rings);
}

void RDKelvor::drawMesh(uint32_t flags, const TessLists& lists) {
  guarded([&] {
    if (!loadLists(lists)) return;
    if (lists.segmentCount) {
      const Restore unlit(look_.light, Look::Light::None);
      if (!prepareDraw()) return;
      layOut(flags), prepareLines(colours_);
      forEachNode(lists.segments, lists.segmentCount,
                  [&](const TessSegment& s) { lines_.pair(s.vertex[0]->sequence, s.vertex[1]->sequence); });
    }
    if ((!lists.triangles && !lists.quads) || !prepareDraw()) return;
    const auto draw = [&](const auto& list, size_t count) {
      int corners = 0;
      faceVertices_.clear();
      forEachNode(list, count, [&](const auto& node) {
        corners = int(std::size(node.vertex));
        for (const TessVertex* v : node.vertex) faceVertices_.push_back(v->sequence);
      });
      if (corners) drawFaces({corners, faceVertices_.size() / size_t(corners), nullptr, faceVertices_.data()});
    };
    draw(lists.triangles, lists.triangleCount), draw(lists.quads, lists.quadCount);
  });
}
