#include "geometry/surfaces/sweeps/sweep_builder.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "displaylist/builder.h"
#include "geometry/shapes/complex_shape.h"
#include "geometry/surfaces/sweeps/matched_profiles.h"
#include "geometry/surfaces/sweeps/sweep_pieces.h"
#include "geometry/surfaces/sweeps/sweep_state.h"

namespace {

// From the profile to a place on its path.
struct Step {
  AffineMap map;
  float weight = 1;
};
struct Path {
  std::vector<Step> steps;
  bool turns = false, closed = false;  // around an axis, and back to the profile
};

// Closes both ends with the area of a profile. `next` is where the sweep leaves it.
void addCaps(OpenElementState& builder, SweptSurf& surface, const ContourList& profile, const AffineMap& next,
             const AffineMap& end) {
  builder.tessellator->takeContours(profile);
  builder.tessellator->planeFitted = false;
  surface.cap = makeCap(builder);
  if (!surface.cap) return;
  float along = 0;
  for (const ContourRecord& piece : profile)
    for (const Vec3f p : std::span(piece.points, piece.count)) along += dot(surface.cap->region.normal, next(p) - p);
  surface.capFacesPath = along > 0;
  surface.toEnd = end;
}

void sweep(OpenElementState& builder, const Path& path, bool capped) {
  RegionTessellator& contours = *builder.tessellator;
  std::vector<Station> stations{{withGaps(contours, std::exchange(contours.contours, {}))}};
  for (const Step& step : path.steps) {
    Station& station = stations.emplace_back(contours.duplicateContours(stations[0].profile), step.weight);
    for (ContourRecord& piece : station.profile)
      std::transform(piece.points, piece.points + piece.count, piece.points, step.map);
  }
  SweepPieces pieces;
  if (path.turns) pieces.addRing(stations, path.closed);
  for (size_t i = 0; i + 1 < stations.size() && !path.turns; ++i) pieces.addRing(std::span(stations).subspan(i, 2));
  SweptSurf* const surface = pieces.store(builder);
  if (surface && capped) addCaps(builder, *surface, stations[0].profile, path.steps.front().map, path.steps.back().map);
}

std::vector<ContourList> profilesOf(const ContourList& contours) {
  std::vector<ContourList> profiles;
  for (const ContourRecord& piece : contours) {
    if (profiles.empty() || piece.flags & ContourRecord::NewProfile) profiles.emplace_back();
    profiles.back().append(piece);
  }
  return profiles;
}

}  // namespace

void addExtrusion(OpenElementState& builder, const SweepState& s) {
  const Vec3d way = to<double>(builder.toLocalVector(s.direction)), fixed = to<double>(builder.toLocal(s.scalePoint));
  const auto stepAt = [&](double part) {
    const double k = 1 + (s.scale - 1) * part;
    return Step{{{{{k, 0, 0}, {0, k, 0}, {0, 0, k}}}, way * part + fixed * (1 - k)}};
  };
  Path path;
  if (s.scale < 0) path.steps.push_back(stepAt(1 / (1 - s.scale)));  // it shrinks to a point and grows again
  path.steps.push_back(stepAt(1));
  sweep(builder, path, s.capped);
}

void addRevolution(OpenElementState& builder, const SweepState& s) {
  const Vec3d x = to<double>(builder.toLocalVector(s.xAxis)), y = to<double>(builder.toLocalVector(s.yAxis));
  const Vec3d z = to<double>(builder.toLocalVector(s.axis)), centre = to<double>(builder.toLocal(s.centre));
  const Vec3d a = x * s.xRadius, b = y * s.yRadius;
  // A point by the half axes of its path: they need not be square to each other.
  const double volume = dot(cross(a, b), z);
  if (!(std::abs(volume) > 1e-9 * length(a) * length(b) * length(z))) return;
  const Mat3d frame{{cross(b, z) * (1 / volume), cross(z, a) * (1 / volume), cross(a, b) * (1 / volume)}};

  constexpr double turn = 2 * std::numbers::pi;
  Path path{{}, true, s.isWholeTurn()};
  const double angle = path.closed ? std::copysign(turn, s.angle) : s.angle;
  const size_t steps = path.closed ? 8 : 2 + 2 * size_t(std::abs(angle) * 3 / turn);
  for (size_t i = 1; i <= steps; ++i) {
    const double step = angle / double(steps), t = double(i) * step, corner = i % 2 ? std::cos(step) : 1;
    const double c = std::cos(t) / corner, si = std::sin(t) / corner;
    const Vec3d u = frame[0] * c - frame[1] * si, v = frame[0] * si + frame[1] * c;
    Step& next = path.steps.emplace_back();
    Mat3d& m = next.map.linear;
    for (size_t k = 0; k < 3; ++k) m[k] = u * a[k] + v * b[k] + frame[2] * z[k];
    next.map.offset = centre - m * centre;
    next.weight = float(corner);
  }
  if (path.closed) path.steps.back() = {};
  sweep(builder, path, s.capped && !path.closed);
}

void addProjection(OpenElementState& builder, const SweepState& s) {
  const std::vector<ContourList> profiles = profilesOf(builder.tessellator->contours);
  if (profiles.size() < 2) return;
  const ContourList &first = profiles.front(), &last = profiles.back();
  SweptSurf* const surface = addRuledSurface(builder, profiles);
  if (!s.capped) return;
  if (const auto map = matchProfiles(first, last); surface && map) {
    const auto next = matchProfiles(first, profiles[1]);
    return addCaps(builder, *surface, first, next ? *next : *map, *map);
  }
  for (const ContourList* profile : {&first, &last}) {
    builder.tessellator->takeContours(*profile);
    builder.tessellator->planeFitted = false;
    addRegion(builder, -1, false);
  }
}
