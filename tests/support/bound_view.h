// A window with a bound view, in which x and y are pixels, y down; for tests that paint through the host interface.
#pragma once

#include "rendara.h"
#include "tests/support/picture.h"

struct BoundView {
  HWND window;
  RDView* view;
  RDCache* cache;
  double size[2], corner[2] = {0, 0};
  uint32_t nextId = 1;

  explicit BoundView(int width = 64, int height = 48, float red = 1, float green = 1, float blue = 1)
      : window(rdw_create(0, 0, width, height)), size{double(width), double(height)} {
    const float paper[] = {red, green, blue};
    rd_init(window, 0);
    view = rd_createView();
    rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
    rd_viewWireframe(view, 0, 0);
    cache = rd_createCache(0);
  }
  ~BoundView() {
    rd_deleteView(view);
    rd_deleteCache(cache);
    rdw_destroy(window);
  }
  BoundView(const BoundView&) = delete;
  BoundView& operator=(const BoundView&) = delete;

  // An element with what `add` puts into it, in the view's display list.
  template <class Add>
  RDElement* element(const RDMatSymb* symbology, Add add) {
    RDElement* e = rd_beginElement(cache, nextId++, 0);
    rd_setElemMatSymb(e, symbology);
    add(e);
    rd_endElement(e);
    rd_assignElementToView(view, e, 0);
    return e;
  }
  Picture paint(uint32_t flags = 9) {
    rd_paint(view, flags, 0, 0, 1);
    return picture();
  }
  Picture picture() const { return pictureOfDC(rdw_dc(window)); }
};
