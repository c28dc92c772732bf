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

static const Scene oneShadow{"one shadow", {.levels = 4}, [](Stage& s) {
                               RDView* const v = s.shadowed(1);
                               s.room(v, false);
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
