// Straight edges on a grid, cut where they meet: afterwards no two of them cross or lie over each other.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/vec.h"
#include "kernel/regions/sweep_line.h"

// How often an outline runs along an edge, forth being from left to right.
struct ArrangedEdge {
  uint32_t left = 0, right = 0;  // the places of its ends in the order of points
  int32_t forth = 0, back = 0;
  uint32_t source = 0;  // the caller's number of the edge that it is a part of: the least if there are several
  uint32_t last = 0;    // and the greatest

  uint32_t passes() const { return uint32_t(forth + back); }
};

struct Arrangement {
  std::vector<GridPoint> points;    // in order
  std::vector<uint32_t> given;      // the first point that was placed there, or `none` where edges cross
  std::vector<ArrangedEdge> edges;  // by their left ends, then by the right ones

  // Puts points, in units of the grid, in order; those closer than `reach` become one. `places` says where each went.
  void placePoints(std::span<const Vec2d> at, double reach, std::vector<uint32_t>& places);
  // Adds an edge that an outline runs along once.
  void addEdge(uint32_t from, uint32_t to, uint32_t source);
  // Cuts the edges where they cross or pass a point. New points are put on the grid, so edges move by up to its
  // width. False when there are so many crossings that what they enclose says nothing: then the edges stay.
  bool resolve();
  // Whether an arrangement of so many times as many edges, of which these are a sample, has too many crossings. Chance
  // leaves a sample of 1/n with 1/n^2 of them; 1/n is taken for proof.
  bool isTangled(size_t times);

 private:
  void sortEdges(uint32_t ArrangedEdge::*end);
  // Edges between the same points become one.
  void joinEdges();
  // Returns the new places of all points, those added last.
  std::vector<uint32_t> addPoints(const std::vector<GridPoint>& added);

  bool asGiven_ = true;  // the edges were never cut
};
