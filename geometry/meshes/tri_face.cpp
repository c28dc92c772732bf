#include "geometry/meshes/tri_face.h"

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/element.h"
#include "displaylist/generic_pool.h"
#include "draw/rdfx.h"
#include "draw/draw_context.h"

namespace {

// What of a mesh is drawn in this pass.
struct Parts {
  bool faces = false, edges = false, hiddenEdges = false;
};

Parts decide(RDDrawContext& context, uint32_t flags) {
  const PassSwitches pass = context.pass;
  const bool wireframe = context.renderState->wireframeDisplay;
  Parts p;
  if (wireframe && flags & TriFace::WireMode) {
    const bool fillsHidden = context.element && context.element->flags & ElementFlag::NoHiddenEdges;
    if (pass.visibleEdges || fillsHidden) p.edges = context.passNow(pass.outline);
    p.faces = !fillsHidden && !(context.locate.mode && context.fillHidden) && context.passNow(pass.fill);
    if (context.solidOnly())
      p = {.faces = true};
    else if (p.edges && p.faces)
      p.edges = context.passNow(pass.filledOutline);
    return p;
  }
  const bool fills = flags & TriFace::FillsInWireframe;
  if (fills || !wireframe) p.faces = context.passNow(pass.fill);
  p.edges = !(fills && wireframe) && pass.visibleEdges;
  p.hiddenEdges = !fills && !(flags & TriFace::NoHiddenEdgePass) && pass.hiddenEdges;
  if ((p.edges || p.hiddenEdges) && !context.passNow(pass.outline)) p.edges = p.hiddenEdges = false;
  return p;
}

}  // namespace

void TriFace::draw(RDDrawContext& context) {
  if (groupCount == 0) return;
  RDFX& fx = *context.fx;
  DisplayContext& display = *context.displayContext;
  const bool clipped = display.clipPathMode(), wireframe = context.renderState->wireframeDisplay;
  const uint32_t meshFlags =
      (flags & Flat ? uint32_t(MeshView::Flat) : 0) | (flags & SomeDisabled ? uint32_t(MeshView::MarkedPairs) : 0);
  const AtExit optionOn([&] { fx.setElementOption(true); });
  fx.setElementOption(false);

  const auto draw = [&](bool edges, bool faces, const Vec3f* meshNormals, const Vec3f* meshColours) {
    if (clipped) {
      display.loadMeshVertices(vertexCount, positions, meshNormals, meshColours, faces ? texCoords : nullptr);
      display.drawPolygons(edges, faces, groupCount, groups);
    } else {
      fx.mesh({edges, faces, groupCount, groups, positions, meshNormals, meshColours, faces ? texCoords : nullptr,
               meshFlags});
    }
  };

  if (context.locate.mode & 0x4) {
    fx.setTransformPoints(1);
    return draw(true, true, nullptr, nullptr);
  }
  const Parts p = decide(context, flags);
  if (!p.faces && !p.edges && !(p.hiddenEdges && !(wireframe && flags & Flat))) return;

  const auto switchEdges = [&](bool on) {
    if (wireframe)
      fx.setMeshFlag(on);
    else if (p.edges)
      fx.setOutlineMode(on);
  };
  const AtExit edgesOff([&] { switchEdges(false); });
  switchEdges(true);
  fx.setTransformPoints(vertexCount > 2000 ? 2 : 1);
  if (!p.faces && !p.hiddenEdges) return draw(true, false, nullptr, clipped ? nullptr : colours);

  const AtExit shadingOff([&] {
    if (p.hiddenEdges) fx.setShadingParams(false, true);
  });
  if (p.hiddenEdges) fx.setShadingParams(true, p.faces);
  draw(p.edges, true, normals, colours);
}

void TriFace::releaseStorage(GenericPool& pool) {
  pool.free(positions);
  for (uint32_t i = 0; i < groupCount; ++i)
    if (!(groups[i].kind & TriFaceGroup::Disabled)) pool.free(groups[i].indices);
  pool.free(groups);
  pool.free(this);
}
