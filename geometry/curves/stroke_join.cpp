// Joins and caps of a stroke.

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <span>

#include "draw/draw_context.h"
#include "draw/pixel_margin.h"
#include "draw/rdfx.h"
#include "geometry/curves/flatness.h"
#include "geometry/curves/stroke_chain.h"

using Join = StrokeStyle::Join;

StrokeChain::Corner StrokeChain::join(const Node& a, const Node& b, const Node& c) {
  Corner at{section(b, b.in), section(b, b.out)};
  const float cosine = dot(a.side, b.side), w = b.halfWidth, tip = w * (1 - cosine);
  const float shorter2 = std::min(dot(a.direction, a.direction), dot(b.direction, b.direction));
  if (2 * tip * tip <= (1 + cosine) * sight_.halfPixel2(b.p.z) && w * tip < (1 + cosine) * shorter2) {
    // No join of so slight a turn could be seen: both segments end where their edges meet.
    const Vec3f out = (a.side + b.side) * (w / (1 + cosine));
    // The pattern goes on along the edge to the other corner: dashes stay square to the line.
    const auto meet = [&](StrokeVertex& corner, const StrokeVertex& other, Vec3f p) {
      const Vec3f edge = other.p - corner.p;
      const float length2 = dot(edge, edge);
      if (style_.fill != StrokeStyle::Fill::Plain && length2 > 0)
        corner = mix(corner, other, dot(p - corner.p, edge) / length2);
      corner.p = p;
    };
    for (size_t side = 0; side < 2; ++side) {
      const Vec3f p = side == 0 ? b.p + out : b.p - out;
      meet(at.end.side[side], corner(a, a.out, side), p), meet(at.start.side[side], corner(c, c.in, side), p);
    }
    // On the outer side the same part of the pattern lies before and behind the turn. A dash that ends in it would come
    // twice: there all belongs to what lies at the corner, unless that is too short to be seen.
    const size_t outer = dot(a.direction, b.side) > 0 ? 0 : 1;
    StrokeVertex &before = at.end.side[outer], &behind = at.start.side[outer];
    if (style_.fill == StrokeStyle::Fill::Dashes && w * tip > (1 + cosine) * sight_.halfPixel2(b.p.z) &&
        style_.isGap(before.u / before.q) != style_.isGap(behind.u / behind.q)) {
      StrokeVertex peak = corner(b, b.in, outer);
      peak.p = before.p;
      before = corner(b, b.in, outer), behind = corner(b, b.out, outer);
      output_.triangle(before, at.end.side[1 - outer], peak);
      output_.triangle(peak, at.start.side[1 - outer], behind);
    }
    return at;
  }
  Join join = style_.joinAt(cosine);
  if (join == Join::None && a.smooth && b.smooth) join = Join::Bevel;  // no corner, but two chords of a curve
  if (join == Join::None || cosine > 0.99996f) return at;

  // The outer side is the one whose edges part.
  const size_t outer = dot(a.direction, b.side) > 0 ? 0 : 1, inner = 1 - outer;
  const StrokeVertex outerIn = at.end.side[outer], outerOut = at.start.side[outer];
  const StrokeVertex innerIn = at.end.side[inner], innerOut = at.start.side[inner];
  const StrokeVertex outerBefore = corner(a, a.out, outer), outerBehind = corner(c, c.in, outer);
  const StrokeVertex innerBefore = corner(a, a.out, inner), innerBehind = corner(c, c.in, inner);
  StrokeVertex centreIn, centreOut;
  Vec3f bendIn = outerIn.p, bendOut = outerOut.p;
  float t, s;
  const bool crosses = sight_.cross(innerIn.p, innerBefore.p, innerOut.p, innerBehind.p, t, s);
  if (!crosses && cosine < 0) {
    // Segments too short to give way keep their ends: the join fills what lies open between them.
    centreIn = centreOut = mix(outerIn, innerIn, 0.5f);
    const float bulge = w * std::tan(std::acos(std::max(cosine, -1.0f)) / 4) * 2 / 3;
    bendIn = bendIn - normalized(sight_.seenIn(b, a.p - b.p)) * bulge;
    bendOut = bendOut - normalized(b.direction) * bulge;
  } else {
    const auto measured = [&](const StrokeVertex& to, const StrokeVertex& from) {
      return sight_.seenIn(b, to).p - from.p;
    };
    if (!crosses) {
      // A segment too short for its width: the edges are taken back by half of their overlap.
      const auto back = [&](Vec3f edge) {
        const float half = std::abs(dot(edge, innerIn.p - innerOut.p)) * 0.5f, whole = dot(edge, edge);
        return whole > half ? half / whole : 0;
      };
      t = back(measured(innerBefore, innerIn)), s = back(measured(innerBehind, innerOut));
    }
    StrokeVertex &endInner = at.end.side[inner], &startInner = at.start.side[inner];
    endInner = mix(innerIn, innerBefore, t), startInner = mix(innerOut, innerBehind, s);
    if (crosses) sight_.unite(endInner, startInner);
    centreIn = endInner, centreOut = startInner;

    // The join does not reach further back than the line is wide. A mitre of a patterned line and a bevel of a dashed
    // one do not at all: they belong to what lies at the corner.
    const float reach = std::max(length(measured(endInner, innerIn)), length(measured(startInner, innerOut)));
    float share = cosine < 0 && reach > b.halfWidth ? b.halfWidth / reach : 1;
    if (join == Join::Mitre || (join == Join::Bevel && style_.fill == StrokeStyle::Fill::Dashes))
      share = style_.fill == StrokeStyle::Fill::Plain ? 1 : 0;
    if (join == Join::Round)
      at.end.side[outer] = sight_.between(outerIn, mix(outerIn, outerBefore, t), share),
      at.start.side[outer] = sight_.between(outerOut, mix(outerOut, outerBehind, s), share);
    if (share < 1) {
      const auto middle = [&](const Vec3f* corners) { return mix(corner(b, corners, 0), corner(b, corners, 1), 0.5f); };
      centreIn = sight_.between(middle(b.in), endInner, share);
      centreOut = sight_.between(middle(b.out), startInner, share);
      sight_.unite(centreIn, centreOut);
      output_.triangle(at.end.side[outer], endInner, centreIn);
      output_.triangle(at.start.side[outer], centreOut, startInner);
    }
  }

  if (join == Join::Round)
    joinRound(b, at.end.side[outer], at.start.side[outer], bendIn, bendOut, centreIn, centreOut);
  else if (join == Join::Mitre)
    joinMitred(b, {outerIn, sight_.seenIn(b, outerBefore)}, {outerOut, sight_.seenIn(b, outerBehind)}, centreIn,
               centreOut);
  else
    output_.triangle(outerIn, centreIn, outerOut);
  return at;
}

// Both outer edges run on until they meet, at most as far as the limit allows.
void StrokeChain::joinMitred(const Node& b, const OuterEdge& in, const OuterEdge& out, const StrokeVertex& centreIn,
                             const StrokeVertex& centreOut) {
  const auto extended = [&](const OuterEdge& edge, float limit) {
    const float whole = length(edge.corner.p - edge.from.p);
    return whole > 0 ? mix(edge.from, edge.corner, 1 + b.halfWidth * limit / whole) : edge.corner;
  };
  StrokeVertex tipIn = extended(in, style_.miterReachIn), tipOut = extended(out, style_.miterReachOut);
  float k, l;
  const bool met = sight_.cross(in.corner.p, tipIn.p, out.corner.p, tipOut.p, k, l);
  if (met)
    tipIn = mix(in.corner, tipIn, k), tipOut = mix(out.corner, tipOut, l), sight_.unite(tipIn, tipOut);
  else if (k == 0 || l == 0)
    tipIn = in.corner, tipOut = out.corner;
  // The whole tip belongs to the dash or gap at the corner.
  if (style_.fill == StrokeStyle::Fill::Dashes) tipIn.u = tipOut.u = in.corner.u, tipIn.q = tipOut.q = in.corner.q;
  if (output_.sendsPaths())
    return output_.path({'m', 'l', 'l', 'l', 'l'}, {in.corner.p, tipIn.p, tipOut.p, out.corner.p, centreIn.p});
  output_.triangle(in.corner, centreIn, tipIn);
  if (!met) output_.triangle(tipIn, centreIn, tipOut);
  output_.triangle(tipOut, centreOut, out.corner);
}

// An arc around the corner from one outer edge to the other. Its control points lie where lines through both bends
// meet.
void StrokeChain::joinRound(const Node& b, StrokeVertex from, StrokeVertex to, Vec3f bendIn, Vec3f bendOut,
                            const StrokeVertex& centreIn, const StrokeVertex& centreOut) {
  from = sight_.seenIn(b, from), to = sight_.seenIn(b, to);
  Vec3f first = bendIn * 2.0f - from.p, second = bendOut * 2.0f - to.p;
  float t, s;
  if (sight_.cross(from.p, first, to.p, second, t, s)) first = second = from.p + (first - from.p) * t;
  if (output_.sendsPaths()) return output_.path({'m', 'c', 'l'}, {from.p, first, second, to.p, centreIn.p});

  StrokeVertex control1 = mix(from, to, 1 / 3.0f), control2 = mix(from, to, 2 / 3.0f);
  control1.p = first, control2.p = second;
  fan({from, control1, control2, to}, centreIn, centreOut, sight_.halfPixel2(centreIn.p.z), 0);
}

void StrokeChain::fan(const StrokeVertex (&arc)[4], const StrokeVertex& c0, const StrokeVertex& c1, float tolerance,
                      int level) {
  const auto triangle = [&] { output_.triangle(arc[0], arc[3], mix(c0, c1, 0.5f)); };
  // Of a very wide line most arcs lie beside the view: nobody sees how round they are.
  const RDRenderState& view = *context_.renderState;
  if (!context_.fx->wanted().paths && style_.maxHalfWidth * view.pixelsPerUnit[0] > 64) {
    const std::array points{arc[0].p, arc[1].p, arc[2].p, arc[3].p, c0.p, c1.p};
    const ViewMargin margin = pixelMargin(view, 4);
    if (isOutsideView(view, points, margin)) return;
    if (style_.fill == StrokeStyle::Fill::Plain && isOutsideView(view, std::span(points).first(4), margin))
      return triangle();
  }
  const Vec3f chord = arc[3].p - arc[0].p, middle = (arc[1].p + arc[2].p) * 0.5f - arc[0].p;
  const float n = dot(chord, chord);
  const Vec3f off = n > 0 ? middle - chord * (dot(middle, chord) / n) : middle;
  if (level == 10 || !(n > tolerance) || dot(off, off) <= tolerance) return triangle();
  const StrokeVertex p01 = mix(arc[0], arc[1], 0.5f), p12 = mix(arc[1], arc[2], 0.5f), p23 = mix(arc[2], arc[3], 0.5f);
  const StrokeVertex p012 = mix(p01, p12, 0.5f), p123 = mix(p12, p23, 0.5f), half = mix(p012, p123, 0.5f);
  const StrokeVertex centre = mix(c0, c1, 0.5f);
  fan({arc[0], p01, p012, half}, c0, centre, tolerance, level + 1);
  fan({half, p123, p23, arc[3]}, centre, c1, tolerance, level + 1);
}

void StrokeChain::cap(const Node& at, const Node& neighbour, bool atStart) {
  if (!style_.anyCap() || style_.isGap(at.u / at.q + (atStart ? 1e-4f : -1e-4f))) return;
  // One half width beyond the end, along both edges, so that a tapered line goes on tapering.
  const Vec3f *near = atStart ? at.out : at.in, *far = atStart ? neighbour.in : neighbour.out;
  const Vec3f beyond = cross(at.side, at.eye) * (atStart ? at.halfWidth : -at.halfWidth);
  const Vec3f line = sight_.seenIn(at, neighbour.p - at.p);
  const float n = dot(line, line), f = n > style_.tolerance2 ? dot(line, beyond) / n : 0;
  const auto extended = [&](size_t side) {
    return mix(corner(at, near, side), sight_.seenIn(at, corner(neighbour, far, side)), f);
  };
  const StrokeVertex p[] = {corner(at, near, 0), extended(0), extended(1), corner(at, near, 1)};

  if (!style_.roundCaps || (!output_.sendsPaths() && (style_.pointedCaps || style_.squareCaps))) {
    const StrokeVertex tip = mix(p[1], p[2], 0.5f);
    const bool pointed = style_.pointedCaps && !(output_.sendsPaths() && style_.squareCaps);
    if (pointed) return output_.solid(p[0], tip, p[3]);
    if (output_.sendsPaths()) return output_.path({'m', 'l', 'l', 'l'}, {p[0].p, p[1].p, p[2].p, p[3].p});
    output_.solid(p[0], p[1], p[3]);
    return output_.solid(p[1], p[3], p[2]);
  }

  // A cubic that is nearly half a circle.
  const StrokeVertex arc[] = {p[0], mix(p[0], p[1], 1.31468f), mix(p[3], p[2], 1.31468f), p[3]};
  if (output_.sendsPaths()) return output_.path({'m', 'c'}, {arc[0].p, arc[1].p, arc[2].p, arc[3].p});
  const RDRenderState& view = *context_.renderState;
  float radius = view.pixelsPerUnit[0] * at.halfWidth;
  if (style_.perspective) radius *= view.def.distance / std::max(view.def.near, -(p[0].p.z + p[3].p.z) / 2);
  const float wanted = std::sqrt(std::max(radius, 1.0f)) * float(std::numbers::pi / 2) + 0.5f;
  const int count = wanted < 64 ? int(wanted) : 64;  // also when it is not a number
  const auto fill = [&](const auto& self, const StrokeVertex(&q)[4], int pieces) -> void {
    if (pieces >= count) return;
    const StrokeVertex q01 = mix(q[0], q[1], 0.5f), q12 = mix(q[1], q[2], 0.5f), q23 = mix(q[2], q[3], 0.5f);
    const StrokeVertex q012 = mix(q01, q12, 0.5f), q123 = mix(q12, q23, 0.5f), half = mix(q012, q123, 0.5f);
    output_.solid(q[0], half, q[3]);
    self(self, {q[0], q01, q012, half}, 2 * pieces);
    self(self, {half, q123, q23, q[3]}, 2 * pieces);
  };
  fill(fill, arc, 1);
}
