#include "fx/silhouette.h"

std::optional<float> faceFacing(const Vec3f& a, const Vec3f& b, const Vec3f& c, bool perspective) {
  const Vec3f normal = cross(b - a, c - a);
  const float size = length(normal);
  if (!(size > 0) || !std::isfinite(size)) return std::nullopt;
  const Vec3f n = normal * (1 / size);
  return perspective ? -dot(n, a) : n.z;
}

// Beside a line that runs along x on the screen its pixels stray in y, and the other way round. What counts is how much
// the plane of the face rises toward the eye there, on either side: other faces may lie in it.
float faceInclination(const Vec3f& a, const Vec3f& b, const Vec3f& c, bool perspective) {
  const Vec3f normal = cross(b - a, c - a), ray = perspective ? a * (-1 / a.z) : Vec3f{0, 0, -1};
  const float k = perspective ? a.z / b.z : 1, dx = b.x * k - a.x, dy = b.y * k - a.y;
  const float rise = std::fabs(dx) < std::fabs(dy) ? normal.x : normal.y, facing = dot(normal, ray);
  const float size = std::sqrt(facing * facing + rise * rise);
  return size > 0 ? std::fabs(facing) / size : 1;
}

EdgePushInfo orientedNormals(const Vec3f& a, const Vec3f& b, const Vec3f& thirdA, const Vec3f& thirdB,
                             const Vec3f& normalA, const Vec3f& normalB) {
  const Vec3d inward = to<double>(thirdA) + to<double>(thirdB) - to<double>(a) - to<double>(b);
  const bool outward = dot(inward, to<double>(normalA) + to<double>(normalB)) < 0;
  return {1, true, outward ? normalA : -normalA, outward ? normalB : -normalB};
}

namespace {

// A point of a smooth surface on the way from one corner of a face to another, with its normal.
struct SurfacePoint {
  Vec3f position, normal;

  SurfacePoint(const FaceCorner& a, const FaceCorner& b, float t) {
    const Vec3f &p = *a.position, &q = *b.position, &m = *a.normal, &n = *b.normal, chord = q - p;
    const float alongM = dot(m, chord), alongN = dot(n, chord), inner = t * (1 - t), size2 = dot(chord, chord);
    // The cubic curve that is square to the normals at both ends; in between, its own slope turns them.
    position = p + chord * t + (n * (t * alongN) - m * ((1 - t) * alongM)) * inner;
    normal = m * (1 - t) + n * t;
    if (size2 > 0) normal -= chord * (3 * inner * (alongM + alongN) / size2);  // at a tip both are in one place
  }
};

}  // namespace

// Where the surface turns away from the eye between two corners of which it does so at one.
float SilhouetteFinder::turn(const FaceCorner& a, const FaceCorner& b) const {
  float low = 0, high = 1, t = 0.5f, atLow = facing(*a.position, *a.normal), atHigh = facing(*b.position, *b.normal);
  for (int i = 0; i < 2; ++i) {
    const SurfacePoint p(a, b, t);
    const float f = facing(p.position, p.normal);
    if ((f < 0) == (atLow < 0))
      low = t, atLow = f;
    else
      high = t, atHigh = f;
    t = low + (high - low) * (atLow / (atLow - atHigh));
  }
  return t;
}

// Cuts off the corner that is alone on its side of the contour.
void SilhouetteFinder::contour(const FaceCorner& a, const FaceCorner& b, const FaceCorner& c) {
  const bool behind[] = {isBehind(a), isBehind(b), isBehind(c)};
  if (behind[0] == behind[1] && behind[1] == behind[2]) return;
  const FaceCorner* const corners[] = {&a, &b, &c};
  const size_t k = behind[1] == behind[2] ? 0 : behind[0] == behind[2] ? 1 : 2;
  const FaceCorner &alone = *corners[k], &next = *corners[(k + 1) % 3], &last = *corners[(k + 2) % 3];
  const SurfacePoint p(alone, next, turn(alone, next)), q(alone, last, turn(alone, last));
  if (!isFinite(p.position) || !isFinite(q.position)) return;
  EdgePushInfo info;
  if (pushed_) {
    // Where the surface turns to the eye as it comes nearer, it lies behind its normal.
    const Vec3f across = cross(p.normal, q.position - p.position), toEye = perspective_ ? -p.position : Vec3f{0, 0, 1};
    const bool nearer = dot(across, *alone.position - p.position) * dot(across, toEye) > 0;
    const float out = nearer != behind[k] ? 1 : -1;
    info = {0, true, p.normal * out, q.normal * out};
  }
  // Where a line through a whole face is too straight it gets a corner of its own, half way along the same curve.
  const Vec3f chord = q.position - p.position;
  const Vec3f off = (q.normal * dot(q.normal, chord) - p.normal * dot(p.normal, chord)) * 0.125f;
  const float depth = perspective_ ? p.position.z : 1;
  if (!(dot(off, off) > mostOff * depth * depth)) return add_(p.position, q.position, EndColours{}, info);
  const Vec3f middle = p.position + chord * 0.5f + off;
  EdgePushInfo second = info;
  if (info.hasNormals) info.normalB = second.normalA = (info.normalA + info.normalB) * 0.5f;
  add_(p.position, middle, EndColours{}, info);
  add_(middle, q.position, EndColours{}, second);
}

// Where the normals of two faces differ at their common edge, its parts between a face that is seen from the front and
// one from behind belong to the contour.
void SilhouetteFinder::smoothEdge(const FaceCorner& a, const FaceCorner& b, const FaceCorner& c) {
  const float own = keeps_ ? faceFacing(*a.position, *b.position, *c.position, perspective_).value_or(0) : 0;
  const HalfEdge edge = half(a, b, c, own);
  HalfEdge* twin = keeps_ ? edges_.peek(*a.position, *b.position) : edges_.find(*a.position, *b.position);
  if (!twin || twin->other) return edges_.push(edge);
  twin->other = c.position;
  if (twin->secondNormal == a.normal && twin->firstNormal == b.normal) return;

  const FaceCorner sides[2][2] = {{a, b}, {{a.position, twin->secondNormal}, {b.position, twin->firstNormal}}};
  float changes[4] = {1, 1, 1, 1};  // always an even number of them
  size_t n = 0;
  if (isBehind(sides[0][0]) != isBehind(sides[1][0])) changes[n++] = 0;
  for (const auto& [from, to] : sides)
    if (isBehind(from) != isBehind(to)) changes[n++] = turn(from, to);
  if (isBehind(sides[0][1]) != isBehind(sides[1][1])) changes[n++] = 1;
  std::sort(std::begin(changes), std::end(changes));
  const Vec3f chord = *b.position - *a.position;
  for (size_t i = 0; i < 4; i += 2)
    if (changes[i] < changes[i + 1])
      shared(*a.position + chord * changes[i], *a.position + chord * changes[i + 1], edge, *twin);
}
