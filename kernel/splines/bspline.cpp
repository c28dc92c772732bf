#include "kernel/splines/bspline.h"

#include <algorithm>
#include <array>

#include "kernel/splines/bezier.h"

namespace {

// Of so many knots those are one that lie closer than this. Millions lie close, and yet apart.
float sameOf(size_t knots) { return std::min(1e-6f, 0.5f / float(knots)); }

// The values beyond both ends repeat those inside, a period away.
void extendPeriodically(Knots& knots) {
  const size_t d = knots.start + 1;
  for (size_t i = 1; i < d; ++i) {
    knots.values[knots.start - i] = knots.values[knots.end - i] - 1;
    knots.values[knots.end + i] = knots.values[knots.start + i] + 1;
  }
}

void dropLastSpan(Knots& knots) {
  knots.values.pop_back(), --knots.end;
  const float last = knots.values[knots.end];
  for (size_t i = knots.start + 1; i <= knots.end; ++i) knots.values[i] /= last;
  knots.values[knots.start] = 0;
  extendPeriodically(knots);
}

// Whether the curve is apart from its own start or end, which a knot does that stands there more often than the degree.
bool isTorn(const Knots& knots, size_t d) {
  const float same = sameOf(knots.values.size());
  const auto often = [&](size_t knot) {
    const auto [first, last] = std::equal_range(knots.values.begin(), knots.values.end(), knots.values[knot],
                                                [=](float a, float b) { return a + same < b; });
    return size_t(last - first) > d;
  };
  return often(knots.start) || often(knots.end);
}

// A point with its weight.
using Pole = float __attribute__((vector_size(16)));

template <bool rational>
Pole blend(const Pole& p, const Pole& q, float a) {
  if (!rational) return p + (q - p) * a;
  const float v = (1 - a) * p[3], w = a * q[3], sum = v + w;
  Pole mean = p + (q - p) * (sum == 0 ? a : w / sum);
  mean[3] = sum;
  return mean;
}

// Makes the poles of a span its Bezier points: its left end becomes a knot as often as the degree, then its right end.
class Span {
 public:
  // The span's left end is the d-th of the 2 d knots.
  Span(size_t d, const float* knots) : degree_(d) {
    const float left = knots[d - 1], right = knots[d];
    for (size_t r = 1; r < d; ++r)
      for (size_t i = 0; i + r < d; ++i) {
        const float from = knots[i + r - 1], to = knots[i + d];
        toLeft_[r][i] = (left - from) / (to - from);
      }
    for (size_t k = 1; k < d; ++k) toRight_[k] = (knots[d + k] - right) / (knots[d + k] - left);
  }

  template <bool rational>
  void convert(Pole* p) const {
    const size_t d = degree_;
    for (size_t r = 1; r < d; ++r)
      for (size_t i = 0; i + r < d; ++i) p[i] = blend<rational>(p[i], p[i + 1], toLeft_[r][i]);
    for (size_t r = 1; r < d; ++r)
      for (size_t i = d; i > r; --i) p[i] = blend<rational>(p[i], p[i - 1], toRight_[i - r]);
  }

 private:
  size_t degree_;
  std::array<std::array<float, maxSplineDegree>, maxSplineDegree> toLeft_;
  std::array<float, maxSplineDegree> toRight_;
};

}  // namespace

Knots makeKnots(size_t d, size_t& poleCount, int closure, std::span<const double> given) {
  if (given.size() == poleCount + (closure ? 2 * d : d) - 1) {
    Knots knots{{}, d - 1, given.size() - d};
    const double first = given[knots.start], range = given[knots.end] - first;
    const float same = sameOf(given.size());
    if (range > 0) {
      for (const double k : given) {
        const float knot = float((k - first) / range), before = knots.values.empty() ? knot : knots.values.back();
        // Hosts add the period to some of them, and the sum may lie a bit before its like.
        knots.values.push_back(knot < before && knot + same >= before ? before : knot);
      }
      // Knots that end where the curve does cannot close it.
      const bool fits = closure != 1 || d == 1 || knots.values[0] < 0;
      if (fits && std::ranges::is_sorted(knots.values) && !isTorn(knots, d)) {
        knots.low = first, knots.high = given[knots.end];
        return knots;
      }
    }
  }
  std::vector<float> inner;
  if (!given.empty()) {
    if (closure) poleCount = std::min(poleCount, given.size() + 1);
    for (const double k : given)
      if (k > 1e-6 && k < 0.999999) inner.push_back(float(k));
    std::ranges::sort(inner);
  }
  const bool closed = closure && (given.empty() || inner.size() == poleCount - 1);
  const size_t spans = closed ? poleCount : std::max(poleCount, d) - d;
  if (inner.size() + 1 != spans) {
    inner.clear();
    for (size_t i = 1; i < spans; ++i) inner.push_back(float(i) / float(spans));
  }
  Knots knots{std::vector<float>(d, 0.0f), d - 1, d - 1 + spans};
  knots.values.insert(knots.values.end(), inner.begin(), inner.end());
  knots.values.insert(knots.values.end(), d, 1.0f);
  if (closed) extendPeriodically(knots);
  return knots;
}

Knots makeKnots(size_t d, size_t poleCount, std::span<const double> distinct, const int32_t* multiplicities) {
  const size_t size = poleCount + d - 1;
  std::vector<double> all;
  for (size_t i = 0; i < distinct.size(); ++i) {
    const int64_t times = multiplicities ? multiplicities[i] : 1, left = int64_t(size - all.size());
    all.insert(all.end(), size_t(std::clamp<int64_t>(times - (i == 0), 0, left)), distinct[i]);
  }
  if (all.size() != size) all.clear();
  return makeKnots(d, poleCount, 0, all);
}

SplineRow::SplineRow(size_t d, Knots knots, size_t poleCount, int closure, bool repeatsFirst)
    : degree_(d), knots_(std::move(knots)), count_(poleCount) {
  // Over its first poles again: a closed one has as many spans as poles.
  if (closure != 2 && !(closure && knots_.end - knots_.start == poleCount)) return;
  if (repeatsFirst) --count_;
  before_ = closure == 2 ? 0 : d - 1, behind_ = closure == 2 ? d : 1;
  if (d - 1 + before_ + count_ + behind_ < knots_.values.size() && knots_.end > knots_.start + 1 &&
      knots_.values[knots_.end - 1] > sameOf(knots_.values.size()))
    dropLastSpan(knots_);
}

template <class F>
void SplineRow::forEachPiece(F visit) const {
  const size_t end = std::min(knots_.end, before_ + count_ + behind_ - 1);
  const float same = sameOf(knots_.values.size());
  size_t last = end;
  for (size_t m = knots_.start; m < end; ++m)
    if (knots_.values[m + 1] - knots_.values[m] > same) visit(m, m > last + degree_), last = m;
}

std::vector<float> SplineRow::breaks() const {
  std::vector<float> found = {0};
  forEachPiece([&](size_t m, bool gap) {
    if (gap) found.push_back(found.back());
    found.push_back(knots_.values[m + 1]);
  });
  found.back() = 1;
  return found;
}

size_t SplineRow::pointCount() const {
  const size_t pieces = breaks().size() - 1;
  return pieces ? pieces * degree_ + 1 : 0;
}

void SplineRow::convert(size_t rows, const Vec3f* poles, const float* weights, Steps from, Vec3f* points,
                        float* pointWeights, Steps to) const {
  const size_t d = degree_;
  size_t start = 0;  // of the piece
  forEachPiece([&](size_t m, bool gap) {
    const size_t first = m + 1 - d;
    const Span span(d, &knots_.values[first]);
    std::array<size_t, maxSplineDegree + 1> places;
    for (size_t i = 0; i <= d; ++i) places[i] = (first + i + count_ * d - before_) % count_ * from.point;
    const size_t begin = start + (gap ? d : 0), skipped = start > 0 && !gap;
    for (size_t row = 0; row < rows; ++row) {
      const size_t read = row * from.row, written = row * to.row;
      std::array<Pole, maxSplineDegree + 1> p;
      for (size_t i = 0; i <= d; ++i) {
        const Vec3f& pole = poles[read + places[i]];
        p[i] = Pole{pole.x, pole.y, pole.z, weights ? weights[read + places[i]] : 1};
      }
      if (weights)
        span.convert<true>(p.data());
      else
        span.convert<false>(p.data());
      for (size_t i = start + 1; i < begin; ++i) {
        points[written + i * to.point] = points[written + start * to.point];
        if (weights) pointWeights[written + i * to.point] = pointWeights[written + start * to.point];
      }
      for (size_t i = skipped; i <= d; ++i) {
        const size_t at = written + (begin + i) * to.point;
        points[at] = {p[i][0], p[i][1], p[i][2]};
        if (weights) pointWeights[at] = p[i][3];
      }
    }
    start = begin + d;
  });
}

BezierChain SplineRow::convert(std::span<const Vec3f> poles, std::span<const float> weights) const {
  const size_t n = pointCount();
  BezierChain chain{degree_, std::vector<Vec3f>(n), std::vector<float>(weights.empty() ? 0 : n), {}};
  size_t pieces = 0;
  forEachPiece([&](size_t, bool gap) {
    if (gap) chain.gaps.push_back(pieces++);
    ++pieces;
  });
  convert(1, poles.data(), weights.empty() ? nullptr : weights.data(), {}, chain.points.data(), chain.weights.data(),
          {});
  // The ends of a closed curve are one point to the last bit, so that its seam is found.
  if (n > 0) {
    const Vec3f gap = chain.points.back() - chain.points.front();
    if (dot(gap, gap) < boxToleranceSq(chain.points)) chain.points.back() = chain.points.front();
  }
  return chain;
}

BezierChain toBezier(size_t d, int closure, const std::vector<Vec3f>& poles, const std::vector<float>& weights,
                     std::span<const double> given) {
  size_t count = poles.size();
  Knots knots = makeKnots(d, count, closure, given);
  const float tolerance = boxToleranceSq(std::span(poles).first(count));
  const Vec3f seam = poles[count - 1] - poles[0];
  const bool repeats = tolerance > 0 && dot(seam, seam) < tolerance;
  return SplineRow(d, std::move(knots), count, closure, repeats).convert(poles, weights);
}
