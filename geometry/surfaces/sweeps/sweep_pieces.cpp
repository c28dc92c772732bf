#include "geometry/surfaces/sweeps/sweep_pieces.h"

#include <algorithm>
#include <array>
#include <utility>

#include "displaylist/builder.h"
#include "geometry/curves/stored_points.h"

namespace {

// Whether the faces between two line strings are flat. Sides without length decide nothing.
bool areParallel(const ContourRecord& a, const ContourRecord& b) {
  for (size_t i = 1; i < a.count; ++i) {
    const Vec3f u = a.points[i] - a.points[i - 1], v = b.points[i] - b.points[i - 1];
    const float lengths = length(u) * length(v);
    if (lengths > 0 && dot(u, v) < 0.99996f * lengths) return false;
  }
  return true;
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
  return std::exchange(contours.contours, {});
}

void SweepPieces::addRing(std::span<const Station> stations, bool closed) {
  const size_t count = std::ranges::min(stations, {}, [](const Station& s) { return s.profile.size(); }).profile.size();
  std::vector<ContourRecord> rows(stations.size());
  std::vector<std::array<Vec3f, 2>> bridges(stations.size());
  place_ = 0;
  for (size_t i = 0; i < count; ++i) {
    const auto isAfterGap = [i](const Station& s) { return s.profile[i].flags & ContourRecord::AfterGap; };
    if (std::ranges::any_of(stations, isAfterGap)) {
      for (size_t k = 0; k < stations.size(); ++k) {
        const ContourList& profile = stations[k].profile;
        bridges[k] = {profile[i - 1].last(), profile[i].first()};
        rows[k] = {.count = 2, .points = bridges[k].data()};
      }
      addPiece(stations, rows, closed);
    }
    for (size_t k = 0; k < stations.size(); ++k) rows[k] = stations[k].profile[i];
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
  piece.net.closed[1] = closed;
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
  return &surface;
}
