#include "geometry/shapes/text/area_run.h"

#include <algorithm>
#include <array>
#include <span>

#include "display/clip_compile.h"
#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/project.h"
#include "draw/rdfx.h"

AreaRun::AreaRun(RDDrawContext& context, DrawMemory& memory, size_t characters, bool ownFrames)
    : context_(context),
      ownFrames_(ownFrames),
      shapes_(memory->array<const GlyphShape*>(characters)),
      places_(memory->array<Vec3f>(characters)),
      x_(memory->array<Vec3f>(ownFrames ? characters : 1)),
      y_(memory->array<Vec3f>(ownFrames ? characters : 1)) {}

void AreaRun::add(const GlyphShape& shape, const Vec3f& place, const Vec3f& x, const Vec3f& y) {
  const GlyphShape* const seen = visible(shape, place, x, y);
  if (!seen) return;
  const size_t frame = ownFrames_ ? count_ : 0;
  shapes_[count_] = seen, places_[count_] = place, x_[frame] = x, y_[frame] = y;
  ++count_;
}

void AreaRun::draw() {
  const size_t frames = ownFrames_ ? count_ : 1;
  if (count_) context_.fx->glyphs({{shapes_, count_}, {places_, count_}, {x_, frames}, {y_, frames}});
}

const GlyphShape* AreaRun::visible(const GlyphShape& shape, const Vec3f& place, const Vec3f& x, const Vec3f& y) {
  const ViewDefinition& view = context_.renderState->def;
  const bool clipped = context_.displayContext->clipPathMode();
  if (!clipped && !view.perspective) return &shape;
  const auto corner = [&](float a, float b) { return place + x * a + y * b; };
  const std::array corners{corner(shape.low.x, shape.low.y), corner(shape.high.x, shape.low.y),
                           corner(shape.low.x, shape.high.y), corner(shape.high.x, shape.high.y)};
  const FloatBox box = floatBounds({corners.size(), corners.data()});
  if (!clipped && box.max.z <= -view.near) return &shape;

  CutGlyph& cut = cut_.emplace_back(shape);
  bool whole = false;
  const auto addPart = [&](std::span<const ClipPlane* const> planes) {
    sides_.clear();
    const auto addSide = [&](const Vec3d& normal, double least) {
      const auto isInside = [&](const Vec3f& p) { return dot(normal, to<double>(p)) >= least; };
      if (std::ranges::all_of(corners, isInside)) return;
      sides_.push_back({{float(dot(normal, to<double>(x))), float(dot(normal, to<double>(y)))},
                        float(least - dot(normal, to<double>(place)))});
    };
    for (const ClipPlane* plane : planes) addSide(plane->normal, plane->d);
    if (view.perspective) addSide({0, 0, -1}, view.near);
    whole |= sides_.empty();
    cut.addPart(sides_);
  };
  if (clipped)
    context_.displayContext->forEachVisible(box, addPart);
  else
    addPart({});
  if (!whole && !cut.empty()) return &cut;
  cut_.pop_back();
  return whole ? &shape : nullptr;
}
