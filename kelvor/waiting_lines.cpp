#include "kelvor/waiting_lines.h"

#include <algorithm>
#include <atomic>
#include <new>

#include "base/point_array.h"
#include "kelvor/line_crowd.h"
#include "platform/crew.h"

namespace kelvor {
namespace {

// Goes through the lines from one on, each task through a share of them: to gather their depths, and to find their
// parts.
struct Search final : Crew::Job {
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

// The places of a line on the raster, with their colours.
struct Corners {
  std::span<const Vec3f> at;
  const Vec3f* colours;
  Corner operator()(size_t i) const {
    Corner c{at[i].x, at[i].y, at[i].z, {}, {}, {}};
    if (colours) c.diffuse[0] = colours[i].x, c.diffuse[1] = colours[i].y, c.diffuse[2] = colours[i].z;
    return c;
  }
};
Corner cornerAt(const Vec3f& p) { return {p.x, p.y, p.z, {}, {}, {}}; }

}  // namespace

void WaitingLines::keepSegment(size_t a, size_t b, bool coloured, uint32_t look, uint32_t hidden, uint8_t kind) {
  const LineLayout::Segment s = layout_.segment(a, b);
  if (!s.drawn) return;
  const auto colour = [](const Corner& c) { return Vec3f{c.diffuse[0], c.diffuse[1], c.diffuse[2]}; };
  const Vec3f ends[] = {placeOf(s.from), placeOf(s.to)};
  const Vec3f own[] = {colour(s.from), colour(s.to)};
  if (isFinite(ends[0]) && isFinite(ends[1])) lines.add(ends, coloured ? own : nullptr, look, hidden, kind);
}

void WaitingLines::keepPairs(std::span<const uint16_t> indices, bool coloured, uint32_t look, uint32_t hidden) {
  for (size_t i = 0; i + 1 < indices.size(); i += 2) keepSegment(indices[i], indices[i + 1], coloured, look, hidden, 0);
}

void WaitingLines::keep(const Vertices& v, bool coloured, uint32_t flags, uint32_t look, uint32_t hidden) {
  uint8_t run = 0;
  if (flags & LineFlag::GoesOn) run |= LateLines::GoesOn;
  if (flags & LineFlag::Unseen) run |= LateLines::Unseen;
  const bool strip = (v.count > 2 || flags & LineFlag::LoneSegment) && !(flags & LineFlag::Segments);
  if (!strip) {
    for (size_t i = 0; i + 1 < v.count; i += 2) keepSegment(i, i + 1, coloured, look, hidden, run);
    return;
  }
  run |= LateLines::Strip;
  const std::span codes(v.codes, v.codes ? v.count : 0);
  if (coloured || std::ranges::any_of(codes, [](uint8_t code) { return (code & ~ClipCode::Sides) != 0; })) {
    for (size_t i = 0; i + 1 < v.count; ++i)
      keepSegment(i, i + 1, coloured, look, hidden, i ? run | LateLines::GoesOn : run);
    return;
  }
  constexpr uint32_t both = LineFlag::JoinStart | LineFlag::JoinEnd;
  const uint32_t joins = flags & both;
  if (joins == both) run |= LateLines::Closed;
  const std::span<const Vec3f> places = layout_.layStrip();
  if (joins & LineFlag::JoinStart) begun_.reset();
  if (!std::ranges::all_of(places, [](const Vec3f& p) { return isFinite(p); })) return;
  // Of an outline that a clip has cut the last piece joins the first one.
  const bool ends = joins == LineFlag::JoinEnd && begun_;
  lines.add(places, nullptr, look, hidden, run, layout_.stripEnds(), ends ? &*begun_ : nullptr);
  if (joins == LineFlag::JoinStart && layout_.isWide()) begun_ = places[1];
}

// Its middle waits as a strip. Between segments that do not meet it takes a step that is asked at its start alone: that
// pixel is the last one of the segment before it.
void WaitingLines::keepStroke(const GlyphItem& stroke, uint32_t look, uint32_t hidden) {
  places_.clear(), ends_.clear(), widths_.clear();
  const std::span<const float> widths = stroke.middle.widths;
  for (size_t i = 0; i < stroke.middle.ends.size(); i += 2) {
    const Vec3f &a = stroke.middle.ends[i], &b = stroke.middle.ends[i + 1];
    if (!isFinite(a) || !isFinite(b)) return;
    if (places_.empty() || places_.back() != a) {
      if (!places_.empty()) ends_.push_back({places_.back(), places_.back()});
      places_.push_back(a);
    }
    places_.push_back(b), ends_.push_back({a, b});
    while (!widths.empty() && widths_.size() < 2 * ends_.size())  // of the step, too
      widths_.insert(widths_.end(), {widths[i], widths[i + 1]});
  }
  GlyphItem kept = stroke;
  kept.middle.widths = widths_;
  lines.strokes.add(uint32_t(lines.lines.size()), kept);
  lines.add(places_, nullptr, look, hidden, LateLines::Strip | LateLines::Stroke, ends_);
}

void WaitingLines::thinOut(const ClipRect& area) {
  try {
    kelvor::thinOut(lines, find(0, area));
  } catch (const std::bad_alloc&) { lines.letCrowd(); }
}

void WaitingLines::paint(bool onlyNew, const ClipRect& area, Painting& painting) {
  const std::span<const LineParts> found = find(onlyNew ? lines.shown : 0, area);
  std::vector<std::pair<float, PartsOfLine>> inLayers;
  if (!lines.nearestLayerIsLast()) {
    for (const LineParts& share : found)
      share.forEachLine([&](PartsOfLine p) { inLayers.emplace_back(lines.layerOf(lines.lines[p[0].line]), p); });
    std::ranges::stable_sort(inLayers, {}, [](const auto& line) { return line.first; });
  }
  // What hides a line does not hide it from those that are seen.
  for (const Place place : LineParts::places) {
    if (place == Place::Behind && !lines.differ()) continue;
    uint32_t look = LateLines::noLook;
    size_t text = onlyNew ? lines.texts.shown() : 0;
    const auto paintTexts = [&](size_t line) {
      const auto paintText = [&](LateTexts::Look& own, const auto& characters) { painting.paint(own, characters); };
      if (place == Place::Seen && lines.texts.paint(text, line, paintText)) look = LateLines::noLook;
    };
    const auto paintLine = [&](PartsOfLine parts) { paintTexts(parts[0].line), paint(parts, place, look, painting); };
    for (const auto& [layer, parts] : inLayers) paintLine(parts);
    for (size_t i = 0; i < found.size() && inLayers.empty(); ++i) found[i].forEachLine(paintLine);
    paintTexts(lines.lines.size());
  }
}

std::span<const LineParts> WaitingLines::find(size_t first, const ClipRect& area) {
  constexpr size_t worthSharing = 1000;
  Crew& crew = Crew::ofProcess();
  const bool together = lines.lines.size() - first >= worthSharing && crew.present();
  Search search(lines, first, {parts_.data(), together ? parts_.size() : 1});
  const auto empty = [&](LineDepths& depths) {
    const ClipRect part = lines.partOf(area, first);
    depths.reset(part.left, part.top, part.right - part.left, part.bottom - part.top);
    return &depths;
  };
  if (lines.differ()) search.depths = empty(depths_);
  if (pass == Pass::Glass && !painted.empty())
    search.painted = empty(paintedDepths_), painted.gatherAll(paintedDepths_);
  search.firstWide = lines.firstWide(first);
  const bool needsNumbers = search.firstWide < lines.lines.size();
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

// `look` is what the painting was made ready for.
void WaitingLines::paint(PartsOfLine parts, Place place, uint32_t& look, Painting& painting) {
  const LateLines::Line& line = lines.lines[parts[0].line];
  const uint32_t asked = place == Place::Hidden ? line.hidden : line.look;
  if (asked == LateLines::noLook) return;
  const auto shows = [=](const auto& part) { return part.place == place; };
  const bool shown = std::any_of(parts.begin(), parts.end(), shows);
  if (line.kind & LateLines::Stroke) return look = LateLines::noLook, paintStroke(parts, place, asked, painting);
  const LineLook& wanted = lines.looks[asked];
  if (!shown && (!wanted.pattern || wanted.state.useScaledPattern)) return;
  const bool coloured = lines.coloursOf(line);
  if (const uint32_t used = asked << 1 | uint32_t(coloured); used != look) painting.use(wanted, coloured), look = used;
  if (wanted.pattern || (layout_.isWide() && !parts[0].whole))
    return paintBySegments(line, shown ? parts : PartsOfLine(), place);
  const auto startOf = [&](const LineParts::Part& part) {
    const bool begins = &part == &parts.front() && part.from.segment == 0 && part.from.share == 0;
    const bool joins = begins && shows(parts.back()) && line.kind & LateLines::Strip && !layout_.isWide();
    return joins ? kelvor::startOf(lines.of(line), layout_.style().smoothed) : LineJoint();
  };
  for (const LineParts::Part& part : parts)
    if (shows(part)) paintPart(line, part, startOf(part));
}

// Each pixel is seen if the closest place on the middle is. Which one that is depends on their order at times: it stays
// the same, so that each pixel is painted with one of the parts.
void WaitingLines::paintStroke(PartsOfLine parts, Place place, uint32_t look, Painting& painting) {
  const LateLines::Line& line = lines.lines[parts[0].line];
  const std::span<const Vec3f> at = lines.of(line);
  GlyphItem stroke = lines.strokes.of(parts[0].line);
  places_.clear(), shown_.clear(), widths_.clear();
  for (const LineParts::Part& part : parts)
    for (uint32_t i = part.from.segment; i <= part.to.segment; ++i) {
      const auto [a, b] = lines.endsOf(line, i);
      if (a == b && at[i] != at[i + 1]) continue;  // a step between two segments
      const float from = i == part.from.segment ? part.from.share : 0, to = i == part.to.segment ? part.to.share : 1;
      places_.insert(places_.end(), {a + (b - a) * from, to == 1 ? b : a + (b - a) * to});
      shown_.push_back(part.place == place);
      if (stroke.middle.widths.empty()) continue;
      const float width = stroke.middle.widths[2 * i], widens = stroke.middle.widths[2 * i + 1] - width;
      widths_.insert(widths_.end(), {width + widens * from, width + widens * to});
    }
  const auto has = [this](uint8_t shown) { return std::ranges::find(shown_, shown) != shown_.end(); };
  if (!has(1)) return;
  stroke.middle.ends = places_, stroke.middle.widths = widths_;
  if (has(0))
    stroke.middle.shown = shown_;
  else if (stroke.middle.isEven)
    stroke.middle = {};
  painting.paint(lines.looks[look], stroke);
}

void WaitingLines::paintThinPart(const LateLines::Line& line, const LineParts::Part& part, const LineJoint& start) {
  const std::span<const Vec3f> at = lines.of(line);
  const Corners corner{at, lines.coloursOf(line)};
  LinePattern pattern = layout_.pattern();
  pattern.restart(), pattern.setJoint(start);
  for (uint32_t i = part.from.segment; i <= part.to.segment; ++i) {
    painter_.segment(corner(i), corner(i + 1), line.kind & LateLines::Strip, pattern,
                     part.within(painter_.clip(), at, i));
    pattern.pass({at[i].x, at[i].y}, {at[i + 1].x, at[i + 1].y}, layout_.style().smoothed);
  }
}

void WaitingLines::paintPart(const LateLines::Line& line, const LineParts::Part& part, const LineJoint& start) {
  const bool strip = line.kind & LateLines::Strip, isWide = layout_.isWide();
  Corners corner{lines.of(line), lines.coloursOf(line)};
  if (!part.whole && !isWide && !part.far) return paintThinPart(line, part, start);
  if (!part.whole) {
    const auto cut = [&](const Vec3f* of, std::vector<Vec3f>& to) {
      const auto spot = [of](const LineParts::Spot& s) {
        return of[s.segment] + (of[s.segment + 1] - of[s.segment]) * s.share;
      };
      to.assign(1, spot(part.from));
      for (uint32_t i = part.from.segment + 1; i <= part.to.segment; ++i) to.push_back(of[i]);
      to.push_back(spot(part.to));
    };
    cut(corner.at.data(), places_);
    if (corner.colours) cut(corner.colours, colours_), corner.colours = colours_.data();
    corner.at = places_;
  }
  const std::span<const Vec3f> at = corner.at;
  if (!isWide) {
    if (!corner.colours) return painter_.lines(at, strip, start);
    LinePattern& pattern = layout_.pattern();
    pattern.setJoint(start);
    for (size_t i = 0; i + 1 < at.size(); ++i) {
      painter_.segment(corner(i), corner(i + 1), strip, pattern);
      pattern.pass({at[i].x, at[i].y}, {at[i + 1].x, at[i + 1].y}, layout_.style().smoothed);
    }
    return;
  }
  const bool closed = line.kind & LateLines::Closed;
  const Vec3f* const next = lines.nextOf(line);
  layout_.beginWide(strip);
  if (strip && at.size() > 2 && (closed || !next) && layout_.addStrip(at, closed)) return;
  if (closed) layout_.beginClosed(corner(at.size() - 2), corner(at.size() - 1), corner(1));
  for (size_t i = 0; i + 1 < at.size(); ++i) {
    const bool isLast = i + 2 == at.size(), joins = strip && (!isLast || next);
    const Corner after = !joins ? Corner() : isLast ? cornerAt(*next) : corner(i + 2);
    layout_.add(corner(i), corner(i + 1), joins ? &after : nullptr);
  }
}

// Dashes and joints are those of the whole line, whatever is seen of it: so they are alike in any part of a picture.
void WaitingLines::paintBySegments(const LateLines::Line& line, PartsOfLine parts, Place place) {
  const bool strip = line.kind & LateLines::Strip, closed = line.kind & LateLines::Closed, isWide = layout_.isWide();
  const std::span<const Vec3f> at = lines.of(line);
  const Corners corner{at, lines.coloursOf(line)};
  LinePattern& own = layout_.pattern();
  if (!(line.kind & LateLines::GoesOn)) own.restart(), layout_.restartWide();
  own.goOn();
  layout_.beginWide(strip);
  if (line.kind & LateLines::GoesOn && isWide) layout_.goOn(corner(0), corner(1));
  if (closed && isWide) layout_.beginClosed(corner(at.size() - 2), corner(at.size() - 1), corner(1));

  const bool meets = !closed || (!parts.empty() && parts.front().place == place && parts.back().place == place);
  const auto [anchored, smoothed] = std::pair(layout_.style().anchored, layout_.style().smoothed);
  const size_t segments = at.size() - 1;
  const Vec3f* const way = lines.nextOf(line);
  const bool far = LineParts::isFar(at);
  // What is painted of a segment; `rest` begins with the first part that reaches it, and then with that of the next
  // one.
  const auto findParts = [&](size_t i, PartsOfLine& rest, std::vector<SegmentPart>& found) {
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
    if (isWide) {
      const bool joins = strip && (!isLast || way);
      const Corner next = !joins ? Corner() : isLast ? cornerAt(*way) : corner(i + 2);
      if (isLast && !closed && !segmentParts_.empty() && segmentParts_.back().joinsEnd) nextParts_.push_back({});
      layout_.add(a, b, joins ? &next : nullptr, segmentParts_, nextParts_);
      continue;
    }
    const Vec2f from{a.x, a.y}, to{b.x, b.y};
    for (const SegmentPart& part : segmentParts_) {
      LinePattern pattern = own;
      if (!far) {
        if (part.from == 0 && !part.joinsStart) pattern.goOn();  // what comes before is not seen
        painter_.segment(a, b, strip, pattern, areaOfPart(painter_.clip(), at[i], at[i + 1], part.from, part.to));
        continue;
      }
      const Corner begin = between(a, b, part.from);
      if (part.from > 0 && !anchored) pattern.passTo({begin.x, begin.y}, from, to, smoothed);
      painter_.segment(begin, between(a, b, part.to), strip, pattern);
    }
    own.pass(from, to, smoothed);
  }
}

}  // namespace kelvor
