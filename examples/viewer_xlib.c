/* The viewer's window with Xlib. The library paints into a window in memory, and this one shows its pixels. Escape ends
   it. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/ipc.h>
#include <sys/shm.h>
#include <X11/keysym.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include <X11/extensions/XShm.h>

#include "viewer.h"

static Display* display;
static Window screen_window;
static GC gc;
static int width = 1000, height = 640;
static HWND memory_window;
static XShmSegmentInfo shared = {0, -1, NULL, False};
static XImage* image;
static int refused;

static int refuse(Display* of, XErrorEvent* event) {
  (void)of, (void)event;
  return refused = 1;
}

/* Shared memory, or none where the display is on another machine. */
static void make_image(void) {
  if (image) {
    if (shared.shmaddr) XShmDetach(display, &shared), shmdt(shared.shmaddr);
    image->data = NULL;
    XDestroyImage(image);
  }
  Visual* visual = DefaultVisual(display, DefaultScreen(display));
  shared.shmaddr = NULL;
  image = refused || !XShmQueryExtension(display)
              ? NULL
              : XShmCreateImage(display, visual, 24, ZPixmap, NULL, &shared, (unsigned)width, (unsigned)height);
  if (image) {
    shared.shmid = shmget(IPC_PRIVATE, (size_t)image->bytes_per_line * height, IPC_CREAT | 0600);
    char* memory = shared.shmid < 0 ? (char*)-1 : shmat(shared.shmid, NULL, 0);
    if (memory != (char*)-1) {
      shared.shmaddr = image->data = memory;
      int (*before)(Display*, XErrorEvent*) = XSetErrorHandler(refuse);
      XShmAttach(display, &shared);
      XSync(display, False);
      XSetErrorHandler(before);
    }
    if (shared.shmid >= 0) shmctl(shared.shmid, IPC_RMID, NULL);
    if (memory != (char*)-1 && !refused) return;
    if (shared.shmaddr) shmdt(shared.shmaddr), shared.shmaddr = NULL;
    image->data = NULL;
    XDestroyImage(image);
  }
  image = XCreateImage(display, visual, 24, ZPixmap, 0, NULL, (unsigned)width, (unsigned)height, 32, 4 * width);
  image->byte_order = LSBFirst;
}

static void show(void) {
  int w, h, pitch;
  const char* pixels = rdw_pixels(rdw_dc(memory_window), &w, &h, &pitch);
  if (!pixels) return;
  if (shared.shmaddr) {
    for (int y = 0; y < h; ++y) memcpy(image->data + (size_t)y * image->bytes_per_line, pixels + y * pitch, 4 * w);
    XShmPutImage(display, screen_window, gc, image, 0, 0, 0, 0, w, h, False);
    XSync(display, False); /* the next picture may come into the same memory */
  } else {
    image->data = (char*)pixels;
    XPutImage(display, screen_window, gc, image, 0, 0, 0, 0, w, h);
  }
}

int main(void) {
  display = XOpenDisplay(NULL);
  if (!display) return fprintf(stderr, "There is no display to show a window on.\n"), 1;
  if (DefaultDepth(display, DefaultScreen(display)) != 24) return fprintf(stderr, "The display needs 24 bits.\n"), 1;
  const Window root = DefaultRootWindow(display);
  screen_window = XCreateSimpleWindow(display, root, 0, 0, (unsigned)width, (unsigned)height, 0, 0, 0);
  gc = XCreateGC(display, screen_window, 0, NULL);
  Atom closing = XInternAtom(display, "WM_DELETE_WINDOW", False);
  XStoreName(display, screen_window, "Plant");
  XSetWMProtocols(display, screen_window, &closing, 1);
  XSetWindowBackgroundPixmap(display, screen_window, None); /* no flicker between two pictures */
  XSelectInput(display, screen_window,
               ExposureMask | StructureNotifyMask | ButtonPressMask | PointerMotionMask | KeyPressMask);

  memory_window = rdw_create(0, 0, width, height);
  make_image();
  open_plant(memory_window, rdw_dc(memory_window), width, height);
  XMapWindow(display, screen_window);

  int x = 0, y = 0, changed = 1;
  for (;;) {
    XEvent event;
    if (changed && !XPending(display)) paint(), show(), changed = 0; /* many movements, one picture */
    XNextEvent(display, &event);
    if (event.type == Expose && !event.xexpose.count && !changed) show();
    if (event.type == ConfigureNotify && (event.xconfigure.width != width || event.xconfigure.height != height)) {
      width = event.xconfigure.width, height = event.xconfigure.height;
      rdw_place(memory_window, 0, 0, width, height);
      make_image();
      resize(rdw_dc(memory_window), width, height), changed = 1;
    }
    if (event.type == ClientMessage && (Atom)event.xclient.data.l[0] == closing) break;
    if (event.type == KeyPress && XLookupKeysym(&event.xkey, 0) == XK_Escape) break;
    if (event.type == ButtonPress) {
      x = event.xbutton.x, y = event.xbutton.y;
      if (event.xbutton.button == Button4 || event.xbutton.button == Button5)
        zoom(x, y, event.xbutton.button == Button4), changed = 1;
    }
    if (event.type == MotionNotify) {
      const int dx = event.xmotion.x - x, dy = event.xmotion.y - y;
      x += dx, y += dy;
      if (event.xmotion.state & Button1Mask)
        turn(dx, dy), changed = 1;
      else if (event.xmotion.state & (Button2Mask | Button3Mask))
        move(dx, dy), changed = 1;
      else if (!changed)
        changed = highlight(x, y);
    }
  }
  rd_deleteAll();
  XCloseDisplay(display);
  return 0;
}
