#include "kelvor/bands.h"

#include <emmintrin.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstring>
#include <deque>
#include <new>
#include <utility>
#include <vector>

#include "kelvor/crew.h"
#include "platform/os.h"

namespace kelvor {
namespace {

constexpr size_t itemBytes = 1 << 20, mostItems = 1 << 16, mostDraws = 4096;  // of a batch
constexpr size_t extraBytes = 512 << 10;                                      // patterns, discs and textures
constexpr size_t preparedBytes = 24 << 20;
constexpr size_t worthPreparing = 128;         // faces of a draw
constexpr size_t fewItems = 16, fewFaces = 4;  // of a batch, and of a draw in it, that waits on one core
constexpr float largeWork = 5000;              // ns: a clearing for which others wait there
constexpr size_t placeBytes = 3 * sizeof(float);
constexpr float faceWork = 60, preparedWork = 150, lineWork = 60, maskWork = 50, glyphWork = 300;  // ns
constexpr int bandBytes = 512 << 10, leastRows = 8, mostBands = 255;

// Memory of a batch that stays for the next one.
class Store {
 public:
  // Null when there is none left.
  std::byte* take(size_t size) {
    size = (size + 63) & ~size_t(63);
    total_ += size;
    for (; at_ < blocks_.size(); ++at_, used_ = 0)
      if (size <= blocks_[at_].size - used_) return blocks_[at_].memory.get() + std::exchange(used_, used_ + size);
    const size_t room = std::max(size, size_t(4) << 20);
    std::unique_ptr<std::byte[]> memory(new (std::nothrow) std::byte[room]);
    if (!memory) return nullptr;
    blocks_.push_back({std::move(memory), room});
    used_ = size;
    return blocks_.back().memory.get();
  }
  template <class T>
  const T* copy(const T* from, size_t count) {
    if (!from) return nullptr;
    std::byte* to = take(count * sizeof(T));
    if (!to) throw std::bad_alloc();
    std::memcpy(to, from, count * sizeof(T));
    return reinterpret_cast<const T*>(to);
  }
  size_t total() const { return total_; }
  void reset() { at_ = used_ = total_ = 0; }

 private:
  struct Block {
    std::unique_ptr<std::byte[]> memory;
    size_t size;
  };
  std::vector<Block> blocks_;
  size_t at_ = 0, used_ = 0, total_ = 0;
};

// Items, and the bands in which each of them lies. One thread writes it.
struct ItemList {
  std::byte* data = nullptr;
  size_t room = 0, used = 0, most = 0, count = 0;
  uint32_t* place = nullptr;
  uint8_t *first = nullptr, *last = nullptr;

  static size_t sizeFor(size_t bytes, size_t items) { return bytes + (items + 16) * (sizeof(uint32_t) + 2) + 64; }
  void useMemory(std::byte* memory, size_t bytes, size_t items) {
    place = reinterpret_cast<uint32_t*>(memory);
    first = reinterpret_cast<uint8_t*>(place + items + 16), last = first + items + 16;
    data = memory + ((size_t(last + items + 16 - first) + (items + 16) * sizeof(uint32_t) + 15) & ~size_t(15));
    room = bytes, most = items, used = count = 0;
  }
  bool hasRoom(size_t size) const { return count < most && used + sizeof(Item) + size <= room; }
  Item& operator[](size_t i) const { return *reinterpret_cast<Item*>(data + place[i]); }
  // Room for the data of the next item.
  std::byte* add(const Item& head, size_t size, int from, int to) {
    place[count] = uint32_t(used), first[count] = uint8_t(from), last[count] = uint8_t(to), ++count;
    std::memcpy(data + used, &head, sizeof head);
    std::byte* const at = data + used + sizeof head;
    used += sizeof head + ((size + 3) & ~size_t(3));
    return at;
  }
};

int rowOf(float y, int low, int high) { return !(y > float(low)) ? low : y >= float(high) ? high : int(y); }

}  // namespace

// Which band a row belongs to.
struct Bands::Rows {
  int top = 0, end = 0, count = 0, rows = 1;
  std::vector<uint8_t> band;

  explicit Rows(const RasterTarget& t) : top(t.top), end(t.bottom()), band(size_t(std::max(end, 0))) {
    const int height = t.height;
    if (height <= 0) return;
    const int64_t row = int64_t(t.width) * (t.colour ? 21 : 9);
    const int most = std::max(height / 32, leastRows);
    rows = std::max({int(std::clamp<int64_t>(bandBytes / row, leastRows, most)), (height + mostBands - 1) / mostBands});
    count = (height + rows - 1) / rows;
    for (int y = top; y < end; ++y) band[size_t(y)] = uint8_t((y - top) / rows);
  }
};

struct Bands::Batch final : Crew::Job {
  // A draw whose faces any thread makes of its vertices.
  struct Prepared {
    FaceSource source;
    FaceList faces;
    uint16_t draw;
    ItemList out;
  };
  // Items that follow each other: of a prepared draw, or so many of the list.
  struct Run {
    const Prepared* prepared;
    size_t from, end;
  };

  std::unique_ptr<std::byte[]> memory{new std::byte[ItemList::sizeFor(itemBytes, mostItems) + extraBytes]};
  ItemList items;
  std::byte* const extras = memory.get() + ItemList::sizeFor(itemBytes, mostItems);
  size_t extrasUsed = 0;
  std::vector<Draw> draws;
  std::vector<Prepared> prepared;
  std::vector<Run> runs;
  std::deque<Lighting> lights;  // places stay
  size_t lightsUsed = 0;
  Store store;
  FaceSource copied;  // the last vertices that were copied
  uint32_t copiedLoad = 0;
  const Rows* rows = nullptr;
  float work = 0;
  std::atomic<int> unprepared = 0;

  Batch() {
    draws.reserve(mostDraws), prepared.reserve(1024), runs.reserve(2049);
    reset();
  }
  void reset() {
    items.useMemory(memory.get(), itemBytes, mostItems);
    extrasUsed = lightsUsed = 0, copiedLoad = 0, work = 0;
    draws.clear(), prepared.clear(), runs.clear(), store.reset();
  }
  bool empty() const { return !items.count && prepared.empty(); }
  bool isFull() const { return prepared.size() == prepared.capacity() || store.total() > preparedBytes; }
  // The items since the last run become one.
  void closeRun() {
    size_t from = 0;
    for (size_t i = runs.size(); i-- > 0 && !from;)
      if (!runs[i].prepared) from = runs[i].end;
    if (from < items.count) runs.push_back({nullptr, from, items.count});
  }
  // A copy of what a draw points to.
  template <class T>
  const T* extra(const T* from, size_t n) {
    std::byte* const to = extras + extrasUsed;
    std::memcpy(static_cast<void*>(to), from, n * sizeof(T));
    extrasUsed += (n * sizeof(T) + 15) & ~size_t(15);
    return reinterpret_cast<const T*>(to);
  }

  void close(const Rows& r) {
    closeRun();
    rows = &r;
    unprepared = int(prepared.size());
    count = int(prepared.size()) + r.count;
  }
  void run(int task) override {
    const int before = int(prepared.size());
    if (task < before) {
      prepare(prepared[size_t(task)]);
      if (--unprepared == 0) unprepared.notify_all();
      return;
    }
    for (int left; (left = unprepared) > 0;) unprepared.wait(left);
    paint(task - before);
  }
  void prepare(Prepared& p);
  void paint(int band);
  // In the calling thread. Large items go band by band, so that their pixels stay in the cache.
  void paintAll(bool large);
};

// Writes faces as items.
template <class Out>
struct Bands::Writer {
  Out out;
  const ClipRect& clip;
  const LittleRoutines* little;
  bool patches, textured, coloured;
  Shape shape{};

  void flat(Road road, int n) {
    const auto [top, end] = std::minmax_element(shape.corner.begin(), shape.corner.begin() + n,
                                                [](const Corner& a, const Corner& b) { return a.y < b.y; });
    const int first = snap(top->y, clip.top, clip.bottom), last = snap(end->y, clip.top, clip.bottom);
    if (first >= last) return;
    std::byte* to = out.add(road == Road::Screen ? ItemKind::Flat : ItemKind::FlatDeep, n, size_t(n) * placeBytes,
                            first, last, shape);
    for (int i = 0; i < n; ++i, to += placeBytes) std::memcpy(to, &shape.corner[size_t(i)], placeBytes);
  }
  LittleFace& addLittle(int top, int end) {
    return *reinterpret_cast<LittleFace*>(out.add(ItemKind::Little, 3, LittleFace::size(coloured), top, end, shape));
  }
  void patch(const Patch& patch, std::span<const Vec2f> corners) {
    std::byte* const to = out.add(ItemKind::Patch, int(corners.size()), sizeof patch + corners.size_bytes(),
                                  patch.area.top, patch.area.bottom, shape);
    std::memcpy(to, &patch, sizeof patch), std::memcpy(to + sizeof patch, corners.data(), corners.size_bytes());
  }
  void shaped(Road road, int n) {
    const ShapeItem head{uint8_t(road), uint8_t(shape.bands), shape.clockwise, shape.outside, textured, coloured};
    const int top = shape.band[0].top, end = shape.band[size_t(shape.bands) - 1].end;
    write(out.add(ItemKind::Shape, n, sizeOf(head, n), top, end, shape), head, shape, n);
  }
};
// To the list of a prepared draw, which has room for them.
struct Bands::ToList {
  ItemList& list;
  const Rows& rows;
  uint16_t draw;
  std::byte* add(ItemKind kind, int count, size_t size, int top, int end, const Shape&) {
    return list.add({draw, kind, uint8_t(count)}, size, rows.band[size_t(top)], rows.band[size_t(end - 1)]);
  }
};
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

void Bands::Batch::prepare(Prepared& p) {
  LitVertices lit;
  FaceSource source = p.source;
  source.lit = &lit;
  if (source.lighting) lit.begin(source.count);
  const Draw& draw = draws[p.draw];
  Writer<ToList> out{{p.out, *rows, p.draw}, draw.state.clip,     draw.little, false,
                     source.textured,        source.vertexColours};
  source.faces(draw.state, p.faces, out);
}

void Bands::Batch::paint(int band) {
  const int top = rows->top + band * rows->rows;
  ItemPainter painter(top, std::min(top + rows->rows, rows->end));
  const __m128i here = _mm_set1_epi8(char(band));
  const auto load = [](const uint8_t* from) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from)); };
  for (const Run& run : runs) {
    const ItemList& list = run.prepared ? run.prepared->out : items;
    const size_t end = run.prepared ? list.count : run.end;
    for (size_t i = run.prepared ? 0 : run.from; i < end; i += 16) {
      const __m128i begun = _mm_cmpeq_epi8(_mm_min_epu8(load(list.first + i), here), load(list.first + i));
      const __m128i open = _mm_cmpeq_epi8(_mm_max_epu8(load(list.last + i), here), load(list.last + i));
      auto found = uint32_t(_mm_movemask_epi8(_mm_and_si128(begun, open)));
      if (end - i < 16) found &= (1u << (end - i)) - 1;
      for (; found; found &= found - 1) {
        const Item& item = list[i + size_t(std::countr_zero(found))];
        painter.paint(draws[item.draw], item);
      }
    }
  }
}

void Bands::Batch::paintAll(bool large) {
  if (large && prepared.empty() && items.count <= fewItems) {
    for (int band = 0; band < rows->count; ++band) paint(band);
    return;
  }
  for (Prepared& p : prepared) prepare(p);
  ItemPainter painter(rows->top, rows->end);
  for (const Run& run : runs) {
    const ItemList& list = run.prepared ? run.prepared->out : items;
    for (size_t i = run.prepared ? 0 : run.from, end = run.prepared ? list.count : run.end; i < end; ++i)
      painter.paint(draws[list[i].draw], list[i]);
  }
}

Bands::Bands() : several_(usableCores() > 1) {}
Bands::~Bands() { settle(); }

void Bands::setTarget(const RasterTarget& target) {
  settle();
  if (!rows_ || target.width != target_.width || target.height != target_.height || target.top != target_.top ||
      !target.colour != !target_.colour)
    rows_ = std::make_unique<Rows>(target);
  target_ = target;
}

bool Bands::hasMemory() {
  if (current_) return true;
  try {
    auto first = std::make_unique<Batch>(), second = std::make_unique<Batch>();
    current_ = std::move(first), other_ = std::move(second);
  } catch (const std::bad_alloc&) { return false; }
  return true;
}

// What waits on one core.
void Bands::paintFew() {
  if (!several_ && current_ && !current_->empty()) settle();
}

void Bands::paintAtOnce() {
  settle();
  waits_ = false;
}

// The other threads begin with what waits, and the caller with the next batch.
void Bands::handOver() {
  Crew& crew = Crew::ofProcess();
  ++serial_;
  if (!crew.present()) {
    current_->close(*rows_);
    current_->paintAll(false);
    return current_->reset();
  }
  crew.finish();
  other_->reset();
  current_->close(*rows_);
  crew.start(*current_);
  std::swap(current_, other_);
  inFlight_ = true;
}

void Bands::settle() {
  finishPieces();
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
  current_->reset(), ++serial_;
}

// Where the batch keeps the draw.
uint16_t Bands::number(Kept& kept) {
  if (kept.batch_ == serial_) return kept.number_;
  const Draw& d = kept.draw_;
  const size_t discs = d.disc.weights ? size_t(d.disc.size) * size_t(d.disc.size) : 0;
  const size_t needed = (discs + patternSteps) * sizeof(float) + sizeof(SampledTexture) + 64;  // and what is rounded up
  if (current_->draws.size() == mostDraws || current_->extrasUsed + needed > extraBytes) handOver();
  Batch& b = *current_;
  b.draws.push_back(d);
  Draw& copy = b.draws.back();
  if (discs) copy.disc.weights = const_cast<float*>(b.extra(d.disc.weights, discs));
  if (d.state.pattern) copy.state.patternSteps = b.extra(d.state.patternSteps, patternSteps);
  if (d.state.texture) copy.state.texture = b.extra(d.state.texture, 1);
  kept.batch_ = serial_, kept.number_ = uint16_t(b.draws.size() - 1);
  return kept.number_;
}

std::byte* Bands::add(Kept& kept, ItemKind kind, int count, size_t size, int top, int end, float work) {
  if (!current_->items.hasRoom(size + 4) || current_->isFull()) handOver();
  const uint16_t n = number(kept);
  current_->work += work;
  wait();
  return current_->items.add({n, kind, uint8_t(count)}, size, rows_->band[size_t(top)], rows_->band[size_t(end - 1)]);
}

void Bands::clear(const Clearing& c) {
  const int top = std::max(c.area.top, target_.top), end = std::min(c.area.bottom, target_.bottom());
  if (top >= end || !target_.depth) return;
  const float work = float(end - top) * float(c.area.right - c.area.left) / 10;
  waits_ = (several_ || work >= largeWork) && canWait();
  if (!several_) finishPieces(), ++serial_;  // pieces that come later do not join them
  if (paintsNow()) return kelvor::clear(target_, c, target_.top, target_.bottom());
  Draw draw;
  draw.state.target = target_;
  clearing_.set(draw);
  std::memcpy(add(clearing_, ItemKind::Clearing, 0, sizeof c, top, end, work), &c, sizeof c);
}

void Bands::lines(Kept& kept, std::span<const Vec3f> places, bool strip) {
  if (receiver_) {
    const auto corner = [](const Vec3f& p) { return Corner{p.x, p.y, p.z, {}, {}, {}}; };
    for (size_t i = 1; i < places.size(); ++i) segment(kept, corner(places[i - 1]), corner(places[i]), strip, {});
    return;
  }
  if (paintsNow()) return paintLines(*kept, kept->state, places, strip);
  const ClipRect& clip = kept->state.clip;
  for (size_t i = 0; i + 1 < places.size(); i += Item::longestStrip - 1) {
    const std::span part = places.subspan(i, std::min(places.size() - i, Item::longestStrip));
    float low = part[0].y, high = low;
    for (const Vec3f& p : part) low = std::min(low, p.y), high = std::max(high, p.y);
    // A line may cover the row beside its own.
    const int top = rowOf(low - 1, clip.top, clip.bottom), end = rowOf(high + 3, clip.top, clip.bottom);
    if (top >= end) continue;
    const float work = lineWork * float(part.size() - 1);
    std::memcpy(
        add(kept, strip ? ItemKind::Strip : ItemKind::Lines, int(part.size()), part.size_bytes(), top, end, work),
        part.data(), part.size_bytes());
  }
}

void Bands::segment(Kept& kept, Corner from, Corner to, bool strip, const LinePattern& pattern) {
  if (receiver_) {
    LinePattern goesOn = pattern;
    const Steps steps = plan(from, to, kept->state, strip, goesOn);
    if (steps.begin < steps.end) receiver_->thin(kept->state, steps, from, to);
    return;
  }
  if (paintsNow()) return paintLine(*kept, kept->state, from, to, strip, pattern);
  const ClipRect& clip = kept->state.clip;
  const int top = rowOf(std::min(from.y, to.y) - 1, clip.top, clip.bottom);
  const int end = rowOf(std::max(from.y, to.y) + 3, clip.top, clip.bottom);
  if (top < end) {
    SegmentItem item{{}, pattern, strip};
    for (const auto& [end_, c] : {std::pair(item.ends[0], &from), {item.ends[1], &to}})
      std::copy_n(&c->x, 3, end_), std::copy_n(c->diffuse, 3, end_ + 3);
    std::memcpy(add(kept, ItemKind::Segment, 2, sizeof item, top, end, lineWork), &item, sizeof item);
  }
}

bool Bands::hand(Kept& kept, const WidePieces::Pieces& pieces, const Vec3f& a, const Vec3f& b, const Vec3f& next,
                 const float* from, const float* to) {
  if (!receiver_) return false;
  const KelvorDrawState& s = kept->state;
  if (s.clip.left >= s.clip.right) return true;
  receiver_->piece(s, {pieces.quad, {a, b}, from, to, false});
  if (!pieces.joins) return true;
  // Two triangles of the joint are a quad. It belongs to the places a pixel before and behind it.
  const auto beside = [&b](const Vec3f& end) {
    const Vec3f way = end - b;
    return b + way * (1 / std::max({std::abs(way.x), std::abs(way.y), 1.0f}));
  };
  for (const size_t i : {0, 2}) {
    const auto &one = pieces.joint[i], &two = pieces.joint[i + 1];
    const PieceCorner corners[] = {one[1], two[2], one[2], one[0]};  // both have the first and the third
    receiver_->piece(s, {corners, {beside(a), beside(next)}, to, to, true});
  }
  return true;
}

void Bands::point(Kept& kept, const Corner& c) {
  if (receiver_) return receiver_->point(kept->state, c, kept->disc);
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

void Bands::mask(Kept& kept, const Mask& m) {
  if (receiver_) return receiver_->mask(kept->state, m);
  if (paintsNow()) return kept->mask(kept->state, m);
  const ClipRect& clip = kept->state.clip;
  const int top = std::max(m.top, clip.top), end = std::min(m.top + m.height, clip.bottom);
  if (top < end) std::memcpy(add(kept, ItemKind::Mask, 0, sizeof m, top, end, maskWork), &m, sizeof m);
}

void Bands::glyph(Kept& kept, const GlyphItem& given, bool copies) {
  const KelvorDrawState& state = kept->state;
  if (receiver_) return glyphs_.paint(state, given, [&](const Mask& m) { receiver_->mask(state, m); });
  if (paintsNow()) return glyphs_.paint(state, given, [&](const Mask& m) { kept->mask(state, m); });
  const ClipRect& clip = kept->state.clip;
  const int top = std::max(given.row + given.box.top, clip.top),
            end = std::min(given.row + given.box.bottom, clip.bottom);
  if (top >= end) return;
  const int width = std::min(given.box.right - given.box.left, clip.right - clip.left);
  std::byte* const to = add(kept, ItemKind::Glyph, 0, sizeof given, top, end,
                            glyphWork + kept->pixelCost * float(end - top) * float(width));
  GlyphItem g = given;
  if (copies) {
    Store& store = current_->store;
    g.loops.points = {store.copy(g.loops.points.data(), g.loops.points.size()), g.loops.points.size()};
    g.loops.ends = {store.copy(g.loops.ends.data(), g.loops.ends.size()), g.loops.ends.size()};
  }
  std::memcpy(to, &g, sizeof g);
}

// Keeps the draw, for it may change before its pieces are painted.
const Draw& Bands::startPieces(Kept& kept) {
  wait();
  if (kept.pieces_ == serial_) return pieceDraw_;
  finishPieces(), paintFew();
  pieceDraw_ = kept.draw_, kept.pieces_ = ++serial_;
  if (pieceDraw_.state.pattern)
    pieceDraw_.state.patternSteps = std::copy_n(kept->state.patternSteps, patternSteps, pieceSteps_) - patternSteps;
  return pieceDraw_;
}

void Bands::piece(Kept& kept, std::span<const PieceCorner> corners, const ClipRect& area) {
  if (!waits_) {
    const Draw& draw = startPieces(kept);
    return pieces_.add(draw, draw.state, corners);
  }
  const float pixels = float(area.bottom - area.top) * float(area.right - area.left);
  const float work = faceWork + kept->pixelCost * pixels / 2;
  std::memcpy(add(kept, ItemKind::Piece, int(corners.size()), corners.size_bytes(), area.top, area.bottom, work),
              corners.data(), corners.size_bytes());
}

bool Bands::strip(Kept& kept, std::span<const Vec3f> places, bool closed) {
  if (receiver_) return false;
  if (!waits_) {
    const Draw& draw = startPieces(kept);
    return pieces_.addStrip(draw, draw.state, places, closed), true;
  }
  if (places.size() > UINT8_MAX) return false;
  float low = places[0].y, high = low;
  for (const Vec3f& p : places) low = std::min(low, p.y), high = std::max(high, p.y);
  const ClipRect& clip = kept->state.clip;
  const float reach = kept->state.lineWidth * 0.5f + 2;
  const int top = rowOf(low - reach, clip.top, clip.bottom), end = rowOf(high + reach + 1, clip.top, clip.bottom);
  if (top >= end) return true;
  // Each band works out all pieces: that is less work for the caller, but not of strips that cross many.
  if (rows_->band[size_t(end - 1)] - rows_->band[size_t(top)] > 8) return false;
  const float work = float(places.size()) * (4 * faceWork + kept->pixelCost * reach * reach);
  std::memcpy(
      add(kept, closed ? ItemKind::Outline : ItemKind::Course, int(places.size()), places.size_bytes(), top, end, work),
      places.data(), places.size_bytes());
  return true;
}

void Bands::shape(Kept& kept, Road road, const Shape& shape, int n, bool textured, bool coloured) {
  if (paintsNow()) return kept->fill(kept->state, road, shape);
  Writer<ToBatch> out{{*this, kept}, kept->state.clip, nullptr, false, textured, coloured, shape};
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

void Bands::faces(Kept& kept, const FaceSource& given, uint32_t load, const FaceList& faces) {
  if (!several_ && faces.count <= fewFaces && current_ && !current_->empty() && current_->items.count < fewItems)
    waits_ = canWait();
  if (waits_ && faces.count >= worthPreparing && addPrepared(kept, given, load, faces)) return;
  FaceSource source = given;
  source.lit = &lit_;
  if (source.lighting) lit_.begin(source.count);
  if (paintsNow()) return source.faces(kept->state, faces, ToPixels(*kept));
  source.faces(kept->state, faces,
               Writer<ToBatch>{{*this, kept},
                               kept->state.clip,
                               kept->little,
                               kept->patch != nullptr,
                               source.textured,
                               source.vertexColours});
}

// Copies what the draw needs, so that any thread can make its faces. False without memory for it.
bool Bands::addPrepared(Kept& kept, const FaceSource& source, uint32_t load, const FaceList& faces) {
  if (current_->isFull()) handOver();
  const uint16_t draw = number(kept);
  Batch& b = *current_;
  const auto corners = size_t(faces.corners);
  // Near the eye a quad becomes two shapes of up to four corners.
  const ShapeItem largest{0, 3, false, false, source.textured, source.vertexColours};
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
    once(&FaceSource::positions, source.lighting), once(&FaceSource::normals, source.lighting);
    once(&FaceSource::colours, source.vertexColours);
    once(&FaceSource::texCoords, source.textured), once(&FaceSource::projectiveTexCoords, source.textured);
    if (source.lighting && (!b.lightsUsed || b.lights[b.lightsUsed - 1].version() != source.lighting->version())) {
      if (b.lightsUsed == b.lights.size()) b.lights.emplace_back();
      b.lights[b.lightsUsed] = *source.lighting, ++b.lightsUsed;
    }
    Batch::Prepared p{source, faces, draw, {}};
    p.faces.narrow = b.store.copy(faces.narrow, faces.count * corners);
    p.faces.wide = b.store.copy(faces.wide, faces.count * corners);
    p.source.projected = b.copied.projected, p.source.clipCodes = b.copied.clipCodes;
    p.source.positions = b.copied.positions, p.source.normals = source.normals ? b.copied.normals : nullptr;
    p.source.colours = source.colours ? b.copied.colours : nullptr;
    p.source.texCoords = b.copied.texCoords, p.source.projectiveTexCoords = b.copied.projectiveTexCoords;
    if (source.lighting) p.source.lighting = &b.lights[b.lightsUsed - 1];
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
