// Lines that wait for the faces: when they do, in which looks, and what comes in between.
#include <algorithm>
#include <cmath>

#include "base/restore.h"
#include "draw/draw_context.h"
#include "draw/paint_mode.h"
#include "kelvor/paused_picture.h"
#include "kelvor/rdkelvor.h"

using kelvor::LateLines;
namespace Ask = kelvor::Ask;

// Whether the lines of the draw that was prepared wait. Over glass they do, which would tint its own outline.
bool RDKelvor::keepsLines() const { return (seen_.view.linesWait || equalDepthPass_) && depthTest_; }

// Whether a draw would leave nothing behind by which the lines before it could tell where they are seen, or belongs to
// a later pass. The light of a picture with shadows comes bit by bit, and lines after all of it. Where elements are
// painted in their order, as the glass of plans is, too, glass and texts lie on all lines before them.
bool RDKelvor::endsWaiting(bool isLines) const {
  if (countFaces_ || light_.isOpen()) return false;
  const bool marks = (stencilPass_.clear | stencilFail_.clear) & ~StencilBit::Marked,
             glass = multiplyPass_ || equalDepthPass_, covers = !depthWriteFlag || (context_->keepsOrder() && !isLines);
  return !depthTest_ || !colourWrite_ || passNow() != waiting_.pass || marks || (blends() && covers && !glass);
}

kelvor::LineLook RDKelvor::lineLook() const {
  kelvor::LineLook look{draw_.state, featureWord_, look_.width, look_.style, lines_.pattern().scale(), areas_.now()};
  look.state.testMask = stencilTest_.mask, look.state.testRef = stencilTest_.reference;  // the area's bit may change
  return look;
}

// The number of the look that hidden parts of these lines have.
uint32_t RDKelvor::hiddenLook() {
  if (!seen_.view.linesWait && look_.width != 1) {
    // Transparent lines have left their depths: one whose middle lies under another is seen beside that.
    kelvor::LineLook look = lineLook();
    look.asksPixels = true;
    return waiting_.lines.use(look);
  }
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
  bands_.complete();
  waiting_.thinOut(areaOf(target_), seen_.projection.perspective);
}

// None where nothing is to be in front of the faces.
std::optional<RDKelvor::KeptLooks> RDKelvor::looksToKeep() {
  if (!colourWrite_) return {};
  waiting_.pass = passNow();
  const uint32_t seen = waiting_.lines.use(lineLook());
  return KeptLooks{seen, hiddenLook()};
}

void RDKelvor::keepStroke(const kelvor::GlyphItem& stroke) {
  if (!colourWrite_) return;
  waiting_.pass = passNow();
  kelvor::LineLook look = lineLook();
  look.width = int(std::clamp(2 * stroke.middle.reach, 2.0f, 4096.0f)), look.pattern = 0;
  const uint32_t seen = waiting_.lines.use(look);
  uint32_t hidden = LateLines::noLook;
  if (!seen_.view.linesWait) look.asksPixels = true, hidden = waiting_.lines.use(look);  // as in hiddenLook
  waiting_.keepStroke(stroke, seen, hidden);
}

// In lists that are painted in their order a text lies on the lines before it. Faces that come later in its plane lie
// on the text, but not on those lines: so it waits among them.
bool RDKelvor::keepsText() const {
  return context_->passKind == PassKind::Overlay && !waiting_.lines.empty() &&
         waiting_.lines.strokes.haveRoomForText() && colourWrite_ && !countFaces_ && !light_.isOpen();
}

void RDKelvor::keepCharacter(const kelvor::GlyphItem& character) {
  waiting_.pass = passNow();
  kelvor::LineLook look = lineLook();
  look.width = 1, look.pattern = 0, look.asksPixels = true;
  waiting_.keepCharacter(character, waiting_.lines.use(look));
}

// What is drawn next covers them.
void RDKelvor::paintTextBelow(const kelvor::ClipRect& area) {
  float depth = INFINITY;
  for (const Vec3f& p : vertices_.places()) depth = std::min(depth, p.z + depthOffset_);
  if (seen_.projection.perspective) depth = -INFINITY;
  const Restore texel(texel_, kelvor::Texel::None);
  bands_.begin();
  waiting_.lines.strokes.takeTexts(area, depth, [&](uint32_t line) { waiting_.paintCharacter(line, *this); });
}

void RDKelvor::paintLateLines() {
  pausedBefore_ = nullptr;
  if (waiting_.lines.empty()) return;
  const AtExit end([&] {
    if (!waiting_.pass.equalDepth) guarded([&] { waiting_.painted.take(waiting_.lines); });
    waiting_.lines.clear();
  });
  bands_.complete();
  paintLinesFrom(0);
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

std::unique_ptr<PausedLines> RDKelvor::pauseLines() {
  if (waiting_.lines.empty() && waiting_.painted.empty() && margin_.empty() && !bands_.anyLate()) return nullptr;
  std::unique_ptr<PausedLines> made;
  guarded([&] {
    if (!pausedBefore_) pausedBefore_ = std::make_unique<kelvor::PausedPicture>();
    auto& picture = static_cast<kelvor::PausedPicture&>(*pausedBefore_);
    completeTiles(areaOf(target_));
    hideAreas();
    picture.late = bands_.pauseLate();
    const bool isNew = !picture.late.empty();
    if (tiles_) tiles_->paint();
    bands_.writeDepths();
    picture.keep(target_, isNew);
    paintLinesFrom(isNew ? 0 : waiting_.lines.shown);
    hideAreas(), bands_.complete();
    picture.keepShown(target_);
    waiting_.lines.shown = waiting_.lines.lines.size(), picture.lines = std::move(waiting_.lines);
    picture.painted = std::exchange(waiting_.painted, {});
    picture.pass = waiting_.pass;
    picture.margin = std::exchange(margin_, {});
    made = std::move(pausedBefore_);
  });
  waiting_.lines.clear();
  return made;
}

void RDKelvor::resumeLines(std::unique_ptr<PausedLines> paused) {
  if (!dynamic_cast<kelvor::PausedPicture*>(paused.get())) return;  // another back end has begun
  auto& picture = static_cast<kelvor::PausedPicture&>(*paused);
  completeTiles(areaOf(target_));
  hideAreas(), bands_.complete();
  if (!picture.putBack(target_)) return;
  if (tiles_) tiles_->paint();
  waiting_.pass = picture.pass;
  waiting_.lines = std::move(picture.lines), waiting_.painted = std::exchange(picture.painted, {});
  margin_ = std::exchange(picture.margin, {});
  for (kelvor::LineLook& look : waiting_.lines.looks) look.state.target = target_;
  bands_.resumeLate(std::exchange(picture.late, {}));
  pausedBefore_ = std::move(paused);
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

void RDKelvor::paintLinesFrom(size_t first) {
  guarded([&] {
    const Restore dashes(lines_.pattern());
    const Restore texel(texel_, kelvor::Texel::None);
    const Restore multiplies(multiplyPass_, waiting_.pass.multiplies);
    const Restore equalDepth(equalDepthPass_, waiting_.pass.equalDepth);
    bands_.begin();
    waiting_.paint(first, areaOf(target_), seen_.projection.perspective, *this);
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
  bands_.glyph(glyphDraw_, stroke, true);
}
