/* What a window of any system needs of the viewer. */
#ifndef VIEWER_H
#define VIEWER_H

#include "rendara.h"

void open_plant(HWND window, HDC dc, int width, int height);
void resize(HDC dc, int width, int height);
void paint(void);

/* What the mouse does: by its way in pixels, or at its place. */
void turn(int dx, int dy);
void move(double dx, double dy);
void zoom(int x, int y, int nearer);
/* Highlights the part at a pixel, and no other. Returns 1 when the picture is another one now. */
int highlight(int x, int y);

#endif
