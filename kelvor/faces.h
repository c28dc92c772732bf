// Vertices to faces, in one way for those that are painted at once and those that wait.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>

#include "base/room.h"
#include "base/vec.h"
#include "draw/look.h"
#include "kelvor/lighting.h"
#include "kelvor/project.h"
#include "kelvor/raster/selection.h"
#include "kelvor/raster/shape.h"

namespace kelvor {

// The last vertices under the lights, so that faces share them. Neighbours are lit together.
class LitVertices {
 public:
  // Begins a draw with so many vertices.
  void begin(size_t count) {
    count_ = count, mask_ = std::bit_ceil(std::min((count + together - 1) / together, most)) - 1;
    for (size_t i = 0; i <= mask_; ++i) group_[i] = none;
  }
  // Calls light(first, count, out) for those that are not there.
  template <class Light>
  const LitColour& get(size_t vertex, bool back, Light light) {
    const size_t group = vertex / together, at = group & mask_, key = 2 * group + back;
    LitColour* const lit = lit_ + at * together;
    if (group_[at] != key) {
      const size_t first = group * together;
      light(first, std::min(count_ - first, together), lit);
      group_[at] = key;
    }
    return lit[vertex % together];
  }

 private:
  static constexpr size_t together = 16, most = 256, none = size_t(-1);
  size_t count_ = 0, mask_ = 0, group_[most];
  LitColour lit_[most * together];
};

// Numbers of vertices, some for each face, in one of two sizes.
struct FaceList {
  int corners = 3;
  size_t count = 0;  // of faces
  const uint16_t* narrow = nullptr;
  const uint32_t* wide = nullptr;
  size_t operator[](size_t i) const { return narrow ? narrow[i] : wide[i]; }
};

// The vertices of a draw, and how they are seen.
struct FaceSource {
  size_t count = 0;
  const Vec3f *positions = nullptr, *normals = nullptr, *colours = nullptr;
  const Vec2f* texCoords = nullptr;
  const Vec3f *projectiveTexCoords = nullptr, *projected = nullptr;
  const uint8_t* clipCodes = nullptr;  // null: all vertices lie in the view, and are on the raster
  const Lighting* lighting = nullptr;  // null: unlit
  Vec3f constantNormal;                // where normals are missing
  LitVertices* lit = nullptr;          // of the thread that asks
  Projection projection;
  bool textured = false, vertexColours = false, multiplyPass = false;
  bool halvesFlat = false;    // flat quads become two triangles
  float alpha = 1, gain = 1;  // the second on colours without light
  bool operator==(const FaceSource&) const = default;

  template <class Out>
  void faces(const KelvorDrawState& state, const FaceList& list, Out&& out) const {
    if (out.patches && patch(state, list, out)) return;
    if (out.little && list.corners == 3 && list.count >= worthGrouping) return triangles(state, list, out);
    const auto n = size_t(list.corners);
    for (size_t i = 0, end = list.count * n; i < end; i += n) {
      const size_t vertices[] = {list[i], list[i + 1], list[i + 2], list[i + n - 1]};
      face(state, vertices, list.corners, out);
    }
  }

 private:
  static constexpr size_t worthGrouping = 6;  // triangles of a draw

  // Hands a triangle or quad to `out`, by one of three roads: on the screen, in perspective, or cut in front of the
  // eye. `out` has a shape to write in, takes faces in one colour without bands, flat(road, corners), and others
  // finished, shaped(road, corners).
  template <class Out>
  void face(const KelvorDrawState& state, const size_t* vertices, int n, Out& out) const;
  // The same for triangles, many at once. `out` has room for small ones, addLittle(top, end).
  template <class Out>
  void triangles(const KelvorDrawState& state, const FaceList& list, Out& out) const;
  // Triangles that lie close together, at one depth: `out` takes their corners at once, patch(patch, corners). False
  // for others.
  template <class Out>
  bool patch(const KelvorDrawState& state, const FaceList& list, Out& out) const;
  void place(Corner& corner, size_t vertex, const Vec3f& at) const;
  bool isFlat(const size_t* quad) const;
  // Lit from the side that is seen. Unlit colours are written to `room`.
  const LitColour& colourOf(size_t vertex, bool clockwise, LitColour& room) const;
  void setColours(Corner& corner, size_t vertex, bool clockwise) const {
    LitColour room;
    const LitColour& c = colourOf(vertex, clockwise, room);
    std::copy_n(c.diffuse, 3, corner.diffuse), std::copy_n(c.specular, 3, corner.specular);
  }
  template <class Out>
  void clipped(const KelvorDrawState& state, const size_t (&vertex)[3], Out& out) const;
};

inline const LitColour& FaceSource::colourOf(size_t vertex, bool clockwise, LitColour& room) const {
  if (!lighting) {
    const Vec3f c = multiplyPass ? filterOf(colours[vertex], alpha) : colours[vertex];
    return room = {{c.x * gain, c.y * gain, c.z * gain}, {}};
  }
  const bool back = clockwise != projection.mirrored;
  return lit->get(vertex, back, [&](size_t first, size_t n, LitColour* out) {
    const auto from = [first](const Vec3f* all) { return all ? all + first : nullptr; };
    lighting->light({from(positions), from(normals), from(colours), constantNormal, back, projection.perspective}, n,
                    out);
    for (size_t i = 0; !textured && i < n; ++i)  // highlights lie apart on images alone
      for (size_t k = 0; k < 3; ++k) out[i].diffuse[k] += out[i].specular[k], out[i].specular[k] = 0;
  });
}

// A corner there, with the texture coordinates of its vertex.
inline void FaceSource::place(Corner& corner, size_t vertex, const Vec3f& at) const {
  corner.x = at.x, corner.y = at.y, corner.z = at.z;
  if (!textured) return;
  if (texCoords)
    corner.texture[0] = texCoords[vertex].x, corner.texture[1] = texCoords[vertex].y, corner.texture[2] = 1;
  else
    for (int k = 0; k < 3; ++k) corner.texture[k] = projectiveTexCoords[vertex][k];
}

// Whether each diagonal of a quad parts the other two corners. Seen edge-on, a quad may fold, and then bands between
// its left and its right side miss a part of it.
inline bool isConvex(const std::array<Corner, 4>& c) {
  const auto parts = [](const Corner& a, const Corner& b, const Corner& p, const Corner& q) {
    const float x = b.x - a.x, y = b.y - a.y;
    return (x * (p.y - a.y) - y * (p.x - a.x)) * (x * (q.y - a.y) - y * (q.x - a.x)) <= 0;
  };
  return parts(c[0], c[2], c[1], c[3]) && parts(c[1], c[3], c[0], c[2]);
}

// A pixel is filled by what lies at its corner, but its texel lies inside. One that is blended with others is seen at
// the middle of the pixel: a texture stays sharp where it is as large as it is. Others are seen so near to the corner
// that only on the border between two texels it makes a difference.
inline void lookInside(Shape& shape, int n, CornerKind kind, const KelvorDrawState& state) {
  const Footprint& f = shape.footprint;
  const Vec2f way = state.texture->intoPixel * (state.texture->linear ? 1 : 1.0f / 32);
  const float rise = 2 * (f.halfDzdx * way.x + f.halfDzdy * way.y);  // of the depth, which the coordinates go with
  const float u = f.dudx * way.x + f.dudy * way.y + f.fromU * rise;
  const float v = f.dvdx * way.x + f.dvdy * way.y + f.fromV * rise;
  for (int i = 0; i < n; ++i) {
    Corner& c = shape.corner[i];
    const float inverse = kind == CornerKind::Parallel    ? 1
                          : kind == CornerKind::Undivided ? c.z / state.depthScale
                                                          : 1 / c.z;
    const float most = -0.5f / std::min(rise * inverse, -0.5f);  // not beyond the horizon
    const float k = c.texture[2] * inverse * most;
    c.texture[0] += u * k, c.texture[1] += v * k, c.texture[2] += rise * k;
  }
}

// Whether the texture of a face is as even on the screen as in a parallel view: that of a line with a width in pixels
// is, however deep the line runs.
inline bool hasEvenTexture(const Corner* corners, int n) {
  const auto weight = [](const Corner& c) { return c.texture[2] * c.z; };
  return std::all_of(corners + 1, corners + n, [&, first = weight(corners[0])](const Corner& c) {
    return std::abs(weight(c) - first) <= std::abs(first) * 1e-3f;
  });
}

// Whether lamps may light the corners of a quad so unevenly that one sees it. Bands between its sides then show others
// from each place, and as soon as it comes near the eye. Colours do not count: all passes give a pixel one depth.
inline bool isWide(const std::array<Corner, 4>& c) {
  constexpr float least = 16;  // pixels
  const auto reaches = [](const Corner& a, const Corner& b) {
    return std::abs(a.x - b.x) > least || std::abs(a.y - b.y) > least;
  };
  return reaches(c[0], c[2]) || reaches(c[1], c[3]);
}
// Round faces are not: as quads they show no creases.
inline bool FaceSource::isFlat(const size_t* quad) const {
  if (!normals) return true;
  const Vec3f turn = normals[quad[0]] - normals[quad[2]], other = normals[quad[1]] - normals[quad[3]];
  return dot(turn, turn) + dot(other, other) < 1e-6f;
}

template <class Out>
void FaceSource::face(const KelvorDrawState& state, const size_t* vertices, int n, Out& out) const {
  uint8_t all = 0xFF, any = 0;
  for (int i = 0; i < n; ++i) {
    if (vertices[i] >= count) return;
    if (clipCodes) all &= clipCodes[vertices[i]], any |= clipCodes[vertices[i]];
  }
  if (any & ClipCode::NotFinite) return;
  const bool perspective = projection.perspective, outside = any & ClipCode::Sides;
  const bool undivided = perspective && clipCodes;
  if (clipCodes && all && (undivided || !state.changesHidden())) return;
  Shape& shape = out.shape;  // its corners are written in place: copies would wait for them
  bool clear = true;         // far enough from the eye, and near enough to the view, to be exact on the screen
  for (int i = 0; i < n; ++i) {
    Vec3f p = projected[vertices[i]];
    if (undivided) {
      p = projection.divide(p);
      clear &= isExact(p);
    }
    place(shape.corner[i], vertices[i], p);
  }
  if (!clear) {
    clipped(state, {vertices[0], vertices[1], vertices[2]}, out);
    if (n == 4) clipped(state, {vertices[2], vertices[3], vertices[0]}, out);
    return;
  }
  const auto halve = [&] {
    const size_t second[] = {vertices[2], vertices[3], vertices[0]};
    face(state, vertices, 3, out), face(state, second, 3, out);
  };
  if (n == 4 && (!isConvex(shape.corner) || (halvesFlat && isWide(shape.corner) && isFlat(vertices)))) return halve();
  // Pictures that face the viewer, as icons do, are the same in all views.
  const bool isFacing = textured && !vertexColours &&
                        std::all_of(shape.corner.begin() + 1, shape.corner.begin() + n,
                                    [&](const Corner& c) { return c.z == shape.corner[0].z; });
  const bool deep = perspective && !isFacing;
  const Road road = deep ? Road::Perspective : Road::Screen;
  if (!vertexColours && !textured) return out.flat(road, n);
  shape.bands = 0;
  findBands(shape, n, state.clip);
  if (!shape.bands) return;
  if (vertexColours)
    for (int i = 0; i < n; ++i) setColours(shape.corner[i], vertices[i], shape.clockwise);
  if (textured) {
    Corner corners[4];
    const bool even = projectiveTexCoords && hasEvenTexture(shape.corner.data(), n), cut = deep && outside && !even;
    const CornerKind kind = deep && !even ? CornerKind::Projected : CornerKind::Parallel;
    for (int i = 0; i < n; ++i) {
      corners[i] = shape.corner[i];
      if (cut) place(corners[i], vertices[i], projected[vertices[i]]);
    }
    shape.footprint = footprintOf(state, corners, n, cut ? CornerKind::Undivided : kind);
    lookInside(shape, n, kind, state);
  }
  out.shaped(road, n);
}

template <class Out>
bool FaceSource::patch(const KelvorDrawState& state, const FaceList& list, Out& out) const {
  constexpr size_t most = 3 * Patch::mostTriangles;  // corners
  if (list.corners != 3 || 3 * list.count > most || count > most || (clipCodes && projection.perspective)) return false;
  Patch patch;
  for (size_t i = 0; i < count; ++i)
    if (!patch.add(projected[i], state, Patch::rows)) return false;
  Room<Vec2f, most> corners;
  size_t found = 0;
  for (size_t i = 0; i < 3 * list.count; i += 3) {
    if (list[i] >= count || list[i + 1] >= count || list[i + 2] >= count) continue;
    for (size_t k = i; k < i + 3; ++k) corners[found++] = {projected[list[k]].x, projected[list[k]].y};
  }
  if (found) out.patch(patch, {corners.data(), found});
  return true;
}

template <class Out>
void FaceSource::triangles(const KelvorDrawState& state, const FaceList& list, Out& out) const {
  const bool divide = projection.perspective && clipCodes, dropsOutside = divide || !state.changesHidden();
  for (size_t next = 0, end = 3 * list.count; next < end;) {
    LittleVertices group{projected, divide};
    for (; next < end && group.count < LittleVertices::most; next += 3) {
      const size_t v[] = {list[next], list[next + 1], list[next + 2]};
      if (v[0] >= count || v[1] >= count || v[2] >= count) continue;
      if (clipCodes) {
        const uint8_t a = clipCodes[v[0]], b = clipCodes[v[1]], c = clipCodes[v[2]], any = a | b | c;
        if (any & ClipCode::NotFinite || (dropsOutside && a & b & c)) continue;
      }
      for (int i = 0; i < 3; ++i) group.vertex[i][group.count] = int32_t(v[i]);
      ++group.count;
    }
    FoundOutline found[LittleVertices::most];
    out.little->outlines(state, group, found);
    for (int i = 0; i < group.count; ++i) {
      const Outline& o = found[i].outline;
      if (o.flags & Outline::Alone) {
        const size_t v[] = {size_t(group.vertex[0][i]), size_t(group.vertex[1][i]), size_t(group.vertex[2][i])};
        face(state, v, 3, out);
      } else if (o.top < o.end) {
        LittleFace& f = out.addLittle(o.top, o.end);
        f.outline = o;
        LitColour room;
        for (int k = 0; vertexColours && k < 3; ++k)
          std::copy_n(colourOf(size_t(found[i].vertex[k]), o.flags & Outline::Clockwise, room).diffuse, 3, f.colour[k]);
      }
    }
  }
}

template <class Out>
void FaceSource::clipped(const KelvorDrawState& state, const size_t (&vertex)[3], Out& out) const {
  Corner triangle[3];
  for (int i = 0; i < 3; ++i) place(triangle[i], vertex[i], projected[vertex[i]]);
  const double turn = turning(triangle[0], triangle[1], triangle[2]);
  if (!(turn < 0 || turn > 0)) return;
  const bool clockwise = turn > 0;
  if (vertexColours)
    for (int i = 0; i < 3; ++i) setColours(triangle[i], vertex[i], clockwise);
  out.shape = clippedTriangle(triangle[0], triangle[1], triangle[2], clockwise, state);
  if (!out.shape.bands) return;
  if (textured) {
    out.shape.footprint = footprintOf(state, triangle, 3, CornerKind::Undivided);
    lookInside(out.shape, 4, CornerKind::Undivided, state);
  }
  out.shaped(Road::Clipped, 4);
}

}  // namespace kelvor
