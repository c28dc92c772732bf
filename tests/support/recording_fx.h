// An effects object that draws nothing and writes down its calls.
#pragma once

#include <cstdint>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "draw/rdfx.h"
#include "draw/tess_lists.h"

class RecordingFx : public RDFX {
 public:
  // One call: its name, its numbers in the order of the arguments, and copies of the arrays it was given.
  struct Call {
    std::string name;
    std::vector<double> values;
    std::vector<Vec3d> points;  // any layout, z = 0 where there was none
    PointArray::Kind layout = PointArray::Kind::Float3;
    std::vector<Vec3f> normals, colours;  // a constant normal is one normal
    std::vector<uint16_t> indices;        // of all groups of a mesh, from its first vertex on, quads as two triangles

    // "setOutlineMode 1", "lines 39 [5 points]".
    std::string text() const {
      std::ostringstream out;
      out << name;
      for (const double v : values) out << ' ' << v;
      if (!points.empty()) out << " [" << points.size() << " points]";
      return out.str();
    }
  };
  std::vector<Call> calls;

  // All calls, a line each.
  std::string text() const {
    std::string all;
    for (const Call& call : calls) all += call.text() + '\n';
    return all;
  }
  // The calls of one name.
  std::vector<Call> named(const std::string& name) const {
    std::vector<Call> found;
    for (const Call& call : calls)
      if (call.name == name) found.push_back(call);
    return found;
  }

  void attach(RDDrawContext*, int32_t mode) override { add("attach", mode); }
  void detach() override { add("detach"); }
  void updateViewTolerances() override { add("updateViewTolerances"); }
  void setTransformPoints(bool on) override { add("setTransformPoints", on); }
  void setTexture(TextureRecord* texture, Role) override { add("setTexture", texture != nullptr); }
  void setLineState(bool on) override { add("setLineState", on); }
  void setSoftRims(bool on) override { add("setSoftRims", on); }
  void setMeshFlag(bool on) override { add("setMeshFlag", on); }
  void setShadingParams(bool extractEdges, bool fill) override { add("setShadingParams", extractEdges, fill); }
  void setOutlineMode(bool on) override { add("setOutlineMode", on); }
  void setTextureSpan(const TextureSpan& span) override { add("setTextureSpan", span.length.x, span.length.y); }
  void setSideFlag(bool on) override { add("setSideFlag", on); }
  bool setDeferPolygons(bool on) override {
    add("setDeferPolygons", on);
    return std::exchange(defers_, on);
  }

  void points(const PointArray& points, const uint8_t* colours) override {
    Call& call = add("points");
    keep(call, points);
    for (size_t i = 0; colours && i < points.size(); ++i)
      call.colours.push_back({float(colours[3 * i]), float(colours[3 * i + 1]), float(colours[3 * i + 2])});
  }
  void lines(const LineSet& set) override {  // flags
    Call& call = add("lines", set.flags);
    keep(call, set.points);
    if (set.colours) call.colours.assign(set.colours, set.colours + set.points.size());
    if (set.indices) call.indices.assign(set.indices, set.indices + set.indexCount);
  }
  void faces(const FaceSet& set) override {  // kind
    Call& call = add("faces", int32_t(set.kind));
    keep(call,
         set.positions ? PointArray(set.vertexCount, set.positions) : PointArray(set.vertexCount, set.positions2d));
    keep(call, set.vertexCount, set.normals, set.colours);
    if (!set.normals && set.constantNormal) call.normals = {*set.constantNormal};
    call.indices.assign(set.indices, set.indices + set.indexCount);
  }
  void mesh(const MeshView& mesh) override {  // edges, faces, flags, then kind and index count of each group
    Call& call = add("mesh", mesh.edges, mesh.faces, mesh.flags);
    size_t count = 0;
    for (size_t i = 0; i < mesh.groupCount; ++i) {
      const TriFaceGroup& group = mesh.groups[i];
      call.values.insert(call.values.end(), {double(group.kind), double(group.count)});
      const auto take = [&](size_t k) { call.indices.push_back(uint16_t(group.firstVertex + group.indices[k])); };
      for (size_t k = 0; k < group.count; ++k) {
        take(k);
        if (group.kind == TriFaceGroup::Quads && k % 4 == 2) take(k);
        if (group.kind == TriFaceGroup::Quads && k % 4 == 3) take(k - 3);
      }
      count = std::max(count, size_t(group.lastVertex) + 1);
    }
    keep(call, {count, mesh.positions});
    keep(call, count, mesh.normals, mesh.colours);
  }
  void ellipse(const EllipseSet& set) override {  // segments, closed; centre and axes as points
    Call& call = add("ellipse", set.ring.segments, set.closed);
    keep(call, set.ring);
  }
  void filledEllipse(const EllipseSet& set) override {
    Call& call = add("filledEllipse", set.ring.segments);
    keep(call, set.ring);
    if (set.normal) call.normals = {*set.normal};
  }
  void filledCurves(const CurveBatch& batch) override { keep(add("filledCurves"), batch); }  // steps of each segment
  void cone(const ConeSet& set) override {  // edges, both caps, segments of both rings; rings as points
    Call& call = add("cone", set.edges, set.caps[0], set.caps[1], set.rings[0].segments, set.rings[1].segments);
    for (const Ring& ring : set.rings) keep(call, ring);
  }
  void ringStack(const RingStack& stack) override {  // edges, both caps, closed, segments of each ring
    Call& call = add("ringStack", stack.edges, stack.caps[0], stack.caps[1], stack.closed);
    for (const Ring& ring : stack.rings) {
      call.values.push_back(double(ring.segments));
      keep(call, ring);
    }
  }
  void surface(const TessLists& lists) override {  // segments, triangles, quads; their corners as points
    Call& call = add("surface", lists.segmentCount, lists.triangleCount, lists.quadCount);
    forEachVertex(lists, [&](const TessVertex& v) { call.points.push_back(to<double>(v.position)); });
  }

 private:
  template <class... Values>
  Call& add(const char* name, Values... values) {
    calls.push_back({name, {double(values)...}, {}, {}, {}, {}, {}});
    return calls.back();
  }
  static void keep(Call& call, const PointArray& points) {
    call.layout = points.kind();
    for (size_t i = 0; i < points.size(); ++i) call.points.push_back(points[i]);
  }
  static void keep(Call& call, size_t count, const Vec3f* normals, const Vec3f* colours) {
    if (normals) call.normals.assign(normals, normals + count);
    if (colours) call.colours.assign(colours, colours + count);
  }
  static void keep(Call& call, const Ring& ring) {
    for (const Vec3f& p : {ring.centre, ring.a, ring.b}) call.points.push_back(to<double>(p));
  }
  static void keep(Call& call, const CurveBatch& batch) {
    for (const CurveSegment& segment : batch.segments) call.values.push_back(segment.steps);
    keep(call, batch.points);
  }

  bool defers_ = false;
};
