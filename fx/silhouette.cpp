#include "fx/silhouette.h"

std::optional<float> faceFacing(const Vec3f& a, const Vec3f& b, const Vec3f& c, bool perspective) {
  Vec3f normal = cross(b - a, c - a);
  if (std::isinf(length(normal))) normal = normal * 0x1p-70f;  // the square is too large for a number
  const float size = length(normal);
  if (!(size > 0) || !std::isfinite(size)) return std::nullopt;  // no area, or not all of its corners are numbers
  const Vec3f n = normal * (1 / size);
  return perspective ? -dot(n, a) : n.z;
}

namespace {

// A point of a smooth surface on the way from one corner of a face to another, with its normal.
struct SurfacePoint {
  Vec3f position, normal;

  SurfacePoint(const FaceCorner& a, const FaceCorner& b, float t, float bulge) {
    const Vec3f &p = *a.position, &q = *b.position, &m = *a.normal, &n = *b.normal, chord = q - p;
    const float alongM = dot(m, chord), alongN = dot(n, chord), inner = t * (1 - t), size2 = dot(chord, chord);
    // The cubic curve that is square to the normals at both ends; in between, its own slope turns them.
    position = p + chord * t + (n * (t * alongN) - m * ((1 - t) * alongM)) * (inner * bulge);
    normal = m * (1 - t) + n * t;
    if (size2 > 0) normal -= chord * (3 * inner * (alongM + alongN) / size2);  // at a tip both are in one place
  }
};

}  // namespace

struct SilhouetteFinder::Turn : SurfacePoint {
  float share;  // of the way there
};

// Where the surface turns away from the eye between two corners of which it does so at one. In either direction it is
// the very same place: lines meet only there.
SilhouetteFinder::Turn SilhouetteFinder::turn(const FaceCorner& a, const FaceCorner& b) const {
  if (isBehind(b)) {
    Turn other = turn(b, a);
    other.share = 1 - other.share;
    return other;
  }
  float low = 0, high = 1, t = 0.5f, atLow = facing(*a.position, *a.normal), atHigh = facing(*b.position, *b.normal);
  // Only a hair away the contour is at the corner: a level or upright line stays one of two points, and sharp.
  if (atLow > -2 * hair(*a.position)) return {{a, b, 0, bulge}, 0};
  for (int i = 0; i < 2; ++i) {
    const SurfacePoint p(a, b, t, bulge);
    const float f = facing(p.position, p.normal);
    if ((f < 0) == (atLow < 0))
      low = t, atLow = f;
    else
      high = t, atHigh = f;
    t = low + (high - low) * (atLow / (atLow - atHigh));
  }
  return {{a, b, t, bulge}, t};
}

// Cuts off the corner that is alone on its side of the contour.
void SilhouetteFinder::contour(const FaceCorner& a, const FaceCorner& b, const FaceCorner& c) {
  const bool behind[] = {isBehind(a), isBehind(b), isBehind(c)};
  if (behind[0] == behind[1] && behind[1] == behind[2]) return;
  const FaceCorner* const corners[] = {&a, &b, &c};
  const size_t k = behind[1] == behind[2] ? 0 : behind[0] == behind[2] ? 1 : 2;
  const FaceCorner &alone = *corners[k], &next = *corners[(k + 1) % 3], &last = *corners[(k + 2) % 3];
  const SurfacePoint p = turn(alone, next), q = turn(alone, last);
  if (!isFinite(p.position) || !isFinite(q.position)) return;
  // Where a line through a whole face is too straight it gets a corner of its own, half way along the same curve.
  const Vec3f chord = q.position - p.position;
  const Vec3f off = (q.normal * dot(q.normal, chord) - p.normal * dot(p.normal, chord)) * 0.125f;
  const float depth = perspective_ ? p.position.z : 1;
  if (!(dot(off, off) > mostOff * depth * depth)) return add_(p.position, q.position, {});
  const Vec3f middle = p.position + chord * 0.5f + off;
  add_(p.position, middle, {});
  add_(middle, q.position, {});
}

// Where the normals of two faces differ at their common edge, its parts between a face that is seen from the front and
// one from behind belong to the contour.
void SilhouetteFinder::smoothEdge(const FaceCorner& a, const FaceCorner& b) {
  const HalfEdge* twin = pair({a.position, b.position, a.normal, b.normal, 0});
  if (!twin || (twin->secondNormal == a.normal && twin->firstNormal == b.normal)) return;

  const FaceCorner sides[2][2] = {{a, b}, {{a.position, twin->secondNormal}, {b.position, twin->firstNormal}}};
  struct Change {
    float share;
    Vec3f place;
  };
  Change changes[4];  // in order, always an even number of them
  size_t n = 0;
  const auto add = [&](float share, const Vec3f& place) {
    size_t i = n++;
    for (; i > 0 && changes[i - 1].share > share; --i) changes[i] = changes[i - 1];
    changes[i] = {share, place};
  };
  if (isBehind(sides[0][0]) != isBehind(sides[1][0])) add(0, *a.position);
  for (const auto& [from, to] : sides)
    if (isBehind(from) != isBehind(to)) {
      const Turn at = turn(from, to);
      add(at.share, at.position);
    }
  if (isBehind(sides[0][1]) != isBehind(sides[1][1])) add(1, *b.position);
  for (size_t i = 0; i + 1 < n; i += 2) {
    const Change &from = changes[i], &to = changes[i + 1];
    if (!(from.share < to.share) || !isFinite(from.place) || !isFinite(to.place)) continue;
    const bool whole = from.share == 0 && to.share == 1;
    add_(from.place, to.place, whole ? WholeEdge{} : WholeEdge{a.position, b.position});
  }
}
