// Tells which of very many triangles on a page can be seen, as its pixels would show them.
#pragma once

#include <vector>

#include "base/vec.h"

// Pixels with their seenDepth.
struct PageFace {
  Vec3f corners[3];
};

// Drops those that lie behind others, and those without an area.
void dropHidden(std::vector<PageFace>& faces);
