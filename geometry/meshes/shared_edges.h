// Edges that the face strip meshes of an element share are drawn once.
#pragma once

#include "displaylist/element.h"
#include "geometry/meshes/tri_face.h"

// The geometry as a mesh of face strips, or null.
TriFace* faceStripMesh(RDGeom* geometry);

// Call it before they are drawn: it has something to do when some of them are new or gone.
void shareEdges(ElementRecord& head);
