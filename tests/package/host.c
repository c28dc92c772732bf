#define RENDARA_NO_INITIALIZE
#include "rendara.h"

static void initialize(HWND window) { rdw_show(window, 1); }

int main(void) {
  const double size[] = {64, 48}, corner[] = {0, 0};
  const float paper[] = {1, 1, 1};
  HWND window = rdw_create(0, 0, 64, 48);
  RDView* view = rd_createView();
  initialize(window);
  return rd_init(window, 0) || rd_assignDC(view, rdw_dc(window), size, corner, size, paper) ||
         rd_paintFrame(view, 9, 0, 0);
}
