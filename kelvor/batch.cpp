#include "kelvor/batch.h"

#include <emmintrin.h>

#include <bit>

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

void Batch::prepare(Prepared& p) {
  LitVertices lit;
  FaceSource source = p.source;
  source.lit = &lit;
  if (source.lighting) lit.begin(source.count);
  const Draw& draw = draws[p.draw];
  ItemWriter<ToList> out{{p.out, *rows, p.draw}, draw.state, draw.little, false, source.textured, source.vertexColours};
  source.faces(draw.state, p.faces, out);
}

void Batch::paint(int band) {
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

void Batch::paintAll(bool large) {
  if (large && prepared.empty()) {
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

}  // namespace kelvor
