// What a draw does beside lines, points and characters that wait for the faces.
#include "kelvor/late_turn.h"

#include <gtest/gtest.h>

using namespace kelvor;

TEST(LateTurn, TellsWhatWaitsWhatJoinsAndWhatComesAfterThem) {
  const DrawTurn now, waits{.when = DrawTurn::AfterFaces}, awaitsLights{.when = DrawTurn::AfterLights},
      inOrder{.pass = Pass::InOrder, .when = DrawTurn::InOrder},
      later{.when = DrawTurn::AfterFaces, .comesLater = true},
      asks{.when = DrawTurn::AfterFaces, .asks = DrawTurn::Middle};
  using enum LateTurn::Does;
  using enum LateTurn::Where;
  constexpr LateTurn none, late{Waits}, first{Follows, Anywhere}, over{Follows, InPlace}, among{Waits, InPlace};
  const struct {
    const char* what;
    DrawTurn turn;
    LateTurn soft, hardPoints, faces, solids, picture;
  } cases[] = {
      {"a list by depth", waits, late, {Waits, Anywhere}, {Waits, InPlane}, none, among},
      {"a list with nothing behind its lines", now, none, none, none, none, over},
      {"a later pass", later, late, {Waits, Anywhere}, {Waits, InPlane}, none, over},
      {"a picture with shadows", awaitsLights, late, late, none, none, none},
      {"what keeps its order", inOrder, first, first, first, first, first},
      {"what asks the faces", asks, none, none, none, none, none},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(lateTurnOf(c.turn, Soft, false), c.soft) << "soft sides in " << c.what;
    EXPECT_EQ(lateTurnOf(c.turn, HardPoints, false), c.hardPoints) << "points in " << c.what;
    EXPECT_EQ(lateTurnOf(c.turn, Faces, false), c.faces) << "faces in " << c.what;
    EXPECT_EQ(lateTurnOf(c.turn, Solids, false), c.solids) << "solids in " << c.what;
    EXPECT_EQ(lateTurnOf(c.turn, Faces, true), c.picture) << "pictures that show through in " << c.what;
  }
  EXPECT_EQ(lateTurnOf(waits, Solids, true), over) << "a solid under such a picture";
}
