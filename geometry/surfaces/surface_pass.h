// What of a surface is drawn in this pass: of a mesh, a net of patches or a solid.
#pragma once

struct RDDrawContext;

struct SurfaceParts {
  bool edges = false;        // visible ones
  bool hiddenEdges = false;  // RDFX::setShadingParams(true, faces) finds them between the faces, filled or not
  bool faces = false;        // filled
  bool cutEdges = false;     // faces are handed on unfilled, for the edges that the clip cuts into them

  bool operator==(const SurfaceParts&) const = default;
  bool any() const { return edges || hiddenEdges || faces || cutEdges; }
  bool needsFaces() const { return hiddenEdges || faces || cutEdges; }
};

// Counts the requests for parts that belong to a later pass.
SurfaceParts surfacePass(RDDrawContext& context);
