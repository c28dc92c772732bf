// A picture repainted in pieces is the picture painted at once, pixel by pixel.
#include <gtest/gtest.h>

#include <random>

#include "base/point_array.h"
#include "tests/kelvor/painter.h"

namespace {

struct Scene : Painter {
  std::mt19937 random;

  Scene(unsigned seed, bool inPerspective) : Painter(97, 71), random(seed) {
    if (inPerspective) perspective(1, 0.75f, 0.1f, 100);
  }
  float value(float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); }
  bool one(unsigned n) { return random() % n == 0; }

  // Lines of all kinds, points and faces, some of them beyond the view.
  void draw() {
    static constexpr uint32_t patterns[] = {0, 0xFF18FF18, 0x80808080, 0xF0F3F0F7};
    for (int i = 0; i < 40; ++i) {
      const size_t n = 2 + random() % 7;
      std::vector<Vec3f> points(n), colours(n);
      for (Vec3f& p : points)
        p = state.def.perspective ? Vec3f{value(-4, 4), value(-3, 3), value(-5, 0.5f)}
                                  : Vec3f{value(-30, 130), value(-30, 100), value(-1, 0)};
      for (Vec3f& c : colours) c = {value(0, 1), value(0, 1), value(0, 1)};
      if (one(3)) points[1].y = points[0].y;
      setColor(value(0, 1), value(0, 1), value(0, 1), value(0.2f, 1));
      one(2) ? kelvor->look().blends = true : kelvor->look().blends = false;
      kelvor->look().style = patterns[random() % 4];
      kelvor->look().width = one(3) ? int(random() % 12) : 1;
      kelvor->look().smoothing = Look::Smoothing(one(2)), state.anchorPatterns = one(4),
      state.edgePatternScale = value(1, 4);
      kelvor->setVertexArrays(n, points.data(), nullptr, one(3) ? colours.data() : nullptr);
      const uint16_t triangle[] = {0, 1, uint16_t(n - 1)};
      if (one(6))
        kelvor->drawPoints();
      else if (one(8))
        kelvor->drawIndexed(3, 3, triangle);
      else
        kelvor->drawLineStrings(one(4) * LineFlag::Segments);
    }
  }
};

TEST(Scissor, PiecesJoin) {
  for (unsigned seed = 0; seed < 60; ++seed) {
    Scene whole(seed, seed % 3 == 0), pieces(seed, seed % 3 == 0);
    whole.draw();
    const int x = 1 + int(seed * 7 % 95), y = 1 + int(seed * 11 % 69);
    for (const auto& [left, right] : {std::pair{0, x}, {x, whole.width}})
      for (const auto& [top, bottom] : {std::pair{0, y}, {y, whole.height}}) {
        pieces.random.seed(seed);
        pieces.kelvor->scissorOn(left, top, right, bottom);
        pieces.draw();
      }
    size_t different = 0;
    for (size_t i = 0; i < whole.word.size(); ++i)
      different += whole.word[i] != pieces.word[i] || whole.depth[i] != pieces.depth[i];
    EXPECT_EQ(different, 0u) << "seed " << seed << ", cut at " << x << ", " << y;
  }
}

}  // namespace
