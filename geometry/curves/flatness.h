// How far curves in view coordinates have to be divided.
#pragma once

#include <span>

#include "base/clip_params.h"
#include "base/vec.h"
#include "draw/render_state.h"
#include "kernel/splines/bezier.h"

// Whether all lies beyond one side of the view.
bool isOutsideView(const RDRenderState& view, std::span<const Vec3f> points, const ViewMargin& margin = {});
// Whether the chord is nowhere half a pixel beside the curve.
bool isFlatInView(const RDRenderState& view, const BezierSeg& piece);
