// B-spline surfaces as a host gives them, and where their points are.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "base/vec.h"
#include "rendara.h"

struct HostSurface {
  std::array<int, 2> order{}, count{}, closed{};
  std::vector<Vec3d> poles;  // row after row
  std::vector<double> weights;
  std::array<std::vector<double>, 2> knots;  // without the first and the last
  bool holes = false;

  void define(RDElement* e) const {
    rd_addBSplineSurface(e, order[0], order[1], closed[0], closed[1], count[0], count[1], int(knots[0].size()),
                         int(knots[1].size()), knots[0].data(), knots[1].data(), holes);
    for (int j = 0; j < count[1]; ++j)
      rd_addBSplineRow(e, &poles[size_t(j * count[0])].x, weights.empty() ? nullptr : &weights[size_t(j * count[0])],
                       0);
  }
  template <class Trims>
  void add(RDElement* e, Trims trims) const {
    rd_beginBSplineSurface(e);
    define(e);
    trims();
    rd_endBSplineSurface(e);
  }
  void add(RDElement* e) const {
    add(e, [] {});
  }

  // Visits the points of an even grid with their u and v, from 0 to 1, by the recurrence of the basis functions. Not
  // for closed directions.
  template <class F>
  void forEachPoint(int steps, F visit) const {
    std::vector<std::vector<double>> bu;
    for (int i = 0; i <= steps; ++i) bu.push_back(basis(0, double(i) / steps));
    for (int j = 0; j <= steps; ++j)
      walkRow(double(j) / steps, bu, [&](Vec3d p, size_t i) { visit(p, Vec2d{double(i) / steps, double(j) / steps}); });
  }
  Vec3d point(double u, double v) const {
    Vec3d found;
    walkRow(v, {basis(0, u)}, [&](Vec3d p, size_t) { found = p; });
    return found;
  }

  HostSurface mapped(const std::function<Vec3d(Vec3d)>& f) const {
    HostSurface s = *this;
    for (Vec3d& p : s.poles) p = f(p);
    return s;
  }

 private:
  template <class F>
  void walkRow(double v, const std::vector<std::vector<double>>& bases, F visit) const {
    const std::vector<double> bv = basis(1, v);
    const size_t columns = size_t(count[0]);
    std::vector<Vec3d> row(columns);
    std::vector<double> rowWeights(columns);
    for (size_t at = 0; at < poles.size(); ++at) {
      const double b = bv[at / columns] * (weights.empty() ? 1 : weights[at]);
      row[at % columns] += poles[at] * b, rowWeights[at % columns] += b;
    }
    for (size_t k = 0; k < bases.size(); ++k) {
      Vec3d sum;
      double weight = 0;
      for (size_t i = 0; i < columns; ++i) sum += row[i] * bases[k][i], weight += rowWeights[i] * bases[k][i];
      visit(sum * (1 / weight), k);
    }
  }

  std::vector<double> basis(size_t k, double t) const {
    std::vector<double> all = knots[k];
    all.insert(all.begin(), all.front()), all.push_back(all.back());
    const double x = all.front() + t * (all.back() - all.front());
    const size_t degree = size_t(order[k]) - 1, n = size_t(count[k]);
    std::vector<double> b(all.size() - 1);
    size_t span = degree;
    while (span + 1 < n && x >= all[span + 1]) ++span;
    b[span] = 1;
    for (size_t d = 1; d <= degree; ++d)
      for (size_t i = 0; i + d + 1 < all.size(); ++i) {
        const double left = all[i + d] - all[i], right = all[i + d + 1] - all[i + 1];
        b[i] = (left > 0 ? (x - all[i]) / left * b[i] : 0) + (right > 0 ? (all[i + d + 1] - x) / right * b[i + 1] : 0);
      }
    b.resize(n);
    return b;
  }
};

// Open knots with even steps.
inline std::vector<double> evenKnots(int order, int count) {
  std::vector<double> knots(size_t(order - 1), 0.0);
  for (int i = 1; i <= count - order; ++i) knots.push_back(double(i) / (count - order + 1));
  knots.insert(knots.end(), size_t(order - 1), 1.0);
  return knots;
}

// A net over the unit square.
inline HostSurface sheet(int order, int count, const std::function<double(double, double)>& height) {
  HostSurface s{{order, order}, {count, count}, {}, {}, {}, {evenKnots(order, count), evenKnots(order, count)}};
  for (int j = 0; j < count; ++j)
    for (int i = 0; i < count; ++i) {
      const double x = double(i) / (count - 1), y = double(j) / (count - 1);
      s.poles.push_back({x, y, height(x, y)});
    }
  return s;
}

// A circle around the z axis, times a profile of x and z.
inline HostSurface revolved(const std::vector<Vec2d>& profile, const std::vector<double>& profileWeights,
                            const std::vector<double>& profileKnots) {
  const double corner = M_SQRT1_2;
  HostSurface s{{3, 3}, {9, int(profile.size())}, {}, {}, {}, {}};
  s.knots = {std::vector<double>{0, 0, 0.25, 0.25, 0.5, 0.5, 0.75, 0.75, 1, 1}, profileKnots};
  const Vec2d circle[] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}, {0, -1}, {1, -1}, {1, 0}};
  for (size_t j = 0; j < profile.size(); ++j)
    for (size_t i = 0; i < 9; ++i) {
      s.poles.push_back({circle[i].x * profile[j].x, circle[i].y * profile[j].x, profile[j].y});
      s.weights.push_back((i % 2 ? corner : 1) * profileWeights[j]);
    }
  return s;
}
inline HostSurface unitSphere() {
  const double w = M_SQRT1_2;
  return revolved({{0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}}, {1, w, 1, w, 1}, {0, 0, 0.5, 0.5, 1, 1});
}
