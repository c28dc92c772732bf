// Elements from the first call to the last, and handles that no longer live.
#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "resources/symbology.h"
#include "tests/displaylist/fixture.h"

namespace {

// A letter is a symbology (blank ones are lower case); each gets one blob with the letter as its tag.
std::string orderAfterBuilding(const char* symbologies) {
  static MatSymb solid[26], blank[26];
  RDCache* cache = rd_createCache(0);
  RDElement* element = rd_beginElement(cache, 1, nullptr);
  for (const char* c = symbologies; *c; ++c) {
    MatSymb* symbology = *c >= 'a' ? &blank[*c - 'a'] : &solid[*c - 'A'];
    if (*c >= 'a') symbology->flags = symb::Blank;
    rd_setElemMatSymb(element, symbology);
    addBlob(element, {}, *c);
  }
  EXPECT_EQ(rd_endElement(element), 1);
  std::string order;
  for (const ElementRecord& record : records(element)) {
    for (const RDGeom* g = record.geometry; g; g = g->next) order += char(static_cast<const Blob*>(g)->tag);
    order += ' ';
  }
  rd_deleteCache(cache);
  return order;
}

TEST(Element, OrdersItsSymbologies) {
  EXPECT_EQ(orderAfterBuilding("A"), "A ");
  EXPECT_EQ(orderAfterBuilding("AB"), "A B ");
  EXPECT_EQ(orderAfterBuilding("ABA"), "B AA ");
  EXPECT_EQ(orderAfterBuilding("xYZ"), "x Y Z ");
  EXPECT_EQ(orderAfterBuilding("YxZ"), "x Y Z ");
  EXPECT_EQ(orderAfterBuilding("YZx"), "x Y Z ");
  RDCache* cache = rd_createCache(0);
  RDElement* element = rd_beginElement(cache, 1, nullptr);
  for (uintptr_t key : {1, 2}) rd_setMatSymbIndex(element, key);
  addBlob(element);
  rd_endElement(element);
  EXPECT_EQ(element->symbologyKey, 2u);
  EXPECT_EQ(element->next, nullptr) << "one that got nothing leaves no record";
  rd_expandElement(element, nullptr);
  for (uintptr_t key : {3, 2, 4}) rd_setMatSymbIndex(element, key);
  rd_endElement(element);
  EXPECT_EQ(element->symbologyKey, 2u);
  EXPECT_EQ(element->next, nullptr) << "nor when an earlier one follows, or none";
  rd_deleteCache(cache);
}

TEST(Element, ReopenedKeepsTheOrderOfWhatDoesNotGrow) {
  const auto grown = [](SymbologyKey key) {
    RDCache* cache = rd_createCache(0);
    RDElement* element = rd_beginElement(cache, 1, nullptr);
    for (SymbologyKey k : {1, 2, 3}) {
      rd_setMatSymbIndex(element, k);
      addBlob(element);
    }
    rd_endElement(element);
    rd_expandElement(element, nullptr);
    if (key) {
      rd_setMatSymbIndex(element, key);
      addBlob(element);
    }
    rd_endElement(element);
    std::vector<SymbologyKey> keys;
    for (const ElementRecord& record : records(element)) keys.push_back(record.symbologyKey);
    rd_deleteCache(cache);
    return keys;
  };
  using Keys = std::vector<SymbologyKey>;
  EXPECT_EQ(grown(0), (Keys{1, 2, 3}));
  EXPECT_EQ(grown(1), (Keys{2, 3, 1}));
  EXPECT_EQ(grown(2), (Keys{1, 3, 2}));
  EXPECT_EQ(grown(3), (Keys{1, 2, 3}));
  EXPECT_EQ(grown(4), (Keys{1, 2, 3, 4}));
}

TEST(Element, HighlightEndsForAllOfIt) {
  RDCache* cache = rd_createCache(0);
  RDElement* element = rd_beginElement(cache, 1, nullptr);
  addBlob(element);
  EXPECT_EQ(rd_highlightElement(element, 1), 1);
  EXPECT_EQ(rd_highlightElement(element, 1), 0);
  rd_setMatSymbIndex(element, 5);
  addBlob(element);
  rd_endElement(element);
  EXPECT_EQ(rd_highlightElement(element, 0), 1);
  for (const ElementRecord& record : records(element)) EXPECT_FALSE(record.flags & ElementFlag::Highlighted);
  rd_deleteCache(cache);
}

TEST(Element, KeepsPointsRelativeToItsOrigin) {
  RDCache* cache = rd_createCache(0);
  const double turn[16] = {0, -2, 0, 10, 2, 0, 0, 20, 0, 0, 2, 30, 0, 0, 0, 1};
  for (const double* transform : {static_cast<const double*>(nullptr), turn}) {
    RDElement* element = rd_beginElement(cache, 1, transform);
    addBlob(element, {1e9, 5, 7});
    addBlob(element, {1e9 + 1, 5, 7});
    const Vec3f vector = builderOf(element)->toLocalVector({1, 0, 0});
    EXPECT_EQ(vector, (transform ? Vec3f{0, 2, 0} : Vec3f{1, 0, 0}));
    EXPECT_EQ(*static_cast<Blob*>(element->geometry)->points, vector);
    rd_endElement(element);
    EXPECT_EQ(element->origin, (transform ? Vec3d{0, 2e9 + 20, 44} : Vec3d{1e9, 5, 7}));
    EXPECT_EQ(element->rangeMax, vector);
    rd_expandElement(element, transform);
    addBlob(element, {1e9, 5, 8});
    EXPECT_EQ(static_cast<Blob*>(element->geometry)->points->z, transform ? 2 : 1);
    EXPECT_EQ(rd_endElement(element), 1);
  }
  RDElement* flat = rd_beginElement2d(cache, 2, nullptr, 5);
  OpenElementState& builder = *builderOf(flat);
  builder.setOriginOnce(Vec2d{3, 4});
  EXPECT_EQ(builder.origin, (Vec3d{3, 4, 5}));
  EXPECT_EQ(builder.toLocal(Vec2d{4, 4}), (Vec3f{1, 0, 0}));
  rd_deleteCache(cache);
}

TEST(Element, IsFoundByIdUntilDeleted) {
  RDCache* cache = rd_createCache(1);
  const auto make = [&](uint32_t id, bool full) {
    RDElement* e = rd_beginElement(cache, id, nullptr);
    if (full) addBlob(e);
    EXPECT_EQ(rd_endElement(e), full);
    return e;
  };
  make(4, false);
  EXPECT_EQ(rd_findElementByID(cache, 4), nullptr) << "an empty element is gone when it closes";
  RDElement *first = make(5, true), *other = make(6, true), *second = make(5, true);
  rd_deleteElement(first);
  rd_deleteElement(first);
  EXPECT_EQ(rd_findElementByID(cache, 5), second) << "of two elements with one id, the named one goes";
  EXPECT_EQ(rd_findElementByID(cache, 6), other);
  rd_deleteElement(rd_beginElement(cache, 7, nullptr));
  EXPECT_EQ(cacheOfElement(first), nullptr);
  rd_resetCache(cache);
  EXPECT_EQ(cacheOfElement(second), nullptr);
  rd_deleteCache(cache);
  rd_deleteCache(cache);
  for (RDElement* dead : {first, other, second}) rd_deleteElement(dead);
  EXPECT_EQ(rd_beginElement(cache, 1, nullptr), nullptr);
}

TEST(Element, LosesOneSymbology) {
  RDCache* cache = rd_createCache(1);
  RDElement* element = rd_beginElement(cache, 1, nullptr);
  for (uintptr_t key : {1, 2, 3}) {
    rd_setMatSymbIndex(element, key);
    addBlob(element, {}, int32_t(key));
  }
  rd_endElement(element);
  const auto keys = [&] {
    std::vector<SymbologyKey> all;
    for (const ElementRecord& record : records(element)) all.push_back(record.symbologyKey);
    return all;
  };
  using Keys = std::vector<SymbologyKey>;
  rd_deleteSubElement(element, 9);
  EXPECT_EQ(keys(), (Keys{1, 2, 3}));
  rd_deleteSubElement(element, 1);
  EXPECT_EQ(keys(), (Keys{2, 3}));
  rd_deleteSubElement(element, 3);
  rd_deleteSubElement(element, 2);
  EXPECT_EQ(keys(), (Keys{0}));
  EXPECT_EQ(element->geometry, nullptr);
  EXPECT_EQ(rd_findElementByID(cache, 1), element) << "an emptied element still lives";
  rd_deleteCache(cache);
}

TEST(Element, HasAreasAsLongAsOneIsLeft) {
  struct Area : Blob {
    bool isFilled() const override { return true; }
  };
  RDCache* cache = rd_createCache(1);
  RDElement* element = rd_beginElement(cache, 1, nullptr);
  rd_setMatSymbIndex(element, 1), addBlob<Area>(element);
  rd_setMatSymbIndex(element, 2), addBlob(element);
  rd_endElement(element);
  rd_deleteSubElement(element, 2);
  EXPECT_TRUE(element->hasAreas);
  rd_deleteSubElement(element, 1);
  EXPECT_FALSE(element->hasAreas);
  rd_deleteCache(cache);
}

// Each thread builds in a cache of its own and in one that all share.
TEST(Cache, TakesElementsFromSeveralThreads) {
  RDCache* shared = rd_createCache(1);
  std::vector<std::thread> threads;
  for (uint32_t thread = 0; thread < 4; ++thread)
    threads.emplace_back([=] {
      RDCache* own = rd_createCache(1);
      for (uint32_t i = 0; i < 2000; ++i)
        for (RDCache* cache : {own, shared}) {
          RDElement* e = rd_beginElement(cache, i * 4 + thread, nullptr);
          addBlob(e, {}, int32_t(i));
          EXPECT_EQ(rd_endElement(e), 1);
          EXPECT_EQ(rd_findElementByID(cache, i * 4 + thread), e);
          if (i % 3 == 0) rd_deleteElement(e);
        }
      rd_deleteCache(own);
    });
  for (std::thread& thread : threads) thread.join();
  for (uint32_t id = 0; id < 8000; ++id) EXPECT_EQ(rd_findElementByID(shared, id) != nullptr, id / 4 % 3 != 0) << id;
  rd_deleteCache(shared);
}

TEST(Cache, ClampsItsSettings) {
  RDCache* cache = rd_createCache(0);
  for (auto [angle, cosine] : {std::pair(-1.0, 1.0f), {4.0, -1.0f}, {std::nan(""), 1.0f}}) {
    rd_setMeshMaxSmoothAngle(cache, angle);
    EXPECT_EQ(cache->smoothCosine, cosine) << angle;
  }
  rd_filterAndThinPolys(cache, 0.5, 1);
  EXPECT_TRUE(cache->thinSwitch);
  rd_filterAndThinPolys(cache, 0, 1);
  EXPECT_FALSE(cache->thinSwitch);
  EXPECT_EQ(cache->thinTolerance, 0);
  rd_deleteCache(cache);
}

TEST(Builder, TurnsQuaternionsAndPointsIntoCurves) {
  const double same[] = {2, 0, 0, 0}, none[4] = {}, quarter[] = {1, 0, 0, 1};
  EXPECT_EQ(quaternionToAxes(same), Mat3d());
  EXPECT_EQ(quaternionToAxes(none), Mat3d());
  EXPECT_EQ(quaternionToAxes(quarter)[0], (Vec3d{0, -1, 0}));

  const OpenElementState builder;
  std::vector<Vec2d> line;
  for (int i = 0; i < 7; ++i) line.push_back({3.0 * i, 0});
  std::vector<Vec2f> poles(interpolatingBezierSize(line.size()));
  ASSERT_EQ(poles.size(), 7u);
  buildInterpolatingBezier(builder, line.size(), line.data(), poles.data());
  for (size_t i = 0; i < poles.size(); ++i) EXPECT_NEAR(poles[i].x, 6 + double(i), 1e-5);

  // A corner with straight lines on both sides: the curve enters it halfway between them and leaves along the second.
  const Vec3d corner[] = {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {2, 3, 0}, {2, 6, 0}, {2, 9, 0}};
  Vec3f out[4];
  buildInterpolatingBezier(builder, 6, corner, out);
  EXPECT_EQ(out[0], (Vec3f{2, 0, 0}));
  EXPECT_NEAR(out[1].x, 2.5, 1e-5);
  EXPECT_NEAR(out[1].y, 0.5, 1e-5);
  EXPECT_NEAR(out[2].y, 2, 1e-5);
  EXPECT_EQ(out[3], (Vec3f{2, 3, 0}));
}

}  // namespace
