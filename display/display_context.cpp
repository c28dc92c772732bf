#include "display/display_context.h"

#include <algorithm>

#include "base/restore.h"
#include "display/clip_compile.h"
#include "display/clip_path.h"
#include "display/cut_contours.h"
#include "display/point_set.h"
#include "display/ring_set.h"
#include "display/visible_region.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"
#include "draw/tess_lists.h"
#include "fx/texcoords/texcoord_drivers.h"
#include "kernel/regions/region_tessellator.h"
#include "resources/symbology.h"

namespace {

void drawFaces(RDFX& fx, const ClipPath& path, const std::vector<TriFaceGroup>& groups, const Vec3f* constantNormal,
               TexKind texKind, const TexturePlaneRecord* plane = nullptr) {
  for (const TriFaceGroup& group : groups) {
    if (!group.isFaces()) continue;
    fx.faces({.kind = FaceKind(group.kind),
              .indexCount = group.count,
              .indices = group.indices,
              .vertexCount = group.vertexCount(),
              .positions = group.part(path.positions()),
              .normals = group.part(path.normals()),
              .constantNormal = constantNormal,
              .colours = group.part(path.colours()),
              .texData = texKind == TexKind::WideLine ? group.part(path.texTriples()) : static_cast<const void*>(plane),
              .texKind = texKind});
  }
}

void drawEdges(RDFX& fx, const ClipPath& path, const std::vector<TriFaceGroup>& groups) {
  for (const TriFaceGroup& group : groups) {
    if (group.kind != TriFaceGroup::Pairs) continue;
    fx.lines({.points = {group.vertexCount(), group.part(path.positions())},
              .indexCount = group.count,
              .indices = group.indices,
              .wholes = group.wholes});
  }
}

}  // namespace

struct DisplayContext::Work {
  explicit Work(const RDDrawContext& context) : path(context, points, region) {}

  VisibleRegion region;
  PointSet points;
  ClipPath path;
  RingSet rings;
  std::vector<Vec3f> visiblePoints;
  std::vector<uint8_t> visibleColours;
};

DisplayContext::DisplayContext(RDDrawContext& context) : context_(context), work_(std::make_unique<Work>(context)) {}
DisplayContext::~DisplayContext() = default;

void DisplayContext::reset() {
  clipped_ = false;
  clipMode = 1;
  work_->region.release();
  work_->region.clip.clear();
  work_->points.clear();
}

void DisplayContext::buildPaintClip(const PlaneSet* chain) {
  reset();
  CompiledClip& clip = work_->region.clip;
  compileClipForView(chain, context_.renderState->def, clip);
  clipped_ = !clip.groups.empty();
}

uint32_t DisplayContext::complexity() const {
  const CompiledClip& clip = work_->region.clip;
  return clip.flat && !context_.renderState->def.perspective ? uint32_t(clip.planes.size()) : 0;
}

uint32_t DisplayContext::setupViewVolume(const Vec3f* corners) {
  return work_->region.set(*context_.renderState, corners);
}

void DisplayContext::releaseRangeRecords() { work_->region.release(); }

void DisplayContext::load(const PointArray& points, const uint8_t* pointColours) {
  work_->points.load(context_, points, pointColours);
}

void DisplayContext::loadThinned(const PointArray& points) { work_->points.loadThinned(context_, points); }

void DisplayContext::loadMeshVertices(size_t n, const Vec3f* positions, const Vec3f* normals, const Vec3f* colours,
                                      const Vec2f* texCoords) {
  PointSet& points = work_->points;
  points.loadMesh(context_, n, positions, normals);
  points.colours = colours;
  points.texCoords = texCoords;
}

void DisplayContext::setPointArrays(size_t n, const Vec3f* positions, const Vec3f* normals, const Vec3f* colours,
                                    const Vec2f* texCoords) {
  PointSet& points = work_->points;
  points.clear();
  points.count = positions ? n : 0;
  points.positions = positions;
  points.normals = normals;
  points.colours = colours;
  points.texCoords = texCoords;
  points.measure(context_);
}

void DisplayContext::setStroke(size_t n, const Vec3f* positions, const Vec3f* texTriples) {
  setPointArrays(n, positions, nullptr, nullptr, nullptr);
  work_->points.texTriples = texTriples, work_->points.ofStroke = true;
}

void DisplayContext::setFacePlane(const Vec3f* normal, const TexturePlaneRecord* texture) {
  work_->points.setFacePlane(context_, normal, texture);
}

// Whether there is anything to cut. The region of a range serves its elements as long as they stay inside.
bool DisplayContext::prepare() {
  VisibleRegion& region = work_->region;
  const PointSet& points = work_->points;
  if (!points.drawable) return false;
  if (region.mayExceedRange(points.box)) {
    for (size_t i = 0; i < points.count; ++i) {
      if (!points.isDrawable(i) || !region.isBeyondRange(points.positions[i])) continue;
      region.release();
      break;
    }
  }
  if (!region.isSet()) setupViewVolume();
  work_->path.begin();
  work_->path.keepsWholes = hasPatternedEdges();
  return true;
}

bool DisplayContext::joinsEdges() const {
  constexpr size_t mostPoints = 20000;  // beyond that edges are not joined
  const PointSet& points = work_->points;
  return !context_.vectorMode && runsPatternsOn() && points.count <= mostPoints && !points.colours;
}

bool DisplayContext::hasPatternedEdges() const { return (context_.lineStyle || context_.edge.style) && joinsEdges(); }

// Where lines are soft, each joint of a curve would show.
bool DisplayContext::drawsEdgesWhole() const {
  return hasPatternedEdges() || (context_.renderState->wireframeDisplay && joinsEdges());
}

// The pattern of a dashed line runs on over what is cut off.
bool DisplayContext::runsPatternsOn() const {
  constexpr size_t mostPlanes = 200;  // for each segment
  return (context_.glib || context_.vectorMode) && !context_.locate.mode &&
         work_->region.clip.planes.size() <= mostPlanes;
}

void DisplayContext::drawPolyline(uint32_t flags) {
  if (!prepare()) return;
  ClipPath& path = work_->path;
  const bool dashes = context_.lineStyle && (context_.lineMethod == LineMethod::BackEnd || context_.vectorMode);
  path.addPolyline(dashes && runsPatternsOn());
  if (path.empty()) return;

  RDFX& fx = *context_.fx;
  fx.setTransformPoints(false);
  const bool isString = work_->points.count > 2 || flags & LineFlag::LoneSegment;
  // So that outlines have their joints, and patterns run on.
  const JoinedLines joined(fx, flags & LineFlag::JoinStart || (context_.symbology && context_.symbology->lineStyle));
  for (const ClipPath::Run& run : path.runs()) {
    uint32_t word = run.fromStart && run.toEnd ? flags : flags & LineFlag::Smooth;
    if (run.count == 2 && isString) word |= LineFlag::LoneSegment;
    if (run.unseen) word |= LineFlag::Unseen;
    fx.lines({.flags = word,
              .points = {run.count, path.positions() + run.first},
              .colours = path.colours() ? path.colours() + run.first : nullptr});
  }
}

void DisplayContext::drawIndexedFaces(bool edges, bool fill, int32_t kind, size_t n, const uint16_t* indices) {
  if (!prepare()) return;
  addFaces(kind == TriFaceGroup::Quads, n, indices, 0, edges, fill);
  flush(edges, fill);
}

void DisplayContext::drawPolygons(bool edges, bool fill, size_t groups, const TriFaceGroup* group, bool curved) {
  if (!prepare()) return;
  const auto isMarked = [](const TriFaceGroup& g) { return g.isPairs() && g.kind & TriFaceGroup::Disabled; };
  work_->path.marksEdges = std::any_of(group, group + groups, isMarked);
  // What a clip leaves of a curved mesh has its texture, also where that is flat.
  curved = curved || (fill && curvesTexture(context_, {group, groups}, work_->points.normals));
  for (const TriFaceGroup* end = group + groups; group != end; ++group) {
    if (group->isPairs()) {
      for (size_t i = 0; edges && i + 2 <= group->count; i += 2) {
        const uint16_t a = group->indices[i], b = group->indices[i + 1];
        if (a != b) work_->path.addSegment(group->firstVertex + a, group->firstVertex + b, group->kind);
      }
    } else if (fill && group->isFaces()) {
      addFaces(group->kind == TriFaceGroup::Quads, group->count, group->indices, group->firstVertex, edges, fill);
    }
  }
  flush(edges, fill, curved ? uint32_t(MeshView::Curved) : 0);
}

bool DisplayContext::drawsCutEdges(bool edges) const {
  return edges && !(context_.renderState->viewAttributes & ViewBit::NoCutEdges);
}

void DisplayContext::addFaces(bool quads, size_t n, const uint16_t* indices, size_t firstVertex, bool edges,
                              bool fill) {
  const bool cutEdges = drawsCutEdges(edges);
  const size_t corners = quads ? 4 : 3;
  ClipPath& path = work_->path;
  const bool inParts = context_.locate.mode && fill && work_->points.faceNormal;
  for (size_t i = 0; i + corners <= n; i += corners) {
    if (inParts) locateSome(edges, fill);
    const auto corner = [&](size_t k) { return firstVertex + indices[i + k]; };
    if (quads)
      path.addQuad({corner(0), corner(1), corner(2), corner(3)}, cutEdges);
    else
      path.addTriangle(corner(0), corner(1), corner(2), cutEdges);
  }
}

// What has been found spares the faces that are farther from the cursor.
void DisplayContext::locateSome(bool edges, bool fill) {
  constexpr size_t enough = 1000;
  if (work_->path.vertexCount() > enough) flush(edges, fill), work_->path.begin();
}

void DisplayContext::flush(bool edges, bool fill, uint32_t meshFlags) {
  const ClipPath& path = work_->path;
  if (path.empty()) return;
  const PointSet& points = work_->points;
  const std::vector<TriFaceGroup>& groups = work_->path.groups();
  RDFX& fx = *context_.fx;
  fx.setTransformPoints(false);

  if (points.texTriples) return drawFaces(fx, path, groups, points.faceNormal, TexKind::WideLine);
  if (!points.faceNormal && !points.facePlane) {
    const bool marked = std::ranges::any_of(groups, [](const auto& g) { return g.kind & TriFaceGroup::Disabled; });
    return fx.mesh({.edges = edges,
                    .faces = fill,
                    .groupCount = groups.size(),
                    .groups = groups.data(),
                    .positions = path.positions(),
                    .normals = path.normals(),
                    .colours = path.colours(),
                    .texCoords = path.texCoords(),
                    .flags = meshFlags | (marked ? MeshView::MarkedPairs : 0u)});
  }
  if (fill)
    drawFaces(fx, path, groups, points.faceNormal, points.facePlane ? TexKind::Mapping : TexKind::None,
              points.facePlane);
  if (edges) drawEdges(fx, path, groups);
}

void DisplayContext::drawPoints() {
  if (!prepare()) return;
  auto& [region, points, path, rings, visible, colours] = *work_;
  visible.clear();
  colours.clear();
  const int32_t width = context_.symbology ? int32_t(context_.symbology->width) : 1;
  for (size_t i = 0; i < points.count; ++i) {
    if (!points.isDrawable(i)) continue;
    const Vec3f& p = points.positions[i];
    bool inside = false;
    const float radius = halfPixel(context_, p.z) * float(width);  // a part of it can show beside the view
    region.visit(FloatBox{p, p}.widened(radius), [&](const VisibleRegion::Piece& piece) {
      inside = region.forEachPlane(
          piece, [&](int32_t, const ClipPlane& plane) { return plane.distance(to<double>(p)) >= -points.rounding; });
      return !inside;
    });
    if (!inside) continue;
    visible.push_back(p);
    if (points.pointColours)
      colours.insert(colours.end(), points.pointColours + 3 * i, points.pointColours + 3 * i + 3);
  }
  if (visible.empty()) return;
  context_.fx->setTransformPoints(false);
  context_.fx->points({visible.size(), visible.data()}, points.pointColours ? colours.data() : nullptr);
}

void DisplayContext::drawTessellation(bool edges, bool fill, bool contours, const TessLists& given) {
  TessLists lists = given;
  numberVertices(lists);
  work_->points.loadLists(context_, lists);
  if (!prepare()) return;
  ClipPath& path = work_->path;
  const bool apart = drawsEdgesWhole();
  if (edges && !apart)
    forEachNode(lists.segments, lists.segmentCount, [&](const TessSegment& s) {
      if (s.vertex[0] != s.vertex[1])
        path.addSegment(s.vertex[0]->sequence, s.vertex[1]->sequence, TriFaceGroup::Pairs);
    });
  const bool cutEdges = drawsCutEdges(edges);
  const bool inParts = context_.locate.mode && fill && !edges && !contours;
  if (fill || cutEdges) {
    const auto makeRoom = [&] {
      if (inParts) locateSome(false, true);
    };
    forEachNode(lists.triangles, lists.triangleCount, [&](const TessTriangle& t) {
      makeRoom();
      path.addTriangle(t.vertex[0]->sequence, t.vertex[1]->sequence, t.vertex[2]->sequence, cutEdges);
    });
    forEachNode(lists.quads, lists.quadCount, [&](const TessQuad& q) {
      makeRoom();
      path.addQuad({q.vertex[0]->sequence, q.vertex[1]->sequence, q.vertex[2]->sequence, q.vertex[3]->sequence},
                   cutEdges);
    });
  }
  flush(edges, fill, MeshView::Smooth | (apart ? MeshView::Severed : 0u));
}

void DisplayContext::generateRing(bool first, const Ring& ring, const Ring* normals, std::optional<float> v) {
  work_->rings.add(first, ring, normals, v);
}
void DisplayContext::generateMatchedRing(const Ring& ring, float v, const Ring* blendedNormals) {
  work_->rings.addMatched(ring, v, blendedNormals);
}

void DisplayContext::drawRingRows(bool edges, bool fill, bool rims) {
  work_->rings.load(context_, work_->points);
  if (!prepare()) return;
  const bool apart = drawsEdgesWhole();
  work_->rings.addRows(work_->path, work_->points, rims && !apart, drawsCutEdges(edges));
  flush(edges, fill, MeshView::Smooth | (apart ? MeshView::Severed : 0u));
}

void DisplayContext::drawWholeEdges(FunctionRef<void()> draw) {
  const auto left = [this](const Vec3f& a, const Vec3f& b) { return work_->path.sharesInClip(a, b); };
  if (drawsEdgesWhole()) context_.fx->drawCutLines(left, draw);
}

void DisplayContext::drawDisc(bool edges, bool fill, size_t ring, const Vec3f& axis1, const Vec3f& axis2) {
  work_->rings.loadDisc(context_, work_->points, ring, axis1, axis2);
  if (!prepare()) return;
  if (!fill) work_->points.faceNormal = nullptr, work_->points.facePlane = nullptr;  // lines need none
  const AtExit end([&] {
    if (edges && fill) context_.fx->setOutlineMode(false);
  });
  if (edges && fill) context_.fx->setOutlineMode(true);
  work_->rings.addDisc(work_->path, work_->points, drawsCutEdges(edges));
  flush(edges, fill);
}

const VisibleRegion& DisplayContext::regionFor(const FloatBox& box) {
  VisibleRegion& region = work_->region;
  if (region.isSet() && region.mayExceedRange(box)) region.release();
  if (!region.isSet()) setupViewVolume();
  return region;
}

void DisplayContext::forEachVisible(const FloatBox& box, FunctionRef<void(std::span<const ClipPlane* const>)> visit) {
  const VisibleRegion& region = regionFor(box);
  region.visit(box, [&](const VisibleRegion::Piece& piece) {
    planes_.clear();
    region.forEachPlane(piece, [&](int32_t, const ClipPlane& plane) { return planes_.push_back(&plane), true; });
    visit(planes_);
    return true;
  });
}

ContourList DisplayContext::clipRegionContours(bool closed, RegionTessellator& tessellator) {
  if (tessellator.contours.empty()) return {};
  tessellator.computeBounds();
  return cutContours(context_, closed, regionFor({tessellator.boxMin, tessellator.boxMax}), tessellator);
}
