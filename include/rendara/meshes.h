/* Meshes of convex polygons, added to an open element.
   Indices count from 1. A negative one hides the edge that starts at its corner; with a polygon size of 0, a 0 ends
   each polygon. Hide the edges between the facets of a curved surface: hidden-line display then shows its contour, when
   rd_setEdgeOverride has flag 0x400. Without normals each face is flat. Positions and normals are three doubles each,
   texture coordinates two, colours three floats. */
#ifndef RENDARA_MESHES_H
#define RENDARA_MESHES_H

#include "rendara/base.h"

/* The last index list serves the texture coordinates when they are given, else the colours. `wire_mode` lets the
   element's wire mode decide what wireframe display shows. */
RD_API void rd_addIndexedPolys(RDElement* element, int32_t polygon_size, int32_t index_count,
                               const int32_t* position_indices, const int32_t* normal_indices,
                               const int32_t* texture_or_color_indices, const double* positions, const double* normals,
                               const double* texture_coordinates, const float* colors, int32_t wire_mode);
RD_API void rd_addIndexPolys(RDElement* element, int32_t polygon_size, int32_t index_count,
                             const int32_t* position_indices, const int32_t* normal_indices,
                             const int32_t* texture_or_color_indices, const double* positions, const double* normals,
                             const double* texture_coordinates, const float* colors);
/* Without indices, each `polygon_size` points in turn are a polygon. */
RD_API void rd_addPolys(RDElement* element, int32_t polygon_size, int32_t index_count, const int32_t* indices,
                        int32_t point_count, const double* positions, const double* normals,
                        const double* texture_coordinates, const float* colors);

#endif
