// What a stroke covers, for vector output: its pieces become one outline for each dash or line. As pieces that only
// touch they would show hairlines in a viewer.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "draw/render_state.h"
#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"

struct RDDrawContext;

class StrokeOutline {
 public:
  // While it lives, the polygons that are sent to the host come here.
  explicit StrokeOutline(RDDrawContext& context);
  ~StrokeOutline();
  StrokeOutline(const StrokeOutline&) = delete;
  StrokeOutline& operator=(const StrokeOutline&) = delete;

  // Sends the outlines of all that came.
  void send();

 private:
  // "m", "l" and "c" with their points.
  struct Polygon {
    std::span<const uint8_t> ops;
    std::span<const Vec2f> points;
  };
  struct Path {
    std::vector<uint8_t> ops;
    std::vector<Vec2f> points;
    Vec2f start = {};
    void add(char op, std::span<const Vec2f> p) {
      if (op == 'm') start = p[0];
      ops.push_back(uint8_t(op));
      points.insert(points.end(), p.begin(), p.end());
    }
    // A loop needs no line back to its start.
    void endLoop() {
      if (ops.size() > 1 && ops.back() == 'l' && points.back() == start) ops.pop_back(), points.pop_back();
    }
  };

  static void receive(int32_t count, const uint8_t* ops, const float* points, int32_t id);
  static void leaveHidden(std::vector<Polygon>& polygons);
  static bool areTangled(std::span<const Polygon> polygons);
  void add(const Polygon& polygon);
  void addLoop(const Polygon& polygon);
  void add(const BuiltRegion& region);
  BuiltRegion unite(std::span<const Polygon> polygons);
  Path joined(std::span<const Polygon> polygons);

  RDDrawContext& context_;
  StrokeOutline* const outer_;
  const ExportCallbacks::Path send_;
  RegionTessellator pieces_;
  Path given_;  // all polygons, each with an "h" behind it
};
