// The element walk: what is drawn, in which order, with which placement and symbology.
#include <gtest/gtest.h>

#include "displaylist/display_list.h"
#include "paint/walk.h"
#include "tests/view/scene.h"

namespace {

// Writes down each time it is drawn.
struct Probe : RDGeom {
  struct Drawn {
    uint32_t id;
    float z;
    uint32_t requested;
  };
  static inline std::vector<Drawn> drawn;
  int32_t (*part)(const PassSwitches&) = nullptr;  // the part that it consists of

  void draw(RDDrawContext& context) override {
    if (part && !context.passNow(part(context.pass))) return;
    drawn.push_back({context.entryGroup, float(context.placement.originView.z), context.requestedState});
  }
  GeomCode classify(GeomByType&) override { return GeomCode::Points; }
  void releaseStorage(GenericPool& pool) override { pool.free(this); }
};

struct Traverse : testing::Test {
  Scene scene;
  void SetUp() override { Probe::drawn.clear(); }

  RDElement* probe(const RDMatSymb* symbology, int32_t (*part)(const PassSwitches&) = nullptr,
                   const double* depth = nullptr) {
    RDElement* e = depth ? rd_beginElement2d(scene.cache, scene.nextId++, nullptr, *depth)
                         : rd_beginElement(scene.cache, scene.nextId++, nullptr);
    rd_setElemMatSymb(e, symbology);
    builderOf(e)->setOriginOnce(Vec3d{20, 20, depth ? *depth : 0});
    builderOf(e)->add<Probe>()->part = part;
    rd_endElement(e);
    return e;
  }
  std::vector<uint32_t> paint(uint32_t flags = 9) {
    Probe::drawn.clear();
    rd_paint(scene.view, flags, nullptr, nullptr, 1);
    std::vector<uint32_t> ids;
    for (const Probe::Drawn& d : Probe::drawn) ids.push_back(d.id);
    return ids;
  }
};
using Ids = std::vector<uint32_t>;

TEST_F(Traverse, drawsWhatIsToBeSeen) {
  const RDMatSymb* plain = rd_defineMatSymb(red, blue, 1, 0);
  RDElement* elements[4];
  for (RDElement*& e : elements) rd_assignElementToView(scene.view, e = probe(plain), 0);
  RDElement* wire = probe(rd_defineWFOnlyMatSymb(red, 1, 0));
  rd_assignElementToView(scene.view, wire, 0);
  EXPECT_EQ(paint(), (Ids{1, 2, 3, 4, 5}));
  rd_viewSmooth(scene.view, 0, 0);
  EXPECT_EQ(paint(), (Ids{1, 2, 3, 4}));

  // Deleted elements leave the list at the next walk, also the first and the last, and the bookmark stays sound.
  rd_deleteElement(elements[0]);
  rd_deleteElement(elements[3]);
  rd_deleteElement(wire);
  EXPECT_EQ(paint(), (Ids{2, 3}));
  EXPECT_EQ(rd_needsPaint(scene.view), 0);
  EXPECT_EQ(scene.view->currentList->tail->id, 3u);
  rd_viewWireframe(scene.view, 0, 0);  // elsewhere a device paints its place anew
  rd_assignElementToView(scene.view, probe(plain), 0);
  Probe::drawn.clear();
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  ASSERT_EQ(Probe::drawn.size(), 1u);
  EXPECT_EQ(Probe::drawn[0].id, 6u);
}

TEST_F(Traverse, putsFlatElementsAtTheirDepthForTheDrawOnly) {
  const double own = 7;
  RDElement* e = probe(rd_defineMatSymb(red, blue, 1, 0), nullptr, &own);
  assignElementToList(*scene.view, e, e->id, nullptr, nullptr, 0);
  DisplayEntry& entry = *scene.view->currentList->head;
  paint();
  const float before = Probe::drawn.at(0).z;
  entry.priority |= EntryFlag::ElementDepth, entry.depth = -5;
  paint();
  EXPECT_FLOAT_EQ(Probe::drawn.at(0).z - before, 12);  // the z row of this view points down
  EXPECT_EQ(e->origin.z, 7);
}

TEST_F(Traverse, marksHighlightedElements) {
  RDElement* e = probe(rd_defineMatSymb(red, blue, 1, 0));
  rd_assignElementToView(scene.view, e, 0);
  paint();
  EXPECT_EQ(Probe::drawn.at(0).requested, 0u);
  e->flags |= ElementFlag::Highlighted;
  paint();
  EXPECT_EQ(Probe::drawn.at(0).requested, uint32_t(state::Highlighted)) << "it looks like all others";
  rd_setHighlightMode(scene.view, 0, 0, nullptr, nullptr);
  paint();
  EXPECT_EQ(Probe::drawn.at(0).requested, uint32_t(state::Override));
  // Highlights can be kept for the very last pass.
  rd_setHighlightMode(scene.view, 0, 2, nullptr, nullptr);
  e->flags |= ElementFlag::Highlighted;
  EXPECT_EQ(paint(9), Ids{});
  EXPECT_EQ(paint(2), Ids{1});
}

TEST_F(Traverse, laterPassesDrawThePartsThatWaited) {
  const auto line = [](const PassSwitches& p) { return p.line; };
  const auto fill = [](const PassSwitches& p) { return p.fill; };
  const auto text = [](const PassSwitches& p) { return p.text; };
  const RDMatSymb *opaque = rd_defineMatSymb(red, blue, 1, 0), *glass = rd_defineMatSymb(red, 0x80FF0000, 1, 0);
  rd_assignElementToView(scene.view, probe(glass, fill), 0);
  rd_assignElementToView(scene.view, probe(opaque, text), 0);
  rd_assignElementToView(scene.view, probe(glass, line), 0);
  EXPECT_EQ(paint(), Ids{3});
  Probe::drawn.clear();
  rd_paintLast(scene.view, 9, nullptr, nullptr);
  Ids ids;
  for (const Probe::Drawn& d : Probe::drawn) ids.push_back(d.id);
  EXPECT_EQ(ids, (Ids{2, 1, 1, 1}));  // soft text, then the transparent fill: darkening, depth, colour
}

TEST_F(Traverse, looksColoursUpAndMergesOverrides) {
  const double corners[] = {5, 5, 0, 15, 5, 0, 15, 15, 0, 5, 15, 0};
  const uint32_t table[] = {red, green};
  rd_defineColorTable(3, 2, table, -1);
  rd_selectColorTable(scene.view, 3);
  RDElement* e =
      scene.element(rd_defineMatSymbCI(1, 1, 0, 0, 1, 0), [&](RDElement* s) { rd_addShape(s, 4, corners, 1); });
  EXPECT_EQ(scene.paint().at(10, 10), seenGreen);
  rd_modifyColorTable(3, 1, blue);
  EXPECT_EQ(scene.paint().at(10, 10), seenBlue);
  const float highlight[] = {1, 0, 0};
  rd_setHighlightMode(scene.view, 0, 0, highlight, highlight);
  rd_highlightElement(e, 1);
  EXPECT_EQ(scene.paint().at(10, 10), seenRed);
}

}  // namespace
