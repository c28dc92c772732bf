// Random drawings in filled clips and clips of planes that lie within each other. SEED begins with another one, ROUNDS
// makes more of them.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <vector>

#include "tests/display/definition.h"
#include "tests/support/exported_picture.h"
#include "tests/support/sharp_lines.h"
#include "tests/view/scene.h"

namespace {

constexpr int width = 160, height = 120;
constexpr double ahead[] = {0.5, 0.3, -0.8};

// A simple outline, mostly not convex.
struct Star {
  std::vector<Vec2d> corners;

  Star(Dice& dice, double reach, bool convex = false) {
    const Vec2d centre{dice(50, 110), dice(40, 80)};
    const size_t n = 3 + dice.below(convex ? 4 : 7);
    const double turn = dice(0, 6), least = convex ? 1 : 0.35, size = dice(0.5, 1) * reach;
    for (size_t i = 0; i < n; ++i) {
      const double angle = turn + 2 * M_PI * double(i) / double(n), r = size * dice(least, 1.0001);
      corners.push_back(centre + Vec2d{std::cos(angle), std::sin(angle)} * r);
    }
  }
  void add(RDElement* e, double z = 0) const {
    std::vector<double> points;
    for (const Vec2d p : corners) points.insert(points.end(), {p.x, p.y, z});
    rd_addShape(e, int32_t(corners.size()), points.data(), 1);
  }
  // How far inside the outline a point is; negative outside.
  double depth(Vec2d p) const {
    bool inside = false;
    double least = HUGE_VAL;
    for (size_t i = 0, j = corners.size() - 1; i < corners.size(); j = i++) {
      const Vec2d a = corners[j], way = corners[i] - a;
      if ((a.y > p.y) != (corners[i].y > p.y) && p.x < a.x + way.x * (p.y - a.y) / way.y) inside = !inside;
      const double t = std::clamp(dot(p - a, way) / dot(way, way), 0.0, 1.0);
      least = std::min(least, length(a + way * t - p));
    }
    return inside ? least : -least;
  }
  // Of a convex one.
  Definition definition() const {
    Definition::Piece piece;
    for (size_t i = 0; i < corners.size(); ++i) {
      const Vec2d a = corners[i], way = corners[(i + 1) % corners.size()] - a, in = Vec2d{-way.y, way.x};
      piece.push_back({in.x, in.y, 0, dot(in, a)});
    }
    return {piece};
  }
};

struct Clip {
  Star shape;
  size_t around;  // the clip that it lies in, counted from 1; 0: none
  bool filled;
};

// A unit a pixel, y up, seen from above.
struct Drawing : Scene {
  Drawing() : Scene(width, height) {
    const double p0[] = {0, 0, -100}, p1[] = {width, 0, -100}, p2[] = {0, height, -100}, p3[] = {0, 0, 100};
    rd_defineFrustum(view, p0, p1, p2, p3, 1);
  }
};

std::vector<Clip> randomClips(Dice& dice, size_t most) {
  std::vector<Clip> clips;
  for (size_t i = 0, n = 1 + dice.below(most); i < n; ++i) {
    const bool filled = dice.below(4) != 0;
    clips.push_back({Star(dice, 70, !filled), dice.below(i + 1), filled});
  }
  return clips;
}

void define(Scene& scene, const std::vector<Clip>& clips) {
  for (uint32_t id = 1; id <= clips.size(); ++id) {
    const Clip& clip = clips[id - 1];
    if (!clip.filled) {
      const Definition planes = clip.shape.definition();
      rd_defineTransClip(scene.view, id, 0, nullptr, 0, planes.host());
      continue;
    }
    RDElement* const e = rd_beginElement(scene.cache, 1000 + id, nullptr);
    clip.shape.add(e);
    rd_endElement(e);
    rd_defineTransClipFill(scene.view, id, 0, nullptr, 0, e);
  }
}

template <class Draw>
void drawIn(Scene& scene, const std::vector<Clip>& clips, size_t clip, Draw draw) {
  std::vector<uint32_t> ids;
  for (; clip; clip = clips[clip - 1].around) ids.push_back(uint32_t(clip));
  for (size_t i = ids.size(); i-- > 0;) rd_pushTransClip(scene.view, ids[i]);
  draw();
  rd_popAll(scene.view);
}

}  // namespace

TEST(ClipScenes, ShowWhatLiesInAllClips) {
  Dice dice;
  for (int round = 0; round < 25 * dice.rounds; ++round) {
    const std::vector<Clip> clips = randomClips(dice, 6);
    std::vector<Clip> areas;
    for (size_t i = 0, n = 3 + dice.below(6); i < n; ++i)
      areas.push_back({Star(dice, 80), dice.below(clips.size() + 1), false});
    const bool hidesLines = dice.below(2);
    Drawing scene;
    if (hidesLines) rd_viewRasterHLine(scene.view, 0, 1);
    define(scene, clips);
    for (size_t i = 0; i < areas.size(); ++i)
      drawIn(scene, clips, areas[i].around, [&] {
        scene.element(rd_defineMatSymb(red, red, 1, 0), [&](RDElement* e) { areas[i].shape.add(e, double(i)); });
      });
    const Picture picture = scene.paint();
    const auto isShown = [&](Vec2d p, double& nearest) {
      bool shown = false;
      const auto contains = [&](const Star& shape) {
        const double depth = shape.depth(p);
        nearest = std::min(nearest, std::abs(depth));
        return depth > 0;
      };
      for (const Clip& area : areas) {
        bool inside = contains(area.shape);
        for (size_t clip = area.around; clip; clip = clips[clip - 1].around) inside &= contains(clips[clip - 1].shape);
        shown |= inside;
      }
      return shown;
    };
    for (int y = 2; y < height; y += 3)
      for (int x = 2; x < width; x += 3) {
        const double at[] = {x + 0.5, y + 0.5};
        double nearest = HUGE_VAL;
        const bool shown = isShown({at[0], height - at[1]}, nearest);
        if (nearest < 4) continue;
        ASSERT_EQ(picture.at(x, y) != seenWhite, shown)
            << x << ' ' << y << ", round " << round << ", seed " << dice.seed;
        if ((x + y) % 5) continue;
        rd_bookmark(scene.view, 0, 0);
        ASSERT_EQ(rd_locate(scene.view, at, 0.1, 0, nullptr, nullptr) != 0, shown)
            << "by a click on " << x << ' ' << y << ", round " << round << ", seed " << dice.seed;
        rd_bookmark(scene.view, 0, 1);
      }
  }
}

// Lines wait for faces, under whatever clips both lie, and whenever the host stops the paint.
TEST(ClipScenes, LookTheSameHoweverTheyArePainted) {
  Dice dice;
  for (int round = 0; round < 12 * dice.rounds; ++round) {
    const std::vector<Clip> clips = randomClips(dice, 4);
    Drawing scene;
    const size_t display = dice.below(4);
    if (display == 0) rd_viewRasterHLine(scene.view, 0, uint32_t(dice.below(2)));
    if (display == 1) rd_viewSmooth(scene.view, 0, 1);
    if (display == 2) {
      const float bright[] = {1, 1, 1};
      rd_viewPhong(scene.view, 0, 0x80000001);
      rd_addSolarLight(scene.view, bright, ahead);
    }
    sharpenOnDevices(scene.view);
    define(scene, clips);
    for (size_t i = 0, n = 4 + dice.below(8); i < n; ++i)
      drawIn(scene, clips, dice.below(clips.size() + 1), [&] {
        const uint32_t colour = 0x404040 + uint32_t(i) * 0x0F1F0F;
        scene.element(rd_defineMatSymb(colour, colour, int32_t(1 + 2 * dice.below(3)), 0), [&](RDElement* e) {
          if (dice.below(2)) return Star(dice, 60).add(e, dice(-5, 5));
          const double ends[] = {dice(0, 60), dice(0, 120), dice(-5, 5), dice(100, 160), dice(0, 120), dice(-5, 5)};
          rd_addLineStrip(e, 2, ends);
        });
      });
    SCOPED_TRACE(testing::Message() << "display " << display << ", round " << round << ", seed " << dice.seed);
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    const Picture whole = scene.picture();
    int32_t status = rd_timedPaint(scene.view, 9, nullptr, nullptr, 1, 0);
    while (status == 100) status = rd_timedPaint(scene.view, 9, nullptr, nullptr, 0, 0);
    rd_paintLast(scene.view, 9, nullptr, nullptr);
    EXPECT_LE(scene.picture().differences(whole, 8), 3u) << "in steps";
    const double corner[] = {40, 30}, size[] = {70, 50};
    rd_paint(scene.view, 9, corner, size, 1), rd_paintLast(scene.view, 9, nullptr, nullptr);
    EXPECT_LE(scene.picture().differences(whole, 8), 3u) << "a part of it";
  }
}

// Exports of hidden lines have them where the window does.
TEST(ClipScenes, HideLinesInExports) {
  Dice dice;
  for (int round = 0; round < 8 * dice.rounds; ++round) {
    const std::vector<Clip> clips = randomClips(dice, 3);
    Drawing scene;
    rd_viewRasterHLine(scene.view, 0, 1);
    define(scene, clips);
    for (size_t i = 0; i < 6; ++i)
      drawIn(scene, clips, dice.below(clips.size() + 1), [&] {
        scene.element(rd_defineMatSymb(0, 0xFFFFFF, 1, 0), [&](RDElement* e) {
          if (i % 2) return Star(dice, 60).add(e, double(i));
          const double ends[] = {dice(0, 60), dice(0, 120), 2.5, dice(100, 160), dice(0, 120), 2.5};
          rd_addLineStrip(e, 2, ends);
        });
      });
    const Picture painted = scene.paint(), exported = exportedPicture(scene, false);
    EXPECT_LE(strays(exported, painted, false), 6) << "round " << round << ", seed " << dice.seed;
    EXPECT_LE(strays(painted, exported, false), 6) << "round " << round << ", seed " << dice.seed;
  }
}

// A plate in two clips casts the shadow of what lies in both.
TEST(ClipScenes, CastTheShadowOfWhatIsSeen) {
  const auto rectangle = [](Scene& scene, uint32_t colour, double x, double y, double w, double h, double z) {
    const double points[] = {x, y, z, x + w, y, z, x + w, y + h, z, x, y + h, z};
    RDElement* const e = rd_beginElement(scene.cache, scene.nextId++, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(colour, colour, 1, 0));
    rd_addShape(e, 4, points, 1);
    rd_endElement(e);
    return e;
  };
  Picture seen[2];
  for (const bool clipped : {false, true}) {
    Drawing scene;
    const float bright[] = {1, 1, 1};
    rd_viewPhong(scene.view, 0, 0);
    rd_addSolarLight(scene.view, bright, ahead);
    const auto show = [&](RDElement* e) { rd_assignElementToView(scene.view, e, 0); };
    show(rectangle(scene, 0xD0D0D0, 0, 0, width, height, 0));
    if (clipped) {
      rd_defineTransClipFill(scene.view, 1, 0, nullptr, 0, rectangle(scene, 0, 30, 20, 60, 70, 0));
      rd_defineTransClipFill(scene.view, 2, 0, nullptr, 0, rectangle(scene, 0, 55, 40, 70, 70, 0));
      rd_pushTransClip(scene.view, 1), rd_pushTransClip(scene.view, 2);
      show(rectangle(scene, 0x60A0FF, 5, 5, 150, 110, 25));
      rd_popAll(scene.view);
    } else {
      show(rectangle(scene, 0x60A0FF, 55, 40, 35, 50, 25));
    }
    seen[clipped] = scene.paint();
  }
  EXPECT_LE(seen[0].differences(seen[1], 24), 60u) << "but for pixels along the borders";
  size_t dark = 0;
  for (const uint32_t p : seen[1].pixels) dark += (p >> 8 & 255) < 90;
  EXPECT_GT(dark, 500u);
}
