#include "kelvor/bands.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>
#include <optional>
#include <utility>

#include "base/left_out.h"
#include "base/restore.h"
#include "kelvor/batch.h"
#include "kelvor/item_writer.h"
#include "platform/crew.h"
#include "platform/os.h"

namespace kelvor {
namespace {

constexpr size_t worthPreparing = 128;  // faces of a draw
constexpr size_t fewFaces = 4;          // of a draw that waits on one core
constexpr float largeWork = 5000;       // ns: a clearing for which others wait there
constexpr float faceWork = 60, preparedWork = 150, lineWork = 60, maskWork = 50, glyphWork = 300;  // ns

// How many pixels a face reaches that stands for all; anywhere where the eye may be near.
float reachOf(const FaceSource& source, const FaceList& faces) {
  if (source.clipCodes && source.projection.perspective) return INFINITY;
  if (!faces.count) return 0;
  const size_t at = faces.count / 2 * size_t(faces.corners), a = faces[at], b = faces[at + 2];
  if (a >= source.count || b >= source.count) return 0;
  const Vec3f across = source.projected[a] - source.projected[b];
  return std::max(std::abs(across.x), std::abs(across.y));
}
// Whether one core has their pixels in the cache, too, when they wait: small ones are painted sooner than kept, and
// many large ones lie in many bands.
bool areWorthKeeping(const FaceSource& source, const FaceList& faces) {
  const float reach = reachOf(source, faces);
  if (faces.count <= fewFaces) return reach > 60;
  return faces.count >= worthPreparing && reach > 20 && reach < 100;
}

int rowOf(float y, int low, int high) { return !(y > float(low)) ? low : y >= float(high) ? high : int(y); }

}  // namespace

// To the batch that is being filled.
struct Bands::ToBatch {
  Bands& bands;
  Kept& kept;
  std::byte* add(ItemKind kind, int count, size_t size, int top, int end, const Shape& shape) {
    const ClipRect& clip = kept->state.clip;
    const auto [left, right] = std::minmax({shape.corner[0].x, shape.corner[1].x, shape.corner[2].x});
    const float width = std::min(std::abs(right - left), float(clip.right - clip.left));
    return bands.add(kept, kind, count, size, top, end, faceWork + kept->pixelCost * float(end - top) * width / 2);
  }
};

Bands::Bands(Marker& marker) : marker_(marker) {}
Bands::~Bands() { settle(); }

void Bands::setTarget(const RasterTarget& target) {
  endLate(), settle();
  if (const bool several = usableCores() > 1; several != several_)
    several_ = several, current_.reset(), other_.reset();  // they differ in size
  if (!target.depth)
    rows_.reset();
  else if (!rows_ || target.width != target_.width || target.height != target_.height || target.top != target_.top ||
           !target.colour != !target_.colour)
    rows_ = std::make_unique<BandRows>(target);
  target_ = target;
}

bool Bands::hasMemory() {
  if (current_) return true;
  try {
    constexpr size_t spares = 16;
    spare_.reserve(spares);
    const size_t size = several_ ? Batch::itemBytes : Batch::itemBytesAlone;
    auto places = std::make_unique_for_overwrite<Workplace[]>(Crew::most);
    auto first = std::make_unique<Batch>(size, places.get()), second = std::make_unique<Batch>(size, places.get());
    places_ = std::move(places), current_ = std::move(first), other_ = std::move(second);
  } catch (const std::bad_alloc&) { return false; }
  return true;
}

// Whether there are draws that wait on one core, where this one does not.
bool Bands::othersWait() const { return !several_ && current_ && !current_->empty(); }
void Bands::paintOthers() {
  if (othersWait()) paintAll();
}

// Whether late draws go on in items that this batch paints.
bool Bands::sharesLate() const {
  return anyLate() && !current_->guests.empty() && current_->guests.back().get() == &late_.taking();
}

// The other threads begin with what waits, and the caller with the next batch.
void Bands::handOver() {
  Crew& crew = Crew::ofProcess();
  if (!crew.present()) {
    current_->close(*rows_);
    current_->paintAll(current_->work >= worthSharing);
    return reset(*current_);
  }
  // Late draws do not go on where the others read.
  if (sharesLate() && !late_.goOn(newItems())) endLate();
  crew.finish();
  reset(*other_);
  current_->close(*rows_);
  crew.start(*current_);
  std::swap(current_, other_);
  inFlight_ = true;
}

// While the caller goes on they would have nothing to do until the batch is full.
void Bands::keepOthersBusy() {
  constexpr float often = 60;  // times the work that is shared at the end: to wake them takes the caller's time
  if (current_->work <= often * worthSharing || sharesLate() || !ending_.empty()) return;
  if (Crew::ofProcess().isFree()) handOver();
}

void Bands::settle() {
  late_.keepMasks();
  if (late_.refersToTextures || late_.refersToMasks) endLate();
  paintAll();
}

// Late draws stay.
void Bands::paintAll() {
  if (!current_ || (current_->empty() && !inFlight_)) return;
  Crew& crew = Crew::ofProcess();
  if (inFlight_) crew.finish();
  inFlight_ = false;
  if (!current_->empty()) {
    current_->close(*rows_);
    const bool large = current_->work >= worthSharing;
    if (large && crew.present())
      crew.start(*current_), crew.finish();
    else
      current_->paintAll(large);
  }
  reset(*current_);
}

void Bands::reset(Batch& batch) {
  for (auto& guest : batch.guests) {  // some came several times
    std::shared_ptr<DrawnItems> items = std::move(guest);
    if (items.use_count() == 1 && spare_.size() < spare_.capacity()) items->reset(), spare_.push_back(std::move(items));
  }
  batch.reset();
}

// Null without memory for them.
std::shared_ptr<DrawnItems> Bands::newItems() try {
  if (spare_.empty()) return std::make_shared<DrawnItems>(Batch::itemBytes);
  std::shared_ptr<DrawnItems> items = std::move(spare_.back());
  spare_.pop_back();
  return items;
} catch (const std::bad_alloc&) { return nullptr; }

void Bands::forgetDraws() {
  if (current_) current_->forgetDraws();
  if (!late_.empty()) late_.taking().forgetDraws();
}

// Those that ended just now have room left: pictures with thousands of labels end them as often.
std::shared_ptr<DrawnItems> Bands::lateItems() {
  if (current_->guests.empty()) return newItems();
  return current_->guests.back();
}

void Bands::letWaitLonger(const PaintingOrder::Place& place, const ClipRect& reach, const ClipAreas::Area& area) {
  isLate_ = canWait() && (anyLate() || late_.goOn(lateItems()));
  if (!isLate_) return endLate();
  late_.begin(place, reach, area);
  waits_ = true;
}

void Bands::beginPart(const Kept& draw, float from, float to) {
  if (!isLate_ || !late_.hasFlatParts()) return;
  from == to ? late_.beginFlatPart(from + draw->state.depthOffset) : late_.beginSlope();
}

size_t Bands::beginPart(const Kept& draw, std::span<const Vec3f> places) {
  if (!isLate_ || !late_.hasFlatParts() || places.size() < 2) return places.size();
  beginPart(draw, places[0].z, places[1].z);
  const auto isFlat = [&](size_t end) { return places[end - 1].z == places[end].z; };
  size_t count = 2;
  while (count < places.size() && isFlat(count) == isFlat(1)) ++count;
  return count;
}

LaterDepths* Bands::laterDepths() {
  if (!hasMemory()) return nullptr;
  owesDepths_ |= !isLate_;
  return &places_[0].later;
}

// Without memory for them they are left out.
void Bands::endLate() try {
  isLate_ = false;
  if (std::exchange(owesDepths_, false)) {
    settle();
    for (int i = 0; i < Crew::most; ++i) places_[i].later.write();
  }
  if (!anyLate()) return;
  const auto before = late_.depths;
  paintLate(target_.depth);
  if (!before) return;
  settle();
  float* const depths = target_.depth + target_.first();
  for (size_t i = 0; i < before->size(); ++i) depths[i] = std::max(depths[i], (*before)[i]);
} catch (const std::bad_alloc&) { leftSomethingOut = true; }

// `depths`: the plane for those that thin lines leave when all are painted.
void Bands::paintLate(float* depths) {
  const Restore waits(waits_);
  std::swap(late_, ending_);
  const AtExit end([this] { ending_.clear(); });
  current_->work += ending_.work();
  ending_.inOrder(
      [=, this](const ClipAreas::Area& area, size_t from, size_t to, const std::shared_ptr<DrawnItems>& items) {
        if (area) marker_.mark(area);  // which may fill the batch
        if (current_->guests.empty() || current_->guests.back() != items) current_->guests.push_back(items);
        current_->closeRun();
        current_->runs.push_back({nullptr, from, to, items.get(), depths});
      });
  wait();
}

bool Bands::endSomeLate() {
  if (late_.count() <= fewLate) return false;
  if (!late_.depths)
    late_.depths = std::make_shared<std::vector<float>>(size_t(target_.width) * size_t(target_.height), -INFINITY);
  LateDraws others = late_.takeFarthest(fewLate);
  std::swap(late_, others);
  const AtExit goOn([&] { late_ = std::move(others); });
  paintLate(others.depths->data() - target_.first()), settle();
  return true;
}

LateDraws Bands::pauseLate() {
  settle();
  LateDraws paused = late_;
  if (late_.count() > fewLate) late_.clear();
  return paused;
}

void Bands::forgetLate() {
  late_.clear();
  if (!std::exchange(owesDepths_, false)) return;
  for (int i = 0; i < Crew::most; ++i) places_[i].later.forget();
}

DrawnItems& Bands::taking() { return isLate_ ? late_.taking() : *current_; }

bool Bands::isFull(size_t itemSize) {
  const DrawnItems& b = taking();
  return !b.items.hasRoom(itemSize + 4) || (isLate_ ? b.store.total() > Batch::preparedBytes : current_->isFull());
}

void Bands::makeRoom() {
  if (!isLate_) return handOver();
  if (!late_.goOn(newItems())) endLate(), handOver();
}

// Where the batch keeps the draw.
uint16_t Bands::number(Kept& kept) {
  if (kept.serial_ == taking().serial) return kept.number_;
  const Draw& d = kept.draw_;
  if (isLate_)
    if (const std::optional<uint16_t> known = taking().find(d)) {
      kept.serial_ = taking().serial, kept.number_ = *known;
      return *known;
    }
  const size_t discs = d.disc.weights ? size_t(d.disc.size) * size_t(d.disc.size) : 0;
  const size_t needed = (discs + patternSteps) * sizeof(float) + sizeof(SampledTexture) + 64;  // and what is rounded up
  if (taking().draws.size() == Batch::mostDraws || taking().extrasUsed + needed > Batch::extraBytes) makeRoom();
  DrawnItems& b = taking();
  b.draws.push_back(d);
  Draw& copy = b.draws.back();
  constexpr size_t ahead = 3;  // see ItemList::add
  if (b.draws.size() + ahead <= Batch::mostDraws)
    takeToWrite(reinterpret_cast<const std::byte*>(b.draws.data() + b.draws.size() + ahead - 1), sizeof(Draw));
  if (discs) copy.disc.weights = const_cast<float*>(b.extra(d.disc.weights, discs));
  if (d.state.pattern) copy.state.patternSteps = b.extra(d.state.patternSteps, patternSteps);
  if (d.state.texture) copy.state.texture = b.extra(d.state.texture, 1), late_.refersToTextures |= isLate_;
  kept.serial_ = b.serial, kept.number_ = uint16_t(b.draws.size() - 1);
  return kept.number_;
}

std::byte* Bands::add(Kept& kept, ItemKind kind, int count, size_t size, int top, int end, float work) {
  if (isFull(size)) makeRoom();
  const uint16_t n = number(kept);
  DrawnItems& b = taking();
  b.work += work;
  wait();
  return b.items.add({n, kind, uint8_t(count)}, size, rows_->band[size_t(top)], rows_->band[size_t(end - 1)]);
}

void Bands::clear(const Clearing& c) {
  const int top = std::max(c.area.top, target_.top), end = std::min(c.area.bottom, target_.bottom());
  if (top >= end || !target_.depth) return;
  const float work = float(end - top) * float(c.area.right - c.area.left) / 10;
  isLate_ = false;
  waits_ = (several_ || work >= largeWork) && canWait();
  if (paintsNow()) return kelvor::clear(target_, c, target_.top, target_.bottom());
  Draw draw;
  draw.state.target = target_;
  clearing_.set(draw);
  std::memcpy(add(clearing_, ItemKind::Clearing, 0, sizeof c, top, end, work), &c, sizeof c);
}

void Bands::lines(Kept& kept, std::span<const Vec3f> places, bool strip, LineJoint start) {
  const bool smoothed = kept->state.smoothed;
  if (paintsNow()) return paintLines(*kept, kept->state, places, strip, start);
  for (size_t i = 0, count; i + 1 < places.size(); i += count - 1) {
    count = std::min(beginPart(kept, places.subspan(i)), Item::longestStrip);
    const std::span part = places.subspan(i, count);
    const LineJoint joint = start;
    if (i + part.size() < places.size()) start = jointAfter(part, start, smoothed);
    addLines(kept, strip ? ItemKind::Strip : ItemKind::Lines, part, {&joint, strip});
  }
}

void Bands::wholeStrip(Kept& kept, std::span<const Vec3f> places) {
  if (!waits_ || places.size() > Item::longestStrip || beginPart(kept, places) < places.size())
    return lines(kept, places, true, startOf(places, kept->state.smoothed));
  addLines(kept, ItemKind::WholeStrip, places, {});
}

void Bands::addLines(Kept& kept, ItemKind kind, std::span<const Vec3f> places, std::span<const LineJoint> start) {
  const ClipRect& clip = kept->state.clip;
  float low = places[0].y, high = low;
  for (const Vec3f& p : places) low = std::min(low, p.y), high = std::max(high, p.y);
  // A line may cover the row beside its own.
  const int top = rowOf(low - 1, clip.top, clip.bottom), end = rowOf(high + 3, clip.top, clip.bottom);
  if (top >= end) return;
  std::byte* const to = add(kept, kind, int(places.size()), start.size_bytes() + places.size_bytes(), top, end,
                            lineWork * float(places.size() - 1));
  std::ranges::copy(std::as_bytes(places), std::ranges::copy(std::as_bytes(start), to).out);
}

void Bands::segment(Kept& kept, Corner from, Corner to, bool strip, const LinePattern& pattern, const ClipRect& area) {
  if (paintsNow()) return paintLine(*kept, kept->state, from, to, strip, pattern, area);
  beginPart(kept, from.z, to.z);
  const ClipRect& clip = kept->state.clip;
  const int top = rowOf(std::min(from.y, to.y) - 1, clip.top, clip.bottom);
  const int end = rowOf(std::max(from.y, to.y) + 3, clip.top, clip.bottom);
  if (top < end) {
    SegmentItem item{{}, pattern, area, strip};
    for (const auto& [end_, c] : {std::pair(item.ends[0], &from), {item.ends[1], &to}})
      std::copy_n(&c->x, 3, end_), std::copy_n(c->diffuse, 3, end_ + 3);
    std::memcpy(add(kept, ItemKind::Segment, 2, sizeof item, top, end, lineWork), &item, sizeof item);
  }
}

void Bands::point(Kept& kept, const Corner& c) {
  if (paintsNow()) return kept->point(kept->state, c, kept->disc);
  const ClipRect& clip = kept->state.clip;
  const float reach = float(kept->disc.size) / 2 + 1;
  const int top = rowOf(c.y - reach, clip.top, clip.bottom), end = rowOf(c.y + reach + 1, clip.top, clip.bottom);
  if (top >= end) return;
  PointItem item;
  std::copy_n(&c.x, 3, item.at), std::copy_n(c.diffuse, 3, item.rgb);
  const float work = lineWork + kept->pixelCost * 4 * reach * reach;
  std::memcpy(add(kept, ItemKind::Point, 1, sizeof item, top, end, work), &item, sizeof item);
}

void Bands::masks(Kept& kept, std::span<const Mask> masks) {
  if (paintsNow()) return kept->masks(kept->state, masks);
  const ClipRect& clip = kept->state.clip;
  late_.refersToMasks |= isLate_;
  for (; !masks.empty(); masks = masks.subspan(std::min(masks.size(), Item::mostMasks))) {
    const std::span part = masks.first(std::min(masks.size(), Item::mostMasks));
    int top = clip.bottom, end = clip.top;
    for (const Mask& m : part) top = std::min(top, m.top), end = std::max(end, m.top + m.height);
    top = std::max(top, clip.top), end = std::min(end, clip.bottom);
    if (top < end)
      std::memcpy(
          add(kept, ItemKind::Masks, int(part.size()), part.size_bytes(), top, end, maskWork * float(part.size())),
          part.data(), part.size_bytes());
  }
}

void Bands::glyph(Kept& kept, const GlyphItem& given, const std::shared_ptr<const GlyphShape::Loops>& loops) {
  const KelvorDrawState& state = kept->state;
  if (paintsNow()) return glyphs_.paint(state, given, [&](const Mask& m) { kept->masks(state, {&m, 1}); });
  const ClipRect& clip = kept->state.clip;
  const int top = std::max(given.row + given.box.top, clip.top),
            end = std::min(given.row + given.box.bottom, clip.bottom);
  if (top >= end) return;
  const int width = std::min(given.box.right - given.box.left, clip.right - clip.left);
  std::byte* const item = add(kept, ItemKind::Glyph, 0, sizeof given, top, end,
                              glyphWork + kept->pixelCost * float(end - top) * float(width));
  GlyphItem g = given;
  g.loops.points = {}, g.loops.ends = {}, g.middle.ends = {}, g.middle.shown = {}, g.middle.widths = {};
  const AtExit write([&] { std::memcpy(item, &g, sizeof g); });  // without memory for its loops it shows nothing
  DrawnItems& items = taking();
  const auto copy = [&]<class T>(std::span<const T> from, std::span<const T>& to) {
    to = {items.store.copy(from.data(), from.size()), from.size()};
  };
  copy(given.middle.ends, g.middle.ends), copy(given.middle.shown, g.middle.shown);
  copy(given.middle.widths, g.middle.widths);
  if (loops.use_count())
    items.keep(loops), g.loops = given.loops;
  else
    copy(given.loops.points, g.loops.points), copy(given.loops.ends, g.loops.ends);
}

void Bands::piece(Kept& kept, std::span<const PieceCorner> corners, const ClipRect& reach, const ClipRect& area) {
  waits_ = canWait();
  if (paintsNow()) {
    PiecePainter painter;
    painter.add(*kept, kept->state, corners, area);
    return painter.finish(*kept, kept->state);
  }
  const auto [far, near] = std::ranges::minmax(corners, {}, [](const PieceCorner& c) { return c.place.z; });
  beginPart(kept, far.place.z, near.place.z);
  const float pixels = float(reach.bottom - reach.top) * float(reach.right - reach.left);
  const float work = faceWork + kept->pixelCost * pixels / 2;
  std::byte* const to = add(kept, ItemKind::Piece, int(corners.size()), sizeof area + corners.size_bytes(), reach.top,
                            reach.bottom, work);
  std::memcpy(to, &area, sizeof area), std::memcpy(to + sizeof area, corners.data(), corners.size_bytes());
}

bool Bands::strip(Kept& kept, std::span<const Vec3f> places, bool closed) {
  if (!(waits_ = canWait()) || places.size() > UINT8_MAX || beginPart(kept, places) < places.size()) return false;
  float low = places[0].y, high = low;
  for (const Vec3f& p : places) low = std::min(low, p.y), high = std::max(high, p.y);
  const ClipRect& clip = kept->state.clip;
  const float reach = kept->state.lineWidth * 0.5f + 2;
  const int top = rowOf(low - reach, clip.top, clip.bottom), end = rowOf(high + reach + 1, clip.top, clip.bottom);
  if (top >= end) return true;
  // Each band works out all pieces: that is less work for the caller, but not of strips that cross many. One core has
  // all the work, and paints them at once.
  const int crossed = rows_->band[size_t(end - 1)] - rows_->band[size_t(top)];
  if (crossed > (several_ ? 8 : 2)) {
    if (several_) return false;
    if (!isLate_) {
      paintOthers(), writeDepths();
      PiecePainter painter;
      painter.addStrip(*kept, kept->state, places, closed);
      return painter.finish(*kept, kept->state), true;
    }
  }
  const float work = float(places.size()) * (4 * faceWork + kept->pixelCost * reach * reach);
  std::memcpy(
      add(kept, closed ? ItemKind::Outline : ItemKind::Course, int(places.size()), places.size_bytes(), top, end, work),
      places.data(), places.size_bytes());
  return true;
}

void Bands::shape(Kept& kept, Road road, const Shape& shape, int n, bool textured, bool coloured) {
  if (paintsNow()) return kept->fill(kept->state, road, shape);
  ItemWriter<ToBatch> out{{*this, kept}, kept->state, nullptr, false, textured, coloured, shape};
  out.shaped(road, n);
}

// Paints faces as they come, small ones together.
struct Bands::ToPixels {
  const Draw& draw;
  const LittleRoutines* const little = draw.little;
  const bool patches = draw.patch;
  Shape shape{};
  int waiting = 0;
  LittleFace faces[LittleVertices::most];

  explicit ToPixels(const Draw& d) : draw(d) {}
  ToPixels(const ToPixels&) = delete;
  ~ToPixels() { paintLittle(); }
  void flat(Road road, int n) {
    paintLittle();
    paintFace(draw, draw.state, road, shape, n);
  }
  void shaped(Road road, int) {
    paintLittle();
    draw.fill(draw.state, road, shape);
  }
  void patch(const Patch& patch, std::span<const Vec2f> corners) {
    paintLittle();
    draw.patch(draw.state, patch, corners);
  }
  LittleFace& addLittle(int, int) {
    if (waiting == LittleVertices::most) paintLittle();
    return faces[waiting++];
  }
  void paintLittle() {
    const LittleFace* all[LittleVertices::most];
    for (int i = 0; i < waiting; ++i) all[i] = faces + i;
    if (waiting) little->paint(draw.state, all, std::exchange(waiting, 0));
  }
};

void Bands::faces(Kept& kept, FaceSource& source, uint32_t load, const FaceList& faces) {
  if (!several_ && areWorthKeeping(source, faces)) waits_ = canWait();
  if (waits_ && !isLate_ && several_) {
    if (faces.count >= worthPreparing ? addPrepared(kept, source, load, faces) : addSmall(kept, source, faces)) return;
  }
  source.lit = &lit_;
  if (source.lighting) lit_.begin(source.count);
  if (paintsNow()) return source.faces(kept->state, faces, ToPixels(*kept));
  source.faces(
      kept->state, faces,
      ItemWriter<ToBatch>{
          {*this, kept}, kept->state, kept->little, kept->patch != nullptr, source.textured, source.vertexColours});
}

bool Bands::leave(Kept& kept, FaceWork& work, FaceSource seen) {
  if (current_->isFull()) handOver();
  work.draw = number(kept);
  Batch& b = *current_;
  try {
    work.lighting = b.keep(*std::exchange(seen.lighting, nullptr));
    b.add(work, seen);
  } catch (const std::bad_alloc&) { return false; }
  b.work += float(work.mostFaces()) * preparedWork;
  wait();
  return true;
}

// Leaves a few lit faces to other threads, unless to copy their vertices is as much work. False without memory for it.
bool Bands::addSmall(Kept& kept, FaceSource source, const FaceList& faces) {
  if (!source.lighting || source.count > faces.count * size_t(faces.corners)) return false;
  FaceWork work;
  work.faces = faces;
  const auto take = [](auto& to, auto& from) { to = std::exchange(from, {}); };
  take(work.count, source.count), take(work.positions, source.positions), take(work.normals, source.normals);
  take(work.normal, source.constantNormal), take(work.projected, source.projected);
  take(work.clipCodes, source.clipCodes), take(work.colours, source.colours), take(work.texCoords, source.texCoords);
  take(work.projectiveTexCoords, source.projectiveTexCoords);
  return leave(kept, work, source);
}

// Copies what the draw needs, so that any thread can make its faces. False without memory for it.
bool Bands::addPrepared(Kept& kept, const FaceSource& source, uint32_t load, const FaceList& faces) {
  if (current_->isFull()) handOver();
  const uint16_t draw = number(kept);
  Batch& b = *current_;
  const auto corners = size_t(faces.corners);
  // Near the eye a quad becomes two shapes of up to four corners.
  const ShapeItem largest{0, 3, false, source.textured, source.vertexColours};
  const size_t items = faces.count * (corners - 2), bytes = items * (sizeof(Item) + sizeOf(largest, 4));
  if (bytes > UINT32_MAX) return false;
  try {
    if (b.copiedLoad != load) {
      b.copiedLoad = 0, b.copied = {};
      b.copied.projected = b.store.copy(source.projected, source.count);
      b.copied.clipCodes = b.store.copy(source.clipCodes, source.count);
    }
    b.copiedLoad = load;
    const auto once = [&](auto FaceSource::*member, bool needed) {
      if (needed && !(b.copied.*member)) b.copied.*member = b.store.copy(source.*member, source.count);
    };
    once(&FaceSource::positions, source.lighting);
    once(&FaceSource::normals, source.lighting || (source.halvesFlat && corners == 4));
    once(&FaceSource::colours, source.vertexColours);
    once(&FaceSource::texCoords, source.textured), once(&FaceSource::projectiveTexCoords, source.textured);
    Batch::Prepared p{source, faces, draw, {}};
    p.faces.narrow = b.store.copy(faces.narrow, faces.count * corners);
    p.faces.wide = b.store.copy(faces.wide, faces.count * corners);
    p.source.projected = b.copied.projected, p.source.clipCodes = b.copied.clipCodes;
    p.source.positions = b.copied.positions, p.source.normals = source.normals ? b.copied.normals : nullptr;
    p.source.colours = source.colours ? b.copied.colours : nullptr;
    p.source.texCoords = b.copied.texCoords, p.source.projectiveTexCoords = b.copied.projectiveTexCoords;
    if (source.lighting) p.source.lighting = b.keep(*source.lighting);
    std::byte* const memory = b.store.take(ItemList::sizeFor(bytes, items));
    if (!memory) return false;
    p.out.useMemory(memory, bytes, items);
    b.closeRun();
    b.prepared.push_back(p), b.runs.push_back({&b.prepared.back(), 0, 0});
  } catch (const std::bad_alloc&) { return false; }
  b.work += float(faces.count) * preparedWork;
  wait();
  return true;
}

}  // namespace kelvor
