// A Kelvor of its own with planes, a view and a context, without display lists and windows.
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "displaylist/element.h"
#include "draw/draw_context.h"
#include "kelvor/rdkelvor.h"
#include "resources/light.h"
#include "resources/material.h"
#include "tests/support/picture.h"

// A back end whose draws are on the planes as soon as they are over. All cores paint even the smallest.
class PaintedKelvor {
 public:
  PaintedKelvor() { kelvor_->shareFrom(0); }
  struct Call {
    RDKelvor& kelvor;
    ~Call() { kelvor.settle(); }
    RDKelvor* operator->() const { return &kelvor; }
  };
  Call operator->() const { return {*kelvor_}; }
  RDKelvor& operator*() const { return *kelvor_; }

 private:
  std::unique_ptr<RDKelvor> kelvor_ = RDKelvor::create();
};

// Faces are under this texture from now on.
inline void useTexture(PassState& glib, TextureRecord* texture, bool blends, const TextureSampling& sampling = {}) {
  glib.look().setTexture(texture), glib.look().sampling = sampling;
  if (texture) glib.look().blends = texture->alphaMode || blends;
}
// They have this material, when there are lights.
inline void lightUp(PassState& glib, const RenderMaterial* material, LightRecord* lights) {
  glib.applyLights(lights);
  glib.look().light = material && lights ? Look::Light::Full : Look::Light::None;
  if (material) glib.look().material = *material;
}

struct Painter {
  static constexpr float empty = -257;

  int width, height;
  std::vector<uint32_t> word;
  std::vector<float> colour, alpha, depth;
  std::vector<uint8_t> stencil;
  RDRenderState state;
  RDDrawContext context;
  ElementRecord element;
  PaintedKelvor kelvor;

  // A parallel view in which x and y are pixels, y down, and z from -1 to 0 is seen.
  explicit Painter(int w = 64, int h = 48, uint32_t paper = 0xFFFFFFFF)
      : width(w),
        height(h),
        word(size_t(w) * h, paper),
        colour(3 * word.size()),
        alpha(word.size()),
        depth(word.size(), empty),
        stencil(word.size()) {
    context.renderState = &state;
    context.element = &element;
    state.drawContext = &context;
    for (int i = 0; i < 3; ++i) context.placement.rotation[i][i] = 1;
    parallel(0, float(h), float(w), 0, 0, 1);
    useWords();
    begin();
  }

  // The view box: its left, bottom, right and top side, and the distances of the near and far plane.
  void parallel(float left, float bottom, float right, float top, float near, float far) {
    define(false, left, bottom, right, top, near, far, 1);
    float(&m)[4][4] = state.projection;
    m[0][0] = 2 / (right - left), m[3][0] = -(right + left) / (right - left);
    m[1][1] = 2 / (top - bottom), m[3][1] = -(top + bottom) / (top - bottom);
    m[2][2] = 1 / (far - near), m[3][2] = -near / (far - near);
    m[3][3] = 1;
  }
  // The eye at the origin looks along -z; at distance 1 it sees from -x to x and from -y to y.
  void perspective(float x, float y, float near, float far) {
    define(true, -x, -y, x, y, near, far, 1);
    float(&m)[4][4] = state.projection;
    m[0][0] = 1 / x, m[1][1] = 1 / y;
    m[2][2] = 1, m[3][2] = -near, m[2][3] = 1;
  }
  void useWords() {
    kelvor->setRasterTarget({width, height, depth.data(), stencil.data(), word.data(), nullptr, nullptr});
  }
  void useFloats(bool withAlpha = true) {
    kelvor->setRasterTarget(
        {width, height, depth.data(), stencil.data(), nullptr, colour.data(), withAlpha ? alpha.data() : nullptr});
  }
  void begin() {
    kelvor->beginFrame(&context);
    kelvor->setViewport(0, 0, width, height);
  }
  void clear(uint32_t paper = 0xFFFFFFFF) {
    std::fill(word.begin(), word.end(), paper);
    std::fill(depth.begin(), depth.end(), empty);
    std::fill(colour.begin(), colour.end(), 0.0f), std::fill(alpha.begin(), alpha.end(), 0.0f);
    std::fill(stencil.begin(), stencil.end(), uint8_t(0));
  }
  void setColor(float r, float g, float b, float a = 1) {
    const float rgba[] = {r, g, b, a};
    std::copy_n(rgba, 4, kelvor->look().colour);
  }

  uint32_t at(int x, int y) const { return word[size_t(y) * width + x]; }
  float depthAt(int x, int y) const { return depth[size_t(y) * width + x]; }
  size_t painted() const {
    return size_t(std::count_if(depth.begin(), depth.end(), [](float d) { return d != empty; }));
  }
  Picture picture() const { return {width, height, word}; }

 private:
  void define(bool isPerspective, float left, float bottom, float right, float top, float near, float far, float d) {
    std::fill_n(state.projection[0], 16, 0.0f);
    state.def.perspective = isPerspective;
    state.def.xMin = left, state.def.yMin = bottom, state.def.xMax = right, state.def.yMax = top;
    state.def.near = near, state.def.far = far, state.def.distance = d;
    state.pixelsPerUnit[0] = float(width) / std::abs(right - left);
    state.pixelsPerUnit[1] = float(height) / std::abs(top - bottom);
  }
};
