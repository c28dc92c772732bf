// A host on Windows whose callbacks throw, and that ends when it likes.
#include <gtest/gtest.h>

#include <stdexcept>
#include <thread>

#include "tests/support/bound_view.h"

// Last, for its macros are plain words.
#include <windows.h>

namespace {

RDElement* addSquare(BoundView& bound) {
  return bound.element(rd_defineMatSymb(0, 0xFFC080, 1, 0), [](RDElement* e) {
    const double corners[] = {10, 10, 0, 80, 10, 0, 80, 50, 0, 10, 50, 0};
    rd_addShape(e, 4, corners, 1);
  });
}

// Code of Microsoft's compiler throws what no handler of this one catches. This program has gcc's runtime as a file.
TEST(Callback, MayThrowWhateverItsCompilerMakes) {
  BoundView bound(96, 64);
  addSquare(bound);
  rd_assignPlot(bound.view, 96, 64, 0, 0, 0, 0, 1, 0, 1, 96, 64, nullptr);
  enum Thrown { Nothing, ByMicrosofts, ByGcc };
  static Thrown thrown;
  static int paths;
  const RDExportPath path = [](int32_t, const uint8_t*, const float*, int32_t) {
    constexpr DWORD thrownByMicrosofts = 0xE06D7363;
    ++paths;
    if (thrown == ByMicrosofts) RaiseException(thrownByMicrosofts, EXCEPTION_NONCONTINUABLE, 0, nullptr);
    if (thrown == ByGcc) throw std::runtime_error("no room on the page");
  };
  const auto send = [&](Thrown what) {
    thrown = what, paths = 0;
    return rd_paintExportPlot2(bound.view, 0, nullptr, nullptr, nullptr, path, path, nullptr, nullptr, nullptr, nullptr,
                               nullptr);
  };
  EXPECT_EQ(send(Nothing), 0);
  const int all = paths;
  EXPECT_GT(all, 0);
  for (const Thrown what : {ByMicrosofts, ByGcc}) {
    EXPECT_EQ(send(what), 12) << what;
    EXPECT_EQ(send(Nothing), 0) << what;
    EXPECT_EQ(paths, all) << what;
  }
}

// The system ends all other threads, wherever they are, before the library hears of it.
TEST(Process, EndsWhileAnotherThreadPaints) {
  static BoundView& bound = *new BoundView(320, 240);
  addSquare(bound);
  std::thread([] {
    for (;;) bound.paint();
  }).detach();
  Sleep(100);
}

}  // namespace
