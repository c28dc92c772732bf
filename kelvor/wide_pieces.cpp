#include "kelvor/wide_pieces.h"

#include <algorithm>
#include <cmath>

#include "kelvor/raster/line.h"

namespace kelvor {
namespace {

Vec2f unit(float x, float y) {
  const double length = std::sqrt(double(x) * x + double(y) * y);
  return length == 0 ? Vec2f{x, y} : Vec2f{float(x / length), float(y / length)};
}
float distance(const Vec3f& a, const Vec3f& b) {
  const float x = b.x - a.x, y = b.y - a.y;
  return std::sqrt(x * x + y * y);
}
Vec3f moved(const Vec3f& p, Vec2f way, float by) { return {p.x + way.x * by, p.y + way.y * by, p.z}; }
// Moves the corner as `from` moves to `to`.
void follow(Vec3f& c, const Vec3f& from, const Vec3f& to) { c -= from - to; }
bool isShort(const Vec3f& a, const Vec3f& b) { return std::abs(b.x - a.x) < 1 && std::abs(b.y - a.y) < 1; }

enum class Crossing { None, Inside, Outside };  // of both edges, or beyond an end of one
Crossing intersectEdges(const Vec3f& a, const Vec3f& b, const Vec3f& c, const Vec3f& d, Vec3f& crossing) {
  const float dx = b.x - a.x, dy = b.y - a.y, ex = d.x - c.x, ey = d.y - c.y, den = dx * ey - dy * ex;
  if (den == 0) return Crossing::None;
  const float s = ((a.y - c.y) * ex - (a.x - c.x) * ey) / den, t = (dx * (a.y - c.y) - dy * (a.x - c.x)) / den;
  crossing = {a.x + s * dx, a.y + s * dy, a.z + s * (b.z - a.z)};
  return s > 0 && s < 1 && t > 0 && t < 1 ? Crossing::Inside : Crossing::Outside;
}

}  // namespace

bool WidePieces::isLevel(const Vec3f& a, const Vec3f& b) {
  return !isShort(a, b) && kelvor::isLevel(b.x - a.x, b.y - a.y);
}

WidePieces::Cut WidePieces::cut(const SegmentPart& part, std::span<const PieceCorner> piece, const Vec3f& a,
                                const Vec3f& b) {
  const bool whole = isShort(a, b);
  const Vec2f along = unit(b.x - a.x, b.y - a.y);
  const float length = distance(a, b);
  Cut all;
  for (const PieceCorner& c : piece) {
    all.share[all.count] = ((c.place.x - a.x) * along.x + (c.place.y - a.y) * along.y) / length;
    all.corner[all.count++] = c;
  }
  // Joints can move a corner beyond the end of the part, so each side is cut for itself.
  const auto keep = [&all](float limit, float side) {
    const Cut from = all;
    all.count = 0;
    for (size_t i = 0; i < from.count; ++i) {
      const size_t next = (i + 1) % from.count;
      const float here = (from.share[i] - limit) * side, there = (from.share[next] - limit) * side;
      if (here >= 0) all.share[all.count] = from.share[i], all.corner[all.count++] = from.corner[i];
      if ((here >= 0) == (there >= 0)) continue;
      const PieceCorner &p = from.corner[i], &q = from.corner[next];
      const float t = here / (here - there);
      all.share[all.count] = limit;
      all.corner[all.count++] = {p.place + (q.place - p.place) * t, p.u + (q.u - p.u) * t, p.v + (q.v - p.v) * t};
    }
  };
  if (!whole && !part.joinsStart) keep(part.from, 1);
  if (!whole && !part.joinsEnd) keep(part.to, -1);
  return all;
}

void WidePieces::resetClosed(Vec3f a, Vec3f b, const Vec3f& next) {
  reset(true);
  Segment last = quad(a, b, half_);
  if (last.isShort) return;
  const Joint joint = join(last, b, next);
  std::copy_n(joint.start, 2, carry_), carried_ = true;
  // The pattern begins where that of an open line would, so that it stays when a clip cuts the joint off.
  const Vec2f way = unit(next.x - b.x, next.y - b.y);
  const Vec3f shift = joint.start[0] - moved(b, {way.y, -way.x}, half_);
  distance_ += (shift.x * way.x + shift.y * way.y) / period_;
  seam_ = {a, b, next, joint, {last.corner[2], last.corner[3]}};
}

void WidePieces::goOn(const Vec3f& a, const Vec3f& b) {
  if (!end_ || !isShort(end_->b, a)) return;
  Segment s = quad(end_->a, end_->b, half_);
  std::copy_n(end_->corner, 2, s.corner);
  const Joint joint = join(s, a, b);
  if (joint.side < 0) return;
  distance_ = end_->distance;
  advance(s, end_->a, end_->b);
  Pieces pieces;
  fillJoint(s, a, joint, pieces);
  // The strip begins square to its way, not where the joint would end.
  const Vec2f way = unit(b.x - a.x, b.y - a.y);
  const Vec3f shift = joint.start[0] - moved(a, {way.y, -way.x}, half_);
  distance_ -= (shift.x * way.x + shift.y * way.y) / period_;
}

void WidePieces::add(Vec3f a, Vec3f b, const Vec3f* next, float half, Pieces& out) {
  Segment s = quad(a, b, half);
  if (carried_) std::copy_n(carry_, 2, s.corner);
  if (strip_ && !next) end_.reset();
  if (strip_ && !next && !s.isShort) end_ = {a, b, {s.corner[0], s.corner[1]}, distance_};
  carried_ = strip_ && next && !s.isShort;
  Joint joint;
  if (carried_ && seam_ && a == seam_->a && b == seam_->b && *next == seam_->next)
    joint = seam_->joint, std::copy_n(seam_->end, 2, s.corner + 2);
  else if (carried_)
    joint = join(s, b, *next);
  if (carried_) std::copy_n(joint.start, 2, carry_);
  const Vec2f run = advance(s, a, b);
  const Vec3f(&c)[4] = s.corner;
  out.quad = {{{c[0], run.x, 1}, {c[1], run.x, 0}, {c[2], run.y, 0}, {c[3], run.y, 1}}};
  out.joins = joint.side >= 0;
  if (out.joins) fillJoint(s, b, joint, out);
}

// A segment shorter than a pixel grows to whole pixels along its major axis.
WidePieces::Segment WidePieces::quad(Vec3f& a, Vec3f& b, float half) {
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
WidePieces::Joint WidePieces::join(Segment& s, const Vec3f& b, const Vec3f& next) const {
  const Vec2f u = s.along, v = unit(next.x - b.x, next.y - b.y), across{v.y, -v.x};
  Joint j{{moved(b, across, half_), moved(b, across, -half_)}, -1, b, b, b};
  Vec3f(&q)[4] = s.corner;
  if (u.x * v.x + u.y * v.y > 0.99996f) {  // straight on: both share their corners
    j.start[0] = q[3], j.start[1] = q[2];
    return j;
  }
  const int side = u.y * v.x - u.x * v.y > 0;
  const Vec3f end = moved(next, across, side ? half_ : -half_);
  Vec3f &inner = side ? q[3] : q[2], &outer = side ? q[2] : q[3];
  Vec3f &nextInner = j.start[!side], &nextOuter = j.start[side];
  j.outer = outer, j.next = nextOuter;
  const Crossing crossing = intersectEdges(side ? q[0] : q[1], inner, nextInner, end, j.inner);
  if (crossing == Crossing::None) return j;
  j.side = side;
  const bool turnsBack = u.x * v.x + u.y * v.y < -0.93f;  // corners cut so far off would fade along a long tip
  if (crossing == Crossing::Inside && !turnsBack) {
    const Vec3f shift = j.inner - nextInner;
    follow(outer, inner, j.inner), follow(nextOuter, nextInner, j.inner);
    inner = nextInner = j.inner;
    // The next segment has depths of its own, or it would lie before or behind its middle all along.
    nextInner.z = nextOuter.z = b.z + (next.z - b.z) * (shift.x * v.x + shift.y * v.y) / distance(b, next);
  }
  return j;
}

// Where in the pattern the segment starts and ends.
Vec2f WidePieces::advance(const Segment& s, const Vec3f& a, const Vec3f& b) {
  if (!anchored_) {
    const float start = distance_;
    return {start, distance_ += distance(s.corner[0], s.corner[3]) / period_};
  }
  const float dx = b.x - a.x, dy = b.y - a.y;
  const bool flat = std::abs(dx) >= std::abs(dy);
  const float from = flat ? a.x : a.y, w = (from < 0 ? from + period_ : from) / period_;
  const float start = (w - std::trunc(w)) * period_ / (period_ - 1), end = start + (flat ? dx : dy) / period_;
  // Joints have moved the corners along the line, but not the pattern.
  const auto at = [&](const Vec3f& corner, const Vec3f& of, float there) {
    const float past = (corner.x - of.x) * s.along.x + (corner.y - of.y) * s.along.y;
    return there + past * (flat ? s.along.x : s.along.y) / period_;
  };
  return {at(s.corner[0], a, start), distance_ = at(s.corner[3], b, end)};
}

// The outer gap: from the corner of this segment round a tip half a width from the joint to that of the next.
void WidePieces::fillJoint(const Segment& s, const Vec3f& b, const Joint& j, Pieces& out) {
  const Vec3f &outer = s.corner[j.side ? 2 : 3], &inner = s.corner[j.side ? 3 : 2];
  const Vec3f &nextOuter = j.start[j.side], &nextInner = j.start[!j.side];
  const Vec2f w = unit(b.x - j.inner.x, b.y - j.inner.y), f = s.along;
  const Vec3f tip = moved(b, w, half_);
  const float half = half_ * std::abs(f.x * w.x + f.y * w.y) / period_;
  const float first = distance_, step = distance(outer, j.outer) / period_;
  const float second = first + step, third = second + 2 * half, last = third + step;
  distance_ = last;
  out.joint[0] = {{{outer, first, 0}, {j.outer, second, 0}, {inner, first, 1}}};
  out.joint[1] = {{{inner, first, 1}, {j.outer, second, 0}, {tip, second + half, 0}}};
  out.joint[2] = {{{nextOuter, last, 0}, {j.next, third, 0}, {nextInner, last, 1}}};
  out.joint[3] = {{{nextInner, last, 1}, {j.next, third, 0}, {tip, third - half, 0}}};
}

}  // namespace kelvor
