#include "geometry/surfaces/kept_surfaces.h"

#include <functional>

#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/paint_mode.h"

size_t KeptSurfaces::Hash::operator()(const Key& key) const {
  size_t h = std::hash<const void*>()(key.points);
  for (const double d : {key.origin.x, key.origin.y, key.origin.z}) h = h * 31 + std::hash<double>()(d);
  return h;
}

KeptSurface* KeptSurfaces::placeFor(RDDrawContext& context, const SurfaceNet& net, SurfaceParts& parts) {
  constexpr size_t most = 1 << 21;  // vertices: some 250 MB with their faces
  const bool castsInPart = context.shadowPass == ShadowPass::Volume && !context.insideView;
  const bool stays = net.textureRows && !castsInPart, textured = context.fillTexture && parts.faces;
  if (!stays) return nullptr;
  if (context.drawsAgain && !context.keptSurfaces) context.keptSurfaces = std::make_shared<KeptSurfaces>();
  if (!context.keptSurfaces) return nullptr;

  KeptSurfaces& kept = *context.keptSurfaces;
  const Placement& placement = context.placement;
  SurfaceParts all = parts;
  all.edges |= context.pass.visibleEdges != 0, all.hiddenEdges |= context.pass.hiddenEdges != 0;
  const Key key{
      net.points, placement.originView, placement.rotation, all, textured, context.shadowPass == ShadowPass::Volume};
  const auto found = kept.surfaces_.find(key);
  if (found == kept.surfaces_.end() && !(context.drawsAgain && kept.vertices_ < most)) return nullptr;
  parts = all;
  return found != kept.surfaces_.end() ? &found->second : &kept.surfaces_[key];
}

void KeptSurfaces::finish(KeptSurface& surface, const SurfaceBudget& left) {
  surface.left = left;
  constexpr size_t least = 64;  // that small ones take room for
  for (const TessLists& lists : surface.lists) vertices_ += lists.vertexCount + least;
}
