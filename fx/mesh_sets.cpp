#include "fx/mesh_sets.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "fx/edge_frame.h"
#include "fx/effects.h"
#include "resources/texture.h"

namespace {

// A vertex of a face as it lies in the depth buffer below the edges: away from the eye, further the steeper the face.
// `cosine2` is that between them, squared; `unit` is a length, in a perspective view a negative one for each unit of
// depth.
Vec3f pushAway(const Vec3f& position, float cosine2, float unit) {
  const bool perspective = unit < 0;
  const Vec3f toEye = perspective ? normalized(-position) : Vec3f{0, 0, 1};
  const float slope = cosine2 < 0.00039984f ? 125
                      : cosine2 > 0.9975f   ? 0.05f
                                            : 2.5f * std::sqrt((1 - cosine2) / cosine2);
  return position - toEye * (slope * (perspective ? std::max(position.z * unit, 0.0f) : unit));
}

// At each vertex how far it turns to the eye: the faces of a mesh that meet there can differ much, and what lies behind
// the flattest one must not show.
void findCosines(const MeshSet& set, bool perspective, std::vector<float>& cosines2) {
  const Vec3f* p = set.points;
  const auto cosine2 = [&](const Vec3f& normal, const Vec3f& at) {
    if (!perspective) return normal.z * normal.z;
    const float distance = dot(normal, at);
    return distance * distance / (dot(at, at) + FLT_MIN);
  };
  cosines2.assign(set.vertexCount, 0);
  if (set.smooth && set.normals) {
    for (size_t i = 0; i < set.vertexCount; ++i) cosines2[i] = cosine2(set.normals[i], p[i]);
    return;
  }
  const auto add = [&](size_t a, size_t b, size_t c) {
    const Vec3f normal = normalized(cross(p[b] - p[a], p[c] - p[a]));
    for (const size_t vertex : {a, b, c}) cosines2[vertex] = std::max(cosines2[vertex], cosine2(normal, p[vertex]));
  };
  set.forEachFace([&](const size_t* v, size_t corners) {
    add(v[0], v[1], v[2]);
    if (corners == 4) add(v[2], v[3], v[0]);
  });
}

// Whether the faces of a closed set turn counterclockwise as seen from outside.
bool looksOut(const MeshSet& set) {
  double volume = 0;
  set.forEachFace([&](const size_t* v, size_t corners) {
    const Vec3d origin = to<double>(set.points[0]), a = to<double>(set.points[v[0]]) - origin;
    for (size_t i = 2; i < corners; ++i)
      volume += dot(a, cross(to<double>(set.points[v[i - 1]]) - origin, to<double>(set.points[v[i]]) - origin));
  });
  return volume >= 0;
}

// Whether all faces that are seen are seen from outside: the eye is not within the set, nor does the near plane cut it
// open.
bool isSolid(const MeshSet& set, const RDRenderState& view) {
  return set.closed &&
         std::all_of(set.points, set.points + set.vertexCount, [&](const Vec3f& p) { return p.z < -view.def.near; });
}

// Whether the surface turns away from the eye at an edge of a single face.
bool isSeenEdgeOn(const MeshSet& set, size_t a, size_t b, bool perspective) {
  const Vec3f &p = set.points[a], toEye = perspective ? normalized(-p) : Vec3f{0, 0, 1},
              across = normalized(cross(toEye, p - set.points[b]));
  return set.normals && std::fabs(dot(set.normals[a], across)) >= 0.975f &&
         std::fabs(dot(set.normals[b], across)) >= 0.975f;
}

EndColours coloursOf(const MeshSet& set, size_t a, size_t b) {
  return set.colours ? EndColours{&set.colours[a], &set.colours[b]} : EndColours{};
}

}  // namespace

void RDFXImp::drawMeshSet(const MeshSet& set, bool edges, bool faces) {
  if (castsShadows()) {
    if (faces && options.fillFaces) shadows_.mesh(set);
    return;
  }
  const bool extracts = options.extractEdges;
  // Where edges are drawn as silhouettes, the mesh's own edges are among them.
  const bool finds = set.normals && (extracts || (silhouetteMode() && edges));
  if (faces && options.fillFaces && (edges || finds) && paints() && !blendPass() && !silhouetteMode() &&
      helper_.pass() == 0)
    return drawFramed(set, edges, finds);

  if (finds) {
    if (set.adjacency)
      collectFromTables(set, edges, true);
    else
      findSilhouettes(set, edges && silhouetteMode());
    options.extractEdges = false;
  }
  if (faces && (options.fillFaces || options.extractEdges)) set.drawFaces(nullptr);
  {
    const bool outlines = faces && paints() && (blendPass() || (!wireframe() && extracts && !options.fillFaces));
    const Restore keep(options.outlineMode);
    options.outlineMode |= outlines;
    // Without normals, as before a fill that comes later, nothing was found: then the edges are drawn by themselves.
    if (edges && !(finds && (set.adjacency || silhouetteMode()))) {
      if (drawsEdges() && !silhouetteMode() && helper_.pass() == 0)
        collectEdges(set);
      else
        set.drawEdges();
    }
    helper_.flushSilhouetteEdges();
  }
  if (paints() && edges && view().edge.hiddenWidth && (blendPass() || !faces || !options.fillFaces))
    helper_.flushHiddenEdges();
}

void RDFXImp::drawFramed(const MeshSet& set, bool edges, bool silhouettes) {
  const Restore keep(options);
  const AtExit end([&] {
    setEdgePass(0);
    helper_.dropSilhouetteEdges();
  });
  options.extractEdges = false;
  for (const FrameStep step : frameSteps) {
    switch (step) {
      case FrameStep::CollectEdges: {
        const Restore moves(options.edgesOverFaces, true);
        if (set.adjacency) {
          collectFromTables(set, edges, silhouettes);
          break;
        }
        if (silhouettes) findSilhouettes(set, false);
        if (edges) collectEdges(set);
        break;
      }
      case FrameStep::PushedFaces:
        // What can be seen through stays out of the depth buffer.
        if (set.flat || !isOpaque()) break;
        if (set.adjacency && outward_ != 0 && context_->passKind == PassKind::None) dropFacesBehind(set);
        drawPushedFaces(set);
        break;
      case FrameStep::FirstPass:
        setEdgePass(1);
        break;
      case FrameStep::KeepEdges:
        helper_.flushSilhouetteEdges(true);
        break;
      case FrameStep::Faces:
        set.drawFaces(nullptr);
        break;
      case FrameStep::SecondPass:
        setEdgePass(2);
        break;
      case FrameStep::LastEdges:
        helper_.flushSilhouetteEdges();
        break;
    }
  }
}

// Whether the next faces cover what lies behind them.
bool RDFXImp::isOpaque() {
  selectDrawState(false, false);
  const TextureRecord* texture = options.texture ? options.texture : context_->boundTexture;
  return context_->glib->depthWriteFlag && !context_->blending && !(texture && texture->alphaMode);
}

// The far side of a solid shows nowhere. Faces that are seen edge-on stay.
void RDFXImp::dropFacesBehind(const MeshSet& set) {
  const float least = -0.0004f * (view().def.perspective ? view().def.far : 1);
  size_t count = 0;
  for (const TriFaceGroup& group : *set.groups) count += group.isFaces() ? group.count : 0;
  frontGroups_.clear();
  frontIndices_.resize(count);
  uint16_t* out = frontIndices_.data();
  const float* facing = facings_.data();
  for (TriFaceGroup group : *set.groups) {
    if (!group.isFaces()) continue;
    uint16_t* const first = out;
    const size_t corners = group.kind, triangles = corners - 2;
    for (size_t i = 0; i + corners <= group.count; i += corners, facing += triangles)
      if (std::max(facing[0] * outward_, facing[triangles - 1] * outward_) > least)
        out = std::copy_n(group.indices + i, corners, out);
    group.indices = first, group.count = uint16_t(out - first);
    if (group.count) frontGroups_.push_back(group);
  }
  *set.groups = frontGroups_;
}

void RDFXImp::drawPushedFaces(const MeshSet& set) {
  findCosines(set, view().def.perspective, pushedCosines_);
  const float unit = helper_.edgeWidth();
  pushedPoints_.resize(set.vertexCount);
  for (size_t i = 0; i < set.vertexCount; ++i) pushedPoints_[i] = pushAway(set.points[i], pushedCosines_[i], unit);
  RDGlib& glib = *context_->glib;
  glib.beginNoColorPass(1);
  const AtExit end([&] {
    glib.endNoColorPass(1);
    context_->currentState = 0;  // blending went with the pass
  });
  set.drawFaces(pushedPoints_.data());
}

void RDFXImp::drawBareFaces(const TriFaceGroup& group, const Vec3f* positions) {
  sink_->faces({.kind = FaceKind(group.kind),
                .indexCount = group.count,
                .indices = group.indices,
                .vertexCount = group.vertexCount(),
                .positions = group.part(positions)});
}

void RDFXImp::findSilhouettes(const MeshSet& set, bool edges) {
  size_t corners = 0;
  if (edges) set.forEachFace([&](const size_t*, size_t n) { corners += n; });
  helper_.findSilhouettes(edges ? corners / 2 + 1 : 0, [&](SilhouetteFinder& finder) {
    finder.smooth = set.smooth;
    finder.mostOff = view().pixelTol[view().def.perspective ? 3 : 1] / 4;  // a quarter of a pixel
    const auto corner = [&](size_t vertex) {
      return FaceCorner{&set.points[vertex], set.normals ? &set.normals[vertex] : nullptr};
    };
    set.forEachFace([&](const size_t* v, size_t n) {
      if (n == 3)
        finder.triangle(corner(v[0]), corner(v[1]), corner(v[2]));
      else
        finder.quad(corner(v[0]), corner(v[1]), corner(v[2]), corner(v[3]));
    });
    if (edges)
      set.forEachEdge([&](size_t a, size_t b) { finder.pair(set.points[a], set.points[b], coloursOf(set, a, b)); });
  });
}

void RDFXImp::addEdge(const MeshSet& set, size_t a, size_t b, bool seen, const EdgePushInfo& info) {
  if (seen)
    helper_.addSilhouetteEdge(set.points[a], set.points[b], coloursOf(set, a, b), info);
  else if (paints() && view().edge.hiddenWidth)
    helper_.addHiddenEdge(set.points[a], set.points[b], coloursOf(set, a, b), false);
}

// How far each face of a mesh turns to the eye, by its number in the tables.
void RDFXImp::findFacings(const MeshSet& set) {
  const Vec3f* p = set.points;
  const auto add = [&](size_t a, size_t b, size_t c) {
    facings_.push_back(faceFacing(p[a], p[b], p[c], view().def.perspective).value_or(0));
  };
  facings_.clear();
  set.forEachFace([&](const size_t* v, size_t corners) {
    add(v[0], v[1], v[2]);
    if (corners == 4) add(v[2], v[3], v[0]);
  });
  outward_ = !isSolid(set, view()) ? 0 : looksOut(set) ? 1 : -1;
}

// The mesh's own edges, and those between its smooth faces that are silhouettes now.
void RDFXImp::collectFromTables(const MeshSet& set, bool edges, bool silhouettes) {
  const TriFaceAdjacency& tables = *set.adjacency;
  const bool perspective = view().def.perspective, moved = movesEdges();
  const bool showsHidden = paints() && view().edge.hiddenWidth;
  const Vec3f* p = set.points;
  findFacings(set);
  const auto add = [&](const MeshEdge& edge, bool always) {
    const size_t a = edge.firstVertex, b = edge.secondVertex;
    const bool first = edge.firstFace != MeshEdge::None, second = edge.secondFace != MeshEdge::None;
    const float f = first ? facings_[edge.firstFace] : 0, g = second ? facings_[edge.secondFace] : 0;
    const bool contour = first && second && isSilhouette(f, g);
    if (!always && !(second ? contour : isSeenEdgeOn(set, a, b, perspective))) return;
    const bool seen = outward_ == 0 || f * outward_ > 0 || g * outward_ > 0;
    if (!seen && !showsHidden) return;
    EdgePushInfo info;
    if (!first) info.inclination = -1;
    if (moved && first) info.inclination = faceInclination(p[a], p[b], p[edge.firstOpposite], perspective);
    if (moved && second) {
      if (contour && set.normals)
        info =
            orientedNormals(p[a], p[b], p[edge.firstOpposite], p[edge.secondOpposite], set.normals[a], set.normals[b]);
      info.inclination = std::min(faceInclination(p[a], p[b], p[edge.firstOpposite], perspective),
                                  faceInclination(p[b], p[a], p[edge.secondOpposite], perspective));
    }
    addEdge(set, a, b, seen, info);
  };
  if (edges)
    for (const auto& table : {tables.plainEdges, tables.silhouetteEdges})
      for (const MeshEdge& edge : table)
        if (!set.skipsSeams || edge.secondOpposite != MeshEdge::Seam) add(edge, true);
  if (silhouettes)
    for (const MeshEdge& edge : tables.openEdges) add(edge, false);
}

// The edges of the set itself, moved out of their faces.
void RDFXImp::collectEdges(const MeshSet& set) {
  drawnEdges_.begin(set.vertexCount, set.points);
  set.forEachEdge([&](size_t a, size_t b) { drawnEdges_.add(a, b); });
  set.forEachFace([&](const size_t* v, size_t n) { drawnEdges_.face(v, n, view().def.perspective); });
  const bool solid = isSolid(set, view()), out = solid && looksOut(set);
  set.forEachEdge([&](size_t a, size_t b) {
    const DrawnEdges::Edge* edge = drawnEdges_.take(a, b);
    if (!edge) return;
    addEdge(set, a, b, !solid || (out ? edge->front : edge->back), {edge->inclination});
  });
}
