#include "geometry/curves/stroke_outline.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <utility>

#include "base/restore.h"
#include "draw/draw_context.h"
#include "draw/project.h"

namespace {

StrokeOutline* receiver = nullptr;

constexpr size_t many = 64;  // polygons or lines, of which some may lie within others

float turn(Vec2f a, Vec2f b, Vec2f c) { return cross(b - a, c - a); }
size_t pointsOf(uint8_t op) { return op == 'h' ? 0 : op == 'c' ? 3 : 1; }

// Twice as much, and negative the other way round.
float areaOf(std::span<const Vec2f> p) {
  float area = 0;
  for (size_t i = 2; i < p.size(); ++i) area += turn(p[0], p[i - 1], p[i]);
  return area;
}

bool isFolded(std::span<const Vec2f> p) {
  bool left = false, right = false;
  for (size_t i = 2; i < p.size(); ++i) {
    const float side = turn(p.back(), p[i - 2], p[i - 1]);
    left |= side > 0, right |= side < 0;
  }
  return left && right;
}

// Whether any of their sides do.
bool cross(std::span<const Vec2f> p, std::span<const Vec2f> q) {
  for (size_t i = 0; i < p.size(); ++i)
    for (size_t k = 0; k < q.size(); ++k) {
      const Vec2f a = p[i], b = p[(i + 1) % p.size()], c = q[k], d = q[(k + 1) % q.size()];
      if (turn(a, b, c) * turn(a, b, d) < 0 && turn(c, d, a) * turn(c, d, b) < 0) return true;
    }
  return false;
}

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
  Path& given = receiver->given_;
  given.ops.insert(given.ops.end(), ops, ops + count);
  for (int32_t i = 0; i < count; ++i)
    for (size_t n = pointsOf(ops[i]); n > 0; --n, points += 2) given.points.push_back({points[0], points[1]});
}

StrokeOutline::Box StrokeOutline::boxOf(std::span<const Vec2f> points) {
  Box box{points[0], points[0]};
  for (const Vec2f p : points) box.add(p);
  return box;
}

StrokeOutline::Cover::Cover(const Box& box, float cell)
    : low_(box.low),
      cell_(cell),
      covered_(size_t(box.size().x / cell) + 1, size_t(box.size().y / cell) + 1, *std::pmr::get_default_resource()) {}

std::span<const Vec2f> StrokeOutline::Cover::inCells(std::span<const Vec2f> points) {
  corners_.clear();
  for (const Vec2f p : points) corners_.push_back((p - low_) * (1 / cell_));
  return corners_;
}

void StrokeOutline::Cover::add(const Polygon& polygon) {
  // Of a curve the chord lies within.
  corners_.clear();
  const Vec2f* p = polygon.points.data();
  for (const uint8_t op : polygon.ops) p += pointsOf(op), corners_.push_back((p[-1] - low_) * (1 / cell_));
  if (!isFolded(corners_)) covered_.add(corners_);
}

void StrokeOutline::Cover::add(const Path& path) {
  if (!std::ranges::all_of(path.points, [](Vec2f p) { return isFinite(p); })) return;
  const Vec2f *p = path.points.data(), *start = p;
  const auto close = [&] {
    if (p > start) covered_.addSide(inCells(std::array{p[-1], *start}));
  };
  for (const uint8_t op : path.ops) {
    if (op == 'm') close(), start = p;
    if (op == 'l' || op == 'c') covered_.addSide(inCells({p - 1, pointsOf(op) + 1}));
    p += pointsOf(op);
  }
  close();
  covered_.fillSides();
}

// A long line runs over itself again and again: what lies within the rest adds nothing to the outline.
void StrokeOutline::leaveHidden(std::vector<Polygon>& polygons) {
  Box all = boxOf(polygons[0].points);
  float widths = 0;
  for (const Polygon& polygon : polygons) {
    const Box box = boxOf(polygon.points);
    if (box.size() != Vec2f()) widths += std::abs(areaOf(polygon.points)) / 2 / length(box.size());
    for (const Vec2f p : {box.low, box.high}) all.add(p);
  }
  constexpr float finest = 1 << 20;  // cells
  const Vec2f size = all.size();
  const float width = widths / float(polygons.size());
  const float cell = std::max(width / 32, std::sqrt(size.x * size.y / finest));
  if (!(cell < width / 4 && size.x / cell < finest && size.y / cell < finest)) return;
  Cover cover(all, cell);
  const auto visit = [&](Polygon& polygon) { cover.hides(polygon) ? void(polygon.ops = {}) : cover.add(polygon); };
  // Large ones first, which hide most; then the others as they lie in memory.
  constexpr size_t hiding = 1 << 15;
  std::vector<std::pair<float, size_t>> order;
  for (const Polygon& polygon : polygons) order.push_back({-std::abs(areaOf(polygon.points)), order.size()});
  const auto end = order.begin() + ptrdiff_t(std::min(order.size(), hiding));
  std::ranges::partial_sort(order, end);
  std::vector<bool> visited(polygons.size());
  for (const auto& [area, i] : std::span(order.begin(), end)) visit(polygons[i]), visited[i] = true;
  for (size_t i = 0; i < polygons.size(); ++i)
    if (!visited[i]) visit(polygons[i]);
  std::erase_if(polygons, [](const Polygon& polygon) { return polygon.ops.empty(); });
}

// Whether most polygons cross dozens of others, as some of them tell.
bool StrokeOutline::areTangled(std::span<const Polygon> polygons) {
  constexpr size_t sample = 32;
  if (polygons.size() < 2 * sample) return false;
  const auto at = [&](size_t i) { return polygons[i * polygons.size() / sample].points; };
  size_t crossings = 0;
  for (size_t i = 0; i < sample; ++i)
    for (size_t k = 0; k < i; ++k) crossings += cross(at(i), at(k));
  return crossings * polygons.size() > sample * sample / 2 * 24;
}

// Where a short segment bends sharply, pieces are folded: then each part is added the same way round, or they would
// take each other away.
void StrokeOutline::add(const Polygon& polygon) {
  if (!isFolded(polygon.points)) return addLoop(polygon);
  const std::span<const Vec2f> p = polygon.points;
  const Vec2f end = p.back();
  size_t at = 0;
  for (const uint8_t op : polygon.ops.subspan(1)) {
    const size_t next = at + pointsOf(op);
    static constexpr uint8_t curve[] = {'m', 'c'}, triangle[] = {'m', 'l', 'l'};
    if (op == 'c') addLoop({curve, p.subspan(at, 4)});
    addLoop({triangle, std::array{p[at], p[next], end}});
    at = next;
  }
}

void StrokeOutline::addLoop(const Polygon& polygon) {
  const std::span<const Vec2f> p = polygon.points;
  const float area = areaOf(p);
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
  for (const uint8_t op : polygon.ops.subspan(1)) {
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

void StrokeOutline::add(const BuiltRegion& region) {
  for (const CurvePiece& piece : region.pieces) {
    const size_t n = piece.count();
    ContourRecord contour = pieces_.newContour(n, piece.word & CurvePiece::Straight ? 1 : n - 1, false);
    std::copy_n(region.points.begin() + piece.firstPoint, n, contour.points);
    if (piece.word & CurvePiece::NewLoop) contour.flags = ContourRecord::NewLoop;
    pieces_.contours.append(contour);
  }
}

// Of a line that crosses itself everywhere little more than the holes is left: the outlines of its halves have a small
// part of the crossings that all pieces have, and most of the second half lies within the first.
BuiltRegion StrokeOutline::unite(std::span<const Polygon> polygons) {
  if (areTangled(polygons)) {
    const size_t half = polygons.size() / 2;
    const BuiltRegion first = unite(polygons.first(half));
    if (first.empty()) return {};
    const Path outline = pathOf(first);
    const Box box = boxOf(outline.points);
    Cover cover(box, std::max(box.size().x, box.size().y) / 512);
    cover.add(outline);
    std::vector<Polygon> rest;
    std::ranges::copy_if(polygons.subspan(half), std::back_inserter(rest), [&](const Polygon& polygon) {
      const Box own = boxOf(polygon.points);
      return !(box.holds(own.low) && box.holds(own.high) && cover.hides(polygon));
    });
    if (rest.empty()) return first;
    const BuiltRegion second = unite(rest);
    if (second.empty()) return {};
    add(first), add(second);
  } else {
    for (const Polygon& polygon : polygons) add(polygon);
  }
  pieces_.setPlane({});
  const AtExit end([this] { pieces_.reset(); });
  return buildRegion(pieces_, {.unite = true, .solid = true, .triangles = false, .leftovers = false});
}

StrokeOutline::Path StrokeOutline::pathOf(const BuiltRegion& region) {
  Path path;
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
  if (!path.ops.empty()) path.ops.push_back('h');
  return path;
}

// Of thousands of wide lines in one place, such as the borders of small holes, most add nothing to the picture.
void StrokeOutline::leaveWhatEarlierCover(std::vector<Polygon>& polygons) {
  if (context_.look.transparent) return;
  if (++lines_ == many) {
    const ViewDefinition& def = context_.renderState->def;
    const float z = -def.distance;
    const std::array corners{Vec3f{def.xMin, def.yMin, z}, Vec3f{def.xMax, def.yMin, z}, Vec3f{def.xMax, def.yMax, z},
                             Vec3f{def.xMin, def.yMax, z}};
    std::array<Vec2f, 4> onPage;
    projectPointsToPixels2d(context_, 4, corners.data(), onPage.data());
    const Box seen = boxOf(onPage);
    earlier_.emplace(seen, std::max(seen.size().x, seen.size().y) / 256);
  }
  if (earlier_) std::erase_if(polygons, [this](const Polygon& polygon) { return earlier_->hides(polygon); });
}

std::vector<StrokeOutline::Polygon> StrokeOutline::polygonsOf(const Path& path) {
  std::vector<Polygon> polygons;
  for (size_t op = 0, first = 0, point = 0, start = 0; op < path.ops.size(); ++op) {
    point += pointsOf(path.ops[op]);
    if (path.ops[op] != 'h') continue;
    const std::span<const Vec2f> points = std::span(path.points).subspan(start, point - start);
    const bool isShape = !points.empty() && std::ranges::all_of(points, [](Vec2f p) { return isFinite(p); });
    if (isShape) polygons.push_back({std::span(path.ops).subspan(first, op - first), points});
    first = op + 1, start = point;
  }
  return polygons;
}

// With lines for the curves, which stay within a tenth of a pixel.
StrokeOutline::Path StrokeOutline::straightened(std::span<const Polygon> polygons) {
  Path path;
  for (const Polygon& polygon : polygons) {
    const Vec2f* p = polygon.points.data();
    for (const uint8_t op : polygon.ops) {
      if (op == 'c') {
        const Vec3f curve[] = {{p[-1].x, p[-1].y, 0}, {p[0].x, p[0].y, 0}, {p[1].x, p[1].y, 0}, {p[2].x, p[2].y, 0}};
        const float size = length(p[0] - p[-1]) + length(p[1] - p[0]) + length(p[2] - p[1]);
        const int steps = int(std::clamp(2 * std::sqrt(size), 1.0f, 32.0f));
        for (int i = 1; i < steps; ++i) {
          const Vec3f at = BezierSeg{3, curve, nullptr}.pointAt(float(i) / float(steps));
          path.add('l', std::array{Vec2f{at.x, at.y}});
        }
      }
      p += pointsOf(op);
      path.add(op == 'm' ? 'm' : 'l', {p - 1, 1});
    }
    path.ops.push_back('h');
  }
  return path;
}

void StrokeOutline::send() {
  Path given = std::exchange(given_, {});
  std::vector<Polygon> polygons = polygonsOf(given);
  if (!send_ || polygons.empty()) return;
  leaveWhatEarlierCover(polygons);
  if (polygons.empty()) return;
  if (polygons.size() > many) leaveHidden(polygons);
  // Where everything crosses everything, nobody sees that joins are round, but curves take long to part.
  if (areTangled(polygons)) given = straightened(polygons), polygons = polygonsOf(given);
  Path path;
  if (polygons.size() > 1) path = pathOf(unite(polygons));
  if (path.ops.empty())  // a single piece, or too many crossings to join them
    for (const Polygon& polygon : polygons) {
      path.ops.insert(path.ops.end(), polygon.ops.begin(), polygon.ops.end());
      path.ops.push_back('h');
      path.points.insert(path.points.end(), polygon.points.begin(), polygon.points.end());
    }
  if (earlier_) earlier_->add(path);
  send_(int32_t(path.ops.size()), path.ops.data(), &path.points[0].x, int32_t(context_.entryGroup));
}
