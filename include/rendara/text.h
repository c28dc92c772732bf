/* Text: fonts, which a host defines glyph by glyph, and strings of their glyphs, which it lays out itself. */
#ifndef RENDARA_TEXT_H
#define RENDARA_TEXT_H

#include "rendara/base.h"

/* One record of a glyph's outline. Bits 8 to 11 of `flags` say what it is: 0 a point of a line string, 0x100 part of an
   arc, 0x200 a pole of a Bezier curve, whose last one has 0x10 too, as the first may. Each curve has all its poles:
   where another one ended, that point comes again. Bit 0 ends a loop. Arcs are five records: start (0x10), first axis
   (0x30), centre (0x20), second axis (0x30), end (0x10); the axes are vectors from the centre. With 0x40000000 in the
   first point of a line string it is a stroke that is not filled; mode 0 needs none of this. `weight` is that of a
   pole: 1 in plain curves. */
typedef struct RDGlyphRecord {
  double x, y, z, weight, unused;
  uint32_t flags, reserved[5];
} RDGlyphRecord;

/* Adds a glyph whose outline is in units of the character's size, y up; its origin, 0, 0 for null, comes to lie on the
   position of the character. The first definition of a code stays. A space has no records: without a glyph exports give
   0 for it. Mode 0 draws the outline, which is closed where its last point is the first again; 1 fills it but for loops
   inside others; above 1 parts that overlap are filled as one. */
RD_API void rd_addGlyphToFont(uint32_t font, uint16_t code, const double* origin, int32_t record_count,
                              const RDGlyphRecord* records, int32_t mode);
/* rd_addGlyphToFont from a TrueType outline: polygons of a header (byte size and a type, which is not read, 32 bits
   each; start point) and curves (type 1 lines, 2 quadratic, 3 cubic splines, and number of points, 16 bits each; the
   points). Coordinates are in 16.16 fixed point. In windows, characters of mode 0 have lines one pixel wide up to a
   size of 32 pixels; those of rd_addGlyphToFont have the width of their symbology at any size. On Windows
   GetGlyphOutline gives such an outline with GGO_NATIVE; its units are those of the height that the font was made with,
   -lfHeight. */
RD_API void rd_addTTGlyphToFont(uint32_t font, uint16_t code, const double* origin, int32_t byte_count,
                                const void* buffer, int32_t units_per_em, int32_t mode);
/* Whether the font has a glyph for this code. */
RD_API int32_t rd_haveGlyphInFont(uint32_t font, uint16_t code);
/* Deletes all fonts. Text that is there already keeps its glyphs. */
RD_API void rd_deleteFonts(void);

/* Adds a string: a code and a position for each character, and the directions in which its glyphs' x and y units run,
   one for all characters, or one for each with `own_frames`; their lengths are its size in units, so labels that keep
   their size in pixels are made anew when the scale changes. It has the colour of lines.
   Bit 0 of a character's flag underlines it, as wide as its ink, where the view shows underlines; flags may be null.
   Text is painted over the rest of a finished picture, by rd_paintFrame or rd_paintLast; with view attribute 0x800, and
   in plans whose list has attribute 1 or 0x200, it is painted with its element: there add it before the fill that it
   stands on. Except in plans, glass in its plane tints it: lift it a little. */
RD_API void rd_addTextString(RDElement* element, uint32_t font, int32_t count, int32_t own_frames,
                             const uint16_t* codes, const double* positions, const double* x_directions,
                             const double* y_directions, const uint8_t* flags);
/* rd_addTextString with x and y for each position and direction. */
RD_API void rd_addTextString2d(RDElement* element, uint32_t font, int32_t count, int32_t own_frames,
                               const uint16_t* codes, const double* positions, const double* x_directions,
                               const double* y_directions, const uint8_t* flags);
/* rd_addTextString with a text of the host's, which ends with 0 and is handed to its export callback. */
RD_API void rd_addUnicodeString(RDElement* element, uint32_t font, int32_t count, int32_t own_frames,
                                const uint16_t* codes, const uint16_t* text, const double* positions,
                                const double* x_directions, const double* y_directions, const uint8_t* flags);
/* rd_addUnicodeString with x and y for each position and direction. */
RD_API void rd_addUnicodeString2d(RDElement* element, uint32_t font, int32_t count, int32_t own_frames,
                                  const uint16_t* codes, const uint16_t* text, const double* positions,
                                  const double* x_directions, const double* y_directions, const uint8_t* flags);

#endif
