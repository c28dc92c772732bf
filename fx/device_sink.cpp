#include "fx/device_sink.h"

#include "draw/draw_context.h"
#include "draw/rdglib_d3d.h"

void DeviceSink::points(const PointArray& points, const uint8_t* colours) {
  if (!points.empty()) context_->deviceGlib->points(points, colours, transforms(points));
}

void DeviceSink::lines(const LineSet& set) {
  if (set.points.size() > 1) context_->deviceGlib->lines(set, transforms(set.points));
}

void DeviceSink::faces(const FaceSet& set) { context_->deviceGlib->faces(set, options_->transformPoints); }

void DeviceSink::lists(const TessLists& lists) { context_->deviceGlib->lists(lists); }

void DeviceSink::glyphs(const GlyphRun& run) { context_->deviceGlib->glyphs(run); }
