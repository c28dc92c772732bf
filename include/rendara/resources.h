/* What elements are drawn with: symbologies, line and fill textures, materials, gradients, colour tables, lights; and
   the tone mapping of images. Packed colours have the bytes red, green, blue, transparency from the low byte up; other
   colours are three floats; points and directions three doubles.
   Transparency 0 is opaque, 255 invisible; edges are opaque, see the modes in view.h. In views of rd_defineFrustum2d
   colours mix in proportion. In others what is in between takes up to a sixth of the light even at 254, and of several
   such things behind each other the nearest shows its colour, the others hardly. But lines 1 pixel wide, and in
   displays with edges all lines, are darker where they lie over each other. */
#ifndef RENDARA_RESOURCES_H
#define RENDARA_RESOURCES_H

#include "rendara/base.h"

/* Symbologies: how lines and fills look. Equal definitions give the same handle, which holds until rd_deleteAll. A
   style is a pattern of 32 bits, drawn from the highest; 0 is a solid line. A width below 1 is 1 pixel. A colour index
   below 0 is none. World widths hold for a width below 1, and go with dash lengths, not with styles. They are the
   widths of a line at its start and at its end, in units of the world; with `world_flag` the line turns its breadth to
   the eye, else it lies in the xy plane that rd_defineTransClip sets, whatever the transform of rd_beginElement:
   upright drawings want the flag. A root transform and clips scale them, by the direction that is stretched most. */

/* A line that is invisible beside a visible fill gets the fill's colour; rd_defineFullMatSymb leaves it invisible. */
RD_API const RDMatSymb* rd_defineMatSymb(uint32_t line_color, uint32_t fill_color, int32_t width, uint32_t style);
/* With indices into the colour table that the view has selected; the packed colours hold for an index below 0. */
RD_API const RDMatSymb* rd_defineMatSymbCI(int32_t line_index, int32_t fill_index, uint32_t line_color,
                                           uint32_t fill_color, int32_t width, uint32_t style);
/* With world widths, and a gradient, an extended symbology and a render material, or 0 for each. */
RD_API const RDMatSymb* rd_defineFullMatSymb(uint32_t line_color, uint32_t fill_color, int32_t width, uint32_t style,
                                             double world_width1, double world_width2, int32_t world_flag,
                                             RDGradientFill* gradient, uint32_t extended, uint32_t material);
/* rd_defineFullMatSymb with colour indices, as rd_defineMatSymbCI has them. */
RD_API const RDMatSymb* rd_defineFullMatSymbCI(int32_t line_index, int32_t fill_index, uint32_t line_color,
                                               uint32_t fill_color, int32_t width, uint32_t style, double world_width1,
                                               double world_width2, int32_t world_flag, RDGradientFill* gradient,
                                               uint32_t extended, uint32_t material);
/* rd_defineFullMatSymb without a gradient; the extended symbology must be defined before. */
RD_API const RDMatSymb* rd_defineMatSymbExt(uint32_t line_color, uint32_t fill_color, int32_t width, uint32_t style,
                                            double world_width1, double world_width2, int32_t world_flag,
                                            uint32_t extended, uint32_t material);
/* Blank areas cover what lies behind them; displays with edges show theirs, in the colour of the area. Lines of this
   symbology are neither painted nor exported, but found: give it to areas and texts. */
RD_API const RDMatSymb* rd_defineBlankMatSymb(uint32_t color);
/* rd_defineBlankMatSymb with a colour index. */
RD_API const RDMatSymb* rd_defineBlankMatSymbCI(int32_t index, uint32_t color);
/* For lines without a fill that show in wireframe display alone, not in smooth, Phong or hidden-line display. */
RD_API const RDMatSymb* rd_defineWFOnlyMatSymb(uint32_t line_color, int32_t width, uint32_t style);
/* rd_defineWFOnlyMatSymb with a colour index. */
RD_API const RDMatSymb* rd_defineWFOnlyMatSymbCI(int32_t line_index, uint32_t line_color, int32_t width,
                                                 uint32_t style);
/* rd_defineWFOnlyMatSymb with the looks of the view's current symbology. */
RD_API const RDMatSymb* rd_defineWFOnlyEmptyMatSymb(void);

/* The current symbology of a view's list (index 0), for what is drawn at once and for geometry without one, or an entry
   of its symbology table; 1 when such an entry was set. They hold for what is assigned after them. Elements that are
   there change their colours with a colour table, see rd_modifyColorTable, or are assigned again. */

/* rd_defineMatSymb and rd_setViewMatSymb in one. */
RD_API int32_t rd_matSymb(RDView* view, uint32_t index, uint32_t line_color, uint32_t fill_color, int32_t width,
                          uint32_t style);
/* rd_defineMatSymbExt and rd_setViewMatSymb in one. */
RD_API int32_t rd_matSymbExt(RDView* view, uint32_t index, uint32_t line_color, uint32_t fill_color, int32_t width,
                             uint32_t style, double world_width1, double world_width2, int32_t world_flag,
                             uint32_t extended, uint32_t material);
/* Makes the current symbology a single colour for lines and fills, which lights and their shadows leave as it is, and
   returns its handle. */
RD_API intptr_t rd_matSymbLight(RDView* view, uint32_t color);
/* With index 0 things look again as in a view that never had a symbology. With another one the parts of elements that
   have this index are left out from their next assignment on; an element without any other part loses its place. */
RD_API int32_t rd_matSymbNull(RDView* view, uint32_t index);
/* Sets the current symbology, index 0, or an entry of the table. */
RD_API void rd_setViewMatSymb(RDView* view, const RDMatSymb* symbology, uint32_t index);

/* Overrides of what a view draws. */

/* Holds for what is assigned, or drawn at once, after it. Mode: what is taken from the symbology. 0x1 line colour, 0x2
   line transparency, 0x4 fill colour, 0x8 fill transparency, 0x10 width, 0x20 style, 0x40 world widths, 0x80 extended
   symbology, 0x100 material; 0 ends it. 0x80000000 gives blank areas the colour of the paper. Another colour they take
   from a blank symbology alone, with 0x4, which leaves everything else as it is. */
RD_API void rd_overrideMatSymb(RDView* view, const RDMatSymb* symbology, uint32_t mode);
/* How edges look. Options: 0x1 colour, 0x10 width, 0x20 style come from the symbology given. Without 0x1 hidden edges
   have the colour of their element. Flags: 0x400 no hidden edges, 0x800 elements keep their style, 0x1000 edges keep
   the colour given, and lines and texts have it, too, 0x2000 the symbology itself, not its colours and width alone,
   0x4000 hidden edges too, in its style, 0x8000 hidden edges too, a pixel wide. */
RD_API void rd_setEdgeOverride(RDView* view, int32_t all_viewlets, const RDMatSymb* symbology, uint32_t options,
                               uint32_t flags);
/* rd_setEdgeOverride with a symbology for hidden edges, which have a width and style of their own, and the colour of
   the visible ones. Flags: 0x400, 0x800 and 0x1000. */
RD_API void rd_setEdgeOverrides(RDView* view, int32_t all_viewlets, const RDMatSymb* visible, uint32_t visible_options,
                                const RDMatSymb* hidden, uint32_t hidden_options, uint16_t flags);
/* How highlighted elements look. Mode is that of rd_overrideMatSymb; options: 0x1 without fills, 0x2 over everything
   else. */
RD_API uint32_t rd_setHighlightOverride(RDView* view, const RDMatSymb* symbology, uint32_t mode, uint32_t options);
/* The largest colour index that an element uses, -1 when it uses none. */
RD_API int32_t rd_findElemMatSymbMaxCI(RDElement* element);

/* Extended symbologies: dashes, caps, joins and textures, under a number that rd_defineFullMatSymb takes. Each function
   sets one of these and leaves the others; texture 0 is none. A line texture leaves the line's edges hard; so do
   finishes, dash lengths and world widths in perspective. The first two make a line 0.8 pixel wider. */

/* Up to 16 pairs of lengths, dash and gap, in pixels, or in units of the world for lines with world widths. */
RD_API void rd_defineLineDashLengths(uint32_t extended, uint32_t count, const float* pairs);
/* Caps: 1 square, 2 pointed, 4 round; joins: 1 bevel, 2 mitre, 4 round; 0 leaves turns open beside a cap. Dashes have
   none but at the ends of the line. Without either a line has no finishes: its turns are filled, unless it is wide and
   has dashes, a texture, or both an extended symbology and a width in units: give that a join. A mitre is cut off where
   it would reach farther than at a turn by `limit_angle`, in radians, at most 2.1: pass that for the longest. A round
   join is a soft curve, at sharp turns flatter than a circle: where it counts put a round dot there. Smooth transparent
   lines with finishes have one colour; others are darker where they lie over themselves, as between short segments. */
RD_API void rd_defineLineFinishes(uint32_t extended, uint32_t cap, uint32_t join, double limit_angle);
/* A texture that is as high as the line is wide, and repeats along it. */
RD_API void rd_setLineTexture(uint32_t extended, uint32_t texture);
/* A texture for areas in wireframe display, where others paint them in their fill colour; it covers what lies behind
   it. A hatch that lets it through has texels of format 5, drawn in the fill colour. The transform, two rows of three,
   leads from units to whole textures: 1/16, 0, 0, 0, 1/16, 0 for one of 16 units; it lies in the xy plane, on upright
   areas in their own. */
RD_API void rd_setFillTexture(uint32_t extended, uint32_t texture, const double* transform);
/* What uses it is drawn without it. */
RD_API void rd_deleteExtendedSymbology(uint32_t extended);
/* Whether it is defined. */
RD_API int32_t rd_haveExtendedSymbology(uint32_t extended);

/* Render materials: light and textures of faces in smooth and Phong display, under a number that rd_defineFullMatSymb
   takes. One that is defined again keeps its mappings, which texture 0 takes away. Arrays may be null.
   A mapping lays a texture on faces. Modes: 0 the coordinates of the geometry; 2 the xy plane of the element, 4 of each
   face; 8 a plane, 0x10 a box, 0x20 a sphere, 0x40 a cylinder, 0x80 one with flat caps, each in a frame; with 1 (or
   `flag`) a texture is one unit large in modes 0 to 4. In the frame the middle of the texture lies at `origin`, and it
   is `scale` units large along the axes, which are unit vectors; null stands for 0, for 1 unit, and for x, y and z. The
   frame stands in the coordinates that points have after the transform of rd_beginElement, before that of clips. A box
   mirrors the texture on areas whose corners run clockwise as they are seen, a plane does not: hatches on cut faces
   want 8. Mode 4 is for flat faces, whose corners may be off a little. Where one of a mesh bends by half a degree, each
   shows a unit square of its own; where all bend by less, the texture turns with the slope. Hills want mode 2 or
   coordinates, pipes 0x40.
   `uv` is two rows of three, u' = a u + b v + c, and comes last. The first row of texels lies at v = 0: on a shape
   whose first corner is at the bottom left a picture stands upside down, which 1, 0, 0, 0, -1, 1 mends. A view shows
   geometry mappings under flag 16 of its mode, all others under 4 and 8 together. */

/* The coefficients of diffuse, ambient and specular light are balanced: they are scaled down where diffuse and ambient
   are more than 1 together, or all three more than 1.5, and up where they would be too dark. coefficient4 counts in
   place of `diffuse` where it is larger; coefficient7 is not read. The power of highlights is 1 to 127. Without a
   colour a material takes that of the fill, but not its transparency. Option 1: casts no shadow. Glass that shines
   hides what is behind it, on devices less. */
RD_API void rd_defineFullRenderMaterial(uint32_t material, const float* color, const float* specular_color,
                                        const float* emissive, double diffuse, double ambient, double power,
                                        double coefficient4, double transparency, double specular, double coefficient7,
                                        const char* name, uint32_t options);
/* A texture in place of the material's colour. `param` is not read. */
RD_API void rd_defineTextureMapping(uint32_t material, uint32_t texture, double param, const double* uv, uint32_t mode,
                                    int32_t flag, const double* x_axis, const double* y_axis, const double* z_axis,
                                    const double* origin, const double* scale);
/* rd_defineTextureMapping in modes 0, 2 and 4. */
RD_API void rd_setRenderTexture(uint32_t material, uint32_t texture, double param, const double* uv, uint32_t mode,
                                int32_t flag);
/* A drawing of rd_defineGeometryTexture, such as a hatch, on the faces of the material, also in hidden-line display,
   where flag 1 of that gives all of it the grey of edges, unless the drawing has flag 2. */
RD_API void rd_defineGeometryMapping(uint32_t material, uint32_t texture, const double* uv, uint32_t mode, int32_t flag,
                                     const double* x_axis, const double* y_axis, const double* z_axis,
                                     const double* origin, const double* scale);
/* The material of what has none. */
RD_API void rd_defineRenderDefaults(const float* color, const float* specular_color, double diffuse, double ambient,
                                    double power, double coefficient4, double transparency, double specular,
                                    double coefficient7);
/* What uses it is drawn with the defaults. */
RD_API void rd_deleteRenderMaterial(uint32_t material);
/* Whether it is defined. */
RD_API int32_t rd_haveRenderMaterial(uint32_t material);

/* Textures, under a number. Texel formats: 0 red, green, blue, alpha; 1 blue, green, red, alpha; 2 red, green, blue; 3
   blue, green, red; 4 grey; 5 alpha; 6 and 7 as 0 and 1 with sharp edges. Row bytes 0 are packed rows. With `alpha` 1
   their alpha counts, and what they cover is painted after all that is opaque, as glass is: behind a pane hardly
   anything is left of it. Cut-out trees and people take 6 or 7, and are seen through glass; leave their outermost
   texels free, for the texture repeats. The edges and the shadow of a rectangle of rd_addShape that it covers once
   follow what is opaque; other faces cast the shadow of the whole, which option 1 of the material leaves out. Names may
   be null. */

/* A texture that repeats, smooth also where one is close to it: for patterns, and photos on faces. Along its sides the
   opposite one mixes in, for half a texel, which the mapping of a photo can leave out. Its sides become powers of two
   up to 2048: larger pictures stay sharp as several shapes. */
RD_API void rd_defineTexture(uint32_t texture, const char* name, int32_t width, int32_t height, int32_t alpha,
                             uint32_t format, const void* texels);
/* A texture that shows once, for images that are put together from several: no seams are seen between them. It is
   smoothed only where it is seen smaller: closely its texels are squares. */
RD_API void rd_defineTile(uint32_t texture, const char* name, int32_t width, int32_t height, int32_t alpha,
                          uint32_t format, const void* texels);
/* rd_defineTile from a part of a larger image, whose rows are `row_bytes` long. */
RD_API void rd_defineTileSection(uint32_t texture, const char* name, int32_t row_bytes, int32_t width, int32_t height,
                                 int32_t alpha, uint32_t format, const void* texels);
/* A texture that keeps its colours, whatever it is drawn with. */
RD_API void rd_defineIcon(uint32_t texture, const char* name, int32_t width, int32_t height, int32_t alpha,
                          uint32_t format, const void* texels);
/* The element as a texture, for rd_defineGeometryMapping: what it draws between two opposite corners (x0, y0, x1, y1),
   on a ground of the face's colour. Like an image it has its top row first: the uv transform 1, 0, 0, 0, -1, 0 has a
   hatch run as it was drawn. Lines on all four sides of the area are seen: of a hatch leave out those that only touch a
   corner, or they make knots, and let the others run on beyond the border, or they get notches there. Widths in pixels
   are kept on the screen, until the texture is more than 1024 pixels large there and they grow with it. They heed no
   rd_setRasterLineScale: for a page with finer pixels define it anew with lines as much wider. Flags: 1 all of it takes
   the colour of the face's lines; 2 hidden-line display shows no ground but what lies behind, and in others no light
   falls on the face; both together make it black. Returns 0; 15 for an empty area, 12 or 52 when it cannot be painted,
   and then the texture stays as it was. */
RD_API int32_t rd_defineGeometryTexture(uint32_t texture, const char* name, RDElement* element, const double* area,
                                        uint32_t flags, uint32_t color_table);
/* Does nothing: the largest size is always 1024. */
RD_API void rd_setGeoTextureMaxSize(int32_t size);
/* What uses it is drawn without it. */
RD_API void rd_deleteTexture(uint32_t texture);
/* Whether it is defined. */
RD_API int32_t rd_haveTexture(uint32_t texture);

/* Gradients, in wireframe display, and in smooth and Phong display under mode flag 4. Transparent stops are opaque in
   wireframe display. */

/* Up to 64 colour stops at positions from 0 to 1, which may be null, and count for three colours and more. Mode: 1
   linear, 2 elliptic, 3 curved, 4 circle, others radial; negative reverses. 3 and 4 end in the middle with their last
   colour, 2 and the radial ones in the middle of the side that lies on the right of the angle: with 0 at the bottom.
   The angle, in radians, counts from the first vector towards the second one, which span the plane of the fill: x and y
   unless they are given. `shift`, from 0 to 1, moves this place away against the angle, with 4 as far to the left of
   it, too. The colours run the way that the angle points; on an area whose corners run clockwise the first vector turns
   around. */
RD_API RDGradientFill* rd_defineGradientFill(double angle, double shift, int32_t mode, int32_t count,
                                             const uint32_t* colors, const double* positions, const double* vector1,
                                             const double* vector2);

/* Colour tables, through which a view draws colour indices; without one it draws them in the default colour. */

/* A white entry may be printed black on white paper, but not the one at `exempt_index`, which is returned. */
RD_API int32_t rd_defineColorTable(uint32_t table, uint32_t count, const uint32_t* colors, int32_t exempt_index);
/* Changes one entry; the next whole paint shows it. */
RD_API int32_t rd_modifyColorTable(uint32_t table, int32_t index, uint32_t color);
/* The table that a view draws with from now on; 0: none. */
RD_API int32_t rd_selectColorTable(RDView* view, uint32_t table);
RD_API void rd_deleteColorTable(uint32_t table);
/* Gives the number to pass as texel format of colour-index images, or 0. Kind 1: up to 256 colours; 2: two. */
RD_API int32_t rd_defineCIFormat(int32_t kind, int32_t count, const uint32_t* colors);

/* Lights of a view, in place of the default ones; there is an ambient light of 0.2 until rd_addAmbientLight gives
   another. None can be added or deleted in an open frame. The default ones shine from beside the eye: white ground is
   light grey as seen from above and dark as seen along it, so give a terrain rd_addSolarLight and rd_addAmbientLight.
   They shine in smooth and Phong display, on faces: lines are never lit, so tracks look brighter than pads of their
   colour. They light the corners of faces, so a cone of light on a large face needs a fine mesh, and so does a floor
   that keeps its brightness while one walks over it; D3D11Glib lights each pixel. Small round solids have few faces:
   their highlights come and go with their size in the picture, and with how their axes are turned.
   In Phong display lights cast shadows, the default ones too; each such light makes a paint some three times longer.
   Angles are full angles of cones in radians; a direction is the way that light travels. Positions and directions may
   be null: a light that has a direction alone shines in parallel. In Phong display those of the main list always shine.
   Lights stand under the clips that are pushed and the root transform, like elements, and move with them: add the sun
   before these.
   Like a camera, a view sets its exposure once a light casts shadows or is brighter than 1: to what its lights would
   give to grey things all over the view, without shadows. So lamps in other rooms darken the picture, and the same face
   is lighter in one view than in another. To hold the exposure while the view moves or lamps are switched, pass what
   rd_getLuminanceValues gives after the first paint to rd_setLuminanceValues, before each later one; viewlets have the
   exposure of their parent: pass it what one of them gives.
   Where white shall look white, and shadows not black, begin with this, and with materials like the first line's:
     rd_defineRenderDefaults(0, 0, 0.8, 0.2, 10, 0, 0, 0, 0);     diffuse and ambient light, no highlights
     const float sun[] = {1, 1, 1}, sky[] = {0.8f, 0.8f, 0.8f};
     const double way[] = {0.5, 0.6, -1};     down, and away from the eye
     rd_viewPhong(view, 0, 0);
     rd_addSolarLight(view, sun, way);
     rd_addAmbientLight(view, sky);
     rd_setLuminanceExposure(view, 2);        up to 4, where ground shall be as white as walls in the sun */

/* The one light that reaches everything. It comes from the eye, so that what it lights looks round. */
RD_API void rd_addAmbientLight(RDView* view, const float* color);
/* A lamp, or with a direction alone the sun, as strong at every distance. */
RD_API void rd_addLight(RDView* view, const float* color, int32_t casts_shadows, const double* position,
                        const double* direction, double outer_angle, double inner_angle);
/* rd_addLight with half its strength at `distance`. */
RD_API void rd_addDAttenuatedLight(RDView* view, const float* color, int32_t casts_shadows, const double* position,
                                   const double* direction, double outer_angle, double inner_angle, double distance);
/* rd_addLight that has factor / (d * d + 1) of its strength at distance d. */
RD_API void rd_addD2IntensityLight(RDView* view, const float* color, int32_t casts_shadows, const double* position,
                                   const double* direction, double outer_angle, double inner_angle, double factor);
/* rd_addDAttenuatedLight that casts shadows. */
RD_API void rd_attenuatedLight(RDView* view, const double* position, const double* direction, double outer_angle,
                               double inner_angle, const float* color, double distance);
/* rd_addLight that casts shadows; without position and direction rd_addAmbientLight. */
RD_API void rd_light(RDView* view, const double* position, const double* direction, double outer_angle,
                     double inner_angle, const float* color);
/* The one light at the eye. */
RD_API void rd_addFlashLight(RDView* view, const float* color);
/* Does what rd_addFlashLight does. */
RD_API void rd_flashLight(RDView* view, const float* color);
/* Two lights that stand beside the eye and move with it. */
RD_API void rd_addPortraitLights(RDView* view, const float* color_a, const float* color_b);
/* rd_addLight from afar, with shadows. */
RD_API void rd_addSolarLight(RDView* view, const float* color, const double* direction);
/* Takes all lights out: the default ones shine again. */
RD_API void rd_deleteLights(RDView* view);
/* Whether the view has lights of its own. */
RD_API int32_t rd_haveLights(RDView* view);

/* Images of light, three floats a pixel, without a view. */

/* Writes pixels 0xAARRGGBB; alpha and background may be null, and without alpha AA is 0. With alpha, which the colours
   are multiplied by, the image is blended over the background, or over what `out` holds. The exposure is a power of
   two: 1 is twice as bright. */
RD_API void rd_toneMapImage(float exposure, int32_t width, int32_t height, const float* rgb, const float* alpha,
                            const float* background, uint32_t* out);
/* How bright an image is, as rd_setLuminanceValues takes it. */
RD_API void rd_calcLuminanceValuesImage(int32_t width, int32_t height, const float* rgb, const float* alpha,
                                        float* log_average, float* white);

#endif
