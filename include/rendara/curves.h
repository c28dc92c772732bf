/* Points, lines, arcs, ellipses and splines, added to an open element or drawn at once.
   Points are three doubles each, two in the `2d` forms, whose third is the element's depth. Angles are radians. */
#ifndef RENDARA_CURVES_H
#define RENDARA_CURVES_H

#include "rendara/base.h"

/* Lines and points. */

/* A line through these points. One whose x is DBL_MAX ends a run. A line with both ends in one place is a dot. Smooth
   lines of 1 pixel get darker, and their dashes shorter, at points that are only some pixels apart: give contours 2
   pixels, or fewer points. Level and upright ones are sharp when they have two points; parts of longer lines are soft,
   unless they lie on whole pixels. Wide dashed lines have open turns, which a join of rd_defineLineFinishes closes. */
RD_API void rd_addLineStrip(RDElement* element, int32_t count, const double* points);
/* rd_addLineStrip with x and y for each point. */
RD_API void rd_addLineStrip2d(RDElement* element, int32_t count, const double* points);

/* Points as wide as lines, with a colour of three bytes (red, green, blue) each, or null. No locate finds them. */
RD_API void rd_addPoints(RDElement* element, int32_t count, const double* points, const uint8_t* colors);
/* rd_addPoints with x and y for each point. */
RD_API void rd_addPoints2d(RDElement* element, int32_t count, const double* points, const uint8_t* colors);
/* rd_addPoints without colours of their own. */
RD_API void rd_addPointStrip(RDElement* element, int32_t count, const double* points);
/* rd_addPointStrip with x and y for each point. */
RD_API void rd_addPointStrip2d(RDElement* element, int32_t count, const double* points);

/* Arcs and ellipses around a centre. Directions come from a quaternion (w, x, y, z) or a rotation when given, else from
   the two vectors, which count with their length: give unit vectors for arcs of these radii. A rotation is nine doubles
   by rows, of which the first two are the directions; in the `2d` forms one angle. The quaternion is that of the turn
   back, which brings the directions to x and y. `fill` 0 leaves the fill out in wireframe display alone. */

/* An arc from an angle on; without a sweep the ellipse is whole. What does not tell the directions may be null. */
RD_API void rd_addArcEllipse(RDElement* element, const double* center, const double* quaternion, const double* x_dir,
                             const double* y_dir, double rx, double ry, const double* start, const double* sweep,
                             int32_t fill);
/* rd_addArcEllipse with x and y for the centre and the direction. */
RD_API void rd_addArcEllipse2d(RDElement* element, const double* center, const double* rotation, const double* x_dir,
                               double rx, double ry, const double* start, const double* sweep, int32_t fill);
/* An arc without a fill, between two directions. */
RD_API void rd_addArc(RDElement* element, const double* center, const double* x_dir, const double* y_dir, double rx,
                      double ry, double start, double sweep);
/* rd_addArc with x and y for the centre and the direction. */
RD_API void rd_addArc2d(RDElement* element, const double* center, const double* x_dir, double rx, double ry,
                        double start, double sweep);
/* rd_addArc with a quaternion. */
RD_API void rd_addArcQ(RDElement* element, const double* center, const double* quaternion, double rx, double ry,
                       double start, double sweep);
/* rd_addArc with a rotation. */
RD_API void rd_addArcR(RDElement* element, const double* center, const double* rotation, double rx, double ry,
                       double start, double sweep);
/* rd_addArc2d with an angle. */
RD_API void rd_addArcR2d(RDElement* element, const double* center, double angle, double rx, double ry, double start,
                         double sweep);
/* A circle square to its normal; with null for that nothing is added. */
RD_API void rd_addCircle(RDElement* element, const double* center, const double* normal, double radius, int32_t fill);
/* A circle in a flat element, with x and y for its centre. */
RD_API void rd_addCircle2d(RDElement* element, const double* center, double radius, int32_t fill);
/* A whole ellipse with a quaternion. */
RD_API void rd_addEllipseQ(RDElement* element, const double* center, const double* quaternion, double rx, double ry,
                           int32_t fill);
/* A whole ellipse with a rotation. */
RD_API void rd_addEllipseR(RDElement* element, const double* center, const double* rotation, double rx, double ry,
                           int32_t fill);
/* A whole ellipse in a flat element, with an angle. */
RD_API void rd_addEllipseR2d(RDElement* element, const double* center, double angle, double rx, double ry,
                             int32_t fill);

/* Splines. Weights may be null; `homogeneous` says that the poles are multiplied by them. */

/* Closure: 0 open, 1 closed, 2 periodic. Order 2 is a line string, which only closure 2 closes, order -4 a smooth cubic
   curve through the points, of which the first two and the last two only shape its ends. Knots are those of the whole
   vector without its first and its last one: poles + order - 2 numbers, of a closed curve poles + 2 * order - 3, or its
   poles - 1 inner ones between 0 and 1. Null gives even pieces; so do others, but they leave a closed curve open. With
   uneven knots closure 2 is that of most formats; with 1 each pole belongs to knots that come order - 2 later. */
RD_API void rd_addBSpline(RDElement* element, int32_t order, int32_t closure, int32_t pole_count, int32_t knot_count,
                          const double* poles, const double* weights, int32_t homogeneous, const double* knots);
/* rd_addBSpline with x and y for each pole. */
RD_API void rd_addBSpline2d(RDElement* element, int32_t order, int32_t closure, int32_t pole_count, int32_t knot_count,
                            const double* poles, const double* weights, int32_t homogeneous, const double* knots);
/* Whole pieces of order - 1 poles and one more for the end, which the count leaves out: with order 4 a count of 3 reads
   4 poles, and 6 reads 7; with order 2 a count of 3 reads 4. */
RD_API void rd_addBezier(RDElement* element, int32_t order, int32_t pole_count, const double* poles,
                         const double* weights, int32_t homogeneous);
/* rd_addBezier with x and y for each pole. */
RD_API void rd_addBezier2d(RDElement* element, int32_t order, int32_t pole_count, const double* poles,
                           const double* weights, int32_t homogeneous);

/* Drawn at once into an open frame, see rdi_beginPaint: what the functions of the same names add. A range (minimum and
   maximum corner, or null) bounds the geometry. `depth` is that of flat geometry. */

/* rd_addLineStrip, drawn at once. */
RD_API void rdi_displayLineStrip(RDView* view, const double* range, int32_t count, const double* points);
/* rd_addLineStrip2d, drawn at once. */
RD_API void rdi_displayLineStrip2d(RDView* view, const double* range, int32_t count, const double* points,
                                   double depth);
/* rd_addArcEllipse, drawn at once; a filled arc has no line along its chord here. */
RD_API void rdi_displayArcEllipse(RDView* view, uint32_t unused, const double* center, const double* quaternion,
                                  const double* x_dir, const double* y_dir, double rx, double ry, const double* start,
                                  const double* sweep, int32_t fill);
/* rd_addArcEllipse2d, drawn at once; a filled arc has no line along its chord here. */
RD_API void rdi_displayArcEllipse2d(RDView* view, uint32_t unused, const double* center, const double* rotation,
                                    const double* x_dir, double rx, double ry, const double* start, const double* sweep,
                                    int32_t fill, double depth);
/* rd_addPoints, drawn at once. Returns 0 when nothing was done, 1 when drawn, else the later pass that will draw. */
RD_API int32_t rdi_displayPoints(RDView* view, const double* range, int32_t count, const double* points,
                                 const uint8_t* colors);
/* rd_addPoints2d, drawn at once. Returns what rdi_displayPoints does. */
RD_API int32_t rdi_displayPoints2d(RDView* view, const double* range, int32_t count, const double* points,
                                   const uint8_t* colors, double depth);
/* rdi_displayPoints with three floats a point, which count from an origin: for clouds of millions of points. */
RD_API int32_t rdi_displayPointsFloat(RDView* view, const double* range, int32_t count, const double* origin,
                                      const float* points, const uint8_t* colors);
/* rd_addPointStrip, drawn at once. Returns what rdi_displayPoints does. */
RD_API int32_t rdi_displayPointStrip(RDView* view, const double* range, int32_t count, const double* points);
/* rd_addPointStrip2d, drawn at once. Returns what rdi_displayPoints does. */
RD_API int32_t rdi_displayPointStrip2d(RDView* view, const double* range, int32_t count, const double* points,
                                       double depth);

#endif
