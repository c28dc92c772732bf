// What shows through, and what throws shadows.
#include "tests/same_picture/scene.h"

static const Scene glass{"glass behind glass", {.levels = 4}, [](Stage& s) {
                           RDView* const v = s.solid();
                           // In what it draws, only this true sets the scene apart from the lit
                           // room in faces.cpp, which passes false.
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
                                       // The lamp hangs inside the hood that is built below: 5
                                       // from the sheet at y = 40, 75 from the one at y = -40 and
                                       // 25 under the top at z = 40. So the light on the sheets is
                                       // very uneven.
                                       const double place[] = {-20, 35, 15}, along[] = {90, 0, 0};
                                       rd_addLight(v, warm, 0, place, nullptr, 0, 0);
                                       RDElement* const bent = s.begin(s.greenGlass);
                                       const double hood[] = {-50, -40, 0, -50, -40, 40, -50, 40, 40, -50, 40, 0};
                                       // The line strip between begin and end is the profile. Its
                                       // three segments, carried 90 along x, become two upright
                                       // sheets and the one that joins them on top, from x = -50
                                       // to 40.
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
                            // All three boxes get the same place and sizes, so their faces
                            // coincide and depth cannot tell them apart. The order of this list is
                            // then all that distinguishes them.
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
                                // Seen from above, the first legs of the two lines cross near x =
                                // -2.6, where this one is at a height of about 24 and the wide one
                                // at about 17. They pass each other without meeting.
                                s.line(v, thin, {-50, -50, 10, 50, -40, 40, -40, 20, 50});
                                s.line(v, wide, {-50, -40, 20, 40, -50, 15, -30, 10, 60});
                                s.show(v);
                              }};

// Aslant, so that lines are not as deep as the fill beside their middle.
static const Scene outlinedGlass{"outlined glass", {.levels = 8, .others = 1e-4}, [](Stage& s) {
                                   RDView* const v = s.solid(false);
                                   rd_viewWireframe(v, 0, 1);
                                   // The four corners form a parallelogram: the edges from the
                                   // first to the second and from the fourth to the third are both
                                   // (70, -10, 30). That keeps the pane flat although each corner
                                   // has another height.
                                   const std::vector<double> pane{-40, -30, -20, 30, -40, 10, 45, 20, 38, -25, 30, 8};
                                   s.shape(v, rd_defineMatSymb(0x80C00000, 0x8040A0F0, 5, 0), pane);
                                   std::vector<double> behind = pane;
                                   // Every coordinate is scaled and shifted alike, so the second
                                   // pane stays flat and parallel to the first, smaller and about
                                   // 4.7 below its plane. The first corner goes from (-40, -30,
                                   // -20) to (-43, -36, -29).
                                   for (size_t i = 0; i < pane.size(); ++i) behind[i] = pane[i] * 0.7 - 15;
                                   s.shape(v, rd_defineMatSymb(0x800000C0, 0x8040F0A0, 1, 0), behind);
                                   s.show(v);
                                 }};

// Where they turn and end nothing of them meets its own depths.
static const Scene clearFrames{
    "half clear frames on the ground", {.levels = 8, .others = 2e-5}, [](Stage& s) {
      RDView* const v = s.solid();
      rd_viewWireframe(v, 0, 0);
      const RDMatSymb* const wide = rd_defineMatSymb(0x80C00000, 0, 12, 0);
      for (int i = 0; i < 12; ++i) {
        // Four columns and three rows, 20 apart. The corners lie 9 from the centre, so squares
        // side by side keep clear of each other. The turn a ends at 1.43, just short of the
        // quarter turn after which a square looks the same again, so all twelve stand differently.
        const double x = -27 + 20 * (i % 4), y = -27 + 20 * (i / 4), a = i * 0.13;
        Vec3d corners[4];
        for (int k = 0; k < 4; ++k)
          corners[k] = {x + 9 * std::cos(a + k * M_PI_2), y + 9 * std::sin(a + k * M_PI_2), 0};
        RDElement* const e = s.begin(wide);
        // Hands over the corners as one run of twelve doubles, which relies on Vec3d being just x,
        // y and z in that order with nothing between them.
        rd_addShape(e, 4, &corners[0].x, 0);
        s.end(v, e);
      }
      s.show(v);
    }};

// Where the middle of a wide line is covered, it still shows beside what covers it: also where it turns.
static const Scene coveredBends{"bends of half clear lines below others", {.levels = 6, .others = 2e-5}, [](Stage& s) {
                                  RDView* const v = s.flat(true);
                                  const RDMatSymb* const wide = rd_defineMatSymb(0x80A04000, 0, 20, 0);
                                  const RDMatSymb* const over = rd_defineMatSymb(0x604000A0, 0, 12, 0);
                                  for (int i = 0; i < 5; ++i) {
                                    const double x = 20 + 120 * i, top = 400;
                                    // The line goes to y = 400 and turns back. As its end moves
                                    // from y = 120 to 320, the angle at the turn opens from about
                                    // 18 to 48 degrees, so sharp and blunter bends are both drawn.
                                    // The 120.0 makes the sum a double: an int variable in this
                                    // braced list would be a narrowing conversion.
                                    s.line(v, wide, {x, 60, 0, x + 5, top, 0, x + 90, 120.0 + 50 * i, 0});
                                    // Lies 5 higher than the wide line and crosses it shortly
                                    // before the bend, at about y = 384 where the bend is at 400.
                                    // It is narrower, 12 against 20.
                                    s.line(v, over, {x - 20, top - 25, 5, x + 50, top, 5});
                                  }
                                  s.show(v);
                                }};

// What comes later lies over what came before, and nothing hides the other.
static void paintInOnePlane(Stage& s, void (*display)(RDView*)) {
  std::vector<uint8_t> photo, hatch;
  for (int i = 0; i < 32 * 32; ++i) {
    photo.insert(photo.end(), {160, uint8_t(i % 32 * 8), 0, uint8_t(i % 32 < 16 ? 255 : 128)});
    // Adding the row to the column moves the stripe by one pixel in each row, so the hatch runs
    // diagonally, and the remainder lets it go on across the edges of the tile. Row 0 is set in
    // columns 0 to 9, row 1 in 31 and 0 to 8.
    hatch.push_back((i + i / 32) % 32 < 10 ? 255 : 0);
  }
  constexpr uint32_t picture = 1, lines = 2, filling = 3;
  // The sixth argument goes with the layout of the data: 0 here with four bytes for each pixel, 5
  // for the hatch with a single one.
  rd_defineTile(picture, "photo", 32, 32, 1, 0, photo.data());
  rd_defineTexture(lines, "hatch", 32, 32, 1, 5, hatch.data());
  // The points after 40 matter: 1 / 40 in whole numbers would be 0 and the scale would vanish.
  const double finely[] = {1 / 40., 0, 0, 0, 1 / 40., 0};
  rd_setFillTexture(filling, lines, finely);
  RDView* const v = s.flat(true);
  // Light and display are set by the caller before anything is added. What follows is the same for
  // both scenes.
  display(v);
  const auto pane = [&](const RDMatSymb* symbology, double x, double y) {
    s.shape(v, symbology, {x, y, 0, x + 300, y, 0, x + 300, y + 200, 0, x, y + 200, 0});
  };
  pane(s.redGlass, 20, 20);
  RDElement* const e = s.begin(rd_defineMatSymb(0, 0xFFFFFF, 1, 0));
  // Corners of a mosaic go row by row, not round the edge as in pane: the third is below the
  // first, not below the second.
  const double corners[] = {200, 400, 0, 500, 400, 0, 200, 100, 0, 500, 100, 0};
  rd_addMosaic(e, 1, 1, &picture, corners);
  s.end(v, e);
  pane(s.greenGlass, 100, 150);
  pane(rd_defineFullMatSymb(0, 0x802000, 1, 0, 0, 0, 0, 0, filling, 0), 250, 230);
  // The id 3 already carries the fill texture set above. Here it gets line finishes too, before
  // the symbology that uses it for a line is defined.
  rd_defineLineFinishes(filling, 1, 2, 2.1);
  const RDMatSymb* const finished = rd_defineFullMatSymb(0x60C08000, 0, 9, 0, 0, 0, 0, 0, filling, 0);
  s.line(v, finished, {60, 60, 0, 400, 300, 0, 600, 120, 0});
  // Everything here has z = 0, so only the order of these calls decides what lies on top. At (350,
  // 240) the photo, the green glass, the hatched pane and this one lie over each other in that
  // order; moving a call changes the picture.
  pane(s.blueGlass, 330, 50);
  s.show(v);
}
static const Scene drawnPlane{"half clear things in one plane", {.levels = 6}, [](Stage& s) {
                                paintInOnePlane(s, [](RDView* v) { rd_viewWireframe(v, 0, 0); });
                              }};
static const Scene litPlane{"half clear things in one plane in shadows", {.levels = 4}, [](Stage& s) {
                              // The parameter is a plain function pointer, so this lambda must not
                              // capture anything; the light's values are therefore its own locals.
                              paintInOnePlane(s, [](RDView* v) {
                                const float bright[] = {1, 1, 1};
                                const double falls[] = {0.5, 0.3, -0.8};
                                rd_viewPhong(v, 0, 0);
                                rd_addSolarLight(v, bright, falls);
                              });
                            }};

// Beside a nearer one that covers its middle a wide line is seen.
static const Scene crossedLines{
    "wide clear lines behind others", {.levels = 8, .others = 1e-4}, [](Stage& s) {
      RDView* const v = s.flat();
      // The view reaches from z = -10 to 10, so both lines, at -5 and 5, lie well inside its
      // depth.
      const double p[] = {0, 0, -10}, q[] = {Stage::width, 0, -10}, r[] = {0, Stage::height, -10}, top[] = {0, 0, 10};
      rd_defineFrustum(v, p, q, r, top, 1);
      const RDMatSymb* const wide = rd_defineMatSymb(0x60C00000, 0, 31, 0);
      const RDMatSymb* const narrow = rd_defineMatSymb(0x600000C0, 0, 9, 0);
      s.line(v, wide, {50, 200, -5, 400, 240, -5, 600, 100, -5});
      // The first leg follows the middle of the wide line closely: at x = 50 it is at y = 198.6
      // against 200, at x = 400 at 240.6 against 240. The wide line, 31 against 9, then sticks out
      // on both sides. After that the two part.
      s.line(v, narrow, {20, 195, 5, 420, 243, 5, 500, 400, 5});
      s.show(v);
    }};

// Its turn comes between those of the two areas.
static const Scene lineBelowGlass{
    "a clear line between a roof and glass in a plan", {.levels = 4}, [](Stage& s) {
      RDView* const v = s.flat();
      const auto area = [&](const RDMatSymb* symbology, double x, double z) {
        s.shape(v, symbology, {x, 50, z, x + 230, 50, z, x + 230, 400, z + 3, x, 400, z + 3});
      };
      // The glass is at heights 4 to 7 and is added before the roof at -8 to -5, so the order of
      // adding is not the order of depth.
      area(s.redGlass, 220, 4), area(s.grey, 190, -8);
      // At z = -3 the line fits between the two areas. Along it come bare ground up to x = 190,
      // the roof alone below it to 220, roof and glass to 420, and glass alone above it to 450.
      s.line(v, rd_defineMatSymb(0x60FF0000, 0, 1, 0), {50, 200, -3, 600, 200, -3});
      s.show(v);
    }};
