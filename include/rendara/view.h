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

/* Asked after every half second of a paint: 0 goes on, anything else stops it. Some calls on the view have to wait
   until the paint returns: in the callback definitions and paints give 12, another window or place for a viewlet 13,
   and rd_viewPhong, rd_resetView and rd_bookmark do nothing. */
typedef int32_t (*RDProgressCallback)(void);
/* Asked after each geometry that a locate tests: 0 goes on, anything else stops it. */
typedef int32_t (*RDLocateCallback)(void* argument);

/* Lifetime and binding. Before its first definition x and y of a view are pixels. A plot is a page of pixels for
   rd_plotTile and rd_paintExportPlot2. */

/* A view without a window: bind it, define it, assign elements and paint. At first it has the display of rd_viewSmooth
   with flags 12: plans want rd_viewWireframe. */
RD_API RDView* rd_createView(void);
/* Elements stay in their caches. Detach a viewlet first: else it is seen until its view is reset. */
RD_API void rd_deleteView(RDView* view);
/* Binds the view to the rectangle `origin`, `extent` of a window of `size` pixels, y down; null for these two takes all
   of it, the size is always needed. Call it again when the window has changed its size. A view whose window was
   destroyed still paints, for rd_readPixels. */
RD_API int32_t rd_assignDC(RDView* view, RDDC dc, const double* size, const double* origin, const double* extent,
                           const float* background);
/* Binds the view to a page that goes into a device context, at most `device` pixels at a time. Lines are as
   wide there as in a window. The line scale stays until rd_setRasterLineScale. */
RD_API int32_t rd_assignPlotDC(RDView* view, RDDC dc, int32_t plot_width, int32_t plot_height, int32_t device_width,
                               int32_t device_height, double line_scale, const float* background);
/* A page without a device context, which rd_readPixels reads. The view is `extent_width` pixels wide around the centre,
   y up from the bottom of the page; 0: as wide as the page, in its middle. Units are as long upwards as across there,
   where a window stretches the view to its own shape. It can be turned by an angle, in radians and against the clock,
   then mirrored left to right, then stretched by `aspect` along the height of the page, as long sections need; it stays
   so until the next rd_assignPlot. A `scale` below 1 makes exported pictures as much coarser. Unlike edges, lines from
   2 pixels on and wireframe spheres are a pixel wider than in a window, and stretched by `aspect`, not by
   rd_defineRootTransform. */
RD_API int32_t rd_assignPlot(RDView* view, int32_t plot_width, int32_t plot_height, double centre_x, double centre_y,
                             int32_t extent_width, double angle, double aspect, int32_t mirror, double scale,
                             int32_t device_width, int32_t device_height, const float* background);
/* Shows the elements of the source in the target, with its definition, background, modes, settings and viewlets. Both
   have one list: what is assigned to one is in the other. For views of one model with notes of their own assign its
   elements to each view. Clone first, then bind the target, also to a plot, or attach it as a viewlet: one that is
   attached before is not seen any more. The source has a window of its own: viewlets, and views that are not bound yet,
   give 14. Exposure, window grid, current symbology and the clips that are pushed are each one's own from then on: an
   exposure that the target had before is lost. */
RD_API int32_t rd_cloneView(RDView* source, RDView* target);
/* The colour of the paper, which the next whole paint shows. */
RD_API void rd_defineBGColor(RDView* view, const float* colour);
/* Returns 1 when a background was given. */
RD_API int32_t rd_getBGColor(RDView* view, float* colour);
/* Takes the elements and the lights out of both lists, and forgets their clips and transforms; null: of all views. */
RD_API void rd_resetView(RDView* view);
/* rd_resetView for the main list alone. */
RD_API void rd_resetMainList(RDView* view);
/* rd_resetView for the alternate list alone. */
RD_API void rd_resetAltList(RDView* view);
/* Whether a list of the view has elements. */
RD_API int32_t rd_haveDispList(RDView* view);

/* Viewlets: views that are painted in a rectangle of another one's window. A viewlet hides the elements of its parent
   there. To have them over it, as centre lines and dimensions, let it be painted first, with
   rd_setDispListAttributes(viewlet, 0x100), and flat, with rd_collapseViewletZ(viewlet, 1), as it always is in exports.
   What is drawn at once into the parent lies over the viewlet, but behind its nearer elements unless rdi_overlay came
   before. */

/* `origin` is the middle of the rectangle, a point of the other view's world, in whose units width and height are
   given; in perspective it moves and grows with that point. A height of 0 becomes what the viewlet's own view asks for.
   Once the point lies behind the eye the viewlet stays where it was: detach it when rdi_selectViewlet gives 16. The
   viewlet gives up its own window. With a frame it is seen only where the element's shapes would be, which are not
   drawn themselves: keep that element as long. Without a background the other view shows through. */
RD_API int32_t rd_attachViewlet(RDView* view, RDView* viewlet, const double* origin, double width, double height,
                                RDElement* frame, const float* background);
/* Null detaches all viewlets of the view. A paint whose callback does this still shows them. */
RD_API void rd_detachViewlet(RDView* view, RDView* viewlet);
/* In an open frame of the view: what is drawn at once goes into the viewlet, or into the view again with null. Flag 1:
   the viewlet begins with its paper. Between frames it gives 16 when the viewlet's point lies behind the eye; after a 0
   select null again. */
RD_API int32_t rdi_selectViewlet(RDView* view, RDView* viewlet, int32_t flag);
/* The first viewlet of a view, or the next one after a viewlet. */
RD_API RDView* rd_getNextViewlet(RDView* view);
/* Whether the viewlet is attached to this view. */
RD_API int32_t rd_haveViewlet(RDView* view, RDView* viewlet);
/* What the view paints after this viewlet lies before it, whatever its depths, until the viewlet is attached again. */
RD_API int32_t rd_collapseViewletZ(RDView* view, int32_t on);

/* View definition and scrolling. A definition returns what has changed since the last frame: 0 nothing; 110 the picture
   only moved, and rd_scroll shows it, that of a viewlet a whole paint of its parent; 111 the eye moved, 112 the view
   turned, 113 anything else, also a move before a backdrop; 114 too deep for perspective, over 100,000 times the width
   of its far side, and now parallel; 15 refused, as are all views below 0.0032 units, mirrored ones and those with the
   near side behind the far one; 12 an open frame has to end first. After all but 0 and 110 paint anew. */

/* Three corners of the far side of what is seen (bottom left, bottom right, top left, as the eye sees them) and the
   near corner in front of the first. `fraction` is the size of the near side, 1 in a parallel view, which sees a
   pixel's size more at both ends of its depth: cut thin slices out with a clip. What is smaller than
   rd_getFrustumNearScale, also below 0, counts as that. */
RD_API int32_t rd_defineFrustum(RDView* view, const double* p0, const double* p1, const double* p2, const double* p3,
                                double fraction);
/* A view of a plan, the best one for flat artwork: with attribute 0x200 of its list, later elements lie over earlier
   ones. Its points, too, have three coordinates; elements lie at the depths of rd_beginElement2d. It tells some
   millions of depths apart, and sees at most 16777211 units down from its near side: also where a unit is a nanometre,
   layers want depths of 1, 2, 3. */
RD_API int32_t rd_defineFrustum2d(RDView* view, const double* p0, const double* p1, const double* p2, const double* p3);
/* The distances count from the eye along its direction. What lies before the near one is not seen: in perspective it is
   at least rd_getFrustumNearScale() times the far one, whatever is given. `left` to `top` are units around that line,
   in perspective measured at the projection distance. */
RD_API int32_t rd_defineCamera(RDView* view, const double* eye, const double* direction, const double* up, double left,
                               double right, double bottom, double top, double near_distance, double far_distance,
                               double projection_distance, int32_t perspective);
/* After a definition that returned 110: moves the picture, to a whole pixel, and paints the parts that came into view,
   or all while something is still to paint, and after elements moved or went. 116: less than a pixel moved. What was
   drawn at once over the picture, as a highlight, moves along: begin with rd_scrollFrame(view, 4, 9) from the copy that
   was saved before it, save that anew, and draw it again. Until the next definition the view stays where the pixels
   are, up to half of one beside its own place, also for whole paints and locates. */
RD_API int32_t rd_scroll(RDView* view);
/* rd_scroll that asks a callback after every half second. */
RD_API int32_t rd_scrollCB(RDView* view, RDProgressCallback callback);
/* rd_scroll that is stopped after this time. */
RD_API int32_t rd_timedScroll(RDView* view, int32_t milliseconds);
/* rd_scroll from the picture (kind 8) or its saved copy (4). Flags: 8, or 9 to show it. */
RD_API int32_t rd_scrollFrame(RDView* view, uint32_t kind, uint32_t flags);
/* After rdi_overlay: while it is on, what is drawn at once has x and y in pixels from the view's top left corner. */
RD_API void rdi_pixelMode(RDView* view, int32_t on);

/* View modes and settings. The modes share some flags: 1 with edges; 2 monochrome: lines, fills and hatched areas have
   one colour, so leave the fills out for a black and white map; 4 textures; 8 render materials; 16 geometry mappings of
   materials, which hatches are. With `all_viewlets` the call holds for the viewlets too.
   For displays by turns in one frame: hidden-line display with 0x2000 marks the pixels of all that it draws, with
   0x4000 (not with 1) those of its visible lines, and wireframe, smooth and hidden-line display with 0x8000 leave
   marked pixels as they are. In an open frame rd_viewPhong does nothing; the others stay, but after rdi_overlay they
   end with the frame.
   With edges, and in hidden-line display, lines are seen in their whole width where their middle is, over all that lies
   beside it, and nowhere else: a street that has covers or signs on it should be a shape there, not a wide line. Of
   lines that only cross, the one that was assigned last is on top, at any depth: assign upper cables last. Behind a
   slanting face an edge shows through while it is nearer to the face than the size of a pixel. Edges of areas and
   solids are opaque, however transparent their line is; those of an invisible line are left out, except in hidden-line
   display and where rd_setEdgeStyle gives a colour. In plans whose list has attribute 1 lines and smooth texts lie
   over the areas of their plane, and over each other as they were assigned. Glass and icons end that: of lines before
   them, nearer areas that follow hide single pixels. Lines are smooth in all displays, edges of solids and meshes in
   wireframe display alone. To smooth these too, paint a view twice as large with rd_setRasterLineScale(view, 2), and
   take the mean of each four pixels. */

/* Lines, and fills without light. Flag 1: fills have their outline. Without it they have one where either the fill or
   the line is transparent, not both, and none in plans whose list has attribute 1 or 0x200. One in its fill's colour is
   left out, hatches aside, so that border is hard but under view attribute 0x1000. Bare paper is a quarter nearer to
   white behind what is transparent, but in views of rd_defineFrustum2d: so black glass shows on black paper. */
RD_API void rd_viewWireframe(RDView* view, int32_t all_viewlets, uint32_t flags);
/* Lit faces without shadows. Flag 32: without light, too. resources.h tells how to light them brighter. */
RD_API void rd_viewSmooth(RDView* view, int32_t all_viewlets, uint32_t flags);
/* Lit faces with shadows. Give the flags together with 0x80000000, or they count as 12: 0x8000000D adds edges to
   textures and materials, 0x8000001C hatches. */
RD_API void rd_viewPhong(RDView* view, int32_t all_viewlets, uint32_t flags);
/* The edges that are seen, on faces in the colour of the paper. Areas are faces, too: arrows of dimensions are hollow,
   unless they have an rd_defineBlankMatSymb. Flag 1: faces in their colours, edges in the grey that shows best on them
   and the paper, which is light on dark ones: for paper rd_setEdgeStyle makes all of them black. Flags 4 and 8: a face
   that its texture cuts out, such as a tree, has the outline of what is left. With flag 4 the edges of a textured face
   take the colour of its texture, unless rd_setEdgeStyle gives them one. Solids that run into each other have no edge
   there: let them end where they meet. */
RD_API void rd_viewRasterHLine(RDView* view, int32_t all_viewlets, uint32_t flags);
/* The attributes that rd_setViewAttributes explains. */
RD_API uint32_t rd_getViewAttributes(RDView* view);
/* View attributes. On at first: 1 fills, 2 line styles, 4 line widths, 0x10 underlines, 0x100 smooth lines, 0x200
   smooth text, which is smooth while either of these two is on; plots are smooth without them, too. Smooth lines blend
   with what lies behind them, whichever was assigned first; in lists with attribute 0x200, and around fills of
   rd_viewWireframe's flag 1, with what was painted before them. A wide line through the middle of a solid is assigned
   before that: else the solid's nearer edges get pale rims on it. Texts and glass of plans come later, unless the list
   has attribute 1 or 0x200: on them nearer lines have rims in the colour of what lies below. They blend like light: the
   squares of the bytes add up, not the bytes. Others: 8 world widths are never too thin to be seen; 0x40 no edges where
   clips cut; 0x800 text is painted with its element; 0x1000 fills of rd_beginElement2d that show no outline have it all
   the same, outside Phong display, half clear but in plans whose list has attribute 1 or 0x200: it reaches half its
   width beyond them; 0x2000 white is black on white paper, also in fills and blank areas, though not 0xFEFEFE; 0x4000
   white from colour tables only; 0x10000 line patterns are anchored to the screen, as those of edges always are: they
   break where rd_scroll adds to the picture. */
RD_API uint32_t rd_setViewAttributes(RDView* view, uint32_t attributes);
/* The attributes that rd_setDispListAttributes explains. */
RD_API uint32_t rd_getDispListAttributes(RDView* view);
/* Attributes of the view's lists: 1 elements are sorted by their depth as they are assigned, so define the view first,
   and set it while the list is empty, but not for plans with glass that are seen from below; 0x100 the viewlet is
   painted before its parent; 0x200 a 2-D view paints without depth, later elements over earlier ones, also over hatches
   and glass, and cones and spheres may show their far side; 0x400 filled clips cut with planes; 0x1000 captures go into
   the alternate lists, and nothing else changes. */
RD_API intptr_t rd_setDispListAttributes(RDView* view, uint32_t attributes);
/* Edges of all elements: their width in pixels, and a colour, null for that of each element. A line style is that of
   hidden edges, which show with it; visible ones are solid. `own_colour` is flag 0x1000 of rd_setEdgeOverride. */
RD_API void rd_setEdgeStyle(RDView* view, int32_t all_viewlets, int32_t width, uint32_t line_style, const float* colour,
                            int32_t own_colour);
/* Makes the dashes of edges longer, from 1 on. */
RD_API void rd_setEdgePatternScale(RDView* view, double scale);
/* Colours of highlighted elements, null for a light cyan; before the first call they look like all others. Fills
   are opaque then, transparent ones too, which lose their outline by that: mode 1 leaves the fills out and keeps the
   outlines. 2 puts all over everything else, by rd_paintLast. Lines lose their finishes, as tracks their round ends,
   and faces their material, so that a shape that its texture cuts out, such as a tree, becomes its whole rectangle;
   rd_setHighlightOverride(view, symbology, 0xF, 0) keeps the finishes, and the tree cut out. */
RD_API void rd_setHighlightMode(RDView* view, int32_t all_viewlets, uint32_t mode, const float* line,
                                const float* fill);
/* The packed colour of monochrome display, and a render material, or 0. At first it is a light beige, which white paper
   hardly shows. */
RD_API void rd_setMonochromeStyle(RDView* view, int32_t all_viewlets, uint32_t colour, uint32_t material);
/* From 0 to 1: what is more transparent hides no lines, also in viewlets. At first everything does, panes too. */
RD_API void rd_setHLineMaxTransparency(RDView* view, double transparency);
/* From 0 to 1: what is more transparent casts no shadow, also in viewlets. At first everything does, panes too. */
RD_API void rd_setShadowMaxTransparency(RDView* view, double transparency);
/* How many pixels exported curves may stray from their place, 1 or more. */
RD_API void rd_setExportPlotCurveTol(RDView* view, double tolerance);
/* The least width in pixels of lines with world widths, under view attribute 8. */
RD_API void rd_setLTrueMinWidth(RDView* view, int32_t width);
/* On pages and screens with finer pixels: lines and their dashes are larger by this, those in units of the world aside,
   also in viewlets that had the same scale. Icons keep their texels. Dashes of edges: rd_setEdgePatternScale, too.
   Graphics devices stretch dashes by the scale itself. The software rasterizer has them in whole steps: up to 1.49 as
   they are, from 1.5 on twice as long. */
RD_API void rd_setRasterLineScale(RDView* view, double scale);
/* The picture keeps how much of each pixel was covered, which rd_copyImage32ToBands reads. Bind the view first. The
   software rasterizer paints it then, also when this is off again, until the view comes to another window: take such
   pictures from a view of their own, as rd_cloneView makes. Returns -1 when it is on, 1 when it is off. */
RD_API intptr_t rd_shareAlpha(RDView* view, int32_t on);
/* With the view itself, which is bound, as the other one pictures have depths for rd_readDepth; null ends that. */
RD_API intptr_t rd_shareDepth(RDView* view, RDView* other);

/* Backdrop and grid. */

/* A texture behind the elements, as large as the view; 0 takes it away. */
RD_API void rd_addBackdrop(RDView* view, uint32_t texture);
/* Does what rd_addBackdrop does. */
RD_API void rd_addBackdropPlot(RDView* view, uint32_t texture);
/* A gradient behind the elements; null takes it away. */
RD_API void rd_addBackdropGradient(RDView* view, RDGradientFill* gradient);
/* Two points, in pixels of the window or the page, are opposite corners of a cell; there can be two grids. With `on`
   they are painted behind the elements, black or white as the paper wants it, else only by rdi_displayGrid; a faint
   grid behind the elements is an element of its own. */
RD_API void rd_windowGrid(RDView* view, int32_t on, const double* p1, const double* p2, const double* p3,
                          const double* p4);
/* Draws the grids into an open frame. */
RD_API void rdi_displayGrid(RDView* view, const float* colour);

/* Painting. Flags: 9 paints a finished picture and shows it in the window, 8 paints it alone, 3 paints and shows one of
   many in a movement, with coarser curves. 1 is as good as 9, 2 as 3; 0, 4 and 5 give 12.
   `origin` and `size` limit a paint to a rectangle in pixels of the window, from its top left corner, and may be null.
   The first paint in a window of this size must be whole: before it a part gives 12. A part shows its transparent
   elements at once. With `restart` 0 only elements are painted that were assigned since, or left over by a stopped
   paint; in Phong display that begins anew. Where elements were removed, hidden, moved or highlighted, the host paints
   anew. */

/* Paints what is opaque; rd_paintLast has to follow for transparent elements and text. */
RD_API int32_t rd_paint(RDView* view, uint32_t flags, const double* origin, const double* size, int32_t restart);
/* rd_paint that asks a callback after every half second. 100: it was stopped, and goes on with `restart` 0. What the
   host has drawn or written into the picture meanwhile may go then: draw it again after each step. */
RD_API int32_t rd_paintCB(RDView* view, uint32_t flags, const double* origin, const double* size, int32_t restart,
                          RDProgressCallback callback);
/* rd_paint that is stopped after this time, between two elements. What has to begin anew gets more time than it had,
   and so do places that are painted anew for an element that was assigned again, while others are, too. */
RD_API int32_t rd_timedPaint(RDView* view, uint32_t flags, const double* origin, const double* size, int32_t restart,
                             int32_t milliseconds);
/* Paints all at once: what most hosts call. */
RD_API int32_t rd_paintFrame(RDView* view, uint32_t flags, const double* origin, const double* size);
/* Paints the transparent elements, icons with alpha and the text that wait, wherever they are; none before a stopped
   paint has come to its end. Nothing stops it, so it takes its time beside the steps of rd_timedPaint. */
RD_API int32_t rd_paintLast(RDView* view, uint32_t flags, const double* origin, const double* size);
/* Paints the background alone. */
RD_API int32_t rd_blankArea(RDView* view, uint32_t flags, const double* origin, const double* size);
/* Leaves paper wherever the elements have ink, to take a drawing off a picture, and in the gaps of line styles, hatches
   and icons. rdi_beginPaintWhiteOut and rdi_whiteOutMode do so with what is drawn at once. */
RD_API int32_t rd_whiteOut(RDView* view, uint32_t flags);
/* In a callback of a paint: stops it. */
RD_API intptr_t rd_stopPaint(RDView* view);
/* Paints a part of the page into the top left corner of the device context. The origin is the tile's bottom left
   corner, counted from the bottom of the page; null, null is the page from its corner on. On Windows SetViewportOrgEx
   moves it to its place on the device. */
RD_API int32_t rd_plotTile(RDView* view, uint32_t unused, const double* origin, const double* size);

/* What an export paint delivers: element after element, what lies behind another one before it and the rest as it was
   assigned, in the colours and edge style of the window but without its light; faces with several colours have their
   mean. Fills come whole, also where they are hidden. No order is right for a shaft through a plate: what is seen of
   fills that were covered too early follows once more, but in wireframe display the later one covers the other. There,
   under one symbology, the newest geometry comes first, at any depth: add a ridge before its roof. Of fills in one
   plane the one assigned last is on top, below texts and, in plans, glass, hatches and icons; other windows show these
   on top as well, so lift them off their plane there. A plan has each element at the depth of its first point: parts
   that lie at others want elements of their own. Highlights of mode 2 come at the end. Except in wireframe display
   lines, then glass follow after the fills, and only what is seen of them (windows may show those on the border of a
   nearer face, too); with edges those with a width in pixels come as they were assigned, as in the window; where the
   window shows hidden edges, these have their own width and style. Where it shows only lines of solids, fills have the
   colour of the paper, and come once, over what is not cut: pictures, texts, and what was not drawn by depth. */

/* A path: op codes with their points (x and y for each, y up from the bottom of the page) and the id of the element.
   "m" moves and "l" draws a line to one point, "c" draws a cubic curve with three, "h" closes and takes none. The count
   is that of the op codes. A path can hold many lines or polygons. Fill once for each "h", by the even-odd rule: all
   since the last "h" is one polygon with its holes, which close by themselves. In one fill they would cut holes into
   each other. Many viewers show hairlines between polygons that touch: draw their outlines too, 0.7 pixel wide in the
   colour of the fill. A line of one "l" that leads nowhere is a dot.
   Lines with a width in pixels come as their middle, in curves: width, style and caps are the host's work. Those with a
   width in units come as polygons, under a line texture as pictures. A clip path narrows what follows, within the clips
   before it, until its pop_state. In windows a line at x = 20 covers the pixel whose left border is at 20: move paths
   by half a pixel to match them, to the right and down as the view is seen, also on a turned or mirrored page. */
typedef void (*RDExportPath)(int32_t count, const uint8_t* ops, const float* points, int32_t id);
/* Ends the newest clip path. */
typedef void (*RDExportPopState)(void);
/* How the paths after it look, until the next one: `line` and `fill` are packed colours, with the transparency in the
   highest byte. The width is in pixels, with rd_setRasterLineScale in it. A bit of `style` is one pixel long, times
   that scale, from the highest bit on. Of a line that is seen only from some place on, `style` is turned by the bits
   before it, so that dashes meet on neighbouring sheets; dash lengths of an extended symbology begin anew there. Edges
   under rd_setEdgePatternScale come as their dashes, each a solid line. In windows the pattern of a line that is wider
   than a pixel and has no finishes runs round the outside of its turns: after one it is ahead by its width, of smooth
   lines 2 pixels more, times the sine of half the angle: at a right one by 0.7 of that. */
typedef void (*RDExportSymbology)(uint32_t line, uint32_t fill, int32_t width, uint32_t style, int32_t extended_id,
                                  int32_t material_id);
/* A string: for each character its code, 0 where the font has no glyph, its position, and the directions in which the
   glyph's x and y units run, each two floats. `string` is the text of rd_addUnicodeString, else null. Returns 0, or
   anything else to have it as paths, as strings come that a clip, the front or the back of the view cuts. */
typedef int32_t (*RDExportText)(int32_t font, const uint16_t* string, int32_t n, const uint16_t* codes,
                                const float* points, const float* xs, const float* ys, const uint8_t* flags,
                                int32_t id);
/* Never called. */
typedef void (*RDExportMesh)(uintptr_t, uintptr_t, uintptr_t, uintptr_t, int32_t id);
/* A picture: images, icons, fills under a texture, and lines under one with a width in units. It comes in pieces, each
   from its top left corner on the page to its bottom right one. The piece lies at (x, y) in `rows` of pixels
   0xAARRGGBB, as many as the device is wide; alpha is 0 where nothing was drawn, and no part of the colours. Unlike
   paths the corners need no move by half a pixel. The transparency, from 0 to 1, is that of the whole. `format` is how
   many colours its texels can have, which rd_copyImageColorTable gives, or 0. Light falls on textured fills, but no
   shadow, with the exposure of this view: one that rd_cloneView has made wants rd_setLuminanceExposure as its
   source. */
typedef void (*RDExportRaster)(const double* corner0, const double* corner1, int32_t x, int32_t y, int32_t width,
                               int32_t height, uint32_t format, const void* rows, double transparency, int32_t id);

/* Sends the page of a view that is bound to a plot, but not its paper, backdrop and grid. Flags: 2 pictures show the
   background around and through them, mixed into their colours already; 0x10 images, 0x20 mosaics, 0x40 rasters drawn
   at once are put in by the host, who gets a clip path, their corners and no pixels; 0x100 all rows of pieces run from
   left to right. Each callback may be null: without `clip` filled clips cut with planes, and fills and texts go on
   beyond viewlets and turned views. curves2, polygons2 and mesh are never called. In the callbacks elements may be
   deleted. */
RD_API int32_t rd_paintExportPlot2(RDView* view, uint32_t flags, RDExportPath clip, RDExportPopState pop_state,
                                   RDExportSymbology symbology, RDExportPath curves, RDExportPath polygons,
                                   RDExportPath curves2, RDExportPath polygons2, RDExportText text, RDExportMesh mesh,
                                   RDExportRaster raster);

/* Step-wise painting: the frame stays open for immediate drawing until rdi_endPaint. So a rubber band is drawn:
     rd_copyBuffer(view, 8, 4, 0, 0, 1);      once, after rd_paintLast: saves the picture
     rd_copyBuffer(view, 4, 8, 0, 0, 1);      for each movement: the picture without the band
     rdi_beginPaint(view, 9, 0, 0, 0);
     rdi_overlay(view);                       over everything, in smooth display
     rd_viewWireframe(view, 0, 0);            or in this one, until rdi_endPaint
     rd_matSymb(view, 0, 0x0000FF, 0, 1, 0);
     rdi_displayLineStrip(view, 0, 5, band);
     rdi_endPaint(view);
   An element is dragged with rdi_pushTransClip, rdi_displayElement and rd_popTransClip in place of the line. So that a
   solid hides its own back, call rdi_clearZ(view), rdi_testZ(view, 1) and rdi_writeZ(view, 1) after rdi_overlay.
   Without rdi_overlay it lies among the others, in the light and the display of the view. */

/* Begins with an empty picture, or with `restart` 0 over the last one. What is drawn again then lies over its old self,
   and its soft borders get darker: put the saved picture back first. What is drawn behind lines, points and letters
   that were there gets a fine rim beside them; in one frame with them it gets none. Behind glass that was there it is
   not seen: save the picture before rd_paintLast, draw glass and texts anew, too, and call rdi_showTransparent. Flags
   and rectangle are those of rd_paint. Until rdi_endPaint definitions of the view give 12, and rd_viewPhong and
   rd_resetView do nothing. Other paints of the view end the frame, but rd_paintLast, which then does nothing. */
RD_API int32_t rdi_beginPaint(RDView* view, uint32_t flags, const double* origin, const double* size, int32_t restart);
/* Begins a picture of light, not of colours, which the host draws: the elements of the view are not in it. rdi_endPaint
   measures it, and the tones of the next pictures follow. rd_getLuminanceValues has the answer in the unit of the
   lights' colours: a white face squarely before a light of 1 has about 1.5. */
RD_API int32_t rdi_beginPaintMetered(RDView* view);
/* Begins a part of a page, from its top left corner, counted from the top. `partial` goes on with the last one. */
RD_API int32_t rdi_beginPaintTiled(RDView* view, int32_t partial, const double* origin, const double* size);
/* Begins a frame in which what is drawn leaves paper where it has ink. */
RD_API int32_t rdi_beginPaintWhiteOut(RDView* view, uint32_t flags);
/* Begins a part of a page, as rd_plotTile takes it. */
RD_API int32_t rdi_beginPaintPlot(RDView* view, const double* origin, const double* size);
/* Begins a capture, which paints nothing: what is drawn at once until rdi_endPaint becomes elements of the view, with
   the ids that rdi_setCaptureElementID gives. So hosts that draw at once get plots and exports. Afterwards the view
   keeps the display mode of the capture until rd_resetView. */
RD_API int32_t rdi_beginPaintCapture(RDView* view);
/* Goes on with a capture that has ended. */
RD_API int32_t rdi_beginPaintCaptureMore(RDView* view);
/* Ends what one of the rdi_beginPaint functions has begun, and shows it. */
RD_API int32_t rdi_endPaint(RDView* view);

/* Immediate drawing into an open frame; curves.h, shapes.h, solids.h and images.h have more of it. Transparent parts
   wait for rdi_showTransparent or rd_paintLast, also when the saved picture has been put back and the element deleted:
   who drags glass without rdi_overlay calls rdi_showTransparent before rdi_endPaint. Nothing that is drawn so casts a
   shadow. Switches return 1 when they changed something. */

/* Draws an element, which need not be in the view. */
RD_API void rdi_displayElement(RDView* view, RDElement* element);
/* rdi_displayElement at another depth, for elements of rd_beginElement2d. */
RD_API void rdi_displayElementZ(RDView* view, RDElement* element, double z);
/* Draws the part of an element that has this key of rd_setSubElemMatSymb. */
RD_API void rdi_displaySubElement(RDView* view, RDElement* element, uintptr_t key);
/* rdi_displaySubElement at another depth, for elements of rd_beginElement2d. */
RD_API void rdi_displaySubElementZ(RDView* view, RDElement* element, uintptr_t key, double z);
/* What is drawn after it in a capture becomes an element with this id. */
RD_API void rdi_setCaptureElementID(RDView* view, uint32_t id);
/* What is drawn while it is on looks highlighted, also in later frames. Spheres and tapered cones with a texture have
   other facets without it, through which the old ones show: give them flag 2 with rd_selectElementIDsInView, and paint
   their place. */
RD_API int32_t rdi_highlight(RDView* view, int32_t on);
/* Off: what is drawn has its colours without light. */
RD_API int32_t rdi_lighting(RDView* view, int32_t on);
/* What is drawn from now on, until rdi_selectViewlet, lies over everything, without depths, and in smooth display until
   the host sets another. It has the default lights; rdi_lighting(view, 0) shows its colours as they are. Transparent
   fills have no outline here: draw that as a line. */
RD_API void rdi_overlay(RDView* view);
/* Draws the transparent parts that wait; those of a stopped paint come at its end. */
RD_API void rdi_showTransparent(RDView* view);
/* Shows in the window what the open frame has so far. */
RD_API int32_t rdi_showProgress(RDView* view);
/* Whether nearer things hide what is drawn from now on. */
RD_API int32_t rdi_testZ(RDView* view, int32_t on);
/* Whether what is drawn from now on hides what lies behind it and comes later. */
RD_API int32_t rdi_writeZ(RDView* view, int32_t on);
/* Between frames: whether rd_refresh moves depths together with the pixels. */
RD_API int32_t rd_writeZ(RDView* view, int32_t on);
/* Forgets all depths: what comes lies over what is there. */
RD_API void rdi_clearZ(RDView* view);
/* While it is on, what is drawn leaves paper where it has ink. */
RD_API void rdi_whiteOutMode(RDView* view, int32_t on);
/* While it is on, the ranges of rdi_pushBoundingRange do not count. */
RD_API void rdi_disableBoundingRange(RDView* view, int32_t on);
/* Lays what follows into a layer behind everything else (-1 to 0) or before it (0 to 1), the higher the nearer; with 0,
   and after a paint, it is in its place again. Lines and points that lie in a face need this: else the face hides about
   half of their pixels. Where the face is a flat ground below all else, the ground goes behind (lines behind the hills
   of a terrain would shine through it):
     rd_projectDepth(view, -0.5);
     rd_assignElementToView(view, ground, 0);
     rd_projectDepth(view, 0);
   Layers have coarser depths than the scene. With a camera whose near distance is tiny beside the far one, distant
   crests get specks there of what lies behind them: keep the near distance as large as the scene allows.
   In other places lift the lines off their face, by a pixel or more, to the side from where they are seen; so with two
   faces in one plane, of which each shows in some of the pixels. In the modes that draw edges, edges and lines are
   whole on a face in their plane by themselves, also on one that comes later: there only a layer hides them. Lines with
   a texture are not, nor are those with finishes or dash lengths while smooth lines are off. In views of
   rd_defineFrustum2d it does nothing. */
RD_API void rd_projectDepth(RDView* view, double offset);
/* A circle around a pixel of the window, as a cursor that shows the radius of a locate. */
RD_API void rdi_displayLocateCursor(RDView* view, const double* centre, double radius);

/* Locating. `point` and `radius` are pixels of the window: a square with sides of twice the radius, and what is up to a
   pixel and a half farther away is found too. Give 0.5 or more: below that parts of thin lines are missed. A large
   radius makes a fence: it finds all that touches it, hidden or not. What lies in a viewlet is found by asking the
   viewlet, with the same pixels of the window. Points of rd_addPoints and rd_addPointStrip are not found; textured
   faces are, also in their holes, but for rectangles of rd_addShape that their texture covers once. In wireframe
   display meshes and solids are found by their edges alone, hidden ones too, shapes also by their fill: to snap to an
   edge, call rd_viewWireframe before the locate and the mode of the view again after it, without a paint. So the
   element in front is found, when `ahead` is the way the eye looks, a vector of length 1, and `one` a tenth of a pixel
   in units of the drawing: what is less apart in depth lies in one plane:
     for (rd_bookmark(view, 0, 0); (e = rd_locate(view, point, 3, 1, &clip, 0)); rd_popTransClip(view)) {
       rd_pushTransClip(view, clip);            of several clips all, the outermost first
       if (rdi_locateElement(view, e, point, 3, 1, p, 0) &&
           (!front || (p[0] - q[0]) * ahead[0] + (p[1] - q[1]) * ahead[1] + (p[2] - q[2]) * ahead[2] <= one))
         front = e, memcpy(q, p, sizeof q);
     }
     rd_bookmark(view, 0, 1);
   There, as in a plan, the last find is on top. A whole paint ends the search, so collect all finds before one. */

/* The next element there, in the order of assignment in the last whole picture, or null; once for each of its
   symbologies that is there. Call rd_bookmark(view, 0, 0) before the first try at a point, and rd_bookmark(view, 0, 1)
   after the last, or the next paint without restart paints all again. `clips` gets the ids of the clips around the
   find, the innermost first, and a 0 where there is room: push them from the last one back. */
RD_API RDElement* rd_locate(RDView* view, const double* point, double radius, uint32_t clip_count, uint32_t* clips,
                            uint32_t* id);
/* Where one element is hit: a point in world coordinates, three doubles, for each of its symbologies; with maximum 1
   the nearest one, which on fills and wide lines is painted. Returns how many there are, also without room for them.
   `ids` gets the index of the symbology: so a host picks a face, whose id it is in solids of rd_addFaceTriStrips, and
   the key of rd_setSubElemMatSymb; 0 for rd_setElemMatSymb. What is shown under clips or transforms is there while
   these are pushed. On arcs and splines the point lies up to half a pixel beside the curve, on round solids up to one
   and a half beside the surface: snap it to your own. */
RD_API int32_t rdi_locateElement(RDView* view, RDElement* element, const double* point, double radius, int32_t maximum,
                                 double* points, uint32_t* ids);
/* rdi_locateElement at another depth, for elements of rd_beginElement2d. */
RD_API int32_t rdi_locateElementZ(RDView* view, RDElement* element, double z, const double* point, double radius,
                                  int32_t maximum, double* points, uint32_t* ids);
/* rdi_locateElement with a callback that can stop it; then it returns 0. */
RD_API int32_t rdi_locateElementCB(RDView* view, RDElement* element, const double* point, double radius,
                                   int32_t maximum, double* points, RDLocateCallback callback, void* argument);
/* rdi_locateElementZ with a callback that can stop it; then it returns 0. */
RD_API int32_t rdi_locateElementZCB(RDView* view, RDElement* element, double z, const double* point, double radius,
                                    int32_t maximum, double* points, uint32_t* ids, RDLocateCallback callback,
                                    void* argument);
/* rdi_locateElement that adds the normals there, of length 1; those of solids point outwards. */
RD_API int32_t rdi_locateSurface(RDView* view, RDElement* element, const double* point, double radius, int32_t maximum,
                                 double* points, double* normals, uint32_t* ids);
/* rdi_locateSurface with a callback that can stop it; then it returns 0. */
RD_API int32_t rdi_locateSurfaceCB(RDView* view, RDElement* element, const double* point, double radius,
                                   int32_t maximum, double* points, double* normals, uint32_t* ids,
                                   RDLocateCallback callback, void* argument);

/* The last frame: reading, writing, showing. Areas are window pixels. One that begins left of the view or above it is
   read from the view's border on, always to the start of the destination and no farther than the view reaches. Row
   bytes count bytes, row pitches pixels. Sources and targets: 8 the picture, 4 its saved copy, 1 the window. */

/* Reads the picture. Source 8; format 1 (blue, green, red and a byte that is left alone) or 3 (without that byte). */
RD_API int32_t rd_readPixels(RDView* view, uint32_t source, int32_t x, int32_t y, uint32_t top_down, int32_t row_bytes,
                             int32_t width, int32_t height, uint32_t format, void* destination);
/* Reads the picture in format 1 of rd_readPixels, the top row first. */
RD_API int32_t rd_copyHealToBGRA(RDView* view, int32_t x, int32_t y, int32_t row_bytes, int32_t width, int32_t height,
                                 void* destination);
/* Reads the view in format 3 of rd_readPixels, the lowest row first. */
RD_API int32_t rd_readHealBGR(RDView* view, int32_t row_bytes, int32_t height, void* destination);
/* Reads each colour to a place of its own, `pixel_step` bytes from pixel to pixel, as other libraries want them. */
RD_API int32_t rd_copyImageToBands(RDView* view, int32_t x, int32_t y, uint32_t top_down, int32_t row_bytes,
                                   int32_t pixel_step, int32_t width, int32_t height, uint8_t* red, uint8_t* green,
                                   uint8_t* blue);
/* rd_copyImageToBands with the alpha of rd_shareAlpha, 0 without ink. On black paper colours are multiplied by it:
   colour + (1 - alpha) * page is what the view would show on that page, but for a slight tint behind coloured glass and
   for smooth lines, which suit white pages best: most are thinner on dark ones. In hidden-line display areas keep the
   colour of the paper, and edges the grey that shows on it. */
RD_API int32_t rd_copyImage32ToBands(RDView* view, int32_t x, int32_t y, uint32_t top_down, int32_t row_bytes,
                                     int32_t pixel_step, int32_t width, int32_t height, uint8_t* red, uint8_t* green,
                                     uint8_t* blue, uint8_t* alpha);
/* Reads depths: 1 at the near side of the view and 0 at the far side, in perspective the near distance divided by that
   of the pixel, at its top left corner; below 0 where nothing was painted. A parallel view has both sides a pixel's
   size farther out, see rd_defineFrustum. 12 where a graphics device paints: after rd_shareDepth(view, view) and a
   whole paint the software rasterizer has painted the view, and there are depths. They need no correction by the
   margins, which may be null. */
RD_API int32_t rd_readDepth(RDView* view, int32_t x, int32_t y, uint32_t top_down, int32_t row_pitch, int32_t width,
                            int32_t height, float* destination, float* margin0, float* margin1);
/* Writes pixels into the picture; with flag 4 also into the saved copy, with 1 into the window. */
RD_API int32_t rd_copyBGRAToHeal(RDView* view, int32_t x, int32_t y, int32_t row_bytes, int32_t width, int32_t height,
                                 const void* source, uint32_t flags);
/* Writes light, three floats a pixel, which becomes colours when it is shown. Flag 1 empties the rest of the picture,
   0x10 measures its brightness, 0x100 shows it. */
RD_API int32_t rd_copyfRGBToHeal(RDView* view, int32_t x, int32_t y, int32_t row_pitch, int32_t width, int32_t height,
                                 const float* source, const float* weights, uint32_t flags);
/* Copies from 8 to 4 to save the picture, from 4 to 8 to put it back; `depth` takes its depths along. */
RD_API int32_t rd_copyBuffer(RDView* view, uint32_t source, uint32_t target, const double* origin, const double* size,
                             uint32_t depth);
/* Shows the picture again without a paint: rd_refresh(view, 8, 1, 0, 0). The window is shown from the picture only. */
RD_API int32_t rd_refresh(RDView* view, uint32_t source, uint32_t target, const double* origin, const double* size);
/* Whether the window has a whole picture, also one of many in a movement; not after a page. */
RD_API int32_t rd_isHealCurrent(RDView* view);
/* In an RDExportRaster: writes the colours of its texels, and returns their number, at most 256. */
RD_API int32_t rd_copyImageColorTable(RDView* view, uint32_t* destination);
/* Measures the light of rd_copyfRGBToHeal again; 12 when the picture was not written so. */
RD_API int32_t rd_calcLuminanceValues(RDView* view);
/* The exposure of the last picture. Returns whether it is known. */
RD_API int32_t rd_getLuminanceValues(RDView* view, float* log_average, float* white);
/* Sets the exposure of the next picture; a white of 0 lets the view measure again. Returns whether it is known.
   Viewlets take this and rd_setLuminanceExposure from their parent: set both there. */
RD_API int32_t rd_setLuminanceValues(RDView* view, float log_average, float white);
/* Pictures brighter by a power of two, from -4 to 4, their bright parts less; others change nothing. For views that set
   their exposure. */
RD_API void rd_setLuminanceExposure(RDView* view, float exposure);
/* How many pixels boxes would have over what the open frame shows so far: for culling large models. A box is eight
   corners of three doubles, 0 to 3 around one end and 4 to 7 behind them. Returns 0 where the software rasterizer
   paints, which tests none. What is not tested has the result ~0, seen. */
RD_API uint32_t rdi_checkOcclusion(RDView* view, uint32_t count, const double* boxes, uint32_t* results);

/* What was painted, and what is left to paint. */

/* Switched on, the view notes from now on where its picture changes, for rd_haveRegion. */
RD_API void rd_accumulateRegion(RDView* view, uint32_t on);
/* The rectangle that has changed since rd_accumulateRegion, in pixels; returns 0 when there is none. Paints that begin
   anew change all that they paint, those that go on or add to the picture only where they draw. rd_copyBuffer changes
   about what differs, on graphics devices all that it copies. */
RD_API int32_t rd_haveRegion(RDView* view, double* origin, double* size);
/* Around searches: 0 before them, so that they begin at the first element, 1 after them, see rd_locate. `viewlets`: in
   those of the view, too. */
RD_API void rd_bookmark(RDView* view, uint32_t viewlets, uint32_t on);
/* 1 while elements were assigned that no paint has shown yet, also when it was stopped, or when the view has come to
   another window or place since, and while shadows may be missing or left: a paint with `restart` 0 puts that right. */
RD_API int32_t rd_needsPaint(RDView* view);
/* The ids of elements that no paint has shown yet, or after rd_bookmark(view, 0, 0) of all, in batches, once for each
   of their symbologies: of kind 0 those without flags, 1 the hidden, 2 the highlighted. A batch of less than `maximum`
   is the last one, and comes again when asked for. */
RD_API int32_t rd_findElementIDsInView(RDView* view, const uint32_t* clips, uint32_t kind, uint32_t maximum,
                                       uint32_t* ids);

#endif
