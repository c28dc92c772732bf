// Areas of characters on their way to a back end that fills them.
#pragma once

#include <cstddef>
#include <list>
#include <vector>

#include "base/vec.h"
#include "base/vertex_arena.h"
#include "geometry/shapes/text/glyph_loops.h"

struct RDDrawContext;

class AreaRun {
 public:
  // With room for so many, whose units run alike unless each has its own frame.
  AreaRun(RDDrawContext& context, DrawMemory& memory, size_t characters, bool ownFrames);

  // What the clip of the element leaves of a shape, and what of it lies before the eye. All is in view coordinates.
  void add(const GlyphShape& shape, const Vec3f& place, const Vec3f& x, const Vec3f& y);
  void draw();

 private:
  const GlyphShape* visible(const GlyphShape& shape, const Vec3f& place, const Vec3f& x, const Vec3f& y);

  RDDrawContext& context_;
  const bool ownFrames_;
  size_t count_ = 0;
  const GlyphShape** const shapes_;
  Vec3f* const places_;
  Vec3f *const x_, *const y_;
  std::list<CutGlyph> cut_;  // places stay, and none takes no memory
  std::vector<GlyphSide> sides_;
};
