// Draws triangles, quads, fans, strips between rings, and meshes.
#include <algorithm>
#include <cmath>

#include "base/restore.h"
#include "base/rings.h"
#include "draw/tess_lists.h"
#include "kelvor/raster/selection.h"
#include "kelvor/raster/shape.h"
#include "kelvor/rdkelvor.h"

using kelvor::Corner;
using kelvor::CornerKind;

void RDKelvor::prepareFaces(size_t count) {
  const kelvor::Features f = kelvor::faceFeatures(featureWord_, texel_, multiplyPass_);
  for (const kelvor::Road road : {kelvor::Road::Screen, kelvor::Road::Perspective, kelvor::Road::Clipped})
    fills_[int(road)] = kelvor::faceFill(road, f, state_.target);
  texel_ = f.texel;
  vertexColours_ = f.colour == kelvor::Colour::Vertex;
  faces_.begin(count, kelvor::pixelCost(f, state_.target));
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

// A corner there, with the texture coordinates of its vertex.
void RDKelvor::place(Corner& corner, size_t vertex, const Vec3f& at) const {
  corner.x = at.x, corner.y = at.y, corner.z = at.z;
  if (texel_ == kelvor::Texel::None) return;
  if (set_.texCoords)
    corner.texture[0] = set_.texCoords[vertex].x, corner.texture[1] = set_.texCoords[vertex].y, corner.texture[2] = 1;
  else
    for (int k = 0; k < 3; ++k) corner.texture[k] = set_.projectiveTexCoords[vertex][k];
}

// A triangle or quad, by one of three roads: on the screen, in perspective, or cut in front of the eye.
void RDKelvor::drawFace(const size_t* vertices, int n) {
  uint8_t all = 0xFF, any = 0;
  for (int i = 0; i < n; ++i) {
    if (vertices[i] >= set_.count) return;
    if (set_.clipCodesValid) all &= clipCodes_[vertices[i]], any |= clipCodes_[vertices[i]];
  }
  if (any & kelvor::ClipCode::NotFinite) return;
  const bool perspective = projection_.perspective, outside = any & kelvor::ClipCode::Sides;
  const bool undivided = perspective && set_.clipCodesValid;
  if (undivided && all) return;
  kelvor::Shape shape;  // its corners are written in place: copies would wait for them
  bool clear = true;    // far enough from the eye, and near enough to the view, to be exact on the screen
  for (int i = 0; i < n; ++i) {
    Vec3f p = projected_[vertices[i]];
    if (undivided) {
      clear &= p.z >= state_.depthScale / 2;
      p = projection_.divide(p);
      clear &= std::abs(p.x) <= 16384 && std::abs(p.y) <= 16384;
    }
    place(shape.corner[i], vertices[i], p);
  }
  if (!clear) {
    drawClipped(vertices[0], vertices[1], vertices[2], outside);
    if (n == 4) drawClipped(vertices[2], vertices[3], vertices[0], outside);
    return;
  }
  kelvor::findBands(shape, n, state_.clip);
  if (!shape.bands) return;
  shape.outside = outside;
  if (vertexColours_)
    for (int i = 0; i < n; ++i) setColours(shape.corner[i], vertices[i], shape.clockwise);
  if (texel_ != kelvor::Texel::None) {
    Corner corners[4];
    const bool cut = perspective && outside;
    for (int i = 0; i < n; ++i) {
      corners[i] = shape.corner[i];
      if (cut) place(corners[i], vertices[i], projected_[vertices[i]]);
    }
    shape.footprint = footprintOf(state_, corners, n,
                                  cut           ? CornerKind::Undivided
                                  : perspective ? CornerKind::Projected
                                                : CornerKind::Parallel);
  }
  faces_.add(state_, fills_[int(perspective ? kelvor::Road::Perspective : kelvor::Road::Screen)], shape, true);
}

void RDKelvor::drawClipped(size_t a, size_t b, size_t c, bool outside) {
  const size_t vertex[] = {a, b, c};
  Corner triangle[3];
  for (int i = 0; i < 3; ++i) place(triangle[i], vertex[i], projected_[vertex[i]]);
  const double turn = kelvor::turning(triangle[0], triangle[1], triangle[2]);
  if (!(turn < 0 || turn > 0)) return;
  const bool clockwise = turn > 0;
  if (vertexColours_)
    for (int i = 0; i < 3; ++i) setColours(triangle[i], vertex[i], clockwise);
  kelvor::Shape shape = kelvor::clippedTriangle(triangle[0], triangle[1], triangle[2], clockwise, state_);
  if (!shape.bands) return;
  shape.outside = outside;
  if (texel_ != kelvor::Texel::None) shape.footprint = footprintOf(state_, triangle, 3, CornerKind::Undivided);
  faces_.add(state_, fills_[int(kelvor::Road::Clipped)], shape, false);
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

void RDKelvor::drawMesh(uint32_t flags, const TessLists& lists, const Vec3f* elsewhere) {
  guarded([&] {
    if (!loadLists(lists, elsewhere)) return;
    if (lists.segmentCount) {
      const Restore unlit(lightingEnabled_, false);
      if (!prepareDraw(flags)) return;
      prepareLines(0);
      forEachNode(lists.segments, lists.segmentCount,
                  [&](const TessSegment& s) { drawSeparateSegment(s.vertex[0]->sequence, s.vertex[1]->sequence); });
    }
    if ((!lists.triangles && !lists.quads) || !prepareDraw(0)) return;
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
