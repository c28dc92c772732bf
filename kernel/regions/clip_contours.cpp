// Cuts contours at a plane.

#include <algorithm>
#include <cmath>
#include <utility>

#include "kernel/regions/region_tessellator.h"
#include "kernel/splines/bezier_roots.h"

namespace {

class Clipper {
 public:
  struct Part {
    int side;  // 0: in the plane
    ContourRecord piece;
  };

  // What is so near to the plane lies in it.
  Clipper(RegionTessellator& contours, Vec3f normal, float offset, float near)
      : contours_(contours), normal_(normal), offset_(offset), near_(near) {}

  // Where all points of some pieces lie, unless weights let a curve leave them; 0 when that is nowhere in common.
  int commonSide(std::span<const ContourRecord> pieces) const {
    const int side = sideOf(height(pieces[0].first()));
    const auto lies = [&](const ContourRecord& piece) {
      return std::all_of(piece.points, piece.points + piece.count,
                         [&](Vec3f p) { return sideOf(height(p)) == side; }) &&
             (!piece.weights || std::all_of(piece.weights, piece.weights + piece.count, [](float w) { return w > 0; }));
    };
    return side && std::ranges::all_of(pieces, lies) ? side : 0;
  }

  // Along the loop. One that only touches the plane stays whole, and of one that lies in the plane there is nothing.
  std::span<const Part> cut(ContourList::Loop loop, bool closed) {
    const auto whole = [&](int side) {
      parts_.clear();
      for (const ContourRecord& piece : loop) parts_.push_back({side, piece});
      return std::span(parts_);
    };
    parts_.reserve(2 * loop.size() + 2);
    if (const int side = commonSide(loop)) return whole(side);
    parts_.clear();
    for (size_t i = 0; i < loop.size(); ++i) {
      addPiece(loop[i]);
      const ContourRecord& next = loop[(i + 1) % loop.size()];
      if (closed && loop[i].last() != next.first())
        addPiece(contours_.line(std::array{loop[i].last(), next.first()}, loop[i].id));
    }
    const auto first = std::ranges::find_if(parts_, [](const Part& p) { return p.side != 0; });
    if (first == parts_.end()) return {};
    // What lies in the plane goes with the piece before it.
    int side = first->side;
    for (Part& part : parts_) side = part.side = part.side ? part.side : side;
    const auto isElsewhere = [&](const Part& p) { return p.side != side; };
    const auto last = std::find_if(parts_.rbegin(), parts_.rend(), isElsewhere);
    if (last == parts_.rend()) return whole(side);
    // The loop may begin within what follows each other on one side.
    if (!isElsewhere(parts_.front()) && parts_.front().piece.first() == parts_.back().piece.last())
      std::rotate(parts_.begin(), last.base(), parts_.end());
    return parts_;
  }

 private:
  float height(Vec3f p) const { return dot(normal_, p) - offset_; }
  int sideOf(float h) const { return h > near_ ? 1 : h < -near_ ? -1 : 0; }

  void addPiece(const ContourRecord& piece) { piece.isCurve() ? addCurve(piece) : addLine(piece); }

  void addLine(const ContourRecord& piece) {
    std::vector<Vec3f>& points = line_;
    points.clear();
    int side = 0;
    bool cut = false;
    const auto finish = [&] {
      if (points.size() > 1) parts_.push_back({side, cut ? contours_.line(points, piece.id) : piece});
    };
    float before = 0;
    for (const Vec3f p : std::span(piece.points, piece.count)) {
      const float h = height(p);
      const int next = sideOf(h);
      if (next && side && next != side) {
        if (sideOf(before)) points.push_back(points.back() + (p - points.back()) * (before / (before - h)));
        const Vec3f at = points.back();
        cut = true;
        finish();
        points = {at};
      }
      if (next) side = next;
      points.push_back(p);
      before = h;
    }
    finish();
  }

  void addCurve(const ContourRecord& piece) {
    PlaneSides sides;
    const BezierParameters roots = intersectPlane(piece.segment(), normal_, offset_, sides);
    ContourRecord rest = piece;
    float start = 0;
    for (const float t : roots) {
      if (t - start < 1e-5f || t > 1 - 1e-5f) continue;
      const auto [part, after] = contours_.parts(rest, (t - start) / (1 - start));
      addPart(part);
      rest = after, start = t;
    }
    addPart(rest);
  }

  void addPart(const ContourRecord& piece) {
    float farthest = 0;
    for (const float t : {0.5f, 0.25f, 0.75f, 0.0f, 1.0f})
      if (const float h = height(piece.segment().pointAt(t)); std::abs(h) > std::abs(farthest)) farthest = h;
    parts_.push_back({sideOf(farthest), piece});
  }

  RegionTessellator& contours_;
  const Vec3f normal_;
  const float offset_, near_;
  std::vector<Part> parts_;
  std::vector<Vec3f> line_;
};

// Pieces of closed loops on one side of the plane, in runs that begin and end there.
struct OpenRuns {
  std::vector<ContourRecord> pieces;
  std::vector<size_t> starts;

  size_t size() const { return starts.size(); }
  std::span<ContourRecord> operator[](size_t i) {
    const size_t end = i + 1 < size() ? starts[i + 1] : pieces.size();
    return std::span(pieces).subspan(starts[i], end - starts[i]);
  }
};

// Joins the runs of one side along the plane.
class Closer {
 public:
  Closer(RegionTessellator& contours, Vec3f normal) : contours_(contours), normal_(normal) {}

  // Where the plane passes the inside, a run ends on both ends of the way: the ends belong together by pairs.
  void close(OpenRuns& runs, ContourList& out) {
    const Vec3f along = cross(normal_, contours_.plane.normal());
    struct End {
      uint32_t id;
      float place;
      size_t run;
      bool last;
    };
    std::vector<End> ends;
    ends.reserve(2 * runs.size());
    for (size_t i = 0; i < runs.size(); ++i)
      for (const bool last : {false, true})
        ends.push_back({runs[i][0].id, dot(along, last ? runs[i].back().last() : runs[i][0].first()), i, last});
    std::ranges::stable_sort(ends,
                             [](const End& a, const End& b) { return a.id != b.id ? a.id < b.id : a.place < b.place; });
    std::vector<size_t> places(ends.size());  // of the first and the last end of each run
    for (size_t i = 0; i < ends.size(); ++i) places[2 * ends[i].run + ends[i].last] = i;

    std::vector<bool> used(runs.size());
    for (size_t first = 0; first < runs.size(); ++first) {
      if (used[first]) continue;
      const size_t start = out.size();
      End end{0, 0, first, false};
      do {
        const std::span<ContourRecord> run = runs[end.run];
        used[end.run] = true;
        if (end.last) {
          for (ContourRecord& piece : run) piece = contours_.copy(piece);
          ContourList::reverse(run);
        }
        if (out.size() > start) bridge(out, out.back(), run.front());
        for (ContourRecord& piece : run) piece.flags = 0;
        out.append(run);
        end = ends[places[2 * end.run + !end.last] ^ 1];
      } while (!used[end.run]);
      bridge(out, out.back(), out[start]);
      out[start].flags = ContourRecord::NewLoop;
    }
  }

 private:
  void bridge(ContourList& out, const ContourRecord& before, const ContourRecord& after) {
    const Vec3f from = before.last(), to = after.first();
    if (from != to) out.append(contours_.line(std::array{from, to}, before.id));
  }

  RegionTessellator& contours_;
  const Vec3f normal_;
};

}  // namespace

bool RegionTessellator::liesBefore(Vec3f normal, float offset) {
  return !contours.empty() && Clipper(*this, normal, offset, 0).commonSide({contours.begin(), contours.end()}) > 0;
}

RegionTessellator::Sides RegionTessellator::clip(bool closed, Vec3f normal, float offset, bool withBack) {
  computeBounds();
  Sides sides;
  Clipper clipper(*this, normal, offset, std::sqrt(tolerance));
  OpenRuns front, back;
  for (const ContourList::Loop loop : contours.loops()) {
    const std::span<const Clipper::Part> parts = clipper.cut(loop, closed);
    const bool isOpen = closed && std::ranges::any_of(parts, [&](const auto& p) { return p.side != parts[0].side; });
    for (size_t i = 0; i < parts.size(); ++i) {
      const auto& [side, piece] = parts[i];
      if (side < 0 && !withBack) continue;
      const bool begins = i == 0 || side != parts[i - 1].side;
      if (isOpen) {
        OpenRuns& runs = side > 0 ? front : back;
        if (begins) runs.starts.push_back(runs.pieces.size());
        runs.pieces.push_back(piece);
      } else {
        ContourList& list = side > 0 ? sides.front : sides.back;
        list.append(piece);
        if (begins) list.back().flags = ContourRecord::NewLoop;
      }
    }
  }
  Closer closer(*this, normal);
  for (const auto& [runs, list] : {std::pair(&front, &sides.front), std::pair(&back, &sides.back)}) {
    if (runs->size() > 0) closer.close(*runs, *list), orderLoops(*list);
    if (!list->empty()) (*list)[0].flags = 0;
  }
  return sides;
}
