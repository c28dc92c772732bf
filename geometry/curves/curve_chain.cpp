#include "geometry/curves/curve_chain.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <optional>
#include <vector>

#include "displaylist/cache.h"
#include "draw/draw_context.h"
#include "draw/project.h"
#include "draw/rdfx.h"
#include "geometry/curves/clip_polyline.h"
#include "geometry/curves/draw_polyline.h"
#include "geometry/curves/flatness.h"
#include "geometry/curves/line_stroker.h"
#include "geometry/shapes/export_path.h"
#include "kernel/splines/bezier.h"

namespace {

constexpr int deepest = 19;      // halvings of one piece
constexpr size_t runSize = 200;  // points that go on in one call

// One piece of a chain, whichever way the chain is described.
struct Piece {
  size_t first, count;
  const float* weights;  // null for a plain piece
  bool straight, newLoop;
  size_t degree() const { return straight ? 1 : count - 1; }
};

class ChainDrawer {
 public:
  ChainDrawer(RDDrawContext& context, const CurveChain& chain)
      : context_(context),
        view_(*context.renderState),
        chain_(chain),
        pieceCount_(chain.pieces.empty() ? chain.segmentCount : chain.pieces.size()) {}

  void draw();

 private:
  Piece piece(size_t i) const;
  Vec3f local(size_t i) const { return to<float>(chain_.points[i]); }
  Vec3f toView(size_t i) const { return context_.placement.toView(local(i)); }
  void measure();
  void strokeMargin();

  void flattenPiece(const Piece& piece);
  void flatten(const BezierSeg& piece, float t0, float t1, int level);
  bool isOutside(std::span<const Vec3f> points) const { return isOutsideView(view_, points, margin_); }
  bool passesOutside(size_t first, size_t count) const;
  void addStraight(const Piece& piece);
  void leaveOut(const Vec3f& end, float distance);
  void beginRun(const Vec3f& p, float distance);
  void add(const Vec3f& p, float distance);
  void flush(bool ends = false);
  void drawLoop(size_t first, size_t end);

  RDDrawContext& context_;
  const RDRenderState& view_;
  const CurveChain& chain_;
  size_t pieceCount_;

  std::optional<LineStroker> stroker_;
  ViewMargin margin_;
  float scale_ = context_.unitScale();  // distances are kept in the element's units
  std::span<const float> distances_;    // as in DistanceCache, empty when nobody asks
  std::vector<float> ownDistances_;
  size_t measured_ = 0;                  // those of the pieces before
  std::span<const float> coefficients_;  // those of the piece that is drawn

  std::array<Vec3f, runSize> run_;
  std::array<double, runSize> runDistances_;
  size_t count_ = 0;
  // Halvings of one piece. Those of a dashed one that keep its course beside the view, see patternMargin, leave enough
  // for the view.
  const size_t mostSplits_ = view_.mostSplits() + (context_.lineStyle ? 4096 : 0);
  // Halvings that the piece and the chain still have: what floats cannot resolve would never be flat. When the chain
  // has none left, each piece still gets what any smooth curve needs.
  size_t splits_ = 0, left_ = 16 * mostSplits_;
  const size_t least_ = 4 * size_t(std::sqrt(float(mostSplits_)));
  bool begins_ = false;  // the run begins the line
  uint32_t word_ = 0;    // of the run
};

Piece ChainDrawer::piece(size_t i) const {
  if (chain_.pieces.empty()) {
    const size_t degree = (chain_.points.size() - 1) / chain_.segmentCount;
    return {i * degree, degree + 1, chain_.weights ? chain_.weights + i * degree : nullptr, degree < 2, false};
  }
  const CurvePiece& p = chain_.pieces[i];
  const float* weights = chain_.weights && p.firstWeight >= 0 ? chain_.weights + p.firstWeight : nullptr;
  return {size_t(p.firstPoint), p.count(), weights, p.word & CurvePiece::Straight || p.count() < 3,
          i > 0 && p.word & CurvePiece::NewLoop};
}

// Brings the distances along the curve up to date. With pixel widths they are measured across the line of sight, and
// hold until the view has turned by half a degree. Where something is stretched on its way to the screen, the element
// has no lengths of its own.
void ChainDrawer::measure() {
  const LineMeasure measured(context_);
  const bool worldWidth = measured.worldWidths;
  const Placement& placement = context_.placement;
  const Vec3f sight = to<float>(normalized(to<double>(placement.rotation[2])));
  const bool stretched = !placement.orthonormal || measured.stretch != 1;
  if (stretched) scale_ = 1;
  size_t size = 1;
  for (size_t i = 0; i < pieceCount_; ++i) size += piece(i).count;

  DistanceCache* cache = stretched ? nullptr : chain_.cache;
  Cache* owner = cache && context_.element ? cacheOfElement(context_.element) : nullptr;
  if (cache && cache->values) {
    const float* d = cache->direction;
    if (worldWidth ? !d : d && dot(Vec3f{d[0], d[1], d[2]}, sight) > 0.99996f) {
      distances_ = {cache->values, size};
      return;
    }
  }
  if (cache && !cache->values && owner) cache->values = owner->geometryPool.array<float>(size + 3);
  float* values = cache ? cache->values : nullptr;
  if (!values) ownDistances_.resize(size + 3), values = ownDistances_.data();

  const Vec3f* direction = worldWidth || stretched ? nullptr : &sight;
  float* out = values;
  float before = 0;
  std::vector<Vec3f> points;
  for (size_t i = 0; i < pieceCount_; ++i) {
    const Piece p = piece(i);
    points.resize(p.count);
    for (size_t k = 0; k < p.count; ++k) {
      points[k] = local(p.first + k);
      if (stretched) points[k] = measured(placement.rotation * points[k]);
    }
    if (p.straight)
      computeCumulativeLengths(points, direction, out), out[p.count] = out[p.count - 1];
    else
      BezierSeg{p.degree(), points.data(), p.weights}.arcLengthPolynomial(out, direction);
    for (size_t k = 0; k <= p.count; ++k) out[k] += before;
    out += p.count;
    before = *out;
  }
  distances_ = {values, size};
  if (!cache || !cache->values) return;
  cache->direction = worldWidth ? nullptr : values + size;
  if (!worldWidth) std::copy_n(&sight.x, 3, values + size);
}

// What the line's width and its joins reach beyond the view.
void ChainDrawer::strokeMargin() {
  const MatSymb& symbology = *context_.symbology;
  if (symbology.flags & symb::WorldWidth)
    margin_ = {std::max(symbology.startHalfWorldWidth, symbology.endHalfWorldWidth) * context_.widthScale()};
  else
    margin_ = lineMargin(context_);
  if (symbology.extSymbology) margin_ = margin_ * 4;
  if (context_.lineMethod == LineMethod::BackEnd) margin_ = margin_ + patternMargin(context_);
}

void ChainDrawer::flattenPiece(const Piece& p) {
  std::array<Vec3f, maxBezierDegree + 1> points;
  for (size_t k = 0; k < p.count; ++k) points[k] = toView(p.first + k);
  const size_t most = std::min(mostSplits_, std::max(left_, least_));
  splits_ = most;
  flatten({p.degree(), points.data(), p.weights}, 0, 1, 0);
  left_ -= std::min(left_, most - splits_);
}

void ChainDrawer::flatten(const BezierSeg& piece, float t0, float t1, int level) {
  const Vec3f& end = piece.points[piece.degree];
  const auto distance = [&](float t) { return coefficients_.empty() ? 0 : bernsteinValue(coefficients_, t) * scale_; };
  if (!context_.insideView && isOutside({piece.points, piece.degree + 1})) {
    flush();
    if (stroker_) stroker_->leaveOut(piece);
    return leaveOut(end, distance(t1));
  }
  if (level == deepest || splits_ == 0 || isFlatInView(view_, piece)) return add(end, distance(t1));
  --splits_;
  const BezierHalves halves(piece);
  const float middle = (t0 + t1) / 2;
  // Weights that add up to nothing leave points that are nowhere, also in all parts of this one: none is ever flat.
  const bool sound =
      std::ranges::all_of(std::span(piece.points, piece.degree + 1), [](Vec3f p) { return isFinite(p); });
  const int next = sound ? level + 1 : deepest;
  flatten(halves.first, t0, middle, next);
  flatten(halves.second, middle, t1, next);
}

// The next run begins where what is left out ends.
void ChainDrawer::leaveOut(const Vec3f& end, float distance) {
  begins_ = false;
  beginRun(end, distance);
}

// Whether all that lies around these points is outside.
bool ChainDrawer::passesOutside(size_t first, size_t count) const {
  const FloatBox box = floatBounds(chain_.points.part(first, count));
  std::array<Vec3f, 8> corners;
  for (size_t i = 0; i < corners.size(); ++i)
    corners[i] = context_.placement.toView(
        {(i & 1 ? box.max : box.min).x, (i & 2 ? box.max : box.min).y, (i & 4 ? box.max : box.min).z});
  return isOutside(corners);
}

// Run by run. Of long outlines a near view has but a few.
void ChainDrawer::addStraight(const Piece& p) {
  constexpr size_t worthALook = 32;
  const bool mayPass = !context_.insideView && !stroker_ && !context_.lineStyle;  // dashes run on
  for (size_t k = 1, next; k < p.count; k = next) {
    next = std::min(k + runSize - 1, p.count);
    if (mayPass && next - k >= worthALook && passesOutside(p.first + k - 1, next - k + 1)) {
      flush();
      leaveOut(toView(p.first + next - 1), 0);
      continue;
    }
    for (size_t i = k; i < next; ++i) add(toView(p.first + i), coefficients_.empty() ? 0 : coefficients_[i] * scale_);
  }
}

void ChainDrawer::beginRun(const Vec3f& p, float distance) {
  run_[0] = p, runDistances_[0] = distance;
  count_ = 1;
}

void ChainDrawer::add(const Vec3f& p, float distance) {
  if (count_ == runSize) flush();
  run_[count_] = p, runDistances_[count_++] = distance;
}

// Hands the run on; the next one begins with its last point.
void ChainDrawer::flush(bool ends) {
  if (count_ < 2) return;
  if (stroker_) {
    stroker_->addPolyline(count_, run_.data(), distances_.empty() ? nullptr : runDistances_.data(),
                          word_ & LineFlag::Smooth);
  } else {
    // A clip may leave nothing else of the chain.
    const bool isPart = count_ == 2 && !(begins_ && ends);
    drawCurvePolyline(context_, count_, run_.data(), word_ | (isPart ? uint32_t(LineFlag::LoneSegment) : 0));
  }
  begins_ = false;
  beginRun(run_[count_ - 1], runDistances_[count_ - 1]);
}

// Of a line that is cut, or has straight pieces and curves, the effects layer joins what belongs together.
void ChainDrawer::drawLoop(size_t first, size_t end) {
  const JoinedLines joined(*context_.fx, !stroker_);
  begins_ = true;
  beginRun(toView(piece(first).first), distances_.empty() ? 0 : distances_[measured_] * scale_);
  for (size_t i = first; i < end; ++i) {
    const Piece p = piece(i);
    const uint32_t word = p.straight ? 0 : uint32_t(LineFlag::Smooth);
    if (word != word_) flush();
    word_ = word;
    if (!distances_.empty()) coefficients_ = distances_.subspan(measured_, p.count + 1), measured_ += p.count;
    p.straight ? addStraight(p) : flattenPiece(p);
  }
  flush(true);
  if (stroker_) stroker_->endLine();
}

void ChainDrawer::draw() {
  if (!context_.insideView) strokeMargin();
  if (context_.lineMethod == LineMethod::Stroker) {
    if (strokeNeedsDistances(context_)) measure();
    const Piece last = piece(pieceCount_ - 1);  // the points may be those of other chains as well
    const Vec3f ends = local(piece(0).first) - local(last.first + last.count - 1);
    const bool closed = chain_.closed || dot(ends, ends) < FLT_MIN;
    stroker_.emplace(context_, distances_.empty() ? 0 : distances_.back() * scale_, closed);
  }
  for (size_t first = 0, end; first < pieceCount_; first = end) {
    for (end = first + 1; end < pieceCount_ && !piece(end).newLoop;) ++end;
    drawLoop(first, end);
  }
  if (stroker_) stroker_->finish();
}

}  // namespace

void drawCurveChain(RDDrawContext& context, const CurveChain& chain) {
  const size_t n = chain.points.size();
  if (n < 2) return;
  // In vector output only widths of the drawing itself become outlines.
  const bool worldWidth = context.symbology && context.symbology->flags & symb::WorldWidth;
  if (context.fx->wanted().paths && !worldWidth)
    return clipContoursToView(context, chain, PathMode::Open, context.renderState->exports.curves,
                              context.renderState->exportCurveTolerance);
  const bool polyline = chain.pieces.empty() && (chain.segmentCount == 0 || (n - 1) / chain.segmentCount < 2);
  if (polyline || context.subPixel) return drawPolyline(context, chain.points);
  ChainDrawer(context, chain).draw();
}
