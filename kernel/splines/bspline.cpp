#include "kernel/splines/bspline.h"

#include <algorithm>
#include <array>

#include "kernel/splines/bezier.h"

namespace {

constexpr float same = 1e-6f;  // knots closer than this are one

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
  const auto often = [&](size_t knot) {
    const auto [first, last] = std::equal_range(knots.values.begin(), knots.values.end(), knots.values[knot],
                                                [](float a, float b) { return a + same < b; });
    return size_t(last - first) > d;
  };
  return often(knots.start) || often(knots.end);
}

// A point with its weight.
using Pole = float __attribute__((vector_size(16)));

Pole blend(const Pole& p, const Pole& q, float a) {
  const float v = (1 - a) * p[3], w = a * q[3], sum = v + w;
  Pole mean = p + (q - p) * (sum == 0 ? a : w / sum);
  mean[3] = sum;
  return mean;
}

}  // namespace

Knots makeKnots(size_t d, size_t& poleCount, int closure, std::span<const double> given) {
  if (given.size() == poleCount + (closure ? 2 * d : d) - 1) {
    Knots knots{{}, d - 1, given.size() - d};
    const double first = given[knots.start], range = given[knots.end] - first;
    if (range > 0) {
      for (const double k : given) knots.values.push_back(float((k - first) / range));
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
      knots_.values[knots_.end - 1] > same)
    dropLastSpan(knots_);
}

template <class F>
void SplineRow::forEachPiece(F visit) const {
  const size_t end = std::min(knots_.end, before_ + count_ + behind_ - 1);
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

BezierChain SplineRow::convert(std::span<const Vec3f> given, std::span<const float> givenWeights) const {
  const size_t d = degree_;
  const bool rational = !givenWeights.empty();
  std::vector<Pole> poles(before_ + count_ + behind_);
  for (size_t i = 0; i < poles.size(); ++i) {
    const size_t from = (i + count_ * d - before_) % count_;
    const Vec3f p = given[from];
    poles[i] = Pole{p.x, p.y, p.z, rational ? givenWeights[from] : 1};
  }
  const Knots& knots = knots_;

  BezierChain chain{d, {}, {}, {}};
  chain.points.reserve(d * (knots.end - knots.start) + 1);
  if (rational) chain.weights.reserve(chain.points.capacity());
  forEachPiece([&](size_t m, bool gap) {
    const float left = knots.values[m], right = knots.values[m + 1];
    const size_t first = m + 1 - d;
    if (gap) {
      chain.gaps.push_back((chain.points.size() - 1) / d);
      chain.points.resize(chain.points.size() + d - 1, chain.points.back());
      if (rational) chain.weights.resize(chain.points.size(), chain.weights.back());
    }
    // Point j of the piece takes the span's left end d - j times and its right end j times: all go on from the same
    // steps to the left end.
    using Row = std::array<Pole, maxSplineDegree + 1>;
    std::array<Row, maxSplineDegree + 1> steps;
    std::array<std::array<float, maxSplineDegree + 1>, maxSplineDegree + 1> toRight;
    for (size_t i = 0; i <= d; ++i) steps[0][i] = poles[first + i];
    for (size_t r = 1; r <= d; ++r)
      for (size_t i = 0; i + r <= d; ++i) {
        const float from = knots.values[first + i + r - 1], to = knots.values[first + i + d];
        steps[r][i] = blend(steps[r - 1][i], steps[r - 1][i + 1], (left - from) / (to - from));
        toRight[r][i] = (right - from) / (to - from);
      }
    for (size_t j = chain.points.empty() || gap ? 0 : 1; j <= d; ++j) {
      Row& p = steps[d - j];
      for (size_t r = d - j + 1; r <= d; ++r)
        for (size_t i = 0; i + r <= d; ++i) p[i] = blend(p[i], p[i + 1], toRight[r][i]);
      chain.points.push_back({p[0][0], p[0][1], p[0][2]});
      if (rational) chain.weights.push_back(p[0][3]);
    }
  });
  // The ends of a closed curve are one point to the last bit, so that its seam is found.
  if (chain.points.size() > d) {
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
