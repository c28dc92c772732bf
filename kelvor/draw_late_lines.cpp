// Lines that wait for the faces: when they do, in which looks, and what comes in between.
#include <algorithm>

#include "base/restore.h"
#include "draw/draw_context.h"
#include "draw/edge_rule.h"
#include "draw/paint_mode.h"
#include "kelvor/paused_picture.h"
#include "kelvor/rdkelvor.h"

using kelvor::LateLines;
namespace Ask = kelvor::Ask;

kelvor::LineLook RDKelvor::lineLook() const {
  return {draw_.state, featureWord_, look_.width, look_.style, lines_.pattern().scale(), areas_.now()};
}

// Of what was loaded, which may meet depths that it has left itself, or others of its plane.
float RDKelvor::depthRounding() const {
  if (!seen_.projection.perspective) return edgeRule::roundingAround(1);
  float nearest = 0;
  for (size_t i = 0; i < vertices_.count; ++i)
    nearest = std::max(nearest, seen_.projection.depthOf(vertices_.positions[i].z));
  return edgeRule::roundingAround(nearest);
}

// Transparent lines have left their depths: one whose middle lies under another is seen beside that.
static kelvor::LineLook besideOthers(kelvor::LineLook look, float rounding) {
  look.asksPixels = true, look.state.depthTestOffset += rounding;
  return look;
}

// The number of the look that hidden parts of these lines have.
uint32_t RDKelvor::hiddenLook() {
  if (turn_.asks == DrawTurn::Pixels && look_.width != 1)
    return waiting_.lines.use(besideOthers(lineLook(), depthRounding()));
  if (!hiddenLines.width) return LateLines::noLook;
  const Restore state(draw_.state);
  setColourTerms(hiddenLines.colour);
  kelvor::LineLook look = lineLook();
  look.width = hiddenLines.width, look.pattern = hiddenLines.style, look.patternScale = dashScale(true);
  // They leave the depth of what hides them.
  look.features = (look.features & ~Ask::DepthWrite) | Ask::Blend;
  look.state.passClear = look.state.passSet = 0;  // nor marks
  look.state.useScaledPattern = look.pattern != 0;
  return waiting_.lines.use(look);
}

void RDKelvor::thinOutLines() {
  if (countFaces_ || light_.isOpen()) return;  // the picture is not that in which they will be seen
  settleFaces();
  waiting_.thinOut(areaOf(target_));
}

// None where nothing is to be in front of the faces.
std::optional<RDKelvor::KeptLooks> RDKelvor::looksToKeep() {
  if (!colourWrite_) return {};
  waiting_.pass = turn_.pass;
  const uint32_t seen = waiting_.lines.use(lineLook());
  return KeptLooks{seen, hiddenLook()};
}

void RDKelvor::keepStroke(const kelvor::GlyphItem& stroke) {
  if (!colourWrite_) return;
  waiting_.pass = turn_.pass;
  kelvor::LineLook look = lineLook();
  look.width = int(std::clamp(2 * stroke.middle.reach, 2.0f, 4096.0f)), look.pattern = 0;
  const uint32_t seen = waiting_.lines.use(look);
  uint32_t hidden = LateLines::noLook;
  if (turn_.asks == DrawTurn::Pixels) hidden = waiting_.lines.use(besideOthers(look, depthRounding()));
  waiting_.keepStroke(stroke, seen, hidden);
}

void RDKelvor::keepText() {
  if (!colourWrite_) return;
  waiting_.pass = turn_.pass;
  prepareMasks();
  kelvor::LateTexts& texts = waiting_.lines.texts;
  texts.begin(waiting_.lines.lines.size(), glyphDraw_, areas_.now());
  glyphs_.forEach(
      false, [&](std::span<const kelvor::Mask> masks) { texts.add(masks); },
      [&](const kelvor::GlyphItem& item, const auto&) { texts.add(item); });
}

void RDKelvor::paintLateLines() {
  pausedBefore_ = nullptr;
  if (waiting_.lines.empty()) return;
  const AtExit end([&] {
    if (waiting_.pass != Pass::Glass) guarded([&] { waiting_.painted.take(waiting_.lines); });
    waiting_.lines.clear();
  });
  bands_.complete();
  paintWaiting(false);
}

int RDKelvor::flushFrame() {
  paused_ = pauseLines();
  return 1;
}

void RDKelvor::keepMargin(const Rect& area, const Rect& around) {
  guarded([&] {
    completeTiles(within(around));
    hideAreas(), bands_.complete();
    margin_.keep(target_, within(around), within(area));
  });
}

void RDKelvor::putMarginBack() {
  if (margin_.empty()) return;
  completeTiles(margin_.outer());
  hideAreas(), bands_.complete();
  if (tiles_) tiles_->paint(margin_.outer()), tiles_->mark();
  margin_.putBack(target_);
}

bool RDKelvor::paintSomeLines() {
  bool othersWait = false;
  guarded([&] { othersWait = bands_.endSomeLate(); });
  return othersWait;
}

std::unique_ptr<PausedLines> RDKelvor::pauseLines() {
  if (waiting_.lines.empty() && waiting_.painted.empty() && margin_.empty() && !bands_.anyLate()) return nullptr;
  std::unique_ptr<PausedLines> made;
  guarded([&] {
    if (!pausedBefore_) pausedBefore_ = std::make_unique<kelvor::PausedPicture>();
    auto& picture = static_cast<kelvor::PausedPicture&>(*pausedBefore_);
    completeTiles(areaOf(target_));
    hideAreas();
    picture.late = bands_.pauseLate();
    const bool isNew = bands_.anyLate();
    if (tiles_) tiles_->paint();
    bands_.writeDepths();
    picture.keep(target_, isNew);
    paintWaiting(!isNew);
    hideAreas(), bands_.complete();
    picture.keepShown(target_);
    waiting_.lines.noteShown(), picture.lines = std::move(waiting_.lines);
    picture.painted = std::exchange(waiting_.painted, {});
    picture.pass = waiting_.pass;
    picture.margin = std::exchange(margin_, {});
    made = std::move(pausedBefore_);
  });
  waiting_.lines.clear();
  return made;
}

Rect RDKelvor::resumeLines(std::unique_ptr<PausedLines> paused, const Rect& area) {
  if (!dynamic_cast<kelvor::PausedPicture*>(paused.get())) return {};  // another back end has begun
  auto& picture = static_cast<kelvor::PausedPicture&>(*paused);
  completeTiles(areaOf(target_));
  hideAreas(), bands_.complete();
  const std::optional<Rect> changed = picture.putBack(target_, within(area));
  if (!changed) return {};
  if (tiles_) tiles_->paint();
  waiting_.pass = picture.pass;
  waiting_.lines = std::move(picture.lines), waiting_.painted = std::exchange(picture.painted, {});
  margin_ = std::exchange(picture.margin, {});
  waiting_.lines.useTarget(target_);
  bands_.resumeLate(std::exchange(picture.late, {}));
  pausedBefore_ = std::move(paused);
  return *changed;
}

namespace {

struct PaintedLines final : PausedLines {
  LateLines lines;
};

}  // namespace

std::unique_ptr<PausedLines> RDKelvor::takePaintedLines() {
  endLines();
  if (waiting_.painted.empty()) return nullptr;
  auto taken = std::make_unique<PaintedLines>();
  std::swap(taken->lines, waiting_.painted);
  return taken;
}

void RDKelvor::bringPaintedLines(std::unique_ptr<PausedLines> lines) {
  if (auto* const brought = dynamic_cast<PaintedLines*>(lines.get())) waiting_.painted = std::move(brought->lines);
}

void RDKelvor::paintWaiting(bool onlyNew) {
  guarded([&] {
    const Restore dashes(lines_.pattern());
    const Restore texel(texel_, kelvor::Texel::None);
    const Restore multiplies(multiplyPass_, waiting_.pass == Pass::Multiply);
    const Restore equalDepth(equalDepthPass_, waiting_.pass == Pass::Glass);
    bands_.begin();
    waiting_.paint(onlyNew, areaOf(target_), *this);
  });
}

void RDKelvor::useState(const kelvor::LineLook& look) {
  draw_ = {};
  draw_.state = look.state;
  if (!look.asksPixels) draw_.state.depthTestOffset = 258;  // they have been tested
  limitTo(look.area);
  featureWord_ = look.features;
}

void RDKelvor::use(const kelvor::LineLook& look, bool coloured) {
  useState(look);
  kelvor::LineStyle style;
  style.width = look.width, style.pattern = look.pattern, style.patternScale = look.patternScale;
  style.anchored = look.state.useScaledPattern, style.smoothed = look.state.smoothed;
  lines_.begin(style);
  prepareLines(coloured);
}

void RDKelvor::paint(const kelvor::LineLook& look, const kelvor::GlyphItem& stroke) {
  useState(look);
  prepareMasks();
  bands_.glyph(glyphDraw_, stroke);
}

kelvor::Bands::Kept& RDKelvor::use(kelvor::LateTexts::Look& look) {
  if (look.area) draw_ = *look.draw, limitTo(look.area), glyphDraw_.set(draw_);
  bands_.letWait();
  return look.area ? glyphDraw_ : look.draw;
}

void RDKelvor::paint(kelvor::LateTexts::Look& look, const kelvor::GlyphItem& character) {
  bands_.glyph(use(look), character);
}

void RDKelvor::paint(kelvor::LateTexts::Look& look, std::span<const kelvor::Mask> characters) {
  bands_.masks(use(look), characters);
}
