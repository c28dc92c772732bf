// Lines and points wait until the faces are there that they are tested with.
#include <algorithm>
#include <cmath>
#include <utility>

#include "base/restore.h"
#include "device/device_glib.h"
#include "draw/draw_context.h"
#include "draw/glyph_run.h"
#include "draw/thinning.h"

device::DepthOfLines DeviceGlib::depthOfLines() const {
  const RDRenderState& state = *context_->renderState;
  const float* const m = ownMatrix_ ? matrix_ : state.projection[0];
  return state.def.perspective ? device::DepthOfLines{m[14] / state.def.far, m[10]} : device::DepthOfLines();
}

void DeviceGlib::enter(Pass pass) {
  if (pass == pass_) return;
  if (lineGroups_ || pass == Pass::InOrder || pass_ == Pass::InOrder) finishDraws();
  pass_ = pass;
}

std::optional<float> DeviceGlib::levelOf(const PointArray& points, bool transform) {
  if (points.empty()) return {};
  Vec3f low, high;
  points.visit([&]<class Point>(const Point* p) {
    const thinning::ToView<Point> toView(context_->placement);
    const auto at = [&](size_t i) { return transform ? toView(p[i]) : to<float>(PointArray::widened(p[i])); };
    low = high = at(0);
    for (size_t i = 1; i < points.size() && low.z == high.z; ++i) {
      const Vec3f v = at(i);
      low = {std::min(low.x, v.x), std::min(low.y, v.y), std::min(low.z, v.z)};
      high = {std::max(high.x, v.x), std::max(high.y, v.y), std::max(high.z, v.z)};
    }
  });
  if (low.z != high.z) return {};
  const gpu::Area a = device::pixelsOf(projections_[projectionNow()].view, low, high), &v = viewport_;
  const bool isSeen = a.x + a.width > v.x + 1 && a.x + 1 < v.x + v.width &&  //
                      a.y + a.height > v.y + 1 && a.y + 1 < v.y + v.height;
  return isSeen ? std::optional(projections_[projectionNow()].view.depthOf(low.z)) : std::nullopt;
}

float DeviceGlib::numberOf(PaintingOrder::Place place) {
  if (!context_->linesMayWait) place.depth = 0;
  return order_.next(place);
}

float DeviceGlib::numberOf(const PointArray& points, bool transform) {
  if (pass_ == Pass::InOrder) return 0;  // they keep their order
  const device::View& view = projections_[projectionNow()].view;
  return points.visit([&]<class Point>(const Point* p) {
    const thinning::ToView<Point> toView(context_->placement);
    return numberOf(PaintingOrder::placeOf(
        points.size(), [&](size_t i) { return (transform ? toView(p[i]) : to<float>(PointArray::widened(p[i]))).z; },
        [&](float z) { return view.depthOf(z); }, true,
        [&] { return context_->element ? kelvor::readMiddle(*context_).z : 0; }, planes_));
  });
}

// Shadows need the merge.
bool DeviceGlib::lieOverLines(const PointArray& points, bool transform) {
  if (order_.empty() || drawsDepthAlone() || context_->renderState->phongDisplay) return false;
  const std::optional<float> level = levelOf(points, transform);
  return level && order_.isIn({&*level, 1});
}

bool DeviceGlib::drawOverLines(device::DrawKind kind, FunctionRef<void(device::FaceBatch&)> add) {
  if (kind.pass != Pass::Solid) return false;
  if (faces_.lieOverLines()) flushFaces();
  constexpr size_t few = 3000;  // many take less time in a draw of their own
  const AtExit clear([this] { over_.clear(); });
  add(over_);
  if (over_.empty()) return true;
  const float depth = viewOf(kind).depthOf(over_.low().z);
  if (over_.indices().size() <= few && joinLines(kind, over_, numberOf({depth, {&depth, 1}}))) return true;
  const size_t inScene = bringSceneForward(std::span(lines_).first(lineGroups_));
  if (!linesMeet(kind, over_, inScene)) return false;
  finishFaces(), flushLines(true, inScene), order_.clear();
  kind.pass = Pass::InOrder;  // for others may come by turns with lines
  return paintNow(kind, over_), true;
}

device::Strokes& DeviceGlib::strokesFor(device::DrawKind kind, device::LineTest test, bool amongGlass) {
  kind.lights = {};  // none falls on them, and their place changes from frame to frame
  kind.overLines = false;
  // Hidden lines are painted before the others, characters among glass before both: each keeps an order of its own.
  const bool hidden = test == device::LineTest::Hidden, inScene = LineGroup::isInScene(kind, test);
  const auto waitsAlike = [&](const LineGroup& g) {
    return (g.test == device::LineTest::Hidden) == hidden && g.amongGlass == amongGlass && g.isInScene() == inScene;
  };
  const size_t first = linesBeforeFaces();
  size_t last = lineGroups_;
  while (last > first && !waitsAlike(lines_[last - 1])) --last;
  const bool joins = last > first && lines_[last - 1].takes(kind, test);
  LineGroup& group = joins ? lines_[last - 1] : addGroup(kind, test);
  group.amongGlass = amongGlass;
  return group.strokes;
}

DeviceGlib::LineGroup& DeviceGlib::addGroup(const device::DrawKind& kind, device::LineTest test) {
  wait();
  if (lineGroups_ == lines_.size()) lines_.emplace_back();
  LineGroup& group = lines_[lineGroups_++];
  group.kind = kind, group.test = test, group.amongGlass = false;
  return group;
}

device::DrawKind DeviceGlib::kindOfStrokes(device::LineTest test, bool pixelsAsk) {
  device::DrawKind kind = kindNow(test);
  if (kind.blend == gpu::Blend::Off) kind.blend = gpu::Blend::Over;  // their sides fade
  if (test != device::LineTest::ByDepth && !pixelsAsk) kind.depth.compare = gpu::Compare::Always;
  if (test == device::LineTest::Hidden) kind.depth.write = false, kind.depth.writeMask = 0;
  return kind;
}

device::Strokes& DeviceGlib::strokesNow(device::LineTest test, bool pixelsAsk, bool amongGlass) {
  const device::DrawKind kind = kindOfStrokes(test, pixelsAsk);
  hasSoftSides |= kind.depth.compare == gpu::Compare::GreaterEqual && context_->passKind == PassKind::None;
  enter(kind.pass);
  if (kind.pass == Pass::InOrder) flushFaces();
  device::Strokes& strokes = strokesFor(kind, test, amongGlass);
  if (!context_->renderState->view2d) strokes.lieInSpace();
  return strokes;
}

template <class Plan>
void DeviceGlib::draw(device::LineTest test, const PointArray& points, bool transform, Plan plan, bool amongGlass) {
  if (test == device::LineTest::ByDepth && (keepsTogether || comeBetweenFaces())) return addStep(plan);
  device::Strokes& strokes = strokesNow(test, false, amongGlass);
  const size_t before = strokes.count();
  strokes.number(test == device::LineTest::ByDepth ? numberOf(points, transform) : 0);
  plan(strokes);
  if (strokes.count() == before) return;
  if (faces_.lieOverLines()) linesOverFaces_.push_back(strokes.place(projections_[projectionNow()].view, before));
}

void DeviceGlib::lines(const LineSet& set, bool transform) {
  if (!context_ || !frame_) return;
  const bool asks = linesAsk();
  if (asks && !colourWrite_) return;  // nothing is to be in front of faces
  // Transparent lines have left their depths: a wide one whose middle lies under another is seen beside that.
  if (asks && !context_->renderState->linesWait() && look_.width > 1)
    planner_.linesAhead(*this, set, transform, depthOfLines(), strokesNow(device::LineTest::Hidden, true));
  draw(asks ? device::LineTest::Seen : device::LineTest::ByDepth, set.points, transform,
       [&](device::Strokes& out) { planner_.lines(*this, set, transform, depthOfLines(), out); });
  if (asks && hiddenLines.width)
    planner_.hiddenLines(*this, set, transform, depthOfLines(), strokesNow(device::LineTest::Hidden));
}

void DeviceGlib::points(const PointArray& points, const uint8_t* colours, bool transform) {
  if (!context_ || !frame_) return;
  draw(device::LineTest::ByDepth, points, transform,
       [&](device::Strokes& out) { planner_.points(*this, points, colours, transform, depthOfLines(), out); });
}

void DeviceGlib::glyphs(const GlyphRun& run) {
  if (!context_ || !frame_) return;
  const bool isLine = !run.shapes.empty() && !run.shapes[0]->middle.ends.empty();
  const bool asks = isLine ? linesAsk() : textsAsk(), amongGlass = equalDepthPass_ && !isLine;
  if (asks && !colourWrite_) return;
  if (asks && !context_->renderState->linesWait())
    planner_.glyphs(*this, run, depthOfLines(), strokesNow(device::LineTest::Hidden, true));  // as lines
  draw(
      asks ? device::LineTest::Seen : device::LineTest::ByDepth,
      {run.slopes() ? 0 : run.places.size(), run.places.data()}, false,
      [&](device::Strokes& out) { planner_.glyphs(*this, run, depthOfLines(), out); }, amongGlass);
  if (amongGlass) noteGlyphs(run);
}

void DeviceGlib::noteGlyphs(const GlyphRun& run) {
  std::vector<Vec3f> corners;
  std::vector<uint16_t> indices;
  const auto note = [&] {
    if (corners.empty()) return;
    if (!glyphAreas_.hasRoom(corners.size())) flushFaces(), paintGlyphs(std::span(lines_).first(lineGroups_));
    const RDRenderState& state = *context_->renderState;
    if (glyphAreas_.empty())
      glyphOrder_.begin(projections_[projectionNow()].view, context_->placement.normalMatrix,
                        1 / state.pixelsPerUnit[0]);
    const device::FaceBatch::End begin = glyphAreas_.end();
    glyphAreas_.add({.kind = FaceKind::Quads,
                     .indexCount = indices.size(),
                     .indices = indices.data(),
                     .vertexCount = corners.size(),
                     .positions = corners.data()},
                    {}, nullptr, nullptr);
    glyphOrder_.add({1, &glyphAreas_, begin, glyphAreas_.end()});
    corners.clear(), indices.clear();
  };
  constexpr size_t together = 64;  // near each other
  for (size_t i = 0; i < run.shapes.size(); ++i) {
    const GlyphShape& shape = *run.shapes[i];
    const Vec3f x = run.x[run.frameOf(i)], y = run.y[run.frameOf(i)];
    const Vec2f low = shape.low, high = shape.high;
    for (const Vec2f& c : {low, Vec2f{high.x, low.y}, high, Vec2f{low.x, high.y}}) {
      indices.push_back(uint16_t(corners.size()));
      corners.push_back(run.places[i] + x * c.x + y * c.y);
    }
    if (corners.size() == 4 * together) note();
  }
  note();
}

void DeviceGlib::paintGlyphsUnder(const device::DrawKind& glass, size_t vertices,
                                  FunctionRef<void(device::FaceBatch&)> add) {
  if (vertices <= device::FaceBatch::mostVertices) {
    const AtExit clear([this] { over_.clear(); });
    add(over_);
    if (over_.empty() || !glyphOrder_.meetsLater({0, &over_, {}, over_.end(), glass.alphaLimit >= 0})) return;
  }
  flushFaces(), paintGlyphs(std::span(lines_).first(lineGroups_));
}

void DeviceGlib::paintGlyphs(std::span<LineGroup> groups) {
  for (LineGroup& group : groups) {
    if (!group.amongGlass) continue;
    paint(group, group.test, group.kind, {}, true);
    group.strokes.clear();
  }
  glyphAreas_.clear();
}

bool DeviceGlib::anyAsks(std::span<const LineGroup> groups) {
  return std::ranges::any_of(groups, [](const LineGroup& g) { return g.test != device::LineTest::ByDepth; });
}

// A draw for each change between faces and lines would take long.
bool DeviceGlib::joinLines(const device::DrawKind& kindOfFaces, const device::FaceBatch& faces, float number) {
  const bool inScene = LineGroup::isInScene(kindOfFaces, device::LineTest::ByDepth);
  if (faces.lit() || kindOfFaces.texture.texture) return false;
  if (!inScene && anyAsks(std::span(lines_).first(lineGroups_))) return false;
  const bool opaque = kindOfFaces.blend == gpu::Blend::Off;
  if (!opaque && kindOfFaces.blend != gpu::Blend::Over) return false;
  device::DrawKind kind = kindOfFaces;
  kind.blend = gpu::Blend::Over;
  device::Strokes& strokes = strokesFor(kind, device::LineTest::ByDepth);
  constexpr size_t few = 3000;  // among characters each takes long
  if (strokes.hasCharacters() && faces.indices().size() > few) return false;
  strokes.number(number), strokes.add(faces, opaque);
  return true;
}

bool DeviceGlib::waitAmongLines(const device::DrawKind& kind, const device::FaceBatch& faces) {
  constexpr size_t few = 3000, mostGroups = 1000;
  if (faces.lit() || faces.indices().size() > few || lineGroups_ >= mostGroups ||
      anyAsks(std::span(lines_).first(lineGroups_)))
    return false;
  LineGroup& group = addGroup(kind, device::LineTest::ByDepth);
  group.faces = faces, group.pixelsOfFaces = pixelsOf(kind, faces), group.kind.lights = {};
  return true;
}

// Those that ask the picture of faces wait for all that hide each other.
bool DeviceGlib::linesMeet(const device::DrawKind& kind, const device::FaceBatch& faces, size_t groups) {
  if (!groups) return false;
  const gpu::Area area = pixelsOf(kind, faces);
  const bool hides = kind.blend == gpu::Blend::Off && kind.depth.compare == gpu::Compare::GreaterEqual;
  return std::ranges::any_of(std::span(lines_).first(groups), [&](LineGroup& group) {
    const bool waits = hides && group.test != device::LineTest::ByDepth;
    return !waits && device::meet(group.place(viewOf(group.kind)), area);
  });
}

bool DeviceGlib::meetLaterLines(const device::DrawKind& kind, size_t vertices,
                                FunctionRef<void(device::FaceBatch&)> add) {
  constexpr size_t many = 1000;
  if (linesOverFaces_.empty()) return false;
  if (linesOverFaces_.size() > many || vertices > device::FaceBatch::mostVertices) return true;
  const AtExit clear([this] { over_.clear(); });
  add(over_);
  const gpu::Area area = pixelsOf(kind, over_);
  return std::ranges::any_of(linesOverFaces_, [&](const gpu::Area& lines) { return device::meet(lines, area); });
}

// Groups that are looked at from one: drawings with thousands of clips have as many.
static constexpr size_t farthest = 16;

// Lines of one kind are drawn together where nothing between them is in the way: then faces among them lie under soft
// edges that came before.
void DeviceGlib::joinGroups(std::span<LineGroup> groups) {
  for (size_t i = 1; i < groups.size(); ++i) {
    LineGroup& group = groups[i];
    if (!group.faces.empty()) continue;
    for (size_t k = i; k-- > i - std::min(i, farthest);) {
      LineGroup& before = groups[k];
      if (before.empty()) continue;
      if (before.takes(group.kind, group.test)) {
        before.strokes.append(group.strokes), group.strokes.clear();
        break;
      }
      if (device::meet(before.place(viewOf(before.kind)), group.strokes.place(viewOf(group.kind)))) break;
    }
  }
}

// Those of several kinds lie over each other by their numbers, as those of one kind do. Empty where they do already.
std::vector<DeviceGlib::LineGroup> DeviceGlib::inOrder(std::span<const LineGroup> groups) {
  size_t count = 0;
  float highest = -INFINITY;
  bool isSorted = true, areSoft = false;
  for (const LineGroup& group : groups) {
    const device::Strokes& strokes = group.strokes;
    if (!group.faces.empty() || (count += strokes.count()) >= device::Strokes::crowd) return {};
    if (strokes.empty()) continue;
    const auto [low, high] = std::ranges::minmax(strokes.numbers());
    isSorted &= low >= highest, highest = std::max(highest, high), areSoft |= strokes.hasSoftSides();
  }
  if (isSorted || !areSoft) return {};

  struct Placed {
    float number;
    const LineGroup* group;
    size_t stroke;
  };
  std::vector<Placed> placed;
  for (const LineGroup& group : groups)
    for (size_t i = 0; i < group.strokes.count(); ++i) placed.push_back({group.strokes.numbers()[i], &group, i});
  std::ranges::stable_sort(placed, {}, &Placed::number);
  std::vector<LineGroup> ordered;
  const LineGroup* last = nullptr;
  for (const auto& [number, group, stroke] : placed) {
    if (group != std::exchange(last, group))
      ordered.push_back({group->kind, group->test, group->amongGlass, {}, {}, {}});
    ordered.back().strokes.add(group->strokes, stroke);
  }
  return ordered;
}

size_t DeviceGlib::bringSceneForward(std::span<LineGroup> groups) {
  return groups.size() - std::ranges::stable_partition(groups, [](const LineGroup& g) { return g.isInScene(); }).size();
}

void DeviceGlib::flushLines(bool more, size_t count) {
  const std::span<LineGroup> groups = std::span(lines_).first(count);
  const size_t left = std::exchange(lineGroups_, 0) - count;
  const AtExit clear([&] {
    for (LineGroup& group : groups) group.clear();
    if (left) std::rotate(lines_.begin(), lines_.begin() + ptrdiff_t(count), lines_.begin() + ptrdiff_t(count + left));
    lineGroups_ = left;
  });
  paintGlyphs(groups);
  if (!left) order_.clear();
  const size_t inScene = bringSceneForward(groups);
  std::vector<LineGroup> ordered = inOrder(groups.first(inScene));
  paintWaiting(ordered.empty() ? groups.first(inScene) : std::span(ordered), more || inScene < count);
  paintWaiting(groups.subspan(inScene), more);
}

void DeviceGlib::paintWaiting(std::span<LineGroup> groups, bool more) {
  if (groups.empty()) return;
  // Lines that ask do not test their depth: those of the nearest layer come last.
  if (std::ranges::none_of(groups, [](const LineGroup& g) { return g.test == device::LineTest::ByDepth; }))
    std::ranges::stable_sort(groups, {}, [this](const LineGroup& g) { return viewOf(g.kind).depth[2]; });
  joinGroups(groups);
  // All ask the picture without lines.
  const bool asks = frame_ && std::ranges::any_of(groups, &LineGroup::asksFaces);
  const gpu::Texture* const asked = asks ? copyOf(*frame_->depth, DeviceScratch::SeenDepth) : nullptr;
  const gpu::Texture* const lines = asks ? depthsOfLines(groups) : nullptr;
  const gpu::Texture* const painted = asks ? depthsOfPainted(groups) : nullptr;
  const auto meetsLaterFaces = [&](size_t i) {
    const auto place = [this](LineGroup& g) { return g.place(viewOf(g.kind)); };  // many lines take long to measure
    return std::ranges::any_of(groups.subspan(i + 1, std::min(farthest, groups.size() - i - 1)), [&](LineGroup& later) {
      return later.hasFaces() && device::meet(place(later), place(groups[i]));
    });
  };
  // What hides a line does not hide it from those that are seen.
  using enum device::LineTest;
  for (const device::LineTest now : {Hidden, Behind, Before})
    for (size_t i = 0; i < groups.size(); ++i) {
      LineGroup& group = groups[i];
      const bool ordered = lines && isOrdered(group);
      if ((group.test == Hidden) != (now == Hidden) || (now == Behind && !ordered)) continue;
      if (!group.faces.empty())
        paintNow(group.kind, group.faces);
      else
        paint(group, ordered ? now : group.test, group.kind, {asked, lines, painted}, more || meetsLaterFaces(i));
    }
  for (LineGroup& group : groups)
    if (group.test == Seen && group.kind.pass != Pass::Glass && group.strokes.hasLines())
      std::swap(painted_.emplace_back(), group);
}

// In perspective lines hardly lie behind each other so exactly that their order would be seen.
bool DeviceGlib::isOrdered(const LineGroup& group) const {
  return group.test == device::LineTest::Seen && group.strokes.hasLines() &&
         projections_[group.kind.projection].view.isParallel();
}

// See draw/line_depths.h. Null where all lie in one plane, where one colour hides what comes first, or memory lacks.
const gpu::Texture* DeviceGlib::depthsOfLines(std::span<LineGroup> groups) {
  const LineGroup* first = nullptr;
  device::Strokes::Depths depths;
  bool haveOneView = true, haveOneColour = true;
  for (const LineGroup& g : groups) {
    if (!isOrdered(g)) continue;
    if (!first) first = &g;
    depths.add(g.strokes.depths());
    haveOneView &= g.kind.projection == first->kind.projection;
    haveOneColour = haveOneColour && &g == first && !g.strokes.differ();
  }
  if (haveOneColour || (haveOneView && depths.areOne())) return nullptr;
  return gatherDepths(groups, DeviceScratch::Volumes, [this](const LineGroup& g) { return isOrdered(g); });
}

// Null where none are in the way.
const gpu::Texture* DeviceGlib::depthsOfPainted(std::span<const LineGroup> groups) {
  const auto isGlass = [](const LineGroup& g) { return g.kind.pass == Pass::Glass; };
  if (painted_.empty() || std::ranges::none_of(groups, isGlass)) return nullptr;
  return gatherDepths(painted_, DeviceScratch::Painted, [](const LineGroup&) { return true; });
}

void DeviceGlib::forgetPaintedLines() {
  for (LineGroup& group : painted_) group.clear();
  if (!lineGroups_ && !painted_.empty()) lines_.swap(painted_);  // the next ones need as much memory
  painted_.clear();
}

const gpu::Texture* DeviceGlib::gatherDepths(std::span<LineGroup> groups, DeviceScratch::Use use,
                                             FunctionRef<bool(const LineGroup&)> counts) {
  if (!growScratch({use})) return nullptr;
  gpu::Texture* const depths = frame_->scratch->on(*device_, use);
  if (!device_->clear({{}, depths}, {0, 0, frame_->width, frame_->height}, {}, 0.0f)) return nullptr;
  for (LineGroup& group : groups) {
    if (!counts(group)) continue;
    gpu::Draw draw = drawIn(group.kind);
    draw.targets.depth = depths;
    draw.depth = {.test = true, .write = true, .compare = gpu::Compare::Greater};
    draw.blend = gpu::Blend::NoColour;
    group.strokes.draw(*device_, draw, device::LineTest::Middle, false, viewOf(group.kind), endOfPage());
  }
  return depths;
}

// A tile at the end of a page may be smaller than the frame.
Vec2<int32_t> DeviceGlib::endOfPage() const {
  return {std::min(frame_->width, frame_->pageWidth - frame_->x),
          std::min(frame_->height, frame_->pageHeight - frame_->y)};
}

void DeviceGlib::paint(LineGroup& group, device::LineTest test, const device::DrawKind& kind, const AskedDepths& asked,
                       bool more) {
  if (!frame_ || group.strokes.empty()) return;
  gpu::DepthStencil depth = kind.depth;
  limitTo(kind.area, depth);
  gpu::Draw draw = drawIn(kind);
  draw.targets = {{{{kind.colour ? frame_->colour.get() : nullptr}}}, frame_->depth.get()};
  draw.depth = depth, draw.blend = kind.blend;
  if (group.asksFaces() && !asked.picture) return;
  if (test != device::LineTest::ByDepth) draw.textures[0].texture = asked.picture;
  draw.textures[1].texture = asked.lines;
  if (kind.pass == Pass::Glass && test != device::LineTest::ByDepth) draw.textures[2].texture = asked.painted;
  const bool softEdges = kind.pass != Pass::Multiply || !hasOtherPaper();
  group.strokes.draw(*device_, draw, test, more, viewOf(kind), endOfPage(), softEdges);
}

uint8_t DeviceGlib::awaitedMarks() const {
  uint8_t marks = 0;
  for (const LineGroup& group : std::span(lines_).first(lineGroups_))
    if (group.kind.depth.stencil) marks |= group.kind.depth.readMask;
  return marks;
}

void DeviceGlib::setupStencil(uint32_t bits, int flags) {
  if (bits & awaitedMarks()) finishDraws();
  PassState::setupStencil(bits, flags);
}
