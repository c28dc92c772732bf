#include "kelvor/late_lines.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "draw/edge_rule.h"
#include "draw/pixel_way.h"
#include "platform/crew.h"

namespace kelvor {

uint32_t LateLines::use(const LineLook& look) {
  constexpr size_t recent = 8;  // elements of a few kinds follow each other
  for (size_t i = looks.size(); i-- > 0 && i + recent >= looks.size();)
    if (looks[i] == look) return uint32_t(i);
  looks.push_back(look);
  return uint32_t(looks.size() - 1);
}

void LateLines::add(std::span<const Vec3f> at, const Vec3f* colours, uint32_t look, uint32_t hidden, uint8_t kind,
                    std::span<const Ends> ends, const Vec3f* next) {
  if (at.size() < 2) return;
  kind |= uint8_t((colours ? Coloured : 0) | (ends.empty() ? 0 : Turns) | (next ? Joined : 0));
  const auto first = uint32_t(places.size());
  places.insert(places.end(), at.begin(), at.end());
  if (colours) places.insert(places.end(), colours, colours + at.size());
  for (const Ends& e : ends) places.insert(places.end(), {e.from, e.to});
  if (next) places.push_back(*next);
  lines.push_back({first, uint32_t(at.size()), look, hidden, kind});
}

void LateLines::take(LateLines& others) {
  others.texts.clear();
  if (lines.size() > fewest) clear();  // more would take a lot of room
  if (empty()) return std::swap(*this, others);
  const auto firstPlace = uint32_t(places.size()), firstLook = uint32_t(looks.size());
  places.insert(places.end(), others.places.begin(), others.places.end());
  looks.insert(looks.end(), others.looks.begin(), others.looks.end());
  for (const Line& l : others.lines)
    lines.push_back({firstPlace + l.first, l.count, firstLook + l.look, noLook, uint8_t(l.kind & ~Stroke)});
}

bool LateLines::differ() const {
  const auto colour = [this](const Line& l) { return looks[l.look].state.packedColour; };
  return std::ranges::any_of(lines, [&](const Line& l) { return l.kind & Coloured || colour(l) != colour(lines[0]); });
}

size_t LateLines::firstWide(size_t from) const {
  const int least = looks.empty() ? 0 : std::ranges::min(looks, {}, &LineLook::width).width;
  if (std::ranges::none_of(looks, [=](const LineLook& l) { return isMuchWider(l.width, least); })) return lines.size();
  const auto isWide = [&](const Line& l) { return isMuchWider(widthOf(l), least); };
  return size_t(std::find_if(lines.begin() + ptrdiff_t(from), lines.end(), isWide) - lines.begin());
}

bool LateLines::nearestLayerIsLast() const {
  const auto inFirst = [this](const LineLook& l) { return l.state.depthOffset == looks[0].state.depthOffset; };
  return std::ranges::all_of(looks, inFirst) ||
         std::ranges::is_sorted(lines, {}, [this](const Line& l) { return layerOf(l); });
}

template <class F>
inline void LateLines::forEachCovering(const Line& line, F f) const {
  const float layer = layerOf(line);
  const bool counts = !(line.kind & Unseen);
  for (size_t i = 0; i + 1 < line.count && counts; ++i) {
    const auto [from, to] = endsOf(line, i);
    f({from.x, from.y, from.z + layer}, {to.x, to.y, to.z + layer});
  }
}

void LateLines::gather(const Line& line, LineDepths& depths) const {
  forEachCovering(line, [&](const Vec3f& from, const Vec3f& to) { depths.add(from, to); });
}

void LateLines::number(uint32_t line, LineDepths& depths) const {
  forEachCovering(lines[line], [&](const Vec3f& from, const Vec3f& to) { depths.number(from, to, line); });
}

void LateLines::gatherAll(LineDepths& depths) const {
  constexpr size_t atOnce = 1000;
  share(int((lines.size() + atOnce - 1) / atOnce), [&](int task) {
    const size_t first = size_t(task) * atOnce;
    for (const Line& line : std::span(lines).subspan(first, std::min(atOnce, lines.size() - first)))
      gather(line, depths);
  });
}

ClipRect LateLines::partOf(const ClipRect& area, size_t first) const {
  if (first == lines.size()) return {};
  float left = INFINITY, top = INFINITY, right = -INFINITY, bottom = -INFINITY;
  for (const Line& line : std::span(lines).subspan(first))
    for (const Vec3f& p : of(line)) {
      left = std::min(left, p.x), right = std::max(right, p.x);
      top = std::min(top, p.y), bottom = std::max(bottom, p.y);
    }
  const auto cell = [](float v, int low, int end) { return int(std::clamp(v, float(low), float(end))); };
  return {cell(left - 1, area.left, area.right), cell(top - 1, area.top, area.bottom),
          cell(right + 2, area.left, area.right), cell(bottom + 2, area.top, area.bottom)};
}

namespace {

constexpr float farthestOut = 16384;  // pixels beside the picture that floats have room for

// The nearest of the pixels first .. end - 1; any for what is no number.
int cellOf(float v, int first, int end) {
  return v > float(first) ? v < float(end - 1) ? int(v + 0.5f) : end - 1 : first;
}

// The depths around a pixel. Those beside the view and the clip are unknown: there the surface goes on as it does
// within.
class Depths {
 public:
  explicit Depths(const LineLook& look)
      : t_(look.state.target), in_(intersection(look.state.view, areaOf(t_))), clip_(look.area.get()) {
    if (!clip_) return;
    const Rect& r = clip_->place.pixels;
    const ClipRect both = intersection(in_, {r.x, r.y, r.x + r.w, r.y + r.h});
    if (both.left < both.right && both.top < both.bottom) in_ = both;
  }

  bool shows(const Vec3f& p) const {
    const Vec2f near = clip_ ? clip_->place.within({p.x, p.y}) : Vec2f{p.x, p.y};
    const int x = cellOf(near.x, in_.left, in_.right), y = cellOf(near.y, in_.top, in_.bottom);
    const float* const here = at(x, y);
    return edgeRule::isSeen(
        p.z, *here, [&] { return surface(here, 1, x, in_.left, in_.right, p.x); },
        [&] { return surface(here, t_.width, y, in_.top, in_.bottom, p.y); });
  }
  // Whether the picture has a nearer line there: not in the gaps of its dashes, nor where it was hidden.
  bool hasNearer(const LineDepths& lines, const Vec3f& p, float rise) const {
    return lines.cover(p, rise) &&
           2 * *at(cellOf(p.x, in_.left, in_.right), cellOf(p.y, in_.top, in_.bottom)) > p.z + lines.nearestAt(p);
  }

 private:
  const float* at(int x, int y) const { return t_.depth + ptrdiff_t(y) * t_.width + x; }
  static edgeRule::Surface surface(const float* here, ptrdiff_t step, int at, int first, int end, float place) {
    const auto rise = [=](int i) { return here[i * step] - here[(i - 1) * step]; };
    const bool hasLow = at > first, hasHigh = at + 1 < end;
    const float low = hasLow ? rise(0) : hasHigh ? rise(1) : 0, high = hasHigh ? rise(1) : low;
    return {*here, {at > first + 1 ? rise(-1) : low, low, high, at + 2 < end ? rise(2) : high}, place - float(at)};
  }

  const RasterTarget& t_;
  ClipRect in_;
  const ClipArea<ClipFaces>* clip_;
};

}  // namespace

void LineParts::ask(const LateLines& all, uint32_t number, uint32_t segment, const LineDepths* lines,
                    const LineDepths* painted) {
  const LateLines::Line& line = all.lines[number];
  const LineLook& look = all.looks[line.look];
  const KelvorDrawState& s = look.state;
  const PixelWay way(all.of(line)[segment], all.of(line)[segment + 1]);
  const bool last = segment + 2 == line.count;
  const int beside = look.width + 3, reach = 3 * look.width + 3;  // of joints
  const int low = (way.flat ? s.view.left : s.view.top) - beside;
  const int high = (way.flat ? s.view.right : s.view.bottom) + beside;
  const auto cellWithin = [=](float v) { return int(std::clamp(std::floor(v + 0.5f), float(low), float(high))); };
  const int from = cellWithin(way.from), end = cellWithin(way.from + way.run), step = end < from ? -1 : 1;
  if (end == from && !last) return;  // the next segment has it
  const int to = last ? end : end - step;

  // Beside the part that is painted nobody sees an answer.
  const ClipRect& c = s.clip;
  const auto [partLow, partHigh] =
      way.within({c.left - reach, c.top - reach, c.right - c.left + 2 * reach, c.bottom - c.top + 2 * reach});
  const int first = step > 0 ? std::max(from, partLow) : std::min(from, partHigh);
  const int count = (step > 0 ? std::min(to, partHigh) - first : first - std::max(to, partLow)) + 1;
  if (count <= 0) return;
  runs_.push_back({segment, way.flat, from, to, first, step, asked_.size()});
  const Depths depths(look);
  const auto [a, b] = all.endsOf(line, segment);
  const float perPixel = way.run != 0 ? 1 / way.run : 0, rise = way.perPixel(b.z - a.z);
  const auto staysInOrder = [&](const Vec3f& p) {
    const uint32_t over = lines->lineAt(p);
    return over != LineDepths::noLine && over > number &&
           LateLines::isMuchWider(all.widthOf(line), all.widthOf(all.lines[over]));
  };
  for (int i = 0, at = first; i < count; ++i, at += step) {
    const Vec3f place = a + (b - a) * std::clamp((float(at) - way.from) * perPixel, 0.0f, 1.0f);
    const Vec3f inLayer{place.x, place.y, place.z + s.depthOffset};
    asked_.push_back(depths.shows(inLayer));
    if (lines) {  // thin lines need no answer where they are hidden
      const bool matters = asked_.back() || look.width > 1;
      covered_.push_back(matters && lines->cover(inLayer, rise) && !staysInOrder(inLayer));
    }
    if (painted) painted_.push_back(depths.hasNearer(*painted, inLayer, rise));
  }
}

// A lone answer between two others is noise.
void LineParts::askNeighbours(bool closed) {
  const size_t n = asked_.size();
  const auto place = [](bool shows) { return shows ? Place::Seen : Place::Hidden; };
  seen_.resize(n);
  if (n < 2) return void(std::ranges::transform(asked_, seen_.begin(), place));
  for (size_t i = 1; i + 1 < n; ++i) seen_[i] = place(asked_[i - 1] + asked_[i] + asked_[i + 1] > 1);
  seen_[0] = place(asked_[0] + asked_[1] + (closed ? asked_[n - 1] : 0) > 1);
  seen_[n - 1] = place(asked_[n - 1] + asked_[n - 2] + (closed ? asked_[0] : 0) > 1);
}

// `half` of the width: so far beside a nearer line a wide one would lie over its side.
void LineParts::findCovered(size_t half) {
  constexpr size_t around = edgeRule::around;
  const size_t n = covered_.size();
  auto run = runs_.begin();
  for (size_t i = 0, end; i < n; i = end + 1) {
    if (end = i; !covered_[i]) continue;
    while (end < n && (covered_[end] || !asked_[end])) ++end;
    while (run != runs_.end() && run->begin < i) ++run;
    const auto near = std::span(asked_).first(std::min(end + around, n)).subspan(i - std::min(i, around));
    const bool ends = end == n || (run != runs_.end() && run->begin < end) || std::ranges::find(near, 0) != near.end();
    if (!edgeRule::goesBelow(end - i, ends)) continue;
    std::replace(seen_.begin() + ptrdiff_t(i - std::min(i, half)), seen_.begin() + ptrdiff_t(std::min(end + half, n)),
                 Place::Seen, Place::Behind);
  }
}

// Most of the pixels around have to be covered: one may miss its line, where the middle lies between two.
void LineParts::hideBehindPainted() {
  constexpr size_t reach = 2;
  const size_t n = painted_.size();
  for (size_t i = 0; i < n; ++i) {
    const auto around =
        std::span(painted_).subspan(i - std::min(i, reach), std::min(i, reach) + std::min(n - i, reach + 1));
    if (3 * size_t(std::ranges::count(around, 1)) > 2 * around.size()) seen_[i] = Place::Hidden;
  }
}

ClipRect areaOfPart(ClipRect area, const Vec3f& a, const Vec3f& b, float from, float to) {
  const bool flat = std::abs(b.y - a.y) - std::abs(b.x - a.x) <= 0x1p-23f;  // as it is laid on the raster
  const float start = flat ? a.x : a.y, run = flat ? b.x - a.x : b.y - a.y;
  const auto pixel = [=](float share) { return int(std::floor(start + run * share + 0.5f)); };
  const auto [first, last] = std::minmax({pixel(from), pixel(to)});
  int &low = flat ? area.left : area.top, &end = flat ? area.right : area.bottom;
  low = std::max(low, first), end = std::min(end, last + 1);
  return area;
}

bool LineParts::isFar(std::span<const Vec3f> line) {
  return std::ranges::any_of(
      line, [](const Vec3f& p) { return !(std::abs(p.x) < farthestOut && std::abs(p.y) < farthestOut); });
}

void LineParts::find(const LateLines& all, uint32_t number, const LineDepths* lines, const LineDepths* painted) {
  const LateLines::Line& line = all.lines[number];
  const LineLook& look = all.looks[line.look];
  const std::span<const Vec3f> at = all.of(line);
  const auto segments = uint32_t(at.size() - 1);
  const Spot start{0, 0}, end{segments - 1, 1};
  runs_.clear(), asked_.clear(), covered_.clear(), painted_.clear(), far_ = isFar(at);
  if (line.kind & LateLines::Unseen) return parts.push_back({number, start, end, Place::Beside, true});
  for (uint32_t i = 0; i < segments; ++i) ask(all, number, i, lines, painted);
  const size_t n = asked_.size();
  const bool reachesOut = look.width > 1 && !far_;  // where it turns
  if (!n) return parts.push_back({number, start, end, reachesOut ? Place::Seen : Place::Beside, true});
  askNeighbours(line.kind & LateLines::Closed);
  hideBehindPainted();
  findCovered(line.kind & LateLines::Stroke ? 0 : size_t(look.width / 2));
  if (!far_ && std::count(seen_.begin(), seen_.end(), seen_[0]) == ptrdiff_t(n))
    return parts.push_back({number, start, end, seen_[0], true});

  // Wide lines fill the pixels at their ends, thin ones lead to their middle.
  const float beyond = look.width > 1 ? 0.5f : 0;
  size_t r = 0;
  const auto spot = [&](size_t i, int side) -> Spot {
    while (r + 1 < runs_.size() && runs_[r + 1].begin <= i) ++r;
    const Run& run = runs_[r];
    const Vec3f &a = at[run.segment], &b = at[run.segment + 1];
    const float from = run.flat ? a.x : a.y, to = run.flat ? b.x : b.y;
    const size_t next = r + 1 < runs_.size() ? runs_[r + 1].begin : n;
    const int pixel = side < 0 && i == run.begin  ? run.from
                      : side > 0 && i + 1 == next ? run.to
                                                  : run.first + run.way * int(i - run.begin);
    const float place = float(pixel) + beyond * float(side * run.way);
    return {run.segment, to == from ? 0 : std::clamp((place - from) / (to - from), 0.0f, 1.0f)};
  };
  Spot from = far_ ? spot(0, -1) : start;
  for (size_t i = 0; i < n;) {
    size_t next = i;
    while (next < n && seen_[next] == seen_[i]) ++next;
    const Spot to = next < n || far_ ? spot(next - 1, 1) : end;
    parts.push_back({number, from, to, seen_[i], false, far_});
    // Around a corner of a wide line no pixel may be left out.
    if (next < n) from = reachesOut ? to : spot(next, -1);
    i = next;
  }
}

}  // namespace kelvor
