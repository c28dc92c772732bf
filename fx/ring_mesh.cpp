#include "fx/ring_mesh.h"

#include <algorithm>

#include "base/batch_limits.h"
#include "draw/project.h"

size_t ringOf(const RingStack& stack, size_t ring) {
  if (!stack.closed || ring + 1 < stack.rings.size()) return ring;
  const Ring &first = stack.rings.front(), &last = stack.rings.back();
  const Vec3f gap = last.centre - first.centre;
  return dot(gap, gap) < 0.1f * dot(first.a, first.a) ? 0 : ring;
}

void RingMesh::begin(size_t faces) {
  for (auto* values : {&positions_, &normals_, &sideNormals_}) values->clear();
  texCoords_.clear(), rows_.clear(), groups_.clear();
  triangles_.clear(), quads_.clear();
  triangles_.reserve(3 * faces), quads_.reserve(4 * faces);
  open_[0] = open_[1] = 0;
  for (Cap& cap : caps_) cap.faces.indices = nullptr;
}

void RingMesh::addAttributes(const RingSurface& surface, const Ring* normals, size_t segments, float v) {
  if (normals) {
    Ring ring = *normals;
    ring.segments = segments;
    RingWalk walk(ring);
    for (size_t i = 0; i <= segments; ++i) {
      const Vec3f n = walk.next();
      normals_.push_back(surface.unitNormals ? n : to<float>(normalized(to<double>(n))));
    }
  }
  if (surface.texCoords)
    for (size_t i = 0; i <= segments; ++i) texCoords_.push_back({segments ? float(i) / float(segments) : 0, v});
}

void RingMesh::build(const ConeSet& set, bool blendsNormals) {
  const size_t n = set.rings[0].pointCount();
  begin(n);
  rows_ = {0, n, 2 * n}, hasRims_ = true;
  positions_.resize(2 * n);
  RingWalk walk(set.rings[0]);
  for (size_t i = 0; i < n; ++i) positions_[i] = walk.next();
  for (const float v : set.v) addAttributes(set, set.normals, n - 1, v);
  if (blendsNormals && set.normals) {
    sideNormals_ = normals_;
    matchNormals(set.rings[0], set.rings[1], *set.normals, n, &sideNormals_[n]);
  }
  matchRing(set.rings[1], n, &positions_[n], set.normals ? &normals_[n] : nullptr,
            set.texCoords ? &texCoords_[n] : nullptr);
  join();
  for (const bool last : {false, true})
    if (set.caps[last]) buildCap(last, set.rings[last], set.rings[!last].centre);
  closed_ = true;
  for (const bool last : {false, true}) closed_ &= caps_[last].faces.indices || set.rings[last].segments == 0;
}

void RingMesh::build(const RingStack& stack) {
  size_t faces = 0;
  for (size_t r = 1; r < stack.rings.size(); ++r)
    faces += std::max(stack.rings[r - 1].segments, stack.rings[r].segments);
  begin(faces);
  hasRims_ = !stack.closed;
  for (size_t r = 0; r < stack.rings.size(); ++r) {
    const size_t source = ringOf(stack, r);
    const Ring& ring = stack.rings[source];
    rows_.push_back(positions_.size());
    RingWalk walk(ring);
    for (size_t i = 0; i < ring.pointCount(); ++i) positions_.push_back(walk.next());
    addAttributes(stack, stack.normals ? &stack.normals[source] : nullptr, ring.segments, stack.v ? stack.v[r] : 0);
  }
  rows_.push_back(positions_.size());
  join();
  closed_ = true;
  for (const bool last : {false, true}) {
    const Ring &ring = last ? stack.rings.back() : stack.rings.front(),
               &next = last ? stack.rings[stack.rings.size() - 2] : stack.rings[1];
    if (stack.caps[last] && !stack.closed) buildCap(last, ring, next.centre);
    closed_ &= stack.closed || caps_[last].faces.indices || ring.isPoint();
  }
}

// Faces between neighbouring rows, which turn counterclockwise as their normals see them.
void RingMesh::join() {
  const Vec3f size = [&] {
    const FloatBox box = floatBounds({positions_.size(), positions_.data()});
    return box.max - box.min;
  }();
  const bool front = normals_.empty() || ringsFaceNormals(positions_.data(), normals_.data(), segments(0) + 1,
                                                          segments(1) + 1, dot(size, size) * 1e-12f);
  size_t firstVertex = 0;
  for (size_t r = 1; r + 1 < rows_.size(); ++r) {
    const size_t a = rows_[r - 1], b = rows_[r], last = rows_[r + 1] - 1;
    if (last - a > 0xFFFF) continue;  // more than 16 bits can number
    if (last - firstVertex >= batchLimits::faceVertices) {
      firstVertex = a;
      open_[0] = open_[1] = 0;
    }
    const auto add = [&](const size_t(&corners)[4]) {
      size_t face[4], n = 0;
      for (const size_t vertex : corners)
        if (n == 0 || (positions_[vertex] != positions_[face[n - 1]] && positions_[vertex] != positions_[face[0]]))
          face[n++] = vertex;
      if (n >= 3) addFace(firstVertex, last, FaceKind(n), face);
    };
    joinRings(positions_.data(), normals(), a, segments(r - 1), b, segments(r), front, add);
  }
}

void RingMesh::addFace(size_t firstVertex, size_t lastVertex, FaceKind kind, const size_t* vertices) {
  const bool isQuad = kind == FaceKind::Quads;
  const size_t corners = size_t(kind), most = corners * (isQuad ? batchLimits::quads : batchLimits::triangles);
  std::vector<uint16_t>& indices = isQuad ? quads_ : triangles_;
  size_t& open = open_[isQuad];
  if (open == 0 || groups_[open - 1].count + corners > most) {
    groups_.push_back({uint16_t(kind), 0, indices.data() + indices.size(), uint32_t(firstVertex), 0});
    open = groups_.size();
  }
  TriFaceGroup& group = groups_[open - 1];
  group.lastVertex = uint32_t(lastVertex);
  group.count = uint16_t(group.count + corners);
  for (size_t i = 0; i < corners; ++i) indices.push_back(uint16_t(vertices[i] - firstVertex));
}

void RingMesh::buildCap(bool last, const Ring& ring, const Vec3f& other) {
  const size_t n = ring.segments, first = positions_.size();
  if (n < 3 || n > 0xFFFF / 3) return;
  Cap& cap = caps_[last];
  const Vec3f normal = normalized(cross(ring.a, ring.b));
  const bool reversed = dot(normal, other - ring.centre) > 0;
  cap.normal = reversed ? -normal : normal;

  RingWalk points(ring);
  for (size_t i = 0; i < n; ++i) positions_.push_back(points.next());
  positions_.push_back(ring.centre);
  if (!normals_.empty()) normals_.resize(positions_.size(), cap.normal);
  if (!texCoords_.empty()) {
    // The texture stands upright along `a` and is not mirrored as seen from outside.
    RingWalk uvs({{0.5f, 0.5f, 0}, {0, 0.5f, 0}, {reversed ? 0.5f : -0.5f, 0, 0}, n});
    for (size_t i = 0; i < n; ++i) {
      const Vec3f uv = uvs.next();
      texCoords_.push_back({uv.x, uv.y});
    }
    texCoords_.push_back({0.5f, 0.5f});
    cap.width = 2 * length(ring.b), cap.height = 2 * length(ring.a);
  }
  cap.indices.clear();
  for (size_t i = 0; i < n; ++i) {
    const size_t next = i + 1 < n ? i + 1 : 0;
    for (const size_t vertex : {n, reversed ? next : i, reversed ? i : next}) cap.indices.push_back(uint16_t(vertex));
  }
  cap.faces = {TriFaceGroup::Triangles, uint16_t(3 * n), cap.indices.data(), uint32_t(first), uint32_t(first + n)};
}
