#include "fx/texcoords/face_split.h"

#include <algorithm>
#include <cmath>

namespace {

// A point of the triangle: the weights of its corners, and its place and normal in the frame.
struct Point {
  Vec3f weights, place, normal;
};

Point between(const Point& a, const Point& b, float t) {
  const auto mix = [t](const Vec3f& from, const Vec3f& to) { return from * (1 - t) + to * t; };
  return {mix(a.weights, b.weights), mix(a.place, b.place), mix(a.normal, b.normal)};
}

// A convex part of the triangle.
struct Polygon {
  size_t count = 0;
  Point points[16];

  void add(const Point& p) {
    if (count < std::size(points)) points[count++] = p;
  }
  // The part where a linear function is positive. Where it is 0 all over, the polygon goes to one side alone.
  template <class Height>
  Polygon above(Height height, bool takesLevel) const {
    Polygon part;
    bool rises = takesLevel;
    for (size_t i = 0; i < count; ++i) {
      const Point &a = points[i ? i - 1 : count - 1], &b = points[i];
      const float before = height(a), here = height(b);
      // Always from above to below: the faces beside an edge find the same point on it.
      if (before > 0 && here < 0) part.add(between(a, b, before / (before - here)));
      if (before < 0 && here > 0) part.add(between(b, a, here / (here - before)));
      if (here >= 0) part.add(b);
      rises |= here > 0;
    }
    if (!rises) part.count = 0;
    return part;
  }
};

// Where a face lies round the axis.
struct RoundExtent {
  float minX, maxX, minY, maxY;
  float size, tolerance;  // nearer than that is on the seam or at the pole

  template <class PlaceOf>
  RoundExtent(size_t count, PlaceOf placeOf) {
    minX = maxX = placeOf(0).x, minY = maxY = placeOf(0).y;
    for (size_t i = 1; i < count; ++i) {
      const Vec3f& p = placeOf(i);
      minX = std::min(minX, p.x), maxX = std::max(maxX, p.x);
      minY = std::min(minY, p.y), maxY = std::max(maxY, p.y);
    }
    size = std::max(maxX - minX, maxY - minY);
    tolerance = 1e-5f * size;
  }
  bool nearPole() const { return minX <= tolerance && maxX >= -tolerance && minY <= tolerance && maxY >= -tolerance; }
  bool nearSeam() const { return maxX > 0 && minY < 0 && maxY >= 0; }
};

class Splitter {
 public:
  Splitter(SplitOutput& out, const TextureMappingState& state, const SplitCorner (&corners)[3])
      : out_(out), state_(state), corners_(corners) {}

  void split() {
    Polygon whole;
    for (size_t i = 0; i < 3; ++i) {
      Vec3f weights;
      weights[i] = 1;
      whole.add({weights, corners_[i].solid.place, normalInFrame(state_, corners_[i].normal)});
    }
    if (!(state_.kind & (MappingKind::Box | MappingKind::CappedCylindrical))) return splitRound(whole);
    // Each side takes what points to it more than to any other.
    const bool hasWall = state_.kind & MappingKind::CappedCylindrical;
    bool capped = false;
    for (int side = boxSides - 1; side >= 0; --side) {
      if (hasWall && side < firstCap && !capped) return splitRound(whole);
      Polygon part = whole;
      for (int other = 0; other < boxSides && part.count; ++other) {
        const auto height = [=](const Point& p) { return towardSide(p.normal, side) - towardSide(p.normal, other); };
        if (other != side) part = part.above(height, side < other);
      }
      if (part.count < 3) continue;
      if (hasWall && side < firstCap) {
        splitRound(part);
        continue;
      }
      capped = true;
      for (size_t i = 2; i < part.count; ++i)
        for (size_t k : {size_t(0), i - 1, i}) {
          const Point& p = part.points[k];
          add(p, mapSolidTexCoord(state_, {p.place, side}));
        }
    }
  }

 private:
  void splitRound(const Polygon& polygon) {
    if (polygon.count < 3) return;
    const RoundExtent extent(polygon.count, [&](size_t i) -> const Vec3f& { return polygon.points[i].place; });
    const float tolerance = extent.tolerance;
    const bool pole = extent.nearPole() && holdsPole(polygon, tolerance * extent.size);
    if (!pole && !(extent.minY < -tolerance && extent.maxY > tolerance)) return writeRound(polygon, tolerance);
    const auto cut = [&](const Polygon& whole, float Vec3f::*axis, int side) {
      const auto height = [&](const Point& p) {
        return std::abs(p.place.*axis) <= tolerance ? 0 : float(side) * p.place.*axis;
      };
      return whole.above(height, side > 0);
    };
    for (const int side : {1, -1}) {
      const Polygon half = cut(polygon, &Vec3f::y, side);
      if (!pole) {
        writeRound(half, tolerance);
      } else {
        for (const int quarter : {1, -1}) writeRound(cut(half, &Vec3f::x, quarter), tolerance);
      }
    }
  }

  // Also on an edge or at a corner.
  static bool holdsPole(const Polygon& polygon, float least) {
    bool left = true, right = true;
    for (size_t i = 0; i < polygon.count; ++i) {
      const Vec3f &a = polygon.points[i ? i - 1 : polygon.count - 1].place, &b = polygon.points[i].place;
      const float turn = a.x * b.y - a.y * b.x;
      left &= turn >= -least, right &= turn <= least;
    }
    return left || right;
  }

  // A part that the seam and the pole touch at most.
  void writeRound(const Polygon& part, float tolerance) {
    if (part.count < 3) return;
    float middle = 0;
    for (size_t i = 0; i < part.count; ++i) middle += part.points[i].place.y;
    const auto atPole = [&](const Point& p) {
      return std::abs(p.place.x) <= tolerance && std::abs(p.place.y) <= tolerance;
    };
    const auto turnsAt = [&](const Point& p) {
      if (std::abs(p.place.y) <= tolerance && p.place.x > 0) return middle < 0 ? 1.0f : 0.0f;
      return longitude(p.place);
    };
    // All triangles meet at the pole, where each keeps its own longitude.
    const auto* end = part.points + part.count;
    const size_t first = size_t(std::find_if(part.points, end, atPole) - part.points) % part.count;
    for (size_t i = 2; i < part.count; ++i) {
      const Point* triangle[3];
      float turns[3], sum = 0;
      int known = 0;
      for (size_t k = 0; k < 3; ++k) {
        triangle[k] = &part.points[(first + (k ? i - 2 + k : 0)) % part.count];
        if (!atPole(*triangle[k])) sum += turns[k] = turnsAt(*triangle[k]), ++known;
      }
      for (size_t k = 0; k < 3; ++k) {
        if (atPole(*triangle[k])) turns[k] = known ? sum / float(known) : 0;
        add(*triangle[k], mapRound(state_, triangle[k]->place, turns[k]));
      }
    }
  }

  void add(const Point& p, Vec2f texCoord) {
    const auto sum = [&](Vec3f SplitCorner::*member) {
      Vec3f value;
      for (size_t i = 0; i < 3; ++i)
        if (p.weights[i] != 0) value += corners_[i].*member * p.weights[i];
      return value;
    };
    out_.add({sum(&SplitCorner::position), sum(&SplitCorner::normal), sum(&SplitCorner::colour), texCoord, {}});
  }

  SplitOutput& out_;
  const TextureMappingState& state_;
  const SplitCorner (&corners_)[3];
};

}  // namespace

bool isWhole(const TextureMappingState& state, const SolidVertex* const* corners, size_t count) {
  const int side = corners[0]->side;
  for (size_t i = 1; i < count; ++i)
    if (corners[i]->side != side) return false;
  if (!(state.kind & MappingKind::SeamMask) || side >= firstCap) return true;
  const RoundExtent extent(count, [&](size_t i) -> const Vec3f& { return corners[i]->place; });
  return !extent.nearPole() && !extent.nearSeam();
}

void mapTriangleTexCoords(SplitOutput& out, const TextureMappingState& state, const SplitCorner (&corners)[3]) {
  Splitter(out, state, corners).split();
}
