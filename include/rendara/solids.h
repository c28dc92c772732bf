/* Cones, spheres and tori, added to an open element or drawn at once, and sweeps of any profile. Angles are radians.
   Textures in the coordinates of the geometry cover a solid once: on a cone u runs around from the first axis and v
   from the first centre to the second, on a sphere u from the pole of `axis` to the other one and v around from `side`,
   on a torus u around the profile and v along the path. With flag 1 of the mapping both are in units of the world.
   Axes and sides must be given: without them nothing is added. */
#ifndef RENDARA_SOLIDS_H
#define RENDARA_SOLIDS_H

#include "rendara/base.h"

/* A cone, a cylinder or a flat ring between two ellipses, centre + radius (axis_a cos t + axis_b sin t). The axes count
   with their length: give unit vectors for circles of these radii. The line between the centres need not be square to
   them. A radius of 0 is an apex. `capped` closes both ends. */
RD_API void rd_addCone(RDElement* element, const double* axis_a, const double* axis_b, const double* center1,
                       const double* center2, double radius1, double radius2, int32_t capped);
/* rd_addCone, drawn at once into an open frame. A range (minimum and maximum corner, or null) bounds the cone. */
RD_API void rdi_displayCone(RDView* view, const double* range, const double* axis_a, const double* axis_b,
                            const double* center1, const double* center2, double radius1, double radius2,
                            int32_t capped);

/* A spheroid around an axis. Here the axes are directions alone, whatever their length: `axis` to a pole, and a side on
   which longitude 0 lies. `start` and `sweep` point to an angle each, from that pole on: they leave a band, which runs
   all around the axis. With null for both it is whole. */
RD_API void rd_addSpheroid(RDElement* element, const double* axis, const double* side, const double* center,
                           double polar_radius, double equatorial_radius, const double* start, const double* sweep);
/* rd_addSpheroid with one radius. */
RD_API void rd_addSphere(RDElement* element, const double* axis, const double* side, const double* center,
                         double radius, const double* start, const double* sweep);

/* An ellipse carried along an elliptic path: a torus, or the bend of a pipe, which meets the next part without a gap
   when that has the profile's axes as the path has turned them. Half axes are radius * axis. The path is widened or
   narrowed to run through the profile's centre, where it begins, and turns from path axis a towards b. `axis`, through
   its centre, may be null or zero: square to it. `capped` closes the ends of a part. */
RD_API void rd_addTorus(RDElement* element, const double* profile_axis_a, const double* profile_axis_b,
                        const double* profile_center, double profile_radius_a, double profile_radius_b,
                        const double* path_axis_a, const double* path_axis_b, const double* path_center,
                        double path_radius_a, double path_radius_b, const double* axis, double sweep, int32_t capped);
/* A circular one, drawn at once: its path is center + path_radius (axis_a cos t + axis_b sin t), t from `start`. */
RD_API void rdi_displayTorus(RDView* view, const double* unused, const double* axis_a, const double* axis_b,
                             const double* center, double path_radius, double radius, double start, double sweep,
                             int32_t capped);

/* Between `begin` and `end` line strings, arcs, splines and shapes, also complex ones, are the profile of a sweep and
   nothing by themselves; nothing else can be added, and the element cannot be ended. Pieces that do not meet are joined
   by straight lines. `capped` closes both ends with the area of the profile, whose loops then close by themselves;
   where they run along each other, as the hole for a door does along the edge of its wall, no face remains, except by
   rd_beginSweepProject. Lines beside the area stay, as the flanges of a channel do. Circles, arcs and lines whose sweep
   is a cone, a sphere or a torus become one. Texture coordinates run from 0 to 1, u around the whole profile and v
   along the sweep, but on a line that makes a whole turn, and so is a cone, u around the axis and v along the line;
   with a material's texture of one unit, in units of the world. */

/* Ends a sweep, which is added then. */
RD_API void rd_endSweep(RDElement* element);

/* Along `direction`, whose length counts. With a point the far end is scaled around it, before it moves. */
RD_API void rd_beginSweepExtrude(RDElement* element, const double* direction, const double* scale_point, double scale,
                                 int32_t capped);

/* Through several profiles: each line string, arc, spline or shape is one, and so is all between rd_beginComplexShape
   or rd_beginComplexString and rd_endComplex. Straight lines join them point by point, so they need pieces of equal
   kinds and numbers of points; circles by rd_addArcEllipse, which tells where they begin. Each shows as an edge. */
RD_API void rd_beginSweepProject(RDElement* element, int32_t capped);

/* Around the axis through `center`. x and y are null for a circular path, and the radii do not count. Else a point
   moves along an ellipse with half axes in the proportion of radius * vector; without an axis the vectors alone give
   them, and the axis is square to both. */
RD_API void rd_beginSweepRevolve(RDElement* element, const double* x_vector, const double* y_vector,
                                 const double* center, double x_radius, double y_radius, const double* axis,
                                 double angle, int32_t capped);

#endif
