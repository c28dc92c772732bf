// Clip definitions as hosts give them, which can tell what is inside; and dice.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <initializer_list>
#include <random>
#include <vector>

#include "base/vec.h"
#include "rendara/displaylist.h"

// A host's clip definition, built piece by piece.
class Definition {
 public:
  struct HalfSpace {
    double x, y, z, d;
    bool shared = false;
  };
  using Piece = std::vector<HalfSpace>;

  Definition() = default;
  Definition(std::initializer_list<Piece> list) {
    for (const Piece& piece : list) add(piece);
  }

  void add(const Piece& piece) {
    pieces.push_back(piece);
    auto& memory =
        memory_.emplace_back(sizeof(ClipDefinitionPiece) / 8 + 1 + piece.size() * sizeof(ClipDefinitionPlane) / 8);
    auto* host = reinterpret_cast<ClipDefinitionPiece*>(memory.data());
    host->count = int32_t(piece.size());
    for (size_t i = 0; i < piece.size(); ++i)
      host->planes[i] = {{piece[i].x, piece[i].y, piece[i].z}, piece[i].d, piece[i].shared};
    if (memory_.size() > 1) reinterpret_cast<ClipDefinitionPiece*>(memory_[memory_.size() - 2].data())->next = host;
  }
  const ClipDefinitionPiece* host() const {
    return memory_.empty() ? nullptr : reinterpret_cast<const ClipDefinitionPiece*>(memory_[0].data());
  }

  // How far inside a point is; negative outside.
  double depth(const Vec3d& p) const {
    double best = -INFINITY;
    for (const Piece& piece : pieces) {
      double least = INFINITY;
      for (const HalfSpace& h : piece)
        least = std::min(least, (h.x * p.x + h.y * p.y + h.z * p.z - h.d) / std::hypot(h.x, h.y, h.z));
      best = std::max(best, least);
    }
    return best;
  }
  // In how many pieces it lies.
  size_t count(const Vec3d& p) const {
    size_t n = 0;
    for (const Piece& piece : pieces) {
      bool in = true;
      for (const HalfSpace& h : piece) in &= h.x * p.x + h.y * p.y + h.z * p.z >= h.d;
      n += in;
    }
    return n;
  }

  std::vector<Piece> pieces;

 private:
  std::vector<std::vector<uint64_t>> memory_;
};

// x, y within a rectangle.
inline Definition::Piece rectangle(double x0, double y0, double x1, double y1) {
  return {{1, 0, 0, x0}, {-1, 0, 0, -x1}, {0, 1, 0, y0}, {0, -1, 0, -y1}};
}

// Random numbers that a failing test names; ROUNDS makes it run longer.
struct Dice {
  uint32_t seed = std::getenv("SEED") ? uint32_t(std::atoi(std::getenv("SEED"))) : 1;
  int rounds = std::getenv("ROUNDS") ? std::atoi(std::getenv("ROUNDS")) : 1;
  std::mt19937 engine{seed};
  double operator()(double low, double high) { return std::uniform_real_distribution<double>(low, high)(engine); }
  size_t below(size_t n) { return std::uniform_int_distribution<size_t>(0, n - 1)(engine); }
};
