#include "geometry/shapes/far_parts.h"

#include <algorithm>
#include <utility>

#include "draw/draw_context.h"
#include "geometry/curves/flatness.h"
#include "kernel/regions/region_tessellator.h"

namespace {

Vec3f between(Vec3f a, Vec3f b, double t) {
  const Vec3d from = to<double>(a);
  return to<float>(from + (to<double>(b) - from) * t);
}

}  // namespace

FarParts::FarParts(const RDRenderState& view) : view_(view) {
  const float depth = view.def.perspective ? view.def.far / view.def.distance : 1;
  around_ = 64 * depth * float(view.viewport.w + view.viewport.h) / view.pixelsPerUnit[0];
  for (size_t k = 0; k < 6; ++k) {
    const Plane& plane = view.savedPlanes[k];
    sides_[k] = {to<double>(plane.normal), dot(to<double>(plane.normal), to<double>(plane.point)) - around_};
  }
}

bool FarParts::reaches(std::span<const Vec3f> points) const {
  const float far = 64 * around_;
  return std::ranges::any_of(points, [=](Vec3f p) { return dot(p, p) > far * far; }) &&
         std::ranges::all_of(points, [](Vec3f p) { return isFinite(p); });
}

bool FarParts::reach(const RDDrawContext& context, const PointArray& points) {
  if (context.insideView) return false;
  const FarParts parts(*context.renderState);
  return points.visit([&](const auto* p) {
    return std::any_of(p, p + points.size(), [&](const auto& at) {
      const Vec3f seen = context.placement.toView(to<float>(PointArray::widened(at)));
      return parts.reaches({&seen, 1});
    });
  });
}

void FarParts::cut(std::vector<Vec3f>& points, bool closed) const {
  std::vector<Vec3f> whole;
  for (const HalfSpace& side : sides_) {
    whole.swap(points);
    points.clear();
    for (size_t i = 0; i < whole.size(); ++i) {
      const Vec3f a = whole[i], b = whole[(i + 1) % whole.size()];
      const double ha = side.height(a), hb = side.height(b);
      if (ha >= 0) points.push_back(a);
      if ((ha < 0) != (hb < 0) && (closed || i + 1 < whole.size())) points.push_back(between(a, b, ha / (ha - hb)));
    }
  }
}

template <class Near, class Far>
void FarParts::divide(const ContourRecord& curve, RegionTessellator& contours, int& cuts, Near&& near,
                      Far&& far) const {
  const std::span<const Vec3f> points(curve.points, curve.count);
  if (cuts == 0 || isOutsideView(view_, points)) return far(curve.last());
  const auto isClose = [&](Vec3f p) { return dot(p - points[0], p - points[0]) < around_ * around_ / 4; };
  if (std::ranges::all_of(points, isClose)) return near(curve);
  --cuts;
  const auto [first, second] = contours.parts(curve, 0.5f);
  divide(first, contours, cuts, near, far), divide(second, contours, cuts, near, far);
}

void FarParts::cutLoop(std::span<const ContourRecord> loop, RegionTessellator& contours) const {
  // Curves that are near, and the lines between them.
  struct Part {
    ContourRecord curve;
    std::vector<Vec3f> line;
  };
  std::vector<Part> parts(1);
  const auto add = [&](Vec3f p) {
    std::vector<Vec3f>& line = parts.back().line;
    if (line.empty() || line.back() != p) line.push_back(p);
  };
  for (const ContourRecord& piece : loop) {
    int cuts = mostCuts;
    add(piece.first());
    if (!piece.isCurve())
      std::for_each(piece.points + 1, piece.points + piece.count, add);
    else
      divide(
          piece, contours, cuts,
          [&](const ContourRecord& part) {
            parts.push_back({part, {part.last()}});
          },
          add);
  }
  // The last line goes on in the first one.
  std::vector<Vec3f> first = std::move(parts[0].line);
  for (const Vec3f p : first) add(p);
  const size_t start = contours.contours.size();
  for (size_t i = 0; i < parts.size(); ++i) {
    if (i > 0) contours.contours.append(parts[i].curve);
    if (i == 0 && parts.size() > 1) continue;
    std::vector<Vec3f>& line = parts[i].line;
    const bool whole = parts.size() == 1;
    if (whole && line.size() > 1 && line.front() == line.back()) line.pop_back();
    cut(line, whole);
    if (whole && !line.empty()) line.push_back(Vec3f(line[0]));
    if (line.size() > 1) contours.contours.append(contours.line(line, loop[0].id));
  }
  for (size_t i = start; i < contours.contours.size(); ++i) {
    contours.contours[i].id = loop[0].id;
    contours.contours[i].flags = i == start && i > 0 ? ContourRecord::NewLoop : 0;
  }
}

// Each part that is near is a line of its own.
void FarParts::cutLine(std::span<const Vec3f> line, uint16_t& flags, RegionTessellator& contours) const {
  std::vector<Vec3f> run;
  const auto end = [&] {
    if (run.size() > 1) {
      contours.contours.append(contours.line(run));
      contours.contours.back().flags = std::exchange(flags, uint16_t(0));
    }
    run.clear();
  };
  for (size_t i = 1; i < line.size(); ++i) {
    double from = 0, to = 1;
    for (const HalfSpace& side : sides_) {
      const double a = side.height(line[i - 1]), b = side.height(line[i]);
      if (a < 0) from = std::max(from, b > a ? a / (a - b) : 2);
      if (b < 0) to = std::min(to, a > b ? a / (a - b) : -1);
    }
    if (from > 0 || from >= to) end(), flags = ContourRecord::NewLoop;
    if (from >= to) continue;
    if (run.empty()) run.push_back(between(line[i - 1], line[i], from));
    run.push_back(between(line[i - 1], line[i], to));
    if (to < 1) end(), flags = ContourRecord::NewLoop;
  }
  end();
}

void FarParts::cut(RegionTessellator& contours, bool closed) const {
  ContourList all = std::exchange(contours.contours, {});
  if (closed) {
    for (const ContourList::Loop loop : all.loops()) cutLoop(loop, contours);
  } else {
    uint16_t flags = 0;
    for (const ContourRecord& piece : all) {
      flags |= piece.flags;
      int cuts = mostCuts;
      if (!piece.isCurve()) {
        cutLine({piece.points, piece.count}, flags, contours);
        continue;
      }
      divide(
          piece, contours, cuts,
          [&](ContourRecord part) {
            part.flags = std::exchange(flags, uint16_t(0));
            contours.contours.append(part);
          },
          [&](Vec3f) { flags = ContourRecord::NewLoop; });
    }
    if (!contours.contours.empty()) contours.contours[0].flags = 0;
  }
  contours.takeContours(std::move(contours.contours));
}
