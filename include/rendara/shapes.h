/* Planar shapes, added to an open element or drawn at once. Points are three doubles each. */
#ifndef RENDARA_SHAPES_H
#define RENDARA_SHAPES_H

#include "rendara/base.h"

/* A polygon through its corners, closed by itself. Fill 0 is an outline in wireframe display. Corners that lie in no
   plane span a surface of straight lines; so does the outline of a complex shape, but with holes only the outlines are
   left. The surface is not filled in wireframe display, and reaches beyond outlines that turn inwards: give parcels on
   uneven ground one height, or triangles. */
RD_API void rd_addShape(RDElement* element, int32_t count, const double* points, uint16_t fill);
/* rd_addShape with x and y for each corner. */
RD_API void rd_addShape2d(RDElement* element, int32_t count, const double* points, uint16_t fill);

/* A shape of several pieces: between `begin` and `end` the element takes line strings, arcs, splines and shapes as
   parts of one outline, which is filled as a whole; holes are loops inside it. Pieces that meet are joined, and a loop
   closes by itself. Each shape is a loop of its own; after other pieces `rd_addDisconnect`, or a point whose x is
   DBL_MAX, makes the next one begin a new loop. A fill above 1 fills what any loop encloses where loops cross that run
   the same way round, else it is what an odd number of them does. From 0x8000 on it counts as negative: as 0 in
   wireframe display, but clicks find the area. Meanwhile the element cannot be ended, nor change its symbology or
   placement. */
RD_API void rd_beginComplexShape(RDElement* element, uint32_t fill);
/* Between the pieces of a complex shape: the next one begins a new loop. Those of a complex string are joined all the
   same. */
RD_API void rd_addDisconnect(RDElement* element);
/* The same pieces as in rd_beginComplexShape as one line, whose pattern runs on from piece to piece. */
RD_API void rd_beginComplexString(RDElement* element);
/* Ends a complex shape or string, which is added then. */
RD_API void rd_endComplex(RDElement* element);

/* Triangle strips, always filled: each point from the third on makes a triangle with the two before it. */
RD_API void rd_addTriStrip(RDElement* element, int32_t count, const double* points);
/* rd_addTriStrip with x and y for each point. */
RD_API void rd_addTriStrip2d(RDElement* element, int32_t count, const double* points);
/* rd_addTriStrip, drawn at once into an open frame. A range (minimum and maximum corner, or null) bounds the strip. */
RD_API void rdi_displayTriStrip(RDView* view, const double* range, int32_t count, const double* points);
/* rd_addTriStrip2d, drawn at once into an open frame, at this depth. */
RD_API void rdi_displayTriStrip2d(RDView* view, const double* range, int32_t count, const double* points, double depth);

/* The outlines of what can be seen of a texture with colours and alpha, as pairs from 0 to 1, v from its first row on.
   A flag is 1 where an outline begins; each ends with its first point. Returns the number of points, also without
   arrays; 0 when there are none, as for format 5, or more than the capacity. */
RD_API int32_t rd_getAlphaOutlines(uint32_t texture_id, int32_t capacity, float* points, uint8_t* flags);

#endif
