// Lit faces that wait as they were drawn: in element coordinates, as the rings of a solid, or with vertices that are
// placed. Any thread can do the rest: place them, light them and cut them.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/packed.h"
#include "base/point_placement.h"
#include "base/vec.h"
#include "draw/rdfx.h"
#include "kelvor/faces.h"
#include "kelvor/solid_faces.h"
#include "kelvor/view_input.h"

namespace kelvor {

struct FaceWork {
  // One of these: faces of vertices, the side of a cone or one through many rings.
  FaceList faces;
  const ConeSet* cone = nullptr;
  const RingStack* rings = nullptr;

  // The vertices, in element coordinates unless they are `projected`.
  size_t count = 0;
  const Vec3f *positions = nullptr, *normals = nullptr;
  bool areStored = false;  // these arrays and the indices: they need no copy
  Vec3f normal;            // in view coordinates, where those are missing
  const Vec3f *projected = nullptr, *colours = nullptr, *projectiveTexCoords = nullptr;
  const Vec2f* texCoords = nullptr;
  const uint8_t* clipCodes = nullptr;
  Vec3d origin;  // how others are placed
  Mat3d rotation;
  Mat3f normalMatrix;

  float tolerance2 = 0;  // of the solids
  bool insideView = false;
  uint16_t draw = 0;
  const FaceSource* seen = nullptr;  // without vertices and lights
  const Lighting* lighting = nullptr;

  // How many faces on the screen it makes at most: quads may become two.
  size_t mostFaces() const {
    return cone    ? 2 * kelvor::mostFaces(*cone)
           : rings ? 2 * kelvor::mostFaces(*rings)
                   : faces.count * size_t(faces.corners - 2);
  }
  // How many vertices the thread has to keep for it.
  size_t mostVertices() const {
    return cone ? kelvor::mostVertices(*cone) : rings ? kelvor::mostVertices(*rings) : projected ? 0 : count;
  }
};

// The work of one thread. Keeps its memory from one draw to the next.
class FaceMaker {
 public:
  // Work needs room for all that it makes: threads ask for no memory.
  bool hasRoom(size_t vertices, size_t faces) const { return vertices <= vertices_ && faces <= faces_; }
  void makeRoom(size_t vertices, size_t faces) {
    vertices = std::bit_ceil(std::max(vertices, vertices_)), faces = std::bit_ceil(std::max(faces, faces_));
    for (auto* all : {&positions_, &normals_, &projected_}) all->reserve(vertices);
    clipCodes_.reserve(vertices), solids_.reserve(vertices, faces);
    vertices_ = vertices, faces_ = faces;
  }
  // Of vertices that are placed.
  template <class Out>
  void make(FaceSource source, const FaceList& faces, const KelvorDrawState& state, Out&& out) {
    source.lit = &lit_;
    if (source.lighting) lit_.begin(source.count);
    source.faces(state, faces, out);
  }
  template <class Out>
  void make(const FaceWork& work, const KelvorDrawState& state, Out&& out) {
    const auto take = [&](const SolidFaces::Part& part) { paint(work, part, state, out); };
    if (work.cone) return solids_.make(*work.cone, work.tolerance2, take);
    if (work.rings) return solids_.make(*work.rings, work.tolerance2, take);
    if (work.projected) {
      FaceSource source = *work.seen;
      source.lighting = work.lighting;
      source.count = work.count, source.positions = work.positions, source.normals = work.normals;
      source.constantNormal = work.normal, source.colours = work.colours, source.texCoords = work.texCoords;
      source.projectiveTexCoords = work.projectiveTexCoords;
      source.projected = work.projected, source.clipCodes = work.clipCodes;
      return make(source, work.faces, state, out);
    }
    positions_.resize(work.count), normals_.resize(work.normals ? work.count : 0);
    const PointPlacement toView(work.rotation, work.origin);
    toView(work.count, work.positions, positions_.data());
    const PackedTurn turned(work.normalMatrix);
    for (size_t i = 0; i < normals_.size(); ++i) store(normals_[i], turned(work.normals[i]));
    take({work.count, positions_.data(), work.normals ? normals_.data() : nullptr, &work.normal, work.faces});
  }

 private:
  template <class Out>
  void paint(const FaceWork& work, const SolidFaces::Part& part, const KelvorDrawState& state, Out& out) {
    FaceSource source = *work.seen;
    source.lighting = work.lighting;
    source.count = part.count, source.positions = part.positions, source.normals = part.normals;
    if (!part.normals) source.constantNormal = towardsEye(*part.normal, *part.positions, source.projection.perspective);
    projected_.resize(part.count);
    source.projected = projected_.data();
    if (!work.insideView || !source.projection.project(part.count, part.positions, projected_.data())) {
      clipCodes_.resize(part.count);
      source.projection.clip(part.count, part.positions, projected_.data(), clipCodes_.data());
      source.clipCodes = clipCodes_.data();
    }
    make(source, part.faces, state, out);
  }

  size_t vertices_ = 0, faces_ = 0;
  SolidFaces solids_;
  std::vector<Vec3f> positions_, normals_, projected_;
  std::vector<uint8_t> clipCodes_;
  LitVertices lit_;
};

}  // namespace kelvor
