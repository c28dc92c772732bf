#include "page/line_pieces.h"

#include <cstddef>
#include <span>
#include <utility>

#include "base/line_chains.h"

namespace {

struct Piece {
  std::span<const uint8_t> ops;
  std::span<const Vec2f> points;
};

std::vector<Piece> piecesOf(const LinePieces& lines) {
  std::vector<Piece> pieces;
  size_t firstOp = 0, firstPoint = 0, point = 0;
  for (size_t i = 0; i < lines.ops.size();) {
    point += lines.ops[i] == 'c' ? 3 : 1;
    if (++i < lines.ops.size() && lines.ops[i] != 'm') continue;
    pieces.push_back({{&lines.ops[firstOp], i - firstOp}, {&lines.points[firstPoint], point - firstPoint}});
    firstOp = i, firstPoint = point;
  }
  return pieces;
}

template <class Range>
void append(auto& to, const Range& from, bool turned) {
  if (turned)
    to.insert(to.end(), from.rbegin(), from.rend());
  else
    to.insert(to.end(), from.begin(), from.end());
}

}  // namespace

void LinePieces::join(LineChains& chains) {
  const std::vector<Piece> pieces = piecesOf(*this);
  if (pieces.size() < 2) return;
  LinePieces joined;
  const auto add = [&](const Piece& piece, bool turned, bool begins) {
    const auto& [steps, at] = piece;
    if (begins) joined.ops.push_back('m'), joined.points.push_back(turned ? at.back() : at.front());
    append(joined.ops, steps.subspan(1), turned);
    append(joined.points, turned ? at.first(at.size() - 1) : at.subspan(1), turned);
  };
  std::vector<Piece> open;
  std::vector<Vec3f> ends;
  for (const Piece& piece : pieces) {
    const Vec2f &first = piece.points.front(), &last = piece.points.back();
    if (first == last)
      add(piece, false, true);
    else
      open.push_back(piece), ends.insert(ends.end(), {{first.x, first.y, 0}, {last.x, last.y, 0}});
  }
  chains.draw(ends.size(), ends.data(), LineChains::Crossings::RunOn, LineChains::Start::Given,
              [&](size_t, const Vec3f*, bool) {
                bool begins = true;
                for (const size_t end : chains.starts()) add(open[end / 2], end % 2, std::exchange(begins, false));
              });
  *this = std::move(joined);
}

size_t StyledPieces::size() const {
  size_t count = 0;
  for (const auto& [style, lines] : byStyle) count += lines.points.size();
  return count;
}

void StyledPieces::send(const ExportCallbacks& host, ExportLooks looks, int32_t id) const {
  for (const auto& [style, lines] : byStyle) {
    if (lines.points.empty()) continue;  // memory ran out before the first one
    looks.style = style, host.send(looks);
    host.curves(int32_t(lines.ops.size()), lines.ops.data(), &lines.points[0].x, id);
  }
}
