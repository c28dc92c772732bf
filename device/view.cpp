#include "device/view.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "draw/rdglib.h"

namespace device {

// Where the depths of a layer begin, and how many it has. 0 is where nothing was drawn.
static std::array<float, 2> partOf(int layer) {
  constexpr float behind = 0x1p-30f, scene = 0.25f, one = 0x1p-9f;
  if (!layer) return {behind, scene - behind};
  if (layer > 0) return {scene + one * float(layer), one};
  return {behind * (scene + one * float(RDGlib::mostLayers + layer)), behind * one};
}

View Projector::view() const {
  const float* const m = matrix;
  const auto [begin, used] = partOf(layer);
  View v{{m[0], m[1], 0, 0, m[4], m[5], 0, 0, -m[8], -m[9], 0, 0, m[12], m[13], 0, 0},
         {float(viewport.x), float(viewport.y), float(viewport.width), float(viewport.height)},
         {0, 0, begin, used},
         mirrored};
  float(&p)[16] = v.projection;
  if (perspective)
    p[11] = -1, p[10] = -m[14] / far, p[14] = -m[14];
  else
    p[15] = 1, p[10] = m[10], p[14] = 1 - m[14], v.depth[0] = m[10], v.depth[1] = m[14];
  if (whole != viewport) {
    const gpu::Area &w = whole, &part = viewport;
    const double across = double(w.width) / part.width, up = double(w.height) / part.height;
    const double right = (2.0 * w.x + w.width - 2.0 * part.x - part.width) / part.width;
    const double top = (2.0 * part.y + part.height - 2.0 * w.y - w.height) / part.height;
    for (size_t c = 0; c < 16; c += 4) {
      p[c] = float(across * double(p[c]) + right * double(p[c + 3]));
      p[c + 1] = float(up * double(p[c + 1]) + top * double(p[c + 3]));
    }
  }
  // The middles of pixels are whole numbers there. Devices, too, give a face those on its left and upper sides.
  for (size_t column = 0; column < 16; column += 4) {
    p[column] += 1 / v.viewport[2] * p[column + 3];
    p[column + 1] -= 1 / v.viewport[3] * p[column + 3];
  }
  return v;
}

gpu::Area pixelsOf(const View& view, const Vec3f& low, const Vec3f& high) {
  const float(&m)[16] = view.projection, (&at)[4] = view.viewport;
  float from[2] = {1, 1}, to[2] = {-1, -1};
  for (int i = 0; i < 8; ++i) {
    const Vec3f p{i & 1 ? low.x : high.x, i & 2 ? low.y : high.y, i & 4 ? low.z : high.z};
    const float w = m[3] * p.x + m[7] * p.y + m[11] * p.z + m[15];
    for (size_t k = 0; k < 2; ++k) {
      const float v = (m[k] * p.x + m[4 + k] * p.y + m[8 + k] * p.z + m[12 + k]) / w;
      const bool beside = !(w > 0) || !std::isfinite(v);
      from[k] = beside ? -1 : std::clamp(v, -1.0f, from[k]), to[k] = beside ? 1 : std::clamp(v, to[k], 1.0f);
    }
  }
  // From the middles of pixels to whole ones, with one more on each side.
  const int32_t left = int32_t(at[0] + (from[0] + 1) / 2 * at[2]) - 1,
                top = int32_t(at[1] + (1 - to[1]) / 2 * at[3]) - 1;
  const int32_t right = int32_t(at[0] + (to[0] + 1) / 2 * at[2]) + 2,
                bottom = int32_t(at[1] + (1 - from[1]) / 2 * at[3]) + 2;
  return {left, top, right - left, bottom - top};
}

std::vector<Vec2f> onScreen(const View& view, std::span<const Vec3f> points) {
  const float(&m)[16] = view.projection, (&at)[4] = view.viewport;
  std::vector<Vec2f> places;
  for (const Vec3f& p : points) {
    const auto along = [&](size_t k) { return m[k] * p.x + m[4 + k] * p.y + m[8 + k] * p.z + m[12 + k]; };
    const float w = view.isParallel() ? 1 : along(3), x = along(0) / w, y = along(1) / w;
    places.push_back(w > 0 ? Vec2f{at[0] + (x + 1) / 2 * at[2] - 0.5f, at[1] + (1 - y) / 2 * at[3] - 0.5f}
                           : Vec2f{INFINITY, INFINITY});
  }
  return places;
}

Entry inverseOf(const Projector& projector) {
  const View view = projector.view();
  double a[4][8] = {};  // Gauss and Jordan
  for (int r = 0; r < 4; ++r) {
    for (int c = 0; c < 4; ++c) a[r][c] = double(view.projection[4 * c + r]);
    a[r][4 + r] = 1;
  }
  for (int c = 0; c < 4; ++c) a[2][c] = double(view.depth[3]) * a[2][c] + double(view.depth[2]) * a[3][c];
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

}  // namespace device
