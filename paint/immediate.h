// Geometry that a host draws at once, into an open frame: the common way of all `rdi_display*` exports.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "base/function_ref.h"
#include "view/view.h"

struct RangeRecord;

// Settles the view's state, then draws the geometry now, records it for a later pass or a capture, or skips it.
//
// `switches` are the parts that the geometry has, as members of RDDrawContext::pass; null ones are ignored:
//   displayNow(view, {&PassSwitches::line, filled ? &PassSwitches::fill : nullptr}, ...)
// `range` fills the bounds of the geometry; the float placement then takes points relative to the range's origin.
// `record` adds the geometry to an element that it opens with openImmediateElement3d or openImmediateElement2d.
// `draw` draws it and returns the result of the drawing call.
// All three get the target view's own objects, are called at most once, and only in need.
// `boundingRange` lets a pushed bounding range that lies inside the view stand for the geometry's own: `range` is then
// not called. Geometry that needs the range's origin says false.
//
// Returns 0 when nothing is done, else what `draw` returns, or the number of the pass it was recorded for (1 in a
// capture).
int32_t displayNow(RDView* view, std::initializer_list<int32_t PassSwitches::*> switches,
                   FunctionRef<void(RangeRecord&)> range, FunctionRef<void(RDView&)> record,
                   FunctionRef<int32_t(RDView&)> draw, bool boundingRange = true);

// The same for geometry of one part, whose word `part` gives: positive now, 0 not, -k in pass k.
int32_t displayNow(RDView* view, FunctionRef<int32_t(RDDrawContext&)> part, FunctionRef<void(RangeRecord&)> range,
                   FunctionRef<void(RDView&)> record, FunctionRef<int32_t(RDView&)> draw, bool boundingRange = true);

// The view that a switch of immediate drawing is for; null unless a frame is open and the mode has none of the bits.
RDView* switchable(RDView* handle, uint32_t refused);
