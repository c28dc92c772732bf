#include "geometry/surfaces/spline_surf.h"

#include "displaylist/generic_pool.h"

void SplineSurf::releaseStorage(GenericPool& pool) {
  pool.free(const_cast<Vec3f*>(net.points));
  pool.free(const_cast<PatchTrim*>(net.trims.data()));
  pool.free(textureRows.coefficients[0]);
  pool.free(this);
}
