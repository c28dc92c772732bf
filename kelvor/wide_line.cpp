#include "kelvor/wide_line.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kelvor/raster/selection.h"
#include "kelvor/raster/shape.h"

namespace kelvor {
namespace {

constexpr float periodsPerPixel = 1.0f / 32;

Vec2f unit(float x, float y) {
  const double length = std::sqrt(double(x) * x + double(y) * y);
  return length == 0 ? Vec2f{x, y} : Vec2f{float(x / length), float(y / length)};
}
float distance(const Corner& a, const Corner& b) {
  const float x = b.x - a.x, y = b.y - a.y;
  return std::sqrt(x * x + y * y);
}
Corner moved(Corner c, Vec2f way, float by) {
  c.x += way.x * by, c.y += way.y * by;
  return c;
}
// Moves the corner as `from` moves to `to`.
void follow(Corner& c, const Corner& from, const Corner& to) {
  c.x -= from.x - to.x, c.y -= from.y - to.y, c.z -= from.z - to.z;
}
bool isShort(const Corner& a, const Corner& b) { return std::abs(b.x - a.x) < 1 && std::abs(b.y - a.y) < 1; }
Corner at(Corner c, float u, float v) {
  c.texture[0] = u, c.texture[1] = v, c.texture[2] = 1;
  return c;
}

enum class Crossing { None, Inside, Outside };  // of both edges, or beyond an end of one
Crossing intersectEdges(const Corner& a, const Corner& b, const Corner& c, const Corner& d, Corner& crossing) {
  const float dx = b.x - a.x, dy = b.y - a.y, ex = d.x - c.x, ey = d.y - c.y, den = dx * ey - dy * ex;
  if (den == 0) return Crossing::None;
  const float s = ((a.y - c.y) * ex - (a.x - c.x) * ey) / den, t = (dx * (a.y - c.y) - dy * (a.x - c.x)) / den;
  crossing.x = a.x + s * dx, crossing.y = a.y + s * dy, crossing.z = a.z + s * (b.z - a.z);
  return s > 0 && s < 1 && t > 0 && t < 1 ? Crossing::Inside : Crossing::Outside;
}

}  // namespace

void WideLineBuilder::begin(const KelvorDrawState& state, const Features& features, bool textured, uint32_t mask,
                            int patternScale) {
  textured_ = textured, coloured_ = features.colour == Colour::Vertex, shaped_ = textured || coloured_;
  scaled_ = state.useScaledPattern;
  period_ = 32 * float(patternScale);
  Draw soft;
  soft.state = state;
  soft.setFills(features);
  Draw hard = soft;
  hard.state.smoothed = false;
  if (state.smoothed) soft.state.lineWidth += 1;  // half of each fading side lies beside the line
  hardHalf_ = state.lineWidth * 0.5f, halfWidth_ = soft.state.lineWidth * 0.5f;
  if (mask) {
    if (state.ramp != ramp_) {
      ramp_ = state.ramp;
      setPatternSteps(nullptr, hardSteps_), setPatternSteps(ramp_, softSteps_);
      bands_.forgetDraws();
    }
    hard.state.pattern = soft.state.pattern = substituteVariant(mask);
    hard.state.patternSteps = hardSteps_, soft.state.patternSteps = state.smoothed ? softSteps_ : hardSteps_;
  }
  soft_.set(soft), hard_.set(hard);
}

void WideLineBuilder::reset(bool strip) { strip_ = strip, carried_ = false; }

void WideLineBuilder::resetClosed(const Corner& a, const Corner& b, const Corner& next) {
  reset(true);
  Corner from = a, to = b;
  Segment last = quad(from, to, halfWidth_);
  if (last.isShort) return;
  const Joint joint = join(last, to, next);
  std::copy_n(joint.start, 2, carry_), carried_ = true;
}

void WideLineBuilder::addSegment(const Corner& from, const Corner& to, const Corner* next) {
  Corner a = from, b = to;
  const bool level = !strip_ && !isShort(a, b) && (a.x == b.x || a.y == b.y);
  Segment s = quad(a, b, level ? hardHalf_ : halfWidth_);
  Bands::Kept& draw = level ? hard_ : soft_;
  if (carried_)
    for (int i = 0; i < 2; ++i) s.corner[i].x = carry_[i].x, s.corner[i].y = carry_[i].y, s.corner[i].z = carry_[i].z;
  carried_ = strip_ && next && !s.isShort;
  Joint joint;
  if (carried_) joint = join(s, b, *next), std::copy_n(joint.start, 2, carry_);
  setPatternCoords(s, a, b);
  paint(draw, s.corner, 4);
  if (joint.side >= 0) fillJoin(draw, s, b, joint);
}

// A segment shorter than a pixel grows to whole pixels along its major axis.
WideLineBuilder::Segment WideLineBuilder::quad(Corner& a, Corner& b, float half) {
  const float dx = b.x - a.x, dy = b.y - a.y;
  Segment s{{}, isShort(a, b), unit(dx, dy)};
  Vec2f& u = s.along;
  if (s.isShort) {
    const bool flat = std::abs(dx) >= std::abs(dy);
    if (u.x == 0 && u.y == 0) u = {1, 0};
    const float start = flat ? a.x : a.y, end = flat ? b.x : b.y;
    const auto above = [](float v) { return std::trunc(v + 1) - v; };
    const auto below = [](float v) { return v - std::trunc(v); };
    const bool back = (flat ? u.x : u.y) < 0;
    b = moved(b, u, back ? below(end) : above(end)), a = moved(a, u, back ? -above(start) : -below(start));
  }
  const Vec2f across{u.y, -u.x};
  s.corner[0] = moved(a, across, half), s.corner[1] = moved(a, across, -half);
  s.corner[2] = moved(b, across, -half), s.corner[3] = moved(b, across, half);
  return s;
}

// Cuts the inner corners of both segments where their edges cross, and moves the outer ones along.
WideLineBuilder::Joint WideLineBuilder::join(Segment& s, const Corner& b, const Corner& next) const {
  const Vec2f u = s.along, v = unit(next.x - b.x, next.y - b.y), across{v.y, -v.x};
  Joint j{{moved(b, across, halfWidth_), moved(b, across, -halfWidth_)}, -1, b, b, b};
  Corner(&q)[4] = s.corner;
  if (u.x * v.x + u.y * v.y > 0.99996f) {  // straight on: both share their corners
    j.start[0] = q[3], j.start[1] = q[2];
    return j;
  }
  if (u.x * v.x + u.y * v.y < -0.93f) return j;  // almost back: cut corners would fade along a long tip
  const int side = u.y * v.x - u.x * v.y > 0;
  const Corner end = moved(next, across, side ? halfWidth_ : -halfWidth_);
  Corner &inner = side ? q[3] : q[2], &outer = side ? q[2] : q[3];
  Corner &nextInner = j.start[!side], &nextOuter = j.start[side];
  j.outer = outer, j.next = nextOuter;
  const Crossing crossing = intersectEdges(side ? q[0] : q[1], inner, nextInner, end, j.inner);
  if (crossing == Crossing::None) return j;
  j.side = side;
  if (crossing == Crossing::Inside) {
    follow(outer, inner, j.inner), follow(nextOuter, nextInner, j.inner);
    inner.x = nextInner.x = j.inner.x, inner.y = nextInner.y = j.inner.y, inner.z = nextInner.z = j.inner.z;
  }
  return j;
}

void WideLineBuilder::setPatternCoords(Segment& s, const Corner& a, const Corner& b) {
  float start = patternDistance_, end;
  if (scaled_) {
    const float dx = b.x - a.x, dy = b.y - a.y;
    const bool flat = std::abs(dx) >= std::abs(dy);
    const float from = flat ? a.x : a.y, w = (from < 0 ? from + period_ : from) / period_;
    start = (w - std::trunc(w)) * period_ / (period_ - 1);
    end = start + (flat ? dx : dy) / period_;
  } else {
    end = patternDistance_ += distance(s.corner[0], s.corner[3]) * periodsPerPixel;
  }
  for (int i = 0; i < 4; ++i) s.corner[i] = at(s.corner[i], i < 2 ? start : end, i == 0 || i == 3);
}

// The outer gap: from the corner of this segment round a tip half a width from the joint to that of the next.
void WideLineBuilder::fillJoin(Bands::Kept& draw, const Segment& s, const Corner& b, const Joint& j) {
  const Corner &outer = s.corner[j.side ? 2 : 3], &inner = s.corner[j.side ? 3 : 2];
  const Corner &nextOuter = j.start[j.side], &nextInner = j.start[!j.side];
  const Vec2f w = unit(b.x - j.inner.x, b.y - j.inner.y), f = s.along;
  const Corner tip = moved(b, w, halfWidth_);
  const float half = halfWidth_ * std::abs(f.x * w.x + f.y * w.y) * periodsPerPixel;
  const float first = patternDistance_, step = distance(outer, j.outer) * periodsPerPixel;
  const float second = first + step, third = second + 2 * half, last = third + step;
  patternDistance_ = last;
  const Corner triangles[][3] = {
      {at(outer, first, 0), at(j.outer, second, 0), at(inner, first, 1)},
      {at(inner, first, 1), at(j.outer, second, 0), at(tip, second + half, 0)},
      {at(nextOuter, last, 0), at(j.next, third, 0), at(nextInner, last, 1)},
      {at(inner, last, 1), at(j.next, third, 0), at(tip, third - half, 0)},
  };
  for (const auto& t : triangles) paint(draw, t, 3);
}

void WideLineBuilder::paint(Bands::Kept& draw, const Corner* c, int n) {
  const KelvorDrawState& state = draw->state;
  const auto [left, right] = std::minmax_element(c, c + n, [](const Corner& p, const Corner& q) { return p.x < q.x; });
  if (left->x >= float(state.clip.right) || right->x < float(state.clip.left)) return;
  if (!shaped_) return bands_.piece(draw, c, n);
  Shape shape = face(c, n, state.clip);
  if (!shape.bands) return;
  if (textured_) shape.footprint = footprintOf(state, c, n, CornerKind::Parallel);
  bands_.shape(draw, Road::Screen, shape, n, true, coloured_);
}

}  // namespace kelvor
