/* Pictures in the drawing: icons, mosaics, images of many levels, and rasters that are drawn at once. */
#ifndef RENDARA_IMAGES_H
#define RENDARA_IMAGES_H

#include "rendara/base.h"

/* A texture (see rd_defineIcon) with its middle at a point, one texel on one pixel; in an element of rd_beginElement2d
   it lies at that one's depth, whatever its z. Define it first: without a texture nothing is added. Its rows run along
   the direction as the view shows it, or along the window without one. `alternate` is shown while the element is
   highlighted, tinted by the highlight; 0: the same. Its size in pixels is the same at every distance, and its
   transparency is that of the line colour, whatever the fill. Clicks find it in its whole rectangle. It is as deep as
   its point, so ground hides the lower half of an icon that stands on it: lift the point by half the icon's size, or
   lay the icon into a nearer layer with rd_projectDepth, where hills do not hide it either. */
RD_API void rd_addIcon(RDElement* element, uint32_t texture, uint32_t alternate, const double* position,
                       const double* direction);
/* rd_addIcon, drawn at once into an open frame. */
RD_API void rdi_displayIcon(RDView* view, uint32_t texture, const double* position, const double* direction);
/* rdi_displayIcon with x and y for the position and the direction, at this depth. */
RD_API void rdi_displayIcon2d(RDView* view, uint32_t texture, const double* position, const double* direction,
                              double depth);

/* A grid of cells with a texture each. `textures` has rows x columns ids, row by row; null, or what is not defined yet,
   leaves cells free for good. `points` are the (rows + 1) x (columns + 1) corners, row by row. The first texel of a
   cell lies at its first corner, the rows of texels run along the rows of the grid. A texture is tinted by the fill
   colour, which white leaves out; tiles and icons keep their colours, also in shadows, and show in every display.
   Except in plans whose list has attribute 1 or 0x200, tiles and icons with alpha are painted after all that is opaque,
   and cover what lies in their plane. A texture with alpha is painted in its turn: assign it after what is seen through
   it, and before what lies on it. */
RD_API void rd_addMosaic(RDElement* element, int32_t columns, int32_t rows, const uint32_t* textures,
                         const double* points);
/* rd_addMosaic with x and y for each corner. */
RD_API void rd_addMosaic2d(RDElement* element, int32_t columns, int32_t rows, const uint32_t* textures,
                           const double* points);

/* Images of any size, of which a view needs only some tiles at a time. Level 0 has the whole size, each further one
   half of it, rounded up; tiles count from 0, and the last ones may be smaller. The corners are those of a mosaic's
   cell. `format` is that of rd_defineTexture or what rd_defineCIFormat gave. The low 4 bits of the flags say where the
   smaller texels of a tile come from: 0 they are built, 1 there are none, 2 the host gives them. The others are a
   filter mode, 0 chooses one: run lengths want 0x40, or small views break thin lines. Null for no image. */
RD_API RDMultiResImage* rd_defineMultiResImage(const double* corners, int32_t width, int32_t height, int32_t tile_width,
                                               int32_t tile_height, int32_t alpha, int32_t format, uint32_t flags,
                                               int32_t levels);
/* rd_defineMultiResImage for elements of rd_beginElement2d, with x and y for each corner. */
RD_API RDMultiResImage* rd_defineMultiResImage2d(const double* corners, double depth, int32_t width, int32_t height,
                                                 int32_t tile_width, int32_t tile_height, int32_t alpha, int32_t format,
                                                 uint32_t flags, int32_t levels);
/* Deletes an image with the tiles that the library keeps. */
RD_API void rd_deleteMultiResImage(RDMultiResImage* image);

/* A host asks for the tiles that a view needs, makes an element of each, and assigns these like all others; only for a
   capture they are asked for by the callback below. Hide those of other levels: what is transparent would show twice.
   Smooth lines blend with what was painted before them: over tiles that come later they are clean after
   rd_setDispListAttributes(view, 1). With 0x200 such tiles cover the drawing. */

/* The tiles that the view needs, as (level, row, column). Gives their number, though only as many are written as fit
   into `capacity` integers. Clip ids choose a clip set, null the current one; 0 when there is none. */
RD_API int32_t rd_getVisibleTiles(RDView* view, RDMultiResImage* image, const uint32_t* clip_ids, int32_t capacity,
                                  int32_t* tiles);
/* rd_getVisibleTiles within a paint. In a capture for a plot it gives -1: the image is taken into that, and the tiles
   are asked for when it is painted. */
RD_API int32_t rdi_getVisibleTiles(RDView* view, RDMultiResImage* image, int32_t capacity, int32_t* tiles);

/* A tile, in an element without a placement; a flat image takes elements of depth 0. `rows` and `row_bytes` tell of the
   texels, width and height of the tile. Rows of two-colour images are 16-bit run lengths, of the first colour and the
   second in turn, an odd number of them, and follow each other without a gap. Levels that the host gives follow each
   other; their rows are padded to 4 bytes, and each has half the rows and texels of the one before, from the next
   powers of two on: those of a tile at the edge are as long as if it were so large, or it is refused. */
RD_API void rd_addImageTile(RDElement* element, RDMultiResImage* image, int32_t level, int32_t row, int32_t column,
                            int32_t rows, int32_t row_bytes, int32_t width, int32_t height, const uint8_t* texels);

/* Makes an element with the tile in the cache, or gives null: then no more of the image is painted now. The library
   keeps the element as long as it likes, and deletes it. */
typedef RDElement* (*RDImageTileCallback)(RDView* view, RDCache* cache, RDMultiResImage* image, int32_t level,
                                          int32_t row, int32_t column);
RD_API RDImageTileCallback rd_defineImageTileCB(RDImageTileCallback callback);

/* An image that is drawn once, and not defined: on four corners in the order of a mosaic's cell. The range (minimum and
   maximum corner) bounds it, or null. `row_bytes` leads from one row of texels to the next, 0: they follow each other;
   `alpha` and `format` are those of rd_defineTexture. Seen smaller it is not smoothed, which breaks the thin lines of a
   scan: images of many levels keep them. */
RD_API void rdi_displayTransientRaster(RDView* view, const double* range, const double* corners, int32_t row_bytes,
                                       int32_t width, int32_t height, int32_t alpha, int32_t format,
                                       const void* texels);
/* rdi_displayTransientRaster with x and y for each corner, at this depth. */
RD_API void rdi_displayTransientRaster2d(RDView* view, const double* range, const double* corners, int32_t row_bytes,
                                         int32_t width, int32_t height, int32_t alpha, int32_t format,
                                         const void* texels, double depth);

#endif
