// Resources change while pictures are made of them: between paints, in open frames, from callbacks.
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "tests/support/seeds.h"
#include "tests/view/scene.h"

namespace {

// A host that defines, draws and deletes as it comes. Ids are few, so that most of what changes is in use.
class Host {
 public:
  explicit Host(uint32_t seed) : random_(seed) {}

  void run(int steps) {
    host_ = this;
    for (int i = 0; i < 12; ++i) addElement();
    for (int i = 0; i < steps; ++i) draw();
    rdi_endPaint(view());
  }

 private:
  RDView* view() { return bound_.view; }
  uint32_t below(uint32_t n) { return uint32_t(random_() % n); }
  uint32_t id() { return 1 + below(4); }
  uint32_t color() { return below(3) ? below(0x1000000) : uint32_t(random_()); }
  double number() {
    constexpr double odd[] = {0, -1, 1e300, 1e-300, NAN, INFINITY, -INFINITY, 1e10};
    return below(12) ? below(1000) * 0.01 : odd[below(std::size(odd))];
  }
  const double* numbers(double* place, size_t count) {
    for (size_t i = 0; i < count; ++i) place[i] = number();
    return below(6) ? place : nullptr;
  }
  const float* colour(float* place) {
    for (int i = 0; i < 3; ++i) place[i] = float(number() * 0.2);
    return place;
  }

  const RDMatSymb* symbology() {
    constexpr uint32_t styles[] = {0, 0xF0F0F0F0, 0xFF18FF18, 0xFFFFFFFF, 1};
    const uint32_t style = styles[below(std::size(styles))];
    const int32_t width = int32_t(below(12));
    const uint32_t stops[] = {color(), color()};
    switch (below(6)) {
      case 0:
        return rd_defineMatSymbCI(int32_t(below(5)) - 1, int32_t(below(5)) - 1, color(), color(), width, style);
      case 1:
        return rd_defineBlankMatSymb(color());
      case 2:
        return rd_defineWFOnlyEmptyMatSymb();
      case 3:
        return rd_defineFullMatSymb(color(), color(), 0, style, number(), number(), 1,
                                    rd_defineGradientFill(1, 0, 1, 2, stops, nullptr, nullptr, nullptr), id(), id());
      default:
        return rd_defineFullMatSymb(color(), color(), width, style, 0, 0, 0, nullptr, id(), id());
    }
  }

  void addElement() {
    const double x = below(50), y = below(40);
    const double corners[] = {x, y, 0, x + 20, y + 3, 0, x + 15, y + 20, 0};
    elements_.push_back(bound_.element(symbology(), [&](RDElement* e) {
      below(2) ? rd_addLineStrip(e, 3, corners) : rd_addShape(e, 3, corners, 1);
      if (below(4) == 0) builderOf(e)->add<SlowGeometry>();
    }));
  }

  void define() {
    double a[12], b[3], c[3], d[3];
    float f[3], g[3], h[3];
    uint32_t texels[64];
    for (uint32_t& t : texels) t = uint32_t(random_());
    const int32_t width = 1 + int32_t(below(8)), height = 1 + int32_t(below(8));
    switch (below(30)) {
      case 0:
        return rd_defineTexture(id(), "t", width, height, below(2), below(8), texels);
      case 1:
        return rd_defineTile(id(), "t", width, height, below(2), below(8), texels);
      case 2:
        return rd_defineIcon(id(), "t", width, height, below(2), below(8), texels);
      case 3:
        return rd_deleteTexture(id());
      case 4:
        return rd_setLineTexture(id(), below(5));
      case 5:
        return rd_setFillTexture(id(), below(5), numbers(a, 6));
      case 6: {
        float pairs[8];
        for (float& p : pairs) p = float(number());
        return rd_defineLineDashLengths(id(), below(5), pairs);
      }
      case 7:
        return rd_defineLineFinishes(id(), 1u << below(4), 1u << below(4), number());
      case 8:
        return rd_deleteExtendedSymbology(id());
      case 9:
      case 10:
        return rd_defineFullRenderMaterial(id(), below(2) ? colour(f) : nullptr, below(2) ? colour(g) : nullptr,
                                           below(2) ? colour(h) : nullptr, number(), number(), number(), number(),
                                           number() * 0.1, number(), number(), "m", below(2));
      case 11:
        return rd_deleteRenderMaterial(id());
      case 12:
        return rd_defineTextureMapping(id(), below(5), number(), numbers(a, 6), below(16), below(2), numbers(b, 3),
                                       numbers(c, 3), numbers(d, 3), nullptr, nullptr);
      case 13:
        return rd_defineRenderDefaults(colour(f), colour(g), number(), number(), number(), number(), number(), number(),
                                       number());
      case 14:
        return void(rd_defineColorTable(id(), below(5), texels, int32_t(below(5)) - 1));
      case 15:
        return void(rd_modifyColorTable(id(), int32_t(below(5)), color()));
      case 16:
        return void(rd_selectColorTable(view(), below(5)));
      case 17:
        return rd_deleteColorTable(id());
      case 18:
        return rd_addAmbientLight(view(), colour(f));
      case 19:
        return rd_addLight(view(), colour(f), below(2), numbers(b, 3), numbers(c, 3), number(), number());
      case 20:
        return rd_addDAttenuatedLight(view(), colour(f), below(2), numbers(b, 3), numbers(c, 3), number(), number(),
                                      number());
      case 21:
        return rd_addD2IntensityLight(view(), colour(f), below(2), numbers(b, 3), numbers(c, 3), number(), number(),
                                      number());
      case 22:
        return rd_addFlashLight(view(), colour(f));
      case 23:
        return rd_addPortraitLights(view(), colour(f), colour(g));
      case 24:
        return rd_deleteLights(view());
      case 25:
        return rd_overrideMatSymb(view(), below(3) ? symbology() : nullptr, below(0x200) | below(2) << 31);
      case 26:
        return rd_setEdgeOverride(view(), below(2), symbology(), below(0x40), below(0x10000));
      case 27:
        return void(rd_setHighlightOverride(view(), symbology(), below(0x200) | below(2) << 31, below(4)));
      case 28:
        return rd_setViewMatSymb(view(), below(3) ? symbology() : nullptr, below(3));
      default:
        return rd_addBackdrop(view(), below(5));
    }
  }

  static int32_t interfere() {
    for (int i = 0; i < 3; ++i) host_->define();
    return 0;
  }
  static int32_t interfereLocating(void*) { return interfere(); }

  void draw() {
    const double at[] = {double(below(64)), double(below(48)), 0}, strip[] = {0, 5, 0, 40, 30, 0, 60, 2, 0};
    double points[30];
    uint32_t ids[10];
    switch (below(20)) {
      case 0:
        return void(rd_paintCB(view(), 9, nullptr, nullptr, 1, interfere));
      case 1:
        return void(rd_paint(view(), 9, nullptr, nullptr, 1));
      case 2:
        return void(rdi_beginPaint(view(), 9, nullptr, nullptr, 1));
      case 3:
        return void(rdi_endPaint(view()));
      case 4:
        return rdi_displayLineStrip(view(), nullptr, 3, strip);
      case 5:
        return void(rd_locate(view(), at, 10, 0, nullptr, ids));
      case 6:
        return void(rdi_locateElementCB(view(), elements_[below(uint32_t(elements_.size()))], at, 20, 10, points,
                                        interfereLocating, nullptr));
      case 7:
        if (below(3) == 0) rd_resetView(view());
        return addElement();
      case 8:
        return rd_viewSmooth(view(), 0, below(2));
      case 9:
        return below(2) ? rd_viewPhong(view(), 0, 0) : rd_viewWireframe(view(), 0, 0);
      case 10:
        return void(rd_selectAltList(view()));
      case 11:
        return rd_selectMainList(view());
      default:
        return define();
    }
  }

  static inline Host* host_ = nullptr;
  std::mt19937 random_;
  BoundView bound_;
  std::vector<RDElement*> elements_;
};

TEST(Resources, ChangeAtAnyTime) {
  forEachSeed(
      30,
      [](uint32_t seed) {
        Host(seed).run(200);
        if (seed % 8 == 0) rd_deleteAll();
      },
      1);
}

}  // namespace
