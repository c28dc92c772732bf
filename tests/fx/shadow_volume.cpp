// Shadow volumes without a picture: the faces in front of a point tell whether the light reaches it.
#include "fx/shadow_volume.h"

#include <optional>
#include <random>

#include "resources/light.h"
#include "tests/fx/fx_fixture.h"
#include "tests/support/seeds.h"

namespace {

constexpr float nearDepth = -1.0001f;

// On which side of an edge a line passes: the same answer for both faces of the edge.
double sideOf(const Vec3d& from, const Vec3d& direction, const Vec3f& a, const Vec3f& b) {
  return dot(direction, cross(to<double>(a) - from, to<double>(b) - from));
}

// Of a segment and a triangle that it crosses: 1 when this turns counterclockwise as seen from its start, else -1.
int crossing(const Vec3d& from, const Vec3d& to_, const Vec3f& a, const Vec3f& b, const Vec3f& c) {
  const Vec3d d = to_ - from;
  const bool s = sideOf(from, d, a, b) > 0, t = sideOf(from, d, b, c) > 0, u = sideOf(from, d, c, a) > 0;
  if (s != t || t != u) return 0;
  const Vec3d n = cross(to<double>(b) - to<double>(a), to<double>(c) - to<double>(a));
  const double before = dot(n, from - to<double>(a)), after = dot(n, to_ - to<double>(a));
  return (before > 0) == (after > 0) ? 0 : before > 0 ? 1 : -1;
}

struct Scene : FxFixture {
  ShadowLightState light;
  ShadowVolume volume;

  void setLight(std::optional<Vec3f> position, Vec3f direction, float cosine = 0) {
    LightRecord record;
    record.hasPosition = position.has_value(), record.hasDirection = !position || cosine > 0;
    record.viewPosition = position.value_or(Vec3f{}), record.viewDirection = normalized(direction);
    record.cosHalfOuter = cosine;
    light.set(record, view);
  }
  void build(std::span<const Vec3f> corners, bool withCasters = false) {
    volume.build(light, nearDepth, withCasters, corners.size(), [&](ShadowVolume::VisitFace visit) {
      for (size_t i = 0; i + 3 <= corners.size(); i += 3) {
        const Vec3f* const face[] = {&corners[i], &corners[i + 1], &corners[i + 2]};
        visit(face, 3);
      }
    });
  }
  // From the near plane.
  Vec3d eyeAt(const Vec3f& p) const {
    return view.def.perspective ? to<double>(p) * (1 / -double(p.z)) : Vec3d{p.x, p.y, -1};
  }
  int count(const Vec3f& point) const {
    const Vec3d from = eyeAt(point), end = to<double>(point);
    int sum = 0;
    for (size_t i = 0; i < volume.quads().size(); i += 4) {
      const Vec3f* q = &volume.quads()[i];
      sum += crossing(from, end, q[0], q[1], q[2]) + crossing(from, end, q[2], q[3], q[0]);
    }
    for (size_t i = 0; i < volume.triangles().size(); i += 3) {
      const Vec3f* t = &volume.triangles()[i];
      sum += crossing(from, end, t[0], t[1], t[2]);
    }
    return sum;
  }
  // Where the light of a point comes from.
  Vec3d source(const Vec3f& point) const {
    return light.hasPosition ? to<double>(light.position) : to<double>(point) - to<double>(light.direction) * 1e5;
  }
};

struct ShadowVolumes : Scene {};

// Whether a segment crosses a triangle; none when it starts or passes so near to it that rounding decides.
std::optional<bool> hides(const Vec3d& from, const Vec3d& to_, std::span<const Vec3f> t) {
  const Vec3d d = to_ - from, a = to<double>(t[0]), b = to<double>(t[1]), c = to<double>(t[2]);
  const Vec3d n = cross(b - a, c - a);
  const double steep = dot(n, d);
  if (std::fabs(steep) < 1e-3 * length(n) * length(d)) return {};
  const double k = dot(n, a - from) / steep;
  if (std::fabs(dot(n, a - from)) < 0.02 * length(n)) return {};
  const Vec3d p = from + d * k;
  const double area = dot(n, n);
  double least = 1;
  for (const auto& [q, r] : {std::pair(a, b), {b, c}, {c, a}})
    least = std::min(least, dot(n, cross(q - p, r - p)) / area);
  const double margin = 1e-3;
  if (std::fabs(least) < margin) return {};
  if (least < 0) return false;
  if (std::fabs(k) < margin || std::fabs(k - 1) < margin) return {};
  return k > 0 && k < 1;
}

TEST_F(ShadowVolumes, CountTheTrianglesBetweenAPointAndTheLight) {
  int compared = 0, shaded = 0;
  forEachSeed(4000, [&](uint32_t seed) {
    std::mt19937 random(seed);
    const auto in = [&](float low, float high) { return std::uniform_real_distribution(low, high)(random); };
    setView(seed % 2);
    // In sight, across the near depth, or partly behind the eye.
    const float deepest[] = {-200, -4, -60}, highest[] = {-5, 3, 30};
    const size_t place = seed / 2 % 3;
    const auto point = [&] { return Vec3f{in(-50, 150), in(-50, 150), in(deepest[place], highest[place])}; };
    const Vec3f corners[] = {point(), point(), point()};
    const Vec3f centre = (corners[0] + corners[1] + corners[2]) * (1 / 3.0f);
    const Vec3f aside{in(-1, 1), in(-1, 1), in(-1, 1)};
    switch (seed / 6 % 5) {
      case 0:
        setLight({}, aside);
        break;
      case 1:
        setLight({}, {aside.x, aside.y, 0});
        break;
      case 2:
        setLight(point(), {});
        break;
      case 3:
        setLight(Vec3f{in(-50, 150), in(-50, 150), centre.z}, {});
        break;
      case 4:
        setLight(centre + aside, {});
        break;
    }
    for (const bool withCasters : {false, true}) {
      build(corners, withCasters);
      for (int i = 0; i < 20; ++i) {
        const float z = in(-300, -1.5f), k = view.def.perspective ? -z / 100 : 1;
        const Vec3f p{in(0, 100) * k, in(0, 100) * k, z};
        const std::optional<bool> shade = hides(source(p), to<double>(p), corners),
                                  covered = hides(eyeAt(p), to<double>(p), corners);
        if (!shade || !covered || (*covered && !withCasters)) continue;  // undecided, or not visible
        ++compared, shaded += *shade;
        EXPECT_EQ(count(p), *shade) << "point " << p.x << " " << p.y << " " << p.z << ", casters " << withCasters;
      }
    }
  });
  EXPECT_GT(compared, 50000);
  EXPECT_GT(shaded, 3000);
}

}  // namespace
