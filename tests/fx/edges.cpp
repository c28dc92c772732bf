// What edges are made of: the hash, silhouettes, lists and deferred lines.
#include <map>
#include <random>

#include "draw/tess_lists.h"
#include "tests/fx/fx_fixture.h"
#include "tests/support/bound_view.h"

TEST(EdgeHash, FindsTheNewestOtherHalfOnce) {
  struct Half {
    const Vec3f *first, *second;
    int id;
  };
  const Vec3f a = {1, 2, 0}, b = {3, 4, 5}, bTwin = {3, 4, 5}, aMinus = {1, 2, -0.0f}, nan = {NAN, 0, 0};
  EdgeHash<Half> edges;
  EXPECT_EQ(edges.find(a, b), nullptr) << "never sized";
  edges.resize(2);
  edges.push({&b, &a, 1});
  edges.push({&bTwin, &aMinus, 2});
  edges.push({&nan, &a, 3});
  EXPECT_EQ(edges.find(b, a), nullptr) << "the same direction";
  EXPECT_EQ(edges.peek(a, b)->id, 2);
  EXPECT_EQ(edges.find(aMinus, b)->id, 2);
  EXPECT_EQ(edges.find(a, b)->id, 1);
  EXPECT_EQ(edges.find(a, b), nullptr);
  EXPECT_EQ(edges.find(a, nan), nullptr);
}

TEST(EdgeHash, GrowsWithItsContentAndKeepsTheOrder) {
  struct Half {
    const Vec3f *first, *second;
    int id;
  };
  std::vector<Vec3f> points(300);
  for (size_t i = 0; i < points.size(); ++i) points[i] = {float(i % 100), float(i / 100 % 3), 0};
  EdgeHash<Half> edges;
  edges.resize(0);
  std::map<std::pair<size_t, size_t>, std::vector<int>> expected;
  std::mt19937 random(7);
  for (int id = 0; id < 100000; ++id) {
    const size_t i = random() % points.size(), j = random() % points.size();
    if (random() % 3) {
      edges.push({&points[i], &points[j], id});
      expected[{i, j}].push_back(id);
    } else {
      const Half* found = edges.find(points[j], points[i]);
      auto& ids = expected[{i, j}];
      ASSERT_EQ(found ? found->id : -1, ids.empty() ? -1 : ids.back());
      if (found) ids.pop_back();
    }
  }
}

namespace {

struct Edges : FxFixture {
  // The segments that a finder calls silhouettes, sorted, as "x,y,z-x,y,z".
  std::vector<std::string> silhouettes(FunctionRef<void(SilhouetteFinder&)> feed) {
    std::vector<std::string> found;
    const auto name = [](const Vec3f& p) {
      return std::to_string(int(p.x)) + std::to_string(int(p.y)) + std::to_string(int(-p.z));
    };
    const auto add = [&](const Vec3f& a, const Vec3f& b, WholeEdge) {
      found.push_back(std::min(name(a), name(b)) + "-" + std::max(name(a), name(b)));
    };
    EdgeHash<HalfEdge> edges;
    SilhouetteFinder finder(edges, view.def.perspective, add);
    feed(finder);
    std::sort(found.begin(), found.end());
    return found;
  }
};

// A box with corners 0 or 2 in x and y and -4 or -2 in z, its faces seen from outside counterclockwise.
constexpr Vec3f box[8] = {{0, 0, -4}, {2, 0, -4}, {2, 2, -4}, {0, 2, -4},
                          {0, 0, -2}, {2, 0, -2}, {2, 2, -2}, {0, 2, -2}};
constexpr uint16_t boxQuads[6][4] = {{4, 5, 6, 7}, {1, 0, 3, 2}, {0, 1, 5, 4},
                                     {2, 3, 7, 6}, {1, 2, 6, 5}, {3, 0, 4, 7}};

}  // namespace

TEST_F(Edges, SilhouettesOfABoxAreItsOutline) {
  const auto quads = [](SilhouetteFinder& finder) {
    for (const auto& quad : boxQuads) finder.face(quad, 4, box);
  };
  const auto triangles = [](SilhouetteFinder& finder) {
    for (const auto& q : boxQuads) {
      const uint16_t halves[2][3] = {{q[0], q[1], q[2]}, {q[2], q[3], q[0]}};
      for (const auto& half : halves) finder.face(half, 3, box);
    }
  };
  // The eye stands below and left of the box: it sees the front, the left and the lower side.
  setView(true);
  Vec3f moved[8];
  std::transform(box, box + 8, moved, [](const Vec3f& p) { return p + Vec3f{1, 1, 0}; });
  const auto seen = silhouettes([&](SilhouetteFinder& finder) {
    for (const auto& quad : boxQuads) finder.face(quad, 4, moved);
  });
  EXPECT_EQ(seen, (std::vector<std::string>{"114-134", "114-314", "132-134", "132-332", "312-314", "312-332"}));

  setView(false);
  // Edge-on sides count as turned away from the front and from the back.
  EXPECT_EQ(silhouettes(quads).size(), 8u);
  EXPECT_EQ(silhouettes(triangles), silhouettes(quads));
}

TEST(EdgeList, HasAColourForEveryPointOrNone) {
  const Vec3f p, q{1, 0, 0}, red = {1, 0, 0}, blue = {0, 0, 1}, own = {0, 1, 0};
  const auto element = [&] { return own; };
  EdgeList list;
  list.add(p, p, {}, element);
  EXPECT_EQ(list.colours(), nullptr);
  list.add(p, q, {&red, &blue}, element);
  list.add(q, q, {}, element);
  const Vec3f expected[] = {own, own, red, blue, own, own};
  EXPECT_TRUE(std::equal(expected, expected + 6, list.colours()));
  list.clear();
  list.add(p, p, {}, element);
  EXPECT_EQ(list.colours(), nullptr);
}

TEST(EdgeList, HasEachSegmentOnceAndNoneThatIsDrawn) {
  const auto at = [](int i) { return Vec3f{float(i), float(i % 7), 0}; };
  EdgeList list;
  for (int round = 0; round < 2; ++round) {
    for (int i = 0; i < 3000; ++i) list.add(at(i % 1000), at(i % 1000 + 1), {}, [] { return Vec3f(); });
    EXPECT_EQ(list.size(), round ? 0u : 1000u);
    list.markDrawn();
  }
  EXPECT_TRUE(list.empty());
  list.add(at(1), at(0), {}, [] { return Vec3f(); });
  ASSERT_EQ(list.size(), 1u);
  EXPECT_EQ(list.points()[0], at(1));
  EXPECT_TRUE(list.has(at(999), at(1000)));
  list.clear();
  EXPECT_FALSE(list.has(at(999), at(1000)));
  // An edge behind a solid can lie on one that is seen.
  const Vec3f a = at(1), b = at(2);
  for (int i = 0; i < 2; ++i) list.add(a, a, {}, [] { return Vec3f(); }, {&a, &b});
  EXPECT_FALSE(list.has(a, b));
  list.add(a, b, {}, [] { return Vec3f(); });
  ASSERT_EQ(list.size(), 2u);
  EXPECT_TRUE(list.has(a, b));
  EXPECT_EQ(list.wholes()[1], b);
}

namespace {

struct Deferred : testing::Test {
  DeferredLines lines;
  // "flags:points" of each record.
  std::string replay(bool patterned = true) {
    std::string text;
    lines.replay(patterned, [&](uint32_t flags, size_t count, const Vec3f*, const Vec3f* colours) {
      std::ostringstream out;
      out << std::hex << flags << ':' << count << (colours ? "c " : " ");
      text += out.str();
    });
    return text;
  }
  void add(float x0, float x1, uint32_t flags = 0, bool coloured = false) {
    const Vec3f points[] = {{x0, 0, -5}, {x1, 0, -5}}, colours[2] = {};
    lines.add(flags, 2, points, coloured ? colours : nullptr, 0.01f);
  }
};

}  // namespace

TEST_F(Deferred, StringsThatContinueEachOtherBecomeOne) {
  add(0, 1), add(1, 2);
  EXPECT_EQ(replay(), "1:3 ");
  add(0, 1), add(1, 2, LineFlag::Smooth);
  EXPECT_EQ(replay(), "1:3 ") << "a curve after a straight piece";
  add(0, 1), add(1, 2, LineFlag::Unseen);
  EXPECT_EQ(replay(), "1:2 30001:2 ") << "ends that meet have no mark, and the pattern goes on";
  add(0, 1), add(5, 6);
  EXPECT_EQ(replay(), "1:2 1:2 ");
  add(0, 1), add(1, 0);
  EXPECT_EQ(replay(), "7:3 ") << "closed";
  for (const bool patterned : {true, false}) {
    add(0, 1), add(5, 6), add(8, 0);
    EXPECT_EQ(replay(patterned), patterned ? "3:2 1:2 5:2 " : "1:2 1:3 ") << "a closed one of which parts are left";
  }
  EXPECT_EQ(replay(), "");
}

TEST_F(Deferred, KeepColoursWhileAllHaveThem) {
  add(0, 1, 0, true), add(1, 2, 0, true);
  EXPECT_EQ(replay(), "1:3c ");
  add(0, 1, 0, true), add(1, 2);
  EXPECT_EQ(replay(), "1:3 ");
  add(0, 1), add(1, 2, 0, true);
  EXPECT_EQ(replay(), "1:3 ");
}

TEST_F(Edges, ATriangleIsThinWhenOneHeightIsBelowAPixel) {
  context.edgesOn = false;
  const struct {
    float height;
    bool thin;
  } cases[] = {{0.9f, true}, {1, false}, {0, true}};
  for (const auto& c : cases) {
    const Vec2f flat[] = {{0, 0}, {10, 0}, {5, c.height}};
    EXPECT_EQ(isThinTriangleOnScreen(context, {3, flat}), c.thin) << c.height;
  }
  context.edgesOn = true;
  context.edge.width = 3;
  const Vec3f wide[] = {{0, 0, -5}, {10, 0, -5}, {5, 2.5f, -5}};
  EXPECT_TRUE(isThinTriangleOnScreen(context, {3, wide}));
}

// Pixels of a contour that stray onto the steep faces beside it must not sink into them.
TEST(Silhouettes, OfARoundPartHaveNoGapsInAPerspectiveView) {
  constexpr int sides = 48, width = 400, height = 300;
  double points[sides * 2][3];
  int32_t indices[sides][4];
  for (int i = 0; i < sides; ++i) {
    const double angle = 2 * M_PI * i / sides;
    for (int top = 0; top < 2; ++top) {
      double* p = points[2 * i + top];
      p[0] = 11 * std::cos(angle) - 12, p[1] = 11 * std::sin(angle), p[2] = 22 * top;
    }
    const int next = (i + 1) % sides;
    const int32_t corners[] = {2 * i + 1, -(2 * next + 1), 2 * next + 2, -(2 * i + 2)};
    std::copy_n(corners, 4, indices[i]);
  }
  BoundView window(width, height);
  const double eye[] = {30, -150, 90}, direction[] = {0, 150, -80}, up[] = {0, 0, 1};
  rd_defineCamera(window.view, eye, direction, up, -60, 0, -22.5, 22.5, 40, 400, 170, 1);
  rd_viewRasterHLine(window.view, 0, 0);
  rd_setEdgeOverride(window.view, 0, nullptr, 0, 0x400);
  window.element(rd_defineMatSymb(0x303030, 0xB8D8F0, 1, 0), [&](RDElement* e) {
    rd_addPolys(e, 4, sides * 4, indices[0], sides * 2, points[0], nullptr, nullptr, nullptr);
  });
  const Picture picture = window.paint();
  int gaps = 0;
  for (int y = 130; y < 200; ++y) {
    int dark = 0;
    for (int x = 0; x < width; ++x) dark += picture.at(x, y) != 0xFFFFFF;
    gaps += dark < 2;
  }
  EXPECT_LE(gaps, 1);
}

TEST(TessLists, NumberEachVertexOnceInTheOrderOfItsFirstUse) {
  TessVertex v[5];
  TessTriangle second = {nullptr, {&v[2], &v[1], &v[3]}}, first = {&second, {&v[0], &v[1], &v[2]}};
  TessSegment edge = {nullptr, {&v[3], &v[0]}};
  TessLists lists;
  lists.segments = &edge, lists.segmentCount = 5;
  lists.triangles = &first, lists.triangleCount = 2;
  for (int again = 0; again < 2; ++again) {
    numberVertices(lists);
    EXPECT_EQ(lists.vertexCount, 4u);
    EXPECT_EQ((std::vector<uint32_t>{v[3].sequence, v[0].sequence, v[1].sequence, v[2].sequence}),
              (std::vector<uint32_t>{0, 1, 2, 3}));
  }
}
