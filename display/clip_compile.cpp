#include "display/clip_compile.h"

#include <algorithm>
#include <cmath>

#include "draw/render_state.h"

namespace {

// How the planes of one clip set lie in the view: turned with it or, with a frame mode, keeping their direction on the
// screen while the clip set's own place moves with the view.
class ToView {
 public:
  ToView(const ViewDefinition& view, const PlaneSet& set)
      : keepsDirection_(set.facesView),
        place_(set.place),
        rows_(view.rows),
        shift_(rows_ * (keepsDirection_ ? place_ - view.origin : -view.origin)) {}
  ClipPlane operator()(const PlaneSet& from) const {
    const Vec3d normal = normalized(keepsDirection_ ? from.normal : rows_ * from.normal);
    const Vec3d point = keepsDirection_ ? from.point - place_ : rows_ * from.point;
    return {normal, dot(normal, point + shift_), from.attribute != 0, from.bare};
  }

 private:
  bool keepsDirection_;
  Vec3d place_;
  Mat3d rows_;
  Vec3d shift_;
};

// Finds the planes that hosts marked as shared and that another one in the same place faces.
void joinNeighbours(size_t firstPlane, double viewWidth, CompiledClip& clip) {
  std::vector<ClipPlane*>& marked = clip.marked;
  marked.clear();
  for (size_t i = firstPlane; i < clip.planes.size(); ++i) {
    if (clip.planes[i].shared) marked.push_back(&clip.planes[i]);
    clip.planes[i].shared = false;
  }
  if (marked.empty()) return;
  std::sort(marked.begin(), marked.end(), [](const ClipPlane* a, const ClipPlane* b) {
    return std::abs(a->d) != std::abs(b->d) ? std::abs(a->d) < std::abs(b->d) : a < b;
  });
  const double tolerance = std::max(std::abs(marked.back()->d), viewWidth) * 1e-6;
  for (size_t i = 0; i < marked.size(); ++i) {
    ClipPlane& a = *marked[i];
    for (size_t j = i + 1; j < marked.size() && std::abs(marked[j]->d) - std::abs(a.d) <= tolerance; ++j) {
      ClipPlane& b = *marked[j];
      const Vec3d turn = a.normal + b.normal;
      if (std::abs(a.d + b.d) <= tolerance && dot(turn, turn) <= 1e-12) a.shared = b.shared = true;
    }
  }
}

bool sameGroups(const CompiledClip& clip, const CompiledClip::Run& a, const CompiledClip::Run& b) {
  if (a.count != b.count) return false;
  double largest = 0;
  for (size_t i = 0; i < a.count; ++i) {
    const CompiledClip::Run &p = clip.pieces[a.first + i], &q = clip.pieces[b.first + i];
    if (p.count != q.count) return false;
    for (size_t k = 0; k < p.count; ++k) largest = std::max(largest, std::abs(clip.planes[q.first + k].d));
  }
  const double tolerance2 = largest * largest * 1e-12;
  for (size_t i = 0; i < a.count; ++i) {
    const CompiledClip::Run &p = clip.pieces[a.first + i], &q = clip.pieces[b.first + i];
    for (size_t k = 0; k < p.count; ++k) {
      const ClipPlane &one = clip.planes[p.first + k], &other = clip.planes[q.first + k];
      const Vec3d apart = one.normal * one.d - other.normal * other.d, turn = one.normal - other.normal;
      if (dot(apart, apart) > tolerance2 || dot(turn, turn) > 1e-12 || one.shared != other.shared) return false;
    }
  }
  return true;
}

}  // namespace

int32_t CompiledClip::backOf(int32_t number) {
  ClipPlane& front = planes[size_t(number)];
  if (front.back >= 0) return front.back;
  const auto back = int32_t(planes.size());
  front.shared = true, front.back = back;
  planes.push_back({-front.normal, -front.d, true, front.bare, number});
  return back;
}

void compileClipForView(const PlaneSet* chain, const ViewDefinition& view, CompiledClip& clip) {
  constexpr size_t compared = 64;  // a host that never pops has thousands
  clip.clear();
  while (chain) {
    const ToView toView(view, *chain);
    const uint32_t groupId = chain->groupId;
    const size_t firstPlane = clip.planes.size();
    CompiledClip::Run group{clip.pieces.size(), 0};
    for (uint32_t pieceId = 0; chain && chain->groupId == groupId; chain = chain->next) {
      if (group.count == 0 || chain->pieceId != pieceId) {
        clip.pieces.push_back({clip.planes.size(), 0});
        ++group.count;
        pieceId = chain->pieceId;
      }
      const ClipPlane plane = toView(*chain);
      if (plane.normal == Vec3d() || !std::isfinite(plane.d)) continue;  // its clip set is collapsed
      clip.planes.push_back(plane);
      ++clip.pieces.back().count;
    }
    joinNeighbours(firstPlane, double(view.xMax) - view.xMin, clip);
    if (std::any_of(clip.groups.end() - ptrdiff_t(std::min(clip.groups.size(), compared)), clip.groups.end(),
                    [&](const CompiledClip::Run& other) { return sameGroups(clip, other, group); })) {
      clip.planes.resize(firstPlane);
      clip.pieces.resize(group.first);
      continue;
    }
    clip.groups.push_back(group);
  }
  clip.flat = std::all_of(clip.planes.begin(), clip.planes.end(),
                          [](const ClipPlane& plane) { return std::abs(plane.normal.z) <= 1e-6; });
}
