/* Windows in memory: what a host without a window system of its own paints into. */
#ifndef RENDARA_WINDOW_H
#define RENDARA_WINDOW_H

#include "rendara/base.h"

/* On Windows HWND and HDC of windows.h, elsewhere numbers; 0 for none. None of a window in memory is used twice, so a
   call with a destroyed window or device context does nothing. */
#ifndef _WIN32
typedef uint32_t RDWindow;
typedef uint32_t RDDC;
#elif defined NO_STRICT /* which windows.h heeds as well */
typedef void *RDWindow, *RDDC;
#else
typedef struct HWND__* RDWindow;
typedef struct HDC__* RDDC;
#endif
/* Define RENDARA_OWN_NAMES beside headers that have other types of these names; those of windows.h are the same. */
#if !defined RENDARA_OWN_NAMES && !defined _WINDEF_
typedef RDWindow HWND;
typedef RDDC HDC;
#endif

/* A window in memory, of this size in pixels. */
RD_API RDWindow rdw_create(int x, int y, int width, int height);
/* Views of a destroyed window still paint, for rd_readPixels. */
RD_API void rdw_destroy(RDWindow window);
/* Moves a window or changes its size: then call rd_assignDC and paint. */
RD_API void rdw_place(RDWindow window, int x, int y, int width, int height);
/* 0 hidden, 1 shown, 2 minimised. Drawing reaches the window in every state. */
RD_API void rdw_show(RDWindow window, int state);
/* The device context of a window is the same for its whole life. */
RD_API RDDC rdw_dc(RDWindow window);

/* A picture without a window: 24 or 32 bits a pixel, rows padded to 4 bytes, from the top or from the bottom. */
RD_API RDDC rdw_memoryDC(int width, int height, int bits, int top_down);
/* Frees a picture of rdw_memoryDC. */
RD_API void rdw_releaseDC(RDDC dc);

/* The pixels (blue, green, red and, with 32 bits, alpha) in the row order of the picture; null when there are none.
   They stay where they are until the window changes its size or is destroyed. They are for reading: a paint copies only
   what has changed since the last one. */
RD_API const void* rdw_pixels(RDDC dc, int* width, int* height, int* pitch);

/* Offers a function of the host under the module and the name that the library looks for. With RD_INIT_HOST that is the
   log, in place of the standard error output or a console, and settings by name; `text` takes `size` characters of
   UTF-16, and 0 says that all went well:
     "auxsvc.dll"   int auxService_printf(const char* format, ...)
     "corvale.dll"  int cvlSystem_copyCfgVar(char16_t* text, int size, const char16_t* name)
   Names are RD_RASTERCLIP, and _CRVL_OUT, with which the path of the report on lost devices begins. For that report
   "corvale.dll" may also have
     void cvlVersion_getVersionNumbers(uint16_t* four, int unused)
     void cvlSystem_setFunction(int kind, void (*function)(void*, int event))     kind 52; event 5: the model changed
     void* cvlModelRef_getActive(void)
     int cvlModelRef_getModelName(void* model, char16_t* text, int size), and cvlModelRef_getFileName
     void* cvlWindow_getFirst(void), void* cvlWindow_getNext(void* window)
     int cvlWindow_isView(int32_t* number, void* window), RDWindow win32NativeWindow_getWindowHandle(void* window) */
RD_API void rdw_provide(const char* module, const char* name, void (*function)(void));

#endif
