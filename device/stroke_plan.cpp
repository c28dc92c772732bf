// How many steps a draw takes for its strokes, and what each of them leaves.
#include <algorithm>
#include <iterator>
#include <span>

#include "device/strokes.h"

namespace device {

size_t Strokes::putFreeCharactersLast(std::vector<uint32_t>& strokes, const View& view, Vec2<int32_t> picture) const {
  constexpr int side = 2;  // pixels: letters stand close to their line
  constexpr float taken = 1, free = 0, below = -1;
  DepthGrid grid;
  grid.begin(picture.x, picture.y, side);
  std::vector<uint32_t> last;
  size_t staying = strokes.size();
  for (size_t i = strokes.size(); i-- > 0;) {
    Reach reach = reachOf(strokes[i], view);
    reach.far = free, reach.near = below;
    const bool isText = isCharacter(strokes[i]);
    if (isText && grid.add(reach)) {
      last.push_back(strokes[i]);
      continue;
    }
    if (isText) {  // the letters of a word may touch
      const float x = (reach.left + reach.right) / 2, y = (reach.top + reach.bottom) / 2;
      reach.left = std::min(reach.left + side, x), reach.right = std::max(reach.right - side, x);
      reach.top = std::min(reach.top + side, y), reach.bottom = std::max(reach.bottom - side, y);
    }
    reach.far = reach.near = taken, grid.add(reach);
    strokes[--staying] = strokes[i];
  }
  strokes.erase(strokes.begin(), strokes.begin() + ptrdiff_t(staying));
  strokes.insert(strokes.end(), last.rbegin(), last.rend());
  return strokes.size() - last.size();
}

Strokes::Plan Strokes::plan(const Task& task, size_t first, size_t last, const View& view,
                            Vec2<int32_t> picture) const {
  using enum Part;
  const std::span<const uint32_t> strokes = std::span(order_).subspan(first, last - first);
  const size_t count = strokes.size(), loose = std::clamp(task.loose, first, last) - first;
  const bool byDepth = task.test == LineTest::ByDepth, goesUnder = task.more && has_.softLines;
  const Alike lines = has_.alike, all = has_.faces || has_.characters ? Alike::None : lines;
  Plan plan{{strokes.begin(), strokes.end()}, {}};
  const auto add = [&plan](const Step& step) {
    if (step.from < step.to) plan.steps.push_back(step);
  };

  // Many faces one after the other take less time alone. Few draws are enough for those at both ends.
  const auto addInOrder = [&](size_t from, size_t to) {
    constexpr size_t few = 16, many = 500;
    for (size_t i = from, next; i < to; i = std::max(i + 1, next)) {
      for (next = i; next < to && strokes[next] >> 29 == Face::kind;) ++next;
      if (next - i < (i == from || next == to ? few : many)) continue;
      add({from, i, All, all});
      const auto covers = [this](uint32_t face) { return maySwap(face); };
      add({i, next, All, Alike::Faces, true, std::ranges::all_of(strokes.subspan(i, next - i), covers)});
      from = next;
    }
    add({from, to, All, all});
  };
  // Of depths the order does not matter: many take less time kind by kind, unless they ask whether they are seen.
  const auto addDepths = [&](size_t from, size_t to) {
    constexpr size_t many = 500;
    if (to - from < many || all != Alike::None || !byDepth) return add({from, to, Depth, all});
    constexpr Alike alike[] = {Alike::Thin, Alike::Pieces, Alike::None, Alike::Faces, Alike::None};
    for (uint32_t kind = 0; kind < std::size(alike); ++kind) {
      const size_t begin = plan.order.size();
      std::ranges::copy_if(strokes.subspan(from, to - from), std::back_inserter(plan.order),
                           [kind](uint32_t stroke) { return stroke >> 29 == kind; });
      add({begin, plan.order.size(), Depth, alike[kind]});
    }
  };
  const auto addWithoutDepths = [&](size_t from, size_t to) { add({from, to, All, all, false}), addDepths(from, to); };

  if (task.test == LineTest::Middle) {
    std::erase_if(plan.order, [this](uint32_t stroke) { return !hasMiddle(stroke); });
    return add({0, plan.order.size(), All, all}), plan;
  }
  // Characters that no later stroke reaches come last, where the depth test tells where they are seen: to ask along a
  // middle takes far longer.
  if (!byDepth && has_.characters && task.softEdges && task.colours) {
    const size_t others = has_.lines ? putFreeCharactersLast(plan.order, view, picture) : 0;
    const bool sinks = task.hides && goesUnder;
    sinks ? addWithoutDepths(0, others) : add({0, others, All, all});
    if (task.test == LineTest::Behind) return plan;
    add({others, count, All, all, !sinks, false, true});
    if (sinks) add({others, count, Depth, all, true, false, true});
    return plan;
  }
  if (!task.softEdges) return add({0, count, Deep, all}), plan;
  if (!task.hides && byDepth) return addInOrder(0, count), plan;
  if (!byDepth && !(task.hides && task.colours && goesUnder)) return add({0, count, All, all}), plan;
  if (!task.colours) return add({0, count, Depth, all}), plan;
  if (!byDepth || has_.areas) return addWithoutDepths(0, count), plan;

  // Where lines may cross at different depths, soft edges come last: so they lie over what is behind them. But those in
  // planes along the screen lie over each other as they come, after the deep pixels of lines that slope. What they
  // cover wholly is there before these, whose edges mix with it.
  const auto addLines = [&](size_t from, size_t to) {
    const size_t crossing = has_.softLines ? std::clamp(loose, from, to) : to;
    addInOrder(from, crossing);
    const auto order = plan.order.begin() + ptrdiff_t(crossing), end = plan.order.begin() + ptrdiff_t(to);
    const auto goesLast = [this](uint32_t stroke) { return has_.clear || slopes(stroke); };
    const size_t flat = crossing + size_t(std::stable_partition(order, end, goesLast) - order);
    if (numbers_[first] == 0) sortByDepth(std::span(plan.order).subspan(flat, to - flat));  // none has a number then
    if (flat == crossing && !goesUnder) return add({flat, to, All, lines});
    if (flat > crossing) add({flat, to, Deep, lines, true, false, false, true});
    add({crossing, flat, Deep, lines});
    add({flat, to, All, lines, false}), add({flat, to, Depth, lines});
    add({crossing, flat, Soft, lines, false});
    if (goesUnder) add({crossing, flat, Depth, lines});  // so that no later area breaks thin ones into dashes
  };
  // Characters leave their depths later, as long as nothing has to go behind one of them. So do lines in layers before
  // something that comes later.
  const auto isOpen = [&](size_t i) {
    return isCharacter(strokes[i]) || (goesUnder && i < loose && strokes[i] >> 29 != Face::kind);
  };
  size_t from = 0;
  bool open = false;
  Mask slope{};
  DepthGrid grid;
  const auto finish = [&](size_t to) { open ? addWithoutDepths(from, to) : addLines(from, to), from = to; };
  for (size_t i = 0; i < count; ++i) {
    const bool opens = isOpen(i);
    if (open ? grid.add(reachOver(slope, strokes[i], view)) : !opens) continue;
    finish(i), open = opens;
    if (!open) continue;
    slope = isCharacter(strokes[i]) ? recordOf<Mask>(strokes[i]) : Mask{};
    grid.begin(picture.x, picture.y), grid.add(reachOver(slope, strokes[i], view));
  }
  return finish(count), plan;
}

}  // namespace device
