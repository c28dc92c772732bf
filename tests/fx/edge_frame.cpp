// Edges over their own faces: whole where they can be seen, gone where they cannot.
#include <gtest/gtest.h>

#include <random>

#include "tests/display/definition.h"
#include "tests/support/bound_view.h"
#include "tests/support/solids.h"

namespace {

constexpr int side = 200;
constexpr uint32_t edgeColour = 0x0000FF;

struct Camera {
  Vec3d ahead, up, right, eye;
  bool perspective;

  Camera(const Vec3d& direction, bool hasPerspective) : ahead(normalized(direction)), perspective(hasPerspective) {
    right = normalized(cross(ahead, std::abs(ahead.z) < 0.9 ? Vec3d{0, 0, 1} : Vec3d{1, 0, 0}));
    up = cross(right, ahead);
    eye = ahead * -500.0;
  }
  void set(RDView* view) const {
    rd_defineCamera(view, &eye.x, &ahead.x, &up.x, -100, 100, -100, 100, 100, 1000, 500, perspective);
  }
  Vec2d pixel(const Vec3d& p) const {
    const Vec3d d = p - eye;
    const double k = perspective ? 500 / dot(d, ahead) : 1;
    return {side / 2 + dot(d, right) * k, side / 2 - dot(d, up) * k};
  }
  // How much a face at a point turns to the eye.
  double facing(const Vec3d& normal, const Vec3d& p) const {
    return dot(normal, perspective ? normalized(eye - p) : -ahead);
  }
};

// Any direction; on a floor one in four sees it almost edge-on.
Camera anyCamera(std::mt19937& random, int turn, bool floor, bool perspective) {
  std::normal_distribution<double> direction;
  Vec3d ahead{direction(random), direction(random), direction(random)};
  if (floor && turn % 4 == 0) ahead.z = -std::tan((turn / 4 % 10 + 1) * M_PI / 360) * std::hypot(ahead.x, ahead.y);
  return {ahead, perspective};
}

// An edge of a convex solid with the normals of its two faces.
struct Edge {
  Vec3d a, b, n1, n2;
  bool crease = true;  // else it shows only on the silhouette
};

const Vec3d boxCentre = {10, -5, 12};
constexpr double boxSize[] = {45, 30, 24};
Vec3d boxCorner(int i) {
  return boxCentre +
         Vec3d{i & 1 ? boxSize[0] : -boxSize[0], i & 2 ? boxSize[1] : -boxSize[1], i & 4 ? boxSize[2] : -boxSize[2]};
}
std::vector<Edge> boxEdges() {
  std::vector<Edge> edges;
  for (int axis = 0; axis < 3; ++axis)
    for (int i = 0; i < 8; ++i) {
      if (i >> axis & 1) continue;
      Edge edge{boxCorner(i), boxCorner(i | 1 << axis), {}, {}};
      const int u = (axis + 1) % 3, v = (axis + 2) % 3;
      edge.n1[size_t(u)] = i >> u & 1 ? 1 : -1, edge.n2[size_t(v)] = i >> v & 1 ? 1 : -1;
      edges.push_back(edge);
    }
  return edges;
}
void addBox(RDElement* e) {
  double points[8][3];
  for (int i = 0; i < 8; ++i)
    for (size_t k = 0; k < 3; ++k) points[i][k] = boxCorner(i)[k];
  const int32_t quads[] = {1, 3, 4, 2, 5, 6, 8, 7, 1, 2, 6, 5, 3, 7, 8, 4, 1, 5, 7, 3, 2, 4, 8, 6};
  rd_addPolys(e, 4, 24, quads, 8, points[0], nullptr, nullptr, nullptr);
}

// The same box, whose sides are drawn by themselves.
void addBoxOfShapes(RDElement* e) {
  constexpr int sides[6][4] = {{0, 1, 3, 2}, {4, 5, 7, 6}, {0, 1, 5, 4}, {2, 3, 7, 6}, {0, 2, 6, 4}, {1, 3, 7, 5}};
  for (const auto& s : sides) {
    const Vec3d corners[] = {boxCorner(s[0]), boxCorner(s[1]), boxCorner(s[2]), boxCorner(s[3])};
    rd_addShape(e, 4, &corners[0].x, 1);
  }
}
void addExtrudedBox(RDElement* e) {
  const Vec3d profile[] = {boxCorner(0), boxCorner(1), boxCorner(3), boxCorner(2)}, up{0, 0, 2 * boxSize[2]};
  rd_beginSweepExtrude(e, &up.x, nullptr, 1, 1);
  rd_addShape(e, 4, &profile[0].x, 1);
  rd_endSweep(e);
}

const TestCone cone{.foot = {10, -5, -12}, .up = {0, 0, 60}, .side = {50, 0, 0}, .top = 0.4f, .segments = {20, 20}};
std::vector<Edge> coneEdges() {
  std::vector<Edge> edges;
  const auto at = [](double turn, bool top) {
    const double r = top ? 20 : 50;
    return Vec3d{10 + r * std::cos(turn), -5 + r * std::sin(turn), top ? 48.0 : -12.0};
  };
  const double step = 2 * M_PI / 20;
  const auto sideNormal = [&](int i) {
    const double middle = step * (i + 0.5);
    return normalized(Vec3d{60 * std::cos(middle), 60 * std::sin(middle), 30 * std::cos(step / 2)});
  };
  for (int i = 0; i < 20; ++i) {
    edges.push_back({at(i * step, false), at((i + 1) * step, false), sideNormal(i), {0, 0, -1}});
    edges.push_back({at(i * step, true), at((i + 1) * step, true), sideNormal(i), {0, 0, 1}});
    edges.push_back({at(i * step, false), at(i * step, true), sideNormal(i - 1), sideNormal(i), false});
  }
  return edges;
}

void drawWithEdges(RDDrawContext& context, const auto& solid) {
  if (!context.passNow(context.pass.fill)) return;
  context.fx->setShadingParams(context.edgesOn, true);
  solid.draw(context, context.edgesOn);
  context.fx->setShadingParams(false, true);
}

struct Window : BoundView {
  Window(const Camera& camera, bool floor, int edgeWidth = 1) : BoundView(side, side) {
    camera.set(view);
    rd_viewSmooth(view, 0, 1);
    rd_setEdgeOverrides(view, 0, rd_defineMatSymb(0xFF0000, 0xFF0000, edgeWidth, 0), 0x11, nullptr, 0, 0);
    if (!floor) return;
    element(rd_defineMatSymb(0xC8D8C8, 0xC8D8C8, 1, 0), [](RDElement* e) {
      const double points[] = {-500, -500, -12, 500, -500, -12, 500, 500, -12, -500, 500, -12};
      const int32_t quad[] = {-1, -2, -3, -4};
      rd_addPolys(e, 4, 4, quad, 4, points, nullptr, nullptr, nullptr);
    });
  }
};

struct Missing {
  int edgeWidth = 1, gaps = 0, seen = 0, leaks = 0, hidden = 0;
};

// Compares a picture with the edges that a convex solid must show. Hidden ones are left out, or have their own colour.
void compare(const Picture& picture, const Camera& camera, const std::vector<Edge>& edges, bool floor, Missing& total,
             uint32_t hiddenColour = 0) {
  const auto isEdge = [&](const Vec2d& p, int reach, uint32_t colour = edgeColour) {
    const int x = int(std::lround(p.x)), y = int(std::lround(p.y));
    for (int dy = -reach; dy <= reach; ++dy)
      for (int dx = -reach; dx <= reach; ++dx)
        if (picture.at(x + dx, y + dy) == colour) return true;
    return false;
  };
  std::vector<Vec2d> shown;
  const auto walk = [&](const Edge& edge, auto visit) {
    const Vec2d a = camera.pixel(edge.a), b = camera.pixel(edge.b);
    const int steps = int(std::ceil(length(b - a)));
    for (int i = 0; i <= steps; ++i) visit(camera.pixel(edge.a + (edge.b - edge.a) * (double(i) / std::max(steps, 1))));
  };
  const auto isSeen = [&](const Edge& edge) {
    const double f = camera.facing(edge.n1, edge.a), g = camera.facing(edge.n2, edge.a);
    return edge.crease ? std::max(f, g) > 0 : (f > 0) != (g > 0);
  };
  if (floor && camera.facing({0, 0, 1}, {0, 0, -12}) <= 0) return;
  for (const Edge& edge : edges)
    if (isSeen(edge)) walk(edge, [&](const Vec2d& p) { shown.push_back(p); });
  for (const Edge& edge : edges) {
    if (isSeen(edge)) {
      int missing = 0;
      walk(edge, [&](const Vec2d& p) {
        ++total.seen;
        missing = isEdge(p, 1) ? 0 : missing + 1;
        total.gaps += missing > 1;
      });
    } else if (edge.crease) {
      walk(edge, [&](const Vec2d& p) {
        for (const Vec2d& q : shown)
          if (length(p - q) < 3 + total.edgeWidth) return;
        ++total.hidden;
        total.leaks += isEdge(p, 0) || (hiddenColour && !isEdge(p, 1, hiddenColour));
      });
    }
  }
}

}  // namespace

TEST(EdgeFrame, ConvexSolidsShowTheirEdgesWholeAndNoHiddenOnes) {
  const std::vector<Edge> box = boxEdges(), rims = coneEdges();
  const RDMatSymb* grey = rd_defineMatSymb(0x909090, 0xC0C0C0, 1, 0);
  for (const auto& [floor, edgeWidth] : {std::pair(false, 1), {true, 1}, {true, 3}})
    for (const bool perspective : {false, true}) {
      Missing boxes{edgeWidth}, cones{edgeWidth};
      std::mt19937 random(5);
      for (int turn = 0; turn < 100; ++turn) {
        const Camera camera = anyCamera(random, turn, floor, perspective);
        Window first(camera, floor, edgeWidth), second(camera, floor, edgeWidth);
        first.element(grey, addBox);
        second.element(grey, [](RDElement* e) { addProbe(e, [](RDDrawContext& c) { drawWithEdges(c, cone); }); });
        const Picture pictures[] = {first.paint(), second.paint()};
        const int before = boxes.gaps + boxes.leaks + cones.gaps + cones.leaks;
        compare(pictures[0], camera, box, floor, boxes);
        compare(pictures[1], camera, rims, floor, cones);
        const char* folder = std::getenv("PICTURES");
        if (!folder || (turn > 1 && before == boxes.gaps + boxes.leaks + cones.gaps + cones.leaks)) continue;
        const std::string name = std::string(folder) + "/f" + char('0' + floor * edgeWidth) + char('0' + perspective) +
                                 "_" + std::to_string(turn);
        pictures[0].writePng(name + "box.png");
        pictures[1].writePng(name + "cone.png");
      }
      const char* where = floor ? " on a floor" : " alone";
      EXPECT_GT(boxes.seen, 10000);
      EXPECT_EQ(boxes.gaps, 0) << perspective << where << " of " << boxes.seen;
      EXPECT_EQ(boxes.leaks, 0) << perspective << where << " of " << boxes.hidden;
      EXPECT_EQ(cones.gaps, 0) << perspective << where << " of " << cones.seen;
      EXPECT_EQ(cones.leaks, 0) << perspective << where << " of " << cones.hidden;
    }
}

TEST(EdgeFrame, SolidsOfSeparateFacesShowTheirEdgesWhole) {
  const RDMatSymb* grey = rd_defineMatSymb(0x909090, 0xC0C0C0, 1, 0);
  for (const auto add : {addExtrudedBox, addBoxOfShapes})
    for (const bool floor : {false, true})
      for (const bool perspective : {false, true}) {
        Missing boxes;
        std::mt19937 random(5);
        for (int turn = 0; turn < 100; ++turn) {
          const Camera camera = anyCamera(random, turn, floor, perspective);
          Window window(camera, floor);
          window.element(grey, add);
          compare(window.paint(), camera, boxEdges(), floor, boxes);
        }
        const char* what = add == addExtrudedBox ? "extruded" : "of shapes";
        EXPECT_EQ(boxes.gaps, 0) << what << perspective << floor << " of " << boxes.seen;
        EXPECT_EQ(boxes.leaks, 0) << what << perspective << floor << " of " << boxes.hidden;
      }
}

TEST(EdgeFrame, AFloorLeavesEdgesTheirWidth) {
  for (const bool perspective : {false, true})
    for (const int width : {1, 2, 3, 5}) {
      std::mt19937 random(5);
      size_t alone = 0, onFloor = 0;
      for (int turn = 0; turn < 40; turn += 4) {
        const Camera camera = anyCamera(random, turn, true, perspective);
        for (const bool floor : {false, true}) {
          Window window(camera, floor, width);
          window.element(rd_defineMatSymb(0x909090, 0xC0C0C0, 1, 0), addBox);
          (floor ? onFloor : alone) += window.paint().count(edgeColour);
        }
      }
      EXPECT_EQ(onFloor, alone) << perspective << ' ' << width;
    }
}

TEST(EdgeFrame, LinesOnAFloorAreWhole) {
  for (const bool perspective : {false, true}) {
    std::mt19937 random(5);
    int missing = 0;
    for (int turn = 0; turn < 40; turn += 4) {
      const Camera camera = anyCamera(random, turn, true, perspective);
      Window window(camera, true);
      rd_setViewAttributes(window.view, rd_getViewAttributes(window.view) & ~0x100u);
      const Vec3d ends[] = {{-70, -40, -12}, {60, 50, -12}};
      window.element(rd_defineMatSymb(0x00FF00, 0, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, &ends[0].x); });
      const Picture picture = window.paint();
      const Vec2d a = camera.pixel(ends[0]), b = camera.pixel(ends[1]);
      const int most = int(std::max(std::abs(a.x - b.x), std::abs(a.y - b.y)));
      missing += std::max(most - int(picture.count(0x00FF00)), 0);
    }
    EXPECT_EQ(missing, 0) << perspective;
  }
}

// As in an elevation, where outlines of different colours stand in a row.
TEST(EdgeFrame, LinesCoverThoseThatRunAlongBehindThem) {
  constexpr uint32_t colours[] = {0x0000FF, 0x00FF00, 0xFF0000};
  const double depths[] = {40, 0, 0};  // of the last two, in one plane, the later one is on top
  for (const std::array<size_t, 3>& order : {std::array<size_t, 3>{0, 1, 2}, {1, 0, 2}, {1, 2, 0}})
    for (const int width : {1, 4}) {
      BoundView window(side, side);
      Camera({0, 1, 0}, false).set(window.view);
      rd_viewRasterHLine(window.view, 0, 0);
      for (const size_t i : order) {
        const double y = depths[i], frame[] = {-50, y, -30, 50, y, -30, 50, y, 30, -50, y, 30, -50, y, -30};
        window.element(rd_defineMatSymb(colours[i], 0, width, 0), [&](RDElement* e) { rd_addLineStrip(e, 5, frame); });
      }
      const Picture picture = window.paint();
      EXPECT_GT(picture.count(0x0000FF), 200u);
      EXPECT_EQ(picture.count(0x00FF00) + picture.count(0xFF0000), 0u) << order[0] << order[1] << ' ' << width;
    }
}

// A marking on a street, which lies over the edges of the ground.
TEST(EdgeFrame, MuchThinnerLinesLeaveEarlierOnesOverWhatLiesBelow) {
  for (const bool inPixels : {false, true})
    for (const double width : {0.8, 2.0}) {
      BoundView window(side, side);
      Camera({0, 1, 0}, false).set(window.view);
      rd_viewRasterHLine(window.view, 0, 0);
      const auto line = [&](uint32_t colour, double w, const std::array<double, 6>& ends) {
        const double world = inPixels ? 0 : w;
        window.element(rd_defineFullMatSymb(colour, 0, inPixels ? int(w) : 0, 0, world, world, 1, nullptr, 0, 0),
                       [&](RDElement* e) { rd_addLineStrip(e, 2, ends.data()); });
      };
      for (double x = -45; x < 50; x += 10) line(0xFF0000, 1, {x, 0, -30, x, 0, 30});
      line(0x0000FF, 14, {-50, -10, 0, 50, -10, 0});
      const size_t before = window.paint().count(0x0000FF);
      line(0x00FF00, width, {-50, -20, 0, 50, -20, 0});
      EXPECT_EQ(window.paint().count(0x0000FF), before) << inPixels << ' ' << width;
    }
}

// A plan of an arch: the edges at both ends of its sides lead away from the eye, each in one pixel.
TEST(EdgeFrame, WideEdgesAreWholeBetweenThoseThatLeadAway) {
  const Vec3d profile[] = {{-40, 30, 0}, {-40, 30, -30}, {40, 30, -30}, {40, 30, 0}}, back{0, -60, 0};
  const double centre[] = {0, 30, 0}, x[] = {1, 0, 0}, z[] = {0, 0, 1};
  for (const double turned : {0.0, 1e-7})
    for (const int width : {1, 2, 3, 5}) {
      BoundView window(side, side);
      const Camera camera({turned, 0, -1}, false);
      camera.set(window.view);
      rd_viewRasterHLine(window.view, 0, 0);
      rd_setEdgeStyle(window.view, 0, width, 0, nullptr, 0);
      window.element(rd_defineMatSymb(0x202020, 0xC0C0C0, 1, 0), [&](RDElement* e) {
        rd_beginSweepExtrude(e, &back.x, nullptr, 1, 1), rd_beginComplexShape(e, 1);
        rd_addLineStrip(e, 4, &profile[0].x), rd_addArc(e, centre, x, z, 40, 40, 0, M_PI);
        rd_endComplex(e), rd_endSweep(e);
      });
      const Picture picture = window.paint();
      int missing = 0;
      for (const double end : {-40.0, 40.0})
        for (int y = -30; y <= 30; ++y) {
          const Vec2d p = camera.pixel({end, double(y), 0});
          missing += picture.at(int(std::lround(p.x)), int(std::lround(p.y))) == 0xFFFFFF;
        }
      EXPECT_EQ(missing, 0) << width << ' ' << turned;
    }
}

// Each of its pieces is far shorter than a pixel.
TEST(EdgeFrame, CutsThroughFineOutlinesHaveTheirWholeEdge) {
  constexpr int corners = 20000;
  BoundView window(side, side);
  rd_viewSmooth(window.view, 0, 1);
  const Definition half{{{0.6, 0.8, 0, 110}}};
  rd_defineTransClip(window.view, 1, 0, nullptr, 0, half.host()), rd_pushTransClip(window.view, 1);
  window.element(rd_defineMatSymb(edgeColour, 0x00FF00, 3, 0), [](RDElement* e) {
    std::vector<double> lake;
    for (int i = 0; i < corners; ++i) {
      const double t = 2 * M_PI * i / corners, r = 50 + 8 * std::sin(7 * t) + 3 * std::sin(23 * t);
      lake.insert(lake.end(), {100 + r * std::cos(t), 75 + r * std::sin(t), 0});
    }
    rd_addShape(e, corners, lake.data(), 1);
  });
  const Picture picture = window.paint();
  int missing = 0;
  for (int x = 70; x < 130; ++x) {
    const int y = int((110 - 0.6 * (x + 0.5)) / 0.8);
    const auto isEdge = [&](int row) { return picture.at(x, row) == 0xFF0000; };
    missing += !isEdge(y - 1) && !isEdge(y) && !isEdge(y + 1);
  }
  EXPECT_EQ(missing, 0);
}

TEST(EdgeFrame, HiddenEdgesHaveTheirOwnStyle) {
  const RDMatSymb *grey = rd_defineMatSymb(0x909090, 0xC0C0C0, 1, 0),
                  *blue = rd_defineMatSymb(0xFF0000, 0xFF0000, 1, 0),
                  *green = rd_defineMatSymb(0x00FF00, 0x00FF00, 1, 0);
  for (const bool perspective : {false, true}) {
    Missing boxes, cones;
    std::mt19937 random(8);
    std::normal_distribution<double> direction;
    for (int turn = 0; turn < 20; ++turn) {
      const Camera camera({direction(random), direction(random), direction(random)}, perspective);
      Window first(camera, false), second(camera, false);
      for (const Window* window : {&first, &second}) rd_setEdgeOverrides(window->view, 0, blue, 0x11, green, 0x11, 0);
      first.element(grey, addBox);
      second.element(grey, [](RDElement* e) { addProbe(e, [](RDDrawContext& c) { drawWithEdges(c, cone); }); });
      const Picture pictures[] = {first.paint(), second.paint()};
      compare(pictures[0], camera, boxEdges(), false, boxes, 0x00FF00);
      compare(pictures[1], camera, coneEdges(), false, cones, 0x00FF00);
      if (const char* folder = std::getenv("PICTURES")) {
        pictures[0].writePng(std::string(folder) + "/h" + std::to_string(2 * turn + perspective) + "box.png");
        pictures[1].writePng(std::string(folder) + "/h" + std::to_string(2 * turn + perspective) + "cone.png");
      }
    }
    EXPECT_GT(boxes.hidden, 500);
    EXPECT_EQ(boxes.gaps + cones.gaps, 0) << perspective;
    EXPECT_EQ(boxes.leaks, 0) << perspective << " of " << boxes.hidden;
    EXPECT_EQ(cones.leaks, 0) << perspective << " of " << cones.hidden;
  }
}

// The outline of a sphere is one ring, whatever turns to the eye.
TEST(EdgeFrame, ASphereHasARoundOutline) {
  for (const bool perspective : {false, true}) {
    std::mt19937 random(3);
    std::normal_distribution<double> direction;
    for (int turn = 0; turn < 20; ++turn) {
      const Camera camera({direction(random), direction(random), direction(random)}, perspective);
      Window window(camera, false);
      window.element(rd_defineMatSymb(0x909090, 0xC0C0C0, 1, 0), [](RDElement* e) {
        addProbe(e, [](RDDrawContext& c) { drawWithEdges(c, TestSphere{{}, 70}); });
      });
      const Picture picture = window.paint();
      if (const char* folder = std::getenv("PICTURES"))
        picture.writePng(std::string(folder) + "/o" + std::to_string(2 * turn + perspective) + ".png");
      int missing = 0, inside = 0;
      for (int i = 0; i < 720; ++i) {
        bool found = false;
        const double angle = i * M_PI / 360;
        for (double r = 0; r < 90; r += 0.5) {
          const int x = int(std::lround(side / 2 + r * std::cos(angle))),
                    y = int(std::lround(side / 2 + r * std::sin(angle)));
          // Its pixels may meet at their corners.
          found |= r > 62 && (picture.at(x, y) == edgeColour || picture.at(x + 1, y) == edgeColour);
          inside += r < 62 && picture.at(x, y) == edgeColour;
        }
        missing += !found;
      }
      EXPECT_LE(missing, 2) << perspective << ' ' << turn;
      EXPECT_EQ(inside, 0) << perspective << ' ' << turn;
    }
  }
}

TEST(EdgeFrame, AThinPlateHidesWhatTouchesItFromBelow) {
  const RDMatSymb* grey = rd_defineMatSymb(0x909090, 0xC0C0C0, 1, 0);
  const auto box = [](double half, double low, double high) {
    return [=](RDElement* e) {
      const double foot[] = {-half, -half, low, half, -half, low, half, half, low, -half, half, low},
                   up[] = {0, 0, high - low};
      rd_beginSweepExtrude(e, up, nullptr, 1, 1);
      rd_addShape(e, 4, foot, 1);
      rd_endSweep(e);
    };
  };
  for (const int width : {1, 3, 9})
    for (const bool perspective : {false, true})
      for (const double degrees : {4.0, 15.0, 40.0, 85.0}) {
        const double slope = std::tan(degrees * M_PI / 180);
        const Camera camera({0.8, 0.6, -slope}, perspective);
        Window alone(camera, false, width), both(camera, false, width);
        for (Window* window : {&alone, &both}) window->element(grey, box(90, -3, 0));
        both.element(grey, box(40, -6, -3));
        EXPECT_TRUE(samePicture(both.paint(), alone.paint())) << width << ' ' << perspective << ' ' << degrees;
      }
}
