// Lines for the host, as the steps of one path.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

#include "base/vec.h"
#include "draw/render_state.h"

class LineChains;

// Steps "m", "l" and "c" with their points.
struct LinePieces {
  std::vector<uint8_t> ops;
  std::vector<Vec2f> points;

  // Makes one line of those that end in the same place and run on into each other.
  void join(LineChains& chains);
};

// Lines of one look. The style is turned for those that begin within their pattern.
struct StyledPieces {
  std::map<uint32_t, LinePieces> byStyle;

  size_t size() const;  // in points
  void join(LineChains& chains) {
    for (auto& [style, lines] : byStyle) lines.join(chains);
  }
  void send(const ExportCallbacks& host, ExportLooks looks, int32_t id) const;
};
