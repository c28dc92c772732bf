// Lines that wait for the faces: what a draw leaves of them, and how they are painted when their time has come.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <new>

#include "base/restore.h"
#include "draw/draw_context.h"
#include "draw/paint_mode.h"
#include "kelvor/crew.h"
#include "kelvor/line_crowd.h"
#include "kelvor/paused_picture.h"
#include "kelvor/rdkelvor.h"

using kelvor::Corner;
using kelvor::LateLines;
using kelvor::LineParts;
using kelvor::ClipCode::Sides;
namespace Ask = kelvor::Ask;

// Whether the lines of the draw that was prepared wait. Over glass they do, which would tint its own outline.
bool RDKelvor::keepsLines() const { return (view_.linesWait || equalDepthPass_) && depthTest_ && !plans_; }

// Whether a draw would leave nothing behind by which the lines before it could tell where they are seen, or belongs to
// a later pass. The light of a picture with shadows comes bit by bit, and lines after all of it. Where elements are
// painted in their order, as the glass of plans is, too, glass and texts lie on all lines before them.
bool RDKelvor::endsWaiting(bool isLines) const {
  if (countFaces_ || light_.depth) return false;
  const bool marks = (stencilPass_.clear | stencilFail_.clear) & ~StencilBit::Marked,
             glass = multiplyPass_ || equalDepthPass_, covers = !depthWriteFlag || (context_->keepsOrder() && !isLines);
  return !depthTest_ || !colourWrite_ || multiplyPass_ != latePass_.multiplies ||
         equalDepthPass_ != latePass_.equalDepth || marks || (blends() && covers && !glass);
}

kelvor::LineLook RDKelvor::lineLook() const {
  kelvor::LineLook look{draw_.state, featureWord_, look_.width, look_.style, pattern_.scale(), areas_.now()};
  look.state.testMask = stencilTest_.mask, look.state.testRef = stencilTest_.reference;  // the area's bit may change
  return look;
}

// The number of the look that hidden parts of these lines have.
uint32_t RDKelvor::hiddenLook() {
  if (!view_.linesWait && isWide()) {
    // Transparent lines have left their depths: one whose middle lies under another is seen beside that.
    kelvor::LineLook look = lineLook();
    look.asksPixels = true;
    return late_.use(look);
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
  return late_.use(look);
}

void RDKelvor::thinOutLines() {
  if (countFaces_ || light_.depth) return;  // the picture is not that in which they will be seen
  bands_.complete();
  try {
    kelvor::thinOut(late_, findLateLines(0));
  } catch (const std::bad_alloc&) { late_.letCrowd(); }
}

void RDKelvor::keepLines(uint32_t flags, size_t indexCount, const uint16_t* indices) {
  if (!colourWrite_) return;  // nothing is to be in front of the faces
  latePass_ = {multiplyPass_, equalDepthPass_};
  const uint32_t look = late_.use(lineLook()), hidden = hiddenLook();
  uint8_t run = 0;
  if (flags & LineFlag::GoesOn) run |= LateLines::GoesOn;
  if (flags & LineFlag::Unseen) run |= LateLines::Unseen;
  const auto segment = [&](size_t a, size_t b, uint8_t kind) {
    if (a >= set_.count || b >= set_.count) return;
    const WideSegment s = wideSegment(a, b);
    if (!s.drawn) return;
    const auto colour = [](const Corner& c) { return Vec3f{c.diffuse[0], c.diffuse[1], c.diffuse[2]}; };
    const Vec3f ends[] = {{s.from.x, s.from.y, s.from.z}, {s.to.x, s.to.y, s.to.z}};
    const Vec3f colours[] = {colour(s.from), colour(s.to)};
    if (isFinite(ends[0]) && isFinite(ends[1])) late_.add(ends, colours_ ? colours : nullptr, look, hidden, kind);
  };
  if (indices) {
    for (size_t i = 0; i + 1 < indexCount; i += 2) segment(indices[i], indices[i + 1], 0);
    return;
  }
  const bool strip = (set_.count > 2 || flags & LineFlag::LoneSegment) && !(flags & LineFlag::Segments);
  if (!strip) {
    for (size_t i = 0; i + 1 < set_.count; i += 2) segment(i, i + 1, run);
    return;
  }
  run |= LateLines::Strip;
  const std::span codes(clipCodes_.data(), set_.clipCodesValid ? set_.count : 0);
  if (colours_ || std::any_of(codes.begin(), codes.end(), [](uint8_t code) { return code & ~Sides; })) {
    for (size_t i = 0; i + 1 < set_.count; ++i) segment(i, i + 1, i ? run | LateLines::GoesOn : run);
    return;
  }
  constexpr uint32_t both = LineFlag::JoinStart | LineFlag::JoinEnd;
  const uint32_t joins = flags & both;
  if (joins == both) run |= LateLines::Closed;
  stripEnds_.clear();
  if (isWide()) {
    thinWideStrip(), findStripEnds();
  } else {
    const bool onRaster = !projection_.perspective || !set_.clipCodesValid;
    stripPlaces_.assign(projected_.begin(), projected_.begin() + ptrdiff_t(set_.count));
    if (!onRaster)
      for (Vec3f& p : stripPlaces_) p = projection_.divide(p);
  }
  if (joins & LineFlag::JoinStart) begun_.reset();
  if (!std::all_of(stripPlaces_.begin(), stripPlaces_.end(), [](const Vec3f& p) { return isFinite(p); })) return;
  // Of an outline that a clip has cut the last piece joins the first one.
  const bool ends = joins == LineFlag::JoinEnd && begun_;
  late_.add(stripPlaces_, nullptr, look, hidden, run, stripEnds_, ends ? &*begun_ : nullptr);
  if (joins == LineFlag::JoinStart && isWide()) begun_ = stripPlaces_[1];
}

// Its middle waits as a strip. Between segments that do not meet it takes a step that is asked at its end alone.
void RDKelvor::keepStroke(const kelvor::GlyphItem& stroke) {
  if (!colourWrite_) return;
  latePass_ = {multiplyPass_, equalDepthPass_};
  kelvor::LineLook look = lineLook();
  look.width = int(std::clamp(2 * stroke.middle.reach, 2.0f, 4096.0f)), look.pattern = 0;
  const uint32_t seen = late_.use(look);
  uint32_t hidden = LateLines::noLook;
  if (!view_.linesWait) look.asksPixels = true, hidden = late_.use(look);  // as in hiddenLook
  stripPlaces_.clear(), stripEnds_.clear();
  for (size_t i = 0; i < stroke.middle.ends.size(); i += 2) {
    const Vec3f &a = stroke.middle.ends[i], &b = stroke.middle.ends[i + 1];
    if (!isFinite(a) || !isFinite(b)) return;
    if (stripPlaces_.empty() || stripPlaces_.back() != a) {
      if (!stripPlaces_.empty()) stripEnds_.push_back({a, a});
      stripPlaces_.push_back(a);
    }
    stripPlaces_.push_back(b), stripEnds_.push_back({a, b});
  }
  late_.strokes.add(uint32_t(late_.lines.size()), stroke);
  late_.add(stripPlaces_, nullptr, seen, hidden, LateLines::Strip | LateLines::Stroke, stripEnds_);
}

// In lists that are painted in their order a text lies on the lines before it. Faces that come later in its plane lie
// on the text, but not on those lines: so it waits among them.
bool RDKelvor::keepsText() const {
  return context_->passKind == PassKind::Overlay && !late_.empty() && late_.strokes.haveRoomForText() && colourWrite_ &&
         !countFaces_ && !light_.depth;
}

void RDKelvor::keepCharacter(kelvor::GlyphItem character) {
  latePass_ = {multiplyPass_, equalDepthPass_};
  kelvor::LineLook look = lineLook();
  look.width = 1, look.pattern = 0, look.asksPixels = true;
  const kelvor::ClipRect& box = character.box;
  const auto corner = [&](int x, int y) {
    return Vec3f{float(character.column + x), float(character.row + y), character.z};
  };
  const Vec3f across[] = {corner(box.left, box.top), corner(box.right, box.bottom)};
  character.middle.isEven = true;
  late_.strokes.add(uint32_t(late_.lines.size()), character);
  late_.add(across, nullptr, late_.use(look), LateLines::noLook, LateLines::Strip | LateLines::Stroke);
}

// What is drawn next covers them.
void RDKelvor::paintTextBelow(const kelvor::ClipRect& area) {
  float depth = INFINITY;
  for (const Vec3f& p : std::span(projected_).first(set_.count)) depth = std::min(depth, p.z + depthOffset_);
  if (projection_.perspective) depth = -INFINITY;
  const Restore texel(texel_, kelvor::Texel::None);
  bands_.begin();
  late_.strokes.takeTexts(area, depth, [&](uint32_t number) {
    LateLines::Line& line = late_.lines[number];
    const LineParts::Part whole{number, {0, 0}, {0, 1}, Place::Seen, true};
    paintLateStroke({&whole, 1}, Place::Seen, line.look);
    line.kind |= LateLines::Unseen;
  });
}

namespace {

// Goes through the lines from one on, each task through a share of them: to gather their depths, and to find their
// parts.
struct Search final : kelvor::Crew::Job {
  const LateLines& lines;
  const size_t first;
  std::span<LineParts> found;
  LineDepths* depths = nullptr;  // where they count
  const LineDepths* painted = nullptr;
  enum { Depths, Numbers, Parts } looksFor = Parts;
  size_t firstWide = 0;  // only those that come after it need numbers
  std::atomic<bool> lacksMemory = false;

  Search(const LateLines& all, size_t from, std::span<LineParts> parts) : lines(all), first(from), found(parts) {
    count = int(parts.size());
  }
  void run(int task) override try {
    const size_t n = lines.lines.size() - first, share = size_t(task), shares = found.size();
    LineParts& parts = found[share];
    parts.clear();
    for (size_t i = first + n * share / shares; i < first + n * (share + 1) / shares; ++i) {
      const LateLines::Line& line = lines.lines[i];
      if (looksFor == Parts)
        parts.find(lines, uint32_t(i), depths, painted);
      else if (looksFor == Depths)
        lines.gather(line, *depths);
      else if (i > firstWide)
        lines.number(uint32_t(i), *depths);
    }
  } catch (const std::bad_alloc&) { lacksMemory = true; }
};

Corner cornerOf(const Vec3f& place, const Vec3f* colour) {
  Corner c{place.x, place.y, place.z, {}, {}, {}};
  if (colour) c.diffuse[0] = colour->x, c.diffuse[1] = colour->y, c.diffuse[2] = colour->z;
  return c;
}

}  // namespace

void RDKelvor::paintLateLines() {
  pausedBefore_ = nullptr;
  if (late_.empty()) return;
  const AtExit end([&] {
    if (!latePass_.equalDepth) guarded([&] { painted_.take(late_); });
    late_.clear();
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
  if (late_.empty() && painted_.empty() && margin_.empty() && !bands_.anyLate()) return nullptr;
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
    paintLinesFrom(isNew ? 0 : late_.shown);
    hideAreas(), bands_.complete();
    picture.keepShown(target_);
    late_.shown = late_.lines.size(), picture.lines = std::move(late_);
    picture.painted = std::exchange(painted_, {});
    picture.multiplies = latePass_.multiplies, picture.equalDepth = latePass_.equalDepth;
    picture.margin = std::exchange(margin_, {});
    made = std::move(pausedBefore_);
  });
  late_.clear();
  return made;
}

void RDKelvor::resumeLines(std::unique_ptr<PausedLines> paused) {
  if (!dynamic_cast<kelvor::PausedPicture*>(paused.get())) return;  // another back end has begun
  auto& picture = static_cast<kelvor::PausedPicture&>(*paused);
  completeTiles(areaOf(target_));
  hideAreas(), bands_.complete();
  if (!picture.putBack(target_)) return;
  if (tiles_) tiles_->paint();
  latePass_ = {picture.multiplies, picture.equalDepth};
  late_ = std::move(picture.lines), painted_ = std::exchange(picture.painted, {});
  margin_ = std::exchange(picture.margin, {});
  for (kelvor::LineLook& look : late_.looks) look.state.target = target_;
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
  if (painted_.empty()) return nullptr;
  auto taken = std::make_unique<PaintedLines>();
  std::swap(taken->lines, painted_);
  return taken;
}

void RDKelvor::bringPaintedLines(std::unique_ptr<PausedLines> lines) {
  if (auto* const brought = dynamic_cast<PaintedLines*>(lines.get())) painted_ = std::move(brought->lines);
}

void RDKelvor::paintLinesFrom(size_t first) {
  guarded([&] {
    const std::span<const LineParts> found = findLateLines(first);
    std::vector<std::pair<float, PartsOfLine>> inLayers;
    if (!late_.nearestLayerIsLast()) {
      for (const LineParts& share : found)
        share.forEachLine([&](PartsOfLine p) { inLayers.emplace_back(late_.layerOf(late_.lines[p[0].line]), p); });
      std::ranges::stable_sort(inLayers, {}, [](const auto& line) { return line.first; });
    }
    const Restore width(look_.width);
    const Restore mask(look_.style);
    const Restore colours(colours_);
    const Restore dashes(pattern_);
    const Restore texel(texel_, kelvor::Texel::None);
    const Restore multiplies(multiplyPass_, latePass_.multiplies);
    const Restore equalDepth(equalDepthPass_, latePass_.equalDepth);
    bands_.begin();
    // What hides a line does not hide it from those that are seen.
    for (const Place place : LineParts::places) {
      if (place == Place::Behind && !ordersLines()) continue;
      uint32_t look = LateLines::noLook;
      const auto paint = [&](PartsOfLine parts) { paintLateLine(parts, place, look); };
      for (const auto& [layer, parts] : inLayers) paint(parts);
      for (size_t i = 0; i < found.size() && inLayers.empty(); ++i) found[i].forEachLine(paint);
    }
  });
}

// In perspective lines hardly lie behind each other so exactly that their order would be seen.
bool RDKelvor::ordersLines() const { return !projection_.perspective && late_.differ(); }

std::span<const LineParts> RDKelvor::findLateLines(size_t first) {
  constexpr size_t worthSharing = 1000;
  kelvor::Crew& crew = kelvor::Crew::ofProcess();
  const bool together = late_.lines.size() - first >= worthSharing && crew.present();
  Search search(late_, first, {lateParts_.data(), together ? lateParts_.size() : 1});
  const auto empty = [&](LineDepths& depths) {
    const kelvor::ClipRect part = late_.partOf(areaOf(target_), first);
    depths.reset(part.left, part.top, part.right - part.left, part.bottom - part.top);
    return &depths;
  };
  if (ordersLines()) search.depths = empty(lineDepths_);
  if (latePass_.equalDepth && !painted_.empty())
    search.painted = empty(paintedDepths_), painted_.gatherAll(paintedDepths_);
  search.firstWide = late_.firstWide(first);
  const bool needsNumbers = search.firstWide < late_.lines.size();
  for (const auto now : {Search::Depths, Search::Numbers, Search::Parts}) {
    if (now != Search::Parts && !(search.depths && (now == Search::Depths || needsNumbers))) continue;
    if (now == Search::Numbers) search.depths->beginNumbers();
    search.looksFor = now;
    if (together)
      crew.start(search), crew.finish();
    else
      search.run(0);
    if (search.lacksMemory) throw std::bad_alloc();
  }
  return search.found;
}

// `look` is what the draw was made for.
void RDKelvor::paintLateLine(PartsOfLine parts, Place place, uint32_t& look) {
  const LateLines::Line& line = late_.lines[parts[0].line];
  const uint32_t asked = place == Place::Hidden ? line.hidden : line.look;
  if (asked == LateLines::noLook) return;
  const auto shows = [=](const auto& part) { return part.place == place; };
  const bool shown = std::any_of(parts.begin(), parts.end(), shows);
  if (line.kind & LateLines::Stroke) return look = LateLines::noLook, paintLateStroke(parts, place, asked);
  const kelvor::LineLook& wanted = late_.looks[asked];
  if (!shown && (!wanted.pattern || wanted.state.useScaledPattern)) return;
  colours_ = late_.coloursOf(line);
  if (const uint32_t used = asked << 1 | uint32_t(colours_ != nullptr); used != look) useLook(wanted), look = used;
  if (look_.style || (isWide() && !parts[0].whole)) return paintBySegments(line, shown ? parts : PartsOfLine(), place);
  const auto startOf = [&](const LineParts::Part& part) {
    const bool begins = &part == &parts.front() && part.from.segment == 0 && part.from.share == 0;
    const bool joins = begins && shows(parts.back()) && line.kind & LateLines::Strip && !isWide();
    return joins ? kelvor::startOf(late_.of(line), draw_.state.smoothed) : kelvor::LineJoint();
  };
  for (const LineParts::Part& part : parts)
    if (shows(part)) paintLatePart(line, part, startOf(part));
}

// Each pixel is seen if the closest place on the middle is.
void RDKelvor::paintLateStroke(PartsOfLine parts, Place place, uint32_t look) {
  const LateLines::Line& line = late_.lines[parts[0].line];
  const std::span<const Vec3f> at = late_.of(line);
  std::vector<Vec3f>& ends = stripPlaces_;
  ends.clear();
  const auto add = [&](bool shown) {
    for (const LineParts::Part& part : parts) {
      if ((part.place == place) != shown) continue;
      for (uint32_t i = part.from.segment; i <= part.to.segment; ++i) {
        const auto [a, b] = late_.endsOf(line, i);
        if (a == b && at[i] != at[i + 1]) continue;  // a step between two segments
        const float from = i == part.from.segment ? part.from.share : 0, to = i == part.to.segment ? part.to.share : 1;
        ends.insert(ends.end(), {a + (b - a) * from, to == 1 ? b : a + (b - a) * to});
      }
    }
    return ends.size();
  };
  const size_t shown = add(true);
  if (!shown) return;
  kelvor::GlyphItem stroke = late_.strokes.of(parts[0].line);
  stroke.middle.hidden = add(false) - shown, stroke.middle.ends = ends;
  if (stroke.middle.isEven && !stroke.middle.hidden) stroke.middle = {};
  useState(late_.looks[look]);
  prepareMasks();
  bands_.glyph(glyphDraw_, stroke, true);
}

void RDKelvor::useState(const kelvor::LineLook& look) {
  draw_ = {};
  draw_.state = look.state;
  if (!look.asksPixels) draw_.state.depthTestOffset = 258;  // they have been tested
  limitTo(look.area);
  featureWord_ = look.features;
}

void RDKelvor::useLook(const kelvor::LineLook& look) {
  useState(look);
  look_.width = look.width, look_.style = look.pattern;
  pattern_.init(look.pattern, look.patternScale);
  prepareLines(0);
}

void RDKelvor::paintThinPart(const LateLines::Line& line, const LineParts::Part& part, const kelvor::LineJoint& start) {
  const std::span<const Vec3f> at = late_.of(line);
  const Vec3f* const colour = colours_ = late_.coloursOf(line);
  const auto corner = [&](size_t i) { return cornerOf(at[i], colour ? colour + i : nullptr); };
  kelvor::LinePattern pattern = pattern_;
  pattern.restart(), pattern.setJoint(start);
  for (uint32_t i = part.from.segment; i <= part.to.segment; ++i) {
    bands_.segment(lineDraw_, corner(i), corner(i + 1), line.kind & LateLines::Strip, pattern,
                   part.within(lineDraw_->state.clip, at, i));
    pattern.pass({at[i].x, at[i].y}, {at[i + 1].x, at[i + 1].y}, draw_.state.smoothed);
  }
}

void RDKelvor::paintLatePart(const LateLines::Line& line, const LineParts::Part& part, const kelvor::LineJoint& start) {
  const bool strip = line.kind & LateLines::Strip;
  std::span<const Vec3f> at = late_.of(line);
  const Vec3f* colour = late_.coloursOf(line);
  if (!part.whole && !isWide() && !part.far) return paintThinPart(line, part, start);
  if (!part.whole) {
    const auto cut = [&](const Vec3f* of, std::vector<Vec3f>& to) {
      const auto spot = [of](const LineParts::Spot& s) {
        return of[s.segment] + (of[s.segment + 1] - of[s.segment]) * s.share;
      };
      to.assign(1, spot(part.from));
      for (uint32_t i = part.from.segment + 1; i <= part.to.segment; ++i) to.push_back(of[i]);
      to.push_back(spot(part.to));
    };
    cut(at.data(), stripPlaces_);
    if (colour) cut(colour, colourStore_), colour = colourStore_.data();
    at = stripPlaces_;
  }
  const auto corner = [&](size_t i) { return cornerOf(at[i], colour ? colour + i : nullptr); };
  colours_ = colour;
  if (!isWide()) {
    const bool smoothed = draw_.state.smoothed;
    if (!colour) return bands_.lines(lineDraw_, at, strip, start);
    pattern_.setJoint(start);
    for (size_t i = 0; i + 1 < at.size(); ++i) {
      bands_.segment(lineDraw_, corner(i), corner(i + 1), strip, pattern_);
      pattern_.pass({at[i].x, at[i].y}, {at[i + 1].x, at[i + 1].y}, smoothed);
    }
    return;
  }
  const bool closed = line.kind & LateLines::Closed;
  const Vec3f* const next = late_.nextOf(line);
  wideLine_.reset(strip);
  if (strip && at.size() > 2 && (closed || !next) && wideLine_.addStrip(at, closed)) return;
  if (closed) wideLine_.resetClosed(corner(at.size() - 2), corner(at.size() - 1), corner(1));
  for (size_t i = 0; i + 1 < at.size(); ++i) {
    const bool isLast = i + 2 == at.size(), joins = strip && (!isLast || next);
    const Corner after = !joins ? Corner() : isLast ? cornerOf(*next, nullptr) : corner(i + 2);
    wideLine_.addSegment(corner(i), corner(i + 1), joins ? &after : nullptr);
  }
}

// Dashes and joints are those of the whole line, whatever is seen of it: so they are alike in any part of a picture.
void RDKelvor::paintBySegments(const LateLines::Line& line, PartsOfLine parts, Place place) {
  const bool strip = line.kind & LateLines::Strip, closed = line.kind & LateLines::Closed;
  const std::span<const Vec3f> at = late_.of(line);
  const Vec3f* const colour = late_.coloursOf(line);
  const auto corner = [&](size_t i) { return cornerOf(at[i], colour ? colour + i : nullptr); };
  colours_ = colour;
  if (!(line.kind & LateLines::GoesOn)) pattern_.restart(), wideLine_.restartPattern();
  pattern_.goOn();
  wideLine_.reset(strip);
  if (line.kind & LateLines::GoesOn && isWide()) wideLine_.goOn(corner(0), corner(1));
  if (closed && isWide()) wideLine_.resetClosed(corner(at.size() - 2), corner(at.size() - 1), corner(1));

  const bool meets = !closed || (!parts.empty() && parts.front().place == place && parts.back().place == place);
  const bool anchored = draw_.state.useScaledPattern;
  const size_t segments = at.size() - 1;
  const Vec3f* const way = late_.nextOf(line);
  const bool far = LineParts::isFar(at);
  // What is painted of a segment; `rest` begins with the first part that reaches it, and then with that of the next
  // one.
  const auto findParts = [&](size_t i, PartsOfLine& rest, std::vector<kelvor::SegmentPart>& found) {
    found.clear();
    for (; !rest.empty() && rest[0].from.segment <= i; rest = rest.subspan(1)) {
      const LineParts::Part& p = rest[0];
      const bool begins = p.from.segment == i, ends = p.to.segment == i;
      const float from = begins ? p.from.share : 0, to = ends ? p.to.share : 1;
      const bool first = i == 0 && from == 0, last = i + 1 == segments && to == 1;
      if (p.place == place) found.push_back({from, to, !begins || (first && meets), !ends || (last && meets)});
      if (!ends) break;
    }
  };
  PartsOfLine rest = parts;
  findParts(0, rest, nextParts_);
  for (size_t i = 0; i < segments; ++i) {
    std::swap(segmentParts_, nextParts_);
    const bool isLast = i + 1 == segments;
    if (isLast) rest = closed ? parts : PartsOfLine();
    findParts(isLast ? 0 : i + 1, rest, nextParts_);
    const Corner a = corner(i), b = corner(i + 1);
    if (isWide()) {
      const bool joins = strip && (!isLast || way);
      const Corner next = !joins ? Corner() : isLast ? cornerOf(*way, nullptr) : corner(i + 2);
      if (isLast && !closed && !segmentParts_.empty() && segmentParts_.back().joinsEnd) nextParts_.push_back({});
      wideLine_.addSegment(a, b, joins ? &next : nullptr, segmentParts_, nextParts_);
      continue;
    }
    const Vec2f from{a.x, a.y}, to{b.x, b.y};
    for (const kelvor::SegmentPart& part : segmentParts_) {
      kelvor::LinePattern pattern = pattern_;
      if (!far) {
        if (part.from == 0 && !part.joinsStart) pattern.goOn();  // what comes before is not seen
        bands_.segment(lineDraw_, a, b, strip, pattern,
                       areaOfPart(lineDraw_->state.clip, at[i], at[i + 1], part.from, part.to));
        continue;
      }
      const Corner begin = between(a, b, part.from);
      if (part.from > 0 && !anchored) pattern.passTo({begin.x, begin.y}, from, to, draw_.state.smoothed);
      bands_.segment(lineDraw_, begin, between(a, b, part.to), strip, pattern);
    }
    pattern_.pass(from, to, draw_.state.smoothed);
  }
}
