// The planes in which textures and gradients lie on flat areas, from 0 to 1 over their extent.
#pragma once

#include <optional>

#include "base/handles.h"
#include "draw/texture_plane.h"
#include "geometry/curves/curve_chain.h"

struct RDDrawContext;

// Along the first edge and across it.
TexturePlaneRecord textureFrame(const Vec3f& normal, const CurveChain& outline);
// Along the gradient's own directions, turned into the plane of the area.
TexturePlaneRecord gradientFrame(const GradientFill& gradient, const Vec3f& normal, const CurveChain& outline);
// Over an ellipse, along its axes.
TexturePlaneRecord ellipseFrame(const Vec3f& centre, const Vec3f& axisA, const Vec3f& axisB);

// Where the texture or gradient of the current symbology lies; none without one. The area's own frame may be null.
std::optional<TexturePlaneRecord> fillFrame(const RDDrawContext& context, const Vec3f& normal,
                                            const CurveChain& outline, const TexturePlaneRecord* own);
