// A host of 32 bits, whose process has few addresses left for the library.
#ifndef _WIN64
#include <gtest/gtest.h>

#include <vector>

#include "tests/support/bound_view.h"

// Last, for its macros are plain words.
#include <windows.h>

namespace {

// All but some megabytes.
class Taken {
 public:
  explicit Taken(size_t left) {
    constexpr size_t piece = 1 << 20;
    while (void* const place = VirtualAlloc(nullptr, piece, MEM_RESERVE, PAGE_NOACCESS)) all_.push_back(place);
    for (; left && !all_.empty(); --left, all_.pop_back()) VirtualFree(all_.back(), 0, MEM_RELEASE);
  }
  ~Taken() {
    for (void* const place : all_) VirtualFree(place, 0, MEM_RELEASE);
  }
  Taken(const Taken&) = delete;

 private:
  std::vector<void*> all_;
};

TEST(Memory, LargePicturesAndMeshesThatDoNotFitAreLeftOut) {
  constexpr int side = 2000, columns = 500;
  std::vector<double> points;
  std::vector<int32_t> faces;
  for (int y = 0; y < columns; ++y)
    for (int x = 0; x < columns; ++x) {
      points.insert(points.end(), {x * 4.0, y * 4.0, double(x * y % 7)});
      const int at = y * columns + x + 1;
      if (x && y) faces.insert(faces.end(), {at - columns - 1, at - columns, at, at - columns - 1, at, at - 1});
    }
  BoundView bound(side, side);
  const auto addMesh = [&] {
    bound.element(rd_defineMatSymb(0, 0xFFC080, 1, 0), [&](RDElement* e) {
      rd_addIndexedPolys(e, 3, int32_t(faces.size()), faces.data(), nullptr, nullptr, points.data(), nullptr, nullptr,
                         nullptr, 0);
    });
  };
  {
    const Taken taken(10);
    EXPECT_EQ(rd_paintFrame(bound.view, 9, nullptr, nullptr), 12);
    addMesh();
  }
  EXPECT_EQ(rd_paintFrame(bound.view, 9, nullptr, nullptr), 0);
  EXPECT_EQ(bound.picture().count(0), 0u);
  addMesh();
  EXPECT_EQ(rd_paintFrame(bound.view, 9, nullptr, nullptr), 0);
  EXPECT_GT(bound.picture().count(0), 1000u);
}

}  // namespace
#endif
