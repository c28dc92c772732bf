// Smoothed lines in one colour, both pixels of a column at once.
#include <algorithm>
#include <cmath>
#include <utility>

#include "kelvor/raster/lanes.h"
#include "kelvor/raster/line_plan.h"
#include "kelvor/raster/pixel.h"

namespace kelvor::lanes {
namespace {

KELVOR_VECTORS

// The same four values for both pixels, in the order of a word's bytes.
Floats twice(const Rgba& c) { return Floats{c.b, c.g, c.r, c.a, c.b, c.g, c.r, c.a}; }

constexpr uint32_t solid = 0xFF000000;  // at least, where something else than lines may be

// Paints two neighbours across a line: `f` of its weight goes to the second. `waits`: depths may come later.
template <Features F, bool waits>
struct Pair {
  const KelvorDrawState& s;
  const Row plane{s.target, 0};
  const Floats mul = twice(s.destFactors), add = twice(s.sourceTerms);
  const uint32_t keep = F.blend && s.multiplyPass ? 0xFF000000 : 0;  // of the old word

  void operator()(int first, int across, bool firstIsIn, bool secondIsIn, float z, float f) const {
    const float tested = z + s.depthTestOffset;
    if (!(z <= 1 && z >= s.farthest)) return;
    const int second = first + across;
    const bool isNearest = firstIsIn && tested >= plane.depth[first];
    const bool nextIsNearest = secondIsIn && tested >= plane.depth[second];
    const bool seen = isNearest || (firstIsIn && isThinlyCovered(plane.word[first]));
    const bool nextSeen = nextIsNearest || (secondIsIn && isThinlyCovered(plane.word[second]));
    if (!seen && !nextSeen) return;
    const uint32_t a = seen ? plane.word[first] : 0, b = nextSeen ? plane.word[second] : 0;
    const Floats old = _mm256_cvtepi32_ps(_mm256_cvtepu8_epi32(_mm_set_epi32(0, 0, int(b), int(a))));
    const float one = s.ramp[int((1 - f) * 255)], other = s.ramp[int(f * 255)];
    const Floats weight{one, one, one, one, other, other, other, other};
    Floats c = F.blend ? old * mul + add : add;
    c = c * weight + (1 - weight) * old;
    Ints n = whole(c);
    if (_mm256_movemask_ps(Floats(n > 255)) & 0x77) {
      const auto shrink = [&n](int i) {
        const int most = std::max({n[i], n[i + 1], n[i + 2], 255});
        for (int k = i; k < i + 3; ++k) n[k] = int(uint32_t(n[k]) * 255 / uint32_t(most));
      };
      shrink(0), shrink(4);
    }
    const __m256i shorts = _mm256_packs_epi32(__m256i(n), __m256i(n)), bytes = _mm256_packus_epi16(shorts, shorts);
    const auto store = [&](int at, uint32_t word, uint32_t before) {
      plane.word[at] = (word & ~keep) | (before & keep);
    };
    if (seen) store(first, uint32_t(_mm256_extract_epi32(bytes, 0)), a);
    if (nextSeen) store(second, uint32_t(_mm256_extract_epi32(bytes, 4)), b);
    if constexpr (F.depthWrite) {  // a branch on which one it is would often be foretold wrongly
      const int isSecond = f > 0.5f;
      if ((isNearest & ~isSecond) | (nextIsNearest & isSecond)) {
        float& depth = plane.depth[first + (across & -isSecond)];
        if (waits && (a | b) >= solid)
          s.later->leave(depth, z + s.depthOffset, isSecond ? other : one);
        else
          depth = z + s.depthOffset;
      }
    }
  }
};

template <Features F, bool waits>
void paintPairs(const KelvorDrawState& s, const Steps& w) {
  const Pair<F, waits> paint{s};
  for (Pairs p(w); p.next(s);)
    paint(p.at + p.cell * w.across, w.across, p.cell >= w.low, p.cell + 1 < w.high, p.z, p.f);
}

template <Features F>
[[gnu::flatten]] void pairs(const KelvorDrawState& s, const Corner&, const Corner&, const Steps& w) {
  const bool waits = F.depthWrite && s.later && s.later->hasRoom(w.end - w.begin);
  waits ? paintPairs<F, F.depthWrite>(s, w) : paintPairs<F, false>(s, w);
}

template <Features F, bool waits>
void paintStrip(const KelvorDrawState& given, std::span<const Vec3f> places, LineJoint joint) {
  const KelvorDrawState s = given;  // pixels cannot change a copy
  const Pair<F, waits> paint{s};
  const LinePattern noPattern;
  bool startIsInside = !places.empty() && s.clip.surrounds(places[0]);
  // Short segments wait for memory longer than they compute: pixels are fetched some places ahead.
  constexpr size_t ahead = 12;
  const auto expect = [&](size_t i) {
    if (i >= places.size() || !s.clip.surrounds(places[i])) return;
    const int at = int(places[i].y) * s.target.width + int(places[i].x);
    __builtin_prefetch(paint.plane.depth + at), __builtin_prefetch(paint.plane.word + at);
  };
  for (size_t i = 0; i < ahead; ++i) expect(i);
  for (size_t i = 1; i < places.size(); ++i) {
    expect(i + ahead - 1);
    const Vec3f &from = places[i - 1], &to = places[i];
    const bool endIsInside = s.clip.surrounds(to), isInside = std::exchange(startIsInside, endIsInside) && endIsInside;
    const LineJoint::Share share = joint.pass({from.x, from.y}, {to.x, to.y}, true);
    if (share.empty()) continue;
    constexpr float dot = 0x1p-16f;
    if (isInside && !share.begins && std::abs(to.x - from.x) + std::abs(to.y - from.y) > dot) {
      const SmoothSegment w = laidInside(from, to, s, share);
      if (waits && !s.later->hasRoom(w.end - w.begin)) return;
      for (int k = w.begin, at = w.at + w.begin * w.along; k < w.end; ++k, at += w.along) {
        const float m = k * w.dm + w.m;
        const int cell = int(m);
        paint(at + cell * w.across, w.across, true, true, k * w.dz + w.z, m - cell);
      }
      continue;
    }
    // A line may cover the row beside its own.
    if (std::max(from.y, to.y) < float(s.clip.top - 2) || std::min(from.y, to.y) > float(s.clip.bottom + 2)) continue;
    const Steps w = laid<true>(from, to, s, true, share, noPattern);
    if (!w.smooth) {  // a single pixel
      constexpr Features sharp{F.target, F.stencil, F.texel, F.colour, F.blend, F.depthWrite, false};
      if (w.begin < w.end) steppedLines[number(sharp)](given, {}, {}, w);
      continue;
    }
    if (waits && !s.later->hasRoom(w.end - w.begin)) return;
    for (int k = w.begin, at = w.at; k < w.end; ++k, at += w.along) {
      const float m = k * w.dm + w.m;
      if (!(m >= w.low - 1 && m < w.high)) continue;
      const int cell = int(m) - (m < int(m));  // floor
      paint(at + cell * w.across, w.across, cell >= w.low, cell + 1 < w.high, k * w.dz + w.z, m - cell);
    }
  }
}

template <Features F>
[[gnu::flatten]] void strip(const KelvorDrawState& s, std::span<const Vec3f> places, LineJoint joint) {
  const bool waits = F.depthWrite && s.later;
  waits ? paintStrip<F, F.depthWrite>(s, places, joint) : paintStrip<F, false>(s, places, joint);
}

KELVOR_VECTORS_END

constexpr auto inOneColour = [] {
  std::array<bool, kinds> all{};
  for (const bool blend : {false, true})
    for (const bool depthWrite : {false, true})
      all[number({.target = Target::Word, .blend = blend, .depthWrite = depthWrite, .soft = true})] = true;
  return all;
}();

}  // namespace

constinit const Routines<DrawLine> smoothedLines =
    routines<inOneColour, DrawLine(nullptr)>([]<Features F>() { return &pairs<F>; });
constinit const Routines<DrawStrip> smoothedStrips =
    routines<inOneColour, DrawStrip(nullptr)>([]<Features F>() { return &strip<F>; });

}  // namespace kelvor::lanes
