#include "kernel/splines/bezier_shape.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int deepest = 18;  // halvings

struct Box3 {
  Vec3f low, high;
  float reach() const { return (high.x - low.x) + (high.y - low.y) + (high.z - low.z); }
  void add(Vec3f p) {
    for (size_t k = 0; k < 3; ++k) low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
  }
  bool leaves(const Vec3f* p, size_t n) const {
    const float margin = std::max(0.0001f * reach(), 1e-6f);
    return std::any_of(p, p + n, [&](const Vec3f& q) {
      for (size_t k = 0; k < 3; ++k)
        if (q[k] < low[k] - margin || q[k] > high[k] + margin) return true;
      return false;
    });
  }
};

// Halves a segment as long as control points lie outside of what the box holds.
void grow(const BezierSeg& s, Box3& box, int level) {
  const BezierHalves halves(s);
  box.add(halves.second.points[0]);
  if (level == deepest) return;
  for (const BezierSeg* half : {&halves.first, &halves.second})
    if (box.leaves(half->points + 1, s.degree - 1)) grow(*half, box, level + 1);
}

// The inner control points of a cubic with these ends and end directions: p0 + x d0 and pn + y d1.
struct Tangents {
  Vec3f p0, pn, d0, d1;
  double a = dot(d0, d0), b = dot(d0, d1), c = dot(d1, d1);

  bool solve(double k, double l, Vec3f r0, Vec3f r1, CubicFit& fit) const {
    // k a x + l b y = d0 . r0, l b x + k c y = d1 . r1
    const double f = dot(d0, r0), g = dot(d1, r1), determinant = k * k * a * c - l * l * b * b;
    if (!(determinant > 1e-6 * a * c)) return false;  // parallel, as far as floats tell
    const double x = (k * c * f - l * b * g) / determinant, y = (k * a * g - l * b * f) / determinant;
    if (!(x > 0 && y > 0)) return false;
    fit.points = {p0, p0 + d0 * float(x), pn + d1 * float(y), pn};
    return true;
  }
};

float largestGap(const Vec3f* a, const Vec3f* b, size_t degree) {
  float largest = 0;
  for (size_t i = 1; i < degree; ++i) largest = std::max(largest, dot(a[i] - b[i], a[i] - b[i]));
  return largest;
}

// Raises to a degree step by step.
void elevateTo(size_t degree, BezierSeg s, Vec3f* points, float* weights) {
  std::array<Vec3f, maxBezierDegree + 1> p;
  std::array<float, maxBezierDegree + 1> w;
  std::copy_n(s.points, s.degree + 1, points);
  if (s.weights) std::copy_n(s.weights, s.degree + 1, weights);
  for (size_t n = s.degree; n < degree; ++n) {
    std::copy_n(points, n + 1, p.begin());
    if (s.weights) std::copy_n(weights, n + 1, w.begin());
    BezierSeg{n, p.data(), s.weights ? w.data() : nullptr}.elevateDegree(points, weights);
  }
}

Vec2f flat(Vec3f p) { return {p.x, p.y}; }

// Walks over pieces that bend one way, in order, and cuts where the bend changes or a half turn is full.
class TurnFinder {
 public:
  explicit TurnFinder(const BezierSeg& s) : least_(std::sqrt(boxToleranceSq({s.points, s.degree + 1}))) {
    walk(s, 0, 1);
  }
  BezierParameters found;

 private:
  // 1 and -1 for a polygon that turns left or right by less than a half turn, 0 for a straight one, 2 for others.
  int bend(const BezierSeg& s) const {
    int side = 0;
    Vec2f first, previous;
    bool any = false;
    for (size_t i = 0; i < s.degree; ++i) {
      const Vec2f edge = flat(s.points[i + 1] - s.points[i]);
      const float size = length(edge);
      if (!(size > least_)) continue;
      if (any) {
        const float turn = cross(previous, edge) / length(previous);
        if (std::fabs(turn) > least_) {
          const int now = turn > 0 ? 1 : -1;
          if (side == -now) return 2;
          side = now;
        } else if (dot(previous, edge) < 0) {
          return 2;
        }
        if (float(side) * cross(first, edge) < -least_ * length(first)) return 2;
      } else {
        first = edge;
      }
      previous = edge, any = true;
    }
    return side;
  }

  void walk(const BezierSeg& s, float from, float to) {
    const int side = bend(s);
    if (side == 2 && to - from > 0.002f) {
      const BezierHalves halves(s);
      const float middle = (from + to) / 2;
      walk(halves.first, from, middle);
      return walk(halves.second, middle, to);
    }
    // What is too short or too straight to tell lies around the place that is looked for.
    if (side == 2 || side == 0) {
      if (unclear_ < 0) unclear_ = from;
      return;
    }
    const Vec2f start = direction(s, false), end = direction(s, true);
    const bool turned =
        side_ == side && float(side) * cross(start_, end) < 0 && float(side) * cross(start_, start) >= 0;
    const bool folded = side_ != 0 && dot(end_, start) < 0;  // at a cusp, or almost one
    if (side_ == -side || turned || folded) found.add(unclear_ < 0 ? from : (unclear_ + from) / 2);
    if (side_ != side || turned || folded) start_ = start;
    side_ = side, end_ = end, unclear_ = -1;
  }

  Vec2f direction(const BezierSeg& s, bool atEnd) const {
    const size_t n = s.degree;
    for (size_t i = 1; i <= n; ++i) {
      const Vec2f d = atEnd ? flat(s.points[n] - s.points[n - i]) : flat(s.points[i] - s.points[0]);
      if (length(d) > least_) return d;
    }
    return {};
  }

  const float least_;  // a length that is nothing
  int side_ = 0;       // of the pieces since the last cut
  Vec2f start_, end_;  // their first and last direction
  float unclear_ = -1;
};

}  // namespace

void extendBox(const BezierSeg& s, Vec3f& low, Vec3f& high) {
  Box3 box{low, high};
  box.add(s.points[0]), box.add(s.points[s.degree]);
  const bool inside = std::all_of(s.points, s.points + s.degree, [&](const Vec3f& p) {
    return p.x >= box.low.x && p.y >= box.low.y && p.z >= box.low.z && p.x <= box.high.x && p.y <= box.high.y &&
           p.z <= box.high.z;
  });
  if (!inside) {
    grow(s, box, 0);
    const float margin = 0.0001f * box.reach();
    box.low -= {margin, margin, margin}, box.high += {margin, margin, margin};
  }
  low = box.low, high = box.high;
}

CubicFit approxCubic(const BezierSeg& s) {
  const size_t n = s.degree;
  const Vec3f p0 = s.points[0], pn = s.points[n];
  CubicFit fit{{p0, p0, pn, pn}, 0};
  if (n < 3 && !s.weights) {
    std::array<Vec3f, maxBezierDegree + 1> raised;
    elevateTo(3, s, raised.data(), nullptr);
    std::copy_n(raised.begin(), 4, fit.points.begin());
    return fit;
  }
  if (n == 3 && !s.weights) {
    std::copy_n(s.points, 4, fit.points.begin());
    return fit;
  }
  const Tangents ends{p0, pn, s.points[1] - p0, s.points[n - 1] - pn};
  const Vec3f middle = s.pointAt(0.5f) - (p0 + pn) * 0.5f;
  if (!(n < 3 && ends.solve(1, 1, middle * (8 / 3.0f), middle * (8 / 3.0f), fit))) {
    // At one and two thirds, as near as the end directions allow.
    const Vec3f m1 = s.pointAt(1 / 3.0f) * 4.5f, m2 = s.pointAt(2 / 3.0f) * 4.5f;
    const Vec3f r1 = m1 - p0 * (10 / 3.0f) - pn * (7 / 6.0f), r2 = m2 - p0 * (7 / 6.0f) - pn * (10 / 3.0f);
    if (!ends.solve(5, 4, r1 * 2.0f + r2, r1 + r2 * 2.0f, fit)) {
      const Vec3f s1 = m1 - p0 * (4 / 3.0f) - pn * (1 / 6.0f), s2 = m2 - p0 * (1 / 6.0f) - pn * (4 / 3.0f);
      fit.points[1] = s1 * (2 / 3.0f) - s2 * (1 / 3.0f), fit.points[2] = s2 * (2 / 3.0f) - s1 * (1 / 3.0f);
    }
  }
  std::array<Vec3f, maxBezierDegree + 1> raised;
  std::array<float, maxBezierDegree + 1> weights;
  if (n > 3) {
    elevateTo(n, {3, fit.points.data(), nullptr}, raised.data(), nullptr);
    fit.error = largestGap(s.points, raised.data(), n);
  } else {
    elevateTo(3, s, raised.data(), weights.data());
    fit.error = largestGap(raised.data(), fit.points.data(), 3);
  }
  return fit;
}

BezierParameters findTurnParameter(const BezierSeg& s) {
  return s.degree < 3 ? BezierParameters() : TurnFinder(s).found;
}
