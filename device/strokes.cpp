#include "device/strokes.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <span>
#include <utility>

#include "device/cover.h"
#include "device/face_batch.h"
#include "draw/paint_mode.h"

namespace device {
namespace {

constexpr uint32_t vertexCode[] = {
#include "device/shaders/stroke.vert.inc"
};
constexpr uint32_t pixelCode[] = {
#include "device/shaders/stroke.frag.inc"
};
// By the number that tells them what they draw: a LineTest, eight times a Part, 32 times an Alike, and 256 where
// painted lines count.
constexpr size_t overPainted = 256;
constexpr auto familyOf(const char* name, std::span<const uint32_t> code) {
  std::array<gpu::Shader, overPainted + 5 * 32> all{};
  for (uint32_t i = 0; i < all.size(); ++i) all[i] = {name, code, i};
  return all;
}
constexpr auto vertexShaders = familyOf("stroke.vert", vertexCode), pixelShaders = familyOf("stroke.frag", pixelCode);

// Vertices are the same for all that ask whether they are seen.
constexpr size_t forVertices(LineTest test) {
  return size_t(test == LineTest::ByDepth || test == LineTest::Middle ? test : LineTest::Seen);
}

}  // namespace

void Strokes::add(const FaceBatch& faces, bool opaque) {
  const std::vector<uint16_t>& i = faces.indices();
  for (size_t k = 0; k < i.size();) {
    const bool quad = k + 6 <= i.size() && i[k + 4] == i[k] && i[k + 5] == i[k + 2];
    const uint16_t corners[] = {i[k], i[k + 1], i[k + 2], i[quad ? k + 3 : k + 2]};
    Face face;
    for (size_t c = 0; c < 4; ++c) {
      const FaceBatch::Vertex& v = faces.vertices()[corners[c]];
      face.x[c] = v.position.x, face.y[c] = v.position.y, face.z[c] = v.position.z;
      face.colours[c] = v.colour | (opaque ? 0xFF000000 : 0);
    }
    add(face);
    k += quad ? 6 : 3;
  }
}

Reach Strokes::reachOf(uint32_t stroke, const View& view) const {
  const auto around = [](std::span<const float> x, std::span<const float> y, std::span<const float> z, float beside) {
    const auto [left, right] = std::ranges::minmax(x);
    const auto [top, bottom] = std::ranges::minmax(y);
    const auto [far, near] = std::ranges::minmax(z);
    return Reach{left - beside, top - beside, right + beside, bottom + beside, far, near};
  };
  switch (stroke >> 29) {
    case Thin::kind: {
      const Thin t = recordOf<Thin>(stroke);
      const float n = float(t.flags >> 16), turn = t.flags & Up ? -1 : 1, first = float(t.along);
      const float u[] = {first, t.flags & Back ? first - n : first + n};
      const float row = float(t.across), moved = (float(t.error) + n * float(t.slope)) / float(t.full);
      const float v[] = {t.flags & Smooth ? t.m : row, t.flags & Smooth ? t.m + n * t.dm : row + turn * moved};
      const float z[] = {t.z, t.z + (n - 1) * t.dz};
      return t.flags & AlongX ? around(u, v, z, 2) : around(v, u, z, 2);
    }
    case Piece::kind: {
      const Piece p = recordOf<Piece>(stroke);
      return around(p.x, p.y, p.z, 1);
    }
    case Disc::kind: {
      const Disc d = recordOf<Disc>(stroke);
      return {d.x, d.y, d.x + d.size, d.y + d.size, d.z, d.z};
    }
    case Mask::kind: {
      const Mask m = recordOf<Mask>(stroke);
      const float w = float(m.width), h = float(m.height), dx = m.dzdx * w, dy = m.dzdy * h;
      return {float(m.x),
              float(m.y),
              float(m.x) + w,
              float(m.y) + h,
              m.z + std::min(dx, 0.0f) + std::min(dy, 0.0f),
              m.z + std::max(dx, 0.0f) + std::max(dy, 0.0f)};
    }
    default: {
      const Face f = recordOf<Face>(stroke);
      const auto [left, right] = std::ranges::minmax(f.x);
      const auto [top, bottom] = std::ranges::minmax(f.y);
      const auto [far, near] = std::ranges::minmax(f.z);
      const gpu::Area a = pixelsOf(view, {left, top, far}, {right, bottom, near});
      return {float(a.x),        float(a.y),        float(a.x + a.width), float(a.y + a.height),
              view.depthOf(far), view.depthOf(near)};
    }
  }
}

static Reach around(const Reach& a, const Reach& b) {
  return {std::min(a.left, b.left),     std::min(a.top, b.top), std::max(a.right, b.right),
          std::max(a.bottom, b.bottom), std::min(a.far, b.far), std::max(a.near, b.near)};
}

static gpu::Area pixelsAround(const Reach& all) {
  const auto pixel = [](float at) { return int32_t(std::clamp(at, -1e8f, 1e8f)); };
  const int32_t x = pixel(all.left) - 1, y = pixel(all.top) - 1;
  return {x, y, pixel(all.right) + 2 - x, pixel(all.bottom) + 2 - y};
}

gpu::Area Strokes::place(const View& view) {
  for (; measured_ < order_.size(); ++measured_) around_ = device::around(around_, reachOf(order_[measured_], view));
  return pixelsAround(around_);
}

gpu::Area Strokes::place(const View& view, size_t first) const {
  Reach all = nowhere;
  for (; first < order_.size(); ++first) all = device::around(all, reachOf(order_[first], view));
  return pixelsAround(all);
}

gpu::Area Strokes::pixels(const View& view) const {
  Reach all = nowhere;
  for (const uint32_t stroke : order_) {
    constexpr float rounding = 1.0f / 64;
    const uint32_t kind = stroke >> 29;
    const float spare = kind == Thin::kind ? 1 : kind == Piece::kind ? 1 - rounding : 0;  // of their reach
    Reach r = reachOf(stroke, view);
    r.left += spare, r.top += spare, r.right -= spare, r.bottom -= spare;
    all = device::around(all, r);
  }
  const auto pixel = [](float at) { return int32_t(std::clamp(at, -1e8f, 1e8f)); };
  const int32_t x = pixel(std::ceil(all.left)), y = pixel(std::ceil(all.top));
  return {x, y, pixel(std::floor(all.right)) + 1 - x, pixel(std::floor(all.bottom)) + 1 - y};
}

void Strokes::append(const Strokes& later) {
  if (empty()) return void(*this = later);
  const auto begin = uint32_t(words_.size());
  words_.insert(words_.end(), later.words_.begin(), later.words_.end());
  for (const uint32_t stroke : later.order_) order_.push_back(stroke + begin);
  numbers_.insert(numbers_.end(), later.numbers_.begin(), later.numbers_.end());
  if (later.has_.alike != has_.alike) has_.alike = Alike::None;
  has_.characters |= later.has_.characters, has_.faces |= later.has_.faces, has_.softLines |= later.has_.softLines;
  has_.lines |= later.has_.lines, has_.clear |= later.has_.clear, has_.depths.add(later.has_.depths);
  has_.slopes |= later.has_.slopes, has_.space |= later.has_.space || later.has_.level != has_.level;
}

void Strokes::numberFlatParts(size_t first, const PaintingOrder& order) {
  for (; first < count(); ++first) {
    std::optional<float> plane;
    if (order_[first] >> 29 == Thin::kind) {
      if (const Thin t = recordOf<Thin>(order_[first]); t.dz == 0) plane = t.z;
    } else if (order_[first] >> 29 == Piece::kind) {
      if (const Piece p = recordOf<Piece>(order_[first]); isFlat(p)) plane = p.z[0];
    }
    if (plane) numbers_[first] = order.numberIn(*plane, numbers_[first]);
  }
}

void Strokes::add(const Strokes& others, size_t first, size_t end) {
  const size_t begin = placeOf(others.order_[first]);
  const size_t last = end < others.count() ? placeOf(others.order_[end]) : others.words_.size();
  const auto shift = uint32_t(words_.size() - begin);
  for (size_t i = first; i < end; ++i) order_.push_back(others.order_[i] + shift);
  numbers_.insert(numbers_.end(), others.numbers_.begin() + ptrdiff_t(first), others.numbers_.begin() + ptrdiff_t(end));
  words_.insert(words_.end(), others.words_.begin() + ptrdiff_t(begin), others.words_.begin() + ptrdiff_t(last));
  has_ = others.has_;  // as if all were there: the same shaders draw it
}

uint64_t Strokes::coverOf(uint32_t stroke, const View& view) const {
  if (stroke >> 29 == Piece::kind) {
    const Piece p = recordOf<Piece>(stroke);
    const float most = view.viewport[2] * view.viewport[3];
    const float area = device::coverOf(p.x, p.y);
    return area > 0 ? uint64_t(std::min(area, most)) : 0;
  }
  if (stroke >> 29 != Face::kind) return 0;
  const Face f = recordOf<Face>(stroke);
  const auto corner = [&](size_t i) { return Vec3f{f.x[i], f.y[i], f.z[i]}; };
  return uint64_t(device::coverOf(view, corner(0), corner(1), corner(2)) +
                  device::coverOf(view, corner(0), corner(2), corner(3)));
}

bool Strokes::differ() const {
  const auto colours = [this](uint32_t stroke) {
    if (stroke >> 29 == Thin::kind) return std::pair(recordOf<Thin>(stroke).from, recordOf<Thin>(stroke).to);
    if (stroke >> 29 == Mask::kind) return std::pair(recordOf<Mask>(stroke).colour, recordOf<Mask>(stroke).colour);
    return std::pair(recordOf<Piece>(stroke).from, recordOf<Piece>(stroke).to);
  };
  return std::ranges::any_of(order_, [&](uint32_t stroke) { return colours(stroke) != colours(order_[0]); });
}

Reach Strokes::reachOver(const Mask& slope, uint32_t stroke, const View& view) const {
  const float x = slope.dzdx, y = slope.dzdy;
  Reach r = reachOf(stroke, view);
  if (x == 0 && y == 0) return r;
  constexpr float rounding = 0x1p-17f;
  if (stroke >> 29 == Thin::kind) {  // it is as deep as its middle, up to a pixel beside that
    const Thin t = recordOf<Thin>(stroke);
    const float n = float(t.flags >> 16) - 1, along = float(t.along), across = float(t.across);
    const float first = t.flags & Smooth ? t.m : across;
    const float rise = t.flags & Smooth ? t.dm : (t.flags & Up ? -1.0f : 1.0f) * float(t.slope) / float(t.full);
    const float u = t.flags & AlongX ? x : y, v = t.flags & AlongX ? y : x, step = t.flags & Back ? -u : u;
    const float from = t.z - u * along - v * first, to = from + n * (t.dz - step - v * rise);
    r.far = std::min(from, to) + std::fabs(x) + std::fabs(y) + rounding, r.near = std::max(from, to);
    return r;
  }
  if (isCharacter(stroke)) {
    const Mask m = recordOf<Mask>(stroke);
    const float z = m.z - x * float(m.x) - y * float(m.y);
    const float across = (m.dzdx - x) * float(m.width), down = (m.dzdy - y) * float(m.height);
    r.far = z + std::min(across, 0.0f) + std::min(down, 0.0f) + rounding;
    r.near = z + std::max(across, 0.0f) + std::max(down, 0.0f);
    return r;
  }
  const auto [left, right] = std::minmax({x * r.left, x * r.right});
  const auto [top, bottom] = std::minmax({y * r.top, y * r.bottom});
  r.far -= right + bottom, r.near -= left + top;
  return r;
}

bool Strokes::maySwap(uint32_t stroke) const {
  const auto areOpaque = [](uint32_t from, uint32_t to) { return (from & to) >> 24 == 255; };
  switch (stroke >> 29) {
    case Thin::kind:
      return areOpaque(recordOf<Thin>(stroke).from, recordOf<Thin>(stroke).to);
    case Piece::kind:
      return areOpaque(recordOf<Piece>(stroke).from, recordOf<Piece>(stroke).to);
    case Disc::kind:
      return recordOf<Disc>(stroke).colour >> 24 == 255;
    case Mask::kind:
      return recordOf<Mask>(stroke).colour >> 24 == 255;
    default: {
      const Face f = recordOf<Face>(stroke);
      return areOpaque(f.colours[0] & f.colours[1], f.colours[2] & f.colours[3]);
    }
  }
}

bool Strokes::slopes(uint32_t stroke) const {
  constexpr float flat = 0x1p-22f;
  const auto differ = [](const float(&z)[4]) {
    const auto [far, near] = std::ranges::minmax(z);
    return near - far > flat;
  };
  switch (stroke >> 29) {
    case Thin::kind: {
      const Thin t = recordOf<Thin>(stroke);
      return std::abs(t.dz) * float(t.flags >> 16) > flat;
    }
    case Piece::kind:
      return differ(recordOf<Piece>(stroke).z);
    case Disc::kind:
      return false;
    case Mask::kind: {
      const Mask m = recordOf<Mask>(stroke);
      return m.dzdx != 0 || m.dzdy != 0;
    }
    default:
      return false;
  }
}

void Strokes::sortByDepth(std::span<uint32_t> flat) const {
  std::vector<std::pair<float, uint32_t>> depths;
  depths.reserve(flat.size());
  for (const uint32_t stroke : flat) {
    const uint32_t kind = stroke >> 29;
    depths.push_back({kind == Thin::kind    ? recordOf<Thin>(stroke).z
                      : kind == Piece::kind ? recordOf<Piece>(stroke).z[0]
                      : kind == Disc::kind  ? recordOf<Disc>(stroke).z
                                            : recordOf<Mask>(stroke).z,
                      stroke});
  }
  const auto depth = &std::pair<float, uint32_t>::first;
  if (std::ranges::is_sorted(depths, {}, depth)) return;
  std::ranges::stable_sort(depths, {}, depth);
  std::ranges::transform(depths, flat.begin(), &std::pair<float, uint32_t>::second);
}

void Strokes::addRuns(std::vector<Run>& runs) const {
  for (size_t i = 0, next; i < count(); i = next) {
    for (next = i + 1; next < count() && numbers_[next] == numbers_[i];) ++next;
    runs.push_back({numbers_[i], i, next});
  }
}

size_t Strokes::sort() {
  if (!std::ranges::is_sorted(numbers_)) {
    std::vector<Run> runs;
    addRuns(runs);
    std::ranges::stable_sort(runs, {}, &Run::number);
    Strokes sorted;
    sorted.words_.reserve(words_.size());
    for (const Run& run : runs) sorted.add(*this, run.first, run.end);
    words_.swap(sorted.words_), order_.swap(sorted.order_), numbers_.swap(sorted.numbers_);
  }
  size_t loose = order_.size();
  while (loose && slopes(order_[loose - 1])) --loose;
  return loose;
}

void Strokes::draw(gpu::Device& device, const gpu::Draw& draw, LineTest test, bool more, const View& view,
                   Vec2<int32_t> pageEnd, const ClipPlace& clip, bool softEdges) {
  // Marks for later displays are the same wherever they are made again.
  const bool marks = draw.depth.stencil && draw.depth.writeMask & ~StencilBit::Marked;
  const bool byDepth = test == LineTest::ByDepth;
  Task task{test,     draw.targets.colours[0].texture != nullptr, draw.depth.write && !marks, more, order_.size(),
            softEdges, &clip};
  const bool keepsNearest = task.hides && draw.depth.compare == gpu::Compare::GreaterEqual;
  if (byDepth) {
    const bool inLayers = has_.faces || (task.more && !has_.slopes), inSpace = has_.space && keepsNearest;
    const bool sorts = ((inLayers || inSpace) && has_.softLines) || has_.characters;
    if (sorts && keepsNearest && draw.blend == gpu::Blend::Over) task.loose = sort();
    if (!inLayers && inSpace) task.loose = 0;
  }

  // Each takes two triangles. The records of so many fit into what any shader can read.
  const size_t together = std::clamp<size_t>(device.portion() / 2, 1, 0x10000 / 4);  // so that indices reach them all
  const uint64_t most = device.portionPixels();
  gpu::Draw part = draw;
  for (size_t from = 0, to; from < order_.size(); from = to) {
    part.pixels = 0;
    for (to = from; to < order_.size() && to - from < together && part.pixels < most; ++to)
      part.pixels += coverOf(order_[to], view);
    drawPortion(device, part, task, view, pageEnd, from, to);
    device.flushPortion();
  }
}

void Strokes::drawPortion(gpu::Device& device, gpu::Draw draw, const Task& task, const View& view,
                          Vec2<int32_t> pageEnd, size_t first, size_t last) {
  const gpu::TextureInfo& picture = gpu::infoOf(*draw.targets.depth);
  const Plan plan = this->plan(task, first, last, view, {picture.width, picture.height});
  if (plan.steps.empty()) return;
  const size_t begin = placeOf(order_[first]), end = last < order_.size() ? placeOf(order_[last]) : words_.size();
  const size_t records = (end - begin) * sizeof words_[0], count = last - first;
  draw.records = device.room(records + plan.order.size() * sizeof plan.order[0]);
  draw.indices = device.room(6 * count * sizeof(uint16_t));
  if (!draw.records.data || !draw.indices.data) return;
  std::memcpy(draw.records.data, &words_[begin], records);
  std::ranges::transform(plan.order, reinterpret_cast<uint32_t*>(draw.records.data + records),
                         [begin](uint32_t stroke) { return stroke - uint32_t(begin); });
  // The four corners of each stroke, for two triangles.
  for (size_t i = 0; i < count; ++i) {
    const auto c = uint16_t(4 * i);
    const uint16_t corners[] = {c, uint16_t(c + 1), uint16_t(c + 2), c, uint16_t(c + 2), uint16_t(c + 3)};
    std::memcpy(draw.indices.data + i * sizeof corners, corners, sizeof corners);
  }

  const gpu::Blend blend = draw.blend;
  const gpu::Compare compare = draw.depth.compare;
  const bool asks = task.test != LineTest::ByDepth, blendsOver = task.colours && blend == gpu::Blend::Over;
  const bool write = draw.depth.write;
  for (const Step& step : plan.steps) {
    // What is seldom drawn shares the shaders of all kinds: of lines that ask, those with dashes, too.
    const bool isUsual = (blendsOver || task.test == LineTest::Middle) &&
                         (!asks || (step.alike != Alike::Thin && step.part == Part::All && !draw.textures[2].texture));
    const size_t part = 8 * size_t(step.part), kind = part + 32 * size_t(isUsual ? step.alike : Alike::None);
    draw.vertex = &vertexShaders[kind + (step.apart ? 0 : forVertices(task.test))];
    draw.pixel = step.apart ? &pixelShaders[part]
                            : &pixelShaders[size_t(task.test) + kind + (draw.textures[2].texture ? overPainted : 0)];
    draw.depth.compare = step.apart ? gpu::Compare::GreaterEqual : compare;
    draw.depth.write = write && step.hides;
    draw.blend = step.part == Part::Depth && task.colours   ? gpu::Blend::NoColour
                 : step.covers && blend == gpu::Blend::Over ? gpu::Blend::Off
                                                            : blend;
    const Rect& c = task.clip->pixels;
    struct {
      int32_t numbers[8];
      float sides[4][4];
    } constants{{int32_t(end - begin + step.from), std::bit_cast<int32_t>(float(step.wholly)), pageEnd.x, pageEnd.y,
                 c.x, c.y, c.x + c.w, c.y + c.h},
                {}};
    for (size_t i = 0; i < 4; ++i) std::copy_n(&task.clip->sides[i].x, 3, constants.sides[i]);
    draw.constants[1] = device.room(sizeof constants), draw.count = uint32_t(6 * (step.to - step.from));
    if (!draw.constants[1].data) return;
    std::memcpy(draw.constants[1].data, &constants, sizeof constants);
    device.draw(draw);
  }
}

void Strokes::addFamilies(std::vector<gpu::DrawFamily>& all) {
  using gpu::Blend, gpu::Format;
  const auto add = [&](LineTest test, Part part, Alike alike, Blend blend, std::array<Format, 4> targets,
                       size_t painted = 0) {
    const size_t look = 8 * size_t(part) + 32 * size_t(alike);
    all.push_back({.vertex = vertexShaders[look + forVertices(test)],
                   .pixel = pixelShaders[size_t(test) + look + painted],
                   .colours = targets,
                   .depth = true,
                   .blend = blend});
  };
  constexpr std::array picture{Format::BGRA8, Format::None, Format::None, Format::None};
  using enum LineTest;
  const auto addByDepth = [&](Alike alike) {
    add(ByDepth, Part::All, alike, Blend::Over, picture);
    add(ByDepth, Part::Depth, alike, Blend::NoColour, picture);
    for (const Part part : {Part::Deep, Part::Soft}) add(ByDepth, part, alike, Blend::Over, picture);
  };
  const auto addWhereSeen = [&](size_t painted) {
    for (const Part part : {Part::All, Part::Depth})
      for (const LineTest test : {Behind, Before, Seen})
        add(test, part, Alike::None, part == Part::All ? Blend::Over : Blend::NoColour, picture, painted);
    add(Hidden, Part::All, Alike::None, Blend::Over, picture, painted);
  };
  const auto addEdges = [&](Alike alike) {
    for (const LineTest test : {Seen, Behind, Before, Hidden}) add(test, Part::All, alike, Blend::Over, picture);
    add(Middle, Part::All, alike, Blend::NoColour, {});
  };
  // Lines, drawings, edges.
  add(ByDepth, Part::All, Alike::Solid, Blend::Over, picture);
  addByDepth(Alike::None);
  addEdges(Alike::Solid), addEdges(Alike::Pieces);
  add(Middle, Part::All, Alike::None, Blend::NoColour, {});
  addWhereSeen(0), addByDepth(Alike::Solid), addWhereSeen(overPainted);
  addByDepth(Alike::Pieces), addByDepth(Alike::Thin);
  for (const Blend blend : {Blend::Off, Blend::Over}) add(ByDepth, Part::All, Alike::Faces, blend, picture);
  add(ByDepth, Part::Depth, Alike::Faces, Blend::NoColour, picture);
  for (const Part part : {Part::All, Part::Deep})
    for (const LineTest test : {ByDepth, Seen}) add(test, part, Alike::None, Blend::Multiply, picture);
  for (const Part part : {Part::All, Part::Depth}) add(ByDepth, part, Alike::None, Blend::NoColour, {});
  // They hide what shows through, and leave it out of the layer of glass.
  const std::array<Format, 4> layer{Format::None, Format::RG32U, Format::None, Format::None};
  for (const std::array<Format, 4>& targets : {layer, {}}) add(ByDepth, Part::Depth, Alike::None, Blend::Off, targets);
}

}  // namespace device
