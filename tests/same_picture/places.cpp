// Where pictures lie: viewlets, clips, turned views, priorities.
#include "tests/same_picture/scene.h"

static const Scene viewlets{"viewlets", {.levels = 2}, [](Stage& s) {
                              RDView* const v = s.solid();
                              s.room(v, false);
                              const float papers[3][3] = {{1, 1, 0.8f}, {0.8f, 1, 0.9f}, {0.9f, 0.8f, 1}};
                              const float colours[3][4] = {{1, 0.3f, 0.3f, 1}, {0.3f, 1, 0.3f, 1}, {0.4f, 0.4f, 1, 1}};
                              const double directions[3][3] = {{0.6, 0.3, -0.7}, {-0.6, 0.5, -0.5}, {0, 0.9, -0.3}};
                              const double eye[] = {90, -130, 120}, forward[] = {-90, 130, -108}, up[] = {0, 0, 1};
                              for (int i = 0; i < 3; ++i) {
                                RDView* const w = rd_createView();
                                const double at[] = {-30.0 + 30 * i, -10.0 + 25 * i, 30};
                                const float soft[] = {0.2f, 0.2f, 0.2f, 1};
                                rd_attachViewlet(v, w, at, 30, 26, nullptr, papers[i]);
                                rd_defineCamera(w, eye, forward, up, -52, 52, -45, 45, 60, 400, 195, i != 1);
                                rd_viewSmooth(w, 0, 0);
                                rd_addAmbientLight(w, soft);
                                rd_addLight(w, colours[i], 0, nullptr, directions[i], 0, 0);
                                s.room(w, i == 2);
                              }
                              s.show(v);
                            }};

// Faces that come after lines share a draw with them.
static const Scene beyond{"faces beyond the border between lines", {.levels = 2, .others = 1e-4}, [](Stage& s) {
                            RDView* const v = s.solid();
                            const double eye[] = {0, 0, 0}, forward[] = {0, 0, -1}, up[] = {0, 1, 0};
                            rd_defineCamera(v, eye, forward, up, -52, 52, -39, 39, 60, 400, 195, 1);
                            rd_viewWireframe(v, 0, 0);
                            s.line(v, s.red, {-20, -10, -180, 20, 10, -180});
                            s.shape(v, s.grey, {46.9, -43, -180, 52.2, -31.2, -174, 44, -16, -188.8});
                            s.show(v);
                          }};

// Clips, which give them another look, come between those that cross.
static const Scene behindOthers{
    "lines behind others and a clip", {.levels = 4, .others = 1e-4}, [](Stage& s) {
      RDView* const v = s.solid();
      rd_viewWireframe(v, 0, 0);
      const auto grid = [&](const RDMatSymb* look, double z) {
        for (double at = -40; at <= 40; at += 10)
          s.line(v, look, {at, -z, z, at + 9, z, z + 1}), s.line(v, look, {-40, at, z, 40, at + 9, z});
      };
      RDElement* const frame = s.begin(s.grey);
      const double corners[] = {-30, -30, 20, 30, -30, 20, 30, 30, 20, -30, 30, 20};
      rd_addShape(frame, 4, corners, 1), rd_endElement(frame);
      rd_defineTransClipFill(v, 1, 0, nullptr, 0, frame);
      grid(s.red, 30);
      rd_pushTransClip(v, 1), grid(s.blue, 20), rd_popAll(v);
      grid(rd_defineMatSymb(0x40A000, 0, 4, 0), 10);
      s.show(v);
    }};

// Solids that are laid before or behind everything hide their own backs, and shadows fall on them.
static void layers(Stage& s, RDView* v) {
  rd_projectDepth(v, -0.5);
  s.floor(v, s.grey, 0, 8);
  s.box(v, s.blue, {-30, 20, 0}, 12, 30);
  rd_projectDepth(v, 0);
  s.tower(v, s.red, {10, 10, 0}, 14, 6, 40);
  rd_projectDepth(v, 0.3);
  s.tower(v, s.blue, {25, -5, 0}, 8, 12, 20);
  s.box(v, s.grey, {-10, -25, 5}, 6, 14);
  s.shape(v, s.greenGlass, {-35, -35, 0, 0, -35, 0, 0, -35, 30, -35, -35, 30});
  rd_projectDepth(v, 0);
  s.show(v);
}
static const Scene layersInSpace{
    "solids in layers", {.levels = 4, .others = 2e-3}, [](Stage& s) { layers(s, s.solid(true, 1)); }};
static const Scene layersInParallel{
    "solids in parallel layers", {.levels = 4, .others = 2e-3}, [](Stage& s) { layers(s, s.solid(false)); }};
static const Scene shadowedLayers{
    "shadows on layers", {.levels = 4, .others = 2e-3}, [](Stage& s) { layers(s, s.shadowed(2)); }};
// Edges wait for all of the light.
static const Scene sortedLayers{"shadows and edges on sorted layers", {.levels = 4, .others = 2e-3}, [](Stage& s) {
                                  RDView* const v = s.shadowed(2);
                                  rd_viewPhong(v, 0, 0x80000000 | 1), rd_setDispListAttributes(v, 1);
                                  layers(s, v);
                                }};
static const Scene hidingLayer{"shadows on a layer before their casters", {.levels = 4, .others = 2e-3}, [](Stage& s) {
                                 RDView* const v = s.shadowed(1);
                                 rd_projectDepth(v, 0.5);
                                 s.floor(v, s.grey, 0, 8);
                                 rd_projectDepth(v, 0);
                                 s.tower(v, s.blue, {-15, 0, -10}, 16, 6, 40);
                                 s.box(v, s.red, {25, 5, -4}, 11, 26);
                                 s.show(v);
                               }};
