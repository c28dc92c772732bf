#include "geometry/curves/stroke_outline.h"

#include <algorithm>
#include <utility>

#include "draw/draw_context.h"
#include "kernel/regions/build_region.h"

namespace {

StrokeOutline* receiver = nullptr;

float turn(Vec2f a, Vec2f b, Vec2f c) { return cross(b - a, c - a); }

}  // namespace

StrokeOutline::StrokeOutline(RDDrawContext& context)
    : context_(context), outer_(std::exchange(receiver, this)), send_(context.renderState->exports.polygons) {
  if (send_) context.renderState->exports.polygons.function = receive;
}

StrokeOutline::~StrokeOutline() {
  context_.renderState->exports.polygons = send_;
  receiver = outer_;
}

void StrokeOutline::receive(int32_t count, const uint8_t* ops, const float* points, int32_t) {
  Path polygon;
  for (int32_t i = 0; i < count; ++i) {
    if (ops[i] == 'h') {
      receiver->add(polygon);
      polygon = {};
      continue;
    }
    for (int n = ops[i] == 'c' ? 3 : 1; n > 0; --n, points += 2) polygon.points.push_back({points[0], points[1]});
    polygon.ops.push_back(ops[i]);
  }
}

// Where a short segment bends sharply, pieces are folded: then each part is added the same way round, or they would
// take each other away.
void StrokeOutline::add(const Path& polygon) {
  if (count_++ > 0) given_.ops.push_back('h');
  given_.ops.insert(given_.ops.end(), polygon.ops.begin(), polygon.ops.end());
  given_.points.insert(given_.points.end(), polygon.points.begin(), polygon.points.end());
  const std::vector<Vec2f>& p = polygon.points;
  bool left = false, right = false;
  for (size_t i = 2; i < p.size(); ++i) {
    const float side = turn(p.back(), p[i - 2], p[i - 1]);
    left |= side > 0, right |= side < 0;
  }
  if (!left || !right) return addLoop(polygon);
  const Vec2f end = p.back();
  size_t at = 0;
  for (const uint8_t op : std::span(polygon.ops).subspan(1)) {
    const size_t next = at + (op == 'c' ? 3 : 1);
    if (op == 'c') addLoop({{'m', 'c'}, {p[at], p[at + 1], p[at + 2], p[next]}});
    addLoop({{'m', 'l', 'l'}, {p[at], p[next], end}});
    at = next;
  }
}

void StrokeOutline::addLoop(const Path& polygon) {
  const std::vector<Vec2f>& p = polygon.points;
  float area = 0;
  for (size_t i = 2; i < p.size(); ++i) area += turn(p[0], p[i - 1], p[i]);
  if (area == 0) return;
  const size_t first = pieces_.contours.size();
  size_t at = 0, lines = 0;  // that follow each other before it
  const auto piece = [&](size_t from, size_t steps, size_t degree) {
    ContourRecord contour = pieces_.newContour(steps + 1, degree, false);
    for (size_t i = 0; i <= steps; ++i) {
      const Vec2f point = p[(from + i) % p.size()];
      contour.points[i] = {point.x, point.y, 0};
    }
    if (pieces_.contours.size() == first) contour.flags = ContourRecord::NewLoop;
    pieces_.contours.append(contour);
  };
  const auto endLines = [&] {
    if (lines > 0) piece(at - lines, lines, 1);
    lines = 0;
  };
  for (const uint8_t op : std::span(polygon.ops).subspan(1)) {
    if (op == 'l') {
      ++at, ++lines;
    } else {
      endLines();
      piece(at, 3, 3);
      at += 3;
    }
  }
  if (p.back() != p[0]) ++at, ++lines;
  endLines();
  if (area < 0) ContourList::reverse(std::span(&pieces_.contours[first], pieces_.contours.size() - first));
}

void StrokeOutline::send() {
  Path path;
  if (count_ > 1) {
    pieces_.setPlane({});
    const BuiltRegion region =
        buildRegion(pieces_, {.unite = true, .solid = true, .triangles = false, .leftovers = false});
    for (const CurvePiece& piece : region.pieces) {
      std::vector<Vec2f> p;
      for (const Vec3f& at : std::span(region.points).subspan(size_t(piece.firstPoint), piece.count()))
        p.push_back({at.x, at.y});
      if (piece.word & CurvePiece::NewLoop) path.endLoop();
      if (piece.word & CurvePiece::NewRegion && !path.ops.empty()) path.ops.push_back('h');
      if (piece.word & CurvePiece::NewLoop) path.add('m', std::span(p).first(1));
      const auto rest = std::span(p).subspan(1);
      if (piece.word & CurvePiece::Straight)
        for (const Vec2f& at : rest) path.add('l', {&at, 1});
      else
        path.add('c', rest);
    }
    path.endLoop();
  }
  if (path.ops.empty()) path = std::move(given_);  // a single piece, or too many crossings to join them
  given_ = {};
  count_ = 0;
  pieces_.reset();
  if (!send_ || path.ops.empty()) return;
  path.ops.push_back('h');
  send_(int32_t(path.ops.size()), path.ops.data(), &path.points[0].x, int32_t(context_.entryGroup));
}
