// Edges that the face strip meshes of an element share are drawn once.
#pragma once

#include "displaylist/element.h"
#include "geometry/meshes/tri_face.h"

// The geometry as a mesh of face strips, or null.
TriFace* faceStripMesh(RDGeom* geometry);

// For an element that is about to be closed, also one that was closed before.
void finishMeshElement(ElementRecord* head);
