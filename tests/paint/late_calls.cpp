// Objects of a host that live until the end of the program may still call the library.
#include <gtest/gtest.h>

#include "tests/view/scene.h"

namespace {

struct Application {
  Scene* scene = nullptr;
  void (*call)(Scene&) = nullptr;
  ~Application() {
    if (call) call(*scene);
  }
} application;

void endWith(void (*call)(Scene&)) {
  application.scene = new Scene;
  const uint32_t texel = 0xFF8080;
  rd_defineTexture(3, "t", 1, 1, 0, 0, &texel);
  rd_addBackdrop(application.scene->view, 3);
  application.scene->square(red, 5, 5);
  application.scene->paint();
  application.call = call;
  std::exit(0);
}

TEST(LateCalls, EndWell) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  void (*const calls[])(Scene&) = {
      [](Scene& s) { delete &s; },
      [](Scene& s) { rd_paintFrame(s.view, 9, nullptr, nullptr); },
      [](Scene&) { rd_defineMatSymb(1, 2, 3, 4), rd_deleteTexture(3), rd_deleteAll(); },
  };
  for (const auto call : calls) EXPECT_EXIT(endWith(call), testing::ExitedWithCode(0), "");
}

}  // namespace
