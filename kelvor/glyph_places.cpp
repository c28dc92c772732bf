#include "kelvor/glyph_places.h"

#include <algorithm>
#include <cmath>

#include "draw/edge_rule.h"
#include "kelvor/uneven_mask.h"

namespace kelvor {
namespace {

constexpr float farthest = 1 << 27;  // pixels, so that whole numbers hold them
constexpr float largestLike = 128;   // pixels of a unit, for which characters are told apart by keys

// How the depth changes from pixel to pixel of a plane through two directions; false when it is seen from its side.
bool slopes(const Vec3f& x, const Vec3f& y, float& dzdx, float& dzdy) {
  const Vec3d a = to<double>(x), b = to<double>(y);  // in small units the products are too large for floats
  const double area = a.x * b.y - a.y * b.x;
  dzdx = float((a.z * b.y - b.z * a.y) / area), dzdy = float((b.z * a.x - a.z * b.x) / area);
  return std::isfinite(dzdx) && std::isfinite(dzdy);
}

// The depth of a character at a pixel. Text on a face in its plane lies on top, as lines do, whichever comes first;
// where both have one depth the order decides. At the front of the view it stays within; where it begins before that,
// the rest is still over its face. `unit`: of which depths are rounded.
float depthOver(float z, float dzdx, float dzdy, float unit) {
  const float rise = std::abs(dzdx) + std::abs(dzdy);
  if (rise == 0) return z;
  const float over = z + edgeRule::pixelsOfRise * rise + edgeRule::rounding * unit;
  return z <= 1 ? std::min(over, 1.0f) : over;
}

}  // namespace

ClipRect GlyphPlace::box(const GlyphShape& shape) const {
  Vec2f low, high;
  if (divided) {
    low = {INFINITY, INFINITY}, high = low * -1.0f;
    shape.forEachCorner([&](Vec2f corner) {
      const Vec2f p = (*this)(corner);
      low = {std::min(low.x, p.x), std::min(low.y, p.y)}, high = {std::max(high.x, p.x), std::max(high.y, p.y)};
    });
  } else {
    const auto extent = [&](float Vec3f::*axis, float& from, float& to) {
      const auto [left, right] = std::minmax({alongX.*axis * shape.low.x, alongX.*axis * shape.high.x});
      const auto [below, above] = std::minmax({alongY.*axis * shape.low.y, alongY.*axis * shape.high.y});
      from = origin.*axis + (left + below), to = origin.*axis + (right + above);
    };
    extent(&Vec3f::x, low.x, high.x), extent(&Vec3f::y, low.y, high.y);
  }
  if (!(std::abs(low.x) + std::abs(high.x) + std::abs(low.y) + std::abs(high.y) < farthest)) return {};
  const float beside = shape.outline ? 0.5f : 0;
  return {int(std::floor(low.x - beside)), int(std::floor(low.y - beside)), int(std::ceil(high.x + beside)),
          int(std::ceil(high.y + beside))};
}

GlyphPlace GlyphKey::place() const {
  return {{float(frame[0]) / steps, float(frame[1]) / steps, 0},
          {float(frame[2]) / steps, float(frame[3]) / steps, 0},
          {float(phaseX) / phases, float(phaseY) / phases, 1}};
}

void GlyphPlaces::begin(const Projection& projection, const GlyphRun& run) {
  projection_ = &projection, run_ = &run;
  clip(run.places);
  if (!run.places.empty()) useFrame(0);
}

void GlyphPlaces::clip(std::span<const Vec3f> points) {
  const size_t n = points.size();
  if (places_.size() < n) clipCodes_.resize(n), places_.resize(n);
  projection_->clip(n, points.data(), places_.data(), clipCodes_.data());
}

LineMiddle GlyphPlaces::onRaster(LineMiddle middle, const PlacedGlyph* left) {
  clip(middle.ends);
  const std::span at(places_.data(), middle.ends.size());
  if (projection_->perspective) {
    for (Vec3f& p : at) p = projection_->divide(p);
    if (middle.nearest) middle.nearest = projection_->depthOf(middle.nearest);
  } else {
    middle.above = projection_->along({0, 0, middle.above}).z;
  }
  for (size_t i = 0; left && i + 1 < at.size(); i += 2) {
    const float over = SegmentRise(at[i + 1] - at[i], left->dzdx, left->dzdy).over;
    at[i].z += over, at[i + 1].z += over;
  }
  middle.ends = at;
  return middle;
}

void GlyphPlaces::useFrame(size_t k) {
  x_ = projection_->along(run_->x[k]), y_ = projection_->along(run_->y[k]);
  if (projection_->perspective) return;
  seen_ = slopes(x_, y_, dzdx_, dzdy_);
  pixels_ = std::max(std::hypot(x_.x, x_.y), std::hypot(y_.x, y_.y));
  small_ = pixels_ < largestLike;
  const auto step = [&](float v) { return int16_t(small_ ? std::lrint(v * GlyphKey::steps) : 0); };
  frame_ = {step(x_.x), step(x_.y), step(y_.x), step(y_.y)};
}

bool GlyphPlaces::find(size_t i, PlacedGlyph& out) {
  if (clipCodes_[i] & ClipCode::NotFinite) return false;
  if (i && run_->x.size() > 1) useFrame(i);
  out.shape = run_->shapes[i];
  return projection_->perspective ? findInPerspective(places_[i], out) : findParallel(i, out);
}

bool GlyphPlaces::findParallel(size_t i, PlacedGlyph& out) const {
  const Vec3f& at = places_[i];
  if (!seen_ || !(std::abs(at.x) + std::abs(at.y) < farthest)) return false;
  out.pixels = pixels_, out.dzdx = dzdx_, out.dzdy = dzdy_;
  // The middle of a pixel lies at a whole place.
  constexpr int phases = GlyphKey::phases;
  const Vec2f from{at.x + 0.5f, at.y + 0.5f};
  if (small_) {
    const int x = int(std::floor(from.x * phases + 0.5f)), y = int(std::floor(from.y * phases + 0.5f));
    out.column = x >> GlyphKey::phaseBits, out.row = y >> GlyphKey::phaseBits;
    out.key = {out.shape->id, uint8_t(x & (phases - 1)), uint8_t(y & (phases - 1)), frame_};
    if (!out.key.glyph) out.ownPlace = out.key.place();
  } else {
    out.column = int(std::floor(from.x)), out.row = int(std::floor(from.y));
    out.key = {};
    out.ownPlace = {x_, y_, {from.x - float(out.column), from.y - float(out.row), 1}};
  }
  out.z = at.z;
  if (dzdx_ == 0 && dzdy_ == 0) return true;
  // Its place lies on a grid, by which characters of one plane would differ in depth.
  const Vec3f moved = projection_->along(run_->places[i] - projection_->inView(at));
  out.z = depthOver(at.z + dzdx_ * (float(out.column) - at.x) + dzdy_ * (float(out.row) - at.y), dzdx_, dzdy_, 1);
  out.z -= dzdx_ * moved.x + dzdy_ * moved.y;
  return true;
}

// Each point of the outline is projected; the depth is that of a plane.
bool GlyphPlaces::findInPerspective(const Vec3f& at, PlacedGlyph& out) const {
  const Projection& p = *projection_;
  const float w = at.z;
  bool isBefore = true;  // the eye
  out.shape->forEachCorner([&](Vec2f corner) { isBefore &= w + x_.z * corner.x + y_.z * corner.y > 0; });
  if (!isBefore) return false;
  // How the place on the raster changes along a direction, times the square of w.
  const auto change = [&](const Vec3f& d) {
    return Vec3f{p.halfWidth * (d.x * w - at.x * d.z), p.halfHeight * (d.y * w - at.y * d.z), -p.depthScale * d.z};
  };
  const Vec3f x = change(x_), y = change(y_), place = p.divide(at);
  if (!slopes(x, y, out.dzdx, out.dzdy) || !(std::abs(place.x) + std::abs(place.y) < farthest)) return false;
  out.pixels = std::max(std::hypot(x.x, x.y), std::hypot(y.x, y.y)) / (w * w);
  out.key = {};
  out.column = int(std::floor(place.x)), out.row = int(std::floor(place.y));
  const float centreX = p.centreX + 0.5f - float(out.column), centreY = p.centreY + 0.5f - float(out.row);
  const auto onRaster = [&](const Vec3f& v) {
    return Vec3f{v.x * p.halfWidth + v.z * centreX, v.y * p.halfHeight + v.z * centreY, v.z};
  };
  out.ownPlace = {onRaster(x_), onRaster(y_), onRaster(at), true};
  // `place` lies on a grid, by which characters of one plane would differ in depth.
  const float besideX = float(out.column) - p.centreX - at.x * p.halfWidth / w;
  const float besideY = float(out.row) - p.centreY - at.y * p.halfHeight / w;
  const float z = place.z + out.dzdx * besideX + out.dzdy * besideY;
  out.z = depthOver(z, out.dzdx, out.dzdy, place.z);
  return true;
}

}  // namespace kelvor
