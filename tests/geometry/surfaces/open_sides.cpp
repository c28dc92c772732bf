// Faces of a surface share whole sides. Those that one face has alone are its outline and its holes, and no slits.
#include <gtest/gtest.h>

#include <map>
#include <tuple>

#include "base/restore.h"
#include "displaylist/element.h"
#include "draw/draw_context.h"
#include "tests/geometry/surfaces/host_surface.h"
#include "tests/support/bound_view.h"
#include "tests/support/recording_fx.h"
#include "view/view.h"

namespace {

class OpenSides : public RecordingFx {
 public:
  void surface(const TessLists& lists) override {
    const auto addSides = [this](const auto& face) {
      const size_t n = std::size(face.vertex);
      for (size_t i = 0; i < n; ++i) add(face.vertex[i]->position, face.vertex[(i + 1) % n]->position);
    };
    forEachNode(lists.triangles, lists.triangleCount, addSides);
    forEachNode(lists.quads, lists.quadCount, addSides);
  }
  double length() const {
    double sum = 0;
    for (const auto& [side, faces] : sides_)
      if (faces % 2) sum += ::length(placeOf(side.second) - placeOf(side.first));
    return sum;
  }

 private:
  using Place = std::tuple<float, float, float>;
  static Vec3d placeOf(const Place& p) { return {std::get<0>(p), std::get<1>(p), std::get<2>(p)}; }
  void add(Vec3f p, Vec3f q) {
    const Place a{p.x, p.y, p.z}, b{q.x, q.y, q.z};
    if (a != b) ++sides_[std::minmax(a, b)];
  }
  std::map<std::pair<Place, Place>, int> sides_;
};

TEST(Surface, HasNoOpenSidesWithinIt) {
  using Loop = std::vector<Vec2d>;
  const auto rectangle = [](double x0, double y0, double x1, double y1) {
    return Loop{{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}};
  };
  const auto circle = [](double x, double y, double radius, int corners) {
    Loop loop;
    for (int i = 0; i < corners; ++i)
      loop.push_back({x + radius * std::cos(2 * M_PI * i / corners), y + radius * std::sin(2 * M_PI * i / corners)});
    return loop;
  };
  // Patches meet at thirds.
  const double third = 1 / 3.0;
  const struct {
    const char* what;
    Loop hole;
  } cases[] = {{"above a border", rectangle(0.4, third, 0.6, 0.5)},
               {"below a border", rectangle(0.4, 0.5, 0.6, 2 * third)},
               {"right of a border", rectangle(third, 0.4, 0.5, 0.6)},
               {"left of a border", rectangle(0.5, 0.4, 2 * third, 0.6)},
               {"just over a border", circle(0.5, 0.5, 0.1669, 200)},
               {"across borders", circle(0.4, 0.6, 0.2, 40)},
               {"with two corners almost in one place", {{0.4, 0.4}, {0.6, 0.45}, {0.60001, 0.450005}, {0.45, 0.6}}}};
  for (const int order : {4, 2})  // from row to row; with 2 all lines that way are straight
    for (const auto& [what, hole] : cases)
      for (const bool perspective : {false, true}) {
        HostSurface wave{{4, order}, {6, order + 2}, {}, {}, {}, {evenKnots(4, 6), evenKnots(order, order + 2)}, true};
        for (int j = 0; j < order + 2; ++j)
          for (int i = 0; i < 6; ++i)
            wave.poles.push_back({i * 40.0, j * 200.0 / (order + 1), 40 * std::sin(i * 2 + j)});
        BoundView view(200, 200);
        const double eye[] = {100, 20, 250}, ahead[] = {0, 0.3, -1}, up[] = {0, 1, 0};
        if (perspective) rd_defineCamera(view.view, eye, ahead, up, -1, 1, -1, 1, 1, 1000, 2, 1);
        rd_viewSmooth(view.view, 0, 0);
        RDElement* const e = view.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* open) {
          wave.add(open, [&] { rd_addBSplineTrim(open, int(hole.size()), &hole[0].x); });
        });
        view.paint();
        OpenSides sides;
        const Restore painting(view.view->drawContext.fx, static_cast<RDFX*>(&sides));
        e->geometry->draw(view.view->drawContext);
        double exact = 0;
        for (const Loop& loop : {hole, rectangle(0, 0, 1, 1)})
          for (size_t i = 0; i < loop.size(); ++i)
            for (double t = 0; t < 1; t += 0.01) {
              const Vec2d from = loop[i], way = loop[(i + 1) % loop.size()] - from;
              const auto at = [&](double k) { return wave.point(from.x + way.x * k, from.y + way.y * k); };
              exact += length(at(t + 0.01) - at(t));
            }
        EXPECT_NEAR(sides.length(), exact, 0.01 * exact) << what << (perspective ? " in perspective, " : ", ") << order;
      }
}

}  // namespace
