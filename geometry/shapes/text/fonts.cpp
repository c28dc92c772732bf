#include "geometry/shapes/text/fonts.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

#include "displaylist/cache.h"
#include "geometry/shapes/pack_groups.h"
#include "geometry/shapes/text/glyph_input.h"
#include "geometry/shapes/text/glyph_loops.h"
#include "kernel/regions/build_region.h"
#include "kernel/splines/bezier_shape.h"

namespace {

uint64_t keyOf(uint32_t font, uint16_t code) { return uint64_t(font) << 16 | code; }

template <class T>
std::span<T> kept(GenericPool& pool, const std::vector<T>& values) {
  return {copied(pool, values.data(), values.size()), values.size()};
}

// Contours as they are given, behind what is there.
void append(const ContourList& contours, std::vector<Vec3f>& points, std::vector<float>& weights,
            std::vector<CurvePiece>& pieces) {
  for (const ContourRecord& contour : contours) {
    CurvePiece piece{int32_t(points.size()), contour.weights ? int32_t(weights.size()) : -1, contour.count};
    piece.word |= CurvePiece::OutlineOnly;
    if (!contour.isCurve()) piece.word |= CurvePiece::Straight;
    if (contour.flags & ContourRecord::LoopStart) piece.word |= CurvePiece::NewRegion;
    points.insert(points.end(), contour.points, contour.points + contour.count);
    if (contour.weights) weights.insert(weights.end(), contour.weights, contour.weights + contour.count);
    pieces.push_back(piece);
  }
}

// Around the outline itself, which can stay well within the control points of its curves.
std::pair<Vec2f, Vec2f> boxOf(const BuiltRegion& built, std::span<const CurvePiece> strokes) {
  const auto first = built.pieces.empty() ? strokes : std::span(built.pieces);
  Vec3f low = built.points[first.empty() ? 0 : size_t(first[0].firstPoint)], high = low;
  const auto grow = [&](const CurvePiece& piece) {
    const size_t begin = size_t(piece.firstPoint), count = piece.count();
    if (!(piece.word & CurvePiece::Straight) && count > 2) {
      const float* weights = piece.firstWeight < 0 ? nullptr : built.weights.data() + piece.firstWeight;
      return extendBox({count - 1, built.points.data() + begin, weights}, low, high);
    }
    for (const Vec3f& p : std::span(built.points).subspan(begin, count))
      for (size_t k = 0; k < 2; ++k) low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
  };
  std::ranges::for_each(built.pieces, grow);
  std::ranges::for_each(strokes, grow);
  return {{low.x, low.y}, {high.x, high.y}};
}

Vec2d pairOf(const double* origin) { return origin ? Vec2d{origin[0], origin[1]} : Vec2d{}; }

}  // namespace

void Glyph::makeLoops(float pixels, Loops& out) const {
  constexpr float tolerance = 0.05f;  // pixels
  addLoops(region, tolerance / pixels, out);
}

const Glyph* GlyphStore::find(uint32_t font, uint16_t code) const {
  const auto found = glyphs_.find(keyOf(font, code));
  return found == glyphs_.end() ? nullptr : &found->second;
}

RegionTessellator& GlyphStore::begin() {
  contours_.reset();
  return contours_;
}

void GlyphStore::add(uint32_t fontId, uint16_t code, Form form) {
  BuiltRegion built;
  if (form >= Form::Filled && !contours_.contours.empty()) {
    contours_.setPlane({});
    built = buildRegion(contours_, {.unite = form == Form::United, .leftovers = false});
  }
  if (built.empty()) {
    built = {};
    append(contours_.contours, built.points, built.weights, built.pieces);
  }
  std::vector<CurvePiece> strokes;
  const uint64_t key = keyOf(fontId, code);
  std::unordered_map<uint64_t, Glyph> made;  // it comes whole, or another time
  Glyph& glyph = made[key];
  Font& font = fonts_[fontId];
  font.id = fontId;
  glyph.font = &font;
  glyph.code = code;
  glyph.region.groups = packGroups(pool_, built.triangles, built.points);
  append(contours_.altContours, built.points, built.weights, strokes);
  glyph.region.count = uint32_t(built.points.size());
  if (!built.points.empty()) {
    Vec2f* const xy = pool_.array<Vec2f>(built.points.size());
    std::ranges::transform(built.points, xy, [](Vec3f p) { return Vec2f{p.x, p.y}; });
    glyph.region.points.xy = xy;
    std::tie(glyph.low, glyph.high) = boxOf(built, strokes);
  }
  glyph.region.weights = kept(pool_, built.weights);
  glyph.region.pieces = kept(pool_, built.pieces);
  glyph.region.fill = glyph.filled();
  glyph.strokes = kept(pool_, strokes);
  glyph.outline = form == Form::Outline && !glyph.filled();
  glyphs_.insert(made.extract(key));
  ++font.glyphs, font.filled += form >= Form::Filled;
}

std::shared_ptr<GlyphStore> glyphStore() {
  std::shared_ptr<GlyphStore>& store = currentGlyphs();
  if (!store) store = std::make_shared<GlyphStore>();
  return store;
}

void rd_addGlyphToFont(uint32_t font, uint16_t code, const double* origin, int32_t record_count,
                       const RDGlyphRecord* records, int32_t mode) {
  const std::shared_ptr<GlyphStore> store = glyphStore();
  if (store->find(font, code)) return;
  RegionTessellator& contours = store->begin();
  if (records && record_count > 0) addGlyphContours(contours, {records, size_t(record_count)}, pairOf(origin));
  // What has strokes of its own beside an outline is filled between them.
  if (mode == 0 && !contours.contours.empty() && !contours.altContours.empty()) mode = 1;
  using Form = GlyphStore::Form;
  store->add(font, code, mode == 0 ? Form::Lines : mode > 1 ? Form::United : Form::Filled);
}

void rd_addTTGlyphToFont(uint32_t font, uint16_t code, const double* origin, int32_t byte_count, const void* buffer,
                         int32_t units_per_em, int32_t mode) {
  const std::shared_ptr<GlyphStore> store = glyphStore();
  const bool given = buffer && byte_count > 0;
  if (store->find(font, code) || (given && units_per_em < 1)) return;
  RegionTessellator& contours = store->begin();
  if (given)
    addTrueTypeContours(contours, {static_cast<const std::byte*>(buffer), size_t(byte_count)}, pairOf(origin),
                        1 / float(units_per_em));
  store->add(font, code, mode ? GlyphStore::Form::United : GlyphStore::Form::Outline);
}

int32_t rd_haveGlyphInFont(uint32_t font, uint16_t code) { return glyphStore()->find(font, code) != nullptr; }

void rd_deleteFonts(void) { currentGlyphs().reset(); }
