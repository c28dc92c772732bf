#include "display/clip_path.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <tuple>

#include "display/element_reach.h"
#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/pixel_margin.h"

namespace {

// Small enough for 16-bit indices and for the batches of every back end.
constexpr size_t blockVertices = 1000, groupIndices = 4000;

// Of the slots.
constexpr uint16_t groupKinds[] = {TriFaceGroup::Pairs, TriFaceGroup::Pairs | TriFaceGroup::Disabled,
                                   TriFaceGroup::Pairs | TriFaceGroup::OnSilhouette, TriFaceGroup::Triangles,
                                   TriFaceGroup::Quads};

template <class V>
V blended(const V* values, const std::array<size_t, 3>& points, const std::array<double, 3>& weights) {
  V result;
  for (size_t k = 0; k < sizeof(V) / sizeof(float); ++k) {
    double sum = 0;
    for (size_t i = 0; i < 3; ++i) {
      if (weights[i] != 0) sum += weights[i] * values[points[i]][k];
    }
    result[k] = float(sum);
  }
  return result;
}

// Narrows the part of a segment to what lies inside a plane, or as far beyond it; false when nothing is left. Ends
// within the tolerance lie on the plane: lines along the boundary stay, whatever the rounding.
bool narrow(const ClipPlane& plane, const Vec3f& a, const Vec3f& b, double tolerance, double& begin, double& end,
            double beyond = 0) {
  const double da = plane.distance(to<double>(a)) + beyond, db = plane.distance(to<double>(b)) + beyond;
  if (da >= -tolerance && db >= -tolerance) return true;
  if (da <= tolerance && db <= tolerance) return false;
  const double t = da / (da - db);
  da < db ? begin = std::max(begin, t) : end = std::min(end, t);
  return begin < end;
}

// Limits a box to where the cursor would take something rather than what it has found; false when that is nowhere.
bool limitToCursor(const RDDrawContext& context, bool face, FloatBox& box) {
  const auto& locate = context.locate;
  const RDRenderState& view = *context.renderState;
  const float pixel = 1 / view.pixelsPerUnit[0];
  float radius = locate.reach + context.halfWidth() * pixel;
  if (locate.hitElement) {
    if (locate.hitDistance2 <= 0 && box.max.z <= locate.hitPoint.z) return false;
    radius = std::sqrt(locate.hitDistance2);
  }
  radius += pixel / 16;  // what rounding may add
  // In a perspective view the limits go apart with the distance.
  const auto scale = [&](float z) {
    return view.def.perspective ? std::min(z, -view.def.near) / locate.aperture.z : 1;
  };
  const float scales[] = {scale(box.min.z), scale(box.max.z)};
  for (size_t i = 0; i < 2; ++i) {
    const float low = locate.aperture[i] - radius, high = locate.aperture[i] + radius;
    box.min[i] = std::max(box.min[i], std::min(low * scales[0], low * scales[1]));
    box.max[i] = std::min(box.max[i], std::max(high * scales[0], high * scales[1]));
    if (box.min[i] > box.max[i]) return false;
  }
  if (!face) return true;
  // Faces are found where they are seen, and with their wide edges.
  const float half = halfEdgeWidth(context);
  const ViewMargin margin = half > 0.5f ? pixelMargin(view, half) : ViewMargin{};
  for (uint32_t k = 0; k < 6; ++k) {
    Vec3f corner;
    for (size_t i = 0; i < 3; ++i) corner[i] = view.planes[k].normal[i] < 0 ? box.min[i] : box.max[i];
    if (distance(view.planes[k], corner) + margin.at(k, corner) < 0) return false;
  }
  return true;
}

// Whether the line of sight through the cursor has met a face, and a triangle only behind it or not at all.
bool isBeaten(const RDDrawContext& context, const Vec3f& a, const Vec3f& b, const Vec3f& c, double tolerance) {
  const auto& locate = context.locate;
  if (!locate.mode || !locate.hitElement || locate.hitDistance2 > 0) return false;
  const Vec3d ray = to<double>(locate.ray);
  Vec3d from;
  if (!context.renderState->def.perspective) from = {locate.aperture.x, locate.aperture.y, 0};
  const Vec3d p = to<double>(a) - from, q = to<double>(b) - from, r = to<double>(c) - from;
  const double sides[] = {dot(cross(p, q), ray), dot(cross(q, r), ray), dot(cross(r, p), ray)};
  const auto [least, most] = std::ranges::minmax(sides);
  const double area = sides[0] + sides[1] + sides[2], slack = std::abs(area) * 1e-4;
  if (least < -slack && most > slack) return true;
  return dot(cross(q - p, r - p), p) / area * ray.z < locate.hitPoint.z - tolerance;
}

// A filled clip leaves the cursor all pixels of a line that lie in it, also where the middle lies beside it: how far,
// in pixels.
float strokeBeside(const RDDrawContext& context) {
  const bool cutsPixels = !(context.renderState->listAttributes & ListBit::PlaneClips);
  return context.locate.mode && cutsPixels ? context.halfWidth() : 0;
}

// How far the painted line can lie beside a segment or the edge of a face, at this depth.
float lineReach(const RDDrawContext& context, float z) {
  return std::max(context.halfWidth(), halfEdgeWidth(context)) * 2 * halfPixel(context, z);
}

template <class Corner>
double area(const std::vector<Corner>& ring) {
  Vec3d sum;
  for (size_t i = 2; i < ring.size(); ++i)
    sum = sum + to<double>(cross(ring[i - 1].position - ring[0].position, ring[i].position - ring[0].position));
  return length(sum) / 2;
}

// Where parts of a segment meet, it goes on.
void mergeParts(std::vector<std::pair<double, double>>& parts, double gap) {
  if (parts.size() < 2) return;
  std::sort(parts.begin(), parts.end());
  size_t last = 0;
  for (size_t i = 1; i < parts.size(); ++i) {
    if (parts[i].first <= parts[last].second + gap)
      parts[last].second = std::max(parts[last].second, parts[i].second);
    else
      parts[++last] = parts[i];
  }
  parts.resize(last + 1);
}

}  // namespace

void ClipPath::begin() {
  positions_.clear();
  normals_.clear();
  colours_.clear();
  texCoords_.clear();
  texTriples_.clear();
  copies_.assign(points_.count, 0);
  blocks_.assign(1, 0);
  for (auto* lists : {&indices_, &wholes_})
    for (std::vector<uint16_t>& indices : *lists) indices.clear();
  open_.fill(0);
  marksEdges = keepsWholes = false;
  collected_.clear();
  runs_.clear(), rims_.clear();
  lastCut_ = {noPlane, false};
  // A point far out must not make all others lie on the planes.
  tolerance_ = std::min(double(points_.modelTolerance), region_.tolerance());
  const FloatBox &points = points_.box, &seen = region_.bounds();
  for (size_t i = 0; i < 3; ++i)
    grid_[i] = 0x1p-23 * std::min(std::max(std::abs(points.min[i]), std::abs(points.max[i])),
                                  std::max(std::abs(seen.min[i]), std::abs(seen.max[i])));
}

// Far from the origin of the view, positions lie on a coarser grid: in a deep view only along it.
double ClipPath::toleranceAt(const ClipPlane& plane) const {
  const Vec3d& n = plane.normal;
  return std::max(tolerance_, dot(grid_, {std::abs(n.x), std::abs(n.y), std::abs(n.z)}));
}

void ClipPath::append(size_t point) {
  positions_.push_back(points_.positions[point]);
  if (points_.normals) normals_.push_back(points_.normals[point]);
  if (points_.colours) colours_.push_back(points_.colours[point]);
  if (points_.texCoords) texCoords_.push_back(points_.texCoords[point]);
  if (points_.texTriples) texTriples_.push_back(points_.texTriples[point]);
}

void ClipPath::append(const Blend& blend) {
  const auto& [points, weights] = blend;
  positions_.push_back(blended(points_.positions, points, weights));
  if (points_.normals) {
    // As long as those around it, so that those between corners turn as on the whole face.
    double size = 0;
    for (size_t i = 0; i < 3; ++i)
      if (weights[i] != 0) size += weights[i] * length(points_.normals[points[i]]);
    normals_.push_back(normalized(blended(points_.normals, points, weights)) * float(size));
  }
  if (points_.colours) colours_.push_back(blended(points_.colours, points, weights));
  if (points_.texCoords) texCoords_.push_back(blended(points_.texCoords, points, weights));
  if (points_.texTriples) texTriples_.push_back(blended(points_.texTriples, points, weights));
}

void ClipPath::appendOn(size_t a, size_t b, double t) {
  if (t == 0 || t == 1)
    append(t == 0 ? a : b);
  else
    append(Blend{{a, b, b}, {1 - t, t, 0}});
}

uint16_t ClipPath::indexOf(size_t point) {
  if (copies_[point] <= blocks_.back()) {
    append(point);
    copies_[point] = positions_.size();
  }
  return uint16_t(copies_[point] - 1 - blocks_.back());
}

uint16_t ClipPath::indexOf(const Corner& corner) {
  for (size_t i = 0; i < 3; ++i) {
    if (corner.weights[i] == 1) return indexOf(triangle_[i]);
  }
  append(Blend{triangle_, corner.weights});
  return lastIndex();
}

uint16_t ClipPath::indexOn(size_t a, size_t b, double t) {
  if (t == 0 || t == 1) return indexOf(t == 0 ? a : b);
  appendOn(a, b, t);
  return lastIndex();
}

void ClipPath::makeRoom(size_t vertices) {
  if (positions_.size() - blocks_.back() + vertices <= blockVertices) return;
  blocks_.push_back(positions_.size());
  open_.fill(0);
}

std::vector<uint16_t>& ClipPath::indices(Slot slot, size_t more) {
  if (open_[slot] == 0 || collected_[open_[slot] - 1].count + more > groupIndices) {
    collected_.push_back({slot, blocks_.size() - 1, indices_[slot].size(), 0});
    open_[slot] = collected_.size();
  }
  collected_[open_[slot] - 1].count += more;
  return indices_[slot];
}

void ClipPath::addPair(Slot slot, Pair pair, Pair whole) {
  std::vector<uint16_t>& pairs = indices(slot, 2);
  pairs.insert(pairs.end(), pair.begin(), pair.end());
  if (keepsWholes) wholes_[slot].insert(wholes_[slot].end(), whole.begin(), whole.end());
}

void ClipPath::addCutEdge(uint16_t i, uint16_t j) {
  addPair(Pairs, {i, j}, {i, j});
  if (marksEdges) addPair(DisabledPairs, {i, j}, {i, j});
}

const std::vector<TriFaceGroup>& ClipPath::groups() {
  addRims();
  groups_.clear();
  for (const Group& group : collected_) {
    const size_t end = group.block + 1 < blocks_.size() ? blocks_[group.block + 1] : positions_.size();
    groups_.push_back({groupKinds[group.slot], uint16_t(group.count), indices_[group.slot].data() + group.firstIndex,
                       uint32_t(blocks_[group.block]), uint32_t(end - 1),
                       wholes_[group.slot].empty() ? nullptr : wholes_[group.slot].data() + group.firstIndex});
  }
  return groups_;
}

bool ClipPath::comesFirst(size_t a, size_t b) const {
  const Vec3f &p = points_.positions[a], &q = points_.positions[b];
  return p.x != q.x ? p.x < q.x : p.y != q.y ? p.y < q.y : p.z < q.z;
}

template <class F>
void ClipPath::visitPieces(bool face, FloatBox box, F f) const {
  if (!context_.locate.mode) return region_.visit(box.widened(points_.pixelTolerance), f);
  if (!limitToCursor(context_, face, box)) return;
  box = box.widened(points_.pixelTolerance);
  region_.visit(box, [&](const VisibleRegion::Piece& piece) { return !region_.reachesInto(piece, box) || f(piece); });
}

void ClipPath::findVisible(size_t a, size_t b, bool joined) {
  visible_.clear();
  if (!points_.isDrawable(a) || !points_.isDrawable(b)) return;
  const Vec3f &p = points_.positions[a], &q = points_.positions[b];
  FloatBox box{p, p};
  box.add(q);
  const double pixel = halfPixel(context_, box.max.z);
  const float stroke = strokeBeside(context_) * 2 * halfPixel(context_, box.min.z);
  // Of a wide line a part can show whose middle lies beside the view.
  visitPieces(false, box.widened(lineReach(context_, box.min.z)), [&](const VisibleRegion::Piece& piece) {
    double begin = 0, end = 1;
    if (region_.forEachPlane(piece, [&](int32_t, const ClipPlane& plane) {
          return narrow(plane, p, q, points_.rounding, begin, end, plane.bare ? stroke : 0);
        }))
      visible_.push_back({begin, end});
    return true;
  });
  mergeParts(visible_, (joined ? 1 : -1) * pixel / std::max(double(length(q - p)), pixel));
}

// Also outside the view, where a line keeps its joints.
std::span<const std::pair<double, double>> ClipPath::sharesInClip(const Vec3f& p, const Vec3f& q) {
  visible_.clear();
  if (!PointSet::isDrawable(p) || !PointSet::isDrawable(q)) return {};
  const double pixel = halfPixel(context_, std::max(p.z, q.z));
  const double gap = pixel / std::max(double(length(q - p)), pixel);
  const CompiledClip& clip = region_.clip;
  visible_.push_back({0, 1});
  for (const CompiledClip::Run& group : clip.groups) {
    inGroup_.clear();
    for (size_t i = group.first; i < group.end(); ++i) {
      double begin = 0, end = 1;
      size_t plane = clip.pieces[i].first;
      while (plane < clip.pieces[i].end() && narrow(clip.planes[plane], p, q, points_.rounding, begin, end)) ++plane;
      if (plane == clip.pieces[i].end()) inGroup_.push_back({begin, end});
    }
    mergeParts(inGroup_, gap);
    const size_t before = visible_.size();
    for (size_t i = 0; i < before; ++i)
      for (const auto& [begin, end] : inGroup_) {
        const std::pair both(std::max(begin, visible_[i].first), std::min(end, visible_[i].second));
        if (both.first < both.second) visible_.push_back(both);
      }
    visible_.erase(visible_.begin(), visible_.begin() + ptrdiff_t(before));
  }
  return visible_;
}

void ClipPath::addSegment(size_t a, size_t b, uint16_t kind) {
  const bool turned = comesFirst(b, a);
  if (turned) std::swap(a, b);
  findVisible(a, b, false);
  const Slot slot = kind & TriFaceGroup::OnSilhouette ? SilhouettePairs
                    : kind & TriFaceGroup::Disabled   ? DisabledPairs
                                                      : Pairs;
  const auto add = [&](double begin, double end) {
    makeRoom(4);
    Pair pair{indexOn(a, b, begin), indexOn(a, b, end)}, whole = pair;
    if (keepsWholes) whole = {indexOf(a), indexOf(b)};
    // Dashes begin where they do on the whole edge.
    if (turned) std::swap(pair[0], pair[1]), std::swap(whole[0], whole[1]);
    addPair(slot, pair, whole);
  };
  for (const auto& [begin, end] : visible_) add(begin, end);
  if (visible_.empty() && keepsWholes && points_.isDrawable(a) && points_.isDrawable(b)) add(0, 0);
}

void ClipPath::addPolyline(bool unseen) {
  bool goesOn = false;
  for (size_t i = 0; i + 1 < points_.count; ++i) {
    const auto add = [&](double begin, double end, bool cutOff) {
      if (!goesOn || begin > 0 || runs_.back().unseen != cutOff) {
        runs_.push_back({positions_.size(), 1, i == 0 && begin == 0, false, cutOff});
        appendOn(i, i + 1, begin);
      }
      appendOn(i, i + 1, end);
      ++runs_.back().count;
      goesOn = end == 1;
      runs_.back().toEnd = goesOn && i + 2 == points_.count;
    };
    if (unseen)
      sharesInClip(points_.positions[i], points_.positions[i + 1]);
    else
      findVisible(i, i + 1, true);
    const bool whole = unseen && points_.isDrawable(i) && points_.isDrawable(i + 1);
    double last = 0;
    for (const auto& [begin, end] : visible_) {
      if (whole && begin > last) add(last, begin, true);
      add(begin, end, false);
      last = end;
    }
    if (whole && last < 1) add(last, 1, true);
    goesOn &= whole || !visible_.empty();
  }
}

void ClipPath::addTriangle(size_t a, size_t b, size_t c, bool cutEdges) {
  if (a == b || b == c || c == a) return;
  if (!points_.isDrawable(a) || !points_.isDrawable(b) || !points_.isDrawable(c)) return;
  const Vec3f &p = points_.positions[a], &q = points_.positions[b], &r = points_.positions[c];
  if (p == q || q == r || r == p) return;  // as rings of unlike counts have them
  if (isBeaten(context_, p, q, r, points_.modelTolerance)) return;
  triangle_ = {a, b, c};
  std::sort(triangle_.begin(), triangle_.end(), [&](size_t i, size_t j) { return comesFirst(i, j); });
  std::array<Corner, 3> corners;
  FloatBox box{points_.positions[a], points_.positions[a]};
  for (size_t i = 0; i < 3; ++i) {
    const size_t point = i == 0 ? a : i == 1 ? b : c;
    corners[i] = {points_.positions[point], {}, noPlane, 0};
    for (size_t k = 0; k < 3; ++k) corners[i].weights[k] = triangle_[k] == point;
    box.add(corners[i].position);
  }
  if (context_.locate.mode) box = box.widened(lineReach(context_, box.min.z));  // clicks find faces by their edges, too
  between_.clear();
  visitPieces(true, box, [&](const VisibleRegion::Piece& piece) {
    corners_.assign(corners.begin(), corners.end());
    liesIn_ = noPlane;
    if (!region_.forEachPlane(piece, [&](int32_t number, const ClipPlane& plane) { return cut(number, plane); }))
      return true;
    if (liesIn_ == noPlane)
      emit(cutEdges);
    else
      between_.push_back({&piece, liesIn_, area(corners_), corners_});
    return true;
  });
  if (!between_.empty()) emitBetween(cutEdges);
}

void ClipPath::addQuad(const std::array<size_t, 4>& corners, bool cutEdges) {
  const auto [a, b, c, d] = corners;
  if (!leavesWhole(corners)) return addTriangle(a, b, c, cutEdges), addTriangle(c, d, a, cutEdges);
  makeRoom(4);
  const uint16_t quad[] = {indexOf(a), indexOf(b), indexOf(c), indexOf(d)};
  std::vector<uint16_t>& quads = indices(Quads, 4);
  quads.insert(quads.end(), std::begin(quad), std::end(quad));
}

bool ClipPath::leavesWhole(const std::array<size_t, 4>& quad) const {
  const auto& [a, b, c, d] = quad;
  if (!points_.normals || context_.locate.mode || a == b || b == c || c == d || d == a) return false;
  if (!std::ranges::all_of(quad, [&](size_t i) { return points_.isDrawable(i); })) return false;
  FloatBox box{points_.positions[a], points_.positions[a]};
  for (const size_t i : quad) box.add(points_.positions[i]);
  bool whole = false;
  region_.visit(box, [&](const VisibleRegion::Piece& piece) {
    whole = region_.forEachPlane(piece, [&](int32_t, const ClipPlane& plane) {
      const double tolerance = toleranceAt(plane);
      return std::ranges::all_of(
          quad, [&](size_t i) { return plane.distance(to<double>(points_.positions[i])) > tolerance; });
    });
    return !whole;
  });
  return whole;
}

ClipPath::Sides ClipPath::measure(const ClipPlane& plane) {
  Sides sides;
  const double tolerance = toleranceAt(plane);
  for (Corner& corner : corners_) {
    corner.distance = plane.distance(to<double>(corner.position));
    if (std::abs(corner.distance) <= tolerance) corner.distance = 0;
    sides.inside |= corner.distance > 0;
    sides.outside |= corner.distance < 0;
  }
  return sides;
}

void ClipPath::cutOff(int32_t number, const ClipPlane& plane) {
  cutRing(corners_, kept_, 0, number,
          [&](const Corner& a, const Corner& b, int32_t edge) { return crossing(a, b, edge, plane); });
}

bool ClipPath::cut(int32_t number, const ClipPlane& plane) {
  const auto [inside, outside] = measure(plane);
  if (!plane.shared && (outside || !inside) && !points_.ofStroke && !cutsElement(number, plane)) return true;
  if (!outside) {
    for (size_t i = 0, n = corners_.size(); inside && i < n; ++i)
      if (corners_[i].plane == noPlane && corners_[i].distance == 0 && corners_[i + 1 < n ? i + 1 : 0].distance == 0)
        corners_[i].plane = number | within;
    if (inside || !plane.shared) return inside;
    liesIn_ = number;
    if (!cutsElement(number, plane)) return true;
    // That of an element beyond the plane goes with it. Of one on both sides it is the ground of what lies before it,
    // but would cover what lies behind.
    const double before = context_.renderState->def.perspective ? plane.distance({}) : plane.normal.z;
    return (points_.ofStroke || before >= 0) && reachesBeyond(context_, plane.reversed(), points_.rounding);
  }
  if (inside) cutOff(number, plane);
  return inside;
}

bool ClipPath::cutsElement(int32_t number, const ClipPlane& plane) {
  if (lastCut_.first != number) lastCut_ = {number, reachesBeyond(context_, plane, points_.rounding)};
  return lastCut_.second;
}

ClipPath::Corner ClipPath::crossing(const Corner& a, const Corner& b, int32_t number, const ClipPlane& plane) const {
  Corner corner{{}, {}, number, 0};
  for (size_t opposite = 0; opposite < 3; ++opposite) {
    if (a.weights[opposite] != 0 || b.weights[opposite] != 0) continue;
    // On an edge of the triangle: from the edge's own ends, so that the triangle behind it is cut at the very same
    // point.
    const size_t low = opposite == 0, high = opposite == 2 ? 1 : 2;
    const double dLow = plane.distance(to<double>(points_.positions[triangle_[low]]));
    const double dHigh = plane.distance(to<double>(points_.positions[triangle_[high]]));
    const auto [least, most] = std::minmax(a.weights[high], b.weights[high]);
    const double t = dLow / (dLow - dHigh);
    corner.weights[high] = t > least ? std::min(t, most) : least;
    corner.weights[low] = 1 - corner.weights[high];
    corner.position = blended(points_.positions, triangle_, corner.weights);
    return corner;
  }
  const double t = a.distance / (a.distance - b.distance);
  for (size_t i = 0; i < 3; ++i) corner.weights[i] = a.weights[i] * (1 - t) + b.weights[i] * t;
  corner.position = blended(points_.positions, triangle_, corner.weights);
  return corner;
}

// What lies in a plane where pieces of the clip meet is drawn once. The piece that leaves most of it comes first: then
// a face has no seam where another piece ends.
void ClipPath::emitBetween(bool cutEdges) {
  std::ranges::stable_sort(between_, std::greater(), &Between::area);
  std::vector<std::vector<Corner>> parts, outside;
  for (size_t i = 0; i < between_.size(); ++i) {
    parts.assign(1, between_[i].corners);
    for (size_t before = 0; before < i; ++before) {
      if (areApart(between_[before], between_[i])) continue;
      outside.clear();
      for (const std::vector<Corner>& part : parts) takeOut(between_[before], part, outside);
      parts.swap(outside);
    }
    for (const std::vector<Corner>& part : parts) corners_ = part, emit(cutEdges);
  }
}

// Whether a plane of the one piece has all of the other's ring behind it: it would only cut that up.
bool ClipPath::areApart(const Between& a, const Between& b) const {
  const auto parts = [this](const Between& from, const Between& other) {
    return !region_.forEachPlane(*from.piece, [&](int32_t number, const ClipPlane& plane) {
      return number == from.plane || std::ranges::any_of(other.corners, [&](const Corner& corner) {
               return plane.distance(to<double>(corner.position)) > toleranceAt(plane);
             });
    });
  };
  return parts(a, b) || parts(b, a);
}

// Adds what of a part lies outside the piece.
void ClipPath::takeOut(const Between& drawn, const std::vector<Corner>& part,
                       std::vector<std::vector<Corner>>& outside) {
  const auto keep = [this](const ClipPlane& plane) {
    const Sides sides = measure(plane);
    if (sides.inside && sides.outside) cutOff(noPlane, plane);
    return sides.inside;
  };
  std::vector<Corner> inside = part;
  region_.forEachPlane(*drawn.piece, [&](int32_t number, const ClipPlane& plane) {
    if (number == drawn.plane) return true;
    corners_ = inside;
    if (keep(plane.reversed())) outside.push_back(corners_);
    corners_.swap(inside);
    const bool left = keep(plane);
    corners_.swap(inside);
    return left;
  });
}

// As a fan; one with more corners than a block holds goes in parts. But for contours, which are found between equal
// edges, faces are the same with edges and without: glass is painted several times, at equal depths.
void ClipPath::emit(bool cutEdges) {
  if (points_.normals) meetNeighbours(cutEdges);
  const size_t n = corners_.size();
  for (size_t first = 1, last; first + 1 < n; first = last) {
    last = std::min(n - 1, first + blockVertices - 2);
    makeRoom(last - first + 2);
    const uint16_t apex = indexOf(corners_[0]);
    uint16_t previous = indexOf(corners_[first]);
    for (size_t i = first + 1; i <= last; ++i) {
      const uint16_t current = indexOf(corners_[i]);
      std::vector<uint16_t>& triangles = indices(Triangles, 3);
      triangles.insert(triangles.end(), {apex, previous, current});
      previous = current;
    }
  }
  if (!cutEdges) return;
  if (!points_.normals) meetNeighbours(cutEdges);
  for (size_t i = 0; i < corners_.size(); ++i) {
    const Corner &a = corners_[i], &b = corners_[i + 1 < corners_.size() ? i + 1 : 0];
    if (a.plane == noPlane || planeAt(a).bare) continue;
    makeRoom(2);
    const uint16_t from = indexOf(a), to = indexOf(b);
    addCutEdge(a, b, from, to);
  }
}

// One that was there before the cut may belong to a second triangle.
void ClipPath::addCutEdge(const Corner& a, const Corner& b, uint16_t i, uint16_t j) {
  if (!(a.plane & within)) return addCutEdge(i, j);
  const Vec3f &p = a.position, &q = b.position;
  const bool inOrder = std::tie(p.x, p.y, p.z) < std::tie(q.x, q.y, q.z);
  rims_.push_back({inOrder ? p : q, inOrder ? q : p, i, j, blocks_.size()});
}

// Those that only one of the triangles at them has: the other one is cut off.
void ClipPath::addRims() {
  const auto key = [](const Rim& r) { return std::tie(r.a.x, r.a.y, r.a.z, r.b.x, r.b.y, r.b.z); };
  std::sort(rims_.begin(), rims_.end(), [key](const Rim& r, const Rim& s) { return key(r) < key(s); });
  for (size_t i = 0, end; i < rims_.size(); i = end) {
    for (end = i + 1; end < rims_.size() && key(rims_[end]) == key(rims_[i]);) ++end;
    if ((end - i) % 2 == 0) continue;
    const Rim& rim = rims_[i];
    if (rim.block == blocks_.size()) {
      addCutEdge(rim.i, rim.j);
      continue;
    }
    // The block that it refers to has been closed.
    makeRoom(2);
    const size_t from = blocks_[rim.block - 1];
    addCutEdge(copied(from + rim.i), copied(from + rim.j));
  }
  rims_.clear();
}

// A vertex once more, for the block that is open.
uint16_t ClipPath::copied(size_t vertex) {
  const auto again = [vertex](auto& values) {
    if (!values.empty()) values.push_back(values[vertex]);
  };
  again(positions_), again(normals_), again(colours_), again(texCoords_), again(texTriples_);
  return lastIndex();
}

// Edges in planes that neighbouring pieces share get corners where those end, as the faces there have them: contours
// are found between equal edges.
void ClipPath::meetNeighbours(bool cutEdges) {
  const size_t n = corners_.size();
  kept_.clear();
  for (size_t i = 0; i < n; ++i) {
    const Corner& a = corners_[i];
    kept_.push_back(a);
    if (a.plane == noPlane || !planeAt(a).shared) continue;
    if (a.plane & within || (cutEdges && !planeAt(a).bare)) divideEdge(a, corners_[i + 1 < n ? i + 1 : 0]);
  }
  corners_.swap(kept_);
  const size_t all = corners_.size();
  if (all == n) return;
  // A fan that begins beside one of them would have a triangle without area.
  for (size_t i = 0; i < all; ++i) {
    if (corners_[(i + 1) % all].dividesEdge || corners_[(i + all - 1) % all].dividesEdge) continue;
    std::rotate(corners_.begin(), corners_.begin() + ptrdiff_t(i), corners_.end());
    return;
  }
}

// What a neighbour covers of it is no edge of the cut.
void ClipPath::divideEdge(const Corner& a, const Corner& b) {
  const Vec3f way = b.position - a.position;
  const float size2 = dot(way, way);
  // Of the short edges of a fine mesh, too, half is more than a gap.
  const float gap = std::min(points_.pixelTolerance / std::sqrt(size2), 0.5f);
  FloatBox box{a.position, a.position};
  box.add(b.position);
  covered_.clear();
  region_.visitBehind(planeAt(a), box.widened(points_.pixelTolerance), [&](const VisibleRegion::Piece& piece) {
    Covered part{a, b, 0, 1};
    if (!region_.forEachPlane(piece,
                              [&](int32_t, const ClipPlane& plane) { return keepInside(plane, part.from, part.to); }))
      return;
    part.begin = dot(part.from.position - a.position, way) / size2;
    part.end = dot(part.to.position - a.position, way) / size2;
    covered_.push_back(part);
  });
  std::ranges::sort(covered_, {}, &Covered::begin);
  float reached = 0;
  const auto goTo = [&](const Corner& corner, float share, bool covered) {
    if (!(share > reached)) return;
    if (covered || share - reached <= gap) kept_.back().plane = noPlane;
    if (share < 1) kept_.push_back(corner), kept_.back().plane = a.plane, kept_.back().dividesEdge = true;
    reached = share;
  };
  for (const Covered& part : covered_) goTo(part.from, part.begin, false), goTo(part.to, part.end, true);
  goTo(b, 1, false);
}

// Leaves of an edge what lies inside a plane; false when that is nothing.
bool ClipPath::keepInside(const ClipPlane& plane, Corner& a, Corner& b) const {
  const double tolerance = std::max(region_.tolerance(), toleranceAt(plane));
  for (Corner* corner : {&a, &b}) corner->distance = plane.distance(to<double>(corner->position));
  if (a.distance >= -tolerance && b.distance >= -tolerance) return true;
  if (a.distance <= tolerance && b.distance <= tolerance) return false;
  (a.distance < b.distance ? a : b) = crossing(a, b, noPlane, plane);
  return true;
}
