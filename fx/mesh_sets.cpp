#include "fx/mesh_sets.h"

#include <algorithm>
#include <cmath>

#include "base/edge_hash.h"
#include "draw/project.h"
#include "fx/effects.h"
#include "resources/texture.h"

namespace {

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
  if (linesAreDone()) edges = options.extractEdges = false;
  const bool more = options.solid && exports();  // of the solid comes, whose faces would lie over these edges
  const AtExit end([&] {
    if (!more) helper_.dropEdges();
  });
  const bool finds = set.normals && !set.severed && (options.extractEdges || (findsContours() && edges));
  options.extractEdges = false;
  const bool fills = faces && options.fillFaces, shades = !view().wireframeDisplay && (paints() || exports());
  // Other edges are lines that the set draws itself.
  const bool collects = edges && (shades || (finds && set.adjacency) || (!set.smooth && isPatterned(set)));
  if (set.adjacency && (finds || (collects && fills))) {
    collectFromTables(set, edges, finds);
    const bool whole = exports() || context_->passKind == PassKind::None;
    if (fills && shades && whole && outward_ != 0 && isOpaque()) dropFacesBehind(set);
  } else {
    if (collects) {
      collectEdges(set, finds);
    } else if (finds && edges) {
      set.forEachEdge([&](const MeshSet::Edge& e) { helper_.addEdge(set.points[e.a], set.points[e.b]); });
      helper_.markDrawn();
    }
    if (finds) findSilhouettes(set);
  }
  if (fills) set.drawFaces();
  const Restore outline(options.outlineMode);
  options.outlineMode |= faces && !view().wireframeDisplay;
  if (edges && !collects) set.drawEdges();
  if (!more) helper_.flushEdges();
}

void RDFXImp::setSolid(bool on) {
  options.solid = on;
  if (on || !context_ || !exports()) return;
  draw([&] {
    options.outlineMode = true;
    helper_.flushEdges();
  });
}

void RDFXImp::drawSegments(const Vec3f* points, FunctionRef<void(MeshSet::VisitEdge)> forEachEdge) {
  edgePoints_.clear();
  forEachEdge([&](const MeshSet::Edge& e) { edgePoints_.insert(edgePoints_.end(), {points[e.a], points[e.b]}); });
  lines({LineFlag::Segments, {edgePoints_.size(), edgePoints_.data()}});
}

// Whether the next faces cover what lies behind them.
bool RDFXImp::isOpaque() {
  selectDrawState(false, false);
  const Look& look = context_->look;
  return !look.transparent && (exports() || (context_->glib->depthWriteFlag && !look.alphaMode));
}

// Whether its near side hides the far one. Edges of glass show through it: windows draw them without the faces.
bool RDFXImp::hidesFarSide(const MeshSet& set) { return isSolid(set, view()) && (!exports() || isOpaque()); }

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

void RDFXImp::findSilhouettes(const MeshSet& set) {
  helper_.findSilhouettes([&](SilhouetteFinder& finder) {
    finder.smooth = set.smooth;
    finder.mostOff = view().pixelTol[view().def.perspective ? 3 : 1] / 4;  // a quarter of a pixel
    if (!view().wireframeDisplay) finder.bulge = 0.7f;
    const auto corner = [&](size_t vertex) {
      return FaceCorner{&set.points[vertex], set.normals ? &set.normals[vertex] : nullptr};
    };
    set.forEachFace([&](const size_t* v, size_t n) {
      if (n == 3)
        finder.triangle(corner(v[0]), corner(v[1]), corner(v[2]));
      else
        finder.quad(corner(v[0]), corner(v[1]), corner(v[2]), corner(v[3]));
    });
  });
}

// An edge that the set itself hides is needed only where a view shows hidden ones.
bool RDFXImp::showsEdge(bool seen) const { return seen || ((paints() || exports()) && context_->edge.hiddenWidth); }

// Whether dashes go along its edges. They go round no corner at which more edges meet, seen or not.
bool RDFXImp::isPatterned(const MeshSet& set) const {
  return paints() && (context_->lineStyle || context_->edge.style) && !set.colours;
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
  // In wireframe display no side hides the other.
  outward_ = view().wireframeDisplay || !hidesFarSide(set) ? 0 : looksOut(set) ? 1 : -1;
}

// The mesh's own edges, and those between its smooth faces that are silhouettes now.
void RDFXImp::collectFromTables(const MeshSet& set, bool edges, bool silhouettes) {
  const TriFaceAdjacency& tables = *set.adjacency;
  const bool perspective = view().def.perspective;
  const bool patterned = isPatterned(set);
  findFacings(set);
  const auto add = [&](const MeshEdge& edge, bool always) {
    const size_t a = edge.firstVertex, b = edge.secondVertex;
    const bool first = edge.firstFace != MeshEdge::None, second = edge.secondFace != MeshEdge::None;
    const float f = first ? facings_[edge.firstFace] : 0, g = second ? facings_[edge.secondFace] : 0;
    if (!always && !(second ? first && isSilhouette(f, g) : isSeenEdgeOn(set, a, b, perspective))) return;
    if (showsEdge(outward_ == 0 || f * outward_ > 0 || g * outward_ > 0))
      helper_.addEdge(set.points[a], set.points[b], coloursOf(set, a, b));
    else if (patterned)
      helper_.addEdge(set.points[a], set.points[a], {}, {&set.points[a], &set.points[b]});
  };
  if (edges)
    for (const auto& table : {tables.plainEdges, tables.silhouetteEdges})
      for (const MeshEdge& edge : table)
        if (!set.skipsSeams || !edge.seam) add(edge, true);
  if (silhouettes)
    for (const MeshEdge& edge : tables.openEdges) add(edge, false);
}

static uint64_t hashOfEdge(const Vec3f& a, const Vec3f& b) { return hashOfPoint(a) + hashOfPoint(b); }

void RDFXImp::findSeenEdges(const MeshSet& set) {
  const bool mirrored = isMirrored(*context_);
  seenEdges_.clear();
  set.forEachFace([&](const size_t* v, size_t corners) {
    const auto f = faceFacing(set.points[v[0]], set.points[v[1]], set.points[v[2]], view().def.perspective);
    if (!f || (mirrored ? *f > 0 : *f < 0)) return;
    for (size_t i = 0; i < corners; ++i)
      seenEdges_.push_back(hashOfEdge(set.points[v[i]], set.points[v[(i + 1) % corners]]));
  });
  std::ranges::sort(seenEdges_);
}

// The edges of the set itself. Round a cap that turns away from the eye only the contour is seen, if that is found.
void RDFXImp::collectEdges(const MeshSet& set, bool findsContour) {
  const bool perspective = view().def.perspective, hides = findsContour && !isPatterned(set) && hidesFarSide(set);
  const auto isBehind = [&](size_t i) { return surfaceFacing(set.points[i], set.normals[i], perspective) < 0; };
  const bool solid = options.solid && exports() && !keepsLines();  // else they are cut where faces hide them
  if (solid) findSeenEdges(set);
  set.forEachEdge([&](const MeshSet::Edge& edge) {
    const auto [a, b, wholeA, wholeB] = edge;
    if (solid && !std::ranges::binary_search(seenEdges_, hashOfEdge(set.points[a], set.points[b]))) return;
    if (showsEdge(!hides || !isBehind(a) || !isBehind(b)))
      helper_.addEdge(set.points[a], set.points[b], coloursOf(set, a, b), {&set.points[wholeA], &set.points[wholeB]});
  });
}
