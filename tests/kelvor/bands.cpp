// What waits and is painted on all cores looks as if painted at once, draw by draw.
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <numeric>
#include <random>
#include <vector>

#include "base/restore.h"
#include "draw/paint_mode.h"
#include "kelvor/raster/flat_rows.h"
#include "kelvor/raster/selection.h"
#include "platform/crew.h"
#include "tests/kelvor/glyphs.h"
#include "tests/kelvor/painter.h"
#include "tests/support/failing_memory.h"
#include "tests/support/one_core.h"

namespace {

// Draws of every kind, the same for each seed.
class Drawing : public Painter {
 public:
  // In the order of the draws, unless lines may wait for what comes behind them.
  explicit Drawing(unsigned seed, bool settles, bool linesWait = false)
      : Painter(300, 260), random_(seed), settles_(settles) {
    context.overlayLevel = !linesWait;
    light_.kind = LightKind::Directional, light_.viewDirection = {0.3f, 0, -0.9f}, std::fill_n(light_.colour, 3, 1.0f);
    lamp_.kind = LightKind::Point, lamp_.viewPosition = {100, 100, 50}, std::fill_n(lamp_.colour, 3, 0.6f);
    light_.next = &lamp_;
    context.placement.normalMatrix = context.placement.rotation;
    if (seed % 3 == 1) useFloats(seed % 2);
    if (seed % 4 == 2) perspective(1, 0.8f, 0.1f, 100);
    points_.reserve(4096), normals_.reserve(4096), colours_.reserve(4096), uvs_.reserve(4096), indices_.reserve(4096);
    glyphs_.reserve(64), frames_.reserve(64);
    defineTexture();
  }
  // The same frame each time: its texture stays.
  void frame(unsigned seed, int steps) {
    clear(), random_.seed(seed), keepsTexture_ = true;
    k_.scissorOff();
    draw(steps), finish();
  }
  void draw(int steps) {
    for (; steps > 0; --steps) {
      change();
      one(3) ? lines() : one(4) ? points() : one(30) ? clearPart() : one(4) ? glyphs() : one(4) ? solid() : faces();
      if (settles_) k_.settle();
    }
  }
  void finish() { k_.settle(); }
  void note(kelvor::Tiles& tiles) {
    k_.setRasterTarget({width, height, depth.data(), stencil.data(), word.data(), nullptr, nullptr}, &tiles);
  }
  // Clears what waits for it there.
  void complete(kelvor::Tiles& tiles, const kelvor::ClipRect& area, bool onlyColours = false) {
    const auto clear = [&](const kelvor::Clearing& part) {
      kelvor::clear({width, height, depth.data(), stencil.data(), word.data()}, part, 0, height);
    };
    tiles.complete(area, clear, onlyColours);
  }
  // Depths may stay unwritten until they are needed.
  void leaveDepths() {
    k_.setRasterTarget({width, height, depth.data(), stencil.data(), word.data(), nullptr, nullptr, 0, 0, &flat_});
  }
  // Over a background of another colour, or as if nothing had been drawn so far.
  void drawOnAnotherGround(bool recoloured) {
    constexpr uint32_t own = 0xFF204060, other = 0xFFA0B0C0;
    using kelvor::Ground;
    depthAside_.resize(depth.size());
    kelvor::Clearing change{.area = {10, 0, 290, 255}, .depth = !recoloured, .emptyDepth = empty, .word = other};
    change.oldWord = own, change.depthAside = depthAside_.data();
    change.ground = recoloured ? Ground::Recoloured : Ground::SetAside;
    k_.changeGround(change);
    for (int i = 0; i < 3; ++i) k_.look().blends = true, lines();
    change.word = own, change.oldWord = other, change.depth = false;
    if (!recoloured) change.ground = Ground::BroughtBack;
    k_.changeGroundBack(change);
  }
  // A picture over cleared ground, which it hides wholly or nearly so.
  void picture() {
    clearPlanes(0xFF000000 | uint32_t(random_()));
    if (settles_) k_.settle();
    k_.scissorOff(), k_.look().blends = false, lightUp(k_, nullptr, nullptr),
                     useTexture(k_, texture_.get(), 0, sampling_);
    const auto side = [this](float at) { return one(3) ? at + value(-2, 2) : at; };
    const float left = side(0), right = side(300), top = side(0), bottom = side(260), z = value(-1.1f, 0.1f);
    points_ = {{left, top, z}, {right, top, z}, {right, bottom, z}, {left, bottom, one(4) ? value(-1, 0) : z}};
    uvs_ = {{0, 0}, {1, 0}, {1, 1}, {0, 1}}, indices_ = {0, 1, 2, 3};
    k_.setVertexArrays(4, points_.data(), nullptr, nullptr, uvs_.data());
    k_.drawIndexed(4, 4, indices_.data());
  }
  // What a clip leaves in the stencil.
  void mark() {
    k_.scissorOff(), k_.setupStencil(StencilBit::Marked, RDGlib::Sets | RDGlib::Within | RDGlib::Paints);
    faces();
    k_.endStencil(StencilBit::Marked), k_.removeStencilBits(StencilBit::Marked);
  }
  // The whole picture, or all planes of a part.
  void clearPlanes(uint32_t paper, const kelvor::ClipRect& area = {0, 0, 300, 260}) {
    k_.clear({area, true, true, true, empty, paper});
  }
  void clearDepths() { k_.clear({{0, 0, 300, 260}, true, true, false, empty}); }

 private:
  float value(float from, float to) { return std::uniform_real_distribution<float>(from, to)(random_); }
  bool one(unsigned n) { return random_() % n == 0; }

  // Draws that still wait were given the old one.
  void defineTexture() {
    if (!texture_ || one(3)) texture_ = std::make_unique<TextureRecord>();
    uint8_t texels[8 * 8 * 4];
    for (uint8_t& t : texels) t = uint8_t(random_());
    TextureRecord::Source source;
    source.width = source.height = source.storageWidth = source.storageHeight = 8;
    source.format = one(2) ? 4 : 0, source.texels = texels, source.makeLevels = one(2);
    ASSERT_TRUE(texture_->load(source));
    texture_->alphaMode = one(2), sampling_.repeatU = one(2), sampling_.magnifyLinear = one(2);
  }
  void change() {
    setColours();
    one(2) ? k_.look().blends = true : k_.look().blends = false;
    k_.look().smoothing = Look::Smoothing(one(3));
    k_.look().style = one(3) ? uint32_t(random_()) : 0;
    k_.look().width = one(2) ? 1 : 2 + int(random_() % 9);
    one(4) ? k_.depthTestAlways() : k_.depthTestNormal();
    if (one(10) && !keepsTexture_) defineTexture();
    if (one(8)) k_.scissorOn(int(random_() % 90), int(random_() % 90), 200, 180);
    if (one(6)) k_.scissorOff();
    material_.diffuse[0] = value(0, 1);
    lightUp(k_, one(2) ? &material_ : nullptr, one(2) ? &light_ : nullptr);
    useTexture(k_, one(3) ? texture_.get() : nullptr, 0, sampling_);
  }
  void setColours() {
    const float rgba[] = {value(0, 1), value(0, 1), value(0, 1), one(2) ? 1 : value(0, 1)};
    std::copy_n(rgba, 4, k_.look().colour);
  }
  // Corners of small figures anywhere.
  void load(size_t figures, size_t corners, float size) {
    points_.clear(), normals_.clear(), colours_.clear(), uvs_.clear();
    const bool deep = state.def.perspective;
    for (size_t i = 0; i < figures; ++i) {
      const Vec3f at = deep ? Vec3f{value(-2, 2), value(-2, 2), value(-4, 0.3f)}
                            : Vec3f{value(-20, 320), value(-20, 280), value(-1, 0)};
      const float s = deep ? size / 100 : size,
                  rise = deep || corners != 3 ? 0.1f : 3;  // most triangles reach beyond the view
      for (size_t k = 0; k < corners; ++k) {
        points_.push_back(at + Vec3f{value(-s, s), value(-s, s), value(-rise, rise)});
        normals_.push_back({value(-1, 1), value(-1, 1), 1}), uvs_.push_back({value(0, 2), value(0, 2)});
        colours_.push_back({value(0, 1), value(0, 1), value(0, 1)});
      }
    }
    k_.setVertexArrays(points_.size(), points_.data(), one(2) ? normals_.data() : nullptr,
                       one(3) ? colours_.data() : nullptr, one(2) ? uvs_.data() : nullptr);
  }
  void faces() {
    const size_t n = one(2) ? 3 : 4, count = one(3) ? 129 + random_() % 500 : 1 + random_() % 20;
    load(count, n, count > 100 ? 12 : 80);
    indices_.clear();
    for (size_t i = 0; i < points_.size(); ++i) indices_.push_back(uint16_t(i));
    if (one(2))  // as elements have them
      return k_.drawElementFaces({points_.size(), points_.data(), one(3) ? nullptr : normals_.data(), normals_.data(),
                                  int(n), indices_.size(), indices_.data()});
    for (int again = one(4) ? 2 : 1; again > 0; --again) k_.drawIndexed(int(n), indices_.size(), indices_.data());
  }
  void solid() {
    const bool deep = state.def.perspective;
    const float s = deep ? 0.2f : 20;
    const size_t count = 2 + random_() % 4;
    Ring rings[5], normals[5];
    for (size_t i = 0; i < count; ++i) {
      Ring& r = rings[i];
      r = {
          deep ? Vec3f{value(-2, 2), value(-2, 2), value(-4, 0.3f)} : Vec3f{value(0, 300), value(0, 260), value(-1, 0)},
          {value(-s, s), value(-s, s), 0.1f},
          {value(-s, s), value(-s, s), 0},
          random_() % 30};
      normals[i] = {{0, 0, 0.2f}, r.a, r.b, r.segments};
    }
    RingStack stack;
    ConeSet cone;
    for (RingSurface* surface : {static_cast<RingSurface*>(&stack), static_cast<RingSurface*>(&cone)})
      surface->caps[0] = one(2), surface->caps[1] = one(2), surface->unitNormals = one(2);
    if (one(2)) {
      stack.rings = {rings, count}, stack.normals = one(4) ? nullptr : normals;
      return k_.drawSolid(stack);
    }
    cone.rings[0] = rings[0], cone.rings[1] = rings[1], cone.normals = one(4) ? nullptr : normals;
    cone.rings[1].segments = std::min(rings[0].segments, rings[1].segments);
    k_.drawSolid(cone);
  }
  void lines() {
    if (one(3)) {  // a string or an outline, often across the rows where threads meet
      load(1, 4 + random_() % 20, 15);
      const bool closed = one(2);
      if (closed) points_.back() = points_.front();
      return k_.drawLineStrings(closed ? uint32_t(LineFlag::Outline) : 0);
    }
    load(one(2) ? 1 : 2 + random_() % 100, 2, 60);
    k_.drawLineStrings(one(2) ? 0u : uint32_t(LineFlag::Segments));
  }
  void points() {
    k_.look().width = one(3) ? 1 : one(20) ? 300 : 2 + int(random_() % 40);
    load(1 + random_() % 50, 1, 1);
    k_.drawPoints();
  }
  // The same small ones again and again, and large ones.
  void glyphs() {
    static const Loop shapes[] = {Loop({{0, 0}, {1, 0.2f}, {0.4f, 0.5f}, {0.6f, 1}}),
                                  Loop({{0, 0}, {0.2f, 0}, {0.1f, 1}})};
    const bool large = one(8), own = one(2);
    const size_t n = 1 + random_() % 20;
    load(n, 1, 1);
    const float size = (state.def.perspective ? 0.01f : 1) * (large ? value(50, 300) : float(5 + random_() % 3));
    const float turn = one(2) ? 0 : value(-3, 3);
    glyphs_.clear(), frames_.clear();
    for (size_t i = 0; i < n; ++i) glyphs_.push_back(&shapes[random_() % 2]);
    for (size_t i = 0; i < 2 * n; ++i) {
      const float angle = turn + (i < n ? 0.0f : 1.5f);
      frames_.push_back({size * std::cos(angle), size * std::sin(angle), 0});
    }
    const size_t frames = own ? n : 1;
    k_.drawGlyphs({glyphs_, {points_.data(), n}, {frames_.data(), frames}, {frames_.data() + n, frames}});
  }
  void clearPart() {
    kelvor::Clearing c;
    c.area = {10, 20, 200, 150}, c.depth = true, c.colour = one(2), c.emptyDepth = empty, c.word = 0xFF102030;
    k_.clear(c);
  }

  std::mt19937 random_;
  bool settles_, keepsTexture_ = false;
  RDKelvor& k_ = *kelvor;
  LightRecord light_, lamp_;
  RenderMaterial material_;
  std::unique_ptr<TextureRecord> texture_;
  TextureSampling sampling_;
  std::vector<Vec3f> points_, normals_, colours_;
  std::vector<Vec2f> uvs_;
  std::vector<uint16_t> indices_;
  std::vector<const GlyphShape*> glyphs_;
  std::vector<Vec3f> frames_;
  std::vector<float> depthAside_;
  kelvor::FlatRows flat_{300, 260};
};

TEST(Bands, TheSamePicture) {
  std::vector<unsigned> seeds(16);
  std::iota(seeds.begin(), seeds.end(), 0u);
  seeds.push_back(21);  // a texture changes while characters wait
  seeds.push_back(73);  // lit elements show through, over lines that wait
  for (const unsigned seed : seeds) {
    const bool linesWait = seed >= 8;
    Drawing together(seed, false, linesWait), apart(seed, !linesWait, linesWait);
    together.draw(300), apart.draw(300);
    std::unique_ptr<Drawing> alone;
    {
      const OneCore scope;
      alone = std::make_unique<Drawing>(seed, false, linesWait);
    }
    alone->draw(300);
    for (Drawing* d : {&together, &apart, alone.get()}) d->finish();
    EXPECT_GT(alone->painted(), 10000u) << seed;
    for (const Drawing* other : {&together, &apart}) {
      EXPECT_TRUE(other->word == alone->word) << seed;
      EXPECT_TRUE(other->depth == alone->depth) << seed;
      EXPECT_TRUE(other->colour == alone->colour) << seed;
      EXPECT_TRUE(other->alpha == alone->alpha) << seed;
    }
  }
}

// On any number of cores: where others make the faces of an element, its normal is never loaded.
TEST(Bands, TheNormalOfAnElementIsNotThatOfTheNextDraw) {
  const Vec3f up{0, 0, 1}, corners[] = {{5, 5, -0.5f}, {60, 5, -0.5f}, {5, 40, -0.5f}};
  const uint16_t indices[] = {0, 1, 2};
  LightRecord light;
  light.kind = LightKind::Directional, light.viewDirection = {0, 0, -1}, std::fill_n(light.colour, 3, 0.5f);
  RenderMaterial material;
  std::fill_n(material.diffuse, 3, 0.8f);
  const auto paint = [&](bool afterAnElement) {
    Painter p;
    p.context.placement.normalMatrix = p.context.placement.rotation;
    lightUp(*p.kelvor, &material, &light);
    if (afterAnElement) p.kelvor->drawElementFaces({3, corners, nullptr, &up, 3, 3, indices});
    p.clear();
    p.kelvor->setVertexArrays(3, corners);
    p.kelvor->drawIndexed(3, 3, indices);
    return p.at(10, 10);
  };
  const uint32_t unlit = paint(false);
  EXPECT_EQ(unlit, 0xFFCCCCCCu);
  EXPECT_EQ(paint(true), unlit);
  const OneCore scope;
  EXPECT_EQ(paint(true), unlit);
}

// They make faces in rooms that grow with the largest mesh so far.
TEST(Bands, RoomsOfThreadsGrowWhenNobodyIsAtWork) {
  struct Job final : Crew::Job {
    std::atomic<int> done = 0;
    void run(int) override { usleep(1000), ++done; }
  } job;
  job.count = 1000;
  Crew& crew = Crew::ofProcess();
  if (!crew.present()) GTEST_SKIP() << "one core";
  Painter p;
  LightRecord light;
  RenderMaterial material;
  RDKelvor& kelvor = *p.kelvor;
  lightUp(kelvor, &material, &light);
  const Vec3f up{0, 0, 1};
  const std::vector<Vec3f> corners(3000);
  const std::vector<uint16_t> indices(3000);
  const auto draw = [&](size_t n) { kelvor.drawElementFaces({n, corners.data(), nullptr, &up, 3, n, indices.data()}); };
  draw(30);
  crew.start(job);
  draw(3000);
  EXPECT_EQ(job.done, 1000);
  crew.finish();
}

TEST(Bands, NothingShinesThroughAPicture) {
  int unwritten = 0;
  for (unsigned seed = 0; seed < 40; ++seed) {
    Drawing together(seed, false), apart(seed, true);
    std::unique_ptr<Drawing> alone;
    {
      const OneCore scope;
      alone = std::make_unique<Drawing>(seed, false);
    }
    if (seed % 3 != 1) together.leaveDepths(), alone->leaveDepths();
    for (int i = 0; i < 6; ++i) {
      for (Drawing* d : {&together, alone.get(), &apart}) d->draw(3), d->picture();
      if (i % 2) settle(), unwritten += alone->depth != apart.depth;
      for (Drawing* d : {&together, alone.get(), &apart}) {
        d->draw(i / 2);
        if (i % 3) d->finish();
      }
      if (i % 3 == 0) continue;
      ASSERT_TRUE(together.word == apart.word && together.depth == apart.depth) << seed << " " << i;
      ASSERT_TRUE(alone->word == apart.word && alone->depth == apart.depth) << seed << " " << i;
    }
  }
  EXPECT_TRUE(unwritten || !kelvor::hasEightLanes()) << unwritten;
}

// Most of them change nothing any more, in one colour and depth, and need not be painted. Some lie higher, or all are
// steep; glass leaves the depths as they are.
TEST(Bands, ThousandsOfFacesOnEachOther) {
  struct Case {
    bool lines, steep, glass;
  };
  for (const float alpha : {1.0f, 0.4f, 0.02f})
    for (const auto& [lines, steep, glass] : {Case{false, false, false},
                                              {true, false, false},
                                              {false, true, false},
                                              {false, true, true},
                                              {true, true, true}}) {
      const auto paint = [&](bool settles) {
        auto p = std::make_unique<Painter>(300, 100);
        RDKelvor& k = *p->kelvor;
        std::mt19937 random(7);
        const auto place = [&](float z) { return Vec3f{float(random() % 400) - 50, float(random() % 140) - 20, z}; };
        if (alpha < 1) k.look().blends = true;
        k.look().width = 120;
        p->setColor(0.9f, 0.3f, 0.6f, alpha);
        const uint16_t indices[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
        for (int i = 0; i < 1500; ++i) {
          Vec3f points[12];
          for (Vec3f& c : points) c = place(steep ? -0.01f * float(random() % 150) : i % 400 == 399 ? -0.4f : -0.5f);
          k.depthWriteFlag = !glass || i < 700;
          if (steep && i == 1100) k.clear({50, 10, 100, 60}, RDGlib::Depth, nullptr);
          if (i % 500 == 450) points[1].z = -0.2f;
          k.setVertexArrays(12, points);
          lines ? k.drawLineStrings(uint32_t(LineFlag::Segments)) : k.drawIndexed(3, 12, indices);
          if (settles) k.settle();
        }
        k.settle();
        return p;
      };
      const auto together = paint(false), apart = paint(true);
      EXPECT_TRUE(together->word == apart->word && together->depth == apart->depth) << alpha << lines << steep << glass;
    }
}

TEST(Bands, TwoViewsByTurns) {
  Drawing a(5, false), b(6, false), alone(5, true);
  alone.draw(40);
  for (int i = 0; i < 40; ++i) a.draw(1), b.draw(1);
  a.finish(), alone.finish();
  EXPECT_TRUE(a.word == alone.word);
}

// A paint that is stopped ends its frame early. What it had drawn stays, and the next one goes on from there.
TEST(Bands, StopsInTheMiddle) {
  Drawing stopped(7, false), whole(7, true);
  for (int i = 0; i < 10; ++i) {
    stopped.draw(17), whole.draw(17);
    stopped.kelvor->endFrame(), whole.kelvor->endFrame();
    EXPECT_TRUE(stopped.word == whole.word && stopped.depth == whole.depth) << i;
    stopped.begin(), whole.begin();
  }
}

// Whatever is drawn, only what changed is cleared and shown, and nothing old stays. Of a large picture each tile is
// cleared when somebody needs it.
TEST(Tiles, ALightFrameLeavesMostOfThePictureAlone) {
  size_t copied = 0, shown = 0;
  for (unsigned seed = 0; seed < 60; ++seed) {
    if (seed % 3 == 1) continue;  // painted in floats
    Drawing noted(seed, false), plain(seed, false);
    const bool large = seed % 2;
    kelvor::Tiles tiles(300, 260, large ? 0 : kelvor::Tiles::large);
    noted.note(tiles);
    std::vector<uint32_t> window(plain.word.size());
    const auto show = [&](const kelvor::ClipRect& area) {
      noted.complete(tiles, area, true);
      tiles.forEachNew(area, [&](const kelvor::ClipRect& part) {
        for (int y = part.top; y < part.bottom; ++y)
          std::copy_n(&noted.word[size_t(y * 300 + part.left)], part.right - part.left,
                      &window[size_t(y * 300 + part.left)]);
        if (!large) copied += size_t(part.right - part.left) * size_t(part.bottom - part.top);
      });
      tiles.show(area);
    };
    for (unsigned frame = 0; frame < 20; ++frame) {
      for (Drawing* d : {&noted, &plain}) {
        d->clearPlanes(frame < 10 ? 0xFF204060 : 0xFF000000);
        if (large && frame % 5 == 2) d->clearDepths();
        if (frame % 7 == 3) d->clearPlanes(frame % 2 ? 0xFF204060 : 0xFFFFFFFF, {20, 30, 250, 200});
        d->draw(frame % 4 == 0);
        if (frame % 8 == 4) d->drawOnAnotherGround(seed % 2);
        if (frame == 14) d->mark();
        d->finish();
      }
      if (large && frame % 3 == 1) continue;
      noted.complete(tiles, tiles.all(), frame % 3);
      ASSERT_TRUE(noted.word == plain.word) << seed << " " << frame;
      if (large && frame % 3) continue;
      ASSERT_TRUE(noted.depth == plain.depth && noted.stencil == plain.stencil) << seed << " " << frame;
      if (frame % 4 == 1) show({30, 70, 220, 260});
      if (frame % 4 == 1) continue;
      show({0, 0, 300, 260}), shown += large ? 0 : window.size();
      ASSERT_TRUE(window == plain.word) << seed << " " << frame;
    }
  }
  EXPECT_LT(copied, shown * 3 / 4);
}

TEST(Tiles, OnlyTheBackgroundChanges) {
  Painter p(40, 2, 0x204060);
  p.word[3] = 0x00FF00;                      // lies over everything, without depth
  p.word[39] = 0xFF204060, p.depth[20] = 0;  // another alpha; something drawn
  const std::vector<uint32_t> before = p.word;
  kelvor::Clearing change{.area = {0, 0, 40, 1}, .emptyDepth = Painter::empty, .word = 0x808080};
  change.ground = kelvor::Ground::Recoloured, change.oldWord = 0x204060;
  p.kelvor->changeGround(change);
  for (int x = 0; x < 40; ++x) {
    EXPECT_EQ(p.at(x, 0), x == 3 || x == 20 ? before[size_t(x)] : 0x808080) << x;
    EXPECT_EQ(p.at(x, 1), 0x204060u);
  }
}

TEST(Bands, ASteadyFrameTakesNoMemory) {
  Drawing drawing(3, false);
  drawing.frame(1, 200);
  const auto picture = drawing.word;
  // Threads begin when they are free: it differs from frame to frame what waits together.
  int frames = 0, taken = 1;
  for (; taken && frames < 20; ++frames) {
    const int before = allocations;
    drawing.frame(1, 200);
    taken = allocations - before;
  }
  EXPECT_EQ(taken, 0);
  EXPECT_TRUE(drawing.word == picture);
}

// Draws without memory are left out or painted at once; the next frame is whole.
TEST(Bands, OutOfMemory) {
  Drawing whole(3, false);
  whole.frame(1, 100);
  for (int most = 0; most < 60; most += 1 + most / 8) {
    Drawing drawing(3, false);
    {
      allocationsLeft = most;
      const AtExit again([] { allocationsLeft = INT_MAX; });
      drawing.frame(1, 100);
    }
    drawing.frame(1, 100);
    EXPECT_TRUE(drawing.word == whole.word && drawing.depth == whole.depth) << most;
  }
}

// Whichever thread has none for them.
TEST(Bands, LinesThatWaitAreLeftOutWithoutMemory) {
  Crew::ofProcess().present();
  std::vector<Vec3f> ends;
  for (int i = 0; i < 3000; ++i) ends.push_back({float(i % 60), float(i / 70), -0.5f});
  bool enough = false;
  for (int most = 0; !enough; ++most) {
    Painter p;
    p.state.edge.width = 1, p.begin(), p.setColor(0, 0, 0);
    p.kelvor->setVertexArrays(ends.size(), ends.data(), nullptr, nullptr, nullptr);
    p.kelvor->drawLineStrings(uint32_t(LineFlag::Segments));
    allocationsLeft = most;
    p.kelvor->endFrame();
    enough = allocationsLeft >= 0;
    allocationsLeft = INT_MAX;
    EXPECT_EQ(p.painted() > 0, enough) << most;
  }
}

}  // namespace
