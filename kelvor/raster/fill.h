// Bands to pixels, and the tables of routines that do it.
#pragma once

#include <array>

#include "kelvor/raster/coverage.h"
#include "kelvor/raster/pixel.h"
#include "kelvor/raster/plane.h"
#include "kelvor/raster/shape.h"

namespace kelvor {

// Whether two ends are so unlike that lit colours which run evenly on the screen between them lie half a level or more
// beside those that run so in space. Others do without the division.
template <Features F>
bool isLitInSpace(const Corner& a, const Corner& b) {
  if (F.colour != Colour::Vertex || F.texel != Texel::None || F.target == Target::Float) return true;
  const float depth = 255 * std::abs(a.z - b.z), limit = 2 * std::min(a.z, b.z);
  const auto isUnlike = [&](int i) { return std::abs(a.diffuse[i] - b.diffuse[i]) * depth > limit; };
  return isUnlike(0) || isUnlike(1) || isUnlike(2);
}
// What F needs between two corners, for a corner or for a fragment.
template <Features F>
void mixTexture(const Corner& a, const Corner& b, const Place& p, float* texture) {
  if constexpr (F.texel != Texel::None)
    for (int i = 0; i < 3; ++i) texture[i] = between(a.texture[i], b.texture[i], p.inSpace);
}
template <Features F, class Out>
void mixColours(const Corner& a, const Corner& b, float t, Out& out) {
  if constexpr (F.colour == Colour::Vertex) {
    for (int i = 0; i < 3; ++i) {
      out.diffuse[i] = between(a.diffuse[i], b.diffuse[i], t);
      if constexpr (F.texel == Texel::Image) out.specular[i] = between(a.specular[i], b.specular[i], t);
    }
  }
}
template <Features F>
Corner mix(const Corner& a, const Corner& b, const Place& p) {
  Corner c{};
  c.x = between(a.x, b.x, p.t), c.z = p.z;
  mixTexture<F>(a, b, p, c.texture), mixColours<F>(a, b, isLitInSpace<F>(a, b) ? p.inSpace : p.t, c);
  return c;
}
template <Features F>
Fragment fragment(const KelvorDrawState& s, const Footprint& f, const Corner& l, const Corner& r, const Place& p,
                  bool litInSpace, int x, int y) {
  Fragment out;
  mixColours<F>(l, r, litInSpace ? p.inSpace : p.t, out);
  float texture[3] = {};
  mixTexture<F>(l, r, p, texture);
  if constexpr (F.texel == Texel::Image) out.texel = sampleTexture(s, f, texture, x, y, p.z);
  if constexpr (weighs(F.texel)) out.texel[3] = coverage(s, texture[0], texture[1]);
  return out;
}

// Fetches pixels ahead of their row: small faces wait for memory longer than they compute.
template <Features F>
void expect(const Row& row, int from, int to) {
  constexpr int line = 16;  // pixels that arrive together
  for (int i = from; i < to; i += line) {
    __builtin_prefetch(row.depth + i, 1);
    if constexpr (F.target == Target::Word) __builtin_prefetch(row.word + i, 1);
  }
}

// Where a side between two corners passes a row, at a point of it.
template <class Plane>
int columnOf(const Plane& plane, const Corner&, const Corner&, int, const Corner& at) {
  return plane.column(at);
}
inline int columnOf(const Clipped& plane, const Corner& from, const Corner& to, int row, const Corner& at) {
  Corner ends[2];
  if (!plane.isOnScreen(from, to, ends)) return plane.column(at);
  const Screen screen{plane.s};
  Corner c;
  c.x = between(ends[0].x, ends[1].x, screen.down(ends[0], ends[1], row, Screen::factor(ends[0], ends[1])).t);
  return screen.column(c);
}

// What a face covers of a row: the columns from .. to - 1 between two ends.
struct Span {
  Corner left, right;
  int from, to;
};
// Goes down the two sides of a band.
template <Features F, class Plane>
class Sides {
 public:
  Sides(const Plane& plane, const Shape& f, const Band& band)
      : plane_(plane), left_(f, band.left), right_(f, band.right) {}
  Span operator()(const KelvorDrawState& s, int y, const Row& row) const {
    Span span{left_.at(plane_, y), right_.at(plane_, y), 0, 0};
    span.from = columnOf(plane_, left_.from, left_.to, y, span.left);
    span.to = columnOf(plane_, right_.from, right_.to, y, span.right);
    if (y + 1 < s.clip.bottom) expect<F>(row, span.from + s.target.width, span.to + s.target.width);
    return span;
  }

 private:
  struct Side {
    const Corner &from, &to;
    const float factor;
    Side(const Shape& f, const Edge& e) : from(f.corner[e.from]), to(f.corner[e.to]), factor(Plane::factor(from, to)) {}
    // x, z and what F needs
    Corner at(const Plane& plane, int y) const { return mix<F>(from, to, plane.down(from, to, y, factor)); }
  };
  const Plane& plane_;
  Side left_, right_;
};

template <Features F, class Plane>
void fill(const KelvorDrawState& s, const Shape& f) {
  const PixelStage<F> stage{s};
  const Plane plane{s};
  for (int i = 0; i < f.bands; ++i) {
    const Sides<F, Plane> sides(plane, f, f.band[i]);
    for (int y = std::max(f.band[i].top, s.clip.top), last = std::min(f.band[i].end, s.clip.bottom); y < last; ++y) {
      const Row row(s.target, y);
      const Span columns = sides(s, y, row);
      const Corner &l = columns.left, &r = columns.right;
      const bool litInSpace = isLitInSpace<F>(l, r);
      for (int x = columns.from; x < columns.to; ++x) {
        const Place p = plane.across(l, r, x);
        stage(row, x, p.z, 1, [&] { return fragment<F>(s, f.footprint, l, r, p, litInSpace, x, y); });
      }
    }
  }
}
inline void leave(const KelvorDrawState&, const Shape&) {}
template <class Plane, const auto& exist>
constexpr Routines<Fill> fills() {
  return routines<exist, Fill(leave)>([]<Features F>() { return &fill<F, Plane>; });
}

// Every feature set that a face can ask for.
constexpr auto onlyFaces = given([](uint32_t w, auto add) {
  for (const Texel t : {Texel::None, Texel::Image}) add(faceFeatures(w, t, false)), add(faceFeatures(w, t, true));
});
// Wide lines are painted on the screen plane in all views.
constexpr auto facesAndWideLines = given([](uint32_t w, auto add) {
  for (const Texel t : {Texel::None, Texel::Image})
    for (const bool multiply : {false, true}) {
      add(faceFeatures(w, t, multiply));
      for (const bool colours : {false, true})
        add(wideLineFeatures(w | Ask::PatternCutout, t, true, colours, multiply));
    }
});
extern const Routines<Fill> screenFaces, perspectiveFaces, clippedFaces;

}  // namespace kelvor
