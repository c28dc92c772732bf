// Areas that the host of vector output gets as paths.
#pragma once

#include <utility>

#include "base/restore.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"

// Fills that are sent later have to know where such an area lies: `draw` draws it once more, for nobody to see.
template <class Draw>
void noteSentArea(RDDrawContext& context, Draw&& draw) {
  if (!context.vectorMode || !context.fx->keepsFills()) return;
  const Restore host(context.renderState->exports, ExportCallbacks());
  std::forward<Draw>(draw)();
}
