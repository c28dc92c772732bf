// What a window still owes its host: elements that no paint has shown, and places that have to be painted anew.
#pragma once

#include "paint/paint.h"

// Nothing of the view and its viewlets counts as painted.
void beginAnew(RDView& view);
// The same, over a background that stays.
void beginBlank(RDView& view);
// A part of the window begins anew.
void beginPart(RDView& view);
// The picture of a view cannot go on after a stop, or lacks what was added meanwhile: the next paint begins anew.
void startOver(const Paint& paint, bool stopped);

// Paints all that is owed, in the part of the window that is asked for.
int32_t paintOn(RDView& view, const PaintJob& job);
// How long a step may take when the host asks for so much. What has to begin anew after a stop, and what is edited
// while stale places are painted anew, gets more time than it had, or it would never come to its end.
int32_t timeOfStep(RDView& view, int32_t milliseconds, bool restart);
// Paints a part of the window anew.
int32_t paintPart(RDView& view, const PaintJob& job, const Rect& area);
// The pixels around a part of a picture that are painted with it: its lines ask the faces there whether they are seen,
// however wide they are, and what is softened asks its neighbours.
int32_t marginOf(RDView& view, const Rect& area);
// The same for a tile of a page. Beside it no picture is there yet, which lines over glass ask in all displays.
int32_t marginOfTile(RDView& view, const Rect& tile);
// A part of a window with so many pixels around it.
Rect withMargin(RDView& view, const Rect& area, int32_t margin);
