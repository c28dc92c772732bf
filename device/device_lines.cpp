// Lines and points wait until the faces are there that they are tested with.
#include <algorithm>

#include "base/restore.h"
#include "device/device_glib.h"
#include "displaylist/element.h"
#include "draw/draw_context.h"
#include "draw/glyph_run.h"
#include "draw/thinning.h"

using device::LineGroup;

void DeviceGlib::takeTurn() {
  if (turn_.pass == pass_ || turn_.follows(pass_)) return;
  if (!lines_.empty() || turn_.pass == Pass::InOrder || pass_ == Pass::InOrder) provide(Need::Lines);
  pass_ = turn_.pass;
}

PaintingOrder::Place DeviceGlib::placeOf(Drawn what, const PointArray& points, bool transform) {
  return points.visit([&]<class Point>(const Point* p) {
    const thinning::ToView<Point> toView(context_->placement);
    return PassState::placeOf(
        what, points.size(),
        [&](size_t i) { return (transform ? toView(p[i]) : to<float>(PointArray::widened(p[i]))).z; },
        [&view = views_.now().view](float z) { return view.depthOf(z); }, middleOf);
  });
}

// Shadows need the merge.
bool DeviceGlib::mayLieOverLines() const { return !lines_.order.empty() && turn_.pass == Pass::Solid && !inShadows_; }

bool DeviceGlib::lieOverLines(const FloatBox& box) {
  if (box.min.z != box.max.z) return false;
  const device::View& view = views_.now().view;
  const gpu::Area a = device::pixelsOf(view, box.min, box.max), &v = views_.viewport();
  const bool isSeen = a.x + a.width > v.x + 1 && a.x + 1 < v.x + v.width &&  //
                      a.y + a.height > v.y + 1 && a.y + 1 < v.y + v.height;
  const float level = view.depthOf(box.min.z);
  return isSeen && lines_.order.isIn({&level, 1});
}

bool DeviceGlib::lieOverLines(const FaceSet& set, bool transform) {
  if (!mayLieOverLines() || !set.vertexCount) return false;
  const PointArray points =
      set.positions ? PointArray(set.vertexCount, set.positions) : PointArray(set.vertexCount, set.positions2d);
  return points.visit([&]<class Point>(const Point* p) {
    const thinning::ToView<Point> toView(context_->placement);
    const auto at = [&](size_t i) { return transform ? toView(p[i]) : to<float>(PointArray::widened(p[i])); };
    FloatBox box{at(0), at(0)};
    for (size_t i = 1; i < points.size() && box.min.z == box.max.z; ++i) box.add(at(i));
    return lieOverLines(box);
  });
}

bool DeviceGlib::lieOverLines(const TessLists& lists) {
  if (!mayLieOverLines()) return false;
  std::optional<FloatBox> box;
  forEachVertex(lists, [&](const TessVertex& v) { box ? box->add(v.position) : void(box = {v.position, v.position}); });
  return box && lieOverLines(*box);
}

bool DeviceGlib::drawOverLines(device::DrawKind kind, size_t vertices, AddFaces add) {
  if (faces_.lieOverLines()) provide(Need::Faces);
  if (stepsFollow() && meetSteps(kind, vertices, add)) provide(Need::Lines);
  const AtExit clear([this] { over_.clear(); });
  add(over_);
  if (over_.empty()) return true;
  const float depth = views_.of(kind).depthOf(over_.low().z);
  if (over_.areFew() && lines_.join(kind, over_, lines_.order.next({depth, {&depth, 1}}))) return true;
  if (!lines_.meet(lines_.all().first(device::bringSceneForward(lines_.all())), kind, over_)) return false;
  provide(Need::Light);  // with steps that follow lines these are painted, too
  flushLines(true, device::bringSceneForward(lines_.all())), lines_.order.clear();
  kind.pass = Pass::InOrder;  // for others may come by turns with lines
  return paintNow(kind, over_), true;
}

device::DrawKind DeviceGlib::kindOfStrokes(device::LineTest test, bool pixelsAsk) {
  device::DrawKind kind = kindNow();
  if (kind.blend == gpu::Blend::Off) kind.blend = gpu::Blend::Over;  // their sides fade
  if (test != device::LineTest::ByDepth && !pixelsAsk) kind.depth.compare = gpu::Compare::Always;
  if (test == device::LineTest::Hidden) kind.depth.write = false, kind.depth.writeMask = 0;
  return kind;
}

device::Strokes& DeviceGlib::strokesNow(device::LineTest test, bool pixelsAsk, bool amongGlass) {
  const device::DrawKind kind = kindOfStrokes(test, pixelsAsk);
  hasSoftSides |= turn_.isInScene() && !turn_.asks;
  takeTurn();
  if (kind.pass == Pass::InOrder) provide(Need::Faces);
  device::Strokes& strokes = lines_.strokesFor(kind, test, amongGlass);
  if (!context_->renderState->view2d) strokes.lieInSpace();
  return strokes;
}

template <class Plan>
void DeviceGlib::draw(Drawn what, const PointArray& points, bool transform, Plan plan) {
  if (!turn_.asks && (turn_.together || comeBetweenFaces())) return addStep(plan);
  const device::LineTest test = turn_.asks ? device::LineTest::Seen : device::LineTest::ByDepth;
  const bool mayMeet = stepsFollow(), amongGlass = what == Drawn::Texts && equalDepthPass_;
  device::Strokes& strokes = mayMeet ? part_.strokes : strokesNow(test, false, amongGlass);
  const size_t before = strokes.count();
  PaintingOrder::Place place;
  const bool isNumbered = !turn_.asks && pass_ != Pass::InOrder;  // those keep their order
  if (isNumbered) place = placeOf(what, points, transform);
  strokes.number(isNumbered ? lines_.order.next(place) : 0);
  plan(strokes);
  if (place.hasFlatParts()) strokes.numberFlatParts(before, lines_.order);
  if (mayMeet) {
    const AtExit clear([&] { strokes.clear(); });
    part_.kind = kindOfStrokes(test);
    if (strokes.empty()) return;
    if (steps_.meet(part_)) provide(Need::Lines);
    return strokesNow(test, false, amongGlass).append(strokes);
  }
  if (strokes.count() > before) lines_.noteOverFaces(strokes, before, views_.now().view);
}

void DeviceGlib::lines(const LineSet& set, bool transform) {
  if (!context_ || !frame_) return;
  decideTurn(Drawn::Lines);
  if (turn_.asks && !colourWrite_) return;  // nothing is to be in front of faces
  // Transparent lines have left their depths: a wide one whose middle lies under another is seen beside that.
  if (turn_.asks == DrawTurn::Pixels && look_.width > 1)
    planner_.linesAhead(*this, set, transform, views_.depthOfLines(), strokesNow(device::LineTest::Hidden, true));
  draw(Drawn::Lines, set.points, transform,
       [&](device::Strokes& out) { planner_.lines(*this, set, transform, views_.depthOfLines(), out); });
  if (turn_.asks && hiddenLines.width)
    planner_.hiddenLines(*this, set, transform, views_.depthOfLines(), strokesNow(device::LineTest::Hidden));
}

void DeviceGlib::points(const PointArray& points, const uint8_t* colours, bool transform) {
  if (!context_ || !frame_) return;
  decideTurn(Drawn::Faces);
  draw(Drawn::Faces, points, transform,
       [&](device::Strokes& out) { planner_.points(*this, points, colours, transform, views_.depthOfLines(), out); });
}

void DeviceGlib::glyphs(const GlyphRun& run) {
  if (!context_ || !frame_) return;
  const Drawn what = run.isLine() ? Drawn::Lines : Drawn::Texts;
  decideTurn(what);
  if (turn_.asks && !colourWrite_) return;
  if (turn_.asks == DrawTurn::Pixels)
    planner_.glyphs(*this, run, views_.depthOfLines(), strokesNow(device::LineTest::Hidden, true));  // as lines
  draw(what, {run.slopes() ? 0 : run.places.size(), run.places.data()}, false,
       [&](device::Strokes& out) { planner_.glyphs(*this, run, views_.depthOfLines(), out); });
  if (equalDepthPass_ && what == Drawn::Texts)
    glyphs_.add(run, views_.now().view, context_->placement.normalMatrix, 1 / context_->renderState->pixelsPerUnit[0],
                [this] { provide(Need::Faces), paintGlyphs(lines_.all()); });
}

void DeviceGlib::paintGlyphsUnder(const device::DrawKind& glass, size_t vertices, AddFaces add) {
  if (vertices <= device::FaceBatch::mostVertices) {
    const AtExit clear([this] { over_.clear(); });
    add(over_);
    if (over_.empty() || !glyphs_.lieUnder(over_, glass.alphaLimit >= 0)) return;
  }
  provide(Need::Faces), paintGlyphs(lines_.all());
}

void DeviceGlib::paintGlyphs(std::span<LineGroup> groups) {
  for (LineGroup& group : groups) {
    if (!group.amongGlass) continue;
    painter_.paint(group, {.hasOtherPaper = hasOtherPaper()});
    group.strokes.clear();
  }
  glyphs_.clear();
}

bool DeviceGlib::meetLaterLines(const device::DrawKind& kind, size_t vertices, AddFaces add) {
  constexpr size_t many = 1000;
  const std::span<const gpu::Area> later = lines_.overFaces();
  if (later.empty()) return false;
  if (later.size() > many || vertices > device::FaceBatch::mostVertices) return true;
  const AtExit clear([this] { over_.clear(); });
  add(over_);
  const gpu::Area area = device::pixelsOf(views_.of(kind), over_.low(), over_.high());
  return std::ranges::any_of(later, [&](const gpu::Area& lines) { return device::meet(lines, area); });
}

void DeviceGlib::flushLines(bool more, size_t count) {
  lines_.take(count, [&](std::span<LineGroup> groups) {
    paintGlyphs(groups);
    const size_t inScene = device::bringSceneForward(groups);
    std::vector<LineGroup> ordered = device::byNumber(groups.first(inScene));
    paintWaiting(ordered.empty() ? groups.first(inScene) : std::span(ordered), more || inScene < count);
    paintWaiting(groups.subspan(inScene), more);
  });
}

void DeviceGlib::paintWaiting(std::span<LineGroup> groups, bool more) {
  painter_.paint(groups, {more, hasOtherPaper()},
                 [this](const LineGroup& group) { paintNow(group.kind, group.faces); });
}

void DeviceGlib::setupStencil(uint32_t bits, int flags) {
  if (bits & awaitedMarks()) provide(Need::Lines);
  PassState::setupStencil(bits, flags);
}
