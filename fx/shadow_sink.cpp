#include "fx/shadow_sink.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "base/batch_limits.h"
#include "draw/draw_context.h"
#include "draw/rdglib_d3d.h"
#include "kelvor/rdkelvor.h"

void ShadowSink::faces(const FaceSet& set) {
  const Vec3f* points = inView({set.vertexCount, set.positions}, view_);
  draw(set.vertexCount, [&](ShadowVolume::VisitFace visit) {
    forEachFace(set.kind, set.indexCount, set.indices, set.vertexCount, [&](const uint16_t* indices, size_t count) {
      ShadowVolume::Face face{{}, count};
      for (size_t i = 0; i < count; ++i) face.corners[i] = points + indices[i];
      visit(face);
    });
  });
}

// The shadow of a smooth surface on itself begins where the light has faded, or its border would follow the faces:
// those that still have light at a corner are told, with their normal on the side that is seen.
void ShadowSink::addSurface(ShadowVolume::Face& face, const Vec3f* const* normals) const {
  for (size_t i = 0; i < face.count; ++i) face.surface += *normals[i];
  const Vec3f& place = *face.corners[0];
  const bool back = (context_->renderState->def.perspective ? -dot(face.surface, place) : face.surface.z) < 0;
  for (size_t i = 0; i < face.count; ++i) {
    const float away = dot(*normals[i], light.hasPosition ? *face.corners[i] - light.position : light.direction);
    if (back ? away > 0 : away < 0) face.fading = back ? -face.surface : face.surface;
  }
}

void ShadowSink::lists(const TessLists& lists) {
  draw(lists.vertexCount, [&](ShadowVolume::VisitFace visit) {
    const auto visitNode = [&](const auto& node) {
      ShadowVolume::Face face{};
      const Vec3f* normals[4];
      for (const TessVertex* v : node.vertex)
        normals[face.count] = &v->normal, face.corners[face.count++] = &v->position;
      addSurface(face, normals);
      visit(face);
    };
    forEachNode(lists.triangles, lists.triangleCount, visitNode);
    forEachNode(lists.quads, lists.quadCount, visitNode);
  });
}

void ShadowSink::mesh(const MeshSet& set) {
  const bool smooth = set.smooth && set.normals;
  draw(set.vertexCount, [&](ShadowVolume::VisitFace visit) {
    set.forEachFace([&](const size_t* vertices, size_t count) {
      ShadowVolume::Face face{{}, count};
      const Vec3f* normals[4];
      for (size_t i = 0; i < count; ++i) {
        face.corners[i] = set.points + vertices[i];
        if (smooth) normals[i] = set.normals + vertices[i];
      }
      if (smooth) addSurface(face, normals);
      visit(face);
    });
  });
}

// Copies of casters, so that their volumes can be made while others are still drawn.
class ShadowSink::Batch final : public kelvor::ShadowCounts::Casters {
 public:
  explicit Batch(const ShadowSink& sink) : sink_(sink) {}

  bool isFull() const { return corners_.size() > mostCorners; }
  void reset() { corners_.clear(), faces_.clear(), casters_.clear(); }
  void add(size_t edges, FunctionRef<void(ShadowVolume::VisitFace)> forEachFace) {
    casters_.push_back({faces_.size(), 0, edges, sink_.withCasters});
    forEachFace([this](const ShadowVolume::Face& face) {
      faces_.push_back({corners_.size(), face.count, face.surface, face.fading});
      for (size_t i = 0; i < face.count; ++i) corners_.push_back(*face.corners[i]);
    });
    casters_.back().end = faces_.size();
  }
  void makeRoom(size_t threads) {
    if (volumes_.size() < threads) volumes_.resize(threads);
  }

  size_t size() const override { return casters_.size(); }
  void addFaces(size_t caster, size_t thread, kelvor::ShadowCounts::Counter& counter) override {
    const Caster& c = casters_[caster];
    const auto forEachFace = [&](ShadowVolume::VisitFace visit) {
      for (size_t i = c.first; i < c.end; ++i) {
        const Copy& copy = faces_[i];
        ShadowVolume::Face face{{}, copy.count, copy.surface, copy.fading};
        for (size_t k = 0; k < copy.count; ++k) face.corners[k] = &corners_[copy.first + k];
        visit(face);
      }
    };
    sink_.build(volumes_[thread], c.closed, c.edges, forEachFace,
                [&](int corners, const std::vector<Vec3f>& vertices) { counter.add(corners, vertices); });
  }

 private:
  static constexpr size_t mostCorners = 1 << 15;
  struct Copy {
    size_t first, count;
    Vec3f surface, fading;
  };
  struct Caster {
    size_t first, end, edges;  // faces
    bool closed;               // by itself, for it is not in the depth buffer
  };

  const ShadowSink& sink_;
  std::vector<Vec3f> corners_;
  std::vector<Copy> faces_;
  std::vector<Caster> casters_;
  std::vector<ShadowVolume> volumes_;  // of each thread
};

ShadowSink::ShadowSink() = default;
ShadowSink::~ShadowSink() = default;

void ShadowSink::release() {
  volume_ = {};
  view_ = {};
  current_ = nullptr, other_ = nullptr;
}

void ShadowSink::finish() {
  RDKelvor* const kelvor = context_->softTarget;
  if (!current_ || !kelvor) return;
  kelvor->shadowCounts().add(*current_);
  kelvor->shadowCounts().finish();
  current_->reset();
}

void ShadowSink::draw(size_t edges, FunctionRef<void(ShadowVolume::VisitFace)> forEachFace) {
  if (RDGlibD3D* const device = context_->deviceGlib) return drawOn(*device, edges, forEachFace);
  if (!context_->softTarget) return;
  kelvor::ShadowCounts& counts = context_->softTarget->shadowCounts();
  if (!current_) current_ = std::make_unique<Batch>(*this), other_ = std::make_unique<Batch>(*this);
  current_->makeRoom(counts.threads());
  current_->add(edges, forEachFace);
  if (!current_->isFull()) return;
  counts.add(*current_);
  std::swap(current_, other_);
  current_->reset();
}

// Calls addFaces(corners, vertices) for the faces of a volume, each with vertices of its own.
template <class AddFaces>
void ShadowSink::build(ShadowVolume& volume, bool closed, size_t edges,
                       FunctionRef<void(ShadowVolume::VisitFace)> forEachFace, AddFaces addFaces) const {
  volume.build(light, nearDepth, closed, edges, forEachFace);
  addFaces(4, volume.quads()), addFaces(3, volume.triangles());
  if (volume.fading().empty()) return;
  // Nearer than the faces themselves by the size of a pixel, on the same pixels.
  const RDRenderState& view = *context_->renderState;
  const float pixel = 1 / view.pixelsPerUnit[0], nearer = view.def.perspective ? 1 - pixel / view.def.distance : 1;
  for (Vec3f& p : volume.fading()) p = view.def.perspective ? p * nearer : Vec3f{p.x, p.y, p.z + pixel};
  addFaces(3, volume.fading());
}

void ShadowSink::drawOn(RDGlibD3D& device, size_t edges, FunctionRef<void(ShadowVolume::VisitFace)> forEachFace) {
  constexpr size_t most = batchLimits::faceVertices / 12 * 12;
  static const auto numbers = [] {
    std::array<uint16_t, most> n;
    std::iota(n.begin(), n.end(), uint16_t(0));
    return n;
  }();
  build(volume_, withCasters, edges, forEachFace, [&](int corners, const std::vector<Vec3f>& vertices) {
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
}
