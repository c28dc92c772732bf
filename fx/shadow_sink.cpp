#include "fx/shadow_sink.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "base/batch_limits.h"
#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/rdglib_d3d.h"
#include "kelvor/rdkelvor.h"
#include "resources/texture.h"

// Copies of casters, so that their volumes can be made while others are still drawn.
class ShadowSink::Batch final : public kelvor::ShadowCounts::Casters {
 public:
  explicit Batch(const ShadowSink& sink) : sink_(sink) {}

  bool isFull() const { return points_.size() > mostPoints; }
  void reset() { points_.clear(), normals_.clear(), faces_.clear(), casters_.clear(); }
  void makeRoom(size_t threads) {
    if (volumes_.size() < threads) volumes_.resize(threads);
  }

  // Begins a caster. Normals are those of a smooth surface, or null.
  void add(size_t vertices, const Vec3f* points, const Vec3f* normals) {
    begin(vertices, normals);
    points_.insert(points_.end(), points, points + vertices);
    if (normals) normals_.insert(normals_.end(), normals, normals + vertices);
  }
  template <class Index>
  void addFace(const Index* v, size_t corners) {
    const auto at = [&](size_t i) { return uint32_t(v[i]); };
    faces_.push_back({at(0), at(1), at(2), at(corners - 1)});  // a triangle has its last corner twice
    casters_.back().end = faces_.size();
  }
  // One that gets its corners face by face, numbered from 0; others are like `any` of them.
  void addSmooth(size_t vertices, const TessVertex& any) {
    begin(vertices, true), casters_.back().ordered = true;
    points_.resize(points_.size() + vertices, any.position), normals_.resize(normals_.size() + vertices, any.normal);
  }
  void setCorner(const TessVertex& v) {
    const Caster& c = casters_.back();
    points_[c.point + v.sequence] = v.position, normals_[c.normal + v.sequence] = v.normal;
  }

  size_t size() const override { return casters_.size(); }
  void addFaces(size_t caster, size_t thread, kelvor::ShadowCounts::Counter& counter) override {
    const size_t first = casters_[caster].point,
                 end = caster + 1 < casters_.size() ? casters_[caster + 1].point : points_.size();
    if (!counter.begin({&points_[first], end - first})) return;
    makeVolume(caster, thread, [&](int corners, std::span<const Vec3f> vertices) { counter.add(corners, vertices); });
  }
  // Calls take(corners, vertices) for the faces of a volume, each with vertices of its own.
  template <class Take>
  void makeVolume(size_t caster, size_t thread, Take take) {
    const Caster& c = casters_[caster];
    const Vec3f *const points = &points_[c.point], *const normals = c.smooth ? &normals_[c.normal] : nullptr;
    ShadowVolume& volume = volumes_[thread];
    volume.build(sink_.light, sink_.nearDepth, c.closed, c.vertices, [&](ShadowVolume::VisitFace visit) {
      for (size_t i = c.face; i < c.end; ++i) {
        const std::array<uint32_t, 4>& v = faces_[i];
        ShadowVolume::Face face{{}, v[2] == v[3] ? size_t(3) : 4};
        face.ordered = c.ordered;
        for (size_t k = 0; k < face.count; ++k) face.corners[k] = points + v[k];
        if (normals) sink_.addSurface(face, {normals + v[0], normals + v[1], normals + v[2], normals + v[3]});
        visit(face);
      }
    });
    take(4, volume.quads()), take(3, volume.triangles());
    // Nearer than the faces themselves by the size of a pixel or two, or farther, on the same pixels.
    const RDRenderState& view = *sink_.context_->renderState;
    const auto takeBeside = [&](std::vector<Vec3f>& faces, float pixels) {
      const float way = pixels / view.pixelsPerUnit[0], scale = 1 - way / view.def.distance;
      for (Vec3f& p : faces) p = view.def.perspective ? p * scale : Vec3f{p.x, p.y, p.z + way};
      if (!faces.empty()) take(3, faces);
    };
    takeBeside(volume.casters(), -1);
    takeBeside(volume.fading(), 1);
    if (!c.closed) return;
    // What lies behind the faces keeps its shadow.
    for (size_t i = 0; i < volume.fading().size(); i += 3) std::swap(volume.fading()[i], volume.fading()[i + 2]);
    takeBeside(volume.fading(), -2);
  }

 private:
  static constexpr size_t mostPoints = 1 << 14;
  struct Caster {
    size_t point, normal, face, end, vertices;
    bool smooth;
    bool closed;           // by itself, for it is not seen wherever it covers something
    bool ordered = false;  // as faces of a volume are
  };

  void begin(size_t vertices, bool smooth) {
    const bool closed = sink_.hasHoles() || sink_.comesLater();
    casters_.push_back({points_.size(), normals_.size(), faces_.size(), faces_.size(), vertices, smooth, closed});
  }

  const ShadowSink& sink_;
  std::vector<Vec3f> points_, normals_;
  std::vector<std::array<uint32_t, 4>> faces_;
  std::vector<Caster> casters_;
  std::vector<ShadowVolume> volumes_;  // of each thread
};

ShadowSink::ShadowSink() = default;
ShadowSink::~ShadowSink() = default;

// The shadow of a smooth surface on itself begins where the light has faded, or its border would follow the faces:
// those that still have light at a corner are told, with their normal on the side that is seen. Where that side is
// hollow along the rays, as within a tank, the light does not fade: what turns towards it there lies in the shadow.
void ShadowSink::addSurface(ShadowVolume::Face& face, const Vec3f* const (&normals)[4]) const {
  for (size_t i = 0; i < face.count; ++i) face.surface += *normals[i];
  const Vec3f& place = *face.corners[0];
  const bool back = (context_->renderState->def.perspective ? -dot(face.surface, place) : face.surface.z) < 0;
  const float side = back ? -1.0f : 1.0f;
  const auto rayAt = [this](const Vec3f& p) { return light.hasPosition ? p - light.position : light.direction; };
  bool lit = false;
  for (size_t i = 0; i < face.count; ++i) lit |= dot(*normals[i], rayAt(*face.corners[i])) * side < 0;
  if (!lit) return;
  // How the normal turns along the ray. Long faces lie aslant to it, so two lines across them tell.
  const size_t last = face.count - 1;
  const Vec3f ray = rayAt(place), a = *face.corners[2] - place, b = *face.corners[last] - *face.corners[1];
  const Vec3f across = cross(a, b);
  const float alongA = dot(*normals[2] - *normals[0], ray), alongB = dot(*normals[last] - *normals[1], ray);
  const bool hollow = dot(cross(b, across) * alongA + cross(across, a) * alongB, ray) * side < 0;
  if (!hollow) face.fading = face.surface * side;
}

void ShadowSink::faces(const FaceSet& set) {
  Batch& batch = begin();
  batch.add(set.vertexCount, inView({set.vertexCount, set.positions}, view_), nullptr);
  forEachFace(set.kind, set.indexCount, set.indices, set.vertexCount,
              [&](const uint16_t* indices, size_t count) { batch.addFace(indices, count); });
  end();
}

void ShadowSink::lists(const TessLists& lists) {
  const TessVertex* const any = lists.triangles ? lists.triangles->vertex[0]
                                : lists.quads   ? lists.quads->vertex[0]
                                                : nullptr;
  if (!any) return;
  Batch& batch = begin();
  batch.addSmooth(lists.vertexCount, *any);
  const auto addNode = [&](const auto& node) {
    uint32_t numbers[4], n = 0;
    for (const TessVertex* v : node.vertex) numbers[n++] = v->sequence, batch.setCorner(*v);
    batch.addFace(numbers, n);
  };
  forEachNode(lists.triangles, lists.triangleCount, addNode);
  forEachNode(lists.quads, lists.quadCount, addNode);
  end();
}

void ShadowSink::mesh(const MeshSet& set) {
  Batch& batch = begin();
  batch.add(set.vertexCount, set.points, set.smooth ? set.normals : nullptr);
  set.forEachFace([&](const size_t* vertices, size_t count) { batch.addFace(vertices, count); });
  end();
}

bool ShadowSink::comesLater() const {
  return withCasters || (!context_->shadowSlot && waitsLikeGlass(*context_, options_->role, options_->texture));
}

ShadowSink::Batch& ShadowSink::begin() {
  if (!current_) other_ = std::make_unique<Batch>(*this), current_ = std::make_unique<Batch>(*this);
  return *current_;
}

void ShadowSink::end() {
  if (context_->deviceGlib) {
    current_->makeRoom(1);
    drawOn(*context_->deviceGlib);
    return current_->reset();
  }
  if (!context_->softTarget) return current_->reset();
  if (!current_->isFull()) return;
  handOver();
}

void ShadowSink::handOver() {
  if (!current_->size()) return;  // the others may still have theirs
  kelvor::ShadowCounts& counts = context_->softTarget->shadowCounts();
  current_->makeRoom(counts.threads());
  counts.add(*current_);
  std::swap(current_, other_);
  current_->reset();
}

void ShadowSink::finish() {
  if (!current_ || !context_->softTarget) return;
  handOver();
  context_->softTarget->shadowCounts().finish();
}

bool ShadowSink::hasHoles() const {
  const TextureRecord* const texture = options_->texture ? options_->texture : context_->fillTexture;
  return texture && texture->alphaMode;
}

void ShadowSink::drawOn(RDGlibD3D& device) {
  constexpr size_t most = batchLimits::faceVertices / 12 * 12;
  static const auto numbers = [] {
    std::array<uint16_t, most> n;
    std::iota(n.begin(), n.end(), uint16_t(0));
    return n;
  }();
  // Those before it were cut short.
  current_->makeVolume(current_->size() - 1, 0, [&](int corners, std::span<const Vec3f> vertices) {
    for (size_t first = 0; first < vertices.size(); first += most) {
      const size_t count = std::min(most, vertices.size() - first);
      device.faces({.kind = FaceKind(corners),
                    .indexCount = count,
                    .indices = numbers.data(),
                    .vertexCount = count,
                    .positions = &vertices[first]},
                   false);
    }
  });
  device.endVolume();
}
