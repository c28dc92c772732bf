/* What all interface headers share: the marks of functions, and the handles. */
#ifndef RENDARA_BASE_H
#define RENDARA_BASE_H

#include <stddef.h>
#include <stdint.h>

/* What each compiler has another word for. RD_PRINTF checks the arguments of a text that printf of the GNU C library
   would take, which the library formats alike on all systems. */
#if defined __GNUC__ || defined __clang__
#define RD_EXTENSION __extension__
#if defined __MINGW32__ && !defined __clang__
#define RD_PRINTF(text, first) __attribute__((__format__(__gnu_printf__, text, first)))
#else
#define RD_PRINTF(text, first) __attribute__((__format__(__printf__, text, first)))
#endif
#else
#define RD_EXTENSION __pragma(warning(suppress : 4200)) /* an array without a size at the end of a record */
#define RD_PRINTF(text, first)
#endif
#ifdef _WIN32
#define RD_VISIBLE /* the import library has them */
#else
#define RD_VISIBLE __attribute__((__visibility__("default")))
#endif
#ifndef RD_API
#ifdef __cplusplus
#define RD_API extern "C" RD_VISIBLE
#else
#define RD_API RD_VISIBLE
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
