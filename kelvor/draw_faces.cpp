// Draws triangles, quads, fans, strips between rings, and meshes.
#include <algorithm>
#include <cmath>

#include "base/restore.h"
#include "base/rings.h"
#include "draw/tess_lists.h"
#include "kelvor/raster/selection.h"
#include "kelvor/raster/shape.h"
#include "kelvor/rdkelvor.h"

void RDKelvor::drawFaces(const kelvor::FaceList& faces) {
  const kelvor::Features f = kelvor::faceFeatures(featureWord_, texel_, multiplyPass_);
  if (f == faceFeatures_ && draw_.state.target == faceDraw_->state.target)
    draw_.setFills(*faceDraw_);
  else
    draw_.setFills(f), faceFeatures_ = f;
  faceDraw_.set(draw_);

  kelvor::FaceSource source;
  source.count = set_.count, source.positions = set_.positions, source.normals = set_.normals;
  source.colours = colours_, source.texCoords = set_.texCoords, source.projectiveTexCoords = set_.projectiveTexCoords;
  source.projected = projected_.data(), source.clipCodes = set_.clipCodesValid ? clipCodes_.data() : nullptr;
  source.lighting = lit_ ? &lighting_ : nullptr, source.constantNormal = seenNormal_;
  source.projection = projection_;
  source.textured = f.texel != kelvor::Texel::None, source.vertexColours = f.colour == kelvor::Colour::Vertex;
  source.multiplyPass = multiplyPass_, source.alpha = view_.alpha;
  source.halvesFlat =
      projection_.perspective && lighting_.hasList() && (f.target != kelvor::Target::None || f.depthWrite);
  bands_.faces(faceDraw_, source, load_, faces);
}

void RDKelvor::addFace(std::initializer_list<size_t> vertices) {
  for (const size_t v : vertices) faceVertices_.push_back(uint32_t(v));
}

void RDKelvor::drawFaces(int corners) {
  drawFaces({corners, faceVertices_.size() / size_t(corners), nullptr, faceVertices_.data()});
}

void RDKelvor::drawIndexed(int corners, size_t indexCount, const uint16_t* indices) {
  guarded([&] {
    const int n = corners == 4 ? 4 : 3;
    if (countFaces_) return counts_.add(n, {set_.positions, set_.count}, {indices, indexCount});
    if (!prepareDraw(0)) return;
    drawFaces({n, indexCount / size_t(n), indices, nullptr});
  });
}

void RDKelvor::drawPolygonFan(size_t start, size_t n, const Vec3f& centre, const Vec3f& a, const Vec3f& b) {
  if (n < 3 || start > set_.count || n > set_.count - start) return;
  guarded([&] {
    // The ring and its centre are a set of their own.
    Restore ringSet(set_);
    fanStore_.assign(set_.positions + start, set_.positions + start + n - 1);
    fanStore_.push_back(centre);
    const Vec3f normal = cross(a, b);
    setConstantNormal(&normal);
    load({.count = n, .positions = fanStore_.data()});
    if (prepareDraw(0)) {
      faceVertices_.clear();
      for (size_t i = 0; i < n - 1; ++i) addFace({n - 1, i ? i - 1 : n - 2, i});
      drawFaces(3);
    }
    setConstantNormal(nullptr);
  });
  set_.isProjected = false;
}

void RDKelvor::drawQuadStrip() {
  const size_t h = set_.count / 2;
  if (h < 2) return;
  guarded([&] {
    closeRing(0, h - 1), closeRing(h, 2 * h - 1);
    if (!prepareDraw(0)) return;
    const bool front = rowsFaceNormals(h, h);
    faceVertices_.clear();
    for (size_t i = 0; i + 1 < h; ++i)
      front ? addFace({i, i + 1, i + h + 1, i + h}) : addFace({i, i + h, i + h + 1, i + 1});
    drawFaces(4);
  });
}

bool RDKelvor::rowsFaceNormals(size_t m, size_t n) const {
  return !set_.normals || ringsFaceNormals(set_.positions, set_.normals, m, n, kelvor::readTolerance(*context_));
}

void RDKelvor::drawStitchedRows(size_t rows, const int32_t* counts) {
  size_t total = 0;
  for (size_t r = 0; r < rows; ++r) {
    if (counts[r] < 0) return;
    total += size_t(counts[r]) + 1;
  }
  if (rows < 2 || total > set_.count) return;
  guarded([&] {
    for (size_t r = 0, start = 0; r < rows; start += counts[r++] + 1) closeRing(start, start + counts[r]);
    if (!prepareDraw(0)) return;
    const bool front = rowsFaceNormals(size_t(counts[0]) + 1, size_t(counts[1]) + 1);
    faceVertices_.clear();
    for (size_t r = 1, start = 0; r < rows; ++r) {
      const size_t a = start, b = start += size_t(counts[r - 1]) + 1;
      stitch(size_t(counts[r - 1]), size_t(counts[r]), [&](size_t i, size_t i2, size_t j, size_t j2) {
        const size_t quad[] = {a + i, a + i2, b + j2, b + j};
        !set_.normals || quadFacesNormals(set_.positions, set_.normals, quad, front)
            ? addFace({quad[0], quad[1], quad[2], quad[3]})
            : addFace({quad[0], quad[3], quad[2], quad[1]});
      });
    }
    drawFaces(4);
  });
}

void RDKelvor::drawMesh(uint32_t flags, const TessLists& lists) {
  guarded([&] {
    if (!loadLists(lists)) return;
    if (lists.segmentCount) {
      const Restore unlit(lightingEnabled_, false);
      if (!prepareDraw(flags)) return;
      prepareLines(0);
      forEachNode(lists.segments, lists.segmentCount,
                  [&](const TessSegment& s) { drawSeparateSegment(s.vertex[0]->sequence, s.vertex[1]->sequence); });
    }
    if ((!lists.triangles && !lists.quads) || !prepareDraw(0)) return;
    const auto draw = [&](const auto& list, size_t count) {
      int corners = 0;
      faceVertices_.clear();
      forEachNode(list, count, [&](const auto& node) {
        corners = int(std::size(node.vertex));
        for (const TessVertex* v : node.vertex) faceVertices_.push_back(v->sequence);
      });
      if (corners) drawFaces(corners);
    };
    draw(lists.triangles, lists.triangleCount), draw(lists.quads, lists.quadCount);
  });
}
