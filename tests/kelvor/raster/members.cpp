// Every routine of every table paints what one plain painter paints, bit for bit.
#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <random>
#include <string>
#include <vector>

#include "kelvor/raster/selection.h"
#include "resources/texture.h"
#include "tests/kelvor/raster/reference.h"

namespace {

using namespace kelvor;

struct Planes {
  std::vector<float> depth, colour, alpha;
  std::vector<uint8_t> stencil;
  std::vector<uint32_t> word;
  bool operator==(const Planes&) const = default;
  void aim(RasterTarget& t) {
    t.depth = depth.data(), t.stencil = stencil.data();
    if (t.word) t.word = word.data();
    if (t.colour) t.colour = colour.data();
    if (t.alpha) t.alpha = alpha.data();
  }
};

class Members : public testing::Test {
 protected:
  static constexpr int width = 80, height = 17;

  Members() {
    texture_.width = texture_.height = texture_.storageWidth = texture_.storageHeight = 8;
    for (size_t i = 0, at = 0; i < 4; at += 4 * 64 >> 2 * i++) texture_.levels[i] = texels_ + at;
    for (uint8_t& t : texels_) t = uint8_t(random_());
  }
  float value(float from, float to) { return std::uniform_real_distribution<float>(from, to)(random_); }
  bool one(unsigned n) { return random_() % n == 0; }
  Rgba colour(float most) { return {value(0, most), value(0, most), value(0, most), value(0, most)}; }

  // Planes and a state as the features ask, with anything in them.
  void fill(const Features& f) {
    const size_t n = size_t(width) * height;
    before_ = {std::vector<float>(n), std::vector<float>(3 * n), std::vector<float>(n), std::vector<uint8_t>(n),
               std::vector<uint32_t>(n)};
    for (float& d : before_.depth) d = one(3) ? value(0, 1) : -257;
    for (float& c : before_.colour) c = value(0, 1);
    for (float& a : before_.alpha) a = value(0, 1);
    for (uint8_t& s : before_.stencil) s = uint8_t(random_() % 4);
    for (uint32_t& w : before_.word) w = uint32_t(random_());

    KelvorDrawState& s = state_ = {};
    s.multiplyPass = one(3);
    static uint32_t word;
    static float plane;
    s.target = {width, height, &plane, nullptr, nullptr, nullptr, nullptr};
    if (f.target == Target::Word) s.target.word = &word;
    if (f.target == Target::Float) s.target.colour = &plane, s.target.alpha = one(2) ? nullptr : &plane;
    s.view = {0, 0, width, height};
    s.clip = {int(random_() % 5), int(random_() % 5), width - int(random_() % 5), height - int(random_() % 5)};
    s.centreX = s.halfWidth = width / 2.0f, s.centreY = s.halfHeight = height / 2.0f;
    s.depthScale = 0.25f, s.farthest = value(0, 0.1f);
    s.depthOffset = value(0, 0.1f), s.depthTestOffset = one(4) ? 258 : s.depthOffset;
    s.testMask = uint8_t(random_() % 4), s.testRef = uint8_t(random_() & s.testMask);
    s.passClear = 3, s.passSet = uint8_t(random_() % 4), s.failClear = 1, s.failSet = uint8_t(random_() % 2);
    s.packedColour = uint32_t(random_());
    const float unit = f.target == Target::Word ? 255 : 1;
    s.sourceTerms = colour(unit), s.destFactors = colour(1), s.colourFactors = colour(0.2f);
    s.sourceFactor = value(0, 1), s.destFactor = value(0, 1), s.sourceScale = value(0, unit);
    s.weight = value(0.9f, 1), s.alphaWeight = value(0, 0.9f);
    if (one(2)) s.colourFactors = {}, s.weight = s.alphaWeight = 1;  // as most lines are drawn
    s.alphaTestRef = one(2) ? 0.3f : -std::numeric_limits<float>::infinity();
    s.subpixelScale = 64, s.ramp = ramp_, s.texture = &sampled_;
    s.rise = Rise(random_() % 3), s.leastDeep = value(0, 1);
    for (int i = 0; i < 256; ++i) {
      const bool late = s.rise == Rise::Late;
      const float root = std::sqrt(float(late ? 255 - i : i) * rampUnit);
      ramp_[i] = s.rise == Rise::Table ? float(i) / 255 : late ? 1 - root : root;
    }
    for (int i = 0; i < patternSteps; ++i) steps_[i] = i < 8 ? 0 : i >= 24 ? 1 : one(3) ? 0 : value(0, 1);
    s.pattern = one(4) ? 0 : uint32_t(random_()), s.patternSteps = steps_;
    s.smoothed = one(2), s.lineWidth = value(1, 9);
    texture_.bytesPerTexel = one(2) ? 1 : 4, s.textureAlpha = one(2), texture_.levelCount = one(3) ? 1 : 4;
    sampled_ = SampledTexture(texture_,
                              {.magnifyLinear = !one(4), .repeatU = one(2), .repeatV = one(2), .fewSamples = !one(2)});
  }
  Corner corner(float x, float y, float z) {
    Corner c{x, y, z, {value(-2, 2), value(-2, 2), 1}, {}, {}};
    for (int i = 0; i < 3; ++i) c.diffuse[i] = value(0, 1.5f), c.specular[i] = value(0, 0.5f);
    return c;
  }
  Corner corner() {
    const float z = one(6) ? value(-5, 5) : value(-0.1f, 1.1f);
    return corner(value(-9, width + 9), value(-9, height + 9), z);
  }

  // Runs both painters over the same planes; true when something changed, and alike.
  template <class Routine, class Plain>
  bool agree(Routine routine, Plain plain) {
    Planes a = before_, b = before_;
    a.aim(state_.target), routine();
    b.aim(state_.target), plain();
    EXPECT_TRUE(a.depth == b.depth);
    EXPECT_TRUE(a.stencil == b.stencil);
    EXPECT_TRUE(a.word == b.word);
    EXPECT_TRUE(a.colour == b.colour);
    EXPECT_TRUE(a.alpha == b.alpha);
    return !(a == before_);
  }
  // Calls draw(routine, features) until each routine of a table has painted a few times.
  template <class Table, class Draw>
  void all(const Table& table, size_t routines, Draw draw) {
    size_t found = 0;
    for (size_t i = 0; i < kinds && !HasFailure(); ++i) {
      if (table[i] == table[number({})]) continue;
      ++found;
      const Features f = features(i);
      SCOPED_TRACE(testing::Message() << "target " << int(f.target) << " stencil " << int(f.stencil) << " texel "
                                      << int(f.texel) << " colour " << int(f.colour) << " blend " << f.blend
                                      << " depth " << f.depthWrite << " soft " << f.soft);
      int painted = 0;
      for (int round = 0; round < 400 && painted < 12 && !HasFailure(); ++round) fill(f), painted += draw(table[i], f);
      EXPECT_GE(painted, 12);
    }
    EXPECT_EQ(found, routines);
  }
  template <class Plane>
  bool face(Road road, Fill routine, const Features& f) {
    Corner c[4] = {corner(), corner(), corner(), corner()};
    const int n = one(2) ? 3 : 4;
    if (one(4))
      for (Corner& p : c) std::copy_n(c[0].diffuse, 3, p.diffuse), std::copy_n(c[0].specular, 3, p.specular);
    if (one(8)) c[0].x = value(0, 3e-8f), c[1].x = c[2].x = value(0, 3e-8f);
    if (one(4)) {  // what is there hides nearly all of it
      const float nearest = std::max({c[0].z, c[1].z, c[2].z});
      std::fill(before_.depth.begin(), before_.depth.end(), nearest + state_.depthTestOffset - value(0, 2e-6f));
    }
    Shape shape = kelvor::face(c, n, state_.clip);
    if (f.texel == Texel::Image)
      shape.footprint = footprintOf(state_, c, n, road == Road::Screen ? CornerKind::Parallel : CornerKind::Projected);
    return same<Plane>(road, routine, f, shape);
  }
  // Also with the routines that this processor gets, which take several pixels at once.
  template <class Plane>
  bool same(Road road, Fill routine, const Features& f, const Shape& shape) {
    const auto agrees = [&](Fill way) {
      return agree([&] { way(state_, shape); }, [&] { Reference{state_, f}.face<Plane>(shape); });
    };
    bool painted = agrees(routine);
    for (const Lanes lanes : {Lanes::Eight, Lanes::Narrow, Lanes::Most})
      painted &= agrees(faceFill(road, f, state_.target, lanes));
    return painted;
  }

  std::mt19937 random_{5};
  float ramp_[256], steps_[patternSteps];
  uint8_t texels_[4 * (64 + 16 + 4 + 1)];
  TextureRecord texture_;
  SampledTexture sampled_;
  KelvorDrawState state_;
  Planes before_;
};

TEST_F(Members, FacesAndWideLinesOnTheScreen) {
  all(screenFaces, 118, [this](Fill routine, const Features& f) { return face<Screen>(Road::Screen, routine, f); });
}
TEST_F(Members, FacesInPerspective) {
  all(perspectiveFaces, 79,
      [this](Fill routine, const Features& f) { return face<Perspective>(Road::Perspective, routine, f); });
}
TEST_F(Members, FacesNearTheEye) {
  all(clippedFaces, 79, [this](Fill routine, const Features& f) {
    Corner c[3];
    for (Corner& p : c) p = corner(value(-3, 3), value(-3, 3), value(-1, 3));
    Shape shape = clippedTriangle(c[0], c[1], c[2], turning(c[0], c[1], c[2]) > 0, state_);
    if (f.texel != Texel::None) shape.footprint = footprintOf(state_, c, 3, CornerKind::Undivided);
    return same<Clipped>(Road::Clipped, routine, f, shape);
  });
}
TEST_F(Members, Lines) {
  for (const bool smoothed : {false, true})
    all(smoothed ? smoothedLines : steppedLines, 40, [&](DrawLine routine, const Features& f) {
      Corner a = corner(), b = corner();
      state_.smoothed = smoothed, state_.useScaledPattern = one(3);
      LinePattern pattern;
      pattern.init(one(2) ? 0 : uint32_t(random_()), state_.useScaledPattern ? 3 : 1);
      pattern.skip(int(random_() % 96));
      if (one(2)) pattern.setJoint({value(-0.5f, 0.5f), {value(-1, 1), value(-1, 1)}});
      KelvorDrawState whole = state_;
      whole.clip = state_.view;
      Corner start = a, end = b;
      const Steps all = plan(start, end, whole, true, pattern), steps = plan(a, b, state_, true, pattern);
      const auto plain = [&] { Reference{state_, f}.line(a, b, all); };
      const DrawLine fastest = smoothed ? linePairs(f) : lineStep(f);
      return agree([&] { routine(state_, a, b, steps); }, plain) && agree([&] { fastest(state_, a, b, steps); }, plain);
    });
}
TEST_F(Members, StripsPaintWhatTheirSegmentsPaint) {
  int found = 0;
  for (size_t i = 0; i < kinds && hasEightLanes(); ++i) {
    const Features f = features(i), sharp{f.target, f.stencil, f.texel, f.colour, f.blend, f.depthWrite, false};
    const DrawStrip strip = lineStrip(f, {.width = width});
    const Routines<DrawLine>& lines = f.soft ? smoothedLines : steppedLines;
    if (!strip || lines[i] == lines[number({})]) continue;
    ++found;
    for (int round = 0; round < 100 && !HasFailure(); ++round) {
      fill(f);
      state_.smoothed = f.soft;
      std::vector<Vec3f> places;
      for (int k = 0; k < 12; ++k) {
        const Vec3f p{value(-9, width + 9), value(-9, height + 9), value(-0.1f, 1.1f)};
        const float step = one(4) ? 0 : 2;
        places.push_back(k && !one(5) ? places.back() + Vec3f{value(-step, step), value(-step, step), 0} : p);
      }
      const LineJoint start = one(2) ? LineJoint() : LineJoint{value(-0.5f, 0.5f), {1, 1}};
      agree([&] { strip(state_, places, start); },
            [&] {
              LinePattern solid;
              solid.setJoint(start);
              for (size_t k = 1; k < places.size(); ++k) {
                Corner a{places[k - 1].x, places[k - 1].y, places[k - 1].z, {}, {}, {}};
                Corner b{places[k].x, places[k].y, places[k].z, {}, {}, {}};
                if (!f.soft && !f.blend) solid.restart();  // opaque pixels may come twice
                const Steps steps = plan(a, b, state_, true, solid);
                solid.pass({a.x, a.y}, {b.x, b.y}, f.soft);
                if (steps.begin < steps.end)
                  (steps.smooth ? smoothedLines[i] : steppedLines[number(sharp)])(state_, a, b, steps);
              }
            });
    }
  }
  EXPECT_EQ(found, hasEightLanes() ? 6 : 0);
}
TEST_F(Members, PiecesOfWideLinesPaintWhatTheyPaintAlone) {
  int found = 0;
  for (size_t i = 0; i < kinds; ++i) {
    const Features f = features(i);
    if (!linePieces(f, {.width = width})) continue;
    ++found;
    for (int round = 0; round < 200 && !HasFailure(); ++round) {
      fill(f);
      const float size = one(2) ? 3 : 30;
      LinePieces pieces;
      std::vector<std::pair<Shape, ClipRect>> alone;
      for (size_t k = 0, n = 1 + random_() % LinePieces::most; k < n; ++k) {
        const Vec3f a{value(-9, width + 9), value(-9, height + 9), value(-0.1f, 1.1f)};
        const Vec3f along{value(-size, size), value(-size, size), one(2) ? 0 : value(-0.5f, 0.5f)};
        const Vec3f across{value(-size, size), value(-size, size), 0};
        const float u = value(-2, 2), v = value(-2, 2);
        PieceCorner c[] = {{a, u, 1}, {a + across, u, 0}, {a + across + along, v, 0}, {a + along, v, 1}};
        const size_t corners = one(2) ? 3 : 4;
        Corner same[4] = {};
        for (size_t j = 0; j < corners; ++j) {
          if (one(8)) c[j].place.x = std::round(c[j].place.x), c[j].place.y = std::round(c[j].place.y);
          if (one(8)) c[j].place.y = std::round(a.y) + value(0, 0.002f);  // slivers reach a row beyond their corners
          same[j] = {c[j].place.x, c[j].place.y, c[j].place.z, {c[j].u, c[j].v, 1}, {}, {}};
        }
        ClipRect area = state_.clip;
        if (one(4)) area.left += 5, area.bottom -= 3;
        pieces.add({c, corners}, area);
        alone.emplace_back(kelvor::face(same, int(corners), area), area);
      }
      agree([&] { linePieces(f, state_.target)(state_, pieces); },
            [&] {
              for (const auto& [shape, area] : alone) {
                KelvorDrawState part = state_;
                part.clip = area;
                Reference{part, f}.face<Screen>(shape);
              }
            });
    }
  }
  EXPECT_EQ(found > 0, hasEightLanes());
}
TEST_F(Members, Points) {
  all(pixelPoints, 40, [&](DrawPoint routine, const Features& f) {
    const Corner c = corner(value(4, 24), value(4, 12), value(0.1f, 1));
    Fragment p;
    std::copy_n(c.diffuse, 3, p.diffuse);
    const auto x = size_t(std::floor(c.x + 0.5f)), y = size_t(std::floor(c.y + 0.5f));
    state_.clip = {0, 0, width, height};
    return agree([&] { routine(state_, c, {}); }, [&] { Reference{state_, f}.pixel(y * width + x, c.z, 1, p); });
  });
  all(discPoints, 40, [&](DrawPoint routine, const Features& f) {
    const Corner c = corner(float(random_() % width), float(random_() % height), value(0.1f, 1));
    Fragment p;
    std::copy_n(c.diffuse, 3, p.diffuse);
    float weights[25];
    for (float& w : weights) w = one(4) ? 0 : one(4) ? 1 : value(0, 1);
    return agree(
        [&] {
          routine(state_, c, {5, false, weights});
        },
        [&] {
          for (int i = 0; i < 25; ++i) {
            const int x = int(c.x) - 2 + i % 5, y = int(c.y) - 2 + i / 5;
            if (x >= state_.clip.left && x < state_.clip.right && y >= state_.clip.top && y < state_.clip.bottom &&
                weights[i] > 0)
              Reference{state_, f}.pixel(size_t(y) * width + size_t(x), c.z, weights[i], p,
                                         weights[i] >= state_.leastDeep);
          }
        });
  });
}

}  // namespace
