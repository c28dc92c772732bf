// When faces count as one plane.
#pragma once

#include <algorithm>
#include <cmath>
#include <span>

#include "base/vec.h"

constexpr float equalCosine = 0.99996f;  // of two normals that are alike

// All points lie in the plane through the first one, and all normals are alike.
template <class T>
bool isFlat(std::span<const Vec3<T>> points, std::span<const Vec3<T>> normals, Vec3<T> planeNormal) {
  constexpr T tolerance = T(3.9994717e-5);
  return std::ranges::all_of(
             points,
             [&](const Vec3<T>& p) { return std::abs(dot(normalized(p - points[0]), planeNormal)) <= tolerance; }) &&
         std::ranges::all_of(normals, [first = normals.empty() ? Vec3<T>() : normalized(normals[0])](const Vec3<T>& n) {
           return dot(normalized(n), first) >= equalCosine;
         });
}
