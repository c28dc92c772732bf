#include "geometry/surfaces/sweeps/sweep_builder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "displaylist/builder.h"
#include "geometry/shapes/complex_shape.h"
#include "geometry/surfaces/sweeps/matched_profiles.h"
#include "geometry/surfaces/sweeps/outwards.h"
#include "geometry/surfaces/sweeps/sweep_pieces.h"
#include "geometry/surfaces/sweeps/sweep_state.h"
#include "kernel/regions/build_region.h"

namespace {

// From the profile to a place on its path.
struct Step {
  AffineMap map;
  float weight = 1;
};
struct Path {
  std::vector<Step> steps;
  bool turns = false, closed = false;  // around an axis, and back to the profile
  Vec3d centre, axis;
  Vec3d flatAcross;  // the normal of a plane through the centre that all ends up in, or zero
};

// From the points of a profile to where they are carried.
template <class Carry>
Vec3d wayOf(const ContourList& profile, Carry carry) {
  Vec3d way;
  for (const ContourRecord& piece : profile)
    for (const Vec3f p : std::span(piece.points, piece.count)) way += to<double>(carry(p) - p);
  return way;
}

// The area of an open loop ends at a straight line, and the solid has a wall there.
void closeLoops(RegionTessellator& contours, ContourList& profile) {
  contours.takeContours(profile);
  contours.planeFitted = false;
  if (!contours.fitPlane()) return;  // there will be no caps
  ContourList closed;
  for (const ContourList::Loop loop : profile.loops()) {
    closed.append(loop);
    const std::array gap{loop.back().last(), loop.front().first()};
    const Vec3f along = normalized(gap[1] - gap[0]);
    const auto isBeside = [&](Vec3f p) {
      const Vec3f away = cross(p - gap[0], along);
      return dot(away, away) > contours.tolerance;
    };
    const auto bulges = [&](const ContourRecord& piece) {
      return std::any_of(piece.points, piece.points + piece.count, isBeside);
    };
    if (gap[0] != gap[1] && std::ranges::any_of(loop, bulges)) closed.append(contours.line(gap));
  }
  profile = std::move(closed);
}

// Whether the outline of an area has all lines of the profile that it closes, which has so many loops.
bool outlines(const ComplexShape& cap, size_t loops) {
  const auto beginsLoop = [](const CurvePiece& piece) { return (piece.word & CurvePiece::NewLoop) != 0; };
  return size_t(std::ranges::count_if(cap.region.pieces, beginsLoop)) == loops;
}

BuiltRegion areaOf(RegionTessellator& contours, const ContourList& profile) {
  contours.takeContours(profile);
  contours.planeFitted = false;
  return buildRegion(contours);
}

// Closes both ends with the area of a profile of so many loops that leaves on this way.
void addCaps(OpenElementState& builder, SweptSurf& surface, BuiltRegion area, size_t loops, Vec3d way,
             const AffineMap& end) {
  surface.cap = makeCap(builder, std::move(area));
  if (!surface.cap) return;
  surface.outlined[0] = surface.outlined[1] = outlines(*surface.cap, loops);
  surface.capFacesPath = dot(to<double>(surface.cap->region.normal), way) > 0;
  surface.toEnd = end;
}

// The same for ends that need not be alike: those that are not have areas of their own.
void closeEnds(OpenElementState& builder, SweptSurf* surface, ContourList& first, ContourList& last, Vec3d way,
               Vec3d wayOut) {
  RegionTessellator& contours = *builder.tessellator;
  if (const auto map = matchProfiles(first, last); surface && map)
    return addCaps(builder, *surface, areaOf(contours, first), first.loops().size(), way, *map);
  const auto close = [&](bool atEnd, ContourList& profile, Vec3d outwards) {
    contours.takeContours(profile);
    fitPlaneFacing(contours, outwards);
    ComplexShape* const cap = makeCap(builder, buildRegion(contours));
    if (!cap) return;
    if (surface) surface->outlined[atEnd] = outlines(*cap, profile.loops().size());
    builder.add<ComplexShape>()->region = cap->region;
    builder.cache->geometryPool.free(cap);
  };
  close(false, first, -way), close(true, last, wayOut);
}

// A line that makes a whole turn encloses an area together with the axis.
ContourList closedAtAxis(RegionTessellator& contours, ContourList profile, const Path& path) {
  const auto onAxis = [&](Vec3f p) {
    const double along = dot(to<double>(p) - path.centre, path.axis) / dot(path.axis, path.axis);
    return to<float>(path.centre + path.axis * along);
  };
  const Vec3f first = profile[0].first(), last = profile.back().last();
  if (profile.loops().size() == 1) profile.append(contours.line(std::array{last, onAxis(last), onAxis(first), first}));
  return profile;
}

// Whether a profile encloses an area without the axis, however far it turns: all its loops return to their start.
bool areRings(ContourList& profile) {
  return std::ranges::all_of(profile.loops(), [](ContourList::Loop l) { return l.front().first() == l.back().last(); });
}

// Whether a whole turn of a profile encloses something: its loops are closed, or end at the axis.
bool enclosesSolid(const RegionTessellator& contours, ContourList& profile, const Path& path) {
  const Vec3d axis = normalized(path.axis);
  const auto isAtAxis = [&](Vec3f p) {
    const Vec3d away = cross(to<double>(p) - path.centre, axis);
    return dot(away, away) <= contours.tolerance;
  };
  return std::ranges::all_of(profile.loops(), [&](const ContourList::Loop& loop) {
    const Vec3f first = loop.front().first(), last = loop.back().last();
    return first == last || (isAtAxis(first) && isAtAxis(last));
  });
}

// Lines that cross the axis get a corner there: a face that turns around a point within it would cross itself.
void cutAtAxis(RegionTessellator& contours, ContourList& profile, const Path& path) {
  const Vec3d axis = normalized(path.axis);
  for (ContourRecord& piece : profile) {
    if (piece.isCurve()) continue;
    std::vector<Vec3f> points(piece.points, piece.points + 1);
    for (const Vec3f b : std::span(piece.points + 1, piece.count - 1)) {
      const auto fromAxis = [&](Vec3f p) { return cross(to<double>(p) - path.centre, axis); };
      const Vec3f a = points.back();
      const Vec3d from = fromAxis(a), to = fromAxis(b);
      const double lengths = length(from) * length(to);
      if (lengths > 0 && dot(from, to) < -SweepState::almostOne * lengths)
        points.push_back(a + (b - a) * float(length(from) / (length(from) + length(to))));
      points.push_back(b);
    }
    if (points.size() == piece.count) continue;
    const uint16_t flags = piece.flags;
    piece = contours.line(points), piece.flags = flags;
  }
}

// Into the plane through a point.
void flatten(ContourList& profile, Vec3d through, Vec3d normal) {
  for (ContourRecord& piece : profile)
    for (Vec3f& p : std::span(piece.points, piece.count))
      p = to<float>(to<double>(p) - normal * dot(to<double>(p) - through, normal));
}

void sweep(OpenElementState& builder, const Path& path, bool capped) {
  RegionTessellator& contours = *builder.tessellator;
  ContourList profile = withGaps(contours, std::exchange(contours.contours, {}));
  if (path.turns) cutAtAxis(contours, profile, path);
  const bool hasEnds = capped && !path.closed;  // a whole turn has none, but loops that may run along each other
  BuiltRegion area;
  if (hasEnds || (capped && profile.loops().size() > 1 && areRings(profile))) area = areaOf(contours, profile);
  if (!area.empty() && (area.hasSeams || !area.leftovers.empty())) {
    // Where loops run along each other nothing stands, as at the threshold of a door.
    contours.contours.clear();
    addLoops(contours, area);
    profile = withGaps(contours, std::exchange(contours.contours, {}));
  } else if (hasEnds) {
    closeLoops(contours, profile);
  }
  if (path.turns) cutAtAxis(contours, profile, path);  // also what closes them
  const size_t loops = profile.loops().size();
  const Vec3d way = wayOf(profile, path.steps.front().map);
  const ContourList section = path.closed ? closedAtAxis(contours, profile, path) : profile;
  turnLoops(contours, profile, facingInwards(contours, section, way, capped || path.closed));
  const bool closed = path.closed && enclosesSolid(contours, profile, path);

  std::vector<Station> stations{{std::move(profile)}};
  for (const Step& step : path.steps) {
    Station& station = stations.emplace_back(contours.duplicateContours(stations[0].profile), step.weight);
    for (ContourRecord& piece : station.profile)
      std::transform(piece.points, piece.points + piece.count, piece.points, step.map);
  }
  const bool flat = path.flatAcross != Vec3d();
  Vec3d wayOut;
  if (flat) {
    wayOut = centreOf(stations.back().profile) - centreOf(stations.end()[-2].profile);
    for (Station& station : stations) flatten(station.profile, path.centre, path.flatAcross);
  }
  SweepPieces pieces;
  if (path.turns) pieces.addRing(stations, path.closed);
  for (size_t i = 0; i + 1 < stations.size() && !path.turns; ++i) pieces.addRing(std::span(stations).subspan(i, 2));
  SweptSurf* const surface = pieces.store(builder);
  if (surface) surface->closed = closed;
  if (!surface || !hasEnds) return;
  if (flat) return closeEnds(builder, surface, stations.front().profile, stations.back().profile, way, wayOut);
  addCaps(builder, *surface, std::move(area), loops, way, path.steps.back().map);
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
  const auto local = [&](Vec3d v) { return to<double>(builder.toLocalVector(v)) + s.depthOf(v); };
  const Vec3d x = local(s.xAxis), y = local(s.yAxis), z = local(s.axis), centre = to<double>(builder.toLocal(s.centre));
  const Vec3d a = x * s.xRadius, b = y * s.yRadius;
  // A point by the half axes of its path: they need not be square to each other.
  const double volume = dot(cross(a, b), z);
  if (!(std::abs(volume) > 1e-9 * length(a) * length(b) * length(z))) return;
  const Mat3d frame{{cross(b, z) * (1 / volume), cross(z, a) * (1 / volume), cross(a, b) * (1 / volume)}};

  constexpr double turn = 2 * std::numbers::pi;
  Path path{{}, true, s.isWholeTurn(), centre, z, s.normal};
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
  sweep(builder, path, s.capped);
}

void addProjection(OpenElementState& builder, const SweepState& s) {
  RegionTessellator& contours = *builder.tessellator;
  std::vector<ContourList> profiles = profilesOf(contours.contours);
  if (profiles.size() < 2) return;
  for (ContourList& profile : profiles) {
    profile = withGaps(contours, std::move(profile));
    if (s.capped) closeLoops(contours, profile);
  }
  const Vec3d way = centreOf(profiles[1]) - centreOf(profiles[0]),
              wayOut = centreOf(profiles.back()) - centreOf(profiles.end()[-2]);
  const std::vector<bool> inwards = facingInwards(contours, profiles[0], way, s.capped);
  ContourList first = contours.duplicateContours(profiles.front());
  ContourList last = contours.duplicateContours(profiles.back());
  for (ContourList& profile : profiles) turnLoops(contours, profile, inwards);
  // Where the solid shrinks to a point and grows again it has a profile, too.
  for (size_t i = 1; i < profiles.size(); ++i)
    if (const auto waist = waistBetween(profiles[i - 1], profiles[i])) {
      ContourList point = contours.duplicateContours(profiles[i]);
      for (ContourRecord& piece : point) std::fill_n(piece.points, piece.count, *waist);
      profiles.insert(profiles.begin() + ptrdiff_t(i++), std::move(point));
    }
  SweptSurf* const surface = addRuledSurface(builder, std::move(profiles));
  if (s.capped) closeEnds(builder, surface, first, last, way, wayOut);
}
