/* Views: binding, definition, modes, painting, locating, immediate drawing, export and readback.
   Points, sizes and origins are pointers to doubles, colours to three floats.
   Status codes: 0 done; 12 not possible now or with these flags; 13 not this view's viewlet, or one not allowed here;
   14 not bound to a window; 15 a view without volume; 16 a viewlet's origin behind the eye; 17 not bound to a plot; 18
   a capture is there already; 19 an empty size; 52 before rd_init; 55 no such device context, which paints notice, not
   rd_assignDC; 100 stopped by the callback; 115 a tile that the view does not reach, which keeps the pixels of the last
   one; 117 a viewlet that is not seen. */
#ifndef RENDARA_VIEW_H
#define RENDARA_VIEW_H

#include "rendara/base.h"
#include "rendara/window.h"

/* Asked after every half second of a paint: 0 goes on, anything else stops it. */
typedef int32_t (*RDProgressCallback)(void);
/* Asked after each geometry that a locate tests: 0 goes on, anything else stops it. */
typedef int32_t (*RDLocateCallback)(void* argument);

/* What an export paint delivers. Paths come as op codes with their points (x and y for each, y up from the bottom of
   the page) and the id of their element: "m" moves and "l" draws a line to one point, "c" draws a cubic curve with
   three, "h" closes and takes none. The count is that of the op codes. A path can hold many lines or polygons: each "h"
   ends a polygon, with its holes before it, which is filled on its own, by the even-odd rule. The last symbology before
   a path has its colour, as `line` and as `fill`, with the transparency in the highest byte. Lines with a width in
   pixels come as their middle, in curves: width (times rd_setRasterLineScale), style and caps, which the symbology
   tells, are the host's work. Those with a width in units come as polygons, under a line texture as pictures. A clip
   path narrows what follows, within the clips before it, until its pop_state. In windows a line at x = 20 covers the
   pixel whose left border is at 20: move paths by half a pixel to match them. */
typedef void (*RDExportPath)(int32_t count, const uint8_t* ops, const float* points, int32_t id);
typedef void (*RDExportPopState)(void);
typedef void (*RDExportSymbology)(uint32_t line, uint32_t fill, int32_t width, uint32_t style, int32_t extended_id,
                                  int32_t material_id);
/* A string: for each character its code, 0 where the font has no glyph, its position, and the directions in which the
   glyph's x and y units run. Returns 0, or anything else to have the string as paths. */
typedef int32_t (*RDExportText)(int32_t font, const uint16_t* string, int32_t n, const uint16_t* codes,
                                const float* points, const float* xs, const float* ys, const uint8_t* flags,
                                int32_t id);
typedef void (*RDExportMesh)(uintptr_t, uintptr_t, uintptr_t, uintptr_t, int32_t id);
/* A picture: images, icons, fills under a texture, and lines under one with a width in units. It comes in pieces, each
   from its top left corner on the page to its bottom right one. The piece lies at (x, y) in `rows` of 32-bit pixels, as
   many as the device is wide; their alpha is 0 where nothing was drawn. rd_copyImage32ToBands reads it as well. The
   transparency, from 0 to 1, is that of the whole. `format` is how many colours its texels can have, which
   rd_copyImageColorTable gives, or 0. */
typedef void (*RDExportRaster)(const double* corner0, const double* corner1, int32_t x, int32_t y, int32_t width,
                               int32_t height, uint32_t format, const void* rows, double transparency, int32_t id);

/* Lifetime and binding. A view takes the rectangle `origin`, `extent` of a window of `size` pixels, y down: bind it
   again when the window has changed its size. A view whose window was destroyed still paints, for rd_readPixels. Before
   its first definition x and y are pixels. A plot is a page of pixels for rd_plotTile and rd_paintExportPlot2.
   rd_assignPlot makes one without a device context, which rd_readPixels reads, and can turn the view by an angle around
   a centre in pixels, y up from the bottom of the page, mirror it, and stretch its height by `aspect`, as long sections
   need; a `scale` below 1 makes exported pictures as much coarser. An extent width of 0 is that of the page, with the
   centre in its middle; lines of 2 pixels and more are 0.8 pixel wider there than in a window. A view stays turned
   until the next rd_assignPlot, and keeps the line scale of rd_assignPlotDC until rd_setRasterLineScale. rd_cloneView
   shows the same elements in the target, which is bound on its own: it takes over definition, background, modes and
   settings, and gets viewlets like those of the source. Both have one list: what is assigned to one is in the other.
   For views of one model with notes of their own assign its elements to each view. Clone first, then bind the target,
   also to a plot. The source has a window of its own: viewlets, and views that are not bound yet, give 14. A reset
   takes the elements and the lights out of a list, and forgets its clips and transforms. */
RD_API RDView* rd_createView(void);
RD_API void rd_deleteView(RDView* view);
RD_API int32_t rd_assignDC(RDView* view, RDDC dc, const double* size, const double* origin, const double* extent,
                           const float* background);
RD_API int32_t rd_assignPlotDC(RDView* view, RDDC dc, int32_t plot_width, int32_t plot_height, int32_t device_width,
                               int32_t device_height, double line_scale, const float* background);
RD_API int32_t rd_assignPlot(RDView* view, int32_t plot_width, int32_t plot_height, double centre_x, double centre_y,
                             int32_t extent_width, double angle, double aspect, int32_t mirror, double scale,
                             int32_t device_width, int32_t device_height, const float* background);
RD_API int32_t rd_cloneView(RDView* source, RDView* target);
RD_API void rd_defineBGColor(RDView* view, const float* colour);
RD_API int32_t rd_getBGColor(RDView* view, float* colour);
RD_API void rd_resetView(RDView* view);
RD_API void rd_resetMainList(RDView* view);
RD_API void rd_resetAltList(RDView* view);
RD_API int32_t rd_haveDispList(RDView* view);

/* Viewlets: views that are painted in a rectangle of another one's window. `origin` is the middle of the rectangle, a
   point of the other one's world, in whose units width and height are given; in perspective it moves and grows with
   that point. A view gives up its own window when it is attached. With a frame it is seen only where the element's
   shapes would be, which are not drawn themselves. A viewlet hides what its parent draws there. To draw over it, as
   centre lines and dimensions are, have it painted first, rd_setDispListAttributes(viewlet, 0x100), and flat,
   rd_collapseViewletZ(viewlet, 1). */
RD_API int32_t rd_attachViewlet(RDView* view, RDView* viewlet, const double* origin, double width, double height,
                                RDElement* frame, const float* background);
RD_API void rd_detachViewlet(RDView* view, RDView* viewlet);
/* In an open frame of the view: what is drawn at once goes into the viewlet, or into the view again with null. */
RD_API int32_t rdi_selectViewlet(RDView* view, RDView* viewlet, int32_t flag);
RD_API RDView* rd_getNextViewlet(RDView* view);
RD_API int32_t rd_haveViewlet(RDView* view, RDView* viewlet);
/* What the view paints after this viewlet lies before it, whatever its depths. */
RD_API int32_t rd_collapseViewletZ(RDView* view, int32_t on);

/* View definition and scrolling. A frustum is three corners of its far side (bottom left, bottom right, top left, as
   the eye sees them: mirrored ones show nothing) and the near corner in front of the first; `fraction` is the size of
   the near side, 1 in a parallel view. Points of the `2d` form, too, have three coordinates. The result tells what
   changed since the last frame: 0 nothing; 110 the picture only moved, and rd_scroll shows it, to a whole pixel, with
   the parts that came into view, or all while something is still to paint, or after a viewlet was attached elsewhere;
   111 the eye moved, 112 the view turned, 113 anything else, also a move before a backdrop; 114 too deep for
   perspective, now parallel; 15 refused, as are all views below 0.0032 units. Scrolls return 116 when less than a pixel
   moved. The distances of rd_defineCamera count from the eye along its direction; the near one is above 0, and what
   lies before it is not seen. In perspective `left` to `top` are measured at the projection distance. */
RD_API int32_t rd_defineFrustum(RDView* view, const double* p0, const double* p1, const double* p2, const double* p3,
                                double fraction);
RD_API int32_t rd_defineFrustum2d(RDView* view, const double* p0, const double* p1, const double* p2, const double* p3);
RD_API int32_t rd_defineCamera(RDView* view, const double* eye, const double* direction, const double* up, double left,
                               double right, double bottom, double top, double near_distance, double far_distance,
                               double projection_distance, int32_t perspective);
RD_API int32_t rd_scroll(RDView* view);
RD_API int32_t rd_scrollCB(RDView* view, RDProgressCallback callback);
RD_API int32_t rd_timedScroll(RDView* view, int32_t milliseconds);
RD_API int32_t rd_scrollFrame(RDView* view, uint32_t kind, uint32_t flags);
/* After rdi_overlay: while it is on, what is drawn at once has x and y in pixels from the view's top left corner. */
RD_API void rdi_pixelMode(RDView* view, int32_t on);

/* View modes and settings. Flags of the modes: 1 with edges (wireframe: opaque fills with their outline, which
   transparent ones always have but in lists with attribute 1 or 0x200; hidden lines: faces in their colours, edges in
   the grey that shows best on them); 2 monochrome; 4 textures; 8 render materials; 16 geometry mappings of materials;
   32 smooth display without shading. For displays by turns in one frame: hidden-line display with 0x2000 marks the
   pixels of all that it draws, with 0x4000 (not with 1) those of its visible lines, and wireframe, smooth and
   hidden-line display with 0x8000 leave marked pixels as they are. rd_viewPhong takes flags together with 0x80000000,
   so 0x80000001 for edges, and all others as 12. Lights shine in smooth and Phong display. In monochrome display lines
   and fills have one colour: for a black and white map leave the fills out. Highlighted elements look as
   rd_setHighlightMode says, and like all others before its first call; its mode 1 leaves fills out, 2 puts them over
   everything else, by rd_paintLast. View attributes: 1 fills, 2 line styles, 4 line widths, 0x100 smooth lines, which
   blend with what was painted before them, so assign the faces behind them first (glass comes after all lines, but in
   lists with attribute 0x200), 0x10 underlines, 0x200 smooth text (all on at first); 8 world widths are never too thin
   to be seen; 0x40 no edges where clips cut; 0x2000 white is black on white paper, also in fills and blank areas,
   though not 0xFEFEFE; 0x4000 white from colour tables only. Smooth lines blend like light: the squares of the bytes
   add up, not the bytes. Attributes of display lists: 1 elements are sorted by their depth as they are assigned, so
   define the view first, and set it while the list is empty; 0x100 the viewlet is painted before its parent; 0x200 a
   2-D view paints without depth, later elements over earlier ones, also over hatches and glass; 0x1000 viewlets paint
   from their alternate lists. */
RD_API void rd_viewWireframe(RDView* view, int32_t all_viewlets, uint32_t flags);
RD_API void rd_viewSmooth(RDView* view, int32_t all_viewlets, uint32_t flags);
RD_API void rd_viewPhong(RDView* view, int32_t all_viewlets, uint32_t flags);
RD_API void rd_viewRasterHLine(RDView* view, int32_t all_viewlets, uint32_t flags);
RD_API uint32_t rd_getViewAttributes(RDView* view);
RD_API uint32_t rd_setViewAttributes(RDView* view, uint32_t attributes);
RD_API uint32_t rd_getDispListAttributes(RDView* view);
RD_API intptr_t rd_setDispListAttributes(RDView* view, uint32_t attributes);
/* Edges of all elements: their width in pixels, and a colour, null for that of each element. A line style is that of
   hidden edges, which show with it; visible ones are solid. `own_colour` is flag 0x1000 of rd_setEdgeOverride. */
RD_API void rd_setEdgeStyle(RDView* view, int32_t all_viewlets, int32_t width, uint32_t line_style, const float* colour,
                            int32_t own_colour);
RD_API void rd_setEdgePatternScale(RDView* view, double scale);
RD_API void rd_setHighlightMode(RDView* view, int32_t all_viewlets, uint32_t mode, const float* line,
                                const float* fill);
RD_API void rd_setMonochromeStyle(RDView* view, int32_t all_viewlets, uint32_t colour, uint32_t material);
/* From 0 to 1: what is more transparent hides no lines, or casts no shadow. At first everything does, panes too. */
RD_API void rd_setHLineMaxTransparency(RDView* view, double transparency);
RD_API void rd_setShadowMaxTransparency(RDView* view, double transparency);
/* How many pixels exported curves may stray from their place, 1 or more. */
RD_API void rd_setExportPlotCurveTol(RDView* view, double tolerance);
/* The least width in pixels of lines with world widths, under view attribute 8. */
RD_API void rd_setLTrueMinWidth(RDView* view, int32_t width);
/* On pages and screens with finer pixels: lines and their dashes are larger by this, those in units of the world aside.
   Icons keep their texels. The dashes of edges have a scale of their own beside it, rd_setEdgePatternScale. */
RD_API void rd_setRasterLineScale(RDView* view, double scale);
/* The picture keeps how much of each pixel was covered, which rd_copyImage32ToBands reads. The software rasterizer
   paints it then. */
RD_API intptr_t rd_shareAlpha(RDView* view, int32_t on);
RD_API intptr_t rd_shareDepth(RDView* view, RDView* other);

/* Backdrop and grid. Two points of the window, in pixels, are opposite corners of a cell; there can be two grids. With
   `on` they are painted behind the elements, else only by rdi_displayGrid. */
RD_API void rd_addBackdrop(RDView* view, uint32_t texture);
RD_API void rd_addBackdropPlot(RDView* view, uint32_t texture);
RD_API void rd_addBackdropGradient(RDView* view, RDGradientFill* gradient);
RD_API void rd_windowGrid(RDView* view, int32_t on, const double* p1, const double* p2, const double* p3,
                          const double* p4);
RD_API void rdi_displayGrid(RDView* view, const float* colour);

/* Painting. Flags: 1 shows the picture in the window; with it 8 for a finished picture (9), or 2 for one of many in a
   movement (3). A finished picture gets its transparent elements from a following rd_paintLast; rd_paintFrame paints
   all at once. With `restart` 0 only elements are painted that were assigned since, or left over by a stopped paint; in
   Phong display that begins anew, and rd_timedPaint gives it more time than it had. Where elements were removed, hidden
   or highlighted, the host paints anew. `origin` and `size` limit the paint to a rectangle of pixels and may be null: a
   part of the window shows its transparent elements at once, and rd_paintLast paints all that wait, but none before a
   stopped paint has come to its end. The origin is its top left corner; of rd_plotTile and rdi_beginPaintPlot it is the
   bottom left one, counted from the bottom of the page. The tile is put into the top left corner of the device context.
   rd_paintExportPlot2 delivers element after element, what lies behind another one before it, in the colours and edge
   style of the window but without its light. Where the window shows edges, lines follow after the fills, and only what
   is seen of them; where it shows hidden edges, these come with their own width and style. Fills come whole, also where
   something hides them. Where the window shows only lines of solids, fills have the colour of the paper, and come only
   over what is not cut: pictures, texts, and what was drawn in another order than that of depth. No order is right for
   a shaft through a plate: to export such solids in their colours, paint the view without edges with rd_plotTile, and
   put an export with edges, but null for `polygons` and `raster`, over that picture. Its flags: 2 pictures show the
   background around and through them; 0x10 images, 0x20 mosaics, 0x40 rasters drawn at once are put in by the host, who
   gets a clip path, their corners and no pixels; 0x100 all rows of pieces run from left to right. Each callback may be
   null: without `clip` filled clips hide nothing, and fills and texts go on beyond viewlets and turned views. curves2,
   polygons2 and mesh are never called. */
RD_API int32_t rd_paint(RDView* view, uint32_t flags, const double* origin, const double* size, int32_t restart);
RD_API int32_t rd_paintCB(RDView* view, uint32_t flags, const double* origin, const double* size, int32_t restart,
                          RDProgressCallback callback);
RD_API int32_t rd_timedPaint(RDView* view, uint32_t flags, const double* origin, const double* size, int32_t restart,
                             int32_t milliseconds);
RD_API int32_t rd_paintFrame(RDView* view, uint32_t flags, const double* origin, const double* size);
RD_API int32_t rd_paintLast(RDView* view, uint32_t flags, const double* origin, const double* size);
RD_API int32_t rd_blankArea(RDView* view, uint32_t flags, const double* origin, const double* size);
/* Leaves paper wherever the elements have ink, to take a drawing off a picture. rdi_beginPaintWhiteOut and
   rdi_whiteOutMode do so with what is drawn at once. */
RD_API int32_t rd_whiteOut(RDView* view, uint32_t flags);
RD_API intptr_t rd_stopPaint(RDView* view);
RD_API int32_t rd_plotTile(RDView* view, uint32_t unused, const double* origin, const double* size);
RD_API int32_t rd_paintExportPlot2(RDView* view, uint32_t flags, RDExportPath clip, RDExportPopState pop_state,
                                   RDExportSymbology symbology, RDExportPath curves, RDExportPath polygons,
                                   RDExportPath curves2, RDExportPath polygons2, RDExportText text, RDExportMesh mesh,
                                   RDExportRaster raster);

/* Step-wise painting: the frame stays open for immediate drawing until rdi_endPaint. It begins with an empty picture,
   or with `restart` 0 over the last one. So a rubber band is drawn:
     rd_copyBuffer(view, 8, 4, 0, 0, 1);      once: saves the picture
     rd_copyBuffer(view, 4, 8, 0, 0, 1);      for each movement: the picture without the band
     rdi_beginPaint(view, 9, 0, 0, 0);
     rdi_overlay(view);                       over everything, in smooth display
     rd_viewWireframe(view, 0, 0);            or in this one
     rd_matSymb(view, 0, 0x0000FF, 0, 1, 0);
     rdi_displayLineStrip(view, 0, 5, band);
     rdi_endPaint(view);
   An element is dragged with rdi_pushTransClip, rdi_displayElement and rd_popTransClip in place of the line. So that a
   solid hides its own back, call rdi_clearZ(view), rdi_testZ(view, 1) and rdi_writeZ(view, 1) after rdi_overlay. The
   metered form draws a picture of light, not of colours: rdi_endPaint measures it, and the tones of the next pictures
   follow. A capture paints nothing: what is drawn at once between rdi_beginPaintCapture and rdi_endPaint becomes
   elements of the view, with the ids that rdi_setCaptureElementID gives; the second form goes on with a capture. So
   hosts that draw at once get plots and exports. */
RD_API int32_t rdi_beginPaint(RDView* view, uint32_t flags, const double* origin, const double* size, int32_t restart);
RD_API int32_t rdi_beginPaintMetered(RDView* view);
RD_API int32_t rdi_beginPaintTiled(RDView* view, int32_t partial, const double* origin, const double* size);
RD_API int32_t rdi_beginPaintWhiteOut(RDView* view, uint32_t flags);
RD_API int32_t rdi_beginPaintPlot(RDView* view, const double* origin, const double* size);
RD_API int32_t rdi_beginPaintCapture(RDView* view);
RD_API int32_t rdi_beginPaintCaptureMore(RDView* view);
RD_API int32_t rdi_endPaint(RDView* view);

/* Immediate drawing into an open frame. Transparent parts wait for rdi_showTransparent or rd_paintLast, also when the
   saved picture has been put back and the element deleted: who drags glass without rdi_overlay calls
   rdi_showTransparent before rdi_endPaint. Nothing that is drawn so casts a shadow. */
RD_API void rdi_displayElement(RDView* view, RDElement* element);
RD_API void rdi_displayElementZ(RDView* view, RDElement* element, double z);
RD_API void rdi_displaySubElement(RDView* view, RDElement* element, uintptr_t key);
RD_API void rdi_displaySubElementZ(RDView* view, RDElement* element, uintptr_t key, double z);
RD_API void rdi_setCaptureElementID(RDView* view, uint32_t id);
RD_API int32_t rdi_highlight(RDView* view, int32_t on);
RD_API int32_t rdi_lighting(RDView* view, int32_t on);
RD_API void rdi_overlay(RDView* view);
RD_API void rdi_showTransparent(RDView* view);
RD_API int32_t rdi_showProgress(RDView* view);
RD_API int32_t rdi_testZ(RDView* view, int32_t on);
RD_API int32_t rdi_writeZ(RDView* view, int32_t on);
RD_API int32_t rd_writeZ(RDView* view, int32_t on);
RD_API void rdi_clearZ(RDView* view);
RD_API void rdi_whiteOutMode(RDView* view, int32_t on);
RD_API void rdi_disableBoundingRange(RDView* view, int32_t on);
/* Lays what follows into a layer behind everything else (-1 to 0) or before it (0 to 1), the higher the nearer; with 0,
   and after a paint, it is in its place again. Lines that lie in a face need this: else the face hides about half of
   their pixels. Where the face is a ground below all else, the ground goes behind:
     rd_projectDepth(view, -0.5);
     rd_assignElementToView(view, ground, 0);
     rd_projectDepth(view, 0);
   Layers have coarser depths than the scene. With a camera whose near distance is tiny beside the far one, distant
   crests get specks there of what lies behind them: keep the near distance as large as the scene allows.
   In other places lift the lines off their face, by a pixel or more, to the side from where they are seen; so with two
   faces in one plane, of which each shows in some of the pixels. In the modes that draw edges, edges and lines are
   whole on a face in their plane by themselves, also on one that comes later: there only a layer hides them. In views
   of rd_defineFrustum2d it does nothing: there elements lie at the depths of rd_beginElement2d. */
RD_API void rd_projectDepth(RDView* view, double offset);
/* The centre is a pixel of the window. */
RD_API void rdi_displayLocateCursor(RDView* view, const double* centre, double radius);

/* Locating. `point` and `radius` are pixels of the window: a square with sides of twice the radius, and what is up to a
   pixel and a half farther away is found too. A large radius makes a fence: it finds all that touches the square, also
   what is hidden. Where depth does not decide, as in a plan, the last find is on top. rd_locate looks at the elements
   of the last whole picture in the order of their assignment and goes on after its last find: call rd_bookmark(view, 0,
   0) before the first try at a point, and rd_bookmark(view, 0, 1) after the last, or the next paint without restart
   paints all again. An element comes once for each of its symbologies that is there. What lies in a viewlet is found by
   asking the viewlet, with the same pixels of the window. rdi_locateElement delivers a point for each symbology of one
   element in world coordinates, three doubles each; with maximum 1 it is the nearest, and what is returned counts those
   without room, too; on fills and wide lines that is the nearest point that is painted. `ids` gets the index of that
   symbology, which is the face id in solids of rd_addFaceTriStrips, and 0 for one of rd_setElemMatSymb.
   rdi_locateSurface adds the normals there, of length 1; those of solids point outwards. `clips` gets the ids of the
   clips around the find, the innermost first, and a 0 where there is room. What is shown under clips or transforms is
   there for rdi_locateElement while these are pushed. Points of rd_addPoints and rd_addPointStrip are not found. In
   wireframe display only lines and edges are, hidden ones too: to snap to an edge, call rd_viewWireframe before the
   locate and the mode of the view again after it, without a paint. So the element in front is found, when `ahead` is
   the direction in which the eye looks:
     for (rd_bookmark(view, 0, 0); (e = rd_locate(view, point, 3, 1, &clip, 0)); rd_popTransClip(view)) {
       rd_pushTransClip(view, clip);            of several clips all, the outermost first
       if (rdi_locateElement(view, e, point, 3, 1, p, 0) &&
           (!front || (p[0] - q[0]) * ahead[0] + (p[1] - q[1]) * ahead[1] + (p[2] - q[2]) * ahead[2] < 0))
         front = e, memcpy(q, p, sizeof q);
     }
     rd_bookmark(view, 0, 1); */
RD_API RDElement* rd_locate(RDView* view, const double* point, double radius, uint32_t clip_count, uint32_t* clips,
                            uint32_t* id);
RD_API int32_t rdi_locateElement(RDView* view, RDElement* element, const double* point, double radius, int32_t maximum,
                                 double* points, uint32_t* ids);
RD_API int32_t rdi_locateElementZ(RDView* view, RDElement* element, double z, const double* point, double radius,
                                  int32_t maximum, double* points, uint32_t* ids);
RD_API int32_t rdi_locateElementCB(RDView* view, RDElement* element, const double* point, double radius,
                                   int32_t maximum, double* points, RDLocateCallback callback, void* argument);
RD_API int32_t rdi_locateElementZCB(RDView* view, RDElement* element, double z, const double* point, double radius,
                                    int32_t maximum, double* points, uint32_t* ids, RDLocateCallback callback,
                                    void* argument);
RD_API int32_t rdi_locateSurface(RDView* view, RDElement* element, const double* point, double radius, int32_t maximum,
                                 double* points, double* normals, uint32_t* ids);
RD_API int32_t rdi_locateSurfaceCB(RDView* view, RDElement* element, const double* point, double radius,
                                   int32_t maximum, double* points, double* normals, uint32_t* ids,
                                   RDLocateCallback callback, void* argument);

/* The last frame: reading, writing, showing. Areas are window pixels. One that begins left of the view or above it is
   read from the view's border on, always to the start of the destination and no farther than the view reaches. Sources
   and targets: 8 the picture, 4 its saved copy, 1 the window, which is shown from the picture only: rd_refresh(view, 8,
   1, 0, 0). rd_readPixels takes source 8 and format 1 (blue, green, red and a byte that is left alone) or 3 (without
   that byte). rd_readHealBGR gives the lowest row first. Row bytes count bytes, row pitches pixels. A depth is 1 at the
   near side of the view and 0 at the far side, in perspective the near distance by its own; where nothing was painted
   it is below 0. rd_readDepth returns 12 where a graphics device paints; after rd_shareDepth(view, view) and a whole
   paint the software rasterizer has painted the view, and there are depths. Pixels that are written: rd_copyBGRAToHeal
   also puts them into the saved copy with flag 4, and shows them with 1. rd_copyfRGBToHeal takes light, three floats a
   pixel, which becomes colours when it is shown: flag 1 empties the rest of the picture, 0x10 measures its brightness,
   0x100 shows it. rd_calcLuminanceValues measures it again; it gives 12 when the picture was not written so.
   rd_getLuminanceValues and rd_setLuminanceValues return whether the values are known; a white of 0 lets the view
   measure again. The exposure is a power of two from -4 to 4, others change nothing. */
RD_API int32_t rd_readPixels(RDView* view, uint32_t source, int32_t x, int32_t y, uint32_t top_down, int32_t row_bytes,
                             int32_t width, int32_t height, uint32_t format, void* destination);
RD_API int32_t rd_copyHealToBGRA(RDView* view, int32_t x, int32_t y, int32_t row_bytes, int32_t width, int32_t height,
                                 void* destination);
RD_API int32_t rd_readHealBGR(RDView* view, int32_t row_bytes, int32_t height, void* destination);
RD_API int32_t rd_copyImageToBands(RDView* view, int32_t x, int32_t y, uint32_t top_down, int32_t row_bytes,
                                   int32_t pixel_step, int32_t width, int32_t height, uint8_t* red, uint8_t* green,
                                   uint8_t* blue);
RD_API int32_t rd_copyImage32ToBands(RDView* view, int32_t x, int32_t y, uint32_t top_down, int32_t row_bytes,
                                     int32_t pixel_step, int32_t width, int32_t height, uint8_t* red, uint8_t* green,
                                     uint8_t* blue, uint8_t* alpha);
RD_API int32_t rd_readDepth(RDView* view, int32_t x, int32_t y, uint32_t top_down, int32_t row_pitch, int32_t width,
                            int32_t height, float* destination, float* margin0, float* margin1);
RD_API int32_t rd_copyBGRAToHeal(RDView* view, int32_t x, int32_t y, int32_t row_bytes, int32_t width, int32_t height,
                                 const void* source, uint32_t flags);
RD_API int32_t rd_copyfRGBToHeal(RDView* view, int32_t x, int32_t y, int32_t row_pitch, int32_t width, int32_t height,
                                 const float* source, const float* weights, uint32_t flags);
RD_API int32_t rd_copyBuffer(RDView* view, uint32_t source, uint32_t target, const double* origin, const double* size,
                             uint32_t depth);
RD_API int32_t rd_refresh(RDView* view, uint32_t source, uint32_t target, const double* origin, const double* size);
RD_API int32_t rd_isHealCurrent(RDView* view);
RD_API int32_t rd_copyImageColorTable(RDView* view, uint32_t* destination);
RD_API int32_t rd_calcLuminanceValues(RDView* view);
RD_API int32_t rd_getLuminanceValues(RDView* view, float* log_average, float* white);
RD_API int32_t rd_setLuminanceValues(RDView* view, float log_average, float white);
RD_API void rd_setLuminanceExposure(RDView* view, float exposure);
/* How many pixels boxes would have over what the open frame shows so far: for culling large models. A box is eight
   corners of three doubles, 0 to 3 around one end and 4 to 7 behind them. Returns 0 where the software rasterizer
   paints, which tests none. What is not tested has the result ~0, seen. */
RD_API uint32_t rdi_checkOcclusion(RDView* view, uint32_t count, const double* boxes, uint32_t* results);

/* What was painted, and what is left to paint. rd_haveRegion gives the rectangle that elements were drawn in since
   rd_accumulateRegion was switched on, 0 when there were none. rd_needsPaint is 1 while elements were assigned that no
   paint has shown yet, also when it was stopped, or when the view has come to another window or place since, and while
   shadows may be missing or left: a paint with `restart` 0 puts that right. rd_findElementIDsInView lists these in
   batches, once for each of their symbologies: of kind 0 those without flags, 1 the hidden, 2 the highlighted. After
   rd_bookmark(view, 0, 0) it lists all of the view. A batch of less than `maximum` is the last one, and comes again
   when asked for. */
RD_API void rd_accumulateRegion(RDView* view, uint32_t on);
RD_API int32_t rd_haveRegion(RDView* view, double* origin, double* size);
RD_API void rd_bookmark(RDView* view, uint32_t viewlets, uint32_t on);
RD_API int32_t rd_needsPaint(RDView* view);
RD_API int32_t rd_findElementIDsInView(RDView* view, const uint32_t* clips, uint32_t kind, uint32_t maximum,
                                       uint32_t* ids);

#endif
