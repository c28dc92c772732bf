// The pixels that a triangle on a page covers, and its depth there.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "draw/edge_rule.h"
#include "page/seen_faces.h"

// A face over the pixels whose centres it covers, in a band of rows of the page.
class PixelFace {
 public:
  explicit PixelFace(const PageFace& face) : corners_(face.corners) {
    const Vec3d p = to<double>(corners_[0]), q = to<double>(corners_[1]) - p, r = to<double>(corners_[2]) - p;
    const double area = q.x * r.y - q.y * r.x;
    hasArea_ = area != 0;
    if (!hasArea_) return;
    riseX_ = (q.z * r.y - r.z * q.y) / area, riseY_ = (r.z * q.x - q.z * r.x) / area;
    start_ = p.z - riseX_ * p.x - riseY_ * p.y;
  }
  bool hasArea() const { return hasArea_; }
  // By which the depth changes within a pixel.
  float slope() const { return float(std::abs(riseX_) + std::abs(riseY_)); }
  float depthAt(double x, double y) const { return float(start_ + riseX_ * x + riseY_ * y); }
  float change() const { return float(riseX_); }
  // Depths that differ by no more are those of one plane.
  float rounding(float depth) const { return slope() / 64 + 4 * edgeRule::rounding * std::abs(depth); }

  // Calls row(y, from, end) with the pixels of each row, until it says no.
  template <class Row>
  void forRows(int firstRow, int endRow, int columns, Row&& row) const {
    const auto pixel = [](float at, int first, int end) {  // the first one whose centre lies behind that
      return int(std::ceil(numberWithin(at - 0.5f, float(first), float(end))));
    };
    const Sides sides(corners_);
    const int end = pixel(sides.high.y, firstRow, endRow);
    const Sliver sliver(corners_);
    for (int y = pixel(sides.low.y, firstRow, endRow); y < end; ++y) {
      if (sliver.isThin && (y = sliver.nextRow(y, end)) == end) return;
      const auto [left, right] = sides.at(float(y) + 0.5f);
      if (const int from = pixel(left, 0, columns), to = pixel(right, 0, columns); from < to && !row(y, from, to))
        return;
    }
  }
  // The same with those that it touches, and all around them.
  template <class Row>
  void forRowsAround(int rows, int columns, Row&& row) const {
    const auto pixel = [](float at, int end) { return int(numberWithin(at, 0.0f, float(end))); };
    const Sides sides(corners_);
    const int end = pixel(sides.high.y + 2, rows);
    for (int y = pixel(sides.low.y - 1, rows); y < end; ++y) {
      const float from = std::max(float(y - 1), sides.low.y), to = std::min(float(y + 2), sides.high.y);
      const auto [a, b] = sides.at(from);
      const auto [c, d] = sides.at(to);
      float left = std::min(a, c), right = std::max(b, d);
      if (const Vec3f& bend = sides.middle; bend.y > from && bend.y < to)
        left = std::min(left, bend.x), right = std::max(right, bend.x);
      if (!row(y, pixel(left - 1, columns), pixel(right + 2, columns))) return;
    }
  }

 private:
  // From a corner to one that lies no lower.
  struct Side {
    Side(const Vec3f& a, const Vec3f& b) : start(a), slope(b.y > a.y ? (b.x - a.x) / (b.y - a.y) : 0) {}
    float at(float y) const { return start.x + (y - start.y) * slope; }
    const Vec3f& start;
    float slope;
  };
  struct Sides {
    explicit Sides(const Vec3f (&corners)[3]) : Sides(fromBelow(corners)) {}
    explicit Sides(const std::array<const Vec3f*, 3>& c) : low(*c[0]), middle(*c[1]), high(*c[2]) {}
    static std::array<const Vec3f*, 3> fromBelow(const Vec3f (&corners)[3]) {
      const Vec3f *low = &corners[0], *middle = &corners[1], *high = &corners[2];
      if (middle->y < low->y) std::swap(low, middle);
      if (high->y < middle->y) std::swap(middle, high);
      if (middle->y < low->y) std::swap(low, middle);
      return {low, middle, high};
    }
    // The ends of a row.
    std::pair<float, float> at(float y) const {
      return std::minmax({whole.at(y), (y < middle.y ? lower : upper).at(y)});
    }
    const Vec3f &low, &middle, &high;
    const Side whole{low, high}, lower{low, middle}, upper{middle, high};
  };
  // Passes over rows in which a thin face lies between the centres: a fan of thousands has hardly any others.
  struct Sliver {
    explicit Sliver(const Vec3f (&corners)[3]) {
      const auto [low, high] = std::ranges::minmax_element(corners, {}, &Vec3f::y);
      const Vec3f& other = corners[3 - (low - corners) - (high - corners)];
      if (!(high->y - low->y > 8)) return;
      slope = (double(high->x) - low->x) / (double(high->y) - low->y);
      const double aside = other.x - low->x - (double(other.y) - low->y) * slope;
      const double rounded = 0x1p-20 * (std::abs(low->x) + std::abs(other.x) + std::abs(high->x));
      start = low->x - 0.5 - rounded + std::min(aside, 0.0) - (low->y - 0.5) * slope;
      width = std::abs(aside) + 2 * rounded, isThin = width < 0.5;
    }
    int nextRow(int y, int end) const {
      const auto isFree = [this](double left) { return std::ceil(left) - left > width; };
      while (y < end && isFree(start + y * slope)) ++y;
      return y;
    }
    bool isThin = false;
    double start = 0, slope = 0, width = 0;  // of each row, with all that the face has there
  };

  const Vec3f (&corners_)[3];
  bool hasArea_;
  double start_ = 0, riseX_ = 0, riseY_ = 0;
};
