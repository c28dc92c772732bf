/*
 * Finds the parameters from 0 to 1 at which a Bezier segment meets a plane, a straight segment, a
 * point or another segment. For the first three, the control points become signed distances, and
 * bezierRoots finds where their polynomial is zero: in closed form for three coefficients,
 * otherwise by counting sign changes and halving. Two curves go through CurveMeeting, which
 * records the ends first with findPointParameter, then halves both curves and polishes each near
 * meeting with Newton's steps. Root lists are filled through BezierParameters::add, which drops
 * whatever is not above the last entry, so roots must be handed over in increasing order.
 */
#include "kernel/splines/bezier_roots.h"

#include <algorithm>
#include <cmath>

namespace {

using Coefficients = std::array<double, maxBezierDegree + 1>;

constexpr double same = 1e-6;  // parameters closer than this are one

// De Casteljau's scheme: the value, and the coefficients of both parts.
double splitPolynomial(size_t n, const Coefficients& c, double t, Coefficients& first, Coefficients& second) {
  // `second` is worked on in place: after round k its first entry is the value that ends the first
  // part's polygon of degree k. With {0, 1, 0} at one half the parts are {0, 0.5, 0.5} and {0.5,
  // 0.5, 0}, and 0.5 is the value.
  second = c;
  first[0] = c[0];
  for (size_t k = 1; k <= n; ++k) {
    for (size_t i = 0; i + k <= n; ++i) second[i] += (second[i + 1] - second[i]) * t;
    first[k] = second[0];
  }
  return second[0];
}

struct ValueAndSlope {
  double value, slope;
};
// Runs De Casteljau's scheme on its own copy of the coefficients and stops one round early. The
// two numbers left give both the value and, times the degree, the slope. Needs n of at least 1.
ValueAndSlope evaluate(size_t n, Coefficients c, double t) {
  for (size_t k = n; k > 1; --k)
    for (size_t i = 0; i < k; ++i) c[i] += (c[i + 1] - c[i]) * t;
  const double rise = c[1] - c[0];
  return {c[0] + rise * t, double(n) * rise};
}

// The one place where the values turn from the sign of `before`: Newton's steps, and halving where one would leave the
// interval.
double onlyRoot(size_t n, const Coefficients& c, double before, double t) {
  // The value at `low` keeps the sign of `before` and the value at `high` the other one, so the
  // root stays between them whichever way the next step is chosen.
  double low = 0, high = 1;
  for (int step = 0; step < 60; ++step) {
    const auto [value, slope] = evaluate(n, c, t);
    if (value == 0) return t;
    ((value > 0) == (before > 0) ? low : high) = t;
    double next = t - value / slope;
    // Written with a negation so that a slope of zero, which makes `next` infinite or not a
    // number, also ends in halving.
    if (!(next > low && next < high)) next = (low + high) / 2;
    const double moved = std::fabs(next - t);
    t = next;
    if (moved < 1e-9) break;
  }
  return t;
}

void findRoots(size_t n, const Coefficients& c, double from, double to, int level, BezierParameters& out) {
  // Zeros at the ends are roots by themselves. Between them the curve has no more roots than its values change sign.
  size_t first = 0, last = n;
  while (first <= n && c[first] == 0) ++first;
  // All coefficients are zero: the polynomial vanishes everywhere, and no single parameter is
  // reported. Leaving here also keeps the next loop from running below index 0.
  if (first > n) return;
  while (c[last] == 0) --last;
  size_t changes = 0, change = 0;
  for (size_t i = first + 1, previous = first; i <= last; ++i) {
    if (c[i] == 0) continue;
    // Zeros are skipped, so a sign is compared with the last one that was not zero; `change` is
    // the index where the new sign begins.
    if ((c[i] > 0) != (c[previous] > 0)) ++changes, change = i;
    previous = i;
  }
  // The order matters: start, inside, end. When a root falls on the middle, both halves report it,
  // and `add` drops the second report.
  if (first > 0) out.add(float(from));
  if (changes == 1) {
    // Starts where the control polygon crosses zero, coefficient i standing at i / n. For {-1, -1,
    // 3, 3}, `change` is 2 and the start is (2 - 1 + 0.25) / 3, about 0.417.
    const double a = c[change - 1], b = c[change], start = (double(change) - 1 + a / (a - b)) / double(n);
    out.add(float(from + (to - from) * onlyRoot(n, c, c[first], start)));
  } else if (changes > 1) {
    const double middle = (from + to) / 2;
    // Several sign changes may stand for several roots, a double one or none, and halving tells
    // them apart. If they persist in so short an interval, it counts as one root. This also bounds
    // the recursion: 20 halvings bring the width below 1e-6.
    if (to - from < same) {
      out.add(float(middle));
    } else {
      Coefficients lower, upper;
      splitPolynomial(n, c, 0.5, lower, upper);
      findRoots(n, lower, from, middle, level + 1, out);
      findRoots(n, upper, middle, to, level + 1, out);
    }
  }
  if (last < n) out.add(float(to));
}

// Arcs are of degree 2, and most curves are arcs.
void findQuadraticRoots(const Coefficients& c, BezierParameters& out) {
  // The same polynomial as a t² + b t + k. For {3, -5, 3} these are 16, -16 and 3.
  const double a = c[2] - 2 * c[1] + c[0], b = 2 * (c[1] - c[0]), k = c[0];
  double roots[2];
  size_t count = 0;
  const double discriminant = b * b - 4 * a * k;
  if (a == 0) {
    if (b != 0) roots[count++] = -k / b;
  } else if (discriminant == 0) {
    roots[count++] = -b / (2 * a);
  } else if (discriminant > 0) {
    // Adding the root with the sign of b avoids subtracting nearly equal numbers; the other
    // solution follows from the product of both, k / a. For 16, -16 and 3, q is 12, the roots are
    // 0.75 and 0.25, and the swap below puts them in the order that `add` needs.
    const double q = -(b + std::copysign(std::sqrt(discriminant), b)) / 2;
    roots[count++] = q / a;
    if (q != 0) roots[count++] = k / q;
    if (count == 2 && roots[1] < roots[0]) std::swap(roots[0], roots[1]);
  }
  for (size_t i = 0; i < count; ++i)
    if (roots[i] >= 0 && roots[i] <= 1) out.add(float(roots[i]));
}

Vec2f flat(Vec3f p) { return {p.x, p.y}; }
float distanceSq(Vec2f a, Vec2f b) { return dot(a - b, a - b); }

using Distances = std::array<float, maxBezierDegree + 1>;

// Sides of a line or plane on which the control points lie.
struct Sides {
  // A distance of exactly zero counts on neither side, so the two may add up to less than the
  // number of control points.
  size_t negative = 0, positive = 0;
  Sides(const Distances& d, size_t count) {
    for (size_t i = 0; i < count; ++i) negative += d[i]<0, positive += d[i]> 0;
  }
};

// Takes plain distances of the control points; bezierRoots multiplies the weights in. A rational
// distance is zero where its numerator is, so the denominator is not needed.
BezierParameters roots(const BezierSeg& s, const Distances& d) {
  return bezierRoots({d.data(), s.degree + 1}, s.weights);
}

// Finds where two segments meet: pairs of pieces that keep apart are dropped, the others halved until they are
// straight.
class CurveMeeting {
 public:
  CurveMeeting(const BezierSeg& first, const BezierSeg& second, float toleranceSq)
      : first_(first), second_(second), toleranceSq_(toleranceSq), tolerance_(std::sqrt(toleranceSq)) {}

  // To be called once per object: it moves `found_` out, and the search uses up `budget_`.
  std::vector<CurveCrossing> find();

 private:
  // `from` and `to` are parameters of the whole curve, while `curve` views points held by the
  // BezierHalves of the calling search, so a piece must not outlive that call.
  struct Piece {
    BezierSeg curve;
    float from, to;
  };
  void addEnds();
  bool shared(const CurveCrossing& a, const CurveCrossing& b) const;
  void search(const Piece& a, const Piece& b, int level);
  void refine(const Piece& a, const Piece& b);
  bool apart(const BezierSeg& a, const BezierSeg& b) const;
  bool beside(const BezierSeg& a, const BezierSeg& b) const;
  bool isFlat(const BezierSeg& s) const;
  void add(CurveCrossing crossing);

  const BezierSeg &first_, &second_;
  const float toleranceSq_, tolerance_;
  size_t budget_ = 20000;  // pairs of pieces; more only come from curves that lie almost on each other
  std::vector<CurveCrossing> found_;
};

// Whether the curves run together between two crossings.
bool CurveMeeting::shared(const CurveCrossing& a, const CurveCrossing& b) const {
  // Compares points at equal fractions first, which is cheap; only if they differ is the second
  // curve searched for the point, since the two may run at different speeds. One sample off the
  // second curve is enough to say no.
  for (const float k : {0.5f, 0.25f, 0.75f}) {
    const Vec2f p = flat(first_.pointAt(a.first + (b.first - a.first) * k));
    if (distanceSq(p, flat(second_.pointAt(a.second + (b.second - a.second) * k))) <= toleranceSq_) continue;
    if (!findPointParameter(second_, p, toleranceSq_)) return false;
  }
  return true;
}

void CurveMeeting::add(CurveCrossing crossing) {
  // Neighbouring pairs of pieces can arrive at the same crossing, and a gentle touch yields
  // several close ones. Parameters less than 0.1 apart merge only if the curves stay together
  // between them, so two real crossings close to each other both remain.
  for (const CurveCrossing& known : found_)
    if ((std::fabs(known.first - crossing.first) < same && std::fabs(known.second - crossing.second) < same) ||
        (std::fabs(known.first - crossing.first) < 0.1f && std::fabs(known.second - crossing.second) < 0.1f &&
         shared(known, crossing)))
      return;
  found_.push_back(crossing);
}

void CurveMeeting::addEnds() {
  for (const float end : {0.0f, 1.0f}) {
    const Vec2f p = flat(first_.points[end > 0 ? first_.degree : 0]);
    if (const auto t = findPointParameter(second_, p, toleranceSq_)) found_.push_back({end, *t});
  }
  for (const float end : {0.0f, 1.0f}) {
    const Vec2f p = flat(second_.points[end > 0 ? second_.degree : 0]);
    const auto t = findPointParameter(first_, p, toleranceSq_);
    if (!t) continue;
    // The same meeting may already be known from an end of the first curve; 4 * toleranceSq_ is
    // twice the tolerance as a length. The test on `second` keeps both ends of a closed second
    // curve, which share a point but not a parameter.
    const auto isKnown = [&](const CurveCrossing& known) {
      return distanceSq(flat(first_.pointAt(known.first)), p) <= 4 * toleranceSq_ &&
             std::fabs(known.second - end) < 0.5f;
    };
    if (std::ranges::none_of(found_, isKnown)) found_.push_back({*t, end});
  }
}

bool CurveMeeting::apart(const BezierSeg& a, const BezierSeg& b) const {
  // Compares the boxes of the control points, which hold the curves as long as weights are
  // positive. The strips below cost more but also part slanting pieces whose boxes overlap; they
  // are tried from both curves, as each uses only its own chord.
  for (size_t k = 0; k < 2; ++k) {
    float lowA = a.points[0][k], highA = lowA, lowB = b.points[0][k], highB = lowB;
    for (size_t i = 1; i <= a.degree; ++i)
      lowA = std::min(lowA, a.points[i][k]), highA = std::max(highA, a.points[i][k]);
    for (size_t i = 1; i <= b.degree; ++i)
      lowB = std::min(lowB, b.points[i][k]), highB = std::max(highB, b.points[i][k]);
    if (lowA > highB + tolerance_ || lowB > highA + tolerance_) return true;
  }
  return beside(a, b) || beside(b, a);
}

// Whether b lies beside the strip along the chord of a that holds a.
bool CurveMeeting::beside(const BezierSeg& a, const BezierSeg& b) const {
  const Vec2f start = flat(a.points[0]), chord = flat(a.points[a.degree]) - start;
  const float size = length(chord);
  // A chord this short gives no reliable direction, so nothing is ruled out.
  if (!(size > tolerance_)) return false;
  const Vec2f across = Vec2f{-chord.y, chord.x} * (1 / size);
  // Both ends of a lie on its chord, at distance 0, so the range starts there and only inner
  // points can widen it.
  float lowA = 0, highA = 0;
  for (size_t i = 1; i < a.degree; ++i) {
    const float d = dot(flat(a.points[i]) - start, across);
    lowA = std::min(lowA, d), highA = std::max(highA, d);
  }
  float lowB = dot(flat(b.points[0]) - start, across), highB = lowB;
  for (size_t i = 1; i <= b.degree; ++i) {
    const float d = dot(flat(b.points[i]) - start, across);
    lowB = std::min(lowB, d), highB = std::max(highB, d);
  }
  return lowA > highB + tolerance_ || lowB > highA + tolerance_;
}

bool CurveMeeting::isFlat(const BezierSeg& s) const {
  const Vec2f start = flat(s.points[0]), chord = flat(s.points[s.degree]) - start;
  const float size2 = dot(chord, chord);
  for (size_t i = 1; i < s.degree; ++i) {
    const Vec2f d = flat(s.points[i]) - start;
    // Clamping measures to the chord itself, not to its endless line, so a piece that runs past
    // its end and back is not flat. With a chord from 0 to 1 on the x axis, a control point at x =
    // 3 is 2 away.
    const float along = size2 > 0 ? std::clamp(dot(d, chord) / size2, 0.0f, 1.0f) : 0;
    const Vec2f off = d - chord * along;
    if (dot(off, off) > toleranceSq_) return false;
  }
  return true;
}

// From where the chords meet, or come nearest, to where the whole curves do.
void CurveMeeting::refine(const Piece& a, const Piece& b) {
  // Steps run on the whole curves rather than on the pieces, so they may leave the pieces; the
  // closest pair seen is kept, since a later step can be worse.
  double s = (a.from + a.to) / 2, t = (b.from + b.to) / 2;
  double bestS = s, bestT = t, best = HUGE_VAL;
  for (int step = 0; step < 30; ++step) {
    const auto [p, u] = first_.pointAndTangent2d(float(s));
    const auto [q, v] = second_.pointAndTangent2d(float(t));
    const Vec2f gap = q - p;
    if (dot(gap, gap) < best) best = dot(gap, gap), bestS = s, bestT = t;
    const Vec2f du = u * float(first_.degree), dv = v * float(second_.degree);
    const double turn = cross(du, dv), uu = dot(du, du), vv = dot(dv, dv);
    double nextS = s, nextT = t;
    // Solves du ds - dv dt = gap. With du = (2, 0), dv = (0, 2) and gap = (1, -1), `turn` is 4 and
    // both parameters grow by 0.5. Tangents closer to parallel than a sine of about 1e-5 would
    // give wild steps, so there each curve goes half the way along its own tangent.
    if (turn * turn > 1e-10 * uu * vv) {
      nextS += cross(gap, dv) / turn, nextT += cross(gap, du) / turn;
    } else if (uu > 0 && vv > 0) {
      nextS += dot(gap, du) / uu / 2, nextT -= dot(gap, dv) / vv / 2;
    }
    nextS = std::clamp(nextS, 0.0, 1.0), nextT = std::clamp(nextT, 0.0, 1.0);
    const double moved = std::fabs(nextS - s) + std::fabs(nextT - t);
    s = nextS, t = nextT;
    if (moved < 1e-8) break;
  }
  // What lies farther away belongs to another pair of pieces.
  const double reachA = a.to - a.from, reachB = b.to - b.from;
  // A result may lie outside its piece by at most the piece's own length: one from 0.25 to 0.5
  // accepts 0 to 0.75. This saves crossings at the seams, and `add` drops the repeats.
  if (best <= toleranceSq_ && bestS >= a.from - reachA && bestS <= a.to + reachA && bestT >= b.from - reachB &&
      bestT <= b.to + reachB)
    add({float(bestS), float(bestT)});
}

void CurveMeeting::search(const Piece& a, const Piece& b, int level) {
  // Pairs that keep apart cost nothing from the budget. Once it is spent the search ends quietly,
  // and crossings found so far stay.
  if (budget_ == 0 || apart(a.curve, b.curve)) return;
  --budget_;
  if (level == 24 || (isFlat(a.curve) && isFlat(b.curve))) return refine(a, b);
  // These own the control points that the four pairs of parts below refer to, so they have to live
  // until the recursion returns.
  const BezierHalves halvesA(a.curve), halvesB(b.curve);
  const float middleA = (a.from + a.to) / 2, middleB = (b.from + b.to) / 2;
  for (const Piece& partA : {Piece{halvesA.first, a.from, middleA}, Piece{halvesA.second, middleA, a.to}})
    for (const Piece& partB : {Piece{halvesB.first, b.from, middleB}, Piece{halvesB.second, middleB, b.to}})
      search(partA, partB, level + 1);
}

std::vector<CurveCrossing> CurveMeeting::find() {
  if (apart(first_, second_)) return {};
  // Has to come before the search: the test for a common stretch needs the ends, and `add`
  // compares later crossings with them.
  addEnds();
  // Two curves that have a stretch in common share all up to their ends.
  if (found_.size() < 2 || !shared(found_.front(), found_.back())) search({first_, 0, 1}, {second_, 0, 1}, 0);
  std::ranges::sort(found_, {}, &CurveCrossing::first);
  return std::move(found_);
}

}  // namespace

void BezierParameters::add(float t) {
  // The first value is taken as it comes; later ones must exceed the last by more than `same`.
  // After 0.5, a value of 0.5000005 is dropped.
  if (count_ < values_.size() && (count_ == 0 || t > values_[count_ - 1] + float(same))) values_[count_++] = t;
}

// Expects at most maxBezierDegree + 1 coefficients, and as many weights if there are any. A
// constant, or a product that is not finite, gives no roots.
BezierParameters bezierRoots(std::span<const float> c, const float* weights) {
  BezierParameters out;
  if (c.size() < 2) return out;
  Coefficients values;
  for (size_t i = 0; i < c.size(); ++i) {
    values[i] = weights ? double(c[i]) * weights[i] : c[i];
    if (!std::isfinite(values[i])) return out;
  }
  if (c.size() == 3)
    findQuadraticRoots(values, out);
  else
    findRoots(c.size() - 1, values, 0, 1, 0, out);
  return out;
}

BezierParameters intersectPlane(const BezierSeg& s, Vec3f normal, float distance, PlaneSides& sides) {
  Distances d;
  const size_t count = s.degree + 1;
  for (size_t i = 0; i < count; ++i) d[i] = dot(normal, s.points[i]) - distance;
  Sides own(d, count);
  BezierParameters found;
  if (own.negative < count && own.positive < count) found = roots(s, d);
  // Without a crossing the whole segment goes to the side its ends favour, and a sum of zero
  // counts as positive. A cubic lying in the plane thus adds 4 to `positive` and nothing to `on`.
  if (found.empty()) {
    const bool positive = d[0] + d[s.degree] >= 0;
    own.positive = positive ? count : 0, own.negative = positive ? 0 : count;
  }
  sides.positive += own.positive, sides.negative += own.negative;
  sides.on += count - own.positive - own.negative;
  return found;
}

BezierParameters intersectSegment(const BezierSeg& s, Vec2f a, Vec2f b, float toleranceSq) {
  // From the nearer end, where the curve may begin: there the numbers are small.
  const size_t n = s.degree, count = n + 1;
  const Vec2f first = flat(s.points[0]), last = flat(s.points[n]);
  if (std::min(distanceSq(first, b), distanceSq(last, b)) < std::min(distanceSq(first, a), distanceSq(last, a)))
    std::swap(a, b);
  const Vec2f line = b - a;
  BezierParameters found;
  const float size = length(line);
  // A line shorter than the tolerance has no usable direction; the second test covers a tolerance
  // of zero.
  if (!(size * size >= toleranceSq) || !(size > 0)) return found;
  const Vec2f x = line * (1 / size), y{-x.y, x.x};

  Distances along, across;
  for (size_t i = 0; i < count; ++i)
    along[i] = dot(flat(s.points[i]) - a, x), across[i] = dot(flat(s.points[i]) - a, y);
  Sides sides(across, count);
  // An end that lies on the line but for the tolerance touches it.
  if (sides.negative == count || sides.positive == count) {
    size_t& side = sides.negative ? sides.negative : sides.positive;
    // Needs the neighbouring control point to be clear of the line. With a squared tolerance of
    // 0.01, {0.05, 1, 2} becomes {0, 1, 2}, which has a root at 0 instead of being turned away
    // below.
    if (across[0] * across[0] < toleranceSq && toleranceSq < across[1] * across[1]) across[0] = 0, --side;
    if (across[n] * across[n] < toleranceSq && toleranceSq < across[n - 1] * across[n - 1]) across[n] = 0, --side;
  }
  const auto outside = [&](float d) {
    return d < 0 ? d * d > toleranceSq : d > size && (d - size) * (d - size) > toleranceSq;
  };
  if (sides.negative == count || sides.positive == count) return found;
  if (std::all_of(along.begin(), along.begin() + count, [&](float d) { return d < 0 && outside(d); })) return found;
  if (std::all_of(along.begin(), along.begin() + count, [&](float d) { return d > size && outside(d); })) return found;

  // Exactly two control points on the line and the rest on one side: if the two are at the same
  // end, the curve is tangent to the line there, and that end is the answer without solving.
  if ((sides.negative == 0 || sides.positive == 0) && sides.negative + sides.positive + 1 == n) {
    if (across[0] == 0 && across[1] == 0 && !outside(along[0])) return found.add(0), found;
    if (across[n] == 0 && across[n - 1] == 0 && !outside(along[n])) return found.add(1), found;
  }
  // The roots are those of the endless line, so each point is checked against the extent from a to
  // b.
  for (const float t : roots(s, across))
    if (!outside(dot(flat(s.pointAt(t)) - a, x))) found.add(t);
  return found;
}

std::optional<float> findPointParameter(const BezierSeg& s, Vec2f p, float toleranceSq) {
  const auto error = [&](float t) { return distanceSq(flat(s.pointAt(t)), p); };
  float nearest[2], errors[2] = {-1, -1};
  Distances d[2];
  for (size_t k = 0; k < 2; ++k) {
    float least = HUGE_VALF;
    for (size_t i = 0; i <= s.degree; ++i) d[k][i] = s.points[i][k] - p[k], least = std::min(least, std::fabs(d[k][i]));
    const Sides sides(d[k], s.degree + 1);
    // In this coordinate all control points are on one side of p and farther than the tolerance,
    // so the curve cannot reach it.
    if (std::max(sides.negative, sides.positive) > s.degree && least * least > toleranceSq) return {};
  }
  for (const size_t end : {size_t(0), s.degree})
    if (distanceSq(flat(s.points[end]), p) <= toleranceSq) return end ? 1.0f : 0.0f;
  for (size_t k = 0; k < 2; ++k)
    for (const float t : roots(s, d[k])) {
      // Returns the first crossing within the tolerance, which need not be the nearest point.
      // Otherwise the best of each direction is kept; -1 in `errors` means that there was none.
      const float e = error(t);
      if (e <= toleranceSq) return t;
      if (errors[k] < 0 || e < errors[k]) errors[k] = e, nearest[k] = t;
    }
  // Beside a curve that runs aslant, the nearest point lies between where it crosses both lines through p.
  if (errors[0] > 0 && errors[1] > 0) {
    // The errors are squared distances, so for a straight line this is the foot of the
    // perpendicular. With errors 9 and 16 at parameters 0.2 and 0.7, k is 0.36 and t is 0.38.
    const float k = errors[0] / (errors[0] + errors[1]), t = (1 - k) * nearest[0] + k * nearest[1];
    if (error(t) <= toleranceSq) return t;
  }
  return {};
}

std::vector<CurveCrossing> intersectCurve(const BezierSeg& first, const BezierSeg& second, float toleranceSq) {
  return CurveMeeting(first, second, toleranceSq).find();
}
