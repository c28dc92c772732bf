// The angles between the faces of a mesh tell where it is smooth, and the transforms around its element may stretch
// them: it then has other creases, and other normals where the host gave none.
#pragma once

#include "draw/draw_context.h"
#include "geometry/meshes/tri_face.h"

// The mesh as it is seen in this place. Kept for the next time, for all views that stretch it alike.
TriFace& asPlaced(TriFace& mesh, const Placement& placement);
void releaseStretched(TriFace& mesh);
