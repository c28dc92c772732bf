#include "geometry/shapes/text/glyph_input.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

#include "kernel/regions/region_tessellator.h"

namespace {

constexpr uint32_t kindMask = 0xF00, arcPart = 0x100, pole = 0x200, roleMask = 0xF0, lastPole = 0x10, endsLoop = 1;
constexpr uint32_t strokesMask = 0xC0000000, strokes = 0x40000000;
constexpr size_t mostPoles = 20;  // from there on a curve's poles are taken for its points

uint32_t kindOf(const RDGlyphRecord& record) {
  const uint32_t kind = record.flags & kindMask;
  return kind == arcPart || kind == pole ? kind : 0;
}

// An arc around a centre between two axes, as rational quadratic pieces. None when its axes span nothing.
struct ArcPoints {
  std::array<Vec3f, 9> points;
  std::array<float, 9> weights;
  size_t count = 0;
};
ArcPoints arcPoints(const RDGlyphRecord* r, Vec2d origin) {
  const auto at = [&](size_t i) { return Vec2d{r[i].x, r[i].y}; };
  const Vec2d s = at(0), a = at(1), c = at(2), b = at(3), e = at(4);
  const double la = std::hypot(a.x, a.y), lb = std::hypot(b.x, b.y);
  ArcPoints arc;
  if (!(la > 0) || !(lb > 0)) return arc;
  const auto angleOf = [&](Vec2d p) {
    const Vec2d d = p - c;
    return std::atan2((d.x * b.x + d.y * b.y) * la, (d.x * a.x + d.y * a.y) * lb);
  };
  const double start = angleOf(s);
  double sweep = angleOf(e) - start;
  if (sweep <= 0) sweep += 2 * std::numbers::pi;
  const size_t halves = 2 * std::min(size_t(1 + sweep * 3 / (2 * std::numbers::pi)), size_t(4));
  const double h = sweep / double(halves);
  for (size_t i = 0; i <= halves; ++i) {
    const double out = i % 2 ? 1 / std::cos(h) : 1, angle = start + double(i) * h;
    Vec2d p = c + (a * std::cos(angle) + b * std::sin(angle)) * out;
    if (i == 0) p = s;
    if (i == halves) p = e;
    arc.points[i] = {float(p.x - origin.x), float(p.y - origin.y), 0};
    arc.weights[i] = i % 2 ? float(std::cos(h)) : 1.0f;
  }
  arc.count = halves + 1;
  return arc;
}

}  // namespace

void addGlyphContours(RegionTessellator& contours, std::span<const RDGlyphRecord> records, Vec2d origin) {
  contours.pendingFlags = 0;
  bool toStrokes = false, begins = true;
  std::vector<Vec3f> points;
  for (size_t i = 0; i < records.size();) {
    const uint32_t kind = kindOf(records[i]);
    size_t n = 1;
    bool ended = records[i].flags & endsLoop;
    const auto goesOn = [&] { return i + n < records.size() && kindOf(records[i + n]) == kind; };
    if (kind == arcPart) {
      constexpr uint32_t roles[] = {0x10, 0x30, 0x20, 0x30, 0x10};
      n = 0;
      while (n < 5 && i + n < records.size() && kindOf(records[i + n]) == arcPart &&
             (records[i + n].flags & roleMask) == roles[n])
        ended |= (records[i + n++].flags & endsLoop) != 0;
    } else if (kind == pole) {
      for (bool last = false; !last && goesOn(); ++n) {  // the first one ends nothing, though it may be marked, too
        last = (records[i + n].flags & roleMask) == lastPole;
        ended |= (records[i + n].flags & endsLoop) != 0;
      }
    } else {
      while (!ended && goesOn()) ended = records[i + n++].flags & endsLoop;
      toStrokes = (records[i].flags & strokesMask) == strokes;
    }
    points.clear();
    std::vector<float> weights;
    size_t degree = 1;
    if (kind == arcPart) {
      const ArcPoints arc = n == 5 ? arcPoints(&records[i], origin) : ArcPoints();
      points.assign(arc.points.begin(), arc.points.begin() + ptrdiff_t(arc.count));
      weights.assign(arc.weights.begin(), arc.weights.begin() + ptrdiff_t(arc.count));
      degree = 2;
    } else if (n >= 2) {
      for (size_t k = 0; k < n; ++k) {
        const RDGlyphRecord& r = records[i + k];
        points.push_back({float(r.x - origin.x), float(r.y - origin.y), 0});
        if (kind == pole) weights.push_back(float(r.weight));
      }
      if (kind == pole && n < mostPoles) degree = n - 1;
    }
    i += std::max(n, size_t(1));
    const bool rational = degree > 1 && std::ranges::any_of(weights, [](float w) { return w != 1; });
    const bool sound = std::ranges::all_of(points, [](const Vec3f& p) { return isFinite(p); }) &&
                       (!rational || std::ranges::all_of(weights, [](float w) { return w > 0 && std::isfinite(w); }));
    if (points.size() >= 2 && sound) {
      const size_t before = contours.contours.size();
      contours.pendingFlags = begins ? ContourRecord::NewLoop : 0;
      contours.addPolylineContours(degree, {points.size(), points.data()}, rational ? weights.data() : nullptr);
      if (toStrokes) {
        const ContourList own = contours.contours.cut(before);
        for (const ContourRecord& piece : own) contours.altContours.append(piece);
      }
      begins = false;
    }
    if (ended) begins = true;
  }
}

namespace {

// Reads little-endian values and never goes past its end.
class Reader {
 public:
  explicit Reader(std::span<const std::byte> bytes) : bytes_(bytes) {}
  size_t left() const { return bytes_.size(); }
  std::span<const std::byte> take(size_t n) {
    const auto part = bytes_.first(std::min(n, bytes_.size()));
    bytes_ = bytes_.subspan(part.size());
    return part;
  }
  template <class T>
  T get() {
    T value{};
    const auto part = take(sizeof value);
    std::memcpy(&value, part.data(), part.size());
    return value;
  }

 private:
  std::span<const std::byte> bytes_;
};

}  // namespace

void addTrueTypeContours(RegionTessellator& contours, std::span<const std::byte> buffer, Vec2d origin, float scale) {
  constexpr size_t headerSize = 16, curveSize = 4, pointSize = 8;
  Reader all(buffer);
  std::vector<Vec3f> points;
  while (all.left() >= headerSize) {
    const size_t size = all.get<uint32_t>();
    if (size < headerSize || size - 4 > all.left()) return;
    Reader polygon(all.take(size - 4));
    polygon.get<uint32_t>();
    const auto point = [&] {
      const auto one = [&](double from) { return (float(polygon.get<int32_t>()) / 65536 - float(from)) * scale; };
      const float x = one(origin.x);
      return Vec3f{x, one(origin.y), 0};
    };
    const Vec3f start = point();
    Vec3f current = start;
    contours.pendingFlags = ContourRecord::NewLoop;
    const auto add = [&](size_t degree) {
      contours.addPolylineContours(degree, {points.size(), points.data()});
      contours.pendingFlags = 0;
    };
    while (polygon.left() >= curveSize) {
      const uint16_t type = polygon.get<uint16_t>();
      size_t count = polygon.get<uint16_t>();
      if (count == 0 || count * pointSize > polygon.left()) break;
      const size_t degree = type == 2 || type == 3 ? type : 1;
      points = {current};
      if (degree == 1) {
        for (; count > 0; --count) points.push_back(point());
        add(1);
      } else {
        while (count > 0) {
          while (points.size() <= degree && count > 0) points.push_back(point()), --count;
          if (points.size() <= degree) break;
          // Between two poles of a quadratic spline lies a point of the curve that is not given.
          const Vec3f last = points.back();
          const bool isPole = degree == 2 && count > 0;
          const Vec3f end = isPole ? (points[1] + last) * 0.5f : last;
          points.back() = end;
          add(degree);
          points = {end};
          if (isPole) points.push_back(last);
        }
      }
      current = points.back();
    }
    if (current != start) {
      points = {current, start};
      add(1);
    }
  }
}
