#include "page/face_cover.h"

#include <algorithm>
#include <bit>
#include <functional>

#include "draw/edge_rule.h"

namespace {

constexpr double margin = 1.0 / 16;  // pixels by which faces overlap, so that nothing shows between neighbours

Vec2d onPage(const Vec3f& p) { return {p.x, p.y}; }

// The part of a line that a triangle hides; an empty one when it hides nothing.
FaceCover::Part hiddenPart(const Vec3f (&corners)[3], const Vec3f& a, const Vec3f& b, Vec2f aside) {
  constexpr FaceCover::Part nothing{1, 0};
  const Vec2d p = onPage(corners[0]), q = onPage(corners[1]) - p, r = onPage(corners[2]) - p;
  const double area = cross(q, r);
  if (area == 0) return nothing;

  // By how much the face is in front, at both ends of the line.
  const double depth = corners[0].z, alongQ = corners[1].z - depth, alongR = corners[2].z - depth;
  const Vec2d rise = {(alongQ * r.y - alongR * q.y) / area, (alongR * q.x - alongQ * r.x) / area};
  const auto ahead = [&](const Vec3f& at) { return depth + dot(rise, onPage(at) - p) - at.z; };
  const double aheadOfA = ahead(a), change = ahead(b) - aheadOfA;
  const double least =
      edgeRule::pixelsOfRise * (std::abs(rise.x) + std::abs(rise.y)) + edgeRule::rounding * std::abs(depth);
  if (!(std::max(aheadOfA, aheadOfA + change) > least)) return nothing;

  FaceCover::Part part{0, 1};
  const auto keepInside = [&](double atA, double atB) {
    if (atA < 0) part.from = atB < 0 ? 1 : std::max(part.from, atA / (atA - atB));
    if (atB < 0) part.to = atA < 0 ? 0 : std::min(part.to, atA / (atA - atB));
    return part.from < part.to;
  };
  const Vec2d beside{aside.x, aside.y}, placeA = onPage(a) + beside, placeB = onPage(b) + beside;
  Vec2d longest, start;
  double most = 0;
  for (size_t i = 0; i < 3; ++i) {
    const Vec2d from = onPage(corners[i]), side = onPage(corners[(i + 1) % 3]) - from;
    const double size = length(side), scale = std::copysign(1 / size, area);
    if (!keepInside(cross(side, placeA - from) * scale + margin, cross(side, placeB - from) * scale + margin))
      return nothing;
    if (size > most) most = size, longest = side * (1 / size), start = from;
  }
  // The margins of a narrow triangle meet far beyond its corners.
  const double atA = dot(longest, placeA - start), atB = dot(longest, placeB - start);
  if (!keepInside(atA + margin, atB + margin) || !keepInside(most + margin - atA, most + margin - atB)) return nothing;

  const double first = aheadOfA + change * part.from, last = aheadOfA + change * part.to;
  if (!(std::max(first, last) > least)) return nothing;
  part.close = aside == Vec2f() && std::max(first, last) < 16 * least;
  // The line is cut where it leaves the face. When it does so slowly, as a rim beside a contour, it is seen for longer.
  const double pixels = length(placeB - placeA), some = least / 2;
  const auto cut = [&](double end, double aheadThere) {
    if (aheadThere >= some) return end;
    const double leaves = aheadThere < 0 ? -aheadOfA / change : end, hides = (some - aheadOfA) / change;
    return std::abs(hides - leaves) * pixels > 1 ? hides : leaves;
  };
  part.from = cut(part.from, first), part.to = cut(part.to, last);
  return part;
}

}  // namespace

void FaceCover::add(std::span<const Vec3f> corners) {
  if (!std::ranges::all_of(corners, [](const Vec3f& p) { return isFinite(p); })) return;
  for (size_t i = 2; i < corners.size(); ++i) faces_.push_back({{corners[0], corners[i - 1], corners[i]}});
  nodes_.clear();
}

PageBox FaceCover::box() const {
  PageBox box;
  for (const PageFace& face : faces_)
    for (const Vec3f& p : face.corners) box.add({p.x, p.y});
  return box;
}

void FaceCover::divide(uint32_t first, uint32_t end) {
  constexpr uint32_t few = 4;
  const size_t node = nodes_.size();
  const std::span faces(&faces_[first], end - first);
  Vec3f low = faces[0].corners[0], high = low;
  for (const PageFace& face : faces)
    for (const Vec3f& p : face.corners)
      for (size_t i = 0; i < 3; ++i) low[i] = std::min(low[i], p[i]), high[i] = std::max(high[i], p[i]);
  if (node == 0) {
    const float width = high.x - low.x, height = high.y - low.y;
    double areas = 0;
    for (const auto& [corners] : faces)
      areas += std::abs(cross(onPage(corners[1] - corners[0]), onPage(corners[2] - corners[0]))) / 2;
    // Where a dozen faces lie behind each other, their depth tells as much as their place; in a single layer, nothing.
    const float layers = float(areas) / std::max(width * height, 1.0f);
    scale_ = {1, 1, high.z > low.z ? layers / 12 * std::max(width, height) / (high.z - low.z) : 0};
    pixels_ = size_t(std::min((width + 1) * (height + 1), 1e9f));
  }
  nodes_.push_back({{low.x, low.y}, {high.x, high.y}, high.z, first, end - first});
  if (faces.size() <= few) return;
  if (std::ranges::all_of(faces, [&](const PageFace& f) { return std::ranges::equal(f.corners, faces[0].corners); })) {
    nodes_[node].count = 1;
    return;
  }
  const Vec3f sides = high - low;
  size_t axis = 0;
  for (const size_t i : {1, 2})
    if (sides[i] * scale_[i] > sides[axis] * scale_[axis]) axis = i;
  const auto middle = [axis](const PageFace& f) {
    return f.corners[0][axis] + f.corners[1][axis] + f.corners[2][axis];
  };
  const uint32_t half = first + (end - first) / 2;
  std::ranges::nth_element(faces, faces.begin() + (half - first), {}, middle);
  divide(first, half);
  nodes_[node].count = 0, nodes_[node].first = uint32_t(nodes_.size());
  divide(half, end);
}

void FaceCover::find(const Vec3f& a, const Vec3f& b, std::vector<Part>& hidden, Vec2f aside) {
  if (faces_.empty()) return;
  constexpr size_t crowd = 1 << 16;
  if (nodes_.empty()) {
    if (faces_.size() > crowd) dropHidden();
    divide(0, uint32_t(faces_.size()));
    double cells = 0;  // it takes as long to fill dozens as to visit a node
    for (const PageFace& face : faces_) cells += FaceGrid::cellsUnder(face);
    ceiling_.reset(), cells_.reset(), pixelsSeen_.reset(), passed_ = 0;
    spared_ = visits_ + 2 * std::max(pixels_, size_t(std::min(cells / 64, 1e9)));
  }
  if (!cells_ && visits_ > spared_) {
    constexpr float beside = 0.625f;  // pixels beside a face where it may hide a line
    ::dropHidden(faces_);
    if (faces_.empty()) return;
    std::ranges::sort(faces_, std::greater(), [](const PageFace& face) { return depthsOf(face).nearest; });
    ceiling_.emplace(faces_), cells_.emplace(faces_, 2 * faces_.size(), beside);
  }
  if (cells_) return findInCells(a, b, hidden, aside);
  const float wide = float(margin) + std::max(std::abs(aside.x), std::abs(aside.y));
  // Only faces that meet all parts that are looked at can hide more.
  float left = -PageBox::endless, right = -left, bottom = left, top = right, farthest = left;
  const auto lookAt = [&](const Vec3f& from, const Vec3f& to) {
    left = std::max(left, std::min(from.x, to.x)), right = std::min(right, std::max(from.x, to.x));
    bottom = std::max(bottom, std::min(from.y, to.y)), top = std::min(top, std::max(from.y, to.y));
    farthest = std::max(farthest, std::min(from.z, to.z));
  };
  const auto at = [&](double place) { return a + (b - a) * float(place); };
  lookAt(a, b);
  const Vec2f along{b.x - a.x, b.y - a.y};
  const auto mayHide = [&](const Node& n) {
    if (n.nearest <= farthest || n.low.x - wide > right || n.high.x + wide < left || n.low.y - wide > top ||
        n.high.y + wide < bottom)
      return false;
    // Whether the line passes by a corner of the box.
    const Vec2f middle{(n.low.x + n.high.x) / 2 - a.x, (n.low.y + n.high.y) / 2 - a.y};
    const Vec2f half{(n.high.x - n.low.x) / 2 + wide, (n.high.y - n.low.y) / 2 + wide};
    return std::abs(cross(along, middle)) <= 1.001f * (std::abs(along.x) * half.y + std::abs(along.y) * half.x);
  };
  // Behind many faces a long line is halved until each part is short, or hidden by few of them.
  constexpr size_t many = 64;
  const size_t known = hidden.size();
  // Each 64th of the line is ticked off when something hides it: of a short line, where it is up to a pixel long, when
  // its middle is hidden. What lies before the first one that is left, and behind the last, is looked at no more.
  const double reach = std::max(std::abs(along.x), std::abs(along.y)) < 45 ? 0.5 : 0;
  uint64_t seen = ~uint64_t(0);
  const auto tick = [&](const Part& part) {
    const int begin = int(std::ceil(part.from * 64 - reach)), end = int(std::floor(part.to * 64 + reach));
    if (begin >= end) return;
    seen &= ~(~uint64_t(0) >> (64 - (end - begin)) << begin);
    if (seen) lookAt(at(std::countr_zero(seen) / 64.0), at((64 - std::countl_zero(seen)) / 64.0));
  };
  uint32_t open[64];  // halves of halves: no more are open than there are bits in their number
  size_t count = 0;
  open[count++] = 0;
  while (count > 0) {
    const uint32_t i = open[--count];
    const Node& node = nodes_[i];
    ++visits_;
    if (!mayHide(node)) continue;
    if (node.count == 0) {
      const bool nearFirst = nodes_[i + 1].nearest >= nodes_[node.first].nearest;  // what is nearer hides more
      open[count++] = nearFirst ? node.first : i + 1;
      open[count++] = nearFirst ? i + 1 : node.first;
      continue;
    }
    for (const PageFace& face : std::span(&faces_[node.first], node.count)) {
      const auto& [p, q, r] = face.corners;
      // Without branches, which nobody can foretell.
      if ((std::max(std::max(p.z, q.z), r.z) <= farthest) | (std::min(std::min(p.x, q.x), r.x) - wide > right) |
          (std::max(std::max(p.x, q.x), r.x) + wide < left) | (std::min(std::min(p.y, q.y), r.y) - wide > top) |
          (std::max(std::max(p.y, q.y), r.y) + wide < bottom))
        continue;
      const Part part = hiddenPart(face.corners, a, b, aside);
      if (!(part.from < part.to)) continue;
      hidden.push_back(part);
      if (part.close) continue;  // the search goes on for what is far in front there
      tick(part);
      if (!seen) return;
      if (reach == 0 && hidden.size() - known >= many) {
        const Vec3f middle = (a + b) * 0.5f;
        if (onPage(middle) == onPage(a) || onPage(middle) == onPage(b)) continue;  // floats have nothing between them
        hidden.resize(known);
        return findHalf(a, middle, 0, hidden, aside), findHalf(middle, b, 0.5, hidden, aside);
      }
    }
  }
}

void FaceCover::findHalf(const Vec3f& a, const Vec3f& b, double start, std::vector<Part>& hidden, Vec2f aside) {
  size_t i = hidden.size();
  find(a, b, hidden, aside);
  for (; i < hidden.size(); ++i) hidden[i].from = start + hidden[i].from / 2, hidden[i].to = start + hidden[i].to / 2;
}

// What hides anything is before the line there.
void FaceCover::findInCells(const Vec3f& a, const Vec3f& b, std::vector<Part>& hidden, Vec2f aside) {
  // Where hundreds of lines pass each pixel, or the corners of a fan meet, nobody sees which face is in front: the
  // pixels tell.
  constexpr size_t crowd = 512;
  const auto at = [&](double place) { return a + (b - a) * float(place); };
  const auto findInPixels = [&](const FaceGrid::Part& part) {
    if (!pixelsSeen_) pixelsSeen_.emplace(faces_);
    const Vec3f beside{aside.x, aside.y, 0};
    const double size = part.to - part.from;
    pixelsSeen_->forHidden(at(part.from) + beside, at(part.to) + beside, [&](double from, double to) {
      hidden.push_back({part.from + from * size, part.from + to * size, false});
    });
  };
  if (passed_ > double(crowd * pixels_)) return findInPixels({0, 1});
  const size_t known = hidden.size();
  const float wide = float(margin) + std::max(std::abs(aside.x), std::abs(aside.y));
  const double pixels = std::max(std::abs(b.x - a.x), std::abs(b.y - a.y));
  cells_->along(a, b, ceiling_->below(a, b), [&](std::span<const uint32_t> inCell, FaceGrid::Part left) {
    passed_ += pixels * (left.to - left.from);
    // Faces come in any order along the line, and reach into many cells.
    const auto cutOff = [&] {
      constexpr size_t few = 8;
      const std::span found = std::span(hidden).subspan(known);
      for (const Part& part : found.last(std::min(found.size(), few))) {
        if (part.close) continue;
        if (part.from <= left.from) left.from = std::max(left.from, part.to);
        if (part.to >= left.to) left.to = std::min(left.to, part.from);
      }
    };
    cutOff();
    if (inCell.size() > crowd && left.from < left.to) return findInPixels(left);
    for (const uint32_t i : inCell) {
      if (left.from >= left.to) return;
      const Vec3f from = at(left.from), to = at(left.to);
      const auto& [p, q, r] = faces_[i].corners;
      if (std::max(std::max(p.z, q.z), r.z) <= std::min(from.z, to.z)) return;  // and so are all others
      // Without branches, which nobody can foretell.
      if ((std::min(std::min(p.x, q.x), r.x) - wide > std::max(from.x, to.x)) |
          (std::max(std::max(p.x, q.x), r.x) + wide < std::min(from.x, to.x)) |
          (std::min(std::min(p.y, q.y), r.y) - wide > std::max(from.y, to.y)) |
          (std::max(std::max(p.y, q.y), r.y) + wide < std::min(from.y, to.y)))
        continue;
      const Part part = hiddenPart(faces_[i].corners, a, b, aside);
      if (part.from < part.to) hidden.push_back(part), cutOff();
    }
  });
}
