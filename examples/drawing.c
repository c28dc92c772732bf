/* Paints a small drawing through the library and writes it as a PNG file. */
#include <png.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "rendara.h"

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
  double size[] = {640, 480}, corner[] = {0, 0}, line[] = {40, 40, 0, 600, 400, 0};
  double square[] = {200, 150, 0, 440, 150, 0, 440, 330, 0, 200, 330, 0};
  float paper[] = {1, 1, 1};
  HWND window = rdw_create(0, 0, 640, 480);
  rd_init(window, 0);
  RDView* view = rd_createView();
  rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
  rd_viewWireframe(view, 0, 0);
  RDCache* cache = rd_createCache(0);
  RDElement* element = rd_beginElement(cache, 1, 0);
  rd_setElemMatSymb(element, rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0));
  rd_addLineStrip(element, 2, line);
  rd_addShape(element, 4, square, 1);
  rd_endElement(element);
  rd_assignElementToView(view, element, 0);
  rd_paint(view, 9, 0, 0, 1);
  if (!writePng(path, window)) return fprintf(stderr, "Cannot write %s\n", path), 1;
  rd_deleteAll();
  return 0;
}
