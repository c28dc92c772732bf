// Faces are lit on the side that is seen, wherever their normals point.
#include "tests/same_picture/scene.h"

static void paintBothSides(Stage& s, bool perspective) {
  RDView* const v = s.solid(perspective);
  const float soft[] = {0.2f, 0.2f, 0.2f, 1}, warm[] = {0.8f, 0.7f, 0.5f, 1};
  const double down[] = {0.5, 0.45, -0.8};
  rd_addAmbientLight(v, soft);
  rd_addLight(v, warm, 0, nullptr, down, 0, 0);

  const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, foot[] = {-25, -15, 0}, top[] = {-25, -15, 30};
  RDElement* const pipe = s.begin(s.blue);
  rd_addCone(pipe, x, y, foot, top, 16, 16, 0);
  s.end(v, pipe);

  for (const double up : {1.0, -1.0}) {
    const double at = up > 0 ? 10 : 35;
    const double points[] = {at, -40, 5, at + 20, -40, 15, at + 20, 0, 15, at, 0, 5};
    const double normals[] = {-0.4 * up, 0, 0.9 * up, -0.4 * up, 0, 0.9 * up,
                              -0.4 * up, 0, 0.9 * up, -0.4 * up, 0, 0.9 * up};
    RDElement* const mesh = s.begin(s.red);
    rd_addPolys(mesh, 4, 0, nullptr, 4, points, normals, nullptr, nullptr);
    s.end(v, mesh);
  }
  s.shape(v, s.grey, {-40, 25, 0, 0, 25, 0, 0, 40, 30, -40, 40, 30});
  s.shape(v, s.grey, {5, 40, 30, 45, 40, 30, 45, 25, 0, 5, 25, 0});
  s.show(v);
}

static const Scene near{"both sides", {.levels = 4, .others = 1e-4}, [](Stage& s) { paintBothSides(s, true); }};
static const Scene far{
    "both sides in a parallel view", {.levels = 4, .others = 1e-4}, [](Stage& s) { paintBothSides(s, false); }};
