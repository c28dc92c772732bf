#include "kernel/splines/bezier.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace {

// Bernstein values of one degree at t.
struct Basis {
  std::array<float, maxBinomialRow + 1> value;

  Basis(size_t degree, float t) {
    std::copy_n(binomialRows[degree].begin(), degree + 1, value.begin());
    float up = t, down = 1 - t;
    for (size_t i = 1; i <= degree; ++i, up *= t, down *= 1 - t) value[i] *= up, value[degree - i] *= down;
  }
};

// A point, and room for the sum of its weights.
using Four = float __attribute__((vector_size(16)));

Four fourOf(const Vec3f& p) { return Four{p.x, p.y, p.z}; }
Vec3f pointOf(const Four& v) { return {v[0], v[1], v[2]}; }

// Of k + 1 points, with their weight. It starts from the first one, so that equal coordinates stay what they are: in a
// drawing, equal depths decide what lies on top.
std::pair<Four, float> weightedMean(size_t k, const float* basis, const Four* points, const float* weights) {
  const Four origin = points[0] - Four{0, 0, 0, 1};
  Four sum{};
  for (size_t i = 0; i <= k; ++i) sum += (points[i] - origin) * (weights ? basis[i] * weights[i] : basis[i]);
  return {points[0] + (weights ? sum * (1 / sum[3]) : sum), float(sum[3])};
}

Vec3f across(Vec3f p, const Vec3f* direction) { return direction ? p - *direction * dot(p, *direction) : p; }

double polygonLength(const BezierSeg& s) {
  double sum = 0;
  for (size_t i = 0; i < s.degree; ++i) sum += length(s.points[i + 1] - s.points[i]);
  return sum;
}

// Measures a segment from its start: pieces are halved until they are nearly straight and narrower than a slot, then
// measured in quarters.
struct LengthMeter {
  struct Sample {
    double t = 0, s = 0;
  };
  size_t slots;
  double coarse = 0, middle = 0, finest = 0;          // length of the polygons of pieces, of their halves and quarters
  std::array<Sample, maxBezierDegree + 2> samples{};  // the last one of each slot
  int halvesLeft = 1000;  // where floats are too coarse for the curve, no piece looks straight

  void measure(const BezierSeg& piece, double from, double to, int level) {
    const BezierHalves halves(piece);
    const double m = (from + to) / 2, whole = polygonLength(piece);
    const double split = polygonLength(halves.first) + polygonLength(halves.second);
    if (!std::isfinite(split)) halvesLeft = 0;  // weights that add up to nothing: nor has the curve a length
    if (!(m - from < 1.0 / double(slots) &&
          (split > 0.98 * whole || level > 17 || m - from < 1e-6 || --halvesLeft < 0))) {
      measure(halves.first, from, m, level + 1);
      return measure(halves.second, m, to, level + 1);
    }
    coarse += whole, middle += split;
    addQuarters(halves.first, from, m), addQuarters(halves.second, m, to);
  }
  // The same from points on the curve, which is sooner done when it has many control points; 0 where it turns sharply.
  double measurePoints(const BezierSeg& curve) {
    constexpr int steps = 64;
    Vec3f last = curve.points[0], lastEven = last;
    double pairs = 0;
    finest = 0;
    for (int i = 1; i <= steps; ++i) {
      const double t = double(i) / steps;
      const Vec3f p = curve.pointAt(float(t));
      finest += length(p - last), last = p;
      if (i % 2 == 0) pairs += length(p - lastEven), lastEven = p;
      sample(t, finest);
    }
    const double missing = (finest - pairs) / 3;
    return missing < 0.0003 * finest ? finest + missing : 0;
  }
  // The polygons shrink towards the curve: their lengths are carried on to the limit.
  double limit() const {
    const double e = (finest - middle) - (middle - coarse);
    return e > 0 ? coarse - (middle - coarse) * (middle - coarse) / e : finest;
  }

 private:
  void addQuarters(const BezierSeg& half, double from, double to) {
    const BezierHalves quarters(half);
    const double first = polygonLength(quarters.first);
    sample((from + to) / 2, finest + first);
    finest += first + polygonLength(quarters.second);
    sample(to, finest);
  }
  void sample(double t, double s) { samples[size_t(double(slots) * t + 0.75)] = {t, s}; }
};

}  // namespace

float bernsteinValue(std::span<const float> c, float t) {
  const Basis basis(c.size() - 1, t);
  float sum = 0;
  for (size_t i = 0; i < c.size(); ++i) sum += c[i] * basis.value[i];
  return sum;
}

Vec3f BezierSeg::pointAt(float t) const {
  std::array<Four, maxBezierDegree + 1> p;
  std::transform(points, points + degree + 1, p.begin(), fourOf);
  return pointOf(weightedMean(degree, Basis(degree, t).value.data(), p.data(), weights).first);
}

BezierSeg::PointAndTangent BezierSeg::pointAndTangent2d(float t) const {
  const Vec3f p = pointAt(t);
  const Basis basis(degree - 1, t);
  Vec3f tangent;
  float weight = 0;
  for (size_t i = 0; i < degree; ++i) {
    const float w = weights ? weights[i] : 1, next = weights ? weights[i + 1] : 1;
    tangent += (points[i + 1] - p) * (basis.value[i] * next) - (points[i] - p) * (basis.value[i] * w);
    weight += basis.value[i] * ((1 - t) * w + t * next);
  }
  return {{p.x, p.y}, {tangent.x / weight, tangent.y / weight}};
}

void BezierSeg::split(float t, Vec3f* out, float* outWeights) const {
  // At one half, where nearly all splits are, the values are at hand.
  std::array<std::array<float, maxBezierDegree + 1>, maxBezierDegree + 1> own;
  const auto* rows = &midpointRows;
  if (t != 0.5f) {
    for (size_t k = 0; k <= degree; ++k) std::copy_n(Basis(k, t).value.begin(), k + 1, own[k].begin());
    rows = &own;
  }
  const size_t n = degree;
  std::array<Four, maxBezierDegree + 1> p;
  std::array<float, maxBezierDegree + 1> w;
  std::transform(points, points + n + 1, p.begin(), fourOf);
  if (weights) std::copy_n(weights, n + 1, w.begin());
  const float* from = weights ? w.data() : nullptr;
  for (size_t k = 0; k <= n; ++k) {
    const float* basis = (*rows)[k].data();
    const auto [lower, lowerWeight] = weightedMean(k, basis, p.data(), from);
    const auto [upper, upperWeight] = weightedMean(k, basis, p.data() + n - k, from ? from + n - k : nullptr);
    out[k] = pointOf(lower), out[2 * n - k] = pointOf(upper);
    if (weights) outWeights[k] = lowerWeight, outWeights[2 * n - k] = upperWeight;
  }
}

void BezierSeg::elevateDegree(Vec3f* out, float* outWeights) const {
  const size_t n = degree;
  out[0] = points[0], out[n + 1] = points[n];
  if (weights) outWeights[0] = weights[0], outWeights[n + 1] = weights[n];
  for (size_t i = 1; i <= n; ++i) {
    const float a = float(i) / float(n + 1), v = a * (weights ? weights[i - 1] : 1);
    const float weight = v + (1 - a) * (weights ? weights[i] : 1);
    out[i] = points[i] + (points[i - 1] - points[i]) * (v / weight);
    if (weights) outWeights[i] = weight;
  }
}

void BezierSeg::arcLengthPolynomial(float* out, const Vec3f* direction) const {
  const size_t n = degree;
  std::array<Vec3f, maxBezierDegree + 1> seen;
  for (size_t i = 0; i <= n; ++i) seen[i] = across(points[i], direction);
  const BezierSeg whole{n, seen.data(), weights};
  const double polygon = polygonLength(whole);
  std::fill_n(out, n + 2, 0.0f);
  if (!(polygon > 0)) return;
  if (n == 1) {
    out[1] = float(polygon / 2), out[2] = float(polygon);
    return;
  }
  LengthMeter meter{n + 1};
  double total = n > 8 ? meter.measurePoints(whole) : 0;
  if (!(total > 0)) {
    meter.finest = 0, meter.measure(whole, 0, 1, 0);
    total = meter.limit();
  }

  std::array<double, maxBezierDegree * maxBezierDegree> rows;
  std::array<double, maxBezierDegree> rhs, x;
  for (size_t j = 1; j <= n; ++j) {
    const auto [t, s] = meter.samples[j];
    const Basis basis(n + 1, float(t));
    for (size_t i = 1; i <= n; ++i) rows[(j - 1) * n + i - 1] = basis.value[i];
    rhs[j - 1] = s * total / meter.finest - total * basis.value[n + 1];
  }
  if (!solveLinearSystem(n, rows.data(), rhs.data(), x.data()))
    for (size_t i = 0; i < n; ++i) x[i] = double(i + 1) * total / double(n + 1);
  for (size_t i = 0; i < n; ++i) out[i + 1] = float(x[i]);
  out[n + 1] = float(total);
}

void computeCumulativeLengths(std::span<const Vec3f> points, const Vec3f* direction, float* out) {
  double sum = 0;
  for (size_t i = 0; i < points.size(); ++i) {
    if (i > 0) sum += length(across(points[i] - points[i - 1], direction));
    out[i] = float(sum);
  }
}

bool solveLinearSystem(size_t n, double* rows, double* rhs, double* x) {
  std::vector<size_t> rowOf(n, n);
  std::vector<bool> used(n);
  for (size_t step = 0; step < n; ++step) {
    double largest = 0;
    size_t pivotRow = n, pivotColumn = n;
    for (size_t r = 0; r < n; ++r)
      for (size_t c = 0; !used[r] && c < n; ++c)
        if (std::abs(rows[r * n + c]) > largest) largest = std::abs(rows[r * n + c]), pivotRow = r, pivotColumn = c;
    if (pivotRow == n) return false;
    used[pivotRow] = true, rowOf[pivotColumn] = pivotRow;
    double* const pivot = rows + pivotRow * n;
    const double k = 1 / pivot[pivotColumn];
    for (size_t c = 0; c < n; ++c) pivot[c] *= k;
    rhs[pivotRow] *= k;
    for (size_t r = 0; r < n; ++r) {
      double* const row = rows + r * n;
      if (const double factor = row[pivotColumn]; r != pivotRow && factor != 0) {
        for (size_t c = 0; c < n; ++c) row[c] -= factor * pivot[c];
        rhs[r] -= factor * rhs[pivotRow];
      }
      row[pivotColumn] = 0;
    }
  }
  for (size_t c = 0; c < n; ++c) x[c] = rhs[rowOf[c]];
  return true;
}

float boxToleranceSq(std::span<const Vec3f> points) {
  if (points.empty()) return 0;
  Vec3f low = points[0], high = points[0];
  for (const Vec3f p : points)
    for (size_t k = 0; k < 3; ++k) low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
  const Vec3f extent = (high - low) * 1e-6f;
  return dot(extent, extent);
}
