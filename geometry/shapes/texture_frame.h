// The planes in which textures and gradients lie on flat areas, from 0 to 1 over their extent.
#pragma once

#include "base/handles.h"
#include "draw/texture_plane.h"
#include "geometry/curves/curve_chain.h"

struct Placement;

// Along the first edge and across it.
TexturePlaneRecord textureFrame(const Vec3f& normal, const CurveChain& outline);
// Along the gradient's own directions, turned into the plane of the area.
TexturePlaneRecord gradientFrame(const GradientFill& gradient, const Vec3f& normal, const CurveChain& outline);
// Over an ellipse, along its axes.
TexturePlaneRecord ellipseFrame(const Vec3f& centre, const Vec3f& axisA, const Vec3f& axisB);

// The same plane for points in view coordinates.
TexturePlaneRecord placed(const TexturePlaneRecord& frame, const Placement& placement);
