// What a draw does beside late ones: see kelvor/late_draws.h.
#pragma once

#include <cstdint>

#include "draw/painting_order.h"

namespace kelvor {

// What is soft fades into what lies behind it. Solids hardly lie in a plane with lines. Characters that slope lie in no
// plane along the screen, whatever their places tell.
enum DrawnKind : int { Faces, Lines = 1, Soft = 2, HardPoints = 4, Solids = 8, Slopes = 16, Texts = 32 };

struct LateTurn {
  enum Does : uint8_t { Nothing, Follows, Waits };  // they are painted first, or it is late, too
  enum Where : uint8_t { Always, Anywhere, InPlace, InPlane };
  Does does = Nothing;
  Where where = Always;  // one of them has to lie for that

  bool operator==(const LateTurn&) const = default;
};
// Of a draw of this kind, which may be a picture that shows through.
inline LateTurn lateTurnOf(const DrawTurn& turn, int kind, bool showsThrough) {
  using enum LateTurn::Does;
  using enum LateTurn::Where;
  if (turn.asks) return {};  // it is kept elsewhere
  // Lights shine on faces alone; the rest waits for that, whatever comes meanwhile.
  if (turn.when == DrawTurn::AfterLights) return {kind & ~Solids ? Waits : Nothing};
  if (!turn.isInScene()) return {Follows, Anywhere};
  const bool mayWait = turn.when == DrawTurn::AfterFaces;
  // It comes after what lies below it, and waits with that for the faces. In later passes these are there.
  if (showsThrough) return {mayWait && kind == Faces && !turn.comesLater ? Waits : Follows, InPlace};
  if (!mayWait || kind == Solids) return {};
  return {Waits, kind & Soft ? Always : kind == Faces ? InPlane : Anywhere};
}

}  // namespace kelvor
