/* B-spline surfaces with holes and outlines, added to an open element. */
#ifndef RENDARA_SURFACES_H
#define RENDARA_SURFACES_H

#include "rendara/base.h"

/* Between `begin` and `end` the element takes one surface and nothing else: first its definition, with
   rd_addBSplineSurface and one rd_addBSplineRow a row or with rd_addBSplineMesh alone, then its trims. A surface that
   lacks rows, or whose numbers make none, is left out. Textures in mode 0 of their mapping cover the whole once. */
RD_API void rd_beginBSplineSurface(RDElement* element);
/* Ends a surface, which is added then. The element can only be ended after it. */
RD_API void rd_endBSplineSurface(RDElement* element);

/* u runs along the rows of poles, v from row to row. Orders are degrees + 1, from 2 to 20. Closed: 0 open, 1 closed, 2
   periodic. Knots are those of the whole vector without its first and its last one: poles + order - 2 numbers, of a
   closed direction poles + 2 * order - 3. Null gives even pieces; so do others, but they leave a closed direction open.
   `trims_are_holes`: the trims cut holes into the whole surface; else they are its outline, with holes inside. Where
   edges are drawn a repeated knot shows as a line: give round surfaces, whose pieces meet at such knots, as
   rd_addBSplineMesh. */
RD_API void rd_addBSplineSurface(RDElement* element, int32_t u_order, int32_t v_order, int32_t u_closed,
                                 int32_t v_closed, int32_t u_poles, int32_t v_poles, int32_t u_knot_count,
                                 int32_t v_knot_count, const double* u_knots, const double* v_knots,
                                 int32_t trims_are_holes);
/* The next row, v ascending: three doubles a pole; weights, one a pole, or null. `homogeneous`: the poles come
   multiplied by their weights. */
RD_API void rd_addBSplineRow(RDElement* element, const double* poles, const double* weights, int32_t homogeneous);

/* A whole surface: the pole of column i and row j stands at i * v_poles + j. With weights a pole is x, y, z, w, and x,
   y and z are multiplied by w. Each knot is given once, with its multiplicity in the whole vector; without
   multiplicities they are 1. Here the arguments are degrees, not orders. */
RD_API void rd_addBSplineMesh(RDElement* element, int32_t u_degree, int32_t v_degree, int32_t u_poles, int32_t v_poles,
                              int32_t weighted, const double* poles, int32_t u_knot_count, int32_t v_knot_count,
                              const int32_t* u_multiplicities, const int32_t* v_multiplicities, const double* u_knots,
                              const double* v_knots, int32_t unused1, int32_t unused2, int32_t u_closed,
                              int32_t v_closed);

/* A closed polygon of (u, v) pairs, each from 0 to 1 over the whole surface. Not for a mesh. */
RD_API void rd_addBSplineTrim(RDElement* element, int32_t count, const double* uv);
/* A B-spline curve whose poles (u, v), or (u, v, w) with u and v multiplied by w, are in the surface's own knots. Calls
   that follow each other with one id are pieces of one loop, which is closed with straight lines where they are apart.
   `range`: the first and the last parameter of the curve that count, or null. Where the surface meets itself, like a
   cylinder or a sphere, a loop may run over the seam, each piece by itself a period away, and around the surface:
   between two such loops lies a band; one alone leaves what is on its left, where u runs to the right and v up. */
RD_API void rd_addBSplineTrimCurve(RDElement* element, int32_t unused1, int32_t id, int32_t unused2, int32_t degree,
                                   int32_t pole_count, int32_t weighted, const double* poles, int32_t knot_count,
                                   const int32_t* multiplicities, const double* knots, const double* range);

#endif
