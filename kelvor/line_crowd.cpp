#include "kelvor/line_crowd.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <tuple>

#include "kelvor/raster/features.h"
#include "kelvor/raster/line_plan.h"
#include "platform/crew.h"

namespace kelvor {
namespace {

// Whether it makes no difference how often lines paint a pixel, nor where in it.
bool fillsPixels(const LineLook& l) {
  return l.width == 1 && !l.asksPixels && !l.pattern && !(l.features & Ask::Blend) && !l.state.smoothed;
}

// Whether the same pixels are free for both, and get the same marks.
bool haveOneArea(const LineLook& a, const LineLook& b) {
  const auto limits = [](const LineLook& l) {
    const KelvorDrawState& s = l.state;
    return std::tuple(l.area, l.features & (Ask::StencilTest | Ask::StencilMark), s.testMask, s.testRef, s.passClear,
                      s.passSet, s.failClear, s.failSet);
  };
  return a.state.clip == b.state.clip && a.state.view == b.state.view && limits(a) == limits(b);
}

// Whether all of a line lies more than a pixel beside an area, on one side of it.
bool liesBeside(std::span<const Vec3f> line, const ClipRect& area) {
  const auto all = [line](auto beyond) { return std::ranges::all_of(line, beyond); };
  return all([&](const Vec3f& p) { return p.x < float(area.left - 1); }) ||
         all([&](const Vec3f& p) { return p.x > float(area.right); }) ||
         all([&](const Vec3f& p) { return p.y < float(area.top - 1); }) ||
         all([&](const Vec3f& p) { return p.y > float(area.bottom); });
}

// In the order of the depths, and of the lines where these are alike.
uint64_t rankOf(float depth, uint32_t line) {
  const auto bits = std::bit_cast<uint32_t>(depth);
  return uint64_t(bits >> 31 ? ~bits : bits | 1u << 31) << 32 | line;
}

template <class T>
void raise(T& value, T to) {
  std::atomic_ref<T> now(value);
  for (T was = now.load(std::memory_order_relaxed);
       to > was && !now.compare_exchange_weak(was, to, std::memory_order_relaxed);) {}
}

enum class Fate : uint8_t { Forgotten, Stays, Open };

class Crowd {
 public:
  explicit Crowd(const LateLines& all) : all_(all), target_(all.looks[all.lines.back().look].state.target) {
    const LineLook& newest = all.looks[all.lines.back().look];
    for (const LineLook& l : all.looks) fill_.push_back(fillsPixels(l) && haveOneArea(l, newest));
    const size_t pixels = size_t(target_.width) * size_t(target_.height);
    nearest_.resize(pixels), shown_.resize(pixels);
  }

  // Notes where a line shows and where it is the nearest: that tells about its fate when all are there.
  Fate add(std::span<const LineParts::Part> parts) {
    const uint32_t number = parts[0].line;
    const LateLines::Line& line = all_.lines[number];
    if (!fill_[line.look] || line.hidden != LateLines::noLook || line.kind & LateLines::Unseen) return Fate::Stays;
    const LineLook& look = all_.looks[line.look];
    const std::span<const Vec3f> at = all_.of(line);
    if (parts[0].place == Place::Beside || liesBeside(at, look.state.clip)) return Fate::Forgotten;
    if (!std::ranges::all_of(at, [&](const Vec3f& p) { return look.state.view.surrounds(p); })) return Fate::Stays;
    for (const LineParts::Part& p : parts) {
      const uint32_t rank = p.place == Place::Hidden ? 0 : number + 1 + (p.place == Place::Seen ? seen : 0);
      for (uint32_t i = p.from.segment; i <= p.to.segment; ++i)
        forEachPixel(line, p.within(look.state.clip, at, i), i, i, [&](size_t pixel, float depth) {
          raise(nearest_[pixel], rankOf(depth, number)), raise(shown_[pixel], rank);
          return false;
        });
    }
    return Fate::Open;
  }

  // Whether a line whose fate is open stays.
  bool needs(uint32_t number) const {
    const LateLines::Line& line = all_.lines[number];
    return forEachPixel(line, all_.looks[line.look].state.clip, 0, line.count - 2, [&](size_t pixel, float) {
      return uint32_t(nearest_[pixel]) == number || (shown_[pixel] & ~seen) == number + 1;
    });
  }

 private:
  using Place = LineParts::Place;
  static constexpr uint32_t seen = 1u << 31;  // comes after all that runs behind others

  // Calls f(pixel, depth) for those that segments paint in an area, until it returns true; then that is returned.
  template <class F>
  bool forEachPixel(const LateLines::Line& line, const ClipRect& area, uint32_t first, uint32_t last, F f) const {
    const KelvorDrawState& s = all_.looks[line.look].state;
    const Vec3f* const at = all_.of(line).data();
    for (uint32_t i = first; i <= last; ++i) {
      const Vec3f &a = at[i], &b = at[i + 1];
      const LevelSegment l = laidInside(a, b, s);
      const float from = l.flat ? a.x : a.y, run = l.flat ? b.x - a.x : b.y - a.y, perPixel = run != 0 ? 1 / run : 0;
      int along = l.first, across = l.row, error = l.error;
      for (int k = 0; k < l.count; ++k, along += l.along) {
        const int x = l.flat ? along : across, y = l.flat ? across : along;
        const float depth = a.z + (b.z - a.z) * std::clamp((float(along) - from) * perPixel, 0.0f, 1.0f);
        if (x >= area.left && x < area.right && y >= area.top && y < area.bottom &&
            f(size_t(ptrdiff_t(y) * target_.width + x - target_.first()), depth + s.depthOffset))
          return true;
        if ((error += l.slope) >= l.full) error -= l.full, across += l.across;
      }
    }
    return false;
  }

  const LateLines& all_;
  const RasterTarget& target_;
  std::vector<uint8_t> fill_;      // by look: those that are compared
  std::vector<uint64_t> nearest_;  // by pixel
  std::vector<uint32_t> shown_;
};

}  // namespace

void thinOut(LateLines& all, std::span<const LineParts> found) {
  Crowd crowd(all);
  const size_t n = all.lines.size(), shares = found.size();
  std::vector<Fate> fates(n);
  share(int(shares), [&](int i) {
    found[size_t(i)].forEachLine([&](std::span<const LineParts::Part> p) { fates[p[0].line] = crowd.add(p); });
  });
  share(int(shares), [&](int k) {
    for (size_t i = n * size_t(k) / shares; i < n * size_t(k + 1) / shares; ++i)
      if (fates[i] == Fate::Open) fates[i] = crowd.needs(uint32_t(i)) ? Fate::Stays : Fate::Forgotten;
  });
  all.keep([&](size_t i) { return fates[i] == Fate::Stays; });
}

}  // namespace kelvor
