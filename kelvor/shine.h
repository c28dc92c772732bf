// The colours of vertices under the lights, as many at once as there are lanes. Each takes the operations that it takes
// alone, so the bits are the same.
#pragma once

#include <algorithm>
#include <cstring>

#include "kelvor/lighting.h"
#include "kelvor/raster/lanes.h"

namespace kelvor::kelvor_lanes {

KELVOR_VECTORS

struct Vector {
  Floats x, y, z;
};
inline Floats dot(const Vector& a, const Vector& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
inline Vector vector(const Vec3f& v) { return {all(v.x), all(v.y), all(v.z)}; }
// n * k + v
inline Vector along(const Vector& n, const Floats& k, const Vector& v) {
  return {n.x * k + v.x, n.y * k + v.y, n.z * k + v.z};
}
inline Vector read(const Vec3f* from, [[maybe_unused]] size_t count) {
#if KELVOR_LANES == 1
  return {from->x, from->y, from->z};
#else
  const int last = 3 * int(std::min(count, size_t(lanes)) - 1);
  const Ints at = 3 * indices < last ? 3 * indices : all(last);
  return {gather(&from->x, at), gather(&from->y, at), gather(&from->z, at)};
#endif
}

// Sums whose roots no float has rounded. By reference: processors with eight lanes have no registers for such vectors.
#if KELVOR_LANES == 1
using Doubles = double;
inline void widen(Floats v, Doubles& to) { to = v; }
inline Floats floats(Doubles v) { return float(v); }
inline Floats inverseRoot(Doubles v) { return float(1 / _mm_cvtsd_f64(_mm_sqrt_pd(_mm_set_sd(v)))); }
#else
using Doubles = double __attribute__((vector_size(8 * lanes)));
inline void widen(const Floats& v, Doubles& to) { to = __builtin_convertvector(v, Doubles); }
inline Floats floats(const Doubles& v) { return __builtin_convertvector(v, Floats); }
inline Floats inverseRoot(const Doubles& v) {
#if KELVOR_LANES == 16
  __m512d half[2];
  std::memcpy(half, &v, sizeof v);
  for (__m512d& h : half) h = 1 / _mm512_maskz_sqrt_pd(0xFF, h);
#else
  __m256d half[2];
  std::memcpy(half, &v, sizeof v);
  for (__m256d& h : half) h = 1 / _mm256_sqrt_pd(h);
#endif
  Doubles inverse;
  std::memcpy(&inverse, half, sizeof v);
  return floats(inverse);
}
#endif

// The direction from a place to the origin: `unit` for several.
inline Vector towardsOrigin(const Vector& p) {
  Doubles x, y, z;
  widen(p.x, x), widen(p.y, y), widen(p.z, z);
  const Floats k = (p.x == 0) & (p.y == 0) & (p.z == 0) ? Floats{} : inverseRoot(x * x + y * y + z * z);
  return {-p.x * k, -p.y * k, -p.z * k};
}

inline Floats highlight(const LightTerms& t, const Floats& r) {
  Floats p = t.exponent & 1 ? r : all(1.0f), s = r;
  for (uint32_t bits = t.exponent >> 1; bits; bits >>= 1) {
    s = s * s;
    if (bits & 1) p = p * s;
  }
  s = r;
  for (uint32_t bits = t.fraction; bits; bits >>= 1) {
    s = root(s);
    if (bits & 1) p = p * s;
  }
  return (r > 0) & (r >= t.specularCutoff) ? p : Floats{};
}

inline Floats attenuation(const LightRecord& light, const Floats& d, const Floats& d2) {
  if (light.isAttenuated) return 1 / (d / light.attenuationDistance * 1.5f + 0.5f);
  if (light.isD2Intensity) {
    Doubles square;
    widen(d2, square);
    return floats(double(light.d2Factor) / (square + 1));
  }
  return all(1.0f);
}

struct Colours {
  Floats diffuse[3], specular[3];
};

// The sum of some lights on vertices.
class Sum {
 public:
  Sum(const LightTerms& terms, const Vector& position, const Vector& normal, bool localViewer)
      : terms_(terms), p_(position), n_(normal), viewer_{Floats{}, Floats{}, all(1.0f)}, localViewer_(localViewer) {
    if (localViewer) viewer_ = towardsOrigin(position);
  }
  Colours of(const LightTerms::Lights& lights) {
    sum_ = {};
    for (const LightRecord& light : lights.directional) fromAfar(light, light.viewDirection);
    for (const LightRecord& light : lights.point)
      if (light.hasPlace() || localViewer_)
        fromPlace(light, false);
      else
        fromAfar(light, {0, 0, -1});  // from the eye
    for (const LightRecord& light : lights.spot) fromPlace(light, true);
    return sum_;
  }

 private:
  void add(const LightRecord& light, const Ints& reached, const Floats& diffuse, const Floats& specular) {
    for (int i = 0; i < 3; ++i) {
      Floats &d = sum_.diffuse[i], &s = sum_.specular[i];
      d = reached ? d + light.colour[i] * diffuse : d;
      s = reached ? s + light.colour[i] * specular : s;
    }
  }
  void fromAfar(const LightRecord& light, const Vec3f& direction) {
    const Vector l = vector(direction);
    const Floats d = -dot(l, n_);
    add(light, d > 0, d, highlight(terms_, dot(along(n_, 2 * d, l), viewer_)));
  }
  void fromPlace(const LightRecord& light, bool cone) {
    const Vec3f& from = light.viewPosition;
    const Vector v{from.x - p_.x, from.y - p_.y, from.z - p_.z};
    const Floats across = dot(v, n_), d2 = dot(v, v), d = root(d2), inverse = 1 / d, cosine = inverse * across;
    Floats strength = attenuation(light, d, d2);
    Ints reached = across > 0;
    if (cone) {
      const Floats c = -dot(vector(light.viewDirection), v) * inverse;
      const float outer = light.cosHalfOuter, inner = light.cosHalfInner;
      const Floats t = (c - outer) / (inner - outer);
      reached = reached & (c > outer);
      strength = c < inner ? strength * ((3 - 2 * t) * t * t) : strength;
    }
    const Vector back{-(v.x * inverse), -(v.y * inverse), -(v.z * inverse)};
    add(light, reached, strength * cosine, highlight(terms_, dot(along(n_, 2 * cosine, back), viewer_)) * strength);
  }

  const LightTerms& terms_;
  const Vector p_, n_;
  Vector viewer_;
  const bool localViewer_;
  Colours sum_;
};

inline void useMaterial(const KelvorMaterial& m, const LightTerms::Material& terms, const Vector* colours,
                        Colours& lit) {
  for (int i = 0; i < 3; ++i) {
    lit.specular[i] = lit.specular[i] * m.specular[i];
    if (colours) {
      const Floats& c = i == 0 ? colours->x : i == 1 ? colours->y : colours->z;
      lit.diffuse[i] = c * m.diffuseFactor * lit.diffuse[i] + c * terms.colourArrayAmbient[i] + terms.emission[i];
    } else {
      lit.diffuse[i] = m.diffuse[i] * lit.diffuse[i] + terms.ambient[i];
    }
  }
}

inline Floats sum(const Colours& lit, const Colours& others, int i) {
  return lit.specular[i] + lit.diffuse[i] + (others.specular[i] + others.diffuse[i]);
}
inline void scale(Colours& lit, const Floats& k) {
  for (int i = 0; i < 3; ++i) lit.diffuse[i] = lit.diffuse[i] * k, lit.specular[i] = lit.specular[i] * k;
}
// Brings the colours into the range of the screen. They share it with the light of other passes.
inline void mapTones(const KelvorLighting& view, Colours& lit, Colours others) {
  if (view.mapTones) {
    const Floats r = sum(lit, others, 0), g = sum(lit, others, 1), b = sum(lit, others, 2);
    const Floats luminance = (g * 0.71516f + r * 0.212671f + b * 0.072169f) * view.toneScale;
    const Floats k = (view.whiteTerm * luminance + 1) * view.toneScale / (luminance + 1);
    scale(lit, k), scale(others, k);
  }
  if (view.clampTones) {
    Floats most = sum(lit, others, 0);
    for (int i = 1; i < 3; ++i) {
      const Floats next = sum(lit, others, i);
      most = most < next ? next : most;
    }
    scale(lit, most > 1 ? 1 / most : all(1.0f));
  }
}

inline void write(const Colours& lit, size_t count, LitColour* out) {
  float all[6][lanes];
  std::memcpy(all, &lit, sizeof all);
  for (size_t k = 0; k < count; ++k, ++out)
    for (int i = 0; i < 3; ++i) out->diffuse[i] = all[i][k], out->specular[i] = all[i + 3][k];
}

void shine(const LightTerms& terms, const UnlitVertices& v, size_t count, LitColour* out) {
  for (size_t i = 0; i < count; i += lanes) {
    const size_t n = std::min(count - i, size_t(lanes));
    const Vector position = read(v.positions + i, n);
    Vector normal = v.normals ? read(v.normals + i, n) : vector(v.constantNormal), colours{};
    if (v.normals && v.back) normal = {-normal.x, -normal.y, -normal.z};
    if (v.colours) colours = read(v.colours + i, n);
    const Vector* const own = v.colours ? &colours : nullptr;
    Sum sum(terms, position, normal, v.localViewer);
    Colours lit = sum.of(terms.lights);
    useMaterial(terms.view.material, terms.material, own, lit);
    if (terms.view.mapTones || terms.view.clampTones) {
      Colours others{};
      if (terms.hasOthers) {
        others = sum.of(terms.otherLights);
        useMaterial(terms.view.material, terms.otherMaterial, own, others);
      }
      mapTones(terms.view, lit, others);
    }
    write(lit, n, out + i);
  }
}

KELVOR_VECTORS_END

}  // namespace kelvor::kelvor_lanes
