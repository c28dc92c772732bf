// Shadow volumes without a picture: the faces in front of a point tell whether the light reaches it.
#include "fx/shadow_volume.h"

#include <optional>
#include <random>

#include "resources/light.h"
#include "tests/fx/fx_fixture.h"
#include "tests/support/seeds.h"

namespace {

constexpr float nearDepth = -1.0001f;
using Faces = const std::vector<Vec3f>;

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
    record.kind = !position ? LightKind::Directional : cosine > 0 ? LightKind::Spot : LightKind::Point;
    record.viewPosition = position.value_or(Vec3f{}), record.viewDirection = normalized(direction);
    record.cosHalfOuter = cosine;
    light.set(record, view);
  }
  void build(std::span<const Vec3f> corners, bool withCasters = false, const Vec3f& normal = {}) {
    volume.build(light, nearDepth, withCasters, corners.size(), [&](ShadowVolume::VisitFace visit) {
      for (size_t i = 0; i + 3 <= corners.size(); i += 3) {
        const Vec3f* const face[] = {&corners[i], &corners[i + 1], &corners[i + 2]};
        visit({{face[0], face[1], face[2]}, 3, normal});
      }
    });
  }
  // From the near plane.
  Vec3d eyeAt(const Vec3f& p) const {
    return view.def.perspective ? to<double>(p) * (1 / -double(p.z)) : Vec3d{p.x, p.y, -1};
  }
  int count(const Vec3f& point) {
    const Vec3d from = eyeAt(point), end = to<double>(point);
    int sum = 0;
    for (size_t i = 0; i < volume.quads().size(); i += 4) {
      const Vec3f* q = &volume.quads()[i];
      sum += crossing(from, end, q[0], q[1], q[2]) + crossing(from, end, q[2], q[3], q[0]);
    }
    for (Faces* triangles : std::initializer_list<Faces*>{&volume.triangles(), &volume.casters()})
      for (size_t i = 0; i < triangles->size(); i += 3) {
        const Vec3f* t = &(*triangles)[i];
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
  int compared = 0, shaded = 0, ended = 0;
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
    // All that is seen, or a part of the view: the volumes end there.
    const Mat3f axes = seed % 7 < 3 ? Mat3f{{{0, 0.8f, 0.6f}, {1, 0, 0}, {0, 0.6f, -0.8f}}} : Mat3f{};
    const Vec3f low{in(-100, 0), in(-100, 0), in(-300, -50)}, high{in(50, 200), in(50, 200), in(-50, 0)};
    const bool isPart = seed % 7 < 5;
    if (isPart) axes == Mat3f() ? light.setSeen({low, high}, view.def) : light.setSeen(axes, low, high, view.def);
    ended += light.endNormal != Vec3f();
    for (const bool withCasters : {false, true}) {
      build(corners, withCasters);
      for (Faces* faces : std::initializer_list<Faces*>{&volume.quads(), &volume.triangles(), &volume.casters()})
        for (const Vec3f& p : *faces) EXPECT_LE(p.z, nearDepth);  // the eye sees them all
      for (int i = 0; i < 20; ++i) {
        const float z = in(-300, -1.5f), k = view.def.perspective ? -z / 100 : 1;
        const Vec3f p{in(0, 100) * k, in(0, 100) * k, z};
        const Vec3f along = axes * p;
        bool isSeen = true;
        for (size_t c = 0; c < 3; ++c) isSeen &= !isPart || (along[c] > low[c] && along[c] < high[c]);
        if (!isSeen) continue;
        const std::optional<bool> shade = hides(source(p), to<double>(p), corners),
                                  covered = hides(eyeAt(p), to<double>(p), corners);
        if (!shade || !covered || (*covered && !withCasters)) continue;  // undecided, or not visible
        ++compared, shaded += *shade;
        EXPECT_EQ(count(p), *shade) << "point " << p.x << " " << p.y << " " << p.z << ", casters " << withCasters;
      }
    }
  });
  EXPECT_GT(shaded, compared / 50);
  EXPECT_GT(ended, 0);
}

TEST_F(ShadowVolumes, HaveOnlyTheSilhouettesOfASolid) {
  constexpr int sides[][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 4, 6, 2}, {1, 3, 7, 5}};
  std::vector<Vec3f> corners;  // each side has its own
  for (const auto& side : sides)
    for (const int k : {0, 1, 2, 2, 3, 0}) {
      const int c = side[k];
      corners.push_back({c & 1 ? 60.0f : 40, c & 2 ? 60.0f : 40, c & 4 ? -30.0f : -50});
    }
  setLight({}, {0.1f, 0.2f, -1});
  build(corners);
  EXPECT_EQ(volume.quads().size(), 4 * 6u);
  EXPECT_EQ(volume.triangles().size(), 0u);
  EXPECT_EQ(count({61, 62.5f, -70}), 1);
  EXPECT_EQ(count({35, 50, -70}), 0);
}

TEST_F(ShadowVolumes, HaveNoOutlineInASurfaceAtItsNarrowFaces) {
  // Along the diagonal a face stands up from the surface, turned away from the light.
  const Vec3f a{40, 40, -50}, b{60, 40, -50}, c{60, 60, -50}, d{40, 60, -50}, m{49.9f, 50.1f, -49.5f};
  const Vec3f corners[] = {a, b, c, a, c, m, a, m, d, m, c, d};
  setLight({}, {1, -1, -1});
  build(corners, false, {0, 0, 1});
  EXPECT_EQ(volume.quads().size(), 4 * 4u);
  // Nor at the border, where the light fades: it would take its shadow off that of the face beside it.
  volume.build(light, nearDepth, false, 2, [&](ShadowVolume::VisitFace visit) {
    visit({{&a, &m, &c}, 3, {1, 0, -0.1f}}), visit({{&a, &c, &d}, 3, {0, 0, 1}});
  });
  EXPECT_EQ(volume.quads().size(), 4 * 4u);
  // In one whose faces wind alike, a face that is turned over lies on its neighbour.
  const Vec3f over{50.1f, 49.9f, -50};
  volume.build(light, nearDepth, false, 4, [&](ShadowVolume::VisitFace visit) {
    const Vec3f* const faces[][3] = {{&a, &c, &over}, {&a, &b, &c}, {&a, &over, &d}, {&over, &c, &d}};
    for (const auto& [p, q, r] : faces) visit({{p, q, r}, 3, {0, 0, 1}, {}, true});
  });
  EXPECT_EQ(volume.quads().size(), 4 * 4u);
}

// Where few faces stand for a strong bend, each lies steeply in its surface.
TEST_F(ShadowVolumes, AreWholeAtStrongBends) {
  const Vec3f a{40, 40, -50}, b{40, 60, -50}, c{50, 60, -30}, d{50, 40, -30}, e{60, 60, -50}, f{60, 40, -50};
  setLight({}, {1, 0, -1});
  volume.build(light, nearDepth, false, 6, [&](ShadowVolume::VisitFace visit) {
    visit({{&a, &d, &c, &b}, 4, {-0.9f, 0, 1.45f}}), visit({{&d, &f, &e, &c}, 4, {0.9f, 0, 1.45f}});
  });
  EXPECT_EQ(count({70, 50, -70}), 1);
  EXPECT_EQ(count({85, 50, -70}), 2);  // behind both
}

// Whether a ray clearly comes inside all planes.
bool comesInside(std::span<const Plane> planes, const Vec3d& from, const Vec3d& direction) {
  double begin = 0, end = 1e9;
  for (const Plane& plane : planes) {
    const double d = dot(to<double>(plane.normal), from - to<double>(plane.point)) - 1e-3,
                 slope = dot(to<double>(plane.normal), direction);
    if (slope > 0)
      begin = std::max(begin, -d / slope);
    else if (d < 0 || slope < 0)
      end = slope < 0 ? std::min(end, -d / slope) : -1;
  }
  return begin < end;
}

TEST_F(ShadowVolumes, MatterWhenTheirCastersAreKept) {
  int kept = 0, culled = 0, vain = 0;
  forEachSeed(10000, [&](uint32_t seed) {
    std::mt19937 random(seed);
    const auto in = [&](float low, float high) { return std::uniform_real_distribution(low, high)(random); };
    const auto point = [&](float around) {
      return Vec3f{in(-around, 100 + around), in(-around, 100 + around), in(-1000 - around, around)};
    };
    setView(seed % 2);
    const Vec3f direction{in(-1, 1), in(-1, 1), in(-1, 1)};
    const float angle = in(0.01f, 2);
    const int kind = seed / 2 % 3;
    if (kind == 0) setLight({}, direction);
    if (kind == 1) setLight(point(1000), direction);
    if (kind == 2) setLight(point(1000), direction, std::cos(angle));

    std::vector<Plane> planes(view.planes, view.planes + 6);
    if (seed % 5 < 2) {  // only a part is seen
      const Vec3f near{in(50, 100), in(50, 100), in(-300, -1)}, far{in(-100, 50), in(-100, 50), in(-1000, -300)};
      light.setSeen({far, near}, view.def);
      for (size_t i = 0; i < 3; ++i) {
        const Vec3f axis = Mat3f()[i];
        planes.push_back({near, -axis}), planes.push_back({far, axis});
      }
    }

    const Vec3f low = point(1000), size{in(0, 300), in(0, 300), in(0, 300)};
    Vec3f corners[8];
    for (int i = 0; i < 8; ++i) corners[i] = low + Vec3f{i & 1 ? size.x : 0, i & 2 ? size.y : 0, i & 4 ? size.z : 0};
    const bool reaches = light.reaches(corners);
    bool darkens = false;
    for (int i = 0; i < 200 && !darkens; ++i) {
      const Vec3d p = to<double>(low + Vec3f{in(0, size.x), in(0, size.y), in(0, size.z)});
      Vec3d ray = to<double>(light.direction);
      if (kind) ray = normalized(p - to<double>(light.position));
      if (kind == 2 && dot(ray, to<double>(light.direction)) < std::cos(angle) + 1e-4) continue;
      darkens = comesInside(planes, p, ray);
    }
    EXPECT_LE(darkens, reaches);
    (reaches ? kept : culled)++, vain += reaches && !darkens;
  });
  EXPECT_GT(culled, vain) << kept;
}

TEST_F(ShadowVolumes, LeaveOutWhatIsNoFace) {
  const Vec3f sound[] = {{40, 40, -30}, {60, 40, -30}, {50, 60, -30}}, lamp = {40, 46, -20};
  for (const Vec3f& bad : {Vec3f{NAN, 0, -5}, {0, INFINITY, -5}, {1e30f, 1e30f, -1e30f}, sound[0], lamp}) {
    const Vec3f corners[] = {sound[0], sound[1], bad, sound[0], sound[1], sound[2], bad, bad, bad};
    for (const std::optional<Vec3f>& position : {std::optional<Vec3f>(), std::optional(lamp)}) {
      setLight(position, {1, 0, -1});
      build(corners);
      EXPECT_EQ(count({80, 45, -60}), 1 + (bad == lamp && !position)) << bad.x << " " << bad.y;
      EXPECT_EQ(count({5, 5, -60}), 0);
    }
  }
  for (const Vec3f& odd : {sound[0], Vec3f{NAN, 0, 0}, {INFINITY, 0, 0}, {1e30f, 0, 0}}) {
    setLight(odd, odd);
    build(sound);
    EXPECT_EQ(count({80, 45, -60}), 0);
  }
}

}  // namespace
