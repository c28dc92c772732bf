#include "page/face_cover.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

// After many searches the page tells where nothing is before a line. Small covers are searched too rarely for that.
TEST(FaceCover, FindsTheSameHoweverOftenItIsAsked) {
  std::mt19937 random(1);
  const auto number = [&](float from, float to) { return from + (to - from) * float(random() % 10000) / 10000; };
  FaceCover all;
  std::vector<FaceCover> few(64);
  std::vector<Vec3f> corners;
  for (size_t i = 0; i < 4000; ++i) {
    const Vec3f middle{number(0, 100), number(0, 100), number(0, 5)};
    const float size = i % 50 ? 2 : 20, rise = i % 3 ? 0.2f : 4;  // of every third one sees the side
    Vec3f face[3];
    for (Vec3f& p : face) p = middle + Vec3f{number(-size, size), number(-size, size), number(-rise, rise)};
    all.add(face), few[i % few.size()].add(face), corners.insert(corners.end(), face, face + 3);
  }
  std::vector<FaceCover::Part> parts;
  size_t seen = 0;
  for (size_t i = 0; i < corners.size(); ++i) {
    const Vec3f a = corners[i], b = i % 2 ? corners[i / 3 * 3] : Vec3f{number(0, 100), number(0, 100), number(0, 9)};
    parts.clear(), all.find(a, b, parts);
    const bool isHidden = !parts.empty();
    parts.clear();
    for (FaceCover& cover : few) cover.find(a, b, parts);
    ASSERT_EQ(isHidden, !parts.empty()) << i;
    seen += !isHidden;
  }
  EXPECT_GT(seen, 100u);
}

// A contour right behind its own round face, which another part hides where it ends.
TEST(FaceCover, TellsWhereFacesAreFarInFrontOfALineThatIsCloseToOthers) {
  for (const float length : {40.0f, 100.0f})
    for (const int searches : {1, 6000}) {  // after many it looks in another way
      FaceCover faces;
      faces.add({{{-1, -1, 0}, {length + 1, -1, 0}, {length + 1, 9, 10}, {-1, 9, 10}}});
      faces.add({{{length * 0.75f, -9, 8}, {length + 9, -9, 8}, {length + 9, 9, 8}, {length * 0.75f, 9, 8}}});
      std::vector<FaceCover::Part> hidden;
      for (int i = 0; i < searches; ++i) hidden.clear(), faces.find({0, 4, 3}, {length, 4, 3}, hidden);
      double closeFrom = 1, farFrom = 1;
      for (const FaceCover::Part& part : hidden) {
        double& from = part.close ? closeFrom : farFrom;
        from = std::min(from, part.from);
      }
      EXPECT_EQ(closeFrom, 0) << length << " pixels, " << searches << " searches";
      EXPECT_NEAR(farFrom, 0.75, 0.01) << length << " pixels, " << searches << " searches";
    }
}

// Floats are 128 apart there, so that a line of two neighbours cannot be halved.
TEST(FaceCover, HidesLinesFarBesideThePage) {
  constexpr float x = 1 << 30, step = 128;
  FaceCover faces;
  for (int i = 0; i < 100; ++i) faces.add({{{x - step, -step, 1}, {x + step, -step, 1}, {x, step, 1}}});
  std::vector<FaceCover::Part> hidden;
  faces.find({x, 0, 0}, {x + step, 0, 0}, hidden);
  ASSERT_FALSE(hidden.empty());
  for (const FaceCover::Part& part : hidden) {
    EXPECT_NEAR(part.from, 0, 0.01);
    EXPECT_NEAR(part.to, 0.5, 0.01);
  }
}

// Far more lines and faces than the page can show.
TEST(FaceCover, HidesLinesInATangle) {
  std::mt19937 random(1);
  const auto number = [&](float to) { return to * float(random() % 10000) / 10000; };
  FaceCover faces;
  for (int i = 0; i < 3000; ++i) {
    Vec3f face[3];
    for (Vec3f& p : face) p = {number(64), number(48), number(4)};
    faces.add(face);
  }
  faces.add({{{0, 0, 5}, {64, 0, 5}, {64, 48, 9}}});
  std::vector<FaceCover::Part> hidden;
  const auto find = [&](const Vec3f& a, const Vec3f& b) { hidden.clear(), faces.find(a, b, hidden); };
  for (int i = 0; i < 100000; ++i) find({number(64), number(48), number(4)}, {number(64), number(48), number(4)});

  const struct {
    const char* what;
    Vec3f a, b;
    double from, to;  // that is hidden
  } cases[] = {
      {"before all", {1, 1, 10}, {60, 40, 10}, 0, 0},
      {"on the face in front", {0, 0, 5}, {64, 48, 9}, 0, 0},
      {"behind it", {20, 5, 4.5f}, {60, 5, 4.5f}, 0, 1},
      {"reaches out from behind it, before the others", {44, 12, 4.5f}, {4, 12, 4.5f}, 0, 0.7},
      {"begins beside the page", {-1000, 12, 4.5f}, {24, 12, 4.5f}, 1016.0 / 1024, 1},
  };
  for (const auto& c : cases) {
    find(c.a, c.b);
    double from = 1, to = 0;
    for (const FaceCover::Part& part : hidden) from = std::min(from, part.from), to = std::max(to, part.to);
    const double pixel = 1.5 / std::hypot(c.b.x - c.a.x, c.b.y - c.a.y);
    EXPECT_NEAR(std::max(to - from, 0.0), c.to - c.from, pixel) << c.what;
    if (c.to > c.from) { EXPECT_NEAR(from, c.from, pixel) << c.what; }
  }
}

// Each lies right behind one of many sheets, which hundreds of strips make up.
TEST(FaceCover, HidesThousandsOfLinesBetweenSheets) {
  constexpr int sheets = 40, strips = 400;
  FaceCover faces;
  for (int k = 0; k < sheets; ++k)
    for (int i = 0; i < strips; ++i) {
      const float x = float(i), z = float(4 * k);
      faces.add({{{x, 0, z}, {x + 1, 0, z}, {x + 1, 100, z + 2}, {x, 100, z + 2}}});
    }
  std::vector<FaceCover::Part> hidden;
  for (int i = 0; i < 10000; ++i) {
    const float y = float(i % 99) + 0.5f, z = float(4 * (i % (sheets - 1))) + 3;
    hidden.clear(), faces.find({1, y, z}, {399, y + 0.25f, z}, hidden);
    std::ranges::sort(hidden, {}, &FaceCover::Part::from);
    double end = 0;
    for (const FaceCover::Part& part : hidden)
      if (part.from < end + 0.001) end = std::max(end, part.to);
    ASSERT_GE(end, 0.999) << "line " << i;
  }
}

// Each of its edges passes by thousands of faces there.
TEST(FaceCover, FindsWhatAFanHidesWhereItsCornersMeet) {
  constexpr int count = 10000;
  const auto rim = [](int i) {
    const float angle = float(i) * 6.2831853f / count;
    return Vec3f{100 + 90 * std::cos(angle), 100 + 90 * std::sin(angle), 0};
  };
  const Vec3f tip{100, 100, 9};
  FaceCover faces;
  for (int i = 0; i < count; ++i) faces.add({{tip, rim(i), rim(i + 1)}});
  std::vector<FaceCover::Part> hidden;
  for (int i = 0; i < count; ++i) {
    hidden.clear(), faces.find(tip, rim(i), hidden);
    for (const FaceCover::Part& part : hidden) ASSERT_LT(part.to, 0.03) << "edge " << i;
  }
  hidden.clear(), faces.find({60, 99, 2}, {140, 102, 2}, hidden);
  std::ranges::sort(hidden, {}, &FaceCover::Part::from);
  double end = 0;
  for (const FaceCover::Part& part : hidden)
    if (part.from < end + 0.001) end = std::max(end, part.to);
  EXPECT_GE(end, 0.999);
}
