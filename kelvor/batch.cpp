#include "kelvor/batch.h"

#include <bit>

#include "base/sse.h"
#include "kelvor/item_writer.h"

namespace kelvor {
namespace {

constexpr int bandBytes = 512 << 10, leastRows = 8, mostBands = 255;

// To the list of a prepared draw, which has room for them.
struct ToList {
  ItemList& list;
  const BandRows& rows;
  uint16_t draw;
  std::byte* add(ItemKind kind, int count, size_t size, int top, int end, const Shape&) {
    return list.add({draw, kind, uint8_t(count)}, size, rows.band[size_t(top)], rows.band[size_t(end - 1)]);
  }
};

// Paints with what a thread has for it.
class Painting {
 public:
  Painting(Workplace& place, int top, int end) : painter_(place.painter) { painter_.emplace(top, end, place.later); }
  Painting(const Painting&) = delete;
  ~Painting() { painter_.reset(); }
  ItemPainter* operator->() { return &*painter_; }

 private:
  std::optional<ItemPainter>& painter_;
};

}  // namespace

BandRows::BandRows(const RasterTarget& t) : top(t.top), end(t.bottom()), band(size_t(std::max(end, 0))) {
  const int height = t.height;
  if (height <= 0) return;
  const int64_t row = int64_t(t.width) * (t.colour ? 21 : 9);
  const int most = std::max(height / 32, leastRows);
  rows = std::max({int(std::clamp<int64_t>(bandBytes / row, leastRows, most)), (height + mostBands - 1) / mostBands});
  count = (height + rows - 1) / rows;
  for (int y = top; y < end; ++y) band[size_t(y)] = uint8_t((y - top) / rows);
}

const Lighting* Batch::keep(const Lighting& lighting) {
  constexpr size_t few = 16;
  for (size_t i = lightsUsed; i > 0 && i + few > lightsUsed; --i)
    if (lighting.isLike(lights[i - 1])) return &lights[i - 1];
  if (lightsUsed == lights.size()) lights.emplace_back();
  Lighting& kept = lights[lightsUsed];
  kept = lighting;  // without memory it stays unused, for a part of it may be old
  return ++lightsUsed, &kept;
}

// A lit face on the screen, of up to four corners.
static size_t faceBytes(bool textured) { return sizeof(Item) + sizeOf(ShapeItem{0, 3, false, textured, true}, 4); }

void Batch::add(FaceWork& w, const FaceSource& seen) {
  if (const size_t vertices = w.mostVertices(), faces = w.mostFaces(); !places[0].faces.hasRoom(vertices, faces)) {
    Crew::ofProcess().finish();  // the batch before this one is at work there
    for (int i = Crew::most; i-- > 0;) places[i].faces.makeRoom(vertices, faces);  // the first one last: it was asked
  }
  const auto copy = [this](auto*& array, size_t n) { array = store.copy(array, n); };
  if (!w.areStored) {
    copy(w.positions, w.count), copy(w.normals, w.count);
    copy(w.faces.narrow, w.faces.count * size_t(w.faces.corners));
  }
  if (w.projected) {
    copy(w.projected, w.count), copy(w.clipCodes, w.count), copy(w.colours, w.count);
    copy(w.texCoords, w.count), copy(w.projectiveTexCoords, w.count);
    copy(w.faces.wide, w.faces.count * size_t(w.faces.corners));
  }
  if (w.cone) {
    ConeSet cone = *w.cone;
    copy(cone.normals, 1);
    w.cone = store.copy(&cone, 1);
  }
  if (w.rings) {
    RingStack stack = *w.rings;
    const size_t n = stack.rings.size();
    stack.rings = {store.copy(stack.rings.data(), n), n};
    copy(stack.normals, n);
    w.rings = store.copy(&stack, 1);
  }
  if (!viewsUsed || !(views[viewsUsed - 1] == seen)) {
    if (viewsUsed == views.size()) views.emplace_back();
    views[viewsUsed++] = seen;
  }
  w.seen = &views[viewsUsed - 1];
  const bool goesOn = !runs.empty() && runs.back().prepared == &prepared.back() && prepared.back().works &&
                      prepared.back().mostFaces < worthATask && itemsInRuns == items.count;
  if (!goesOn) {
    closeRun();
    prepared.push_back({}), runs.push_back({&prepared.back(), 0, 0});
    prepared.back().firstWork = works.size();
  }
  works.push_back(w);
  takeToWrite(works.data() + works.size() + 4, sizeof w);  // as for items
  Prepared& p = prepared.back();
  const size_t bytes = w.mostFaces() * faceBytes(seen.textured);
  ++p.works, p.mostFaces += w.mostFaces(), p.mostBytes += bytes;
  promised += bytes;
}

void Batch::makeRoom() {
  for (Prepared& p : prepared) {
    if (!p.mostBytes) continue;
    if (std::byte* const room = store.take(ItemList::sizeFor(p.mostBytes, p.mostFaces)))
      p.out.useMemory(room, p.mostBytes, p.mostFaces);
    else
      p.works = 0;  // they are not painted
  }
}

void Batch::prepareSmall(Prepared& p) {
  for (size_t i = 0; i < p.works; ++i) {
    const FaceWork& w = works[p.firstWork + i];
    const Draw& draw = draws[w.draw];
    places[Crew::thread()].faces.make(
        w, draw.state,
        ItemWriter<ToList>{
            {p.out, *rows, w.draw}, draw.state, draw.little, false, w.seen->textured, w.seen->vertexColours});
  }
}

void Batch::prepare(Prepared& p) {
  if (p.works) return prepareSmall(p);
  if (p.mostFaces) return;  // there was no memory for them
  const Draw& draw = draws[p.draw];
  places[Crew::thread()].faces.make(
      p.source, p.faces, draw.state,
      ItemWriter<ToList>{
          {p.out, *rows, p.draw}, draw.state, draw.little, false, p.source.textured, p.source.vertexColours});
}

Batch::Part Batch::partOf(const Run& run) const {
  if (run.prepared) return {run.prepared->out, draws, 0, run.prepared->out.count};
  const DrawnItems& owner = run.guest ? *run.guest : *this;
  return {owner.items, owner.draws, run.from, run.end};
}

void Batch::paint(int band) {
  const int top = rows->top + band * rows->rows;
  Painting painter(places[Crew::thread()], top, std::min(top + rows->rows, rows->end));
  const __m128i here = _mm_set1_epi8(char(band));
  const auto load = [](const uint8_t* from) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from)); };
  for (const Run& run : runs) {
    const auto [list, from, first, end] = partOf(run);
    painter->begin(run.depths);
    const Item* next[16];  // they come from far: several are on their way at once
    size_t fetched = 0;
    const auto paintNext = [&, &draws = from] {
      for (const Item* item : std::span(next, fetched)) painter->paint(draws[item->draw], *item);
      fetched = 0;
    };
    for (size_t i = first; i < end; i += 16) {
      const __m128i begun = _mm_cmpeq_epi8(_mm_min_epu8(load(list.first + i), here), load(list.first + i));
      const __m128i open = _mm_cmpeq_epi8(_mm_max_epu8(load(list.last + i), here), load(list.last + i));
      auto found = uint32_t(_mm_movemask_epi8(_mm_and_si128(begun, open)));
      if (end - i < 16) found &= (1u << (end - i)) - 1;
      for (; found; found &= found - 1) {
        const Item& item = list[i + size_t(std::countr_zero(found))];
        __builtin_prefetch(&item);
        next[fetched++] = &item;
        if (fetched == std::size(next)) paintNext();
      }
    }
    paintNext();
  }
}

void Batch::paintAll(bool large) {
  if (large && prepared.empty() && guests.empty()) {
    for (int band = 0; band < rows->count; ++band) paint(band);
    return;
  }
  for (Prepared& p : prepared) prepare(p);
  Painting painter(places[0], rows->top, rows->end);
  for (const Run& run : runs) {
    const auto [list, from, first, end] = partOf(run);
    painter->begin(run.depths);
    for (size_t i = first; i < end; ++i) painter->paint(from[list[i].draw], list[i]);
  }
}

}  // namespace kelvor
