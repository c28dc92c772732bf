#include "geometry/surfaces/solids/near_part.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "draw/draw_context.h"
#include "draw/pixel_margin.h"
#include "geometry/curves/flatness.h"
#include "geometry/surfaces/surface_net.h"

namespace {

constexpr double turn = 2 * std::numbers::pi;
constexpr size_t mostCells = 100, mostVisits = 12000;  // enough to come to so many cells

// Control points of the cells of an even grid over both parameters.
class Cells {
 public:
  Cells(const RDDrawContext& context, const RoundSolid& solid)
      : context_(context), solid_(solid), margin_(lineMargin(context)) {}

  // Those that can be seen, when the turn is divided into `columns` and the way along into `rows`.
  bool find(uint32_t columns, uint32_t rows) {
    columns_ = columns, rows_ = rows;
    cells_.clear(), visits_ = 0;
    const uint32_t ways = solid_.degree == 1 ? 1 : 4;
    for (uint32_t k = 0; k < 4; ++k)
      for (uint32_t i = 0; i < ways; ++i) visit({k * (columns / 4), columns / 4, i * (rows / ways), rows / ways});
    return cells_.size() <= mostCells && visits_ <= mostVisits;
  }

  // Draws each cluster of cells as one surface.
  void draw(RDDrawContext& context) {
    std::vector<uint32_t> seen;
    for (const Cell& c : cells_) seen.push_back(c.column);
    for (const auto& [first, count] : runs(seen, columns_)) {
      seen.clear();
      for (const Cell& c : cells_)
        if ((c.column + columns_ - first) % columns_ < count) seen.push_back(c.row);
      for (const auto& [row, rowCount] : runs(seen, 0)) drawWindow(context, {first, count, row, rowCount});
    }
  }

 private:
  struct Cell {
    uint32_t column, row;
  };
  struct Window {
    uint32_t column, columns, row, rows;
  };
  struct Run {
    uint32_t first, count;
  };

  // Numbers that follow each other, also across the end of a period.
  static std::vector<Run> runs(std::vector<uint32_t> numbers, uint32_t period) {
    std::ranges::sort(numbers);
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    std::vector<Run> found;
    for (const uint32_t n : numbers)
      if (!found.empty() && found.back().first + found.back().count == n)
        ++found.back().count;
      else
        found.push_back({n, 1});
    if (found.size() > 1 && found.front().first == 0 && found.back().first + found.back().count == period) {
      found.back().count += found.front().count;
      found.erase(found.begin());
    }
    return found;
  }

  // In the element, row after row: a conic for each column of cells, or one for all of them.
  void controls(const Window& w, bool asOne, std::vector<Vec3d>& points, std::vector<float>& weights) const {
    const uint32_t steps = asOne ? w.columns : 1;  // cells a conic
    const size_t n = 2 * size_t(w.columns / steps) + 1;
    const double step = turn / (2.0 * columns_), corner = std::cos(step * steps);
    std::vector<Vec3d> ring(n);
    for (size_t i = 0; i < n; ++i) {
      const double t = double((2 * uint64_t(w.column) + i * steps) % (2 * uint64_t(columns_))) * step;
      ring[i] = (solid_.axisA * std::cos(t) + solid_.axisB * std::sin(t)) * (i % 2 ? 1 / corner : 1);
    }
    points.clear(), weights.clear();
    const uint32_t parts = solid_.degree == 1 || asOne ? 1 : w.rows;  // a straight way is never divided
    std::array<RoundSolid::Control, 3> way;
    for (uint32_t r = 0; r < parts; ++r) {
      solid_.along(double(w.row + r) / rows_, double(parts == 1 ? w.row + w.rows : w.row + r + 1) / rows_, way);
      for (size_t j = r ? 1 : 0; j <= solid_.degree; ++j)
        for (size_t i = 0; i < n; ++i) {
          points.push_back(way[j].centre + ring[i] * way[j].radius);
          weights.push_back(float(way[j].weight * (i % 2 ? corner : 1)));
        }
    }
  }

  void visit(const Window& w) {
    if (cells_.size() > mostCells || ++visits_ > mostVisits) return;
    const Placement& placement = context_.placement;
    controls(w, true, points_, weights_);
    seen_.clear();
    for (const Vec3d& p : points_) seen_.push_back(to<float>(placement.rotationD * p + placement.originView));
    if (isOutsideView(*context_.renderState, seen_, margin_)) return;
    if (w.columns == 1 && w.rows == 1) return cells_.push_back({w.column, w.row});
    const Vec3d across = points_[2] - points_[0], along = points_.back() - points_[2];
    if (w.rows == 1 || (w.columns > 1 && dot(across, across) > dot(along, along))) {
      const uint32_t half = w.columns / 2;
      visit({w.column, half, w.row, w.rows}), visit({w.column + half, half, w.row, w.rows});
    } else {
      const uint32_t half = w.rows / 2;
      visit({w.column, w.columns, w.row, half}), visit({w.column, w.columns, w.row + half, half});
    }
  }

  void drawWindow(RDDrawContext& context, const Window& w) {
    controls(w, false, points_, weights_);
    SurfaceNet net;
    net.degree = {2, solid_.degree};
    net.count = {2 * size_t(w.columns) + 1, points_.size() / (2 * size_t(w.columns) + 1)};
    net.origin = points_[points_.size() / 2];
    std::vector<Vec3f> local;
    for (const Vec3d& p : points_) local.push_back(to<float>(p - net.origin));
    net.points = local.data(), net.weights = weights_.data();
    net.closed = {w.columns == columns_, false};
    net.tolerance = boxToleranceSq(local);
    // Only the solid's own ends have a line.
    std::vector<uint8_t> around(w.columns + 1), across(net.patches(1) + 1);
    around.front() = around.back() = PatchBorder::GoesOn;
    if (w.row > 0) across.front() = PatchBorder::GoesOn;
    if (w.row + w.rows < rows_) across.back() = PatchBorder::GoesOn;
    net.borders = {around.data(), across.data()};
    drawSurface(context, net);
  }

  const RDDrawContext& context_;
  const RoundSolid& solid_;
  const ViewMargin margin_;
  uint32_t columns_ = 0, rows_ = 0;
  std::vector<Cell> cells_;
  size_t visits_ = 0;
  std::vector<Vec3d> points_;  // that controls() wrote
  std::vector<float> weights_;
  std::vector<Vec3f> seen_;
};

}  // namespace

bool drawNearPart(RDDrawContext& context, const RoundSolid& solid) {
  if (context.fillTexture || context.insideView) return false;
  const RDRenderState& view = *context.renderState;
  const double seen = double(view.viewport.w + view.viewport.h) / view.pixelsPerUnit[0];
  const double scale = context.placement.maxScale, along = solid.length * scale,
               around = (length(solid.axisA) + length(solid.axisB)) * solid.radius * scale;
  constexpr double much = 1000;  // what floats tell of it is less than a pixel
  if (!std::isfinite(around + along) || !(std::max(around, along) > much * seen)) return false;

  // Cells about as large as the view, or larger ones if there would be too many of them.
  const auto parts = [&](double size) {
    return uint32_t(1) << int(std::clamp(std::ceil(std::log2(size / seen)), 0.0, 28.0));
  };
  const uint32_t fewest = solid.degree == 1 ? 1 : 4;
  uint32_t columns = std::max(parts(around * std::numbers::pi), 8u), rows = std::max(parts(along), fewest);
  Cells cells(context, solid);
  while (!cells.find(columns, rows)) {
    if (columns == 8 && rows == fewest) return false;
    columns = std::max(columns / 2, 8u), rows = std::max(rows / 2, fewest);
  }
  cells.draw(context);
  return true;
}
