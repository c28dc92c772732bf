/* Start-up, log, system information. */
#ifndef RENDARA_FRAME_H
#define RENDARA_FRAME_H

#include "rendara/base.h"
#include "rendara/window.h"

enum {
  RD_INIT_HOST = 0x1,       /* the log and some settings go through functions that the host provides */
  RD_INIT_COMPATIBLE = 0x2, /* symbologies and Bezier curves as in older versions */
  RD_INIT_IMMEDIATE = 0x4,  /* devices present without waiting for the screen */
  RD_INIT_THREADS = 0x100,  /* devices are used by several threads */
  RD_INIT_SOFTWARE = 0x200  /* no device is used */
};

/* Called with a UTF-16 text when something begins. */
typedef void (*RDMilestoneCallback)(const uint16_t* name);

/* Sets the library up for the host's main window, which may be 0. Returns 0, or 56 while views are bound to windows and
   the call is for another main window. */
RD_API uint32_t rd_init(HWND window, uint32_t flags);
RD_API const char* rd_getVersion(void);
RD_API RDMilestoneCallback rd_defineMilestoneCB(uint32_t flags, RDMilestoneCallback callback);
/* Deletes all views, caches and definitions. */
RD_API void rd_deleteAll(void);

/* What draws. */
RD_API const char* rd_getContextStr(RDView* view);
RD_API int32_t rd_isContextAccelerated(RDView* view);
RD_API int32_t rd_isDisplayTrueColor(int32_t same_format_on_all);
RD_API const char* rd_getDirectXVersion(void);
RD_API int32_t rd_setInternalFlags(int32_t what, uint32_t value);
RD_API double rd_getFrustumNearScale(void);
RD_API int32_t rd_getContextDrawBuffer(void);
RD_API void rd_trimResources(void);

/* Writes one message, formatted like printf, at most 5119 characters. */
RD_API void rd_log(const char* format, ...) __attribute__((format(printf, 1, 2)));
RD_API void rd_flushLog(void);

/* Nothing happens in these. */
RD_API void rd_addBezierOrder3Mesh(RD_ANY);
RD_API void rd_overlayElement(RD_ANY);
RD_API void rd_setRemoteShare(RD_ANY);
RD_API void rdi_restoreViewDisplayMode(RD_ANY);

#endif
