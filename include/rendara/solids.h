/* Cones, added to an open element or drawn at once. */
#ifndef RENDARA_SOLIDS_H
#define RENDARA_SOLIDS_H

#include "rendara/base.h"

/* A cone, a cylinder or a flat ring between two ellipses, centre + radius (axis_a cos t + axis_b sin t). The axes count
   with their length: give unit vectors for circles of these radii. The line between the centres need not be square to
   them. A radius of 0 is an apex. `capped` closes both ends. */
RD_API void rd_addCone(RDElement* element, const double* axis_a, const double* axis_b, const double* center1,
                       const double* center2, double radius1, double radius2, int32_t capped);
/* The same, drawn at once into an open frame. A range (minimum and maximum corner, or null) bounds the cone. */
RD_API void rdi_displayCone(RDView* view, const double* range, const double* axis_a, const double* axis_b,
                            const double* center1, const double* center2, double radius1, double radius2,
                            int32_t capped);

#endif
