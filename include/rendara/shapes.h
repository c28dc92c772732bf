/* Planar shapes, added to an open element. */
#ifndef RENDARA_SHAPES_H
#define RENDARA_SHAPES_H

#include "rendara/base.h"

/* A polygon through its corners, closed by itself. Fill 0 is an outline in wireframe display. Points are three doubles
   each, two in the `2d` form, whose third is the element's depth. */
RD_API void rd_addShape(RDElement* element, int32_t count, const double* points, uint16_t fill);
RD_API void rd_addShape2d(RDElement* element, int32_t count, const double* points, uint16_t fill);

#endif
