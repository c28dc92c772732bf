#include "paint/clip_area.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "base/cut_polygon.h"
#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/cache.h"
#include "displaylist/display_list.h"
#include "draw/rdfx.h"
#include "kernel/regions/build_region.h"
#include "kernel/regions/convex_parts.h"
#include "kernel/regions/region_tessellator.h"
#include "paint/looks.h"
#include "paint/placement.h"
#include "paint/walk.h"

std::vector<Vec3f> clipFaces(RDView& view, ClipSetEntry& clip) {
  std::vector<Vec3f> triangles;
  ElementRecord* const boundary = clip.clip->definingElement;
  if (!cacheOfElement(boundary)) return triangles;
  RDDrawContext& context = view.drawContext;
  const Restore mask(context.drawingClipMask, true);
  const Restore pass(context.pass);
  const Restore wireframe(view.renderState.wireframeDisplay, 0);
  context.fx->collectFaces(triangles, [&] {
    for (ElementRecord& record : records(boundary)) {
      const double origin[] = {record.origin.x, record.origin.y,
                               record.is2d() ? record.origin.z + clip.depthOffset : record.origin.z};
      context.element = &record;
      prepareElement(context, &clip, origin);
      useSymbology(context, resolveSymbology(context, nullptr, false));
      context.choosePasses();
      context.insideView = context.subPixel = context.betweenPixels = false;
      context.displayContext->clipMode = 0;
      for (RDGeom* geometry = record.geometry; geometry; geometry = geometry->next) geometry->draw(context);
    }
  });
  return triangles;
}

namespace {

OpenArea openArea(std::vector<Vec3f> faces, std::optional<float> near) {
  RegionTessellator outlines;
  for (std::span<const Vec3f> left = faces; left.size() >= 3; left = left.subspan(3)) {
    std::vector<Vec3f> face(left.begin(), left.begin() + 3);
    if (near) {
      face = cutPolygon(face, [&](const Vec3f& p) { return -p.z - *near; });
      for (Vec3f& p : face) p = p * (-1 / p.z);
    }
    float area = 0;
    for (size_t i = 2; i < face.size(); ++i) area += cross(face[i - 1] - face[0], face[i] - face[0]).z;
    if (!(std::abs(area) > 0)) continue;  // seen from its edge
    if (area < 0) std::ranges::reverse(face);
    for (Vec3f& p : face) p.z = 0;
    outlines.pendingFlags = ContourRecord::NewLoop;
    outlines.addClosedContour({face.size(), face.data()});
  }
  outlines.setPlane({});
  const BuiltRegion region = buildRegion(outlines, {.unite = true, .solid = true, .leftovers = false});

  OpenArea area{std::move(faces), near, {}};
  for (const ConvexPart& part : convexParts(region)) {
    auto& corners = area.parts.emplace_back();
    for (const auto& [point, isOutline] : part.corners)
      corners.push_back({to<double>(region.points[point]), isOutline});
  }
  return area;
}

}  // namespace

PlaneSet* planesAround(RDView& view, const ClipSetEntry& clip, std::vector<Vec3f> faces, uint32_t group) {
  const ViewDefinition& def = view.renderState.def;
  OpenArea& area = view.currentList->clips.openAreas[&clip];
  const std::optional near = def.perspective ? std::optional(def.near) : std::nullopt;
  if (area.near != near || area.faces != faces) area = openArea(std::move(faces), near);

  const Mat3d toWorld = transposed(def.rows);
  PlaneSet* chain = nullptr;
  uint32_t number = 0;
  for (const auto& corners : area.parts) {
    for (size_t i = 0; i < corners.size(); ++i) {
      const Vec3d a = corners[i].at, b = corners[(i + 1) % corners.size()].at;
      const Vec3d inward =
          def.perspective ? cross(Vec3d{b.x, b.y, -1}, Vec3d{a.x, a.y, -1}) : Vec3d{a.y - b.y, b.x - a.x, 0};
      PlaneSet* const plane = view.currentList->clips.fillPlanes.take();
      plane->point = toWorld * (def.perspective ? Vec3d() : a) + def.origin;
      plane->normal = normalized(toWorld * inward);
      plane->groupId = group, plane->pieceId = number;
      plane->attribute = !corners[i].isOutline, plane->bare = true;
      plane->next = std::exchange(chain, plane);
    }
    ++number;
  }
  return chain;
}
