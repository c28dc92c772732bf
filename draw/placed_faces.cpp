#include "draw/placed_faces.h"

#include <algorithm>
#include <cmath>

TexturePlaneRecord planeInView(const Placement& placement, const TexturePlaneRecord& plane) {
  const Mat3d axes = transposed(offsetsToElement(placement));
  return {placement.toView(plane.origin), to<float>(axes * to<double>(plane.uAxis)),
          to<float>(axes * to<double>(plane.vAxis))};
}

Mat3d offsetsToElement(const Placement& placement) {
  const auto& [x, y, z] = placement.rotationD.row;
  const Mat3d cofactors{{cross(y, z), cross(z, x), cross(x, y)}};
  const double volume = dot(x, cofactors[0]), size = std::max({length(x), length(y), length(z)});
  Mat3d back = transposed(cofactors);
  if (std::abs(volume) > 1e-14 * size * size * size) {
    for (Vec3d& row : back.row) row = row * (1 / volume);
    return back;
  }
  back = transposed(placement.rotationD);
  for (Vec3d& row : back.row)
    if (const double size2 = dot(row, row); size2 > 0) row = row * (1 / size2);
  return back;
}
