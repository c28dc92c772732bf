#include "geometry/curves/stroke_chain.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "draw/draw_context.h"

StrokeChain::StrokeChain(RDDrawContext& context, const StrokeStyle& style, bool closes)
    : context_(context), style_(style), sight_(*context.renderState, style), output_(context, style), closes_(closes) {}

// How wide a ribbon has to be to be seen as wide as one that faces the eye. Almost from the side it would reach too
// far.
float StrokeChain::slant(const Node& n) const {
  if (style_.facesEye) return 1;
  constexpr float most = 64;
  const Vec3f across = cross(n.direction, style_.perspective ? -n.p : Vec3f{0, 0, 1});
  const float seen = std::abs(dot(n.side, normalized(across)));
  return seen * most > 1 ? 1 / seen : most;
}

// Widths, corners and texture of a point whose direction is known.
void StrokeChain::place(Node& n, const Node* previous) {
  const RDRenderState& view = *context_.renderState;
  float w = style_.taperSlope * float(n.distance) + style_.halfWidthStart;
  const float depth = style_.perspective ? std::max(view.def.near, -n.p.z) : 1;
  if (style_.perspective && !style_.worldWidths) w *= depth / view.def.distance;
  n.eye = sight_.eyeAt(n.p);
  n.direction = sight_.seenIn(n, n.direction);
  n.side = normalized(cross(n.direction, n.eye));
  if (style_.leastHalfWidth > 0) w = std::max(w, style_.leastHalfWidth * depth * slant(n));
  n.halfWidth = w;
  const Vec3f in = (previous ? previous->side : n.side) * w, out = n.side * w;
  n.in[0] = n.p + in, n.in[1] = n.p - in;
  n.out[0] = n.p + out, n.out[1] = n.p - out;

  n.q = style_.qScale > 0 ? w * style_.qScale : 1;
  const double u = style_.uScale * n.distance * (style_.onScreen ? n.q : 1);
  if (!previous) periods_ = std::trunc(u / n.q);
  n.u = float(u - periods_ * n.q);
}

StrokeVertex StrokeChain::corner(const Node& n, const Vec3f* corners, size_t side) const {
  return {corners[side], n.u, side ? n.q : 0, n.q};
}

StrokeChain::Section StrokeChain::section(const Node& n, const Vec3f* corners) const {
  return {{corner(n, corners, 0), corner(n, corners, 1)}};
}

void StrokeChain::body(const Section& from, const Section& to) {
  if (output_.sendsPaths())
    output_.path({'m', 'l', 'l', 'l'}, {from.side[0].p, to.side[0].p, to.side[1].p, from.side[1].p});
  else
    output_.quad(from.side[0], from.side[1], to.side[0], to.side[1]);
}

void StrokeChain::add(Vec3f p, double distance, bool smooth) {
  if (!isFinite(p)) return cut();
  p.y *= style_.stretch;
  if (pointCount_ == 0) {
    buildsSeam_ = closes_ && !startsCut_;
  } else {
    const Vec3f step = p - newest_->p;
    if (!(dot(step, step) > style_.tolerance2)) return;
    newest_->direction = step, newest_->smooth = smooth;
    advance();
  }
  newest_ = std::exchange(before_, std::exchange(last_, newest_));
  newest_->p = p, newest_->smooth = false, newest_->distance = distance;
  ++pointCount_;
}

// Takes in the newest point, whose direction has just become known, and draws what it completes.
void StrokeChain::advance() {
  const Node &a = *before_, &b = *last_;
  Node& c = *newest_;
  place(c, pointCount_ > 1 ? &b : nullptr);
  if (pointCount_ > 1) {
    const float seen = 1 / slant(b);
    output_.middle({b.p, b.u, b.halfWidth * seen, b.q}, {c.p, c.u, c.halfWidth * seen, c.q});
  }
  if (pointCount_ == 1) {
    start_ = section(c, c.out);
    if (buildsSeam_) seam_ = {c, {}, {}, false};
    return;
  }
  if (pointCount_ == 2) {
    if (buildsSeam_)
      seam_.second = c;
    else if (!startsCut_)
      cap(b, c, true);
    return;
  }
  const Corner at = join(a, b, c);
  endSegment(at.end);
  start_ = at.start;
}

// The first segment of a line that closes waits for the join at its start.
void StrokeChain::endSegment(const Section& end) {
  if (buildsSeam_ && !seam_.held)
    seam_.end = end, seam_.held = true;
  else
    body(start_, end);
}

void StrokeChain::finish(bool withCap) {
  if (pointCount_ > 1) {
    newest_->direction = last_->direction;
    advance();
    endSegment(section(*newest_, newest_->in));
    if (withCap) cap(*newest_, *last_, false);
  }
  pointCount_ = 0;
  buildsSeam_ = false;
}

void StrokeChain::cut() {
  finish(false);
  startsCut_ = true;
}

void StrokeChain::end() {
  if (seam_.held && pointCount_ > 1) {
    close();
  } else {
    finish(true);
    if (seam_.held) {
      body(section(seam_.first, seam_.first.out), seam_.end);
      cap(seam_.first, seam_.second, true);
    }
  }
  startsCut_ = seam_.held = false;
}

// The last point is the first one again, and its outgoing segment the one that was held back.
void StrokeChain::close() {
  newest_->direction = seam_.first.direction, newest_->smooth = seam_.first.smooth;
  advance();
  Node next = seam_.second;
  next.distance = newest_->distance + seam_.second.distance - seam_.first.distance;
  place(next, newest_);
  Corner at = join(*last_, *newest_, next);
  body(start_, at.end);
  // Outside of a slight turn the segment begins a little before the seam, but the pattern does not.
  for (StrokeVertex& v : at.start.side) v.u = std::max(v.u - newest_->u, 0.0f) + seam_.first.u;
  body(at.start, seam_.end);
  pointCount_ = 0;
}
