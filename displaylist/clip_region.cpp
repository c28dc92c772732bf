// What lies inside a clip set: ranges of elements, points and lines.
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "displaylist/clips.h"
#include "draw/paint_mode.h"
#include "draw/render_state.h"
#include "resources/symbology.h"

namespace {

// From the directions of the screen to those of the world.
Vec3d toWorld(const ViewDefinition& view, Vec3d v) { return transposed(view.rows) * v; }

// How far rounding may have moved the points of a range: they are floats around the origin, which is a double. One
// point far out must not make all others lie on the planes.
double roundingOf(const RangeRecord& range) {
  constexpr double most = 0x1p-6;
  const auto farthest = [](const auto& p) { return double(std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)})); };
  const double extent = std::max(farthest(range.rangeMin), farthest(range.rangeMax));
  return std::min(most, extent * 0x1p-22) + farthest(range.origin) * 0x1p-44;
}

// In the world, but relative to the clip set's place.
std::array<Vec3d, 8> cornersOf(const ViewDefinition& view, const RangeRecord& range, const ClipSetEntry& entry) {
  const Vec3d low = range.origin + to<double>(range.rangeMin), high = range.origin + to<double>(range.rangeMax);
  std::array<Vec3d, 8> corners;
  for (size_t i = 0; i < 8; ++i) {
    corners[i] = entry.transform.vector({i & 1 ? high.x : low.x, i & 2 ? high.y : low.y, i & 4 ? high.z : low.z});
    if (entry.frameMode) corners[i] = toWorld(view, corners[i]);
  }
  return corners;
}

// How far lines with a width in the world reach beyond the range, along the normal of a plane. Others are cut by their
// middle.
class LineReach {
 public:
  LineReach(const ClipSetEntry& entry, const MatSymb& lines) {
    if (!(lines.flags & symb::WorldWidth)) return;
    const Mat3d& axes = entry.transform.axes;
    half_ = std::max(lines.startHalfWorldWidth, lines.endHalfWorldWidth) *
            std::max({length(axes[0]), length(axes[1]), length(axes[2])});
    if (lines.extSymbology) half_ *= 4;  // mitres and caps
    if (!(lines.flags & symb::WorldWidthOption) && !entry.frameMode) level_ = normalized(cross(axes[0], axes[1]));
  }
  double along(const Vec3d& normal) const {
    return half_ == 0 ? 0 : level_ == Vec3d() ? half_ : half_ * length(cross(normal, level_));
  }

 private:
  double half_ = 0;
  Vec3d level_;  // the normal of the plane in which they lie, unless they turn to the eye
};

}  // namespace

WorldPlane inWorld(const ViewDefinition& view, const PlaneSet& plane) {
  if (!plane.facesView) return {plane.point, plane.normal};
  return {plane.place + toWorld(view, plane.point - plane.place), toWorld(view, plane.normal)};
}

Vec3d inView(const ViewDefinition& view, const ClipSetEntry& entry, Vec3d point) {
  const Vec3d place = view.rows * (entry.transform.translation - view.origin), aside = entry.transform.vector(point);
  return place + (entry.frameMode ? aside : view.rows * aside);
}

uint32_t classifyRangeInClip(const RDRenderState& view, const RangeRecord& range, const ClipSetEntry& entry,
                             const MatSymb& lines) {
  if (!entry.planeSets) return Visibility::Inside;
  const double tolerance = roundingOf(range) * entry.transform.scale();
  const LineReach lineReach(entry, lines);
  const std::array<Vec3d, 8> corners = cornersOf(view.def, range, entry);
  uint32_t result = Visibility::Inside;
  for (const PlaneSet* plane = entry.planeSets; plane;) {
    const uint32_t groupId = plane->groupId;
    uint32_t group = Visibility::Outside;  // a union: inside when one piece holds the range
    while (plane && plane->groupId == groupId) {
      const uint32_t pieceId = plane->pieceId;
      uint32_t piece = Visibility::Inside;
      for (; plane && plane->groupId == groupId && plane->pieceId == pieceId; plane = plane->next) {
        const WorldPlane at = inWorld(view.def, *plane);
        const Vec3d point = at.point - entry.transform.translation;
        const double reach = lineReach.along(at.normal);
        int inside = 0, outside = 0;  // a corner at infinity may be neither
        for (const Vec3d& corner : corners) {
          const double distance = dot(at.normal, corner - point);
          inside += distance - reach >= -tolerance;
          outside += distance + reach < -tolerance;
        }
        if (outside == 8)
          piece = Visibility::Outside;
        else if (inside < 8 && piece == Visibility::Inside)
          piece = Visibility::Crossing;
      }
      if (piece == Visibility::Inside || group == Visibility::Outside) group = piece;
    }
    if (group == Visibility::Outside) return Visibility::Outside;
    if (group == Visibility::Crossing) result = Visibility::Crossing;
  }
  return result;
}

// Leaves of a box what has at least this product with a normal. Axes along which that is less than `least` stay whole.
static void cut(WorldBox& box, const Vec3d& normal, double height, const Vec3d& least) {
  for (size_t i = 0; i < 3; ++i) {
    if (!(std::abs(normal[i]) > least[i])) continue;
    // Where the plane leaves the box on the inner side along this axis.
    double end = height;
    for (size_t k = 0; k < 3; ++k)
      if (k != i && normal[k] != 0) end -= normal[k] * (normal[k] > 0 ? box.high : box.low)[k];
    end /= normal[i];
    if (normal[i] > 0)
      box.low[i] = std::max(box.low[i], end);
    else
      box.high[i] = std::min(box.high[i], end);
  }
}

// `cutAt` cuts a box at a plane.
template <class CutAt>
static WorldBox boxInPieces(const WorldBox& box, const ClipSetEntry& entry, CutAt cutAt) {
  WorldBox left = box;
  for (const PlaneSet* plane = entry.planeSets; plane && !left.isEmpty();) {
    const uint32_t groupId = plane->groupId;
    WorldBox pieces{{HUGE_VAL, HUGE_VAL, HUGE_VAL}, {-HUGE_VAL, -HUGE_VAL, -HUGE_VAL}};
    while (plane && plane->groupId == groupId) {
      WorldBox piece = left;
      for (const uint32_t pieceId = plane->pieceId; plane && plane->groupId == groupId && plane->pieceId == pieceId;
           plane = plane->next)
        cutAt(piece, *plane);
      if (piece.isEmpty()) continue;
      for (size_t i = 0; i < 3; ++i) {
        pieces.low[i] = std::min(pieces.low[i], piece.low[i]);
        pieces.high[i] = std::max(pieces.high[i], piece.high[i]);
      }
    }
    left = pieces;
  }
  return left;
}

WorldBox boxInClip(const ViewDefinition& view, const WorldBox& box, const ClipSetEntry& entry) {
  return boxInPieces(box, entry, [&](WorldBox& piece, const PlaneSet& plane) {
    const auto [point, normal] = inWorld(view, plane);
    cut(piece, normal, dot(normal, point), {1e-6, 1e-6, 1e-6});
  });
}

WorldBox boxInClip(const ClipTransform& space, const WorldBox& box, const ClipSetEntry& entry, double beyond) {
  return boxInPieces(box, entry, [&](WorldBox& piece, const PlaneSet& plane) {
    if (plane.facesView) return;
    // Along an axis that runs beside the plane, what lies little beyond that lies far beyond the cut.
    Vec3d normal, least;
    for (size_t i = 0; i < 3; ++i) normal[i] = dot(plane.normal, space.axes[i]), least[i] = length(space.axes[i]) / 2;
    cut(piece, normal, dot(plane.normal, plane.point - space.translation) - beyond, least);
  });
}

namespace {

// The piece's part of a line, as an interval of its parameter. A point is a line without direction.
struct Interval {
  double low, high;
};

void cut(Interval& t, const WorldPlane& plane, Vec3d point, Vec3d direction) {
  const double s = dot(plane.normal, point - plane.point), e = dot(plane.normal, direction);
  if (e > 0)
    t.low = std::max(t.low, -s / e);
  else if (e < 0)
    t.high = std::min(t.high, -s / e);
  else if (!(s >= 0))
    t = {1, 0};
}

}  // namespace

bool meetsClipSet(const RDRenderState& view, const ClipSetEntry& entry, Vec3d point, Vec3d direction) {
  if (!isFinite(point) || !isFinite(direction)) return false;
  direction = normalized(direction);
  const Vec3d back = view.def.rows[2], eye = view.def.origin;
  Interval depth = {-HUGE_VAL, HUGE_VAL};
  cut(depth, {eye - back * double(view.def.near), -back}, point, direction);
  cut(depth, {eye - back * double(view.def.far), back}, point, direction);

  // What is left of the line after each group; a group may leave several parts.
  std::vector<Interval> parts, inside;
  if (depth.low <= depth.high) parts.push_back(depth);
  for (const PlaneSet* plane = entry.planeSets; plane && !parts.empty();) {
    const uint32_t groupId = plane->groupId;
    inside.clear();
    while (plane && plane->groupId == groupId) {
      const uint32_t pieceId = plane->pieceId;
      Interval piece = {-HUGE_VAL, HUGE_VAL};
      for (; plane && plane->groupId == groupId && plane->pieceId == pieceId; plane = plane->next)
        cut(piece, inWorld(view.def, *plane), point, direction);
      for (const Interval& part : parts)
        if (const Interval t = {std::max(part.low, piece.low), std::min(part.high, piece.high)}; t.low <= t.high)
          inside.push_back(t);
    }
    // Parts that overlap count once, so that their number stays that of the pieces.
    std::sort(inside.begin(), inside.end(), [](const Interval& a, const Interval& b) { return a.low < b.low; });
    parts.clear();
    for (const Interval& t : inside)
      if (!parts.empty() && t.low <= parts.back().high)
        parts.back().high = std::max(parts.back().high, t.high);
      else
        parts.push_back(t);
  }
  return !parts.empty();
}
