// Lights and materials.
#include "tests/same_picture/scene.h"

// Small faces, for the software back end lights corners.
static void lightOnFloor(Stage& s, bool perspective, void (*add)(RDView*)) {
  RDView* const v = s.solid(perspective);
  const float soft[] = {0.2f, 0.2f, 0.2f, 1};
  // Comes before the scene's own lights, so that each scene has it even when its add does nothing,
  // as in the parallel view. The function add is called without a check and must not be null.
  rd_addAmbientLight(v, soft);
  add(v);
  s.floor(v, s.grey, 0, 80);
  s.show(v);
}

static const Scene directional{"directional light", {.levels = 2}, [](Stage& s) {
                                 lightOnFloor(s, true, [](RDView* v) {
                                   const float warm[] = {0.8f, 0.7f, 0.5f, 1}, cold[] = {0.2f, 0.3f, 0.5f, 1};
                                   const double one[] = {0.5, 0.45, -0.8}, other[] = {-0.8, 0.2, -0.4};
                                   // A light with a direction but no place. The two fall from
                                   // nearly opposite sides, and the vectors are not of unit
                                   // length: about 1.05 and 0.92.
                                   rd_addLight(v, warm, 0, nullptr, one, 0, 0);
                                   rd_addLight(v, cold, 0, nullptr, other, 0, 0);
                                 });
                               }};

static const Scene pointLight{"point light", {.levels = 2}, [](Stage& s) {
                                lightOnFloor(s, true, [](RDView* v) {
                                  const float warm[] = {0.8f, 0.7f, 0.5f, 1};
                                  const double place[] = {-10, -20, 30};
                                  // A light with a place but no direction, so it shines from a
                                  // point 30 above z = 0.
                                  rd_addLight(v, warm, 0, place, nullptr, 0, 0);
                                });
                              }};

static const Scene spotLight{"spot light", {.levels = 2}, [](Stage& s) {
                               lightOnFloor(s, true, [](RDView* v) {
                                 const float warm[] = {0.8f, 0.7f, 0.5f, 1};
                                 // With both a place and a direction the light is a spot. Its axis
                                 // sinks 50 while moving 5 along x and 10 along y, so it meets z =
                                 // 0 at (-5, -10). Of the lights here only this one gives the last
                                 // two arguments values other than 0.
                                 const double place[] = {-10, -20, 50}, direction[] = {0.1, 0.2, -1};
                                 rd_addLight(v, warm, 0, place, direction, 1.1, 0.5);
                               });
                             }};

// Seen whole and cut by the sides of the view; D3D11Glib lights their pixels.
static const Scene wallsInALamp{"walls beside a lamp", {.levels = 255, .litAtCorners = 2}, [](Stage& s) {
                                  RDView* const v = s.solid();
                                  const float warm[] = {0.8f, 0.7f, 0.5f, 1};
                                  // Close to the corner of the walls: 10 from the blue one at y =
                                  // 45, 30 from the red one at x = -50, 15 above the ground and
                                  // half as high as the walls.
                                  const double place[] = {-20, 35, 15};
                                  rd_addLight(v, warm, 0, place, nullptr, 0, 0);
                                  s.shape(v, s.grey, {-50, -40, 0, 40, -40, 0, 40, 45, 0, -50, 45, 0});
                                  const double foot[] = {-50, 45, 0, 40, 45, 0}, up[] = {0, 0, 30};
                                  RDElement* const swept = s.begin(s.blue);
                                  // The foot line is the profile and up the way it is carried,
                                  // which makes a wall 90 long and 30 high. The strip must be
                                  // added between begin and end of the sweep, and the sweep closed
                                  // before the element.
                                  rd_beginSweepExtrude(swept, up, nullptr, 1, 0);
                                  rd_addLineStrip(swept, 2, foot);
                                  rd_endSweep(swept);
                                  s.end(v, swept);
                                  // Shares the upright edge at (-50, 45) with the blue wall but
                                  // runs on to y = -300, far past the ground, which ends at -40.
                                  // This is the wall that the side of the view cuts.
                                  s.shape(v, s.red, {-50, -300, 0, -50, 45, 0, -50, 45, 30, -50, -300, 30});
                                  s.show(v);
                                }};

static const Scene parallelLight{
    "ambient light in a parallel view", {.levels = 2}, [](Stage& s) { lightOnFloor(s, false, [](RDView*) {}); }};

// Each adds less than a level.
static const Scene weakLamps{"many weak lamps", {.levels = 1, .others = 2e-3}, [](Stage& s) {
                               RDView* const v = s.shadowed(1);
                               // The strongest part is 0.004 of 255, about one level. The lights
                               // fall aslant, and on level ground the cosine 1.5 / 1.8 leaves some
                               // 0.85 of that. Rounding after each lamp would therefore lose or
                               // double its share, while all 60 together come to about 50 levels
                               // on white.
                               const float weak[] = {0.004f, 0.003f, 0.002f, 1};
                               for (int i = 0; i < 60; ++i) {
                                 // Dividing by 9.0 rather than 9 keeps the fraction. The last
                                 // angle, 59 / 9 = 6.56, is a little over a full turn, so the
                                 // lamps stand all around.
                                 const double falls[] = {std::cos(i / 9.0), std::sin(i / 9.0), -1.5};
                                 rd_addLight(v, weak, 1, nullptr, falls, 0, 0);
                               }
                               s.floor(v, s.grey, 0);
                               s.box(v, s.red, {15, 5, 0}, 14, 30);
                               s.show(v);
                             }};

// Makes a plan view with shading and a sun, and leaves it to the caller to add elements and show
// it. The sun sinks 0.8 while moving 0.5 along x and -0.4 along y, so a shadow shifts by 0.625 and
// -0.5 for each unit of height. The flags go unchanged to rd_viewPhong.
static RDView* planInTheSun(Stage& s, uint32_t flags = 0) {
  RDView* const v = s.flat();
  const float sun[] = {1, 1, 1};
  const double falls[] = {0.5, -0.4, -0.8};
  rd_viewPhong(v, 0, flags);
  rd_addSolarLight(v, sun, falls);
  return v;
}

static const Scene sunnyPlan{"a plan in the sun", {.levels = 4, .others = 1e-3}, [](Stage& s) {
                               RDView* const v = planInTheSun(s);
                               s.shape(v, s.grey, {40, 40, -8, 600, 40, -8, 600, 440, -8, 40, 440, -8});
                               // One above the ground, and 15 below the red roof, under which it
                               // runs from about x = 245 to 400.
                               s.line(v, s.blue, {20, 60, -7, 620, 300, -7});
                               // Being 16 above the ground, the roof throws its shadow 10 further
                               // along x and 8 back along y, so a narrow strip of it shows beside
                               // two edges. The line after it lies one above the roof.
                               s.shape(v, s.red, {200, 150, 8, 400, 150, 8, 400, 300, 8, 200, 300, 8});
                               s.line(v, s.blue, {20, 200, 9, 620, 240, 9});
                               s.show(v);
                             }};

// They wait for the light: the ground that follows in their plane does not, nor does a veil over them end that.
static const Scene surveyed{"points on the ground in the sun", {.levels = 4, .others = 1e-3}, [](Stage& s) {
                              RDView* const v = planInTheSun(s, 0x80000001);
                              // All at the height of the ground that is added after them. The last
                              // one, (500, 200), is right under the middle of the veil, which lies
                              // 3 higher; the roof covers none of them.
                              const double points[] = {100, 100, -8, 300, 330, -8, 500, 200, -8};
                              RDElement* const e = s.begin(rd_defineMatSymb(0x0000FF, 0, 9, 0));
                              rd_addPoints(e, 3, points, nullptr), s.end(v, e);
                              s.shape(v, s.grey, {40, 40, -8, 600, 40, -8, 600, 440, -8, 40, 440, -8});
                              s.shape(v, s.red, {200, 150, 8, 400, 150, 8, 400, 300, 8, 200, 300, 8});
                              // One value for each of the 16 by 16 pixels of the texture defined
                              // below; the count must change with its size.
                              const std::vector<uint32_t> veil(256, 0x80FFC0C0);
                              const uint32_t picture = 7;
                              const double corners[] = {450, 150, -5, 550, 150, -5, 450, 250, -5, 550, 250, -5};
                              rd_defineTexture(picture, nullptr, 16, 16, 1, 7, veil.data());
                              RDElement* const over = s.begin(s.grey);
                              rd_addMosaic(over, 1, 1, &picture, corners), s.end(v, over);
                              s.show(v);
                            }};

// Without their fills they keep the colour of the highlight in all lights.
static const Scene highlighted{
    "highlighted outlines in the sun", {.levels = 4, .others = 1e-3}, [](Stage& s) {
      RDView* const v = s.shadowed(2);
      const float orange[] = {1, 0.5f, 0};
      rd_setHighlightMode(v, 0, 1, orange, orange);
      s.floor(v, s.grey, 0, 8);
      s.box(v, s.blue, {-20, 0, 0}, 12, 20);
      RDElement* const e = s.begin(s.red);
      const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, foot[] = {20, 0, 2}, top[] = {20, 0, 30};
      rd_addCone(e, x, y, foot, top, 12, 6, 1);
      // Ended and assigned by hand instead of through s.end, to pass the 2 that sets this element
      // apart from the floor and the box. It must be ended before it is assigned.
      rd_endElement(e), rd_assignElementToView(v, e, 2);
      s.show(v);
    }};

// So many that counts of them in bytes begin anew.
static const Scene belowSheets{"the shadow of 255 sheets", {.levels = 2, .others = 1e-3}, [](Stage& s) {
                                 RDView* const v = planInTheSun(s);
                                 s.shape(v, s.grey, {40, 40, -9, 600, 40, -9, 600, 440, -9, 40, 440, -9});
                                 for (int i = 0; i < 255; ++i) {
                                   // Heights go from 8 to 9.27 in steps of 0.005; with 200 instead
                                   // of 200.0 most sheets would share a height. The strips are
                                   // only 6 wide, and their shadows move at least 10.6 along x, so
                                   // they fall wholly beside them and can be seen. Between about x
                                   // = 211.4 and 216.6 all 255 overlap, the most a byte can count
                                   // before it returns to 0.
                                   const double z = 8 + i / 200.0;
                                   s.shape(v, s.red, {200, 150, z, 206, 150, z, 206, 400, z, 200, 400, z});
                                 }
                                 s.show(v);
                               }};

static const Scene spheres{"spheres", {.levels = 32, .others = 1e-4, .mean = 2, .litAtCorners = 8}, [](Stage& s) {
                             RDView* const v = s.solid();
                             const double x[] = {1, 0, 0}, y[] = {0, 1, 0};
                             // Radii and places belong together by index. No sphere reaches below
                             // z = 0, where the two largest just touch it (16 at height 16, 24 at
                             // 24), and no two spheres meet.
                             const double radii[] = {2, 5, 9, 16, 24},
                                          places[][3] = {
                                              {-40, 30, 5}, {-35, 0, 8}, {-25, -35, 10}, {5, 25, 16}, {25, -20, 24}};
                             for (int i = 0; i < 5; ++i) {
                               RDElement* const e = s.begin(i & 1 ? s.red : s.blue);
                               rd_addSphere(e, x, y, places[i], radii[i], nullptr, nullptr);
                               s.end(v, e);
                             }
                             s.show(v);
                           }};
