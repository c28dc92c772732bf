/* What all interface headers share: the export mark and the handles. */
#ifndef RENDARA_BASE_H
#define RENDARA_BASE_H

#include <stddef.h>
#include <stdint.h>

#ifndef RD_API
#ifdef __cplusplus
#define RD_API extern "C" __attribute__((visibility("default")))
#else
#define RD_API __attribute__((visibility("default")))
#endif
#endif
#if defined __cplusplus || __STDC_VERSION__ >= 202311L
#define RD_ANY ...
#else
#define RD_ANY
#endif

/* A process may end at any time. A forked child paints on, unless another thread was painting at that moment, or a
   graphics device was: then it can wait forever. One that has made a graphics device of its own ends with _exit. The
   library computes with floats as a new process does, and callbacks find the host's own setting. All calls come from
   one thread at a time. Handles are made by the library and mean nothing to the host. A call with a null handle does
   nothing. When memory runs out a call leaves out what has no room, and the log says so: functions with a status return
   12, others 0 or null. What was there before stays, and the host can go on. */
typedef struct RDView RDView;
typedef struct RDCache RDCache;
typedef struct RDElement RDElement;
typedef struct RDMatSymb RDMatSymb;
typedef struct RDMultiMatTable RDMultiMatTable;
typedef struct RDGradientFill RDGradientFill;
typedef struct RDMultiResImage RDMultiResImage;

#endif
