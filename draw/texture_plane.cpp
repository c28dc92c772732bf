#include "draw/texture_plane.h"

TexturePlaneRecord planeOver(const Vec3f& corner, const Vec3f& sideU, const Vec3f& sideV) {
  const Vec3d u = to<double>(sideU), v = to<double>(sideV);
  const double uu = dot(u, u), vv = dot(v, v), uv = dot(u, v), area2 = uu * vv - uv * uv;
  if (uv != 0 && area2 > 1e-12 * uu * vv)
    return {corner, to<float>((u * vv - v * uv) * (1 / area2)), to<float>((v * uu - u * uv) * (1 / area2))};
  return {corner, to<float>(uu > 0 ? u * (1 / uu) : u), to<float>(vv > 0 ? v * (1 / vv) : v)};
}
