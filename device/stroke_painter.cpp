#include "device/stroke_painter.h"

#include <algorithm>

#include "device/screen.h"
#include "device/waiting_strokes.h"

namespace device {

// Whether what of it lies behind nearer lines comes first.
static constexpr auto isOrdered = [](const LineGroup& g) { return g.test == LineTest::Seen && g.strokes.hasLines(); };

void StrokePainter::paint(std::span<LineGroup> groups, const Task& task,
                          FunctionRef<void(const LineGroup&)> paintFaces) {
  if (groups.empty()) return;
  // Lines that ask do not test their depth: those of the nearest layer come last.
  if (std::ranges::none_of(groups, [](const LineGroup& g) { return g.test == LineTest::ByDepth; }))
    std::ranges::stable_sort(groups, {}, [this](const LineGroup& g) { return views_.of(g.kind).depth[2]; });
  joinAlike(groups, views_);
  // All ask the picture without lines.
  const bool ask = frame_ && std::ranges::any_of(groups, &LineGroup::asksFaces);
  AskedDepths asked;
  if (ask) {
    asked = {frame_.copyOf(*frame_->depth, DeviceScratch::SeenDepth), depthsOfLines(groups), depthsOfPainted(groups)};
    asked.limits = limitsIn(asked.picture, groups);
  }
  const auto meetsLaterFaces = [&](size_t i) {
    const size_t last = std::min(i + farthestGroup + 1, groups.size());
    return std::any_of(groups.begin() + ptrdiff_t(i + 1), groups.begin() + ptrdiff_t(last), [&](LineGroup& later) {
      return later.hasFaces() && meet(later.place(views_),
                                      groups[i].place(views_));  // many lines take long to measure
    });
  };
  // What hides a line does not hide it from those that are seen.
  using enum LineTest;
  for (const LineTest now : {Hidden, Behind, Before})
    for (size_t i = 0; i < groups.size(); ++i) {
      LineGroup& group = groups[i];
      const bool ordered = asked.lines && isOrdered(group);
      if ((group.test == Hidden) != (now == Hidden) || (now == Behind && !ordered)) continue;
      if (!group.faces.empty())
        paintFaces(group);
      else
        paint(group, ordered ? now : group.test, asked, {task.more || meetsLaterFaces(i), task.hasOtherPaper});
    }
  for (LineGroup& group : groups)
    if (group.test == Seen && group.kind.pass != Pass::Glass && group.strokes.hasLines())
      std::swap(painted_.emplace_back(), group);
}

void StrokePainter::paint(LineGroup& group, LineTest test, const AskedDepths& asked, const Task& task) {
  if (!frame_ || group.strokes.empty()) return;
  const DrawKind& kind = group.kind;
  gpu::DepthStencil depth = kind.depth;
  marker_.limitTo(kind.area, depth);
  gpu::Draw draw = frame_.drawIn(views_, kind);
  draw.targets = {{{{kind.colour ? frame_->colour.get() : nullptr}}}, frame_->depth.get()};
  draw.depth = depth, draw.blend = kind.blend;
  if (group.asksFaces() && !asked.picture) return;
  if (test != LineTest::ByDepth) draw.textures[0].texture = asked.picture;
  draw.textures[1].texture = asked.lines;
  if (kind.pass == Pass::Glass && test != LineTest::ByDepth) draw.textures[2].texture = asked.painted;
  if (test != LineTest::ByDepth && test != LineTest::Hidden) draw.textures[3].texture = asked.limits;
  const bool softEdges = kind.pass != Pass::Multiply || !task.hasOtherPaper;
  const ClipPlace clip = kind.area ? kind.area->place : ClipPlace();
  group.strokes.draw(*device_, draw, test, task.more, views_.of(kind), frame_.endOfPage(), clip, softEdges);
}

// With them strokes that lie behind all faces around cost nothing but their corners. Null where few ask: those take
// less time than the limits.
const gpu::Texture* StrokePainter::limitsIn(const gpu::Texture* picture, std::span<const LineGroup> groups) {
  constexpr size_t pixelsOfStroke = 64;
  size_t strokes = 0;
  for (const LineGroup& g : groups) strokes += g.asksFaces() ? g.strokes.count() : 0;
  const gpu::Area all = frame_.all();
  const bool areMany = strokes * pixelsOfStroke > size_t(all.width) * size_t(all.height);
  if (!areMany || !picture) return nullptr;
  // Without the memory nothing is missing.
  if (!frame_->scratch->grow(*device_, {DeviceScratch::SeenLimits}, all.width, all.height)) return nullptr;
  gpu::Texture* const limits = frame_.scratch(DeviceScratch::SeenLimits);
  return screen::findSeenLimits(*device_, *picture, *limits, all) ? limits : nullptr;
}

// See draw/line_depths.h. Null where all lie in one plane, where one colour hides what comes first, or memory lacks.
const gpu::Texture* StrokePainter::depthsOfLines(std::span<LineGroup> groups) {
  const LineGroup* first = nullptr;
  Strokes::Depths depths;
  bool haveOneView = true, haveOneColour = true;
  for (const LineGroup& g : groups) {
    if (!isOrdered(g)) continue;
    if (!first) first = &g;
    depths.add(g.strokes.depths());
    haveOneView &= g.kind.projection == first->kind.projection;
    haveOneColour = haveOneColour && &g == first && !g.strokes.differ();
  }
  if (haveOneColour || (haveOneView && depths.areOne())) return nullptr;
  return gatherDepths(groups, DeviceScratch::Volumes, isOrdered);
}

// Null where none are in the way.
const gpu::Texture* StrokePainter::depthsOfPainted(std::span<const LineGroup> groups) {
  const auto isGlass = [](const LineGroup& g) { return g.kind.pass == Pass::Glass; };
  if (painted_.empty() || std::ranges::none_of(groups, isGlass)) return nullptr;
  return gatherDepths(painted_, DeviceScratch::Painted, [](const LineGroup&) { return true; });
}

const gpu::Texture* StrokePainter::gatherDepths(std::span<LineGroup> groups, DeviceScratch::Use use,
                                                FunctionRef<bool(const LineGroup&)> counts) {
  if (!frame_.grow({use})) return nullptr;
  gpu::Texture* const depths = frame_.scratch(use);
  if (!device_->clear({{}, depths}, frame_.all(), {}, 0.0f)) return nullptr;
  for (LineGroup& group : groups) {
    if (!counts(group)) continue;
    gpu::Draw draw = frame_.drawIn(views_, group.kind);
    draw.targets.depth = depths;
    draw.depth = {.test = true, .write = true, .compare = gpu::Compare::Greater};
    draw.blend = gpu::Blend::NoColour;
    group.strokes.draw(*device_, draw, LineTest::Middle, false, views_.of(group.kind), frame_.endOfPage(), {});
  }
  return depths;
}

}  // namespace device
