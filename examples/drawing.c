/* A hexagon nut on a sheet: front view and section, the section of a cam with its bore, a title, and the shaded part on
   a curved plate, painted and written as a PNG file.
   Coordinates are millimetres on an A4 sheet, y up. */
#include <math.h>
#include <png.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "rendara.h"

enum { pixelsWide = 990, pixelsHigh = 700, sheetWide = 297, sheetHigh = 210 };
enum { thinBlack, thinBlue, outline, axis, hidden, hatched, solid, shaded, plate, lettering, symbologies };

static const double pi = 3.14159265358979, up[] = {0, 0, 1};
static const RDMatSymb* symbology[symbologies];
static RDView* view;
static RDCache* cache;
static uint32_t nextId = 1;

static RDElement* begin(int kind) {
  /* Hatches are painted after lines: a little behind them they leave the outlines whole. */
  static const double behind[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, -1};
  RDElement* element = rd_beginElement(cache, nextId++, kind == hatched ? behind : NULL);
  rd_setElemMatSymb(element, symbology[kind]);
  return element;
}

static void end(RDElement* element) {
  rd_endElement(element);
  rd_assignElementToView(view, element, 0);
}

/* Slanting lines, 3 millimetres apart, that fill what has this extended symbology. */
static void defineHatch(uint32_t extended) {
  enum { side = 32 };
  unsigned char alpha[side * side];
  for (int i = 0; i < side * side; ++i) {
    const int away = (i / side + i % side) % side; /* from a line, in texels */
    alpha[i] = away < 4 || away > side - 4 ? 255 : 0;
  }
  const double repeat = 1 / (3 * sqrt(2)), transform[] = {repeat, 0, 0, 0, repeat, 0};
  rd_defineTexture(2, "hatch", side, side, 1, 5, alpha);
  rd_setFillTexture(extended, 2, transform);
}

static void line(int kind, double x0, double y0, double x1, double y1) {
  const double points[] = {x0, y0, 0, x1, y1, 0};
  RDElement* element = begin(kind);
  rd_addLineStrip(element, 2, points);
  end(element);
}

static void rectangle(int kind, double x0, double y0, double x1, double y1) {
  const double points[] = {x0, y0, 0, x1, y0, 0, x1, y1, 0, x0, y1, 0, x0, y0, 0};
  RDElement* element = begin(kind);
  if (kind == hatched)
    rd_addShape(element, 4, points, 1);
  else
    rd_addLineStrip(element, 5, points);
  end(element);
}

static void circle(int kind, double x, double y, double radius) {
  const double centre[] = {x, y, 0};
  RDElement* element = begin(kind);
  rd_addCircle(element, centre, up, radius, 0);
  end(element);
}

/* A line with an arrow at both ends, and the lines that lead to it. */
static void dimension(double x0, double y0, double x1, double y1, double fromX, double fromY) {
  const double length = hypot(x1 - x0, y1 - y0), dx = (x1 - x0) / length, dy = (y1 - y0) / length;
  line(thinBlue, x0, y0, x1, y1);
  line(thinBlue, fromX ? fromX : x0, fromY ? fromY : y0, x0 - dy * 2, y0 + dx * 2);
  line(thinBlue, fromX ? fromX : x1, fromY ? fromY : y1, x1 - dy * 2, y1 + dx * 2);
  for (int i = 0; i < 2; ++i) {
    const double x = i ? x1 : x0, y = i ? y1 : y0, s = i ? -3 : 3;
    const double arrow[] = {
        x, y, 0, x + s * dx - dy * 0.6, y + s * dy + dx * 0.6, 0, x + s * dx + dy * 0.6, y + s * dy - dx * 0.6, 0};
    RDElement* element = begin(solid);
    rd_addShape(element, 3, arrow, 1);
    end(element);
  }
}

/* Where a ray from the middle meets the hexagon of this size across its flats. */
static void onHexagon(double angle, double flats, double* x, double* y) {
  const double r = flats / 2 / cos(fmod(angle, pi / 3) - pi / 6);
  *x = r * cos(angle), *y = r * sin(angle);
}

static void drawFrontView(double x, double y, double flats, double bore) {
  double corners[7 * 3];
  for (int i = 0; i < 7; ++i) {
    onHexagon(i % 6 * pi / 3, flats, &corners[3 * i], &corners[3 * i + 1]);
    corners[3 * i] += x, corners[3 * i + 1] += y, corners[3 * i + 2] = 0;
  }
  RDElement* element = begin(outline);
  rd_addLineStrip(element, 7, corners);
  end(element);
  circle(outline, x, y, bore);
  circle(thinBlack, x, y, flats / 2 - 1);
  const double centre[] = {x, y, 0}, right[] = {1, 0, 0}, top[] = {0, 1, 0};
  element = begin(thinBlack);
  rd_addArc(element, centre, right, top, bore + 2, bore + 2, 0.3, 1.5 * pi);
  end(element);
  line(axis, x - flats * 0.65, y, x + flats * 0.65, y);
  line(axis, x, y - flats * 0.6, x, y + flats * 0.6);
  dimension(x - flats / 2 / cos(pi / 6), y - flats * 0.68, x + flats / 2 / cos(pi / 6), y - flats * 0.68, 0, y);
}

static void drawSection(double x, double y, double height, double flats, double bore) {
  rectangle(hatched, x, y + bore, x + height, y + flats / 2);
  rectangle(hatched, x, y - flats / 2, x + height, y - bore);
  rectangle(outline, x, y - flats / 2, x + height, y + flats / 2);
  line(outline, x, y + bore, x + height, y + bore);
  line(outline, x, y - bore, x + height, y - bore);
  line(hidden, x, y + bore + 2, x + height, y + bore + 2);
  line(hidden, x, y - bore - 2, x + height, y - bore - 2);
  line(axis, x - 5, y, x + height + 5, y);
  dimension(x, y - flats * 0.68, x + height, y - flats * 0.68, 0, y - flats / 2);
}

static void drawCam(double x, double y) {
  const double reach[] = {22, 17, 14, 13, 13, 14, 17, 22, 26, 27, 27, 26};
  double poles[2][12 * 3];
  for (int i = 0; i < 12; ++i)
    for (int k = 0; k < 2; ++k) {
      const double r = reach[i] - 5 * k, angle = i * pi / 6;
      poles[k][3 * i] = x + r * cos(angle), poles[k][3 * i + 1] = y + r * sin(angle), poles[k][3 * i + 2] = 0;
    }
  const double centre[] = {x, y, 0};
  RDElement* filled = begin(hatched);
  rd_beginComplexShape(filled, 1);
  rd_addBSpline(filled, 4, 1, 12, 0, poles[0], NULL, 0, NULL);
  rd_addDisconnect(filled);
  rd_addCircle(filled, centre, up, 4, 0);
  rd_endComplex(filled);
  end(filled);
  for (int k = 0; k < 2; ++k) {
    RDElement* element = begin(k ? hidden : outline);
    rd_addBSpline(element, 4, 1, 12, 0, poles[k], NULL, 0, NULL);
    end(element);
  }
  circle(outline, x, y, 4);
  line(axis, x - 30, y, x + 32, y);
  line(axis, x, y - 30, x, y + 26);
}

/* Letters of strokes on a grid of 4 x 6, each stroke a string of its corners. */
static void defineLetters(uint32_t font) {
  static const struct {
    char letter;
    const char* strokes[3];
  } letters[] = {{'H', {"0006", "4046", "0343"}}, {'E', {"40000646", "0333"}},
                 {'X', {"0046", "0640"}},         {'N', {"00064046"}},
                 {'U', {"06011030414146"}},       {'T', {"0646", "2026"}}};
  const double origin[] = {0, 0};
  for (size_t i = 0; i < sizeof letters / sizeof *letters; ++i) {
    RDGlyphRecord records[16];
    int count = 0;
    memset(records, 0, sizeof records);
    for (int k = 0; k < 3 && letters[i].strokes[k]; ++k) {
      for (const char* at = letters[i].strokes[k]; *at; at += 2) {
        records[count].x = (at[0] - '0') / 6.0, records[count].y = (at[1] - '0') / 6.0;
        records[count++].weight = 1;
      }
      records[count - 1].flags = 1;
    }
    rd_addGlyphToFont(font, (uint16_t)letters[i].letter, origin, count, records, 0);
  }
}

static void text(const char* letters, double x, double y, double height) {
  uint16_t codes[32];
  double places[3 * 32];
  int count = 0;
  for (; letters[count] && count < 32; ++count) {
    codes[count] = (uint16_t)letters[count];
    places[3 * count] = x + count * height, places[3 * count + 1] = y, places[3 * count + 2] = 0;
  }
  const double along[] = {height, 0, 0}, above[] = {0, height, 0};
  RDElement* element = begin(lettering);
  rd_addTextString(element, 1, count, 0, codes, places, along, above, NULL);
  end(element);
}

/* A sign of 24 x 24 pixels, drawn texel by texel. */
static void logo(double x, double y) {
  unsigned char rgb[24 * 24 * 3];
  for (int i = 0; i < 24 * 24; ++i) {
    const double dx = i % 24 - 11.5, dy = i / 24 - 11.5, r = hypot(dx, dy);
    const unsigned char ring = r > 5 && r < 11 ? 200 : 255;
    rgb[3 * i] = ring, rgb[3 * i + 1] = r > 5 && r < 11 ? 90 : 255, rgb[3 * i + 2] = r > 5 && r < 11 ? 40 : 255;
  }
  rd_defineIcon(1, "logo", 24, 24, 0, 2, rgb);
  const double place[] = {x, y, 0};
  RDElement* element = begin(thinBlack);
  rd_addIcon(element, 1, 0, place, NULL);
  end(element);
}

/* A bent plate of 4 x 4 poles with a round hole. */
static void addPlate(RDElement* element, double half, double z) {
  double hole[3 * 24];
  rd_beginBSplineSurface(element);
  rd_addBSplineSurface(element, 4, 4, 0, 0, 4, 4, 0, 0, NULL, NULL, 1);
  for (int j = 0; j < 4; ++j) {
    double row[4 * 3];
    for (int i = 0; i < 4; ++i) {
      const int rim = (i == 0 || i == 3) + (j == 0 || j == 3);
      row[3 * i] = (i / 1.5 - 1) * half, row[3 * i + 1] = (j / 1.5 - 1) * half, row[3 * i + 2] = z - 9 * rim;
    }
    rd_addBSplineRow(element, row, NULL, 0);
  }
  for (int i = 0; i < 24; ++i)
    hole[2 * i] = 0.3 + 0.06 * cos(i * pi / 12), hole[2 * i + 1] = 0.15 + 0.06 * sin(i * pi / 12);
  rd_addBSplineTrim(element, 24, hole);
  rd_endBSplineSurface(element);
}

static void quad(double* points, double* normals, int* count, const double (*p)[3], const double (*n)[3]) {
  memcpy(points + 3 * *count, p, 12 * sizeof(double));
  memcpy(normals + 3 * *count, n, 12 * sizeof(double));
  *count += 4;
}

/* The nut as a mesh of quads in a view of its own. */
static RDView* makeShadedPart(double height, double flats, double bore) {
  enum { sectors = 60 };
  static double points[sectors * 16 * 3], normals[sectors * 16 * 3];
  int count = 0;
  for (int i = 0; i < sectors; ++i) {
    double x[2], y[2], c[2], s[2];
    for (int k = 0; k < 2; ++k) {
      const double angle = 2 * pi * (i + k) / sectors;
      onHexagon(angle, flats, &x[k], &y[k]);
      c[k] = cos(angle), s[k] = sin(angle);
    }
    const double side = (i / (sectors / 6) + 0.5) * pi / 3, nx = cos(side), ny = sin(side), b = bore, h = height;
    const double top[4][3] = {{x[0], y[0], h}, {x[1], y[1], h}, {b * c[1], b * s[1], h}, {b * c[0], b * s[0], h}};
    const double bottom[4][3] = {{x[1], y[1], 0}, {x[0], y[0], 0}, {b * c[0], b * s[0], 0}, {b * c[1], b * s[1], 0}};
    const double outer[4][3] = {{x[0], y[0], 0}, {x[1], y[1], 0}, {x[1], y[1], h}, {x[0], y[0], h}};
    const double inner[4][3] = {
        {b * c[1], b * s[1], 0}, {b * c[0], b * s[0], 0}, {b * c[0], b * s[0], h}, {b * c[1], b * s[1], h}};
    const double above[4][3] = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
    const double below[4][3] = {{0, 0, -1}, {0, 0, -1}, {0, 0, -1}, {0, 0, -1}};
    const double flat[4][3] = {{nx, ny, 0}, {nx, ny, 0}, {nx, ny, 0}, {nx, ny, 0}};
    const double round[4][3] = {{-c[1], -s[1], 0}, {-c[0], -s[0], 0}, {-c[0], -s[0], 0}, {-c[1], -s[1], 0}};
    quad(points, normals, &count, top, above);
    quad(points, normals, &count, bottom, below);
    quad(points, normals, &count, outer, flat);
    quad(points, normals, &count, inner, round);
  }
  RDView* part = rd_createView();
  const double eye[] = {90, -130, 120}, middle[] = {-90, 130, -108};
  rd_defineCamera(part, eye, middle, up, -52, 52, -44, 44, 60, 400, 195, 1);
  rd_viewSmooth(part, 0, 0);
  RDElement* element = begin(shaded);
  rd_addPolys(element, 4, 0, NULL, count, points, normals, NULL, NULL);
  rd_endElement(element);
  rd_assignElementToView(part, element, 0);
  element = begin(plate);
  addPlate(element, 56, -0.5);
  rd_endElement(element);
  rd_assignElementToView(part, element, 0);
  return part;
}

/* A pipe with a bend and two flanges on a floor, in light that casts shadows. */
static RDView* makePipe(void) {
  RDView* scene = rd_createView();
  const double eye[] = {130, -170, 130}, ahead[] = {-120, 170, -106}, sun[] = {0.5, 0.45, -0.8};
  const float bright[] = {0.75f, 0.75f, 0.75f}, dim[] = {0.35f, 0.35f, 0.35f};
  rd_defineCamera(scene, eye, ahead, up, -70, 70, -56, 56, 60, 500, 240, 1);
  rd_viewPhong(scene, 0, 0);
  rd_addAmbientLight(scene, dim);
  rd_addSolarLight(scene, bright, sun);

  const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, left[] = {-1, 0, 0};
  const double foot[] = {-25, 0, 0}, collar[] = {-25, 0, 5}, knee[] = {-25, 0, 40}, centre[] = {-5, 0, 40};
  const double elbow[] = {-5, 0, 60}, rim[] = {35, 0, 60}, end1[] = {40, 0, 60};
  RDElement* element = begin(shaded);
  rd_addCone(element, x, y, foot, collar, 17, 17, 1);
  rd_addCone(element, x, y, collar, knee, 10, 10, 0);
  rd_addTorus(element, x, y, knee, 10, 10, left, up, centre, 20, 20, NULL, pi / 2, 0);
  rd_addCone(element, y, up, elbow, rim, 10, 10, 0);
  rd_addCone(element, y, up, rim, end1, 17, 17, 1);
  rd_endElement(element);
  rd_assignElementToView(scene, element, 0);

  const double floor[] = {-75, -50, 0, 95, -50, 0, 95, 60, 0, -75, 60, 0};
  element = begin(plate);
  rd_addShape(element, 4, floor, 1);
  rd_endElement(element);
  rd_assignElementToView(scene, element, 0);
  return scene;
}

/* The window's pixels are blue, green, red and alpha; the alpha says nothing about paper. */
static int writePng(const char* path, HWND window) {
  int width, height, pitch;
  const unsigned char* from = rdw_pixels(rdw_dc(window), &width, &height, &pitch);
  unsigned char* rows = from ? malloc((size_t)width * height * 3) : NULL;
  if (!rows) return 0;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) memcpy(rows + 3 * ((size_t)y * width + x), from + (ptrdiff_t)y * pitch + 4 * x, 3);
  png_image image;
  memset(&image, 0, sizeof image);
  image.version = PNG_IMAGE_VERSION;
  image.width = (unsigned)width;
  image.height = (unsigned)height;
  image.format = PNG_FORMAT_BGR;
  const int written = png_image_write_to_file(&image, path, 0, rows, 0, NULL);
  free(rows);
  return written;
}

int main(int argc, char** argv) {
  const char* path = argc > 1 ? argv[1] : "drawing.png";
  const double size[] = {pixelsWide, pixelsHigh}, corner[] = {0, 0};
  const double p0[] = {0, 0, -10}, p1[] = {sheetWide, 0, -10}, p2[] = {0, sheetHigh, -10}, p3[] = {0, 0, 10};
  const float paper[] = {1, 1, 1}, sky[] = {0.86f, 0.91f, 0.96f};
  const float chain[] = {5, 1.2f, 1, 1.2f}, dashes[] = {2.4f, 1.4f};

  HWND window = rdw_create(0, 0, pixelsWide, pixelsHigh);
  rd_init(window, 0);
  view = rd_createView();
  rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
  rd_defineFrustum(view, p0, p1, p2, p3, 1);
  rd_viewWireframe(view, 0, 0);
  cache = rd_createCache(0);

  /* Colours have red in the low byte. Widths are pixels, or with width 0 millimetres. */
  rd_defineLineDashLengths(1, 2, chain);
  rd_defineLineDashLengths(2, 1, dashes);
  symbology[thinBlack] = rd_defineMatSymb(0x404040, 0, 1, 0);
  symbology[thinBlue] = rd_defineMatSymb(0xA06020, 0, 1, 0);
  symbology[outline] = rd_defineMatSymbExt(0x202020, 0, 0, 0, 0.7, 0.7, 0, 0, 0);
  symbology[axis] = rd_defineMatSymbExt(0x2020C0, 0, 0, 0, 0.35, 0.35, 0, 1, 0);
  symbology[hidden] = rd_defineMatSymbExt(0x404040, 0, 0, 0, 0.35, 0.35, 0, 2, 0);
  defineHatch(3);
  symbology[hatched] = rd_defineMatSymbExt(0x404040, 0x3070A0, 1, 0, 0, 0, 0, 3, 0);
  symbology[solid] = rd_defineMatSymb(0xA06020, 0xA06020, 1, 0);
  symbology[plate] = rd_defineMatSymb(0x606060, 0xE8E0C8, 1, 0);
  symbology[lettering] = rd_defineMatSymb(0x202020, 0x202020, 2, 0);
  symbology[shaded] = rd_defineMatSymb(0x303030, 0xB8D8F0, 1, 0);

  rectangle(outline, 10, 10, sheetWide - 10, sheetHigh - 10);
  rectangle(outline, sheetWide - 110, 10, sheetWide - 10, 40);
  for (int i = 1; i < 4; ++i) line(thinBlack, sheetWide - 110, 10 + 7.5 * i, sheetWide - 10, 10 + 7.5 * i);
  line(thinBlack, sheetWide - 60, 10, sheetWide - 60, 40);
  drawFrontView(65, 137, 60, 17);
  drawSection(132, 137, 26, 60, 17);
  drawCam(65, 46);
  defineLetters(1);
  text("HEX NUT", sheetWide - 106, 34.5, 4);
  logo(sheetWide - 18, 36);

  const double place[] = {232, 120, 0};
  rd_attachViewlet(view, makeShadedPart(26, 60, 17), place, 90, 76, NULL, sky);
  const double beside[] = {140, 48, 0};
  rd_attachViewlet(view, makePipe(), beside, 80, 64, NULL, sky);

  rd_paintFrame(view, 9, NULL, NULL); /* with text and what is transparent */
  if (!writePng(path, window)) return fprintf(stderr, "Cannot write %s\n", path), 1;
  rd_deleteAll();
  return 0;
}
