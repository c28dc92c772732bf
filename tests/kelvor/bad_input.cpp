// Whatever comes in, the rest of the call is drawn and nothing outside the viewport changes.
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <random>

#include "base/point_array.h"
#include "draw/tess_lists.h"
#include "tests/kelvor/painter.h"
#include "tests/support/seeds.h"

namespace {

TEST(BadInput, TheRestOfTheCallIsDrawn) {
  for (const bool perspective : {false, true}) {
    Painter p(16, 16);
    if (perspective) p.perspective(1, 1, 0.5f, 10);
    const float z = perspective ? -1 : 0, from = perspective ? -1 : 0, to = perspective ? 1 : 16;
    const Vec3f corners[] = {{from, from, z}, {to, from, z}, {to, to, z},     {from, to, z},
                             {NAN, 0, z},     {3e38f, 0, z}, {0, INFINITY, z}};
    const uint16_t triangles[] = {0, 1, 4, 0, 900, 2, 5, 6, 1, 0, 1, 2, 2, 3, 0, 1, 2};
    p.setColor(0, 0, 0);
    p.kelvor->setVertexArrays(7, corners);
    p.kelvor->drawIndexed(3, std::size(triangles), triangles);
    EXPECT_EQ(p.painted(), 256u);

    p.clear();
    const uint16_t lines[] = {4, 1, 0, 900, 0, 2, 3};
    p.kelvor->drawIndexedLines(0, std::size(lines), lines);
    EXPECT_GE(p.painted(), 15u);  // the diagonal
  }
}

TEST(BadInput, MissingPlanesAndViewports) {
  Painter p(16, 16);
  const auto draw = [&] {
    const Vec3f line[] = {{0, 4, 0}, {15, 4, 0}};
    p.kelvor->setVertexArrays(2, line);
    p.kelvor->drawLineStrings(0), p.kelvor->drawPoints();
  };
  p.kelvor->setRasterTarget({16, 16, nullptr, p.stencil.data(), p.word.data(), nullptr, nullptr});
  draw();
  p.kelvor->setRasterTarget({-1, 16, p.depth.data(), nullptr, p.word.data(), nullptr, nullptr});
  draw();
  p.useWords();
  for (const Rect& r :
       {Rect{0, 0, 0, 16}, {0, 0, -5, -5}, {16, 0, 8, 8}, {-9, -9, 9, 9}, {INT32_MAX, INT32_MAX, 9, 9}}) {
    p.kelvor->setViewport(r.x, r.y, r.w, r.h);
    draw();
  }
  EXPECT_EQ(p.painted(), 0u);
  p.kelvor->setViewport(0, 0, 16, 16);

  // Without stencil nothing is marked or tested.
  p.kelvor->setRasterTarget({16, 16, p.depth.data(), nullptr, p.word.data(), nullptr, nullptr});
  p.kelvor->setupStencil(2, RDGlib::Sets), draw();
  EXPECT_EQ(p.painted(), 0u);
  p.kelvor->endStencil(2), draw();
  EXPECT_EQ(p.painted(), 16u);

  p.kelvor->endFrame();  // no view: loads and draws do nothing
  p.clear(), draw();
  EXPECT_EQ(p.painted(), 0u);
}

class Fuzz {
 public:
  explicit Fuzz(uint32_t seed) : random_(seed) {
    texture_.width = texture_.storageWidth = 8, texture_.height = texture_.storageHeight = 4;
    texture_.levelCount = 4;
    for (size_t i = 0; i < 4; ++i) texture_.levels[i] = texels_;
    for (uint8_t& t : texels_) t = uint8_t(random_());
    std::fill_n(light_.colour, 3, 1.0f);
  }
  void run() {
    p_.word.assign(p_.word.size(), 7), p_.clear(7);
    p_.context.insideView = one(4);
    material_.power = value(), material_.diffuse[0] = value();
    if (one(2))
      p_.perspective(1, 1, 0.5f, 100);
    else
      p_.parallel(0, 24, 32, 0, 0, 1);
    p_.begin();
    one(2) ? p_.useWords() : p_.useFloats(one(2));
    const int x = number(12), y = number(12), w = number(20) + 1, h = number(12) + 1;
    p_.kelvor->setViewport(x, y, w, h);
    const int left = x + number(5), top = y + number(5), right = x + w - number(5), bottom = y + h - number(5);
    p_.kelvor->scissorOn(left, top, right, bottom);
    for (int i = 0; i < 6; ++i) setState();
    for (int i = 0; i < 3; ++i) load(), draw();
    (*p_.kelvor).settle();
    for (int row = 0; row < p_.height; ++row)
      for (int column = 0; column < p_.width; ++column) {
        if (column >= left && column < right && row >= top && row < bottom) continue;
        const size_t at = size_t(row) * p_.width + column;
        ASSERT_TRUE(p_.word[at] == 7 && p_.depth[at] == Painter::empty && p_.stencil[at] == 0 && p_.alpha[at] == 0 &&
                    p_.colour[3 * at] == 0)
            << column << ' ' << row;
      }
  }

 private:
  int number(int n) { return int(random_() % unsigned(n)); }
  bool one(int n) { return number(n) == 0; }
  float value() {
    switch (number(8)) {
      case 0:
        return std::bit_cast<float>(uint32_t(random_()));
      case 1:
        return float(number(40) - 8);
      default:
        return float(number(1000)) * 0.04f - 4;
    }
  }
  void setState() {
    RDKelvor& k = *p_.kelvor;
    switch (number(20)) {
      case 0:
        k.setLayer(number(515) - 257);
        break;
      case 1:
        k.look().style = uint32_t(random_());
        break;
      case 2:
        k.look().smoothing = Look::Smoothing(number(2));
        break;
      case 3:
        k.look().width = one(4) ? int(random_()) : number(40);
        break;
      case 4:
        k.pointShape = number(3);
        break;
      case 5:
        k.beginMultiplyPass();
        break;
      case 6:
        k.beginDepthOnlyPass();
        break;
      case 7:
        k.beginEqualDepthBlendPass();
        break;
      case 8:
        k.setupStencil(uint32_t(random_()) & 255, number(64));
        break;
      case 9:
        k.shadowVolumePass();
        break;
      case 10:
        k.look().blends = true;
        break;
      case 11:
        k.depthTestAlways();
        break;
      case 12:
        k.look().ownColours = !(number(2));
        break;
      case 13:
        light_.kind = LightKind(number(4));
        light_.viewPosition = vector(), light_.viewDirection = vector();
        light_.cosHalfInner = value(), light_.cosHalfOuter = value();
        light_.isAttenuated = number(2), light_.attenuationDistance = value();
        lightUp(k, one(2) ? &material_ : nullptr, &light_), k.look().alpha = value();
        break;
      case 14: {
        const float rgba[] = {value(), value(), value(), value()};
        std::copy_n(rgba, 4, k.look().colour);
        break;
      }
      case 15:
        p_.state.anchorPatterns = one(2), p_.state.edgePatternScale = value();
        break;
      default:
        texture_.bytesPerTexel = one(2) ? 1 : 4, texture_.alphaMode = uint16_t(number(2));
        useTexture(k, &texture_, number(2), {.magnifyLinear = one(2), .repeatU = one(2), .repeatV = one(2)});
    }
  }
  Vec3f vector() { return {value(), value(), value()}; }
  // Mostly in or near the view.
  Vec3f place() {
    if (one(12)) return vector();
    const float x = float(number(1200)) / 1000 - 0.1f, y = float(number(1200)) / 1000 - 0.1f,
                z = float(number(1100)) / 1000;
    return p_.state.def.perspective ? Vec3f{6 * x - 3, 6 * y - 3, 1 - 8 * z} : Vec3f{32 * x, 24 * y, -z};
  }
  void load() {
    for (int i = 0; i < 24; ++i) {
      points_[i] = place(), others_[i] = vector(), uvs_[i] = {value(), value()};
      doubles_[i] = to<double>(place()), bytes_[i] = uint8_t(i);
    }
    RDKelvor& k = *p_.kelvor;
    const size_t n = size_t(number(25));
    const Vec3f* normals = one(2) ? others_ : nullptr;
    const Vec3f* colours = one(2) ? others_ : nullptr;
    if (one(3)) k.setConstantNormal(others_);
    switch (number(6)) {
      case 0:
        k.setPlainVertices(n, points_, one(2) ? others_ : nullptr);
        break;
      case 1:
        k.loadMeshVertices(n, points_, normals, colours, one(2) ? uvs_ : nullptr);
        break;
      case 2:
        k.loadPointVertices({std::min<size_t>(n, 8), doubles_}, one(2) ? bytes_ : nullptr);
        break;
      case 3:
        k.loadLineVertices({n, uvs_}, colours);
        break;
      default:
        k.setVertexArrays(n, points_, normals, colours, one(2) ? uvs_ : nullptr);
    }
  }
  Ring ring() { return {one(2) ? place() : vector(), vector(), vector(), size_t(number(26)), value()}; }
  void fill(RingSurface& surface) {
    for (Ring& r : rings_) r = ring();
    for (bool& cap : surface.caps) cap = one(2);
    surface.unitNormals = one(2);
  }
  void draw() {
    uint16_t indices[30];
    for (uint16_t& i : indices) i = uint16_t(one(40) ? random_() : unsigned(number(24)));
    const uint32_t flags = uint32_t(random_()) & 0xFFFF;
    RDKelvor& k = *p_.kelvor;
    switch (number(9)) {
      case 0:
        k.drawPoints();
        break;
      case 1:
        k.drawLineStrings(flags);
        break;
      case 2:
        k.drawIndexedLines(flags, 30, indices);
        break;
      case 3:
        k.drawElementFaces(
            {24, points_, one(2) ? others_ : nullptr, one(2) ? others_ : nullptr, number(2) + 3, 30, indices});
        break;
      case 4: {
        ConeSet cone;
        fill(cone);
        for (Ring& ring : cone.rings) ring = this->ring();
        if (cone.rings[0].segments < cone.rings[1].segments) std::swap(cone.rings[0], cone.rings[1]);
        if (one(2)) cone.normals = rings_;
        k.drawSolid(cone);
        break;
      }
      case 5: {
        RingStack stack;
        fill(stack);
        stack.rings = {rings_, size_t(number(3))}, stack.closed = one(2);
        if (one(2)) stack.normals = rings_;
        k.drawSolid(stack);
        break;
      }
      case 6: {
        TessVertex v[6];
        for (TessVertex& t : v) t.position = place(), t.normal = vector(), t.u = value();
        TessTriangle triangle{nullptr, {&v[0], &v[1], &v[2]}};
        TessQuad quad{nullptr, {&v[2], &v[3], &v[4], &v[5]}};
        TessSegment segment{nullptr, {&v[0], &v[5]}};
        TessLists lists{&segment, &triangle, &quad, 1, 1, 1};
        numberVertices(lists);
        lists.vertexCount -= unsigned(number(2));
        k.drawMesh(flags, lists);
        break;
      }
      default:
        k.drawIndexed(number(2) + 3, 30, indices);
    }
  }

  std::mt19937 random_;
  Painter p_{number(32) + 5, 24};
  TextureRecord texture_;
  uint8_t texels_[8 * 4 * 4];
  RenderMaterial material_;
  LightRecord light_;
  Vec3f points_[24], others_[24];
  Ring rings_[3];
  Vec2f uvs_[24];
  Vec3d doubles_[24];
  uint8_t bytes_[24];
};

TEST(BadInput, Fuzz) {
  forEachSeed(3000, [](uint32_t seed) { Fuzz(seed).run(); });
}

}  // namespace
