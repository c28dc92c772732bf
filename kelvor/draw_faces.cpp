// Draws triangles, quads, fans, strips between rings, and meshes.
#include <algorithm>
#include <cmath>

#include "base/restore.h"
#include "base/rings.h"
#include "fx/tess_lists.h"
#include "kelvor/raster/fill.h"
#include "kelvor/rdkelvor.h"

using kelvor::Corner;
using kelvor::CornerKind;

void RDKelvor::prepareFaces(size_t count) {
  const kelvor::Features f = kelvor::faceFeatures(featureWord_, texel_, multiplyPass_);
  faceRoutine_ = kelvor::number(f), texel_ = f.texel;
  vertexColours_ = f.colour == kelvor::Colour::Vertex;
  faces_.begin(count, texel_ != kelvor::Texel::None ? 20 : f.blend || vertexColours_ ? 4 : 1);
  if (!lit_) return;
  if (litVertices_.size() < 2 * set_.count) litVertices_.resize(2 * set_.count);
  if (++litDraw_) return;
  for (LitVertex& v : litVertices_) v.draw = 0;
  litDraw_ = 1;
}

// The colours of a corner, lit from the side that is seen.
void RDKelvor::setColours(Corner& corner, size_t vertex, bool back) {
  if (!lit_) {
    const Vec3f c = kelvor::preparedColour(colours_[vertex], multiplyPass_, view_.alpha);
    for (int i = 0; i < 3; ++i) corner.diffuse[i] = c[i], corner.specular[i] = 0;
    return;
  }
  LitVertex& lit = litVertices_[2 * vertex + back];
  if (lit.draw != litDraw_) {
    const Vec3f n = !set_.normals ? constantNormal_ : back ? -set_.normals[vertex] : set_.normals[vertex];
    lit = {lighting_.light(set_.positions[vertex], n, colours_ ? &colours_[vertex] : nullptr, projection_.perspective),
           litDraw_};
  }
  std::copy_n(lit.colour.diffuse, 3, corner.diffuse), std::copy_n(lit.colour.specular, 3, corner.specular);
}

// A triangle or quad, by one of three roads: on the screen, in perspective, or cut in front of the eye.
void RDKelvor::drawFace(const size_t* vertices, int n) {
  Corner corners[4] = {};
  uint8_t all = 0xFF, any = 0;
  for (int i = 0; i < n; ++i) {
    const size_t v = vertices[i];
    if (v >= set_.count) return;
    const Vec3f& p = projected_[v];
    Corner& c = corners[i];
    c.x = p.x, c.y = p.y, c.z = p.z;
    if (texel_ != kelvor::Texel::None) {
      if (set_.texCoords)
        c.texture[0] = set_.texCoords[v].x, c.texture[1] = set_.texCoords[v].y, c.texture[2] = 1;
      else
        for (int k = 0; k < 3; ++k) c.texture[k] = set_.projectiveTexCoords[v][k];
    }
    if (set_.clipCodesValid) all &= clipCodes_[v], any |= clipCodes_[v];
  }
  if (any & kelvor::ClipCode::NotFinite) return;
  const bool perspective = projection_.perspective, outside = any & kelvor::ClipCode::Sides;
  Corner screen[4];
  std::copy_n(corners, 4, screen);
  if (perspective && set_.clipCodesValid) {
    if (all) return;
    bool clear = true;  // far enough from the eye, and near enough to the view, to be exact on the screen
    for (int i = 0; i < n; ++i) {
      Corner& c = screen[i];
      const Vec3f p = projection_.divide({c.x, c.y, c.z});
      clear &= c.z >= state_.depthScale / 2 && std::abs(p.x) <= 16384 && std::abs(p.y) <= 16384;
      c.x = p.x, c.y = p.y, c.z = p.z;
    }
    if (!clear) {
      drawClipped(vertices, corners, 0, 1, 2);
      if (n == 4) drawClipped(vertices, corners, 2, 3, 0);
      return;
    }
  }
  kelvor::Shape shape = kelvor::face(screen, n, state_.clip);
  if (!shape.bands) return;
  shape.outside = outside;
  if (vertexColours_)
    for (int i = 0; i < n; ++i) setColours(shape.corner[i], vertices[i], shape.clockwise);
  if (texel_ != kelvor::Texel::None)
    shape.footprint = perspective && outside
                          ? footprintOf(state_, corners, n, CornerKind::Undivided)
                          : footprintOf(state_, screen, n, perspective ? CornerKind::Projected : CornerKind::Parallel);
  faces_.add(state_, (perspective ? kelvor::perspectiveFaces : kelvor::screenFaces)[faceRoutine_], shape, true);
}

void RDKelvor::drawClipped(const size_t* vertices, const Corner* corners, int a, int b, int c) {
  Corner triangle[] = {corners[a], corners[b], corners[c]};
  const double turn = kelvor::turning(triangle[0], triangle[1], triangle[2]);
  if (!(turn < 0 || turn > 0)) return;
  const bool clockwise = turn > 0;
  const size_t vertex[] = {vertices[a], vertices[b], vertices[c]};
  if (vertexColours_)
    for (int i = 0; i < 3; ++i) setColours(triangle[i], vertex[i], clockwise);
  kelvor::Shape shape = kelvor::clippedTriangle(triangle[0], triangle[1], triangle[2], clockwise, state_);
  if (!shape.bands) return;
  if (texel_ != kelvor::Texel::None) shape.footprint = footprintOf(state_, triangle, 3, CornerKind::Undivided);
  faces_.add(state_, kelvor::clippedFaces[faceRoutine_], shape, false);
}

void RDKelvor::drawIndexed(int corners, size_t indexCount, const uint16_t* indices) {
  guarded([&] {
    if (!prepareDraw(0)) return;
    const size_t n = corners == 4 ? 4 : 3;
    prepareFaces(indexCount / n);
    for (size_t i = 0; i + n <= indexCount; i += n) {
      const size_t face[] = {indices[i], indices[i + 1], indices[i + 2], indices[i + n - 1]};
      drawFace(face, int(n));
    }
    faces_.finish(state_);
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
      prepareFaces(n - 1);
      for (size_t i = 0; i < n - 1; ++i) {
        const size_t triangle[] = {n - 1, i ? i - 1 : n - 2, i};
        drawFace(triangle, 3);
      }
      faces_.finish(state_);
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
    prepareFaces(h - 1);
    const bool front = rowsFaceNormals(h, h);
    for (size_t i = 0; i + 1 < h; ++i) {
      const size_t along[] = {i, i + 1, i + h + 1, i + h}, across[] = {i, i + h, i + h + 1, i + 1};
      drawFace(front ? along : across, 4);
    }
    faces_.finish(state_);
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
    prepareFaces(total);
    const bool front = rowsFaceNormals(size_t(counts[0]) + 1, size_t(counts[1]) + 1);
    for (size_t r = 1, start = 0; r < rows; ++r) {
      const size_t a = start, b = start += size_t(counts[r - 1]) + 1;
      stitch(size_t(counts[r - 1]), size_t(counts[r]), [&](size_t i, size_t i2, size_t j, size_t j2) {
        const size_t along[] = {a + i, a + i2, b + j2, b + j}, across[] = {a + i, b + j, b + j2, a + i2};
        drawFace(front ? along : across, 4);
      });
    }
    faces_.finish(state_);
  });
}

void RDKelvor::drawMesh(uint32_t flags, const TessLists& lists) {
  guarded([&] {
    if (!loadLists(lists) || !prepareDraw(flags)) return;
    prepareLines();
    forEachNode(lists.segments, lists.segmentCount,
                [&](const TessSegment& s) { drawSeparateSegment(s.vertex[0]->sequence, s.vertex[1]->sequence); });
    prepareFaces(lists.triangleCount + lists.quadCount);
    const auto face = [&](const auto& node) {
      size_t vertices[4] = {};
      int n = 0;
      for (const TessVertex* v : node.vertex) vertices[n++] = v->sequence;
      drawFace(vertices, n);
    };
    forEachNode(lists.triangles, lists.triangleCount, face);
    forEachNode(lists.quads, lists.quadCount, face);
    faces_.finish(state_);
  });
}
