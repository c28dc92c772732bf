// Where a stroke's pieces leave: as triangles, cut at the dashes, or as outlines during vector output.
#pragma once

#include <cstddef>
#include <initializer_list>
#include <optional>
#include <span>

#include "base/room.h"
#include "base/vec.h"
#include "base/vertex_arena.h"
#include "geometry/curves/soft_area.h"
#include "geometry/curves/stroke_outline.h"
#include "geometry/curves/stroke_sight.h"
#include "geometry/curves/stroke_style.h"

struct RDDrawContext;

class StrokeOutput {
 public:
  StrokeOutput(RDDrawContext& context, const StrokeStyle& style);
  ~StrokeOutput();
  StrokeOutput(const StrokeOutput&) = delete;
  StrokeOutput& operator=(const StrokeOutput&) = delete;

  // Whether pieces are sent as closed outlines and no triangles are wanted.
  bool sendsPaths() const { return paths_; }
  // "m", "l" and "c" with their points; the path is closed.
  void path(std::initializer_list<char> ops, std::initializer_list<Vec3f> points);

  // A segment of the line whose ribbon comes; v is half of its width, as it is seen.
  void middle(const StrokeVertex& a, const StrokeVertex& b);
  // Caps are never dashed.
  void solid(const StrokeVertex& a, const StrokeVertex& b, const StrokeVertex& c);
  void triangle(const StrokeVertex& a, const StrokeVertex& b, const StrokeVertex& c);
  // A piece of ribbon between two cross-sections.
  void quad(const StrokeVertex& a0, const StrokeVertex& a1, const StrokeVertex& b0, const StrokeVertex& b1);
  // What comes next belongs to another line: smooth edges and outlines are those of one.
  void endLine();
  // Sends what is left.
  void flush();

 private:
  template <class Polygon>
  void convex(const Polygon& piece);
  bool dashes(std::span<const StrokeVertex> piece);
  bool isGrey(std::span<const StrokeVertex> piece) const;
  bool isHidden(std::span<const StrokeVertex> piece) const;
  bool isBeside(std::span<const StrokeVertex> piece) const;
  Vec3f inView(Vec3f p) const { return {p.x, p.y / style_.stretch, p.z}; }

  static constexpr size_t batchSize = 600;
  static constexpr size_t mostCorners = 9;  // of a twisted quad that is cut twice
  RDDrawContext& context_;
  const StrokeStyle& style_;
  bool paths_;
  std::optional<StrokeOutline> outline_;  // in vector output
  const DrawMemory memory_;
  const bool isSoft_;
  std::optional<SoftArea> soft_;  // in place of triangles
  size_t count_ = 0;
  Room<Vec3f, batchSize> points_, texture_;
};
