#include "geometry/shapes/text/text.h"

#include <algorithm>
#include <array>

#include "displaylist/builder.h"
#include "geometry/curves/stored_points.h"
#include "rendara/text.h"

namespace {

struct Given {
  uint32_t font;
  int32_t count;
  bool ownFrames;
  const uint16_t *codes, *string;
  const double *positions, *xDirections, *yDirections;
  const uint8_t* flags;
};

Vec3d inSpace(const Vec3d& v) { return v; }
Vec3d inSpace(const Vec2d& v) { return {v.x, v.y, 0}; }

template <class In>
void addText(RDElement* element, const Given& given) {
  const auto points = [](const double* values) { return reinterpret_cast<const In*>(values); };
  const In *positions = points(given.positions), *x = points(given.xDirections), *y = points(given.yDirections);
  OpenElementState* const builder = builderOf(element);
  if (addTo(builder) != AddTo::Element || given.count < 0) return;
  const size_t n = size_t(given.count), frames = given.ownFrames ? n : std::min(n, size_t(1));
  if (n && (!given.codes || !positions || !x || !y)) return;
  const auto finite = [](const In& v) { return isFinite(to<float>(inSpace(v))); };
  if (!std::all_of(positions, positions + n, finite) || !std::all_of(x, x + frames, finite) ||
      !std::all_of(y, y + frames, finite))
    return;
  if (n) builder->setOriginOnce(positions[0]);

  Text& text = *builder->add<Text>();
  GenericPool& pool = builder->cache->geometryPool;
  const std::shared_ptr<GlyphStore> store = glyphStore();
  builder->cache->keepGlyphs(store);
  text.store = store.get();
  text.ownFrames = given.ownFrames;
  if (given.string) {
    size_t length = 0;
    while (given.string[length]) ++length;
    text.string = copied(pool, given.string, length + 1);
  }
  if (!n) return;
  text.glyphs = pool.array<const Glyph*>(n);
  text.positions = pool.array<Vec3f>(n);
  text.xDirections = pool.array<Vec3f>(frames);
  text.yDirections = pool.array<Vec3f>(frames);
  text.flags = copied(pool, given.flags, n);
  text.count = n;
  builder->toLocal(n, positions, text.positions);
  const auto direction = [&](const In& v) { return builder->toLocalVector(inSpace(v)); };
  std::transform(x, x + frames, text.xDirections, direction);
  std::transform(y, y + frames, text.yDirections, direction);
  for (size_t i = 0; i < n; ++i) {
    text.glyphs[i] = store->find(given.font, given.codes[i]);
    const std::array<Vec3f, 4> corners = text.cornersOf(i);
    builder->head->growRange(corners.size(), corners.data());
  }
}

}  // namespace

std::pair<Vec2f, Vec2f> Text::boxOf(size_t i) const {
  const Glyph* const glyph = inkOf(i);
  Vec2f low = glyph ? glyph->low : Vec2f{0, 0}, high = glyph ? glyph->high : Vec2f{1, 1};
  low.y = std::min(low.y, -0.2f);
  if (flags && flags[i] & 1) {
    low = {low.x - UnderlineBar::beside, std::min(low.y, UnderlineBar::top - UnderlineBar::height)};
    high.x += UnderlineBar::beside;
  }
  return {low, high};
}

std::array<Vec3f, 4> Text::cornersOf(size_t i) const {
  const auto [low, high] = boxOf(i);
  std::array<Vec3f, 4> corners;
  for (size_t k = 0; k < 4; ++k)
    corners[k] = positions[i] + xDirections[frameOf(i)] * (k & 1 ? high.x : low.x) +
                 yDirections[frameOf(i)] * (k & 2 ? high.y : low.y);
  return corners;
}

void Text::extendRange(const RDDrawContext&, Vec3f& low, Vec3f& high) const {
  for (size_t i = 0; i < count; ++i)
    for (const Vec3f& corner : cornersOf(i))
      for (size_t axis = 0; axis < 3; ++axis)
        low[axis] = std::min(low[axis], corner[axis]), high[axis] = std::max(high[axis], corner[axis]);
}

void Text::releaseStorage(GenericPool& pool) {
  pool.free(glyphs);
  pool.free(positions), pool.free(xDirections), pool.free(yDirections);
  pool.free(flags), pool.free(string);
  pool.free(this);
}

void rd_addUnicodeString(RDElement* element, uint32_t font, int32_t count, int32_t own_frames, const uint16_t* codes,
                         const uint16_t* text, const double* positions, const double* x_directions,
                         const double* y_directions, const uint8_t* flags) {
  addText<Vec3d>(element, {font, count, own_frames != 0, codes, text, positions, x_directions, y_directions, flags});
}
void rd_addUnicodeString2d(RDElement* element, uint32_t font, int32_t count, int32_t own_frames, const uint16_t* codes,
                           const uint16_t* text, const double* positions, const double* x_directions,
                           const double* y_directions, const uint8_t* flags) {
  addText<Vec2d>(element, {font, count, own_frames != 0, codes, text, positions, x_directions, y_directions, flags});
}
void rd_addTextString(RDElement* element, uint32_t font, int32_t count, int32_t own_frames, const uint16_t* codes,
                      const double* positions, const double* x_directions, const double* y_directions,
                      const uint8_t* flags) {
  rd_addUnicodeString(element, font, count, own_frames, codes, nullptr, positions, x_directions, y_directions, flags);
}
void rd_addTextString2d(RDElement* element, uint32_t font, int32_t count, int32_t own_frames, const uint16_t* codes,
                        const double* positions, const double* x_directions, const double* y_directions,
                        const uint8_t* flags) {
  rd_addUnicodeString2d(element, font, count, own_frames, codes, nullptr, positions, x_directions, y_directions, flags);
}
