#include "paint/placement.h"

#include <algorithm>
#include <cmath>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/clips.h"
#include "draw/draw_context.h"
#include "paint/clip_switch.h"
#include "view/view.h"

namespace {

// Leaves the first axis as it is, and the second in its plane. Where no volume is left there is no shape to tell.
Mat3d shapeOf(const Mat3d& rotation) {
  const Mat3d axes = transposed(rotation);
  const double size = length(axes[0]);
  Mat3d shape, turned;
  for (size_t k = 0; k < 3; ++k) {
    Vec3d rest = axes[k];
    for (size_t i = 0; i < k; ++i) {
      const double along = dot(turned[i], axes[k]);
      shape[i][k] = along / size, rest -= turned[i] * along;
    }
    shape[k][k] = length(rest) / size, turned[k] = normalized(rest);
    if (!(shape[k][k] > 1e-9)) return {};
  }
  return shape;
}

// Without a transform the world is the view's own.
void place(Placement& placement, const ViewDefinition& def, const ClipTransform& transform, bool ownAxes) {
  const Mat3d axes = ownAxes ? transform.axes * def.rows : transform.axes;
  placement.rotationD = def.rows * transposed(axes);
  placement.rotation = to<float>(placement.rotationD);
  placement.translation = def.rows * (transform.translation - def.origin);
  placement.origin = {};
  placement.originView = placement.translation;

  const Mat3f& r = placement.rotation;
  const Vec3f cofactors[] = {cross(r[1], r[2]), cross(r[2], r[0]), cross(r[0], r[1])};
  float longest = std::max({length(cofactors[0]), length(cofactors[1]), length(cofactors[2])});
  if (longest == 0) longest = 1;
  float length2[3];
  placement.orthonormal = true;
  for (size_t i = 0; i < 3; ++i) {
    placement.normalMatrix[i] = cofactors[i] * (1 / longest);
    length2[i] = dot(r[i], r[i]);
    // Normals keep their length only when rows are square to each other and equally long, as in a mirror.
    if (std::fabs(dot(normalized(r[i]), placement.normalMatrix[i])) < 0.99996f) placement.orthonormal = false;
  }
  placement.shape = placement.orthonormal ? Mat3d() : shapeOf(placement.rotationD);
  placement.minScale2 = std::min({length2[0], length2[1], length2[2]});
  placement.meanScale2 = (length2[0] + length2[1] + length2[2]) / 3;
  placement.maxScaleXY = std::sqrt(std::max(length2[0], length2[1]));
  placement.maxScale = std::max(placement.maxScaleXY, std::sqrt(length2[2]));
}

void compileClip(RDDrawContext& context, const ClipSetEntry& entry) {
  PlaneSet* planes = cuttingPlanes(context, entry.planeSets);
  if (!context.clipDirty && !context.openPlanes && planes && planes->stamp == context.clipStamp) return;
  if (context.rasterClipOn) setRasterClip(*context.renderState, false);
  context.clipStamp = planes ? planes->stamp : 0;
  std::vector<PlaneSet> ofPixels;
  if (context.pixelMode) ofPixels = entry.planesOfPixels();
  const AtExit withoutThese([&] { cuttingPlanes(context, entry.planeSets); });
  if (!ofPixels.empty()) planes = cuttingPlanes(context, ofPixels.data());
  context.displayContext->buildPaintClip(planes);
  if (!planes) context.displayContext->clipMode = 0;
  context.clipDirty = false;
}

}  // namespace

void prepareElement(RDDrawContext& context, ClipSetEntry* entry, const double* origin) {
  Placement& placement = context.placement;
  const bool sameEntry = entry == context.preparedEntry && entry->stamp == context.preparedStamp;
  if (sameEntry && !origin) return;
  ++placement.stamp;
  if (!sameEntry) {
    const ClipTransform transform = context.pixelMode ? entry->transformOfPixels() : entry->transform;
    place(placement, context.renderState->def, transform, entry->frameMode);
    context.preparedEntry = entry, context.preparedStamp = entry->stamp;
    compileClip(context, *entry);
  }
  if (origin) {
    placement.origin = {origin[0], origin[1], origin[2]};
    placement.originView = placement.rotationD * placement.origin + placement.translation;
  }
}

void setIdentityPlacement(RDDrawContext& context) {
  ++context.placement.stamp;
  place(context.placement, context.renderState->def, {}, false);
  context.preparedEntry = nullptr;
  context.clipStamp = 0;
  context.clipDirty = true;
  context.displayContext->clipMode = 0;
}
