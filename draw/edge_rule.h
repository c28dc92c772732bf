// How edges and lines are shown in displays that draw edges, and over glass in all: whole where their middle is seen,
// and nowhere else. The same on every back end:
//
// 1. Faces are painted once, at their true depth.
// 2. Lines that test their depth wait. They are painted when the faces are there: at the end of a frame or of a pass,
//    and before anything that could not be told from the faces afterwards.
// 3. The picture is asked once a pixel along the middle of a line whether that is seen, before any line is painted. It
//    is where its depth is not behind that of the picture, there or in the pixel beside it when it runs between two.
//    Else the surface that the picture has there goes on to the exact place, on either side as the neighbouring pixels
//    tell, and the side that lies farther back counts: the line is seen unless that surface is in front by more than it
//    rises over `pixelsOfRise`. Where something nearer begins beside the pixel, its depth does not tell how the surface
//    goes on to the other side.
// 4. A pixel between two that are seen is seen, and one between two that are not is not: so the answers of three
//    neighbours decide.
// 5. What is seen is painted in its full width, without a depth test, and ends square where it goes on hidden; the rest
//    in the style of hidden edges, below all that is seen, or not at all.
// 6. Lines come in the order in which they were drawn. But what of them runs along behind a nearer line, or ends there,
//    comes before all else that is seen: see draw/line_depths.h. Those of nearer layers come later.
//
// So of a line and a face in one plane the line is on top, whichever comes first.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>

namespace edgeRule {

constexpr float pixelsOfRise = 1;     // with less, lines on their own faces have gaps
constexpr float pixelsOfBend = 2;     // how many times steeper a surface gets from pixel to pixel, as at round contours
constexpr float rounding = 0x1p-21f;  // of depths, as a part of them
constexpr int margin = 16;            // pixels around a part of a picture in which its lines, up to 25 wide, ask
constexpr int marginOverGlass = 3;    // the same in displays without edges, where each pixel of a wide line asks

// By how much two draws of one plane may find another depth there, for depths like this one. Many draws have the same.
inline float roundingAround(float depth) { return std::ldexp(2 * rounding, std::ilogb(depth)); }

// Whether so many pixels of a line, which nearer ones cover, go below these. Where lines only cross they do not.
// `ends`: one of its segments does so there, or it goes on hidden, `around` pixels farther on at most.
constexpr size_t around = 4;
constexpr bool goesBelow(size_t pixels, bool ends) { return ends || pixels > 4; }

// Along a column or a row: how the depths rise from pixel to pixel around one, and how far beside it the place lies, at
// most half a pixel. Larger depths are nearer to the eye.
struct Rises {
  float farBefore, before, after, farAfter;
};
struct Surface {
  float goesOn = 0;  // how much nearer it is at the place
  float rises = 0;   // over a pixel
  float next = 0;    // the depth of the pixel beside it, when the place lies between two

  Surface(float here, const Rises& r, float beside) {
    const bool back = beside < 0;
    const float beyond = back ? r.after : r.before, further = back ? r.farAfter : r.farBefore;
    goesOn = std::min((back ? r.before : r.after) * beside,
                      std::max(beyond * beside, -pixelsOfBend * std::abs(further * beside)));
    rises = std::min(std::abs(r.before), std::abs(r.after));
    next = std::abs(beside) < 0.25f ? here : back ? here - r.before : here + r.after;
  }
};

// Whether a place on a line is seen, by its depth and the depth of the picture in its pixel. `across` and `down` give
// the surface there, and are asked only when they count.
template <class Across, class Down>
bool isSeen(float depth, float here, Across across, Down down) {
  if (depth >= here) return true;
  const Surface x = across(), y = down();
  const float rounded = depth + std::abs(here) * rounding;  // depths behind the scene are negative
  if (rounded >= std::min(x.next, y.next)) return true;
  return rounded + pixelsOfRise * (x.rises + y.rises) >= here + x.goesOn + y.goesOn;
}

}  // namespace edgeRule
