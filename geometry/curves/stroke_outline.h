// What a stroke covers, for vector output: its pieces become one outline for each dash or line. As pieces that only
// touch they would show hairlines in a viewer.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "draw/render_state.h"
#include "geometry/curves/covered_pixels.h"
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

  struct Box {
    Vec2f low, high;
    void add(Vec2f p) {
      low = {std::min(low.x, p.x), std::min(low.y, p.y)}, high = {std::max(high.x, p.x), std::max(high.y, p.y)};
    }
    Vec2f size() const { return high - low; }
    bool holds(Vec2f p) const { return p.x >= low.x && p.x <= high.x && p.y >= low.y && p.y <= high.y; }
  };
  // What polygons cover of a box, in cells.
  class Cover {
   public:
    Cover(const Box& box, float cell);
    bool hides(const Polygon& polygon) { return covered_.hide(inCells(polygon.points)); }
    void add(const Polygon& polygon);
    void add(const Path& path);

   private:
    std::span<const Vec2f> inCells(std::span<const Vec2f> points);

    Vec2f low_;
    float cell_;
    CoveredPixels covered_;
    std::vector<Vec2f> corners_;
  };

  static Box boxOf(std::span<const Vec2f> points);
  static void receive(int32_t count, const uint8_t* ops, const float* points, int32_t id);
  static void leaveHidden(std::vector<Polygon>& polygons);
  static std::vector<Polygon> polygonsOf(const Path& path);
  static Path straightened(std::span<const Polygon> polygons);
  static bool areTangled(std::span<const Polygon> polygons);
  void leaveWhatEarlierCover(std::vector<Polygon>& polygons);
  void add(const Polygon& polygon);
  void addLoop(const Polygon& polygon);
  void add(const BuiltRegion& region);
  BuiltRegion unite(std::span<const Polygon> polygons);
  static Path pathOf(const BuiltRegion& region);

  RDDrawContext& context_;
  StrokeOutline* const outer_;
  const ExportCallbacks::Path send_;
  RegionTessellator pieces_;
  Path given_;                    // all polygons, each with an "h" behind it
  size_t lines_ = 0;              // so far
  std::optional<Cover> earlier_;  // what they cover of the page, once there are many
};
