#include <cstring>

#include "tests/same_picture/scene.h"

Stage::Stage() : window(rdw_create(0, 0, width, height)) {
  rd_init(window, 0);
  cache = rd_createCache(0);
  blue = rd_defineMatSymb(0x602020, 0xE0A040, 1, 0);
  red = rd_defineMatSymb(0x0000C0, 0x3050E0, 1, 0);
  grey = rd_defineMatSymb(0x404040, 0xC8D0D0, 1, 0);
  redGlass = rd_defineMatSymb(0x602020, 0x804020E0, 1, 0);
  greenGlass = rd_defineMatSymb(0x602020, 0x8040C020, 1, 0);
  blueGlass = rd_defineMatSymb(0x602020, 0x80E04020, 1, 0);
}

static RDView* viewOf(HWND window) {
  static const double size[] = {Stage::width, Stage::height}, corner[] = {0, 0};
  const float paper[] = {0.9f, 0.93f, 0.97f};
  RDView* const view = rd_createView();
  rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
  return view;
}

RDView* Stage::flat(bool hasDepths) {
  RDView* const view = viewOf(window);
  const double p0[] = {0, 0, -10}, p1[] = {width, 0, -10}, p2[] = {0, height, -10}, p3[] = {0, 0, 10};
  hasDepths ? rd_defineFrustum(view, p0, p1, p2, p3, 1) : rd_defineFrustum2d(view, p0, p1, p2, p3);
  rd_viewWireframe(view, 0, 0);
  return view;
}

RDView* Stage::solid(bool perspective, uint32_t smoothFlags) {
  RDView* const view = viewOf(window);
  const double eye[] = {90, -130, 120}, forward[] = {-90, 130, -108}, up[] = {0, 0, 1};
  rd_defineCamera(view, eye, forward, up, -52, 52, -39, 39, 60, 400, 195, perspective);
  rd_viewSmooth(view, 0, smoothFlags);
  return view;
}

RDView* Stage::shadowed(int lights) {
  RDView* const view = solid();
  rd_viewPhong(view, 0, 0);
  const float soft[] = {0.25f, 0.25f, 0.25f, 1}, warm[] = {0.7f, 0.7f, 0.6f, 1}, cold[] = {0.3f, 0.35f, 0.6f, 1};
  const double sun[] = {0.5, 0.45, -0.8}, lamp[] = {-60, -40, 90};
  rd_addAmbientLight(view, soft);
  rd_addLight(view, warm, 1, nullptr, sun, 0, 0);
  if (lights > 1) rd_addLight(view, cold, 1, lamp, nullptr, 0, 0);
  return view;
}

RDElement* Stage::begin(const RDMatSymb* symbology) {
  RDElement* const element = rd_beginElement(cache, nextId_++, nullptr);
  rd_setElemMatSymb(element, symbology);
  return element;
}
void Stage::end(RDView* view, RDElement* element) {
  rd_endElement(element);
  rd_assignElementToView(view, element, 0);
}

void Stage::shape(RDView* view, const RDMatSymb* symbology, const std::vector<double>& points) {
  RDElement* const element = begin(symbology);
  rd_addShape(element, int32_t(points.size() / 3), points.data(), 1);
  end(view, element);
}
void Stage::line(RDView* view, const RDMatSymb* symbology, const std::vector<double>& points) {
  RDElement* const element = begin(symbology);
  rd_addLineStrip(element, int32_t(points.size() / 3), points.data());
  end(view, element);
}

void Stage::box(RDView* view, const RDMatSymb* symbology, Vec3d at, double a, double tall) {
  const auto corner = [&](int i) {
    return Vec3d{at.x + (i % 4 == 1 || i % 4 == 2 ? a : -a), at.y + (i % 4 > 1 ? a : -a), at.z + (i > 3 ? tall : 0)};
  };
  static constexpr int faces[6][4] = {{3, 2, 1, 0}, {4, 5, 6, 7}, {0, 1, 5, 4},
                                      {1, 2, 6, 5}, {2, 3, 7, 6}, {3, 0, 4, 7}};
  RDElement* const element = begin(symbology);
  for (const auto& face : faces) {
    Vec3d points[4];
    for (int k = 0; k < 4; ++k) points[k] = corner(face[k]);
    rd_addShape(element, 4, &points[0].x, 1);
  }
  end(view, element);
}

void Stage::tower(RDView* view, const RDMatSymb* symbology, Vec3d foot, double radius, double topRadius, double tall) {
  constexpr int sides = 12;
  Vec3d ring[2][sides];
  for (int i = 0; i < sides; ++i) {
    const double c = std::cos(i * 2 * M_PI / sides), s = std::sin(i * 2 * M_PI / sides);
    ring[0][i] = {foot.x + radius * c, foot.y + radius * s, foot.z};
    ring[1][i] = {foot.x + topRadius * c, foot.y + topRadius * s, foot.z + tall};
  }
  RDElement* const element = begin(symbology);
  for (int i = 0; i < sides; ++i) {
    const int j = (i + 1) % sides;
    const Vec3d side[] = {ring[0][i], ring[0][j], ring[1][j], ring[1][i]};
    rd_addShape(element, 4, &side[0].x, 1);
  }
  for (const auto& end : ring) rd_addShape(element, sides, &end[0].x, 1);
  this->end(view, element);
}

void Stage::floor(RDView* view, const RDMatSymb* symbology, double z, int n) {
  std::vector<Vec3d> points, normals(size_t(4 * n * n), {0, 0, 1});
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < n; ++j)
      for (int c = 0; c < 4; ++c)
        points.push_back({-55 + 110.0 * (i + (c == 1 || c == 2)) / n, -55 + 110.0 * (j + (c > 1)) / n, z});
  RDElement* const element = begin(symbology);
  rd_addPolys(element, 4, 0, nullptr, int32_t(points.size()), &points[0].x, &normals[0].x, nullptr, nullptr);
  end(view, element);
}

void Stage::room(RDView* view, bool glass) {
  floor(view, grey, 0);
  if (glass) {
    shape(view, redGlass, {-45, -44, 0, 25, -44, 0, 25, -44, 45, -45, -44, 45});
    shape(view, greenGlass, {-20, -30, 0, 45, -30, 0, 45, -30, 55, -20, -30, 55});
    shape(view, blueGlass, {-30, 30, 0, 35, 30, 0, 35, 30, 70, -30, 30, 70});
  }
  tower(view, blue, {-15, 0, 0}, 16, 6, 40);
  box(view, red, {25, 5, 0}, 11, 26);
}

void Stage::show(RDView* view) {
  rd_paintFrame(view, 9, 0, 0);
  painter = rd_isContextAccelerated(view);
  rd_deleteView(view);
}
