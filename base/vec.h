// Points, directions, 3 x 3 matrices, planes and pixel rectangles. Sums run from left to right.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>

template <class T>
struct Vec2 {
  T x = 0, y = 0;
  constexpr T& operator[](size_t i) { return i == 0 ? x : y; }
  constexpr const T& operator[](size_t i) const { return i == 0 ? x : y; }
  constexpr bool operator==(const Vec2&) const = default;
};

template <class T>
struct Vec3 {
  T x = 0, y = 0, z = 0;
  constexpr T& operator[](size_t i) { return i == 0 ? x : i == 1 ? y : z; }
  constexpr const T& operator[](size_t i) const { return i == 0 ? x : i == 1 ? y : z; }
  constexpr bool operator==(const Vec3&) const = default;
};

using Vec2f = Vec2<float>;
using Vec2d = Vec2<double>;
using Vec3f = Vec3<float>;
using Vec3d = Vec3<double>;

// Interface arrays are read in place: a vector is its coordinates and nothing else.
static_assert(sizeof(Vec2f) == 8 && sizeof(Vec2d) == 16 && sizeof(Vec3f) == 12 && sizeof(Vec3d) == 24);

template <class T>
constexpr Vec2<T> operator+(Vec2<T> a, Vec2<T> b) {
  return {a.x + b.x, a.y + b.y};
}
template <class T>
constexpr Vec2<T> operator-(Vec2<T> a, Vec2<T> b) {
  return {a.x - b.x, a.y - b.y};
}
template <class T>
constexpr Vec2<T> operator-(Vec2<T> a) {
  return {-a.x, -a.y};
}
template <class T>
constexpr Vec2<T> operator*(Vec2<T> a, T k) {
  return {a.x * k, a.y * k};
}
template <class T>
constexpr T dot(Vec2<T> a, Vec2<T> b) {
  return a.x * b.x + a.y * b.y;
}
template <class T>
constexpr T cross(Vec2<T> a, Vec2<T> b) {
  return a.x * b.y - a.y * b.x;
}
template <class T>
T length(Vec2<T> a) {
  return std::sqrt(dot(a, a));
}
template <class T>
bool isFinite(Vec2<T> a) {
  return std::isfinite(a.x) && std::isfinite(a.y);
}

template <class T>
constexpr Vec3<T> operator+(Vec3<T> a, Vec3<T> b) {
  return {a.x + b.x, a.y + b.y, a.z + b.z};
}
template <class T>
constexpr Vec3<T> operator-(Vec3<T> a, Vec3<T> b) {
  return {a.x - b.x, a.y - b.y, a.z - b.z};
}
template <class T>
constexpr Vec3<T> operator-(Vec3<T> a) {
  return {-a.x, -a.y, -a.z};
}
template <class T>
constexpr Vec3<T> operator*(Vec3<T> a, T k) {
  return {a.x * k, a.y * k, a.z * k};
}
template <class T>
constexpr Vec3<T>& operator+=(Vec3<T>& a, Vec3<T> b) {
  return a = a + b;
}
template <class T>
constexpr Vec3<T>& operator-=(Vec3<T>& a, Vec3<T> b) {
  return a = a - b;
}
template <class T>
constexpr T dot(Vec3<T> a, Vec3<T> b) {
  return a.x * b.x + a.y * b.y + a.z * b.z;
}
template <class T>
constexpr Vec3<T> cross(Vec3<T> a, Vec3<T> b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
template <class T>
T length(Vec3<T> a) {
  return std::sqrt(dot(a, a));
}
template <class T>
bool isFinite(Vec3<T> a) {
  return std::isfinite(a.x) && std::isfinite(a.y) && std::isfinite(a.z);
}

template <class To, class T>
constexpr Vec3<To> to(Vec3<T> a) {
  return {To(a.x), To(a.y), To(a.z)};
}

// For `normalized`, of a vector whose square is too large for a number. (Handed on whole, each would lie in memory.)
template <class T>
[[gnu::cold]] Vec3<T> normalizedLarge(T x, T y, T z) {
  const T size = std::max({std::abs(x), std::abs(y), std::abs(z)});
  const Vec3<T> a{x / size, y / size, z / size};
  return a * (1 / length(a));
}
// The same direction with length 1; a zero vector stays as it is.
template <class T>
inline Vec3<T> normalized(Vec3<T> a) {
  const T n = length(a);
  if (std::isinf(n)) return normalizedLarge(a.x, a.y, a.z);
  return n > 0 ? a * (1 / n) : a;
}

// By rows: m * v takes the dot product of each row with v.
template <class T>
struct Mat3 {
  Vec3<T> row[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  constexpr Vec3<T>& operator[](size_t i) { return row[i]; }
  constexpr const Vec3<T>& operator[](size_t i) const { return row[i]; }
  constexpr bool operator==(const Mat3&) const = default;
};

using Mat3f = Mat3<float>;
using Mat3d = Mat3<double>;

template <class T>
constexpr Vec3<T> operator*(const Mat3<T>& m, Vec3<T> v) {
  return {dot(m[0], v), dot(m[1], v), dot(m[2], v)};
}
template <class T>
constexpr Mat3<T> transposed(const Mat3<T>& m) {
  return {{{m[0].x, m[1].x, m[2].x}, {m[0].y, m[1].y, m[2].y}, {m[0].z, m[1].z, m[2].z}}};
}
template <class T>
constexpr Mat3<T> operator*(const Mat3<T>& a, const Mat3<T>& b) {
  const Mat3<T> c = transposed(b);
  Mat3<T> m;
  for (size_t i = 0; i < 3; ++i) m[i] = {dot(a[i], c[0]), dot(a[i], c[1]), dot(a[i], c[2])};
  return m;
}
template <class To, class T>
constexpr Mat3<To> to(const Mat3<T>& m) {
  return {{to<To>(m[0]), to<To>(m[1]), to<To>(m[2])}};
}

// A point on the plane and the unit normal that points inside.
struct Plane {
  Vec3f point, normal;
};

inline float distance(const Plane& plane, Vec3f p) { return dot(p - plane.point, plane.normal); }

// A rectangle of pixels.
struct Rect {
  int32_t x = 0, y = 0, w = 0, h = 0;
  constexpr bool operator==(const Rect&) const = default;
};

// What two rectangles have in common: without width or height when that is nothing.
constexpr Rect intersection(const Rect& a, const Rect& b) {
  const int32_t x = std::max(a.x, b.x), y = std::max(a.y, b.y);
  return {x, y, std::max(std::min(a.x + a.w, b.x + b.w) - x, 0), std::max(std::min(a.y + a.h, b.y + b.h) - y, 0)};
}
