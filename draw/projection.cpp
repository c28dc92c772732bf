// The projection that back ends draw a view with. Points are row vectors: the translation stands in the last row.

#include <algorithm>

#include "draw/draw_context.h"
#include "draw/projection.h"
#include "draw/rdglib.h"

namespace {

using Matrix = float[4][4];

struct Box {
  float left, right, bottom, top;
};

void parallel(const Box& box, float near, float far, Matrix& p) {
  p[0][0] = 2 / (box.right - box.left);
  p[1][1] = 2 / (box.top - box.bottom);
  p[2][2] = 1 / (far - near);
  p[3][0] = (box.right + box.left) / (box.left - box.right);
  p[3][1] = (box.top + box.bottom) / (box.bottom - box.top);
  p[3][2] = near / (near - far);
  p[3][3] = 1;
}

// `near` is also the distance at which the box is measured.
void perspective(const Box& box, float near, float far, Matrix& p) {
  p[0][0] = 2 * near / (box.right - box.left);
  p[1][1] = 2 * near / (box.top - box.bottom);
  p[2][0] = (box.right + box.left) / (box.left - box.right);
  p[2][1] = (box.top + box.bottom) / (box.bottom - box.top);
  p[2][2] = far / (far - near);
  p[2][3] = 1;
  p[3][2] = far * near / (near - far);
}

// Narrows a projection to a part of the viewport.
void applySubRect(const RDRenderState& state, Matrix& p) {
  if (!state.subRectOn) return;
  for (auto& row : p) {
    float product[4] = {};
    for (int j = 0; j < 4; ++j)
      for (int k = 0; k < 4; ++k) product[j] += row[k] * state.subRect[k][j];
    std::copy_n(product, 4, row);
  }
}

// Without the part of the viewport that lies left of the window or above it.
Box seenBox(const RDRenderState& state) {
  const ViewDefinition& def = state.def;
  Box box{def.xMin, def.xMax, def.yMin, def.yMax};
  if (state.subRectOn) return box;
  if (state.viewport.x < 0) box.left -= float(state.viewport.x) / state.pixelsPerUnit[0];
  if (state.viewport.y < 0) box.top += float(state.viewport.y) / state.pixelsPerUnit[1];
  return box;
}

// Where a pixel of a turned view is seen, from its middle, to the right and up. A bit inside, or what ends between two
// pixels would get the other one.
constexpr Vec2f seenOfTurned{-0.5f + 1.0f / 128, 0.5f - 1.0f / 128};

}  // namespace

Vec2f asideOfTurned(const RDRenderState& state) {
  constexpr Vec2f corner{-0.5f, 0.5f};
  return state.plotRotated ? corner - turned(state.plotMatrix, seenOfTurned) : Vec2f();
}

// A coarser picture is seen as near to the middle as its page.
Vec2f intoPixel(const RDRenderState& state) {
  const float size = state.pixelsPerTexel;
  if (!state.plotRotated) return {0.5f * size, 0.5f * size};
  const Vec2f seen = turned(state.plotMatrix, seenOfTurned) * size;
  return {-seen.x, seen.y};
}

void updateProjection(RDRenderState& state) {
  const ViewDefinition& def = state.def;
  const Box box = seenBox(state);
  Matrix p = {};
  if (def.perspective) {
    const float scale = def.near / def.distance;
    perspective({box.left * scale, box.right * scale, box.bottom * scale, box.top * scale}, def.near, def.far, p);
  } else {
    parallel(box, def.near, def.far, p);
  }
  if (state.plotRotated) {
    const float* const m = state.plotMatrix;
    const float aspect =
        (box.right - box.left) * state.pixelsPerUnit[0] / ((box.top - box.bottom) * state.pixelsPerUnit[1]);
    for (auto& row : p) {
      const float x = row[0], y = row[1];
      row[1] = m[3] * y + m[1] * aspect * x;
      row[0] = m[2] / aspect * y + m[0] * x;
    }
    const Vec2f aside = asideOfTurned(state);
    const float right = 2 * aside.x / float(state.viewport.w), up = 2 * aside.y / float(state.viewport.h);
    for (auto& row : p) row[0] += right * row[3], row[1] += up * row[3];
  }
  applySubRect(state, p);
  std::copy_n(&p[0][0], 16, &state.projection[0][0]);
}

void drawOverItself(RDRenderState& state) {
  const ViewDefinition& def = state.def;
  if (state.view2d) return;  // flat elements have the same depths everywhere
  constexpr float steps = 0x1p-21f;
  const float part = 1 / (256 * state.pixelsPerUnit[0]);  // of a pixel, in units: as finely devices place corners
  if (def.perspective)
    state.projection[3][2] *= 1 + part / def.distance + steps;
  else
    state.projection[3][2] -= part / (def.far - def.near) + steps;
}

void updatePixelProjection(RDRenderState& state) {
  const ViewDefinition& def = state.def;
  Matrix p = {};
  parallel(seenBox(state), def.near, def.far, p);
  applySubRect(state, p);
  if (state.drawContext && state.drawContext->glib) state.drawContext->glib->setMatrix(&p[0][0]);
}
