#include "d3d/view.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace d3d {

View Projector::view() const {
  const float* const m = matrix;
  View v{{m[0], m[1], 0, 0, m[4], m[5], 0, 0, -m[8], -m[9], 0, 0, m[12], m[13], 0, 0},
         {float(viewport.x), float(viewport.y), float(viewport.width), float(viewport.height)}};
  float(&p)[16] = v.projection;
  const float end = std::max(1 - range[1], farthest), used = range[1] - range[0];
  if (perspective)
    p[11] = -1, p[10] = -(end + used * m[14] / far), p[14] = -used * m[14];
  else
    p[15] = 1, p[10] = used * m[10], p[14] = end + used * (1 - m[14]);
  // The middles of pixels are whole numbers there, and a face has those on its left and upper sides.
  constexpr float right = 1 - 2.0f / 256;
  for (size_t column = 0; column < 16; column += 4) {
    p[column] += right / v.viewport[2] * p[column + 3];
    p[column + 1] -= right / v.viewport[3] * p[column + 3];
  }
  return v;
}

Entry inverseOf(const Projector& projector) {
  Projector whole = projector;
  if (!(whole.range[1] > whole.range[0])) whole.range[0] = 0, whole.range[1] = 1;
  const View view = whole.view();
  double a[4][8] = {};  // Gauss and Jordan
  for (int r = 0; r < 4; ++r) {
    for (int c = 0; c < 4; ++c) a[r][c] = double(view.projection[4 * c + r]);
    a[r][4 + r] = 1;
  }
  for (int c = 0; c < 4; ++c) {
    int best = c;
    for (int r = c + 1; r < 4; ++r)
      if (std::fabs(a[r][c]) > std::fabs(a[best][c])) best = r;
    std::swap(a[c], a[best]);
    if (a[c][c] == 0) return {};
    const double by = 1 / a[c][c];
    for (double& v : a[c]) v *= by;
    for (int r = 0; r < 4; ++r)
      if (const double k = a[r][c]; r != c && k != 0)
        for (int i = 0; i < 8; ++i) a[r][i] -= k * a[c][i];
  }
  Entry inverse;
  for (size_t c = 0; c < 4; ++c)
    for (size_t r = 0; r < 4; ++r) inverse.value[4 * c + r] = float(a[r][4 + c]);
  return inverse;
}

}  // namespace d3d
