#include "kelvor/raster/shape.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "base/vec.h"
#include "kelvor/raster/plane.h"

namespace kelvor {

Corner blend(const Corner& a, const Corner& b, float t) {
  const auto mix = [t](float from, float to) { return to * t + from * (1 - t); };
  Corner c;
  c.x = mix(a.x, b.x), c.y = mix(a.y, b.y), c.z = mix(a.z, b.z);
  for (int i = 0; i < 3; ++i) {
    c.texture[i] = mix(a.texture[i], b.texture[i]);
    c.diffuse[i] = mix(a.diffuse[i], b.diffuse[i]);
    c.specular[i] = mix(a.specular[i], b.specular[i]);
  }
  return c;
}

// The remainder of a corner's number below 2 * n, without a division.
static int around(int i, int n) { return i < n ? i : i - n; }

// Both sides run from the first corner to the last one; a band ends where either turns.
static void divide(Shape& s, int n, int first, int last, const std::array<int, 4>& row) {
  const int right = s.clockwise ? 1 : n - 1, left = n - right;
  for (int l = first, r = first, y = row[first];;) {
    while (l != last && row[around(l + left, n)] <= y) l = around(l + left, n);
    while (r != last && row[around(r + right, n)] <= y) r = around(r + right, n);
    if (l == last || r == last) return;
    const int a = around(l + left, n), b = around(r + right, n), end = std::min(row[a], row[b]);
    s.band[s.bands++] = {y, end, {uint8_t(l), uint8_t(a)}, {uint8_t(r), uint8_t(b)}};
    y = end;
  }
}
Shape face(const Corner* c, int n, const ClipRect& clip) {
  Shape s;
  std::copy_n(c, n, s.corner.begin());
  findBands(s, n, clip);
  return s;
}
void findBands(Shape& s, int n, const ClipRect& clip) {
  const auto later = [](const Corner& q, const Corner& p) { return q.y > p.y || (q.y == p.y && q.x > p.x); };
  const std::array<Corner, 4>& c = s.corner;
  std::array<int, 4> row;
  int first = 0, last = 0;
  for (int i = 0; i < n; ++i) {
    row[i] = snap(c[i].y, clip.top, clip.bottom);
    if (later(c[first], c[i])) first = i;
    if (!later(c[last], c[i])) last = i;
  }
  const int next = around(first + 1, n), previous = around(first + n - 1, n);
  const bool nextIsUpper = later(c[previous], c[next]);
  const Corner &t = c[first], &lower = c[nextIsUpper ? previous : next];
  // Floats would take narrow faces that lead far out of the picture for their backs.
  const double x = double(lower.x) - t.x, y = double(lower.y) - t.y;
  const auto turn = [&](const Corner& p) { return (double(p.x) - t.x) * y - (double(p.y) - t.y) * x; };
  double right = turn(c[nextIsUpper ? next : previous]);  // above 0: the upper neighbour lies on the right
  if (n == 4)
    if (const double o = turn(c[around(first + 2, n)]); !(std::abs(right) > std::abs(o))) right = o;
  s.clockwise = (right > 0) == nextIsUpper;
  divide(s, n, first, last, row);
}
std::pair<int, int> seenRows(const Corner* c, int n, const KelvorDrawState& s) {
  float top = std::numeric_limits<float>::max(), end = -top;
  const auto add = [&](float y) { top = std::min(top, y), end = std::max(end, y); };
  if (s.changesHidden() || std::all_of(c, c + n, [&s](const Corner& p) { return p.z >= s.farthest && p.z <= 1; })) {
    for (int i = 0; i < n; ++i) add(c[i].y);
  } else {
    for (int i = 0; i < n; ++i) {
      const Corner &a = c[i], &b = c[i + 1 < n ? i + 1 : 0];
      const float rise = b.z - a.z, room = 0x1p-16f * (std::abs(a.z) + std::abs(b.z) + 1);  // for what is rounded
      const auto [from, to] = std::minmax({(s.farthest - room - a.z) / rise, (1 + room - a.z) / rise});
      if (!(from <= 1 && to >= 0)) continue;
      for (const float share : {std::max(from, 0.0f), std::min(to, 1.0f)}) add(a.y + (b.y - a.y) * share);
    }
    top -= 1, end += 1;
  }
  return {snap(top, s.clip.top, s.clip.bottom), snap(end, s.clip.top, s.clip.bottom)};
}
bool hasOneColour(const Shape& s) {
  if (!s.bands) return false;
  const float* const first = s.corner[s.band[0].left.from].diffuse;
  const auto has = [&](int corner) {
    const Corner& c = s.corner[size_t(corner)];
    return std::memcmp(c.diffuse, first, sizeof c.diffuse) == 0;
  };
  return std::all_of(s.band.begin(), s.band.begin() + s.bands, [&](const Band& b) {
    return has(b.left.from) && has(b.left.to) && has(b.right.from) && has(b.right.to);
  });
}
// Above 0: clockwise on the screen. Corners hold x, y and w.
double turning(const Corner& a, const Corner& b, const Corner& c) {
  return a.x * (double(b.y) * c.z - double(b.z) * c.y) + a.y * (double(b.z) * c.x - double(b.x) * c.z) +
         a.z * (double(b.x) * c.y - double(b.y) * c.x);
}
// A triangle that comes near the eye, cut just in front of it.
Shape clippedTriangle(const Corner& a, const Corner& b, const Corner& c, bool clockwise, const KelvorDrawState& k) {
  Shape s;
  s.clockwise = clockwise;
  const float near = k.depthScale / 1024;  // nothing nearer passes the depth test
  const Corner* const ring[] = {&a, &b, &c, &a};
  int n = 0;
  for (int i = 0; i < 3; ++i) {
    const Corner &p = *ring[i], &q = *ring[i + 1];
    if (p.z >= near) s.corner[n++] = p;
    if ((p.z >= near) != (q.z >= near)) {
      const Corner &front = p.z >= near ? p : q, &back = p.z >= near ? q : p;
      const float t = (front.z - near) / (front.z - back.z);
      s.corner[n] = blend(front, back, t), s.corner[n++].z = near;  // back * t + front * (1 - t), every member
    }
  }
  if (n < 3) return s;
  const auto later = [](const Corner& q, const Corner& p) {
    const float y = q.y * p.z, last = p.y * q.z;
    return y > last || (y == last && q.x * p.z > p.x * q.z);
  };
  std::array<int, 4> row;
  int first = 0, last = 0;
  for (int i = 0; i < n; ++i) {
    const Corner& p = s.corner[i];
    const Vec3f onRaster = divided(k, p.x, p.y, p.z);
    row[i] = isExact(onRaster) ? snap(onRaster.y, k.clip.top, k.clip.bottom)
             : p.y <= -p.z     ? k.clip.top
             : p.y >= p.z      ? k.clip.bottom
                               : snap(p.y / p.z * k.halfHeight + k.centreY, k.clip.top, k.clip.bottom);
    if (later(s.corner[first], p)) first = i;
    if (!later(s.corner[last], p)) last = i;
  }
  divide(s, n, first, last, row);
  return s;
}

}  // namespace kelvor
