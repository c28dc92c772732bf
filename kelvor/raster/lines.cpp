// Routines for thin lines.
#include <algorithm>
#include <cmath>

#include "kelvor/raster/line.h"

namespace kelvor {
namespace {

template <bool soft>
constexpr auto lines = given([](uint32_t w, auto add) {
  add(lineFeatures(w, false, soft)), add(lineFeatures(w, true, soft));
});

void nothing(const KelvorDrawState&, const Corner&, const Corner&, const Steps&) {}

// `plan` for a sharp segment of one depth that lies well within what is painted: little is left of it. False for
// others.
[[gnu::always_inline]] inline bool laidInside(const Vec3f& from, const Vec3f& to, const KelvorDrawState& s, Steps& w) {
  const auto inside = [&](const Vec3f& p) {
    return p.x > float(s.clip.left + 1) && p.x < float(s.clip.right - 2) && p.y > float(s.clip.top + 1) &&
           p.y < float(s.clip.bottom - 2);
  };
  if (!inside(from) || !inside(to) || from.z != to.z) return false;
  const float scale = float(s.subpixelScale), dx = to.x - from.x, dy = to.y - from.y;
  const float ax = std::abs(dx), ay = std::abs(dy);
  const bool flat = ay - ax <= 0x1p-23f;
  const int lu = int(scale * (flat ? ax : ay)), lv = int(scale * (flat ? ay : ax));
  if (!lu && !lv) return false;
  const float u = flat ? from.x : from.y, v = flat ? from.y : from.x, run = flat ? dx : dy, rise = flat ? dy : dx;
  const auto cellOf = [](float at) { return int(double(at) + 0.5); };  // all are above 0
  const int first = cellOf(u), last = cellOf(flat ? to.x : to.y), width = s.target.width;
  const float m = (float(first) - u) * rise * (1 / run) + v;
  const int row = cellOf(m), turn = rise < 0 ? -1 : 1;
  w.count = w.end = std::abs(last - first) + 1;
  w.at = flat ? row * width + first : first * width + row;
  w.along = (run < 0 ? -1 : 1) * (flat ? 1 : width), w.across = turn * (flat ? width : 1);
  w.z = from.z, w.slope = 2 * lv, w.full = 2 * lu;
  w.error = lu + int(std::clamp((m - float(row)) * float(turn), -0.5f, 0.5f) * float(2 * lu));
  return true;
}

template <Features F>
void sharpStrip(const KelvorDrawState& given, std::span<const Vec3f> places) {
  const KelvorDrawState s = given;  // pixels cannot change a copy
  const PixelStage<F> stage{s};
  const Row plane(s.target, 0);
  for (size_t i = 1; i < places.size(); ++i) {
    const Vec3f &from = places[i - 1], &to = places[i];
    Steps w;
    if (laidInside(from, to, s, w)) {
      for (int left = w.count, at = w.at, error = w.error; left > 0; --left, at += w.along) {
        stage(plane, at, w.z, 1, [] { return Fragment{}; });
        const bool moves = (error += w.slope) >= w.full;
        error -= moves ? w.full : 0, at += moves ? w.across : 0;
      }
      continue;
    }
    Corner a{from.x, from.y, from.z, {}, {}, {}}, b{to.x, to.y, to.z, {}, {}, {}};
    LinePattern solid;
    if (w = plan(a, b, given, true, solid); w.begin < w.end) stepped<F>(s, a, b, w);
  }
}

constexpr auto inOneColour = [] {
  std::array<bool, kinds> all{};
  for (const bool blend : {false, true})
    for (const bool depthWrite : {false, true})
      all[number({.target = Target::Word, .blend = blend, .depthWrite = depthWrite})] = true;
  return all;
}();

}  // namespace

constinit const Routines<DrawLine> steppedLines =
    routines<lines<false>, DrawLine(nothing)>([]<Features F>() { return &stepped<F>; });
constinit const Routines<DrawStrip> sharpStrips =
    routines<inOneColour, DrawStrip(nullptr)>([]<Features F>() { return &sharpStrip<F>; });
constinit const Routines<DrawLine> smoothedLines =
    routines<lines<true>, DrawLine(nothing)>([]<Features F>() { return &pairs<F>; });

}  // namespace kelvor
