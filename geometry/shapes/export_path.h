// Outlines and areas as paths of the host, in lines and cubics.
#pragma once

#include <span>

#include "base/function_ref.h"
#include "draw/render_state.h"
#include "geometry/curves/curve_chain.h"

struct FillDecision;
struct RDDrawContext;

enum class PathMode { Open, Edge, Filled, Outline };  // an outline is closed, an edge is not

// What the view and its clip leave of it, in these looks or in those of the symbology. Curves keep within the tolerance
// in pixels.
void clipContoursToView(RDDrawContext& context, const CurveChain& outline, PathMode mode,
                        const ExportCallbacks::Path& send, float tolerance = 1, const ExportLooks* looks = nullptr);

// A disc of so many pixels around a place in view coordinates, where the view and its clip leave all of it.
void sendWholeDisc(RDDrawContext& context, const Vec3f& middle, float radius, const ExportLooks* looks);

// An area as the host expects it: filled, with its outline where the view shows edges, or as its outline alone. `area`
// draws its faces, which hide lines, and the edges that a clip cuts into it. The triangles, three indices each, fill an
// area that lies in no plane.
void exportArea(RDDrawContext& context, const CurveChain& outline, bool filled, const FillDecision& decision,
                FunctionRef<void(bool edges, bool faces)> area, std::span<const uint16_t> triangles = {});
