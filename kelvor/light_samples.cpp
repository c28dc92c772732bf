// Lit colours of random points in the view volume: how bright a scene will be.
#include <algorithm>

#include "kelvor/rdkelvor.h"

void RDKelvor::prepareViewVolumeLighting() {
  lightSamples_ = {};
  if (!context_) return;
  seen_.read(*context_);
  const kelvor::KelvorView& view = seen_.view;
  // Around the far end of the view volume, then around the near one.
  for (int k = 0; k < 8; ++k) {
    const float z = view.view2d ? 0 : k < 4 ? -view.far : -view.near;
    const float widening = view.perspective ? -z / view.distance : 1;
    lightSamples_.corners[k] = {((k + 1) & 2 ? view.right : view.left) * widening,
                                (k & 2 ? view.top : view.bottom) * widening, z};
  }
  kelvor::KelvorLighting lighting = kelvor::readLighting(*context_, {});
  kelvor::KelvorMaterial& m = lighting.material = {};
  m.power = 16, m.diffuseFactor = 0.6f, m.specularFactor = 0.3f, m.ambientFactor = 0.2f;
  std::fill_n(m.diffuse, 4, 0.6f), std::fill_n(m.specular, 3, 0.3f), std::fill_n(m.ambient, 3, 0.2f);
  lighting_.sortAll();
  lighting_.setMaterial(lighting);
}

void RDKelvor::sampleLitColours(size_t count, float* out) {
  // The same points each time.
  const auto random = [this] {
    auto& engine = lightSamples_.random;
    return float(engine() - engine.min()) / float(engine.max() - engine.min());
  };
  for (; count > 0; --count, out += 3) {
    const float a = random(), b = random(), c = random();
    const float along[] = {(1 - a) * (1 - b), a * (1 - b), a * b, (1 - a) * b};
    Vec3f p;
    for (int k = 0; k < 8; ++k) p += lightSamples_.corners[k] * (along[k % 4] * (k < 4 ? 1 - c : c));
    Vec3f n{random() - 0.5f, 0, 0};
    n.y = random() - 0.5f, n.z = random() - 0.5f;
    n = normalized(n);
    if (seen_.view.perspective ? dot(n, p) > 0 : n.z < 0) n = -n;  // it turns towards the eye
    kelvor::LitColour lit;
    lighting_.light({.positions = &p, .normals = &n, .localViewer = seen_.view.perspective}, 1, &lit);
    for (int i = 0; i < 3; ++i) out[i] = lit.diffuse[i] + lit.specular[i];
  }
}
