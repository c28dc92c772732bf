/* Start-up, log, system information. */
#ifndef RENDARA_FRAME_H
#define RENDARA_FRAME_H

#include "rendara/base.h"
#include "rendara/window.h"

enum {
  RD_INIT_HOST = 0x1,       /* the log and some settings go through functions that the host provides */
  RD_INIT_COMPATIBLE = 0x2, /* symbologies and Bezier curves as in older versions */
  RD_INIT_IMMEDIATE = 0x4,  /* on Windows pictures of a device do not wait for the screen */
  RD_INIT_THREADS = 0x100,  /* no effect */
  RD_INIT_SOFTWARE = 0x200  /* no device is used */
};

/* Called with a UTF-16 text when something begins. */
typedef void (*RDMilestoneCallback)(const uint16_t* name);

/* Comes first. Sets the library up for the host's main window, which may be 0. Returns 0; 1 when the machine has no
   display; 12 when memory runs out; 56 while views are bound to windows and the call is for another main window or
   other upper flags: rd_assignDC with an empty size unbinds one. With any of the upper 16 flags no device is used until
   a call without them; RD_INIT_SOFTWARE holds for good. A call that repeats the window and the upper flags does nothing
   with its lower ones: give RD_INIT_SOFTWARE with the first call. */
RD_API uint32_t rd_init(RDWindow window, uint32_t flags);
#ifndef RENDARA_NO_INITIALIZE /* for hosts that have a function of this name: they define it before the include */
/* Does nothing and returns 0: hosts call it once after loading. */
static inline int32_t initialize(void) { return 0; }
#endif
/* The version of the interface that the library keeps to, with its date; find_package and pkg-config have that of the
   package. */
RD_API const char* rd_getVersion(void);
/* Sets the callback with flag 1, takes it back without, and returns what holds now. */
RD_API RDMilestoneCallback rd_defineMilestoneCB(uint32_t flags, RDMilestoneCallback callback);
/* Deletes all views, caches and definitions, but for rd_defineRenderDefaults. Nothing else frees symbologies and
   gradients: servers call it at times. */
RD_API void rd_deleteAll(void);

/* System information. A text is the address of an 8-bit text below 4 GB: RD_TEXT(info->osName) gives the pointer. */
typedef uint32_t RDText;
#define RD_TEXT(field) ((const char*)(uintptr_t)(field))

typedef struct RDSysInfoAdapter {
  RDText description;
  int32_t width, height, bitsPerPixel, refreshRate;
  RDText modeText;
  double memoryMB;
  RDText drivers, driverVersion, driverDate;
  int32_t featureLevel;
  RDText pciIdText;
  uint32_t vendorId, deviceId, subsysId, revision;
  uint32_t rasterizerBits; /* 1 software, 2 and 4 devices */
  uint32_t acpBits;
  uint32_t reserved[3];
} RDSysInfoAdapter;

typedef struct RDSysInfoMonitor {
  RDText name;
  int32_t adapter; /* from 1; 0 unknown */
  int32_t x, y, width, height;
  int32_t ppiX, ppiY;
  uint32_t handle;
  uint32_t reserved[2];
} RDSysInfoMonitor;

typedef struct RDSysInfo {
  uint32_t version; /* 3 */
  RDText computerName, manufacturer, model;
  RDText osName, osArchitecture, osVersion, servicePack;
  double memoryGB;
  RDText processorName;
  int32_t addressWidth, coreCount;
  int32_t adapterCount;
  RDSysInfoAdapter adapters[6];
  int32_t monitorCount;
  RDSysInfoMonitor monitors[10];
  int32_t windowMonitor; /* from 1; 0 unknown */
  int32_t windowX, windowY, windowWidth, windowHeight;
  RDText timeZone, d3dRuntime, libraryVersion;
  int32_t runtimeBits;
  int32_t rasterizer; /* 1 software, 9 or 110 a device */
  int32_t rasterizerState;
  float pixDrawSpeed, pixShdwVolSpeed;
  int32_t speedWidth, speedHeight;
  int64_t initTime;
  int32_t initDone;
  uint32_t status, errors;
  uint32_t reserved[5];
} RDSysInfo;

/* The size chooses the layout: sizeof(RDSysInfo), or 928, 648 and 104 of older versions. Null before rd_init. Waits for
   information that is still being gathered, at most 5 seconds. */
RD_API const RDSysInfo* rd_getSysInfo(int32_t size);
/* Writes the report text, cut to `size` bytes, and returns its length with the terminator; without a buffer the size
   that it needs. */
RD_API uint32_t rd_getSysInfoStr(uint32_t size, char* buffer);

/* Who paints: a graphics device where there is a good one, else the software rasterizer. When a device is lost, or has
   no memory for something in the picture, a paint returns 12, and rd_needsPaint 1 until the next paint has renewed the
   picture. */

/* A text that names who paints windows here, alike for all views, and null for one that is not bound; the next function
   tells who has painted this one. */
RD_API const char* rd_getContextStr(RDView* view);
/* 11 or 9 for a device, 0 without one; for no view, or one that was never painted, what a window would get. */
RD_API int32_t rd_isContextAccelerated(RDView* view);
/* 1 when the display has 32 bits a pixel, with the argument only when all monitors do; 0 when it has fewer, -1 when
   that is unknown. */
RD_API int32_t rd_isDisplayTrueColor(int32_t same_format_on_all);
/* "11.0" or "9" with a device, else null. On Windows the version of its Direct3D, as "11.2", also without a device. */
RD_API const char* rd_getDirectXVersion(void);
/* Knows 101, scene antialiasing by a device, and 102, which changes nothing; returns -1 for what cannot be set. With
   scene antialiasing each paint shows its transparent elements at once, and one that was stopped begins anew. */
RD_API int32_t rd_setInternalFlags(int32_t what, uint32_t value);
/* The least that the near distance of a perspective view may be of the far one. */
RD_API double rd_getFrustumNearScale(void);
/* Always 12. */
RD_API int32_t rd_getContextDrawBuffer(void);
/* Does nothing. */
RD_API void rd_trimResources(void);

/* Writes one message, formatted like printf, at most 5119 characters. */
RD_API void rd_log(const char* format, ...) RD_PRINTF(1, 2);
/* Writes what the log still holds back. */
RD_API void rd_flushLog(void);

/* Nothing happens in these, whatever they are given; rd_assignInteropDC returns 14. */
#if defined __GNUC__ && !defined __cplusplus
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wstrict-prototypes" /* C before C23 cannot say it otherwise */
#endif
RD_API int32_t rd_assignInteropDC(RD_ANY);
RD_API void rd_addBezierOrder3Mesh(RD_ANY);
RD_API void rd_overlayElement(RD_ANY);
RD_API void rd_setRemoteShare(RD_ANY);
RD_API void rdi_restoreViewDisplayMode(RD_ANY);
#if defined __GNUC__ && !defined __cplusplus
#pragma GCC diagnostic pop
#endif

#endif
