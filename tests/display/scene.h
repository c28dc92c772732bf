// A view without a window: a clip, a display context and the effects calls it makes.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <random>
#include <vector>

#include "display/clip_compile.h"
#include "display/display_context.h"
#include "tests/support/recording_fx.h"
#include "view/draw_context.h"

// How often memory was taken from the heap so far.
extern size_t allocations;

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

struct Scene {
  RDRenderState view;
  RDDrawContext context;
  RecordingFx fx;
  PlaneSetPool pool;
  DisplayContext display{context};

  enum Kind { Parallel, Perspective, Flat };

  // Sees 100 x 100 units around the origin on 100 x 100 pixels, in a parallel view from z = 100 on down.
  explicit Scene(Kind kind = Parallel) {
    context.renderState = &view;
    context.fx = &fx;
    context.displayContext = &display;
    view.view2d = kind == Flat;
    view.def.perspective = kind == Perspective;
    view.def.xMin = view.def.yMin = -50;
    view.def.xMax = view.def.yMax = 50;
    view.def.near = kind == Perspective ? 10 : -100;
    view.def.far = kind == Perspective ? 300 : 100;
    view.def.distance = 100;
    view.pixelsPerUnit[0] = view.pixelsPerUnit[1] = 1;
    look(Mat3d(), kind == Perspective ? Vec3d{0, 0, 100} : Vec3d());
  }
  // The rows take world directions to those of the view.
  void look(const Mat3d& rows, const Vec3d& origin) {
    for (size_t i = 0; i < 3; ++i) {
      for (size_t k = 0; k < 3; ++k) view.def.rows[i][k] = rows[i][k];
      view.def.origin[i] = origin[i];
    }
    Placement& placement = context.placement;
    placement.rotationD = rows;
    placement.rotation = placement.normalMatrix = to<float>(rows);
    placement.translation = rows * -origin;
    placement.originView = to<float>(placement.translation);
  }
  // Clips by all definitions at once and returns the complexity.
  uint32_t clip(std::initializer_list<const Definition*> definitions, uint32_t mode = 0) {
    PlaneSet* chain = nullptr;
    uint32_t group = 0;
    for (const Definition* definition : definitions) {
      PlaneSet* head = compileClip(definition->host(), pool);
      for (PlaneSet* plane = head; plane; plane = plane->next) {
        plane->groupId = group;
        if (plane->next) continue;
        plane->next = chain;
        break;
      }
      if (head) chain = head;
      ++group;
    }
    const uint32_t complexity = display.buildPaintClip(chain, mode);
    display.clipMode = 0x10000000;
    return complexity;
  }
  Vec3d toView(const Vec3d& p) const { return context.placement.rotationD * p + context.placement.translation; }
};

inline Mat3d turned(double x, double z) {
  const Mat3d aroundX{{{1, 0, 0}, {0, std::cos(x), -std::sin(x)}, {0, std::sin(x), std::cos(x)}}};
  const Mat3d aroundZ{{{std::cos(z), -std::sin(z), 0}, {std::sin(z), std::cos(z), 0}, {0, 0, 1}}};
  return aroundX * aroundZ;
}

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
