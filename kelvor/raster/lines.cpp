// Routines for thin lines.
#include "kelvor/raster/line_plan.h"

namespace kelvor {
namespace {

template <bool soft>
constexpr auto lines = given([](uint32_t w, auto add) {
  add(lineFeatures(w, false, soft)), add(lineFeatures(w, true, soft));
});

void nothing(const KelvorDrawState&, const Corner&, const Corner&, const Steps&) {}

// Opaque pixels look the same when they are painted twice, so the segments need not know of each other.
template <Features F>
void sharpStrip(const KelvorDrawState& given, std::span<const Vec3f> places, LineJoint joint) {
  const KelvorDrawState s = given;  // pixels cannot change a copy
  const PixelStage<F> stage{s};
  const Row plane(s.target, 0);
  for (size_t i = 1; i < places.size(); ++i) {
    const Vec3f &from = places[i - 1], &to = places[i];
    if (!F.blend && s.clip.surrounds(from) && s.clip.surrounds(to) && from.z == to.z) {
      const LevelSegment w = laidInside(from, to, s);
      const int width = s.target.width, along = w.along * (w.flat ? 1 : width),
                across = w.across * (w.flat ? width : 1);
      int at = w.flat ? w.row * width + w.first : w.first * width + w.row, error = w.error;
      for (int left = w.count; left > 0; --left, at += along) {
        stage(plane, at, from.z, 1, [] { return Fragment{}; });
        const bool moves = (error += w.slope) >= w.full;
        error -= moves ? w.full : 0, at += moves ? across : 0;
      }
      continue;
    }
    Corner a{from.x, from.y, from.z, {}, {}, {}}, b{to.x, to.y, to.z, {}, {}, {}};
    const LineJoint::Share share = F.blend ? joint.pass({a.x, a.y}, {b.x, b.y}, false) : LineJoint::alone;
    if (const Steps w = laid<false>(a, b, given, true, share, {}); w.begin < w.end) stepped<F>(s, a, b, w);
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
