// Images that a host draws once, without a texture or an element of their own. What cannot be painted at once waits as
// the cell of a mosaic.
#include <algorithm>
#include <memory>
#include <utility>

#include "displaylist/cache.h"
#include "displaylist/element.h"
#include "geometry/shapes/raster/mosaic.h"
#include "geometry/shapes/raster/textured_quad.h"
#include "paint/immediate.h"
#include "paint/ranges.h"
#include "rendara/images.h"
#include "resources/texture.h"
#include "view/kept.h"
#include "view/view.h"

namespace {

struct Raster {
  int32_t rowBytes, width, height;
  bool alpha;
  int32_t format;
  const void* texels;
};

void setRange(RangeRecord& record, const double* range, const Vec3d* corners, double) {
  if (pointInRange3d(range, &corners->x))
    record.set3d(range);
  else
    record.setFromPoints3d(4, corners);
}
void setRange(RangeRecord& record, const double* range, const Vec2d* corners, double depth) {
  if (pointInRange2d(range, &corners->x))
    record.set2d(range, depth);
  else
    record.setFromPoints2d(4, corners, depth);
}

Vec3d inSpace(const Vec3d& p, double) { return p; }
Vec3d inSpace(const Vec2d& p, double depth) { return {p.x, p.y, depth}; }

template <class In, class Open>
void displayRaster(RDView* handle, const double* range, const In* corners, const Raster& raster, double depth,
                   Open open) {
  const auto isSound = [&](const In& p) { return isFinite(to<float>(inSpace(p, depth))); };
  if (!corners || !raster.texels || raster.format < 0 || !std::all_of(corners, corners + 4, isSound)) return;
  RDView* const view = target(handle);
  if (!view) return;
  std::unique_ptr<TextureRecord> texture;
  displayNow(
      view,
      [&](RDDrawContext& context) {
        texture = newTransientRasterTexture(raster.rowBytes, raster.width, raster.height, raster.alpha,
                                            uint32_t(raster.format), raster.texels);
        return texture ? context.acceptRasterElement(texture.get()) : 0;
      },
      [&](RangeRecord& record) { setRange(record, range, corners, depth); },
      [&](RDView& v) {
        ElementRecord* const element = open(v);
        Mosaic* const mosaic = addMosaic(element, 1, 1, corners);
        if (!mosaic) return;
        // Clones show a capture as well, also when this view is gone.
        mosaic->textures[0] = isCapturing(v) ? element->cache->keepTexture(std::move(texture))
                                             : keepTransientTexture(v, std::move(texture));
      },
      [&](RDView& v) {
        const Placement& placement = v.drawContext.placement;
        QuadCorners seen;
        std::transform(corners, corners + 4, seen.begin(), [&](const In& p) {
          return to<float>(placement.rotationD * inSpace(p, depth) + placement.translation);
        });
        drawTexturedQuad(v.drawContext, seen, *keepTransientTexture(v, std::move(texture)));
        return 1;
      },
      false);
}

}  // namespace

void rdi_displayTransientRaster(RDView* view, const double* range, const double* corners, int32_t row_bytes,
                                int32_t width, int32_t height, int32_t alpha, int32_t format, const void* texels) {
  displayRaster(view, range, reinterpret_cast<const Vec3d*>(corners),
                {row_bytes, width, height, alpha != 0, format, texels}, 0,
                [](RDView& v) { return openImmediateElement3d(v); });
}
void rdi_displayTransientRaster2d(RDView* view, const double* range, const double* corners, int32_t row_bytes,
                                  int32_t width, int32_t height, int32_t alpha, int32_t format, const void* texels,
                                  double depth) {
  displayRaster(view, range, reinterpret_cast<const Vec2d*>(corners),
                {row_bytes, width, height, alpha != 0, format, texels}, depth,
                [&](RDView& v) { return openImmediateElement2d(v, depth); });
}
