/* Meshes, added to an open element.
   Indices count from 1 unless told otherwise. Polygons are convex. Positions and normals are three doubles each,
   texture coordinates two, colours three floats, which a render material covers unless its own colour is null.
   In polygon lists a negative index hides the edge that starts at its corner; with a polygon size of 0, a 0 ends each
   polygon. An edge that two faces share is drawn once, when either shows it. Hide the edges between the facets of a
   curved surface: where edges are drawn its contour shows then, but not its border, nor a ridge that both of its faces
   hide.
   Corners run counterclockwise, seen from the side to which the normals point: else faces are lit from behind.
   A face is left out when a coordinate is no number or from 1e20 up, as grids mark places without a height.
   Points may come several times: equal ones are one. Without normals, surfaces are smooth where faces meet at less than
   the angle of rd_setMeshMaxSmoothAngle, 0.8 radians at first, and sharp elsewhere. That is the angle which is seen,
   also where a root transform or a clip stretches them; but meshes of more than 65,000 points keep their creases then,
   and stay as fast.
   Without texture coordinates each triangle and each quad shows a texture once, from corner to corner, and a larger
   polygon as a shape does. One of a size in the world runs on over faces that follow each other in a plane. */
#ifndef RENDARA_MESHES_H
#define RENDARA_MESHES_H

#include "rendara/base.h"

/* The last index list serves the texture coordinates when they are given, else the colours. `wire_mode` lets
   rd_setElemWireMode decide what wireframe display shows.
   The fastest way in are triangles (size 3) with normals, positive indices and one index list for all arrays. */
RD_API void rd_addIndexedPolys(RDElement* element, int32_t polygon_size, int32_t index_count,
                               const int32_t* position_indices, const int32_t* normal_indices,
                               const int32_t* texture_or_color_indices, const double* positions, const double* normals,
                               const double* texture_coordinates, const float* colors, int32_t wire_mode);
/* rd_addIndexedPolys without `wire_mode`. */
RD_API void rd_addIndexPolys(RDElement* element, int32_t polygon_size, int32_t index_count,
                             const int32_t* position_indices, const int32_t* normal_indices,
                             const int32_t* texture_or_color_indices, const double* positions, const double* normals,
                             const double* texture_coordinates, const float* colors);
/* With an index count of 0 each `polygon_size` points in turn are a polygon. */
RD_API void rd_addPolys(RDElement* element, int32_t polygon_size, int32_t index_count, const int32_t* indices,
                        int32_t point_count, const double* positions, const double* normals,
                        const double* texture_coordinates, const float* colors);
/* Rows of `columns` points each; the last one may be shorter. Shows the lines of the grid. */
RD_API void rd_addQuadMesh(RDElement* element, int32_t columns, int32_t point_count, const double* positions,
                           const double* normals, const double* texture_coordinates);

/* Triangles in colours of their own, which no light changes. Colours may be brighter than 1: the surface is then as
   bright as it can be, in the same hue. The texture needs coordinates and their indices. Without them that of a render
   material runs on over all triangles; in mode 0 by x and y, which count from the first point of the element. */
RD_API void rd_addIlluminatedTriMesh(RDElement* element, int32_t index_count, const int32_t* position_indices,
                                     const int32_t* color_indices, const int32_t* texture_indices,
                                     const double* positions, const float* colors, const double* texture_coordinates,
                                     uint32_t texture);
/* rd_addIlluminatedTriMesh without a texture; filled in wireframe display too, where it has no edges. */
RD_API void rd_addColorFillTriMesh(RDElement* element, int32_t index_count, const int32_t* position_indices,
                                   const int32_t* color_indices, const double* positions, const float* colors);

/* The faces of a solid, given by their corners. Everything counts from 0.
   `records` are pairs of a face number and a corner; those of a face follow one another, in order around it.
   By corner: `twins` has the corner across the edge that runs to the previous corner of the face, a negative number
   when there is none, and -3 when the edge is not to be drawn; `vertices` has the corner's vertex. By vertex: the three
   index lists. By face number: `face_ids`. Normals are needed.
   Faces of an id become one mesh, which replaces an earlier one of the id; its index is the id, as with
   rd_setMatSymbIndex. Over each the texture coordinates are stretched to run from 0 to 1. Drawn are the edges at which
   faces of an id end. `flip` turns the faces around. */
RD_API void rd_addFaceTriStrips(RDElement* element, int32_t unused1, int32_t unused2, int32_t corner_count,
                                int32_t record_count, const uint32_t* records, const int32_t* twins,
                                const int32_t* vertices, const int32_t* position_indices, const int32_t* normal_indices,
                                const int32_t* texture_indices, const double* positions, const double* normals,
                                const double* texture_coordinates, const uint32_t* face_ids, int32_t flip);

#endif
