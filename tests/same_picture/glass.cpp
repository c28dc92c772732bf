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
