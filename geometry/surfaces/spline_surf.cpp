#include "geometry/surfaces/spline_surf.h"

#include <utility>

#include "displaylist/generic_pool.h"

void SplineSurf::releaseStorage(GenericPool& pool) {
  pool.free(const_cast<Vec3f*>(net.points));
  pool.free(const_cast<PatchTrim*>(net.trims.data()));
  for (auto* trims = const_cast<CoarserTrims*>(net.coarserTrims); trims;) {
    pool.free(const_cast<PatchTrim*>(trims->patches.data()));
    pool.free(std::exchange(trims, trims->next));
  }
  pool.free(textureRows.coefficients[0]);
  pool.free(this);
}
