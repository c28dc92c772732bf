#include "geometry/surfaces/sweeps/sweep_pieces.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "displaylist/builder.h"
#include "geometry/curves/stored_points.h"

namespace {

// Whether two directions are one; what has no length decides nothing.
bool areAlike(Vec3f u, Vec3f v) { return dot(u, v) >= 0.99996f * length(u) * length(v); }

// Whether the faces between two line strings are flat.
bool areParallel(const ContourRecord& a, const ContourRecord& b) {
  for (size_t i = 1; i < a.count; ++i)
    if (!areAlike(a.points[i] - a.points[i - 1], b.points[i] - b.points[i - 1])) return false;
  return true;
}

// Whether a curve goes on in the next one without a corner.
bool isSmooth(const ContourRecord& a, const ContourRecord& b) {
  return a.isCurve() && a.kind == b.kind && !b.flags &&
         areAlike(a.last() - a.points[a.count - 2], b.points[1] - b.first());
}

// Curves that follow each other in a profile as one row.
class JoinedCurves {
 public:
  ContourRecord join(const ContourList& profile, size_t first, size_t end) {
    ContourRecord row = profile[first];
    if (end == first + 1) return row;
    points_.assign(1, row.first()), weights_.assign(1, 1.0f);
    bool rational = false;
    for (size_t i = first; i < end; ++i) {
      const ContourRecord& piece = profile[i];
      points_.insert(points_.end(), piece.points + 1, piece.points + piece.count);
      // Neighbours share a weight: all of a piece may be multiplied.
      const float scale = weights_.back() / (piece.weights ? piece.weights[0] : 1);
      for (size_t k = 1; k < piece.count; ++k) weights_.push_back(scale * (piece.weights ? piece.weights[k] : 1));
      rational |= piece.weights != nullptr;
    }
    row.count = uint32_t(points_.size()), row.points = points_.data();
    row.weights = rational ? weights_.data() : nullptr;
    return row;
  }

 private:
  std::vector<Vec3f> points_;
  std::vector<float> weights_;
};

// Whether a border of one net is that of another, point for point.
bool isShared(const SurfaceNet& a, const SurfaceNet& b, size_t direction) {
  const size_t n = a.count[1 - direction], step = direction == 0 ? a.count[0] : 1, last = a.count[direction] - 1;
  const size_t stepB = direction == 0 ? b.count[0] : 1;
  const Vec3f* const end = a.points + last * (direction == 0 ? 1 : a.count[0]);
  if (n != b.count[1 - direction] || a.closed[direction] || b.closed[direction]) return false;
  for (size_t i = 0; i < n; ++i)
    if (end[i * step] != b.points[i * stepB]) return false;
  return true;
}

// Lets one of two neighbours draw the line between them. A single quad may have its outline from its texture.
bool share(SurfaceNet& a, SurfaceNet& b, size_t direction) {
  if (!isShared(a, b, direction)) return false;
  const bool single = a.facets && a.count[0] == 2;
  (single && !b.facets ? a.elsewhere[direction][1] : b.elsewhere[direction][0]) = true;
  return true;
}

void shareBorders(std::span<SweptSurf::Piece> pieces) {
  const auto goesOn = [&](size_t i) {
    return i < pieces.size() && pieces[i].ring == pieces[i - 1].ring && share(pieces[i - 1].net, pieces[i].net, 0);
  };
  for (size_t first = 0, end; first < pieces.size(); first = end) {
    for (end = first + 1; goesOn(end);) ++end;
    share(pieces[end - 1].net, pieces[first].net, 0);
  }
  // The next ring has its pieces in the same order.
  for (size_t i = 0, next = 0; i < pieces.size(); ++i) {
    const auto isBefore = [&](const SweptSurf::Piece& p) {
      return std::pair(p.ring, p.place) < std::pair(pieces[i].ring + 1, pieces[i].place);
    };
    while (next < pieces.size() && isBefore(pieces[next])) ++next;
    if (next < pieces.size() && pieces[next].ring == pieces[i].ring + 1) share(pieces[i].net, pieces[next].net, 1);
  }
}

}  // namespace

ContourList withGaps(RegionTessellator& contours, ContourList profile) {
  if (profile.empty()) return profile;
  profile[0].flags = 0;
  // Areas take them for line strings too.
  for (ContourRecord& piece : profile)
    if (piece.weights && !std::all_of(piece.weights, piece.weights + piece.count, [](float w) { return w > 0; }))
      piece.kind = 1, piece.weights = nullptr;
  contours.takeContours(std::move(profile));
  contours.joinOpenContours(true);
  // Neighbours share their ends to the last bit, so that their faces do.
  for (const ContourList::Loop loop : contours.contours.loops()) {
    for (size_t i = 1; i < loop.size(); ++i)
      if (!loop[i].flags) loop[i].points[0] = loop[i - 1].last();
    const Vec3f gap = loop.back().last() - loop.front().first();
    if (dot(gap, gap) <= contours.tolerance) loop.back().points[loop.back().count - 1] = loop.front().first();
  }
  return std::exchange(contours.contours, {});
}

void SweepPieces::addRing(std::span<const Station> stations, bool closed) {
  const size_t count = std::ranges::min(stations, {}, [](const Station& s) { return s.profile.size(); }).profile.size();
  std::vector<ContourRecord> rows(stations.size());
  std::vector<std::array<Vec3f, 2>> bridges(stations.size());
  std::vector<JoinedCurves> joined(stations.size());
  place_ = 0;
  for (size_t first = 0, end; first < count; first = end) {
    const auto isAfterGap = [=](const Station& s) { return s.profile[first].flags & ContourRecord::AfterGap; };
    if (std::ranges::any_of(stations, isAfterGap)) {
      for (size_t k = 0; k < stations.size(); ++k) {
        const ContourList& profile = stations[k].profile;
        bridges[k] = {profile[first - 1].last(), profile[first].first()};
        rows[k] = {.count = 2, .points = bridges[k].data()};
      }
      addPiece(stations, rows, closed);
    }
    const auto goesOn = [&](const Station& s) { return isSmooth(s.profile[end - 1], s.profile[end]); };
    for (end = first + 1; end < count && std::ranges::all_of(stations, goesOn);) ++end;
    for (size_t k = 0; k < stations.size(); ++k) rows[k] = joined[k].join(stations[k].profile, first, end);
    addPiece(stations, rows, closed);
  }
  ++ring_;
}

void SweepPieces::addPiece(std::span<const Station> stations, std::span<const ContourRecord> rows, bool closed) {
  const size_t count = rows[0].count;
  if (count < 2 || !std::ranges::all_of(rows, [&](const ContourRecord& row) { return row.count == count; })) return;
  const bool rational =
      stations.size() > 2 || std::ranges::any_of(rows, [](const ContourRecord& r) { return r.weights; });
  for (size_t k = 0; k < rows.size(); ++k) {
    points_.insert(points_.end(), rows[k].points, rows[k].points + count);
    for (size_t i = 0; i < count && rational; ++i)
      weights_.push_back(stations[k].weight * (rows[k].weights ? rows[k].weights[i] : 1));
  }
  SweptSurf::Piece& piece = pieces_.emplace_back();
  piece.ring = ring_, piece.place = place_++;
  piece.net.degree = {rows[0].kind, rows.size() == 2 ? 1u : 2u}, piece.net.count = {count, rows.size()};
  // A smooth curve that returns to its start has no line there either.
  const auto returns = [](const ContourRecord& row) {
    const size_t d = row.kind;
    return row.isCurve() && row.count > d + 1 && row.first() == row.last() &&
           areAlike(row.points[1] - row.points[0], row.last() - row.points[row.count - 2]);
  };
  piece.net.closed = {std::ranges::all_of(rows, returns), closed};
  piece.net.facets = !rational && rows.size() == 2 && !rows[0].isCurve() && areParallel(rows[0], rows[1]);
  rational_.push_back(rational);
}

SweptSurf* SweepPieces::store(OpenElementState& builder) const {
  if (pieces_.empty()) return nullptr;
  GenericPool& pool = builder.cache->geometryPool;
  builder.head->growRange(points_.size(), points_.data());
  const Vec3f corners[] = {builder.head->rangeMin, builder.head->rangeMax};
  SweptSurf& surface = *builder.add<SweptSurf>();
  surface.points = copied(pool, points_.data(), points_.size());
  surface.pointCount = points_.size();
  if (!weights_.empty()) surface.weights = copied(pool, weights_.data(), weights_.size());
  surface.pieces = {copied(pool, pieces_.data(), pieces_.size()), pieces_.size()};
  const Vec3f* points = surface.points;
  const float* weights = surface.weights;
  for (size_t i = 0; i < pieces_.size(); ++i) {
    SurfaceNet& net = surface.pieces[i].net;
    const size_t size = net.count[0] * net.count[1];
    net.points = std::exchange(points, points + size);
    if (rational_[i]) net.weights = std::exchange(weights, weights + size);
    net.tolerance = boxToleranceSq(corners);
    net.textureRows = &surface.pieces[i].textureRows;
  }
  shareBorders(surface.pieces);
  return &surface;
}
