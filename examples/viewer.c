/* A viewer: a small plant, and what the mouse does to it. viewer_xlib.c and viewer_windows.c show it in a window of
   their system. Left button: turn. Right button: move. Wheel: zoom. What lies under the cursor is highlighted. */
#include "viewer.h"

#include <math.h>
#include <string.h>

static const double pi = 3.14159265358979, x_axis[] = {1, 0, 0}, y_axis[] = {0, 1, 0}, z_axis[] = {0, 0, 1};

/* The model. Lengths are metres, z points up. Each part is an element with an id of its own. */

static RDView* view;
static RDCache* cache;
static uint32_t parts;
static RDElement* ground; /* hides what lies below it, but is never highlighted itself */

static RDElement* begin(uint32_t colour) {
  RDElement* element = rd_beginElement(cache, ++parts, NULL);
  rd_setElemMatSymb(element, rd_defineMatSymb(0x303030, colour, 1, 0));
  return element;
}

static void end(RDElement* element) {
  rd_endElement(element);
  rd_assignElementToView(view, element, 0);
}

static void box(RDElement* element, double x0, double y0, double z0, double x1, double y1, double z1) {
  const double base[] = {x0, y0, z0, x1, y0, z0, x1, y1, z0, x0, y1, z0, x0, y0, z0}, height[] = {0, 0, z1 - z0};
  rd_beginSweepExtrude(element, height, NULL, 1, 1);
  rd_addLineStrip(element, 5, base);
  rd_endSweep(element);
}

static void flange(RDElement* element, const double* at, const double* along, const double* side, const double* other,
                   double radius) {
  double far_end[3];
  for (int i = 0; i < 3; ++i) far_end[i] = at[i] + 0.08 * along[i];
  rd_addCone(element, side, other, at, far_end, radius, radius, 1);
}

/* A pipe through corners, each a right angle with a bend, and a flange at both ends. */
static void pipe_line(uint32_t colour, int count, const double (*corners)[3], double radius) {
  const double bend = 3 * radius;
  double from[3], along[3] = {0}, next[3] = {0}, side[3], other[3];
  RDElement* element = begin(colour);
  memcpy(from, corners[0], sizeof from);
  for (int k = 0; k + 1 < count; ++k) {
    const double *a = corners[k], *b = corners[k + 1], *c = corners[k + 2 < count ? k + 2 : k];
    const double length = hypot(hypot(b[0] - a[0], b[1] - a[1]), b[2] - a[2]);
    const double after = hypot(hypot(c[0] - b[0], c[1] - b[1]), c[2] - b[2]);
    const int last = k + 2 == count;
    double to[3], centre[3], inner[3];
    for (int i = 0; i < 3; ++i) along[i] = (b[i] - a[i]) / length, next[i] = (c[i] - b[i]) / after;
    for (int i = 0; i < 3; ++i) {
      side[i] = last ? along[(i + 1) % 3] : next[i];
      to[i] = b[i] - (last ? 0 : bend * along[i]);
    }
    for (int i = 0; i < 3; ++i)
      other[i] = along[(i + 1) % 3] * side[(i + 2) % 3] - along[(i + 2) % 3] * side[(i + 1) % 3];
    if (k == 0) flange(element, from, along, side, other, 1.7 * radius);
    rd_addCone(element, side, other, from, to, radius, radius, 0);
    if (last) break;
    for (int i = 0; i < 3; ++i) {
      inner[i] = -next[i], centre[i] = to[i] + bend * next[i], from[i] = b[i] + bend * next[i];
    }
    rd_addTorus(element, side, other, to, radius, radius, inner, along, centre, bend, bend, NULL, pi / 2, 0);
  }
  for (int i = 0; i < 3; ++i) along[i] = -along[i];
  flange(element, corners[count - 1], along, side, other, 1.7 * radius);
  end(element);
}

/* Around a vertical axis or, lying, around one along x. */
static void tank(uint32_t colour, const double* foot, const double* top, const double* axis, double radius) {
  const double* side = axis == z_axis ? x_axis : z_axis;
  const double half = pi / 2;
  const double below[] = {-axis[0], -axis[1], -axis[2]};
  RDElement* element = begin(colour);
  rd_addCone(element, side, y_axis, foot, top, radius, radius, 0);
  rd_addSpheroid(element, axis, side, top, radius / 2, radius, 0, &half);
  rd_addSpheroid(element, below, side, foot, radius / 2, radius, 0, &half);
  end(element);
}

static void build_plant(void) {
  enum { steel = 0xC8BEB4, green = 0x78B48C, blue = 0xD2A064, orange = 0x3C8CE6, grey = 0xAAAAAA, yellow = 0x46C8F0 };
  const double floor[] = {-7, -5, 0, 7, -5, 0, 7, 5, 0, -7, 5, 0};
  RDElement* element = ground = begin(0xD2DCE1);
  rd_addShape(element, 4, floor, 1);
  end(element);

  for (int k = 0; k < 2; ++k) {
    const double x = k ? -1.2 : -4.6, foot[] = {x, 2, 1.4}, top[] = {x, 2, 4.4};
    tank(steel, foot, top, z_axis, 1.2);
    element = begin(grey);
    for (int i = 0; i < 4; ++i) {
      const double lx = x + (i & 1 ? 0.9 : -0.9), ly = 2 + (i & 2 ? 0.9 : -0.9);
      box(element, lx - 0.08, ly - 0.08, 0, lx + 0.08, ly + 0.08, 1.7);
    }
    end(element);
  }
  const double left[] = {2.4, 2, 1.7}, right[] = {5.6, 2, 1.7};
  tank(green, left, right, x_axis, 1);
  element = begin(grey);
  for (int i = 0; i < 2; ++i) box(element, i ? 5 : 2.8, 1.2, 0, i ? 5.2 : 3, 2.8, 1.1);
  end(element);

  const double over[][3] = {{-4.6, 2, 5}, {-4.6, 2, 6}, {-4.6, -1.5, 6}, {4, -1.5, 6}, {4, 2, 6}, {4, 2, 2.7}};
  const double across[][3] = {{-1.2, 2, 5}, {-1.2, 2, 5.5}, {-1.2, -2, 5.5}, {-1.2, -2, 1}};
  const double low[][3] = {{-4.6, 2, 0.8}, {-4.6, 2, 0.35}, {-4.6, -2.6, 0.35}, {-2, -2.6, 0.35}};
  pipe_line(orange, 6, over, 0.16);
  pipe_line(blue, 4, across, 0.12);
  pipe_line(blue, 4, low, 0.1);

  const double motor[] = {-0.9, -2.6, 0.5}, shaft[] = {0.6, -2.6, 0.5}, casing[] = {-2, -2.6, 0.5};
  const double neck[] = {-1.3, -2.6, 0.5};
  element = begin(yellow);
  rd_addCone(element, y_axis, z_axis, motor, shaft, 0.34, 0.34, 1);
  rd_addCone(element, y_axis, z_axis, casing, neck, 0.45, 0.45, 1);
  rd_addCone(element, y_axis, z_axis, neck, motor, 0.12, 0.12, 0);
  box(element, -2.1, -3.1, 0, 0.7, -2.1, 0.12);
  end(element);

  for (int i = 0; i < 4; ++i) { /* a rack that carries the pipes */
    const double x = -3 + 2.2 * i;
    element = begin(orange);
    box(element, x - 0.1, -2.3, 0, x + 0.1, -2.1, 5.8), box(element, x - 0.1, -0.9, 0, x + 0.1, -0.7, 5.8);
    box(element, x - 0.1, -2.3, 5.6, x + 0.1, -0.7, 5.8);
    end(element);
  }
  element = begin(yellow); /* a handrail along the edge of the floor */
  for (int i = 0; i <= 12; ++i) {
    const double foot[] = {-6 + i, -4.7, 0}, top[] = {-6 + i, -4.7, 1.1};
    rd_addCone(element, x_axis, y_axis, foot, top, 0.025, 0.025, 0);
  }
  for (int i = 1; i <= 2; ++i) {
    const double from[] = {-6, -4.7, 0.55 * i}, to[] = {6, -4.7, 0.55 * i};
    rd_addCone(element, y_axis, z_axis, from, to, 0.025, 0.025, 1);
  }
  end(element);
}

/* The camera turns around a point. */

static double middle[] = {0.2, 0, 1.9}, heading = -1.2, rise = 0.42, away = 21;
static int width, height;
static double ahead[3], right[3], above[3];

static void look(void) {
  double eye[3];
  const double half = 0.32 * away, wide = half * width / height;
  ahead[0] = -cos(heading) * cos(rise), ahead[1] = -sin(heading) * cos(rise), ahead[2] = -sin(rise);
  right[0] = -sin(heading), right[1] = cos(heading), right[2] = 0;
  above[0] = -cos(heading) * sin(rise), above[1] = -sin(heading) * sin(rise), above[2] = cos(rise);
  for (int i = 0; i < 3; ++i) eye[i] = middle[i] - away * ahead[i];
  rd_defineCamera(view, eye, ahead, above, -wide, wide, -half, half, away / 50, away + 40, away, 1);
}

/* The part in front at a pixel, null for none. */
static RDElement* under(double x, double y) {
  const double point[] = {x, y};
  double hit[3], nearest[3] = {0};
  RDElement *front = NULL, *found;
  for (rd_bookmark(view, 0, 0); (found = rd_locate(view, point, 2, 0, NULL, NULL));) {
    if (!rdi_locateElement(view, found, point, 2, 1, hit, NULL)) continue;
    double nearer = 0;
    for (int i = 0; i < 3; ++i) nearer += (nearest[i] - hit[i]) * ahead[i];
    if (!front || nearer > 0) front = found, memcpy(nearest, hit, sizeof hit);
  }
  rd_bookmark(view, 0, 1);
  return front == ground ? NULL : front;
}

void resize(HDC dc, int w, int h) {
  const float sky[] = {0.88f, 0.92f, 0.96f};
  const double size[] = {w, h}, corner[] = {0, 0};
  width = w, height = h;
  rd_assignDC(view, dc, size, corner, size, sky);
}

void open_plant(HWND window, HDC dc, int w, int h) {
  const float line[] = {0.7f, 0.2f, 0}, fill[] = {1, 0.55f, 0.1f};
  const float dim[] = {0.5f, 0.5f, 0.5f}, bright[] = {0.75f, 0.75f, 0.72f};
  const double sun[] = {0.3, 0.75, -0.8};
  rd_init(window, 0);
  view = rd_createView();
  cache = rd_createCache(0);
  resize(dc, w, h);
  rd_viewSmooth(view, 0, 1); /* with edges */
  rd_setHighlightMode(view, 0, 0, line, fill);
  rd_addAmbientLight(view, dim);
  rd_addSolarLight(view, bright, sun);
  build_plant();
}

void paint(void) {
  look();
  rd_paintFrame(view, 9, NULL, NULL);
}

int highlight(int x, int y) {
  static RDElement* lit;
  RDElement* now = under(x, y);
  if (now == lit) return 0;
  if (lit) rd_highlightElement(lit, 0);
  if (now) rd_highlightElement(now, 1);
  lit = now;
  return 1;
}

void turn(int dx, int dy) { heading -= 0.008 * dx, rise = fmax(-1.5, fmin(1.5, rise + 0.008 * dy)); }

void move(double dx, double dy) {
  const double unit = 0.64 * away / height;
  for (int i = 0; i < 3; ++i) middle[i] += unit * (dy * above[i] - dx * right[i]);
}

void zoom(int x, int y, int nearer) {
  /* what is under the cursor stays there */
  const double factor = nearer ? 0.9 : 1 / 0.9, dx = x - width / 2.0, dy = y - height / 2.0;
  move(-dx, -dy), away *= factor, move(dx, dy);
}
