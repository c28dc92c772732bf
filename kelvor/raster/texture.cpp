#define KELVOR_LANES 1
#include "kelvor/raster/texture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <utility>

#include "kelvor/raster/sampling.h"
#include "resources/texture.h"

namespace kelvor {
namespace {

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

Sampling single(const lane::Samplings& s) { return {s.level, s.weight, s.nextWeight, s.count, s.stepU, s.stepV}; }

// Whether all three corners choose one level with one sample; the last one's choice then serves all pixels.
bool isFixed(const KelvorDrawState& s, Footprint& f, const std::array<Point, 12>& p) {
  std::array<float, 3> x, y;
  for (int i = 0; i < 3; ++i) x[i] = std::trunc(p[i].x), y[i] = std::trunc(p[i].y);
  if (x[0] == x[1] && x[1] == x[2] && y[0] == y[1] && y[1] == y[2]) return false;
  int level = 0;
  for (int i = 0; i < 3; ++i) {
    f.sampling = single(lane::samplingsAt(*s.texture, f, x[i] - s.centreX, y[i] - s.centreY, p[i].z));
    if (f.sampling.count != 1 || (i > 0 && f.sampling.level != level)) return false;
    level = f.sampling.level;
  }
  return true;
}

}  // namespace

SampledTexture::SampledTexture(const TextureRecord& t, const TextureSampling& sampling, bool alpha,
                               const ColorBlock* given)
    : storageWidth(t.storageWidth),
      storageHeight(t.storageHeight),
      levelCount(t.levelCount),
      fewSamples(sampling.fewSamples),
      oneByte(t.bytesPerTexel == 1),
      linear(sampling.magnifyLinear),
      repeatU(sampling.repeatU),
      repeatV(sampling.repeatV),
      intoPixel(sampling.intoPixel) {
  static_assert(maxLevels == TextureRecord::maxLevels);
  for (size_t i = 0; i < t.levelCount; ++i) {
    const int32_t width = t.levelWidth(i), height = t.levelHeight(i);
    static constexpr uint8_t none[8] = {};
    const uint8_t *const texels = t.levels[i], *const upper = width > 1 && height > 1 ? texels : none;
    const uint8_t* const lower = upper == none ? none : texels + width * t.bytesPerTexel;
    levels[i] = {texels, upper, lower, width, height, width - 2, height - 2, float(width), float(height)};
  }
  if (!t.colorBlock) return;
  constexpr uint32_t rgb = 0xFFFFFF;
  const ColorBlock& colours = given ? *given : *t.colorBlock;
  recolouring = {.on = true,
                 .oneInk = oneByte || colours.foregroundColor > rgb,
                 .whiteToBlack = (colours.conversionWord & ColorBlock::WhiteToBlack) != 0,
                 .asSeen = alpha && linear,
                 .fromBytes = std::exchange(oneByte, false),
                 .ground = int32_t(colours.backgroundColor & rgb),
                 .ink = int32_t(colours.foregroundColor & rgb)};
}

Footprint footprintOf(const KelvorDrawState& s, const Corner* corners, int n, CornerKind kind) {
  Footprint f;
  const SampledTexture& t = *s.texture;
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
  f.dudx = alongX(&Edge::u), f.dudy = alongY(&Edge::u);
  f.dvdx = alongX(&Edge::v), f.dvdy = alongY(&Edge::v);
  if (perspective) {
    f.halfDzdx = 0.5f * alongX(&Edge::z), f.halfDzdy = 0.5f * alongY(&Edge::z);
    const float x = s.centreX - p[0].x, y = s.centreY - p[0].y;
    f.u = f.dudx * x + f.dudy * y, f.v = f.dvdx * x + f.dvdy * y;
    f.fromU = p[0].u, f.fromV = p[0].v;
  }
  if (t.levelCount < 3) return f;  // no level to choose
  if (perspective)
    f.fixed = isFixed(s, f, p);
  else
    f.sampling = single(lane::samplingsFor(t, f.dudx, f.dvdx, f.dudy, f.dvdy));
  return f;
}

Channels sampleTexture(const KelvorDrawState& s, const Footprint& f, const float* stq, int column, int row,
                       float depth) {
  lane::Textured pixel{{stq[0], stq[1], stq[2]}, float(column), depth, 1, {}};
  lane::sampleTexture(s, f, float(row), &pixel, 1);
  const auto& c = pixel.texel.channel;
  return Channels{c[0], c[1], c[2], c[3]};
}

}  // namespace kelvor
