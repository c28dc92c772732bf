#include "kelvor/raster/texture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "resources/texture.h"

namespace kelvor {
namespace {

constexpr float perByte = 0.003921568859368563f;

// A point of the face with its texture coordinates.
struct Point {
  float x, y, z, u, v;
};
// A face of four corners, cut at the four sides, has at most eight.
struct Polygon {
  std::array<Point, 12> point;
  int n = 0;
  void add(const Point& p) {
    if (n < int(point.size())) point[n++] = p;
  }
};

// Whole numbers go; what is not finite, or too large to have a fraction, becomes 0.
float fraction(float v) {
  if (!(std::abs(v) < 0x1p23f)) return 0;
  const int n = int(v);
  return v - float(n - (v < float(n)));
}
float withoutWhole(float v) { return std::abs(v) < 0x1p23f ? v - float(int(v)) : 0; }

Polygon cutAtSides(Polygon p) {
  for (int side = 0; side < 4; ++side) {
    const auto inside = [side](const Point& c) {
      const float v = side < 2 ? c.x : c.y;
      return side % 2 ? c.z - v : v + c.z;
    };
    Polygon cut;
    for (int i = 0; i < p.n; ++i) {
      const Point &a = p.point[i ? i - 1 : p.n - 1], &b = p.point[i];
      const float da = inside(a), db = inside(b);
      if (da * db < 0) {
        const float t = da / (da - db), rest = 1 - t;
        const auto mix = [=](float from, float to) { return float(double(from) * rest + double(to) * t); };
        cut.add({mix(a.x, b.x), mix(a.y, b.y), mix(a.z, b.z), mix(a.u, b.u), mix(a.v, b.v)});
      }
      if (db >= 0) cut.add(b);
    }
    p = cut;
  }
  return p;
}

// Drops ends of the shortest edges until a triangle is left.
void reduceToTriangle(Polygon& p) {
  const auto edge = [&p](int from, int to) {
    const float x = p.point[to].x - p.point[from].x, y = p.point[to].y - p.point[from].y;
    return x * x + y * y;
  };
  while (p.n > 3) {
    int drop = p.n - 1;
    float best = edge(p.n - 1, 0);
    for (int i = 1; i < p.n; ++i)
      if (const float l = edge(i - 1, i); best > l) best = l, drop = i;
    std::copy(p.point.begin() + drop + 1, p.point.begin() + p.n, p.point.begin() + drop);
    --p.n;
  }
}

// The largest level that may be chosen; the next one is blended in.
int lastLevel(const SampledTexture& t) {
  const int side = std::min(t.storageWidth, t.storageHeight);
  int last = t.levelCount - 2;
  if (side > 2) {
    int log = 0;
    while (side >> (log + 1)) ++log;
    last = std::min(last, log - 1);
  }
  return last;
}

// Samples for a pixel whose sides are (ux, vx) and (uy, vy) on the texture.
Sampling samplingFor(const SampledTexture& t, float ux, float vx, float uy, float vy) {
  const bool fewSamples = t.fewSamples;
  const int maxSamples = fewSamples ? 4 : 16, maxRatio2 = fewSamples ? 16 : 256;
  const float lx = ux * ux + vx * vx, ly = uy * uy + vy * vy;
  const bool alongX = lx > ly;
  const float major = alongX ? lx : ly, minor = alongX ? ly : lx;
  Sampling s;
  float length;
  if (4 * minor > major) {
    length = std::sqrt(minor);
  } else if (minor == 0) {
    length = std::sqrt(major);
  } else {
    s.stepU = withoutWhole(alongX ? ux : uy), s.stepV = withoutWhole(alongX ? vx : vy);
    if (maxRatio2 * minor > major) {
      s.count = int(std::sqrt(major) / std::sqrt(minor));
      length = std::sqrt(minor);
    } else {
      s.count = maxSamples;
      length = std::sqrt(major) * (1.0f / float(maxSamples));
    }
  }
  const auto size = float(int(std::sqrt(double(t.storageWidth) * t.storageHeight)));
  const float footprint = size * length;
  const int last = lastLevel(t);
  while (s.level < last && footprint > float(2 << s.level)) ++s.level;
  const float low = float(1 << s.level);
  if (footprint >= low) s.nextWeight = (std::min(footprint, 2 * low) - low) * (perByte / low);
  s.weight = perByte - s.nextWeight;
  return s;
}

// For a pixel at (x, y) from the centre of the view, with depth z.
Sampling samplingAt(const KelvorDrawState& s, const Footprint& f, float x, float y, float z) {
  const float u = f.u + f.dudx * x + f.dudy * y, v = f.v + f.dvdx * x + f.dvdy * y;
  // From half a pixel before to half a pixel behind.
  const auto change = [](float at, float half, float after, float before) {
    return (at + half) * after - (at - half) * before;
  };
  const float afterX = 1 / (z + f.halfDzdx), beforeX = 1 / (z - f.halfDzdx);
  const float afterY = 1 / (z + f.halfDzdy), beforeY = 1 / (z - f.halfDzdy);
  return samplingFor(*s.texture, change(u, f.dudx * 0.5f, afterX, beforeX), change(v, f.dvdx * 0.5f, afterX, beforeX),
                     change(u, f.dudy * 0.5f, afterY, beforeY), change(v, f.dvdy * 0.5f, afterY, beforeY));
}

// Whether all three corners choose one level with one sample; the last one's choice then serves all pixels.
void fixLevel(const KelvorDrawState& s, Footprint& f, const std::array<Point, 12>& p) {
  std::array<float, 3> x, y;
  for (int i = 0; i < 3; ++i) x[i] = std::trunc(p[i].x), y[i] = std::trunc(p[i].y);
  if (x[0] == x[1] && x[1] == x[2] && y[0] == y[1] && y[1] == y[2]) return;
  int level = 0;
  for (int i = 0; i < 3; ++i) {
    f.sampling = samplingAt(s, f, x[i] - s.centreX, y[i] - s.centreY, p[i].z);
    if (f.sampling.count != 1 || (i > 0 && f.sampling.level != level)) return;
    level = f.sampling.level;
  }
  f.fixed = true;
}

// A coordinate within 0..1.
float wrapped(float v, bool repeats) { return repeats ? fraction(v) : v > 1 ? 1.0f : v > 0 ? v : 0.0f; }

// A texel in the units of bytes: r, g, b and a, or its one byte.
template <int size>
using Texels = std::conditional_t<size == 4, Channels, float>;

template <int size>
Texels<size> texelAt(const uint8_t* p) {
  if constexpr (size == 1) {
    return *p;
  } else {
    uint32_t word;
    std::memcpy(&word, p, size);
    return unpack(word);
  }
}

// The two texels of a row or column around a coordinate, and how near the second one is.
struct Beside {
  int first, second;
  float weight;
};
Beside beside(float coordinate, int count, bool repeats) {
  const float x = coordinate * float(count) - 0.5f;  // texels have their colour in their middle
  const int first = int(x + 1) - 1, last = count - 1;
  return {first < 0 ? (repeats ? last : 0) : first, first < last ? first + 1 : repeats ? 0 : last, x - float(first)};
}

// The four texels around a place, weighted by how near they are.
template <int size>
Texels<size> bilinear(const SampledTexture& t, int level, float u, float v) {
  const int width = t.levelWidth(level);
  const Beside x = beside(u, width, t.repeatU), y = beside(v, t.levelHeight(level), t.repeatV);
  const uint8_t* texels = t.levels[level];
  const auto at = [=](int column, int row) { return texelAt<size>(texels + (size_t(row) * width + column) * size); };
  const float fx = x.weight, fy = y.weight;
  return at(x.first, y.first) * ((1 - fx) * (1 - fy)) + at(x.second, y.first) * (fx * (1 - fy)) +
         at(x.first, y.second) * ((1 - fx) * fy) + at(x.second, y.second) * (fx * fy);
}

template <int size>
Texels<size> sample(const KelvorDrawState& s, const Footprint& f, const float* stq, int column, int row, float z) {
  const SampledTexture& t = *s.texture;
  const Sampling how =
      f.fixed || !f.levels ? f.sampling : samplingAt(s, f, float(column) - s.centreX, float(row) - s.centreY, z);
  const float q = 1 / stq[2];
  float u = wrapped(stq[0] * q, t.repeatU), v = wrapped(stq[1] * q, t.repeatV);
  const auto width = float(t.levelWidth(how.level)), height = float(t.levelHeight(how.level));
  if (!t.magnifyLinear) {
    // Where a pixel lies on the border of two texels, rounding noise must not choose the first.
    const auto nearest = [](float at, float side, bool repeats) {
      const int i = int(at + 1.0f / 256);
      return i < int(side) ? i : repeats ? 0 : int(side) - 1;
    };
    const int i = nearest(width * u, width, t.repeatU), j = nearest(height * v, height, t.repeatV);
    return texelAt<size>(t.levels[how.level] + (size_t(j) * size_t(width) + i) * size) * perByte;
  }
  Texels<size> sum{};
  const float share = 1.0f / float(how.count), start = 0.5f / float(how.count) - 0.5f;
  const float u0 = u, v0 = v;
  float du = how.stepU * start, dv = how.stepV * start;
  for (int n = 0; n < how.count; ++n, du += how.stepU * share, dv += how.stepV * share) {
    if (how.count > 1) u = wrapped(u0 + du, t.repeatU), v = wrapped(v0 + dv, t.repeatV);
    const auto here = bilinear<size>(t, how.level, u, v);
    if (!f.levels) {
      sum += here * perByte;
      continue;
    }
    sum += how.weight * here + how.nextWeight * bilinear<size>(t, how.level + 1, u, v);
  }
  return how.count > 1 ? sum * share : sum;
}

}  // namespace

SampledTexture::SampledTexture(const TextureRecord& t)
    : storageWidth(t.storageWidth),
      storageHeight(t.storageHeight),
      levelCount(t.levelCount),
      fewSamples(t.kind == TextureKind::Geometry),
      magnifyLinear(t.magnifyLinear),
      repeatU(t.repeatU),
      repeatV(t.repeatV) {
  static_assert(maxLevels == TextureRecord::maxLevels);
  const TextureRecord::Texels texels = t.drawn();
  oneByte = texels.bytesPerTexel == 1;
  std::copy_n(texels.levels, maxLevels, levels);
}

Footprint footprintOf(const KelvorDrawState& s, const Corner* corners, int n, CornerKind kind) {
  Footprint f;
  const SampledTexture& t = *s.texture;
  if (t.levelCount < 3) return f;  // no level to choose
  Polygon polygon;
  for (int i = 0; i < n; ++i) {
    const Corner& c = corners[n == 3 && i ? 3 - i : i];  // the other way round, as the gradients are worked out
    const float q = 1 / c.texture[2];
    polygon.add({c.x, c.y, c.z, q * c.texture[0], q * c.texture[1]});
  }
  if (kind == CornerKind::Undivided) {
    polygon = cutAtSides(polygon);
    if (polygon.n < 3) return f;
    for (int i = 0; i < polygon.n; ++i) {
      Point& p = polygon.point[i];
      const float r = 1 / p.z;
      p.x = s.halfWidth * p.x * r + s.centreX, p.y = s.halfHeight * p.y * r + s.centreY, p.z = s.depthScale * r;
    }
  }
  reduceToTriangle(polygon);
  const auto& p = polygon.point;
  const bool perspective = kind != CornerKind::Parallel;
  struct Edge {
    float x, y, z, u, v;
  };
  const auto edge = [&](int i) {
    const float k = perspective ? p[i].z : 1;
    return Edge{p[i].x - p[0].x, p[i].y - p[0].y, p[i].z - p[0].z, (p[i].u - p[0].u) * k, (p[i].v - p[0].v) * k};
  };
  const Edge a = edge(1), b = edge(2);
  const float det = a.x * b.y - a.y * b.x;
  if (det == 0) return f;
  const float k = 1 / det;
  const auto alongX = [&](float Edge::*m) { return (a.*m * b.y - b.*m * a.y) * k; };
  const auto alongY = [&](float Edge::*m) { return (b.*m * a.x - a.*m * b.x) * k; };
  f.levels = true;
  f.dudx = alongX(&Edge::u), f.dudy = alongY(&Edge::u);
  f.dvdx = alongX(&Edge::v), f.dvdy = alongY(&Edge::v);
  if (perspective) {
    f.halfDzdx = 0.5f * alongX(&Edge::z), f.halfDzdy = 0.5f * alongY(&Edge::z);
    const float x = s.centreX - p[0].x, y = s.centreY - p[0].y;
    f.u = f.dudx * x + f.dudy * y, f.v = f.dvdx * x + f.dvdy * y;
    fixLevel(s, f, p);
  } else {
    f.sampling = samplingFor(t, f.dudx, f.dvdx, f.dudy, f.dvdy);
    f.fixed = true;
  }
  return f;
}

Channels sampleTexture(const KelvorDrawState& s, const Footprint& f, const float* stq, int column, int row,
                       float depth) {
  const bool alpha = s.textureAlpha;
  if (s.texture->oneByte) {
    const float v = sample<1>(s, f, stq, column, row, depth);
    return alpha ? Channels{1, 1, 1, v} : Channels{v, v, v, 1};
  }
  Channels c = sample<4>(s, f, stq, column, row, depth);
  if (!alpha) c[3] = 1;
  return c;
}

}  // namespace kelvor
