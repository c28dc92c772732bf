// Areas and lines that reach so far beyond the view that floats would put what is seen of them beside its place: they
// are cut not far from the view, in doubles.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "base/point_array.h"
#include "base/vec.h"
#include "draw/render_state.h"

class RegionTessellator;
struct ContourRecord;
struct RDDrawContext;

class FarParts {
 public:
  explicit FarParts(const RDRenderState& view);

  // Whether points reach so far: in view coordinates, and in those of the element.
  bool reaches(std::span<const Vec3f> points) const;
  static bool reach(const RDDrawContext& context, const PointArray& points);
  // Leaves what lies near of a polygon, or of a line that begins and ends there. Along the cuts it may lie over itself.
  void cut(std::vector<Vec3f>& points, bool closed) const;
  // Of contours in view coordinates: closed ones enclose the same within the view.
  void cut(RegionTessellator& contours, bool closed) const;

 private:
  struct HalfSpace {
    Vec3d normal;
    double offset;
    double height(Vec3f p) const { return dot(normal, to<double>(p)) - offset; }
  };
  void cutLoop(std::span<const ContourRecord> loop, RegionTessellator& contours) const;
  void cutLine(std::span<const Vec3f> line, uint16_t& flags, RegionTessellator& contours) const;
  static constexpr int mostCuts = 1000;  // of a curve: one whose numbers make none would never end
  // Visits what is near of a curve in short parts; of the rest, only where it ends.
  template <class Near, class Far>
  void divide(const ContourRecord& curve, RegionTessellator& contours, int& cuts, Near&& near, Far&& far) const;

  const RDRenderState& view_;
  float around_;  // the view, what is near
  std::array<HalfSpace, 6> sides_;
};
