// Occlusion queries: how many pixels boxes would have over what was painted so far.

#include "paint/occlusion.h"

#include <algorithm>
#include <array>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include "base/lasting.h"
#include "base/restore.h"
#include "display/convex.h"
#include "displaylist/display_list.h"
#include "draw/rdglib_d3d.h"
#include "frame/window_context.h"
#include "paint/placement.h"
#include "platform/os.h"
#include "rendara/shapes.h"
#include "rendara/view.h"
#include "resources/symbology.h"
#include "system/log.h"
#include "system/settings.h"
#include "view/view.h"

namespace {

constexpr size_t mostAtOnce = 1000;
constexpr int64_t patience = 5 * ticksPerSecond;

struct Times {
  struct Call {
    size_t boxes;
    double start, firstWait;  // ms
  };
  static constexpr size_t mostCalls = 250;

  bool on = false;
  Stopwatch watch;
  std::vector<Call> calls;
  double total = 0, firstWaits = 0, laterWaits = 0;
  size_t firstCount = 0, laterCount = 0;
};
Lasting<Times> lastingTimes;
Times& times = lastingTimes.value;

// Six sides; corner 4 stands behind corner 0, and so on.
using Box = std::array<Vec3d, 8>;

// What is drawn of boxes: triangles and lines, as points in view coordinates.
struct Shape {
  std::vector<Vec3f> faces, edges;
};

class BoxTest {
 public:
  BoxTest(RDView& view, RDWindowContext& window)
      : view_(view), state_(view.renderState), window_(window), glib_(*view.drawContext.deviceGlib) {
    // The near side is cut a little behind it, so that the cut is inside the view.
    const double near = state_.def.near + (state_.def.far - state_.def.near) * 1e-6;
    nearSide_ = {{0, 0, -1}, near};
  }

  void run(std::span<const Box> boxes, uint32_t* results) {
    for (size_t first = 0; first < boxes.size(); first += mostAtOnce) {
      const size_t count = std::min(boxes.size() - first, mostAtOnce);
      for (size_t i = first; i < first + count; ++i) draw(boxes[i], results[i]);
      glib_.device().flush();
      if (!collect()) return;
    }
  }

 private:
  struct Waiting {
    std::shared_ptr<gpu::Samples> samples;
    uint32_t* result;
  };

  void draw(const Box& box, uint32_t& result) {
    const Placement& place = view_.drawContext.placement;
    Vec3f corners[8];
    uint32_t outsideAll = ~0u, outsideAny = 0;
    for (size_t i = 0; i < 8; ++i) {
      corners[i] = to<float>(place.rotationD * box[i] + place.translation);
      uint32_t outside = 0;
      for (uint32_t side = 0; side < 6; ++side)
        outside |= uint32_t(distance(state_.planes[side], corners[i]) < 0) << side;
      outsideAll &= outside, outsideAny |= outside;
    }
    if (outsideAll) {
      result = 0;
      return;
    }
    constexpr uint32_t near = 1 << 4;
    solid_.setBox(corners);
    // Which way around the corners go: a transform may mirror them.
    const Vec3f side = cross(corners[1] - corners[0], corners[3] - corners[0]);
    const bool mirrored = dot(side, corners[4] - corners[0]) < 0;
    if (outsideAny & near && !solid_.cut(nearSide_, cutSide, work_)) return;
    addShape(mirrored);
    if (std::shared_ptr<gpu::Samples> samples = glib_.countSeen(shape_.faces, shape_.edges))
      waiting_.push_back({std::move(samples), &result});
    if (settings().showocclusion) show(box);
  }

  // The faces towards the eye, and each of their edges once; of what has no such face, all edges.
  void addShape(bool mirrored) {
    shape_.faces.clear(), shape_.edges.clear();
    edges_.clear();
    addFaces([&](double towards) { return mirrored ? towards > 0 : towards < 0; });
    if (edges_.empty()) addFaces([](double) { return true; });
    std::ranges::sort(edges_);
    edges_.erase(std::unique(edges_.begin(), edges_.end()), edges_.end());
    for (const auto& [a, b] : edges_)
      for (const uint32_t corner : {a, b}) shape_.edges.push_back(to<float>(solid_.points()[corner]));
  }

  // Of those whose normals lead towards the eye as far as `isSeen` says. They point inside when nothing is mirrored.
  template <class F>
  void addFaces(F isSeen) {
    const std::vector<Vec3d>& points = solid_.points();
    solid_.forEachFace([&](int32_t plane, std::span<const uint32_t> ring) {
      const Vec3d& a = points[ring[0]];
      Vec3d normal;
      for (size_t k = 2; k < ring.size(); ++k) normal += cross(points[ring[k - 1]] - a, points[ring[k]] - a);
      if (plane != cutSide && !isSeen(state_.def.perspective ? -dot(normal, a) : normal.z)) return;
      for (size_t k = 0; k < ring.size(); ++k) {
        edges_.push_back(std::minmax(ring[k], ring[k + 1 < ring.size() ? k + 1 : 0]));
        if (k < 2) continue;
        for (const uint32_t corner : {ring[0], ring[k - 1], ring[k]}) shape_.faces.push_back(to<float>(points[corner]));
      }
    });
  }

  // Paints what is tested, for people who look for mistakes.
  void show(const Box& box) {
    constexpr uint8_t triangles[12][3] = {{0, 1, 2}, {2, 3, 0}, {0, 4, 5}, {5, 1, 0}, {1, 5, 6}, {6, 2, 1},
                                          {2, 6, 7}, {7, 3, 2}, {3, 7, 4}, {4, 0, 3}, {4, 7, 6}, {6, 5, 4}};
    const Restore symbology(view_.currentList->pen(view_).matSymb, &occlusionMatSymb);
    for (const auto& t : triangles) {
      const Vec3d corners[] = {box[t[0]], box[t[1]], box[t[2]]};
      rdi_displayTriStrip(&view_, nullptr, 3, &corners[0].x);
    }
  }

  // Waits for the results. False when no more are to be had.
  bool collect() {
    const Stopwatch watch;
    const int64_t start = counter();
    bool first = true;
    for (size_t k = 0; k < waiting_.size(); ++k) {
      const Stopwatch wait;
      std::optional<uint64_t> count;
      while (!window_.losses.queriesAreSlow && !(count = glib_.device().count(*waiting_[k].samples))) {
        if (window_.checkDevice("occlusion queries")) {
          ++window_.losses.occlusionFailures;
          return waiting_.clear(), false;
        }
        if (counter() - start > patience) {
          window_.losses.queriesAreSlow = true;
          if (settings().glstats)
            rd_log("Query Timeout in checkOcclusion (%11.3f ms) - k %d\n", watch.elapsedMs(), int(k));
        }
        std::this_thread::yield();
      }
      if (!count) return waiting_.clear(), false;
      *waiting_[k].result = uint32_t(std::min<uint64_t>(*count, 0x7FFFFFFF));
      if (times.on) note(wait.elapsedMs(), std::exchange(first, false));
    }
    waiting_.clear();
    return true;
  }

  static void note(double wait, bool first) {
    (first ? times.firstWaits : times.laterWaits) += wait;
    ++(first ? times.firstCount : times.laterCount);
    if (first && !times.calls.empty() && !times.calls.back().firstWait) times.calls.back().firstWait = wait;
  }

  static constexpr int32_t cutSide = 1;
  RDView& view_;
  const RDRenderState& state_;
  RDWindowContext& window_;
  RDGlibD3D& glib_;
  ClipPlane nearSide_;
  ConvexPolyhedron solid_;
  CutWork work_;
  Shape shape_;
  std::vector<std::pair<uint32_t, uint32_t>> edges_;
  std::vector<Waiting> waiting_;
};

}  // namespace

uint32_t rdi_checkOcclusion(RDView* handle, uint32_t count, const double* boxes, uint32_t* results) {
  RDView* const view = target(handle);
  if (!view) return 0;
  if (results) std::fill_n(results, count, view->frame.isOutside ? 0u : ~0u);
  RDWindowContext* const window = windowOf(view);
  // The software rasterizer has no queries: what is not tested counts as visible.
  if (!window || !window->frameKind || !view->drawContext.deviceGlib) return 0;
  const bool tests = !view->frame.isOutside && boxes && results && !(view->asked & (paint::Export | paint::Capture)) &&
                     !view->renderState.edge.hiddenWidth && !window->losses.occlusionFailures &&
                     !window->checkDevice("occlusion queries");
  if (!tests) return 1;
  const Stopwatch watch;
  if (times.on && times.calls.size() < Times::mostCalls) times.calls.push_back({count, times.watch.elapsedMs(), 0});
  constexpr double origin[3] = {};
  prepareElement(view->drawContext, view->currentList->pen(*view).clipSet, origin);
  const std::span all(reinterpret_cast<const Box*>(boxes), count);
  BoxTest(*view, *window).run(all, results);
  view->drawContext.symbology = nullptr;
  times.total += watch.elapsedMs();
  return 1;
}

void timeOcclusion() { times = {}, times.on = true; }

void reportOcclusionTimes() {
  times.on = false;
  if (!times.firstCount) return;
  rd_log("       occlusion time  %.4f ms\n", times.total);
  rd_log("   average first wait  %.4f ms\n", times.firstWaits / double(times.firstCount));
  rd_log("     total first wait  %.4f ms\n", times.firstWaits);
  if (times.laterCount) rd_log("  avg subsequent wait  %.4f ms\n", times.laterWaits / double(times.laterCount));
  double before = 0;
  for (size_t i = 0; i < times.calls.size(); ++i) {
    const Times::Call& call = times.calls[i];
    rd_log("  %3d: %3d vols at time %9.3f ms  ", int(i + 1), int(call.boxes), call.start);
    rd_log("delta = %8.3f ms  ", call.start - std::exchange(before, call.start));
    rd_log("wait1 = %9.3f us\n", call.firstWait * 1000);
  }
  if (times.calls.size() == Times::mostCalls) rd_log("  occlusion counter may have overflowed\n");
}
