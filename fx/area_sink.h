// Collects faces as triangles, for whoever wants the area that they cover.
#pragma once

#include <vector>

#include "fx/sink.h"

class AreaSink : public Sink {
 public:
  std::vector<Vec3f>* triangles = nullptr;  // in view coordinates, three corners each

  void points(const PointArray&, const uint8_t*) override {}
  void lines(const LineSet&) override {}
  void faces(const FaceSet& set) override {
    const Vec3f* const p = inView({set.vertexCount, set.positions}, view_);
    forEachFace(set.kind, set.indexCount, set.indices, set.vertexCount, [&](const uint16_t* v, size_t corners) {
      for (size_t k = 2; k < corners; ++k) add(p[v[0]], p[v[k - 1]], p[v[k]]);
    });
  }
  void lists(const TessLists& lists) override {
    forEachFace(lists, [&](const Vec3f* p, const Vec3f*, size_t corners) {
      for (size_t k = 2; k < corners; ++k) add(p[0], p[k - 1], p[k]);
    });
  }

 private:
  void add(const Vec3f& a, const Vec3f& b, const Vec3f& c) {
    if (isFinite(a) && isFinite(b) && isFinite(c)) triangles->insert(triangles->end(), {a, b, c});
  }

  std::vector<Vec3f> view_;
};
