#include "display/visible_region.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "draw/paint_mode.h"
#include "draw/render_state.h"

namespace {

// Corners 0 to 3 at the far end, 4 to 7 at the near one.
std::array<Vec3f, 8> viewBox(const RDRenderState& view) {
  const ViewDefinition& def = view.def;
  std::array<Vec3f, 8> corners;
  for (size_t i = 0; i < 8; ++i) {
    const float depth = i < 4 ? def.far : def.near, scale = def.perspective ? depth / def.distance : 1;
    corners[i] = {((i + 1) & 2 ? def.xMax : def.xMin) * scale, (i & 2 ? def.yMax : def.yMin) * scale, -depth};
  }
  return corners;
}

// Whether a range is larger than the view, so that the view bounds what is seen.
bool exceedsView(const RDRenderState& view, const Vec3f* c, bool flat) {
  const ViewDefinition& def = view.def;
  const double area = double(length(c[1] - c[0])) * length(c[3] - c[0]);
  const double viewArea = double(def.xMax - def.xMin) * (def.yMax - def.yMin);
  if (flat) return area > viewArea;
  double volume = viewArea * std::abs(def.far - def.near);
  if (def.perspective) volume *= double(def.far / def.distance) * (def.far / def.distance) / 3;
  return area * length(c[4] - c[0]) > volume;
}

}  // namespace

void VisibleRegion::release() {
  state_ = State::Unset;
  nodes_.clear();
  pieces_.clear();
  numbers_.clear();
  corners_.clear();
  boundaries_.clear();
  range_.clear();
}

bool VisibleRegion::mayExceedRange(const FloatBox& box) const {
  return std::any_of(range_.begin(), range_.end(), [&](const ClipPlane& plane) {
    Vec3f corner;
    for (size_t i = 0; i < 3; ++i) corner[i] = plane.normal[i] < 0 ? box.max[i] : box.min[i];
    return plane.distance(to<double>(corner)) < -work_.epsilon;
  });
}

bool VisibleRegion::isBeyondRange(const Vec3f& p) const {
  return std::any_of(range_.begin(), range_.end(),
                     [&](const ClipPlane& plane) { return plane.distance(to<double>(p)) < -work_.epsilon; });
}

uint32_t VisibleRegion::set(const RDRenderState& view, const Vec3f* corners) {
  release();
  flat_ = clip.flat && !view.def.perspective;
  if (corners && !std::all_of(corners, corners + 8, [](const Vec3f& c) { return isFinite(c); })) corners = nullptr;
  if (corners && view.rangeCulling && exceedsView(view, corners, flat_)) corners = nullptr;
  if (corners && flat_ && !(length(corners[1] - corners[0]) + length(corners[3] - corners[0]) > 0))
    return Visibility::Outside;

  const std::array<Vec3f, 8> box = viewBox(view);
  const Vec3f* c = corners ? corners : box.data();
  Vec3d across = to<double>(box[6] - box[0]);
  across.z = 0;  // in a deep view, narrow pieces would count as nothing
  const double viewDiagonal = length(across), diagonal = corners ? length(to<double>(c[6] - c[0])) : viewDiagonal;
  work_.epsilon = diagonal * 1e-8;
  // A range without an extent still gets room around it.
  const double margin = std::max(diagonal * 0.01, viewDiagonal * 1e-6);
  uint32_t result;
  if (flat_) {
    corners ? polygons_.start.enclose(c, margin, range_, work_) : polygons_.start.setBox(c);
    result = build(polygons_);
  } else {
    polyhedra_.start.enclose(c, margin, range_, work_);
    result = build(polyhedra_);
  }
  if (!corners) range_.clear();
  // That nothing is seen of a range says nothing about elements that leave it.
  if (result == Visibility::Outside) {
    release();
    if (!corners) state_ = State::Nothing;
    return result;
  }
  state_ = State::Ready;
  return result;
}

template <class Shape>
uint32_t VisibleRegion::build(Stages<Shape>& stages) {
  auto& [start, current, next, joined] = stages;
  const double whole = start.measure();
  current.count = 0;
  current.add(start, [](Shape&) { return true; });
  for (size_t g = 0; g < clip.groups.size(); ++g) {
    next.count = 0;
    for (size_t p = clip.groups[g].first; p < clip.groups[g].end(); ++p) {
      next.add(start, [&](Shape& shape) {
        const CompiledClip::Run& planes = clip.pieces[p];
        for (size_t i = planes.first; i < planes.end(); ++i)
          if (!shape.cut(clip.planes[i], int32_t(i), work_)) return false;
        return true;
      });
    }
    if (next.count == 0) return Visibility::Outside;
    separate(next, joined);
    if (g == 0) {
      std::swap(current, next);
      continue;
    }
    joined.count = 0;
    for (size_t a = 0; a < current.count; ++a) {
      for (size_t b = 0; b < next.count; ++b) {
        if (!current.items[a].box.overlaps(next.items[b].box)) continue;
        joined.add(current.items[a].shape, [&](Shape& shape) {
          bool left = true;
          next.items[b].shape.forEachPlane(
              [&](int32_t number) { left = left && shape.cut(clip.planes[size_t(number)], number, work_); });
          return left;
        });
      }
    }
    std::swap(current, joined);
  }

  return keep(current) > whole * 0.99996 ? Visibility::Inside : Visibility::Crossing;
}

// Whether a plane of the one has all of the other behind it.
template <class Shape>
bool VisibleRegion::areApart(const Shape& a, const Shape& b) const {
  const auto parts = [this](const Shape& from, const Shape& other) {
    bool found = false;
    from.forEachPlane([&](int32_t number) {
      if (found) return;
      const ClipPlane& plane = clip.planes[size_t(number)];
      found = true;
      other.forEachPoint([&](const Vec3d& p) { found = found && plane.distance(p) <= tolerance(); });
    });
    return found;
  };
  return parts(a, b) || parts(b, a);
}

template <class Shape>
void VisibleRegion::separate(Shapes<Shape>& pieces, Shapes<Shape>& parted) {
  constexpr size_t most = 10000;  // beyond that it takes too long
  size_t tests = 1 << 20;         // and beyond these
  finder_.boxes.clear(), overlaps_.clear();
  for (size_t i = 0; i < pieces.count; ++i) finder_.boxes.push_back(pieces.items[i].box);
  finder_.visit([&](size_t i, size_t earlier) {
    if (tests == 0 || overlaps_.size() > most) return;
    --tests;
    if (!areApart(pieces.items[i].shape, pieces.items[earlier].shape)) overlaps_.push_back({i, earlier});
  });
  if (overlaps_.empty() || overlaps_.size() > most || tests == 0) return;

  std::ranges::sort(overlaps_);
  parted.count = 0;
  auto overlap = overlaps_.begin();
  std::vector<Shape> parts, outside;
  for (size_t i = 0; i < pieces.count; ++i) {
    parts.assign(1, pieces.items[i].shape);
    for (; overlap != overlaps_.end() && overlap->first == i; ++overlap) {
      outside.clear();
      for (Shape& part : parts) takeOut(pieces.items[overlap->second].shape, part, outside);
      parts.swap(outside);
    }
    for (const Shape& part : parts) parted.add(part, [](Shape&) { return true; });
  }
  std::swap(pieces, parted);
}

// Adds what of a part lies outside a piece; the part is used up.
template <class Shape>
void VisibleRegion::takeOut(const Shape& piece, Shape& part, std::vector<Shape>& outside) {
  if (areApart(piece, part)) return outside.push_back(std::move(part));
  bool inside = true;
  piece.forEachPlane([&](int32_t number) {
    if (!inside) return;
    const int32_t back = clip.backOf(number);
    Shape beyond = part;
    if (beyond.cut(clip.planes[size_t(back)], back, work_)) outside.push_back(std::move(beyond));
    inside = part.cut(clip.planes[size_t(number)], number, work_);
  });
}

// Makes the region of these shapes and returns their area or volume.
template <class Shape>
double VisibleRegion::keep(const Shapes<Shape>& shapes) {
  double seen = 0;
  for (size_t i = 0; i < shapes.count; ++i) {
    const auto& item = shapes.items[i];
    seen += item.measure;
    if (i == 0) bounds_ = item.box;
    bounds_.add(item.box);
    Piece& piece = pieces_.emplace_back(item.box, numbers_.size(), 0, corners_.size(), 0);
    item.shape.forEachPlane([&](int32_t number) { numbers_.push_back(number); });
    item.shape.forEachPoint([&](const Vec3d& p) { corners_.push_back({float(p.x), float(p.y)}); });
    piece.planeCount = numbers_.size() - piece.firstPlane, piece.cornerCount = corners_.size() - piece.firstCorner;
  }
  if (!pieces_.empty()) buildTree(0, pieces_.size(), bounds_, 0);
  if (std::ranges::any_of(clip.planes, &ClipPlane::shared)) listBoundaries();
  return seen;
}

void VisibleRegion::listBoundaries() {
  for (size_t i = 0; i < pieces_.size(); ++i)
    forEachPlane(pieces_[i], [&](int32_t number, const ClipPlane& plane) {
      boundaries_.push_back({std::abs(plane.d), number, i});
      return true;
    });
  std::ranges::sort(boundaries_, {}, &Boundary::distance);
}

// Splits at the middle of the box, along the axis that separates most pieces, as long as fewer cross the split.
size_t VisibleRegion::buildTree(size_t first, size_t count, FloatBox box, int depth) {
  const size_t index = nodes_.size();
  nodes_.push_back({0, 0, 0, 0, first, count});
  size_t axis = 0, best = 0;
  const auto middle = [&](size_t i) { return box.min[i] + (box.max[i] - box.min[i]) / 2; };
  for (size_t i = 0; i < 3 && depth < 100; ++i) {
    size_t below = 0, above = 0;
    for (size_t k = first; k < first + count; ++k) {
      below += pieces_[k].box.max[i] < middle(i);
      above += pieces_[k].box.min[i] > middle(i);
    }
    const size_t score = count - below - above < below + above ? below * above : 0;
    if (score > best) best = score, axis = i + 1;
  }
  if (!axis) return index;

  const size_t i = axis - 1;
  const float split = middle(i);
  const auto begin = pieces_.begin() + ptrdiff_t(first), end = begin + ptrdiff_t(count);
  const auto above = std::partition(begin, end, [&](const Piece& piece) { return piece.box.max[i] < split; });
  const auto crossing = std::partition(above, end, [&](const Piece& piece) { return piece.box.min[i] > split; });
  const size_t belowCount = size_t(above - begin), aboveCount = size_t(crossing - above);

  FloatBox half = box;
  half.max[i] = split;
  const size_t belowNode = buildTree(first, belowCount, half, depth + 1);
  half = box;
  half.min[i] = split;
  const size_t aboveNode = buildTree(first + belowCount, aboveCount, half, depth + 1);
  nodes_[index] = {axis, split, belowNode, aboveNode, first + belowCount + aboveCount, count - belowCount - aboveCount};
  return index;
}
