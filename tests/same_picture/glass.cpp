// What shows through, and what throws shadows.
#include "tests/same_picture/scene.h"

static const Scene glass{"glass behind glass", {.levels = 4}, [](Stage& s) {
                           RDView* const v = s.solid();
                           s.room(v, true);
                           s.show(v);
                         }};

static const Scene unlitGlass{"unlit glass", {.levels = 4}, [](Stage& s) {
                                RDView* const v = s.solid(true, 32);
                                s.room(v, true);
                                s.show(v);
                              }};

// Each pass over the glass must see it at the same depths, however unevenly it is lit.
static const Scene sheetsBesideALamp{"glass sheets beside a lamp", {.levels = 255, .litAtCorners = 4}, [](Stage& s) {
                                       RDView* const v = s.solid();
                                       const float warm[] = {0.8f, 0.7f, 0.5f, 1};
                                       const double place[] = {-20, 35, 15}, along[] = {90, 0, 0};
                                       rd_addLight(v, warm, 0, place, nullptr, 0, 0);
                                       RDElement* const bent = s.begin(s.greenGlass);
                                       const double hood[] = {-50, -40, 0, -50, -40, 40, -50, 40, 40, -50, 40, 0};
                                       rd_beginSweepExtrude(bent, along, nullptr, 1, 0);
                                       rd_addLineStrip(bent, 4, hood);
                                       rd_endSweep(bent);
                                       s.end(v, bent);
                                       s.show(v);
                                     }};

static const Scene oneShadow{"one shadow", {.levels = 4}, [](Stage& s) {
                               RDView* const v = s.shadowed(1);
                               s.room(v, false);
                               s.show(v);
                             }};

static const Scene copies{"faces in one place", {.levels = 4}, [](Stage& s) {
                            RDView* const v = s.shadowed(2);
                            for (const RDMatSymb* symbology : {s.red, s.grey, s.blue})
                              s.box(v, symbology, {0, 0, 0}, 20, 30);
                            s.show(v);
                          }};

static const Scene twoShadows{"two shadows", {.levels = 4}, [](Stage& s) {
                                RDView* const v = s.shadowed(2);
                                s.room(v, false);
                                s.show(v);
                              }};
static const Scene glassShadows{"shadows under glass", {.levels = 4}, [](Stage& s) {
                                  RDView* const v = s.shadowed(2);
                                  s.room(v, true);
                                  s.show(v);
                                }};

static const Scene glassEdges{"edges of glass", {.levels = 8, .others = 2e-3}, [](Stage& s) {
                                RDView* const v = s.solid(true, 1);
                                s.room(v, true);
                                const RDMatSymb* const thin = rd_defineMatSymb(0x80C00000, 0, 1, 0);
                                const RDMatSymb* const wide = rd_defineMatSymb(0x800000C0, 0, 5, 0);
                                s.line(v, thin, {-50, -50, 10, 50, -40, 40, -40, 20, 50});
                                s.line(v, wide, {-50, -40, 20, 40, -50, 15, -30, 10, 60});
                                s.show(v);
                              }};

// Aslant, so that lines are not as deep as the fill beside their middle.
static const Scene outlinedGlass{"outlined glass", {.levels = 8, .others = 1e-4}, [](Stage& s) {
                                   RDView* const v = s.solid(false);
                                   rd_viewWireframe(v, 0, 1);
                                   const std::vector<double> pane{-40, -30, -20, 30, -40, 10, 45, 20, 38, -25, 30, 8};
                                   s.shape(v, rd_defineMatSymb(0x80C00000, 0x8040A0F0, 5, 0), pane);
                                   std::vector<double> behind = pane;
                                   for (size_t i = 0; i < pane.size(); ++i) behind[i] = pane[i] * 0.7 - 15;
                                   s.shape(v, rd_defineMatSymb(0x800000C0, 0x8040F0A0, 1, 0), behind);
                                   s.show(v);
                                 }};
