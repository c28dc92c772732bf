#include "page/hidden_lines.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "base/edge_hash.h"
#include "base/make_room.h"
#include "base/restore.h"
#include "draw/edge_rule.h"
#include "draw/line_depths.h"

namespace {

constexpr double crumb = 2;  // pixels of a line that are no piece by themselves
constexpr size_t few = 64;   // paths that have a box around them

Vec2f onPage(const Vec3f& p) { return {p.x, p.y}; }

Vec3f between(const Vec3f& a, const Vec3f& b, float t) { return a * (1 - t) + b * t; }

// The point of a cubic at t, when all three parameters are t; else a control point of a part of it.
Vec3f blossom(const Vec3f (&p)[4], float a, float b, float c) {
  const Vec3f q[] = {between(p[0], p[1], a), between(p[1], p[2], a), between(p[2], p[3], a)};
  return between(between(q[0], q[1], b), between(q[1], q[2], b), c);
}

// As many as keep within a quarter of a pixel. Where floats no longer tell pixels apart one will do.
size_t chordsOf(const Vec3f (&p)[4]) {
  constexpr float farthest = 1 << 24;
  const auto isFar = [](const Vec3f& at) { return !(std::max(std::abs(at.x), std::abs(at.y)) < farthest); };
  if (std::ranges::any_of(p, isFar)) return 1;
  const Vec2f first = onPage(p[0] - p[1] - p[1] + p[2]), last = onPage(p[1] - p[2] - p[2] + p[3]);
  return size_t(std::clamp(std::ceil(std::sqrt(3 * std::max(length(first), length(last)))), 1.0f, 256.0f));
}

// Sorts parts, and joins those that are less than this apart.
void join(std::vector<FaceCover::Part>& parts, double gap) {
  std::ranges::sort(parts, {}, &FaceCover::Part::from);
  size_t n = 0;
  for (const FaceCover::Part part : parts)
    if (n > 0 && part.from - parts[n - 1].to < gap)
      parts[n - 1].to = std::max(parts[n - 1].to, part.to);
    else
      parts[n++] = part;
  parts.resize(n);
}

// What joined others have in common with a part.
template <class Visit>
void forCommon(const FaceCover::Part& part, const std::vector<FaceCover::Part>& others, Visit visit) {
  auto other = std::ranges::upper_bound(others, part.from, {}, &FaceCover::Part::to);
  for (; other != others.end() && other->from < part.to; ++other)
    visit(FaceCover::Part{std::max(part.from, other->from), std::min(part.to, other->to)});
}

// Leaves of joined parts what is not in others.
void cutOut(std::vector<FaceCover::Part>& parts, const std::vector<FaceCover::Part>& others) {
  std::vector<FaceCover::Part> left;
  for (const FaceCover::Part& part : parts) {
    double from = part.from;
    const auto keep = [&](double to) {
      if (to - from > crumb / 4) left.push_back({from, to});
    };
    forCommon(part, others, [&](const FaceCover::Part& common) { keep(common.from), from = common.to; });
    keep(part.to);
  }
  parts.swap(left);
}

// Leaves of joined parts what others have in common with them.
void cutTo(std::vector<FaceCover::Part>& parts, const std::vector<FaceCover::Part>& others) {
  std::vector<FaceCover::Part> left;
  for (const FaceCover::Part& other : others)
    forCommon(other, parts, [&](const FaceCover::Part& common) { left.push_back(common); });
  parts.swap(left);
}

// The same for all lines that look alike: the places of their looks differ when others came between.
size_t alikeAs(const ExportLooks& looks) {
  const uint64_t pattern = mixBits(uint64_t(looks.line) << 32 | looks.style);
  return size_t(mixBits(pattern + (uint64_t(uint32_t(looks.width)) << 32 | uint32_t(looks.extendedId))));
}

double freeOf(const FaceCover::Part& part, const std::vector<FaceCover::Part>& others) {
  double free = part.to - part.from;
  forCommon(part, others, [&](const FaceCover::Part& common) { free -= common.to - common.from; });
  return free;
}

// Calls back with the dashes between two places of a pattern, in pixels.
template <class Visit>
void forEachDash(const ExportLooks& looks, double from, double to, Visit visit) {
  constexpr double most = 1 << 20;  // bits: dashes of endless lines would fill the memory
  const double first = std::floor(from / looks.bit), end = to / looks.bit;
  if (!(end - first < most)) return visit(from, to);
  const auto isOn = [&](double bit) { return std::rotl(looks.style, int(std::fmod(bit, 32))) >> 31 != 0; };
  for (double bit = first, next; bit < end; bit = next) {
    for (next = bit + 1; next < end && isOn(next) == isOn(bit);) ++next;
    const double begin = std::max(bit * looks.bit, from), stop = std::min(next * looks.bit, to);
    if (isOn(bit) && stop - begin > crumb / 8) visit(begin, stop);
  }
}

}  // namespace

void HiddenLines::add(const ExportLooks& looks, const ExportLooks* hidden, int32_t id, bool areEdges,
                      std::span<const uint8_t> ops, const Vec3f* points, double passed, uint32_t turn) {
  const auto use = [this](const ExportLooks& l) {
    const size_t last = std::min(looks_.size(), size_t(2));
    for (size_t i = looks_.size() - last; i < looks_.size(); ++i)
      if (looks_[i] == l) return i;
    looks_.push_back(l);
    return looks_.size() - 1;
  };
  Path path{use(looks),     hidden ? use(*hidden) : noLooks,
            ops_.size(),    ops.size(),
            points_.size(), id,
            areEdges,       passed,
            turn,           {},
            false};
  ops_.insert(ops_.end(), ops.begin(), ops.end());
  size_t count = 0;
  for (const uint8_t op : ops) count += op == 'c' ? 3 : 1;
  points_.insert(points_.end(), points, points + count);
  for (size_t i = 0; i < count; ++i) path.box.add(onPage(points[i]));
  if (paths_.size() % few == 0) around_.emplace_back();
  around_.back().unite(path.box);
  paths_.push_back(path);  // last: without memory there is none
}

size_t HiddenLines::size() const {
  size_t count = faces.size();
  for (const FaceCover& cover : before_) count += cover.size();
  return count;
}

void HiddenLines::dropHidden() {
  for (const FaceCover& cover : before_) faces.add(cover);
  before_.clear(), faces.dropHidden();
}

void HiddenLines::enterLayer(int32_t layer) {
  if (layer != layer_) before_.clear();
  layer_ = layer;
}

void HiddenLines::clear() {
  faces.clear(), glass.clear(), picture.clear(), looks_.clear(), paths_.clear(), ops_.clear(), points_.clear();
  around_.clear(), behind_.clear(), rows_.reset();
  steps_.clear(), seenPieces_ = {}, lowPieces_ = {}, hiddenPieces_ = {}, drawn_.clear(), asked_ = 0;
}

void HiddenLines::keepFaces() {
  if (faces.size() == 0) return;
  FaceCover last = std::exchange(faces, {});
  for (; !before_.empty() && before_.back().size() < 2 * last.size(); before_.pop_back()) last.add(before_.back());
  before_.push_back(std::move(last));
}

template <class Visit>
void HiddenLines::forEachLine(const Path& path, Visit visit) {
  const Vec3f *p = &points_[path.firstPoint], *first = p;
  Vec3f last;
  const auto end = [&] {
    if (!steps_.empty()) measure(), visit(size_t(first - points_.data()));
    steps_.clear(), first = p;
  };
  for (const uint8_t op : std::span(&ops_[path.firstOp], path.opCount)) {
    if (op == 'm') {
      end();
    } else if (op == 'l') {
      steps_.push_back({{last, last, *p, *p}, false});
    } else {
      steps_.push_back({{last, p[0], p[1], p[2]}, true});
      p += 2;
    }
    last = *p++;
  }
  end();
}

void HiddenLines::orderAsDrawn() {
  std::ranges::stable_sort(paths_, {}, &Path::turn);
  const auto colour = [this](const Path& path) { return looks_[path.looks].line; };
  if (std::ranges::all_of(paths_, [&](const Path& p) { return colour(p) == colour(paths_[0]); })) return;
  const auto [far, near] = std::ranges::minmax(points_, {}, &Vec3f::z);
  if (!LineDepths::isNearer(near.z, far.z, 0)) return;
  PageBox box;
  for (const PageBox& some : around_) box.unite(some);
  rows_.emplace(box);
  size_t row = 0;
  for (Path& path : paths_) {
    path.firstRow = row;
    forEachLine(path, [&](size_t) {
      for (const Chord& c : chords_) rows_->add(c.a, c.b, numberOf(path));
      row += chords_.size();
    });
  }
  rows_->find();
}

void HiddenLines::send(const ExportCallbacks& host) {
  const AtExit sent([this] { clear(); });
  send(host, 0, paths_.size());
  keepFaces();
}

void HiddenLines::send(const ExportCallbacks& host, size_t first, size_t end) {
  const Path* waiting = nullptr;  // whose pieces it gets next
  end = std::min(end, paths_.size()), first = std::min(first, end);
  const std::span<Path> paths = std::span(paths_).subspan(first, end - first);
  const bool inLayers = rows_ || std::ranges::any_of(paths, [](const Path& path) { return path.hidden != noLooks; });
  std::vector<std::pair<const Path*, StyledPieces>> low, top;
  const auto sendAll = [&] {
    if (!waiting) return;
    if (waiting->hidden != noLooks) hiddenPieces_.send(host, looks_[waiting->hidden], waiting->id), hiddenPieces_ = {};
    const ExportLooks& looks = looks_[waiting->looks];
    if (waiting->areEdges && (looks.inDashes || !looks.isDashed())) seenPieces_.join(chains_);
    if (lowPieces_.size() > 0) low.emplace_back(waiting, std::exchange(lowPieces_, {}));
    if (inLayers)
      top.emplace_back(waiting, std::exchange(seenPieces_, {}));
    else
      seenPieces_.send(host, looks, waiting->id), seenPieces_ = {};
  };
  for (Path& path : paths) {
    if (std::exchange(path.isSent, true)) continue;
    constexpr size_t many = 4096;  // points: no host needs to hold a whole mesh
    const bool goesOn = waiting && waiting->looks == path.looks && waiting->hidden == path.hidden &&
                        waiting->id == path.id && waiting->areEdges == path.areEdges;
    if (!goesOn || seenPieces_.size() + hiddenPieces_.size() > many) sendAll();
    waiting = &path, row_ = path.firstRow;
    forEachLine(path, [&](size_t firstPoint) { cutLine(path, firstPoint); });
  }
  sendAll();
  for (const auto* layer : {&low, &top})
    for (const auto& [path, pieces] : *layer) pieces.send(host, looks_[path->looks], path->id);
}

void HiddenLines::sendBehind(const ExportCallbacks& host) {
  keepFaces();
  FaceCover cover = std::exchange(picture, {});
  const PageBox box = cover.box();
  const auto isNear = [&](const PageBox& other) {
    return other.low.x <= box.high.x && other.high.x >= box.low.x && other.low.y <= box.high.y &&
           other.high.y >= box.low.y;
  };
  std::vector<Part> behind;
  StyledPieces pieces;
  for (size_t i = 0; i < paths_.size(); ++i) {
    if (i % few == 0 && !isNear(around_[i / few])) {
      i += few - 1;
      continue;
    }
    const Path& path = paths_[i];
    if (!isNear(path.box)) continue;
    forEachLine(path, [&](size_t firstPoint) {
      behind.clear();
      for (const Chord& c : chords_) {
        found_.clear();
        cover.find(c.a, c.b, found_);
        for (const Part& found : found_)
          if (!found.close) behind.push_back(c.ofLine(found));
      }
      // Beyond the picture, too: on either side of its border would be crumbs.
      for (Part& part : behind)
        part.from = std::max(part.from - crumb, 0.0), part.to = std::min(part.to + crumb, chords_.back().end());
      join(behind, crumb);
      if (behind.empty()) return;
      std::vector<Part>& sent = behind_[firstPoint];
      cutOut(behind, sent);
      findSeen(behind, isClosed());
      cutTo(seen_, behind);
      for (const Part& part : seen_) addPart(part, path, path.looks, pieces);
      if (glass.size() > 0) findAhead(path);
      sent.insert(sent.end(), behind.begin(), behind.end());
      join(sent, crumb);
    });
    pieces.send(host, looks_[path.looks], path.id), pieces = {};
  }
  if (!isLeaky) faces.add(cover);
}

void HiddenLines::sendAhead(const ExportCallbacks& host) {
  for (const auto& [looks, id, pieces] : std::exchange(ahead_, {})) pieces.send(host, looks, id);
}

bool HiddenLines::isClosed() const { return onPage(steps_.front().points[0]) == onPage(steps_.back().points[3]); }

void HiddenLines::cutLine(const Path& path, size_t firstPoint) {
  const Part whole{0, chords_.back().end()};
  const bool closed = isClosed();
  findSeen({&whole, 1}, closed);
  if (const auto sent = behind_.find(firstPoint); sent != behind_.end()) cutOut(seen_, sent->second);
  if (rows_) layBelow(path);
  // Where a closed line begins it goes on, unless its pattern begins there.
  const bool runsOn = closed && seen_.size() > 1 && seen_.front().from == 0 &&
                      seen_.back().to == chords_.back().end() && !looks_[path.looks].isDashed();
  if (runsOn) {
    LinePieces& lines = seenPieces_.byStyle[looks_[path.looks].style];
    append(seen_.back(), true, lines), append(seen_.front(), false, lines);
  }
  for (size_t i = runsOn; i + runsOn < seen_.size(); ++i) addPart(seen_[i], path, path.looks, seenPieces_);
  if (path.hidden != noLooks) {
    dropDrawn(alikeAs(looks_[path.hidden]));
    for (const Part& part : hidden_) addPart(part, path, path.hidden, hiddenPieces_);
  }
  if (glass.size() > 0) findAhead(path);
}

// Takes what runs along behind nearer lines out of what is seen.
void HiddenLines::layBelow(const Path& path) {
  const ExportLooks& looks = looks_[path.looks];
  const double half = (std::max(looks.width, 1) + 1) / 2.0;  // so far beside a nearer line it would lie over its side
  std::vector<Part> below;
  const auto add = [&](uint32_t behind, const Part& part) {
    if (looks_[paths_[behind].looks].line != looks.line) below.push_back({part.from - half, part.to + half});
  };
  for (const Chord& c : chords_)
    for (const LineRows::Part& row : rows_->of(row_++)) add(row.behind, c.ofLine({row.from, row.to}));
  // Where it goes on hidden: from half a pixel beyond, for so far off may the pixel of the line lie that passes there.
  const auto addEnd = [&](double end, double way) {
    if (end <= 0 || end >= chords_.back().end()) return;
    const Chord& c = *std::ranges::lower_bound(chords_, end, {}, &Chord::end);
    for (int i = 0; i <= int(edgeRule::around) && c.length > 0; ++i) {
      const double place = end + way * (i - 0.5);
      const auto over = rows_->nearerAt(between(c.a, c.b, float((place - c.from) / c.length)),
                                        std::abs(c.b.z - c.a.z) / float(std::max(c.length, 1.0)), numberOf(path));
      if (over) add(*over, {std::min(end, place), std::max(end, place)});
      if (!over && i > 0) break;
    }
  };
  for (const Part& part : seen_) addEnd(part.from, 1), addEnd(part.to, -1);
  if (below.empty()) return;
  join(below, crumb);
  for (const Part& part : seen_)
    forCommon(part, below, [&](const Part& common) { addPart(common, path, path.looks, lowPieces_); });
  cutOut(seen_, below);
}

// Leaves of the hidden parts what does not run along others.
void HiddenLines::dropDrawn(size_t looks) {
  // On pages of a hundred thousand pixels marks would fill the memory, and on larger ones it takes long to ask for
  // them.
  constexpr size_t most = 1 << 21, mostAsked = 1 << 25;
  for (const Part& part : hidden_) asked_ += (part.to - part.from) / LineMarks::apart;
  if (drawn_.size() > most || !(asked_ < mostAsked)) return;
  std::vector<LineMarks::Mark> marks;
  found_.clear();
  for (const Chord& c : chords_) {
    const Vec2f along = onPage(c.b - c.a) * float(1 / std::max(c.length, 1e-6));
    forCommon({c.from, c.end()}, hidden_, [&](const Part& part) {
      const double size = part.to - part.from, steps = std::ceil(size / LineMarks::apart);
      for (double i = 0; i < steps; ++i) {
        const Part step{part.from + size * i / steps, part.from + size * (i + 1) / steps};
        const LineMarks::Mark mark{onPage(c.a) + along * float((step.from + step.to) / 2 - c.from), along, looks};
        if (!drawn_.hasLike(mark)) marks.push_back(mark), found_.push_back(step);
      }
    });
  }
  join(found_, crumb);
  std::erase_if(found_, [](const Part& part) { return part.to - part.from < crumb; });
  hidden_.swap(found_);
  for (const LineMarks::Mark& mark : marks) drawn_.add(mark);
}

// What is seen before glass, and on it.
void HiddenLines::findAhead(const Path& path) {
  std::vector<Part> over;
  for (const Chord& c : chords_) {
    constexpr float farthest = -1e30f;
    found_.clear();
    glass.find({c.a.x, c.a.y, farthest}, {c.b.x, c.b.y, farthest}, found_);
    for (const Part& found : found_) over.push_back(c.ofLine(found));
  }
  join(over, crumb);
  if (over.empty()) return;
  findBehind(Behind::Glass, over, isClosed());
  join(hidden_, crumb);
  const auto add = [&](const Part& part) {
    if (part.to - part.from < crumb) return;
    const ExportLooks& looks = looks_[path.looks];
    if (ahead_.empty() || ahead_.back().looks != looks || ahead_.back().id != path.id)
      ahead_.push_back({looks, path.id, {}});
    addPart(part, path, path.looks, ahead_.back().pieces);
  };
  for (const Part& seen : seen_)
    forCommon(seen, over, [&](const Part& common) {
      double from = common.from;
      forCommon(common, hidden_, [&](const Part& part) { add({from, part.from}), from = part.to; });
      add({from, common.to});
    });
}

void HiddenLines::measure() {
  chords_.clear();
  double along = 0;
  const auto add = [&](const Vec3f& a, const Vec3f& b, double first, double end) {
    const double size = length(onPage(b - a));
    chords_.push_back({a, b, first, end - first, along, size});
    along += size;
  };
  for (size_t i = 0; i < steps_.size(); ++i) {
    const auto& p = steps_[i].points;
    if (steps_[i].curve) {
      const size_t n = chordsOf(p);
      Vec3f a = p[0];
      for (size_t k = 1; k <= n; ++k) {
        const float t = float(k) / float(n);
        const Vec3f b = k == n ? p[3] : blossom(p, t, t, t);
        add(a, b, double(i) + double(k - 1) / double(n), double(i) + double(k) / double(n));
        a = b;
      }
      continue;
    }
    // Lines within a pixel count as one.
    const auto isNear = [&](const Step& step) { return !step.curve && length(onPage(step.points[3] - p[0])) < 1; };
    const size_t first = i;
    while (isNear(steps_[i]) && i + 1 < steps_.size() && isNear(steps_[i + 1])) ++i;
    add(p[0], steps_[i].points[3], double(first), double(i + 1));
  }
}

// Adds what single faces hide to what was found.
void HiddenLines::hide(Behind what, const Vec3f& a, const Vec3f& b, Vec2f aside) {
  if (what == Behind::Glass) return glass.find(a, b, found_, aside);
  for (FaceCover& cover : before_) cover.find(a, b, found_, aside);
  faces.find(a, b, found_, aside);
}

// Adds what is hidden of the line, or of one that runs beside it: what is close behind faces, and the rest. Only what
// lies around these parts is looked at.
void HiddenLines::findHidden(Behind what, std::span<const Part> parts, float pixelsAside, std::vector<Part>& close,
                             std::vector<Part>& far) {
  auto part = parts.begin();
  for (const Chord& c : chords_) {
    while (part != parts.end() && part->to + crumb < c.from) ++part;
    if (part == parts.end()) break;
    if (part->from - crumb > c.end()) continue;
    const float k = c.length > 0 ? pixelsAside / float(c.length) : 0;
    found_.clear();
    hide(what, c.a, c.b, {(c.a.y - c.b.y) * k, (c.b.x - c.a.x) * k});
    for (const Part& found : found_) (found.close ? close : far).push_back(c.ofLine(found));
  }
  join(close, crumb / 4), join(far, crumb / 4);
}

// The contour of a round face lies a little beside its triangles, on this side or on that: what is close behind a face
// is hidden only where a line beside it is, too, but for short ends.
void HiddenLines::dropContours(Behind what, bool closed) {
  const auto isHidden = [&](const Part& part) {
    const auto other = std::ranges::lower_bound(hidden_, part.to, {}, &Part::to);
    return other != hidden_.end() && other->from <= part.from;
  };
  std::erase_if(close_, isHidden);
  for (const float aside : {0.5f, -0.5f}) {
    if (close_.empty()) return;
    beside_ = hidden_;
    findHidden(what, close_, aside, beside_, beside_);
    const auto isSeen = [&](const Part& a, const Part& b) {
      return freeOf(a, beside_) + freeOf(b, beside_) > (freeOf(a, hidden_) + freeOf(b, hidden_)) / 2;
    };
    // One that goes on where a closed line begins is judged as a whole.
    const Part first = close_.front(), last = close_.back();
    const bool runsOn = closed && first.from == 0 && last.to == chords_.back().end();
    found_.clear();
    for (const Part& part : close_) {
      const bool atStart = runsOn && (part.from == first.from || part.from == last.from);
      if (atStart ? isSeen(first, last) : isSeen(part, part))
        forCommon(part, beside_, [&](const Part& common) { found_.push_back(common); });
      else
        found_.push_back(part);
    }
    close_.swap(found_);
  }
}

void HiddenLines::findBehind(Behind what, std::span<const Part> parts, bool closed) {
  hidden_.clear(), close_.clear();
  findHidden(what, parts, 0, close_, hidden_);
  dropContours(what, closed);
  hidden_.insert(hidden_.end(), close_.begin(), close_.end());
  join(hidden_, crumb / 4);
}

// Where the triangles of a surface meet, and where a line leaves it, no crumbs are left.
void HiddenLines::findSeen(std::span<const Part> parts, bool closed) {
  const double end = chords_.back().end();
  findBehind(Behind::Faces, parts, closed);
  if (end > 2 * crumb) std::erase_if(hidden_, [](const Part& part) { return part.to - part.from < crumb / 2; });
  join(hidden_, crumb);
  seen_.clear();
  if (hidden_.empty()) return seen_.push_back({0, end});
  double from = 0;
  const auto see = [&](double to) {
    if (to - from > crumb || (to > from && to - from > end / 2)) seen_.push_back({from, to});
  };
  for (const Part& part : hidden_) see(part.from), from = part.to;
  see(end);
}

void HiddenLines::addPart(const Part& part, const Path& path, size_t looks, StyledPieces& pieces) {
  const ExportLooks& look = looks_[looks];
  const double passed = std::fmod(path.passed, 32 * double(look.bit));  // whole patterns before it change nothing
  const double from = passed + part.from, to = passed + part.to;
  if (look.inDashes && look.isDashed())
    forEachDash(look, from, to, [&](double start, double end) {
      append({start - passed, end - passed}, true, pieces.byStyle[look.style]);
    });
  else
    append(part, true, pieces.byStyle[look.after(from).style]);
}

// Adds a part of the line, as a new piece or to the last one, which ends there.
void HiddenLines::append(const Part& part, bool begins, LinePieces& lines) {
  // The step at a place, and its parameter there.
  const auto at = [&](double place) {
    const auto found = std::ranges::lower_bound(chords_, place, {}, &Chord::end);
    const Chord& c = found == chords_.end() ? chords_.back() : *found;
    const double t = c.t + (c.length > 0 ? c.dt * std::clamp((place - c.from) / c.length, 0.0, 1.0) : 0);
    const size_t step = std::min(size_t(t), steps_.size() - 1);
    return std::pair(step, float(t - double(step)));
  };
  const bool whole = part.from == 0 && part.to == chords_.back().end();
  const auto [first, start] = whole ? std::pair(size_t(0), 0.0f) : at(part.from);
  const auto [last, stop] = whole ? std::pair(steps_.size() - 1, 1.0f) : at(part.to);
  const auto add = [&](const Step& step, float a, float b, float c) {
    lines.points.push_back(
        onPage(step.curve ? blossom(step.points, a, b, c) : between(step.points[0], step.points[3], c)));
  };
  makeRoom(lines.ops, 2 + last - first), makeRoom(lines.points, 4 + 3 * (last - first));
  if (begins) lines.ops.push_back('m'), add(steps_[first], start, start, start);
  for (size_t i = first; i <= last; ++i) {
    const float a = i == first ? start : 0, b = i == last ? stop : 1;
    if (a >= b) continue;
    lines.ops.push_back(steps_[i].curve ? 'c' : 'l');
    if (steps_[i].curve) add(steps_[i], a, a, b), add(steps_[i], a, b, b);
    add(steps_[i], b, b, b);
  }
}
