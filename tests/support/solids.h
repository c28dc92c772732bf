// Solids and a surface of a few faces, which draw themselves with or without edges.
#pragma once

#include <cmath>
#include <vector>

#include "draw/tess_lists.h"
#include "tests/support/probe.h"

// A cone between two circles around an axis along `up`, closed by caps.
struct TestCone {
  Vec3f foot, up, side;  // `side` is a radius of the foot, square to `up`
  float top = 0.5f;      // radius of the top in those of the foot
  size_t segments[2] = {24, 16};
  bool caps = true;

  Vec3f across() const { return normalized(cross(up, side)) * length(side); }
  Ring normals() const { return {up * ((1 - top) * dot(side, side) / dot(up, up)), side, across(), segments[0]}; }

  void draw(RDDrawContext& context, bool edges) const {
    const Ring turned = normalsInView(context, normals());
    ConeSet set;
    set.edges = edges;
    set.caps[0] = caps, set.caps[1] = caps && top > 0;
    set.rings[0] = ringInView(context, {foot, side, across(), segments[0]});
    set.rings[1] = ringInView(context, {foot + up, side * top, across() * top, top > 0 ? segments[1] : 0});
    set.normals = &turned;
    context.fx->setTransformPoints(false);
    context.fx->cone(set);
  }
};

struct TestSphere {
  Vec3f centre;
  float radius;

  void draw(RDDrawContext& context, bool edges) const {
    constexpr size_t rows = 12;
    std::vector<Ring> rings, normals;
    for (size_t i = 0; i <= rows; ++i) {
      const float angle = 3.14159265f * float(i) / rows, c = std::cos(angle), s = i % rows ? std::sin(angle) : 0;
      const Ring unit{{0, 0, -c}, {s, 0, 0}, {0, s, 0}, i % rows ? size_t(4 + 24 * s) : 0};
      rings.push_back(
          ringInView(context, {centre + unit.centre * radius, unit.a * radius, unit.b * radius, unit.segments}));
      normals.push_back(normalsInView(context, unit));
    }
    RingStack stack;
    stack.edges = edges;
    stack.rings = rings, stack.normals = normals.data();
    context.fx->setTransformPoints(false);
    context.fx->ringStack(stack);
  }
};

// A hill over a square, with its border as edges.
struct TestSurface {
  Vec3f corner;
  float side, height;

  void draw(RDDrawContext& context, bool edges) const {
    constexpr size_t n = 12;
    std::vector<TessVertex> v((n + 1) * (n + 1));
    const Placement& placement = context.placement;
    for (size_t j = 0; j <= n; ++j)
      for (size_t i = 0; i <= n; ++i) {
        const float x = float(i) / n, y = float(j) / n, pi = 3.14159265f;
        const Vec3f p = corner + Vec3f{x * side, y * side, height * std::sin(pi * x) * std::sin(pi * y)};
        const Vec3f normal = {-height * pi / side * std::cos(pi * x) * std::sin(pi * y),
                              -height * pi / side * std::sin(pi * x) * std::cos(pi * y), 1};
        TessVertex& vertex = v[j * (n + 1) + i];
        vertex.position = placement.toView(p);
        vertex.normal = normalized(placement.normalMatrix * normal);
        vertex.u = x, vertex.v = y;
      }
    std::vector<TessQuad> quads;
    std::vector<TessTriangle> triangles;
    std::vector<TessSegment> segments;
    for (size_t j = 0; j < n; ++j)
      for (size_t i = 0; i < n; ++i) {
        TessVertex* a = &v[j * (n + 1) + i];
        if ((i + j) % 2) {
          quads.push_back({nullptr, {a, a + 1, a + n + 2, a + n + 1}});
        } else {
          triangles.push_back({nullptr, {a, a + 1, a + n + 2}});
          triangles.push_back({nullptr, {a + n + 2, a + n + 1, a}});
        }
      }
    for (size_t i = 0; i < n; ++i) {
      segments.push_back({nullptr, {&v[i], &v[i + 1]}});
      segments.push_back({nullptr, {&v[n * (n + 1) + i], &v[n * (n + 1) + i + 1]}});
      segments.push_back({nullptr, {&v[i * (n + 1)], &v[(i + 1) * (n + 1)]}});
      segments.push_back({nullptr, {&v[i * (n + 1) + n], &v[(i + 1) * (n + 1) + n]}});
    }
    const auto link = [](auto& nodes) {
      for (size_t i = 1; i < nodes.size(); ++i) nodes[i - 1].next = &nodes[i];
    };
    link(quads), link(triangles), link(segments);
    TessLists lists;
    lists.triangles = triangles.data(), lists.triangleCount = triangles.size();
    lists.quads = quads.data(), lists.quadCount = quads.size();
    if (edges) lists.segments = segments.data(), lists.segmentCount = segments.size();
    context.fx->setTransformPoints(false);
    context.fx->surface(lists);
  }
};
