// What the current symbology makes of a wide line: its widths, joins, caps, dashes and texture.
#pragma once

#include <array>
#include <cstddef>

#include "base/vec.h"

struct RDDrawContext;
struct TextureRecord;

// By how much the view stretches heights: there widths and dashes in pixels are laid out, where pixels are square.
float stretchOf(const RDDrawContext& context);

// What of a way in view coordinates counts for the length of a line: widths in pixels go with distances as they are
// seen.
struct LineMeasure {
  const bool worldWidths;
  const float stretch;
  explicit LineMeasure(const RDDrawContext& context);
  template <class T>
  Vec3<T> operator()(Vec3<T> way) const {
    return worldWidths ? way : Vec3<T>{way.x, way.y * T(stretch), 0};
  }
};

struct StrokeStyle {
  // Widths, as half widths in view units.
  bool worldWidths = false, tapered = false;
  float halfWidthStart = 0, halfWidthEnd = 0, maxHalfWidth = 0;
  float taperSlope = 0;
  float leastHalfWidth = 0;  // of world widths as they are seen; in a perspective view per unit of depth
  bool perspective = false, facesEye = true;
  Vec3f eye{0, 0, 1};    // towards the viewer, where the ribbon does not follow each point
  float tolerance2 = 0;  // squared length below which points fall together
  float stretch = 1;     // of the heights on which the ribbon is laid out

  bool roundJoins = true, miterJoins = false, bevelJoins = false;
  float miterCosine = -0.5f, miterReachIn = 0, miterReachOut = 0;
  bool squareCaps = false, pointedCaps = false, roundCaps = false;
  bool anyJoin() const { return roundJoins || miterJoins || bevelJoins; }
  enum class Join { None, Bevel, Mitre, Round };
  Join joinAt(float cosine) const;  // of the turn
  bool anyCap() const { return squareCaps || pointedCaps || roundCaps; }

  // Along the line a vertex has u and q: u / q counts the periods of its pattern.
  static constexpr float mostPeriods = 1e6f;  // floats lose the dashes behind them
  enum class Fill { Plain, Texture, Dashes } fill = Fill::Plain;
  TextureRecord* texture = nullptr;
  std::array<float, 34> dashEnds{};  // shares of the period at which a dash or a gap ends
  size_t dashCount = 0;
  float uScale = 0;       // of distances
  float qScale = 0;       // of the half width; q is 1 where dashes have the same length all along
  bool onScreen = false;  // distances are those that are seen in perspective

  bool isGap(float period) const;

  // `length` is that of the whole line, 0 when nobody measured it.
  StrokeStyle(const RDDrawContext& context, float length);
};
