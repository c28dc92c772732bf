// Whatever the four sets hold, what is sound of them is painted, by all back ends alike.
#include <array>
#include <cmath>

#include "d3d9/d3d9_glib.h"
#include "fx/device_sink.h"
#include "fx/kelvor_sink.h"
#include "tests/d3d11/both.h"

namespace {

constexpr float none = NAN, endless = INFINITY;

struct Case {
  const char* name;
  void (*draw)(Sink& sink);
  int width = 1;  // of lines
  uint32_t style = 0;
  friend void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }
};

// Squares of ten pixels in a row.
std::vector<Vec3f> corners(size_t squares) {
  std::vector<Vec3f> all;
  for (size_t i = 0; i < squares; ++i) {
    const float x = 3.3f + 12 * float(i % 10), y = 5.3f + 14 * float(i / 10 % 6);
    all.insert(all.end(), {{x, y, -0.5f}, {x + 10, y, -0.5f}, {x + 10, y + 10, -0.5f}, {x, y + 10, -0.5f}});
  }
  return all;
}
std::vector<uint16_t> inOrder(size_t count) {
  std::vector<uint16_t> all(count);
  for (size_t i = 0; i < count; ++i) all[i] = uint16_t(i);
  return all;
}
// Quads, and the sides of them.
void draw(Sink& sink, const std::vector<Vec3f>& points, const std::vector<uint16_t>& indices,
          const Vec3f* normals = nullptr) {
  sink.faces({FaceKind::Quads, indices.size(), indices.data(), points.size(), points.data(), normals});
  sink.lines({LineFlag::Segments, {points.size(), points.data()}, normals, indices.size(), indices.data()});
}

// Strings in the colours of their points, also past the borders.
void drawColoured(Sink& sink) {
  std::vector<Vec3f> points, colours;
  for (int i = 0; i < 40; ++i) {
    const float a = 0.7f * float(i), part = float(i) / 40;
    points.push_back({64 + 70 * part * std::cos(a), 48 + 60 * part * std::sin(a), -0.2f - 0.6f * part});
    colours.push_back({part, 1 - part, 0.5f + 0.5f * std::sin(a)});
  }
  const uint16_t pairs[] = {0, 20, 9, 39, 35, 2};
  sink.lines({0, {points.size(), points.data()}, colours.data()});
  sink.lines({0, {points.size(), points.data()}, colours.data(), 6, pairs});
}

const Case cases[] = {
    {"AColourForEachPoint", drawColoured},
    {"AColourForEachPointOfWideLines", drawColoured, 5},
    {"AColourForEachPointOfDashes", drawColoured, 5, 0xFFC0FFC0},
    {"IndicesPastThePoints",
     [](Sink& s) {
       std::vector<uint16_t> indices = inOrder(24);
       indices[5] = 24, indices[14] = 65535;
       draw(s, corners(6), indices);
     }},
    {"FacesWithoutAllCorners",
     [](Sink& s) {
       draw(s, corners(6), inOrder(23));
       draw(s, corners(6), inOrder(3));
     }},
    {"NoPoints",
     [](Sink& s) {
       draw(s, {}, inOrder(24));
       draw(s, corners(6), {});
       s.lines({}), s.points({}, nullptr), s.lists({});
       s.faces({FaceKind::Triangles, 0, nullptr, 24});
     }},
    {"PointsThatAreNoNumbers",
     [](Sink& s) {
       std::vector<Vec3f> points = corners(12);
       points[2].x = none, points[7].y = endless, points[13].z = none, points[21] = {-endless, none, 0};
       points[29].x = 3e38f, points[33].z = -3e38f;
       const std::vector<uint8_t> colours(3 * points.size(), 128);
       draw(s, points, inOrder(48), points.data());
       s.lines({0, {points.size(), points.data()}});
       s.points({points.size(), points.data()}, colours.data());
     }},
    {"AsManyPointsAsHaveNumbers",
     [](Sink& s) {
       const std::vector<Vec3f> points = corners(16384);
       draw(s, points, inOrder(65535));
       s.lines({0, {65535, points.data()}});
       s.points({65535, points.data()}, nullptr);
     }},
    {"MorePointsThanHaveNumbers",
     [](Sink& s) {
       const std::vector<Vec3f> points = corners(16400);
       draw(s, points, inOrder(240));
     }},
    {"ListsThatEndEarly",
     [](Sink& s) {
       const std::vector<Vec3f> points = corners(4);
       std::array<TessVertex, 16> v;
       for (size_t i = 0; i < v.size(); ++i) v[i].position = points[i], v[i].sequence = uint32_t(i);
       v[15].position.x = none;
       TessQuad quads[] = {{&quads[1], {&v[0], &v[1], &v[2], &v[3]}},
                           {&quads[2], {&v[4], &v[5], &v[6], &v[7]}},
                           {nullptr, {&v[12], &v[13], &v[14], &v[15]}}};
       const TessTriangle triangle{nullptr, {&v[8], &v[9], &v[10]}};
       s.lists({.triangles = &triangle, .quads = quads, .triangleCount = 65535, .quadCount = 9, .vertexCount = 16});
       s.lists({.triangles = &triangle, .quads = quads, .triangleCount = 0, .quadCount = 1, .vertexCount = 16});
     }},
};

class Sinks : public Both, public testing::WithParamInterface<std::tuple<Case, int>> {
 protected:
  std::unique_ptr<RDGlibD3D> make(device::Turns& on) override {
    if (std::get<1>(GetParam()) == 9) return createD3D9Glib(on);
    return createD3D11Glib(on);
  }
  void TearDown() override { device_.reset(); }
};

TEST_P(Sinks, PaintWhatIsSound) {
  const float blue[] = {0.2f, 0.4f, 0.8f, 1}, red[] = {0.8f, 0, 0, 1};
  KelvorSink software;
  DeviceSink hardware;
  kelvor.context.softTarget = &*kelvor.kelvor, kelvor.context.deviceGlib = device_.get();
  kelvor.state.wireframeDisplay = true, kelvor.context.overlayLevel = 1;  // all keeps its order
  for (const bool transforms : {false, true}) {
    begin();
    const auto& [name, drawCase, width, style] = std::get<0>(GetParam());
    Look look;
    std::copy_n(blue, 4, look.colour), look.width = width, look.style = style;
    set([&](RDGlib& g) { g.setLook(look); });
    const DrawOptions options{.transformPoints = transforms};
    software.bind(&kelvor.context, &options), hardware.bind(&kelvor.context, &options);
    for (Sink* const sink : std::initializer_list<Sink*>{&software, &hardware}) drawCase(*sink);
    std::copy_n(red, 4, look.colour), look.width = 1, look.style = 0;
    set([&](RDGlib& g) { g.setLook(look); });
    for (Sink* const sink : std::initializer_list<Sink*>{&software, &hardware}) draw(*sink, corners(3), inOrder(12));
    kelvor.kelvor->settle();
    const Picture expected = kelvor.picture(), painted = devicePicture();
    EXPECT_LE(expected.differences(painted, 2), width > 1 ? 2u : 0u) << transforms;
    EXPECT_EQ(painted.at(8, 10) & 0xFFFFFF, 0xCC0000u);
    if (HasFailure()) return void((expected.writePng("sinks_kelvor.png"), painted.writePng("sinks_device.png")));
  }
}
std::string nameOf(const testing::TestParamInfo<Sinks::ParamType>& info) {
  return std::get<0>(info.param).name + std::string("_") + std::to_string(std::get<1>(info.param));
}
INSTANTIATE_TEST_SUITE_P(, Sinks, testing::Combine(testing::ValuesIn(cases), testing::Values(9, 11)), nameOf);

}  // namespace
