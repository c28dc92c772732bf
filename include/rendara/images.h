/* Pictures in the drawing: icons, mosaics and rasters that are drawn at once. */
#ifndef RENDARA_IMAGES_H
#define RENDARA_IMAGES_H

#include "rendara/base.h"

/* A texture (see rd_defineIcon) with its middle at a point, one texel on one pixel. Its rows run along the direction as
   the view shows it, or along the window without one. `alternate` is shown while the element is highlighted; 0: the
   same. Its size in pixels is the same at every distance. */
RD_API void rd_addIcon(RDElement* element, uint32_t texture, uint32_t alternate, const double* position,
                       const double* direction);
/* The same, drawn at once into an open frame. */
RD_API void rdi_displayIcon(RDView* view, uint32_t texture, const double* position, const double* direction);
RD_API void rdi_displayIcon2d(RDView* view, uint32_t texture, const double* position, const double* direction,
                              double depth);

/* A grid of cells with a texture each. `textures` has rows x columns ids, row by row; null or undefined ones leave their
   cell free. `points` are the (rows + 1) x (columns + 1) corners, row by row. The first texel of a cell lies at its
   first corner, the rows of texels run along the columns of the grid. */
RD_API void rd_addMosaic(RDElement* element, int32_t columns, int32_t rows, const uint32_t* textures,
                         const double* points);
RD_API void rd_addMosaic2d(RDElement* element, int32_t columns, int32_t rows, const uint32_t* textures,
                           const double* points);

/* An image that is drawn once, and not defined: on four corners in the order of a mosaic's cell. The range (minimum and
   maximum corner) bounds it, or null. `row_bytes` leads from one row of texels to the next, 0: they follow each other;
   `alpha` and `format` are those of rd_defineTexture. */
RD_API void rdi_displayTransientRaster(RDView* view, const double* range, const double* corners, int32_t row_bytes,
                                       int32_t width, int32_t height, int32_t alpha, int32_t format,
                                       const void* texels);
RD_API void rdi_displayTransientRaster2d(RDView* view, const double* range, const double* corners, int32_t row_bytes,
                                         int32_t width, int32_t height, int32_t alpha, int32_t format,
                                         const void* texels, double depth);

#endif
