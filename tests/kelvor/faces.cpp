#include "kelvor/faces.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>
#include <vector>

#include "kelvor/items.h"

namespace {

using namespace kelvor;

// Paints faces as they come, and waits with small ones until sixteen are there.
struct Painted {
  const KelvorDrawState& state;
  const Features& features;
  const LittleRoutines* little;
  DrawPatch patches = nullptr;
  Shape shape{};
  int together = 0, waiting = 0;
  LittleFace faces[LittleVertices::most] = {};

  void flat(Road road, int n) {
    shape.bands = 0, findBands(shape, n, state.clip);
    shaped(road, n);
  }
  void shaped(Road road, int) { paintLittle(), faceFill(road, features, state.target, Lanes::Eight)(state, shape); }
  void patch(const Patch& patch, std::span<const Vec2f> corners) { ++together, patches(state, patch, corners); }
  LittleFace& addLittle(int, int) {
    if (waiting == LittleVertices::most) paintLittle();
    return ++together, faces[waiting++];
  }
  void paintLittle() {
    const LittleFace* all[LittleVertices::most];
    for (int i = 0; i < waiting; ++i) all[i] = faces + i;
    if (waiting) little->paint(state, all, std::exchange(waiting, 0));
  }
};

// Meshes of all sizes in and around the view, near the eye and behind it, with vertices that are no places or not
// there.
TEST(Faces, SmallTrianglesAreThoseThatAreDrawnAlone) {
  constexpr int width = 70, height = 50, vertices = 90;
  std::mt19937 random(1);
  const auto number = [&](float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); };
  const auto one = [&](unsigned n) { return random() % n == 0; };
  int together = 0;
  for (int round = 0; round < 400; ++round) {
    KelvorView view;
    view.perspective = one(2), view.far = 10;
    const float parallel[16] = {2.0f / width, 0, 0, 0, 0, -2.0f / height, 0, 0, 0, 0, 0.1f, 0, -1, 1, 0, 1};
    const float central[16] = {2, 0, 0, 0, 0, -3, 0, 0, 0, 0, 1, 1, 0, 0, -0.5f, 0};
    Projection projection;
    projection.define(view, view.perspective ? central : parallel, {0, 0, width, height});

    Vec3f points[vertices], normals[vertices], projected[vertices], at;
    uint8_t codes[vertices];
    const float step = number(0.2f, one(3) ? 20 : 5);
    for (int i = 0; i < vertices; ++i) {
      if (i % 15 == 0) at = {number(-5, width + 5), number(-5, height + 5), number(-9, 0)};
      Vec3f p = at + Vec3f{number(-step, step), number(-step, step), number(-0.5f, 0.5f)};
      if (one(4)) p.x = std::round(p.x), p.y = std::round(p.y);
      if (view.perspective) p.x = (p.x - width / 2) / width * -p.z, p.y = (p.y - height / 2) / height * -p.z;
      if (one(300)) p.x = std::numeric_limits<float>::quiet_NaN();
      points[i] = p, normals[i] = unit({number(-1, 1), number(-1, 1), 1});
    }
    projection.clip(vertices, points, projected, codes);
    std::vector<uint32_t> corners;
    for (uint32_t i = 0; i < vertices; ++i)
      for (uint32_t k = 0; k < 3; ++k) corners.push_back(one(200) ? vertices : i / 15 * 15 + random() % 15);

    LightRecord sun;
    sun.kind = LightKind::Directional, sun.viewDirection = {0.3f, 0.1f, -0.9f}, std::fill_n(sun.colour, 3, 1.0f);
    KelvorLighting material;
    material.material = {{0.9f, 0.7f, 0.5f, 1}, {0.5f, 0.5f, 0.5f}, {}, {0.1f, 0, 0}, 8, 1, 1, 1};
    Lighting lighting;
    lighting.setList(&sun), lighting.sortAll(), lighting.setMaterial(material);
    LitVertices lit;
    lit.begin(vertices);
    FaceSource source;
    source.count = vertices, source.positions = points, source.normals = normals, source.colours = normals;
    source.projected = projected, source.clipCodes = codes, source.projection = projection;
    const size_t kind = random() % std::size(littleFeatures);
    source.vertexColours = littleFeatures[kind].colour == Colour::Vertex,
    source.lighting = one(3) ? nullptr : &lighting, source.lit = &lit;

    KelvorDrawState state;
    state.clip = {int(random() % 9), int(random() % 9), width - int(random() % 9), height - int(random() % 9)};
    state.centreX = projection.centreX, state.centreY = projection.centreY;
    state.halfWidth = projection.halfWidth, state.halfHeight = projection.halfHeight;
    state.depthScale = projection.depthScale, state.farthest = view.perspective ? number(0, 0.1f) : 0;
    state.multiplyPass = one(3), state.sourceScale = number(0, 255);
    for (float* c : {&state.sourceTerms.r, &state.sourceTerms.g, &state.sourceTerms.b, &state.sourceTerms.a})
      *c = number(0, 200);
    for (float* c : {&state.destFactors.r, &state.destFactors.g, &state.destFactors.b, &state.destFactors.a})
      *c = number(0, 1);
    state.packedColour = 0x80000000, state.depthOffset = state.depthTestOffset = number(0, 0.01f);
    const auto painted = [&](const LittleRoutines* little) {
      std::vector<float> depth(width * height, -1);
      std::vector<uint32_t> word(depth.size());
      state.target = {width, height, depth.data(), nullptr, word.data(), nullptr, nullptr};
      Painted out{state, littleFeatures[kind], little};
      source.faces(state, {3, vertices, nullptr, corners.data()}, out);
      out.paintLittle();
      together += out.together;
      return std::pair(depth, word);
    };
    const auto alone = painted(nullptr);
    ASSERT_TRUE(!hasEightLanes() || painted(&lanes::littleFaces[kind]) == alone) << round;
    ASSERT_TRUE(!hasSixteenLanes() || painted(&lanes16::littleFaces[kind]) == alone) << round;
  }
  EXPECT_TRUE(!hasEightLanes() || together > 9000) << together;
}

// Close triangles at one depth, over one another and seen edge-on as well, in bands of rows as threads paint them.
TEST(Faces, PatchesAreTheTrianglesThatAreDrawnAlone) {
  if (!hasEightLanes()) GTEST_SKIP();
  constexpr int width = 70, height = 60;
  std::mt19937 random(2);
  const auto number = [&](float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); };
  int together = 0;
  for (int round = 0; round < 2000; ++round) {
    const Features features{.target = round % 2 ? Target::Word : Target::None, .depthWrite = true};
    const size_t kind = kelvor::number(features), count = 3 + random() % 12;
    std::vector<Vec3f> places(count);
    const Vec2f at{number(0, width), number(0, height)}, size{number(1, 33), number(1, 50)};
    const float z = number(-0.05f, 1.05f);
    for (Vec3f& p : places) {
      p = {onGrid(at.x + number(0, size.x)), onGrid(at.y + number(0, size.y)), z};
      if (random() % 3 == 0) p.x = std::round(p.x), p.y = std::round(p.y);
    }
    std::vector<uint32_t> corners(3 * (1 + random() % 48));
    for (uint32_t& c : corners) c = uint32_t(random() % (count + (random() % 50 == 0)));
    FaceSource source;
    source.count = count, source.projected = places.data();
    std::vector<float> before(width * height);
    for (float& depth : before) depth = number(0, 1);
    const auto painted = [&](DrawPatch patches) {
      std::vector<float> depth = before;
      std::vector<uint32_t> word(depth.size());
      KelvorDrawState state;
      state.target = {width, height, depth.data(), nullptr, round % 2 ? word.data() : nullptr, nullptr, nullptr};
      state.packedColour = 0x80FF0000, state.depthTestOffset = 0.01f, state.depthOffset = 0.02f;
      for (int top = 0; top < height; top += 20) {
        state.clip = {round % 5, top, width, top + 20};
        Painted out{state, features, nullptr, patches};
        KelvorDrawState whole = state;
        whole.clip.top = 0, whole.clip.bottom = height;
        source.faces(patches ? whole : state, {3, corners.size() / 3, nullptr, corners.data()}, out);
        together += out.together;
      }
      return std::pair(depth, word);
    };
    const auto alone = painted(nullptr);
    ASSERT_EQ(painted(lanes::patches[kind]), alone) << round;
    ASSERT_TRUE(!hasSixteenLanes() || painted(lanes16::patches[kind]) == alone) << round;
  }
  EXPECT_GT(together, 2000);
}

}  // namespace
