#include "tests/fx/fx_fixture.h"

namespace {

// What the host received: op codes with their points, a batch a line.
std::string curves, polygons;

void write(std::string& out, int32_t count, const uint8_t* ops, const float* points, int32_t id) {
  out += std::to_string(id) + ":";
  for (int32_t i = 0; i < count; ++i) {
    out += char(ops[i]);
    if (ops[i] == 'h') continue;
    out += std::to_string(std::lround(points[0])) + "," + std::to_string(std::lround(points[1])) + " ";
    points += 2;
  }
  out += "\n";
}

struct VectorOutput : FxFixture {
  VectorOutput() {
    view.exports.curves.function = [](int32_t n, const uint8_t* ops, const float* p, int32_t id) {
      write(curves, n, ops, p, id);
    };
    view.exports.polygons.function = [](int32_t n, const uint8_t* ops, const float* p, int32_t id) {
      write(polygons, n, ops, p, id);
    };
    context.vectorMode = true;
    view.wireframeDisplay = true;  // lines wait for no faces
    context.entryGroup = 7;
    fx.attach(&context, FxMode::Vectors);
    curves = polygons = "";
  }
};

}  // namespace

TEST_F(VectorOutput, AStripStaysConnectedAsFarAsItIsSeen) {
  const Vec3f points[] = {{10, 10, -5}, {50, 10, -5}, {150, 10, -5}, {150, 50, -5}, {50, 50, -5}, {10, 50, -5}};
  fx.lines({0, {6, points}});
  EXPECT_EQ(curves, "7:m10,10 l50,10 l100,10 m100,50 l50,50 l10,50 \n");
  curves = "";
  const uint16_t pairs[] = {0, 1, 4, 5, 5, 0};
  fx.lines({0, {6, points}, nullptr, 6, pairs});
  EXPECT_EQ(curves, "7:m50,10 l10,10 l10,50 l50,50 \n");
}

TEST_F(VectorOutput, FacesAreClippedAndClosed) {
  const Vec3f points[] = {{10, 10, -5}, {150, 10, -5}, {150, 40, -5}, {10, 40, -5}, {-50, 5, -5}, {-10, 5, -5}};
  const uint16_t quads[] = {0, 1, 2, 3, 4, 5, 4, 5, 0, 1, 2, 99};
  fx.faces({FaceKind::Quads, 12, quads, 6, points});
  EXPECT_EQ(polygons, "7:m10,10 l100,10 l100,40 l10,40 h\n") << "one is outside, one names a missing vertex";
}

TEST_F(VectorOutput, FacesBesideThePageAreLeftOut) {
  view.sidePlaneRect = {0, 40, 100, 20};
  const Vec3f points[] = {{10, 10, -5}, {90, 10, -5}, {90, 30, -5}, {10, 30, -5},
                          {10, 30, -5}, {90, 30, -5}, {90, 50, -5}, {10, 50, -5}};
  const uint16_t quads[] = {0, 1, 2, 3, 4, 5, 6, 7};
  fx.faces({FaceKind::Quads, 8, quads, 8, points});
  EXPECT_EQ(polygons, "7:m10,30 l90,30 l90,50 l10,50 h\n") << "one that is partly on it comes whole";
}

TEST_F(VectorOutput, BatchesHoldAtMost200Points) {
  std::vector<Vec3f> points;
  for (int i = 0; i < 250; ++i) points.push_back({float(i % 2), i * 0.4f, -5});
  const auto batches = [&] {
    std::vector<size_t> sizes;
    for (size_t i = 0, end; (end = curves.find('\n', i)) != std::string::npos; i = end + 1)
      sizes.push_back(size_t(std::count(curves.begin() + long(i), curves.begin() + long(end), ',')));
    curves = "";
    return sizes;
  };
  fx.lines({0, {points.size(), points.data()}});
  EXPECT_EQ(curves[curves.find('\n') + 3], 'm') << "the next batch begins where the last one ended";
  EXPECT_EQ(batches(), (std::vector<size_t>{200, 51}));
  fx.points({150, points.data()}, nullptr);
  EXPECT_EQ(batches(), (std::vector<size_t>{200, 100}));
}

TEST_F(VectorOutput, DrawsNothingWithoutCallbacksOrPlaces) {
  const Vec3f points[] = {{10, 10, NAN}, {50, INFINITY, -5}, {20, 50, -5}};
  const uint16_t indices[] = {0, 1, 2};
  const auto drawAll = [&] {
    fx.lines({0, {3, points}});
    fx.points({2, points}, nullptr);
    fx.faces({FaceKind::Triangles, 3, indices, 3, points});
  };
  drawAll();
  const Vec3f wild[] = {{-3e38f, -3e38f, -5}, {3e38f, -3e38f, -5}, {3e38f, 3e38f, -5}};
  fx.faces({FaceKind::Triangles, 3, indices, 3, wild});
  EXPECT_EQ(curves + polygons, "");
  view.exports = {};
  const Vec3f seen[] = {{10, 10, -5}, {50, 10, -5}, {10, 50, -5}};
  std::copy(seen, seen + 3, const_cast<Vec3f*>(points));
  drawAll();
  EXPECT_EQ(curves + polygons, "");
}

// A quad that crosses itself gains corners with each plane that cuts all its sides.
TEST(ConvexFace, HoldsATwistedQuadCutByAllPlanes) {
  uint32_t seed = 1;
  const auto random = [&] { return float((seed = seed * 1664525 + 1013904223) >> 8) / float(1 << 24) * 2 - 1; };
  size_t most = 0;
  for (int round = 0; round < 200000; ++round) {
    Plane planes[6];
    for (Plane& p : planes)
      p = {{random() / 4, random() / 4, random() / 4}, normalized(Vec3f{random(), random(), random()})};
    ConvexFace polygon;
    polygon.count = 4;
    for (size_t i = 0; i < 4; ++i) polygon.corners[i] = {random(), random(), random()};
    polygon.clip(planes);
    most = std::max(most, polygon.count);
  }
  EXPECT_LE(most, ConvexFace::Capacity);
}
